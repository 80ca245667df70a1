import {updatePassengerGpsFix} from '../device-position.ts';
import type {GpsObservation} from '../state.ts';

/** Metres. A precise fix ends the search at once, a usable one soon, and a coarse one only shows roughly where. */
export const ACCURACY = {precise: 25, usable: 40, coarse: 100};
const BETTER_FIX_WAIT = 1800; // ms after the first usable fix
const GIVE_UP = 9000; // ms

/**
 * Watches the device's position for a few seconds and answers the best fix, or none that is good enough. `showFix`
 * hears of every better one on the way.
 */
export function acquireAutomaticPickupFix(
  geolocation: Pick<Geolocation, 'watchPosition' | 'clearWatch'>,
  signal: AbortSignal,
  showFix: (fix: GpsObservation, first: boolean) => void,
): Promise<GpsObservation | null> {
  return new Promise((resolve, reject) => {
    let best: GpsObservation | null = null;
    let settling: ReturnType<typeof setTimeout> | undefined;
    let watch: number | null = null;
    let ended = false;

    const usable = () => (best && best.accuracy <= ACCURACY.usable ? best : null);
    let deadline: ReturnType<typeof setTimeout> | undefined;
    const countDown = () => {
      if (!ended) deadline ??= setTimeout(() => end(() => resolve(usable())), GIVE_UP);
    };
    const aborted = () => end(() => reject(signal.reason));

    function end(settle: () => void) {
      if (ended) return;
      ended = true;
      clearTimeout(deadline);
      clearTimeout(settling);
      signal.removeEventListener('abort', aborted);
      if (watch !== null) geolocation.clearWatch(watch);
      settle();
    }

    function reported(position: GeolocationPosition) {
      if (ended) return;
      countDown();
      const fix = updatePassengerGpsFix(position);
      if (!fix || fix.accuracy > ACCURACY.coarse || (best && fix.accuracy >= best.accuracy)) return;
      const first = best === null;
      best = fix;
      showFix(fix, first);
      if (fix.accuracy <= ACCURACY.precise) end(() => resolve(fix));
      else if (usable()) settling ??= setTimeout(() => end(() => resolve(best)), BETTER_FIX_WAIT);
    }

    if (signal.aborted) {
      aborted();
      return;
    }
    signal.addEventListener('abort', aborted);
    void permissionGiven().then(countDown);
    try {
      watch = geolocation.watchPosition(reported, failure => end(() => reject(failure)), {
        enableHighAccuracy: true,
        maximumAge: 5000,
        timeout: GIVE_UP,
      });
      if (ended) geolocation.clearWatch(watch);
    } catch (failure) {
      end(() => reject(failure));
    }
  });
}

/** Settles once the phone no longer asks the passenger, or at once where that cannot be known. */
async function permissionGiven(): Promise<void> {
  const permission = await navigator.permissions?.query({name: 'geolocation'}).catch(() => null);
  if (permission?.state !== 'prompt') return;
  await new Promise(resolve => permission.addEventListener('change', resolve, {once: true}));
}

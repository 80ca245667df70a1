import {metresApart} from '../../shared/ground.ts';
import {page} from '../../shared/page-scope.ts';
import type {MobilitySceneProxy} from '../active/types.ts';
import {type ScreenId, visibleScreen} from '../page/library.ts';
import {SCREENS} from './screen-table.ts';
import {booking, type GpsObservation, passengerSession, passengerSessionCurrent, shell} from './state.ts';

const GPS_MAX_AGE = 60_000; // ms

const followers = new Set<(fix: GpsObservation) => void>();

/** Hands every accepted position of the continuous watch on. */
export function followPosition(hear: (fix: GpsObservation) => void): void {
  followers.add(hear);
}

let gpsWatch: number | null = null;

let gpsRevision = 0;

/** The map that carries the dot. */
let gpsScene: MobilitySceneProxy | null = null;

/** Keeps a position of the device when it can be trusted and is not older than the one before; answers it then. */
export function updatePassengerGpsFix({coords, timestamp}: GeolocationPosition): GpsObservation | null {
  const {latitude: lat, longitude: lng, accuracy} = coords;
  const fix = page.RiderGpsLayer?.observation({lat, lng, accuracy, observed_at: timestamp}, {maxAge: GPS_MAX_AGE});
  if (!fix || (shell.pickupGpsFix && fix.observed_at < shell.pickupGpsFix.observed_at)) return null;
  shell.pickupGpsFix = fix;
  return fix;
}

function passengerGpsMapVisible(screen: ScreenId | null = visibleScreen()): boolean {
  return !shell.passengerGpsPaused && !document.hidden && screen !== null && SCREENS[screen].position === true;
}

/** Starts or stops the watch of the device's position as the given screen, by default the visible one, needs it. */
export function syncPassengerGpsWatch(screen: ScreenId | null = visibleScreen()): void {
  if (!shell.passengerGpsEnabled || !passengerGpsMapVisible(screen) || !passengerSessionCurrent()) {
    stopPassengerGpsWatch();
    return;
  }
  if (gpsWatch !== null) return;

  const revision = ++gpsRevision;
  const session = passengerSession();
  const current = () => revision === gpsRevision && session() && !shell.passengerGpsPaused && !document.hidden;

  try {
    const watch = navigator.geolocation.watchPosition(
      position => {
        if (!current()) return;
        const fix = updatePassengerGpsFix(position);
        if (!fix) return;
        paintPassengerGps();
        for (const hear of followers) hear(fix);
      },
      ({code, PERMISSION_DENIED}) => {
        if (!current() || code !== PERMISSION_DENIED) return;
        shell.passengerGpsEnabled = false;
        stopPassengerGpsWatch();
        shell.pickupGpsFix = null;
        paintPassengerGps();
      },
      {enableHighAccuracy: true, maximumAge: 5000, timeout: 15_000},
    );
    // The first report may have come, and stopped the watch, before its id was known.
    if (revision === gpsRevision) gpsWatch = watch;
    else navigator.geolocation.clearWatch(watch);
  } catch {
    // The dot is a help and never a condition.
  }
}

export function stopPassengerGpsWatch(): void {
  gpsRevision++;
  if (gpsWatch !== null) navigator.geolocation.clearWatch(gpsWatch);
  gpsWatch = null;
}

export function paintPassengerGps(screen: ScreenId | null = visibleScreen()): void {
  const layer = shell.passengerGpsLayer;
  if (!layer) return;
  const {pickupGpsFix: fix} = shell;
  if (!passengerGpsMapVisible(screen) || !fix || (screen === 's-options' && standsAtPickup(fix))) {
    layer.clear();
    return;
  }
  gpsScene = screen === 's-active' ? (page.activeScene ?? null) : shell.passengerMap;
  layer.set(fix);
}

/** On the map of a whole trip the dot would only cover the mark of the pickup. */
function standsAtPickup(fix: GpsObservation): boolean {
  return booking.pickup !== null && metresApart(booking.pickup, fix) < 40;
}

/** Makes the layer that draws the position, and lets it rest while nobody looks at the page. */
export function bindPosition(): void {
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) shell.pickupGpsFix = null;
    syncPassengerGpsWatch();
    paintPassengerGps();
  });

  shell.passengerGpsLayer =
    page.RiderGpsLayer?.create({
      getScene: () => gpsScene,
      id: 'passenger-device-gps',
      maxAge: GPS_MAX_AGE,
      onExpire() {
        shell.pickupGpsFix = null;
        paintPassengerGps();
      },
    }) ?? null;
}

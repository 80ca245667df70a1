import {page} from '../../shared/page-scope.ts';
import type {Id, RideRecord, RiderLocation} from '../../shared/records.ts';
import type {ShellTools} from '../app/ride/ride-extras.ts';
import {element} from '../page/library.ts';

const AGAIN = 5000; // ms between two samples of a passenger who stands still
const FIX = {accuracy: 100, age: 20_000}; // metres, ms
const LOCATING = {enableHighAccuracy: true, maximumAge: 0, timeout: 15_000};

const IDLE = 'Сподели къде чакаш';

/** After these answers the server takes no sample of this ride any more. */
const REFUSED = [401, 403, 404, 409];

type Fix = Pick<RiderLocation, 'lat' | 'lng' | 'accuracy' | 'observed_at'>;

/**
 * Where the passenger waits, for the driver of this very assignment, from the passenger's tap until anything changes.
 * Whatever ends it also takes the last position off the server.
 */
export function createRiderLocation() {
  let tools: Pick<ShellTools, 'ask' | 'shell'>;
  let ride: RideRecord | null = null;
  let scope = '';
  let session: string | null = null;
  let watch: number | null = null;
  let timer: ReturnType<typeof setInterval> | undefined;
  let fix: Fix | null = null;
  /** Raised by every start and stop: what belongs to an earlier one changes nothing. */
  let epoch = 0;
  /** The one sample that may be on its way. */
  let sample: {epoch: number; settled: Promise<unknown>} | null = null;
  /** The ride whose driver may know a position. */
  let told: Id | null = null;
  let words = '';

  const button = () => element('share-pickup-location');
  const path = (id: Id) => `/api/rides/${encodeURIComponent(id)}/rider-location`;

  function configure(shellTools: Pick<ShellTools, 'ask' | 'shell'>): void {
    tools = shellTools;
    say(IDLE);
    button().addEventListener('click', () => (watch === null ? start() : stop()));
    document.addEventListener('visibilitychange', () => document.hidden && stop());
    addEventListener('pagehide', stop);
  }

  function setRide(record: RideRecord | null): void {
    const shareable = isAwaited(record) ? record : null;
    const {id, status, driver, times} = shareable ?? {};
    const now = JSON.stringify([id, status, driver?.id, times?.assigned_at]);
    const {sessionIdentity} = tools.shell.api;
    if (now !== scope || sessionIdentity !== session) {
      stop();
      ride = shareable;
      scope = now;
      session = sessionIdentity;
    }
    if (button().hidden !== !shareable) button().hidden = !shareable;
  }

  function say(text: string): void {
    const pressed = String(watch !== null);
    if (button().ariaPressed !== pressed) button().ariaPressed = pressed;
    if (text === words) return;
    words = text;
    button().textContent = text;
  }

  function start(): void {
    if (!navigator.geolocation) {
      say('Телефонът не предоставя GPS');
      return;
    }
    const mine = ++epoch;
    watch = navigator.geolocation.watchPosition(
      position => mine === epoch && located(position),
      () => {
        if (mine !== epoch) return;
        stop();
        say('Разреши GPS от настройките');
      },
      LOCATING,
    );
    timer = setInterval(send, AGAIN);
    say('Определяме къде чакаш · Спри');
  }

  function located({coords, timestamp}: GeolocationPosition): void {
    const {latitude: lat, longitude: lng, accuracy} = coords;
    if (!(accuracy <= FIX.accuracy) || Date.now() - timestamp > FIX.age) return;
    const byService = timestamp + (page.serviceAhead ?? 0);
    fix = {lat, lng, accuracy, observed_at: new Date(byService).toISOString()};
    void send();
  }

  async function send(): Promise<void> {
    const {ask, shell} = tools;
    if (sample?.epoch === epoch || !fix || !ride?.driver) return;
    if (document.hidden || shell.api.sessionIdentity !== session) return;
    const body: RiderLocation = {...fix, driver_id: ride.driver.id, assigned_at: ride.times.assigned_at ?? ''};
    told = ride.id;
    const answer = ask('POST', path(ride.id), {body, read: taken => taken || null}).then(
      () => null,
      failure => Object(failure),
    );
    const mine = {epoch, settled: answer};
    sample = mine;
    const failure = await answer;
    if (sample === mine) sample = null;
    if (mine.epoch !== epoch) return;
    say(failure ? 'Няма актуална позиция · Опитай пак' : 'Споделяш къде чакаш · Спри');
    if (REFUSED.includes(failure?.status)) stop();
  }

  function stop(): void {
    epoch++;
    if (watch !== null) navigator.geolocation.clearWatch(watch);
    clearInterval(timer);
    watch = null;
    fix = null;
    say(IDLE);
    if (told === null) return;
    const id = told;
    told = null;
    erase(id);
    // A sample under way can reach the server after the deletion.
    void sample?.settled.then(() => {
      if (watch !== null && ride?.id === id) told = id;
      else erase(id);
    });
  }

  function erase(id: Id): void {
    tools.ask('DELETE', path(id), {read: () => true}).catch(() => undefined);
  }

  return {configure, setRide, stop};
}

const isAwaited = (ride: RideRecord | null): ride is RideRecord =>
  (ride?.status === 'assigned' || ride?.status === 'waiting') && ride.driver?.id !== undefined;

// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {pageMarkup} from '../../build/page-markup.ts';
import {page} from '../../shared/page-scope.ts';
import type {RideRecord} from '../../shared/records.ts';

/**
 * The success callback of the latest watch. Each new watch replaces it, so comparing it with an
 * earlier one shows whether watching began anew.
 */
let located: PositionCallback = () => {};
const geolocation = {
  watchPosition(success: PositionCallback) {
    located = success;
    return 1;
  },
  clearWatch() {},
};
Object.defineProperty(navigator, 'geolocation', {value: geolocation});

// Scripts and stylesheet links are cut out of the markup. The modules below are imported
// dynamically because static imports would be evaluated before the geolocation and the markup are
// in place.
document.body.innerHTML = pageMarkup().replace(/<script[\s\S]*?<\/script>|<link[^>]*>/g, '');
await import('../../shared/vehicle-presentation/index.ts');
await import('./index.ts');

const $ = (id: string) => document.getElementById(id) as HTMLElement;
const dialog = $('find-vehicle-dialog') as HTMLDialogElement;
const HERE = {latitude: 42.1437, longitude: 24.7496, accuracy: 5};

/**
 * The dialog sends this event when its covering changes, not at every paint, so `[true]` also
 * proves that it was not announced twice.
 */
const covers: boolean[] = [];
document.addEventListener('passenger-inspection-visibility', event =>
  covers.push((event as CustomEvent<{covered: boolean}>).detail.covered),
);

/**
 * `change` is spread over the vehicle last: `{plate: undefined}` therefore takes the plate away.
 * The assignment lies a minute back, so positions stamped now are later than it.
 */
const ride = (status: RideRecord['status'], change: object = {}) =>
  ({
    id: 'r1',
    status,
    driver: {id: 'd1', vehicle: {plate: 'РВ 0252 ТХ', ...change}},
    times: {assigned_at: new Date(Date.now() - 60_000).toISOString()},
  }) as RideRecord;

/**
 * Hands the record back, so that `placeCar` can build a position with the same ride, driver and
 * assignment.
 */
function tell(record: RideRecord) {
  page.OstrelFindVehicle?.setRide(record, async () => null);
  return record;
}

/**
 * The car stands due north on the same longitude, a bearing of 0. A degree of latitude is about
 * 111,195 m, so 100 becomes roughly 0.0009°.
 */
function placeCar({id, driver, times}: RideRecord, metresNorth: number) {
  page.OstrelFindVehicle?.position({
    ride_id: id,
    driver_id: driver?.id ?? '',
    assigned_at: times.assigned_at ?? '',
    lat: HERE.latitude + metresNorth / 111_195,
    lng: HERE.longitude,
    accuracy: 5,
    ts: new Date().toISOString(),
  });
}

/**
 * A phone lying flat. `alpha` runs against the compass: 10 means a heading of 350, and 350 a
 * heading of 10.
 */
function turnPhone(alpha: number, absolute = true) {
  const name = absolute ? 'deviceorientationabsolute' : 'deviceorientation';
  dispatchEvent(Object.assign(new Event(name), {absolute, alpha, beta: 0, gamma: 0}));
}

// Without `DeviceOrientationEvent` the compass counts as permitted and nobody is asked. `covers`
// is emptied in place because the listener above keeps pushing into that same array.
beforeEach(() => {
  vi.useFakeTimers({now: Date.parse('2026-06-01T09:10:00.000Z')});
  Object.assign(globalThis, {api: {user: {id: 'u1'}, sessionIdentity: 'one'}, DeviceOrientationEvent: undefined});
  covers.length = 0;
});

// The tests share one dialog, so it is closed after each, while the timers are still the fake ones
// that it was opened under.
afterEach(() => {
  page.OstrelFindVehicle?.close();
  vi.useRealTimers();
});

test('it opens for a car that waits, and is gone with the record that says the ride began', () => {
  const opener = $('active-find-vehicle');
  tell(ride('assigned'));
  page.OstrelFindVehicle?.open();
  expect([opener.hidden, dialog.open]).toEqual([true, false]);

  tell(ride('waiting'));
  opener.focus();
  opener.click();
  expect([opener.hidden, dialog.open, covers]).toEqual([false, true, [true]]);
  tell(ride('in_progress'));
  expect([opener.hidden, dialog.open, covers]).toEqual([true, false, [true, false]]);
});

// With the car due north, `alpha` 10 puts the arrow at 10° and `alpha` 350 at a bearing of 350.
// The short way is -20, so the angle counts on to -10 instead of jumping to 350. The light follows
// with 14 × sin(-10°), which is -2.43 %.
test('a turn of the phone moves the arrow the short way and writes nothing', async () => {
  const record = tell(ride('waiting'));
  page.OstrelFindVehicle?.open();
  // Lets the awaited permission settle; until then the compass has no listeners and a turn would
  // be lost.
  await vi.advanceTimersByTimeAsync(0);
  located({coords: HERE, timestamp: Date.now()} as GeolocationPosition);
  placeCar(record, 998);
  expect($('find-vehicle-distance').textContent).toBe('≈ 1,0 км');

  // The first turn does change text, from north up to relative to the phone, so watching begins
  // after it. Attributes are not observed, which leaves the styles of arrow and light out of the
  // records.
  turnPhone(10);
  const changes = new MutationObserver(() => {});
  changes.observe(dialog, {subtree: true, childList: true, characterData: true});
  // Headings that follow each other within one frame are dropped; this lets the second turn count.
  vi.advanceTimersByTime(100);
  turnPhone(350);
  expect(changes.takeRecords()).toEqual([]);
  expect([$('find-vehicle-arrow').style.rotate, $('find-vehicle-light').style.translate]).toEqual(['-10deg', '-2.43%']);
});

// The finder closes before it starts again, and the dialog must hide that: no call of `close`, no
// second covering event, yet a new watch.
test('beginning anew leaves the dialog standing', () => {
  tell(ride('waiting'));
  page.OstrelFindVehicle?.open();
  const gone = vi.spyOn(dialog, 'close');
  const earlier = located;
  $('find-vehicle-retry').click();
  expect([gone.mock.calls.length, dialog.open, covers, located === earlier]).toEqual([0, true, [true], false]);
});

// The click runs its handlers synchronously and nothing is awaited before the first expectation,
// so the request has to happen within the tap. The later turn would switch the label if the
// refused compass were listening.
test('the compass is asked for in the very task of the tap, and a refusal costs only the compass', async () => {
  const requestPermission = vi.fn(async () => 'denied');
  Object.assign(globalThis, {DeviceOrientationEvent: {requestPermission}});
  const record = tell(ride('waiting'));
  $('active-find-vehicle').click();
  expect(requestPermission).toHaveBeenCalledExactlyOnceWith(true);
  await vi.advanceTimersByTimeAsync(0);
  located({coords: HERE, timestamp: Date.now()} as GeolocationPosition);
  placeCar(record, 100);
  turnPhone(90);
  expect($('find-vehicle-north').textContent).toBe('Север е нагоре');
});

// `alpha` without `absolute` counts from an arbitrary start and says nothing of north, so it is
// ignored. The second, absolute turn shows that the listeners were there all along.
test('a phone without a compass, which only knows how far it was turned, keeps north up', async () => {
  const record = tell(ride('waiting'));
  page.OstrelFindVehicle?.open();
  await vi.advanceTimersByTimeAsync(0);
  located({coords: HERE, timestamp: Date.now()} as GeolocationPosition);
  placeCar(record, 100);
  turnPhone(90, false);
  expect($('find-vehicle-north').textContent).toBe('Север е нагоре');
  turnPhone(90);
  expect($('find-vehicle-north').textContent).toBe('Спрямо телефона');
});

test('it does not outlast a look away from the page', () => {
  tell(ride('waiting'));
  page.OstrelFindVehicle?.open();
  // Restored before the expectation, so that a failure here does not leave the page hidden for the
  // tests that follow.
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  document.dispatchEvent(new Event('visibilitychange'));
  hidden.mockRestore();
  expect([dialog.open, covers]).toEqual([false, [true, false]]);
});

// The fleet number goes before the plate, and without either the words become general. At 5 m the
// car is within the 5 m error of both positions, so an instruction takes the place of the arrow.
test.each([
  [{fleet_number: 252}, ['Номер на таксито', '№252', 'Потърси №252 върху таксито.']],
  [{}, ['Регистрационен номер', 'РВ 0252 ТХ', 'Провери регистрационния номер.']],
  [{plate: undefined}, ['Автомобил', 'Твоето такси', 'Използвай чата или се обади на шофьора.']],
])('beside the car it says what to look for: %o', (vehicle, words) => {
  const record = tell(ride('waiting', vehicle));
  page.OstrelFindVehicle?.open();
  located({coords: HERE, timestamp: Date.now()} as GeolocationPosition);
  placeCar(record, 5);
  const parts = ['identity-label', 'number', 'instruction'].map(name => $(`find-vehicle-${name}`).textContent);
  expect(parts).toEqual(words);
  expect([$('find-vehicle-near').hidden, $('find-vehicle-arrow').hidden]).toEqual([false, true]);
});

// @vitest-environment happy-dom

import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page as scope} from '../../../shared/page-scope.ts';
import type {RideRecord} from '../../../shared/records.ts';
import {onWsMessage} from '../events.ts';
import {SESSION_CHANGES, settled, text} from '../shell.fixture.ts';
import {booking, shell} from '../state.ts';
import {currentRide, scheduledRides} from './known-rides.ts';
import {openRide, ride, tellRides, visible} from './ride.fixture.ts';
import {renderRide} from './ride-status.ts';
import {checkRides, follow, listenToOtherTabs, refreshCurrentRide} from './server-rides.ts';

/**
 * The opened page with its held requests and spies; the shared page object is imported as `scope`
 * to keep the two apart.
 */
let page: ReturnType<typeof openRide>;

// The clock is faked before the page opens, so that timers set during opening obey the test as
// well.
beforeEach(() => {
  vi.useFakeTimers();
  page = openRide();
});
afterEach(() => vi.useRealTimers());

/**
 * Counts readings of the whole list only, not those of `/active` or of a single ride.
 */
const asked = () => page.requests.filter(({path}) => path === '/api/rides').length;
const assigned = (change: Partial<RideRecord> = {}) => ride({status: 'assigned', version: 4, ...change});
/**
 * Takes anything, so that a test can also send a record which cannot be read.
 */
const update = (record: unknown) => onWsMessage({type: 'ride_update', ride: record as RideRecord});

// The first call starts a reading and the other two come while it runs. They share one further
// reading between them, so three calls make two requests for the list, not three, and all three
// promises resolve to true.
test('a reading serves all who ask meanwhile, and is made once more when there was another reason', async () => {
  const all = [checkRides(), checkRides(), checkRides()];
  expect(asked()).toBe(1);
  await page.request('/api/rides/active').answer(null);
  await page.requests.find(({path}) => path === '/api/rides')?.answer([]);
  expect(asked()).toBe(2);
  await tellRides(page, []);
  expect(await Promise.all(all)).toEqual([true, true, true]);
  expect(asked()).toBe(2);
});

// The failure resolves to null instead of throwing. After 2000 ms the line has still not been told
// that the connection is back; that happens once the repeated reading is answered. The answer also
// brings the end of the ride, hence `s-rate`.
test('a reading that fails says so on the ride’s line, and is tried again until it succeeds', async () => {
  renderRide(assigned());
  const read = refreshCurrentRide();
  await page.request('/api/rides/r1').refuse();
  expect(await read).toBeNull();
  expect(page.screen.activeStatus).toHaveBeenCalledWith('connection', 'Не успяхме да обновим пътуването');
  const line = vi.fn();
  Object.assign(scope, {activeRideConnection: line});
  await vi.advanceTimersByTimeAsync(2000);
  expect(line).not.toHaveBeenCalled();
  await tellRides(page, [assigned({status: 'completed', version: 5})]);
  expect([visible(), line.mock.calls.length]).toEqual(['s-rate', 1]);
  // `openRide` does not replace this member, so it would otherwise stay on the shared object for
  // the tests that follow.
  delete scope.activeRideConnection;
});

// Each refusal is followed by a wait twice as long as the last, from 2 to 16 seconds. After the
// fifth no time passes, so a long wait is still pending when the ride is followed.
test('a ride that is followed after the phone has slept is read soon, whatever was put off before', async () => {
  void checkRides();
  for (const pause of [2000, 4000, 8000, 16_000, 0]) {
    await page.request('/api/rides/active').refuse();
    await vi.advanceTimersByTimeAsync(pause);
  }
  const before = asked();
  // Moves the clock ten minutes on without firing a timer, as a sleeping phone would.
  vi.setSystemTime(Date.now() + 600_000); // timers stood still
  follow('r2');
  await vi.advanceTimersByTimeAsync(1000);
  // Exactly one more reading within a second shows that the pending long wait did not hold it
  // back.
  expect(asked()).toBe(before + 1);
});

type Overtaken = [string, (page: ReturnType<typeof openRide>) => unknown];

// Every row makes the held answer stale in its own way. In the first, version 6 is already shown
// when version 5 arrives.
test.each<Overtaken>([
  ['newer news came', () => renderRide(assigned({status: 'in_progress', version: 6}))],
  ['the page started anew', () => shell.bootGeneration++],
  ['another ride is current', () => renderRide(ride({id: 'r9', status: 'assigned'}))],
  ...SESSION_CHANGES.map(([how, change]): Overtaken => [how, ({session}) => change(session)]),
])('what was read before %s changes nothing', async (_, change) => {
  // With r1 current, the check asks for `/api/rides/r1`, and that request is held while the change
  // happens.
  renderRide(assigned());
  void checkRides();
  change(page);
  // Taken after the change, so only the effect of the late answer is compared. Were it accepted,
  // the completed ride would bring up `s-rate`.
  const before = [visible(), currentRide];
  await page.request('/api/rides/r1').answer(assigned({status: 'completed', version: 5}));
  expect([visible(), currentRide]).toEqual(before);
});

// With an empty list the fixture answers null for the active ride and refuses r1 with 404, which
// ends the ride on this page.
test('a ride that the server does not know any more gives way to home', async () => {
  renderRide(assigned());
  void checkRides();
  await tellRides(page, []);
  expect([visible(), currentRide]).toEqual(['s-home', null]);
});

// The second list has r2 cancelled and r3 with a note: the first must leave the planned rides, the
// second must be replaced by its newer record. The screen and the chosen destination stay as they
// were throughout.
test('planned rides come, change and go with the server’s list, and leave a booking alone', async () => {
  const planned = (id: string, change: Partial<RideRecord> = {}) =>
    ride({id, version: 1, scheduled_pending: true, scheduled_for: '2099-06-01T04:30:00Z', ...change});
  page.show('s-options');
  booking.dropoff = ride().dropoff;
  void checkRides();
  await tellRides(page, [planned('r2'), planned('r3')]);
  void checkRides();
  await tellRides(page, [
    planned('r2', {status: 'cancelled', version: 2}),
    planned('r3', {version: 2, note: 'вход Б'}),
  ]);
  expect([...scheduledRides.values()].map(({id, note}) => [id, note])).toEqual([['r3', 'вход Б']]);
  expect([visible(), booking.dropoff]).toEqual(['s-options', ride().dropoff]);
});

/**
 * Carries only the ride's id, so the page has to read the ride itself to show it.
 */
const notice = (ride_id: string, type = 'ride_assigned') =>
  onWsMessage({type: 'notification', notification: {type, title: 'Намерихме такси', body: '', payload: {ride_id}}});

const carMoves = () => onWsMessage({type: 'driver_position', ride_id: 'r1', lat: 42.14, lng: 24.75, ts: ''});

// Each row holds what happens and the record that the server then gives. Whatever was on the
// screen before, that record must end up as the current ride on `s-active`.
test.each<[string, () => unknown, RideRecord]>([
  ['a notification names a ride that was ordered elsewhere', () => notice('r7'), assigned({id: 'r7'})],
  [
    'a notification knows more than the ride on the screen',
    () => {
      renderRide(ride({version: 1}));
      notice('r1');
    },
    assigned(),
  ],
  [
    'an older record comes after a newer one',
    () => {
      renderRide(assigned());
      // Version 2 arrives after version 4 and is drawn for the moment, as the next line expects;
      // the reading that follows puts the ride back on its own screen.
      update(ride({version: 2}));
      expect(visible()).toBe('s-searching');
    },
    assigned(),
  ],
  [
    'another ride is under way than the one on the screen',
    () => {
      renderRide(ride({id: 'old', status: 'completed'}));
      update(assigned());
    },
    assigned(),
  ],
  ['an event cannot be read', () => update({status: 7}), assigned()],
  [
    'nothing but its car’s positions has come of a ride for long',
    async () => {
      // The reading that comes with following the ride is answered first, so that it cannot be
      // taken for the one that the silence causes. For the next 30 seconds only positions come,
      // which must not count as news of the ride.
      renderRide(assigned({version: 1}));
      await vi.advanceTimersByTimeAsync(1000);
      await tellRides(page, [assigned({version: 1})]);
      for (let second = 0; second < 30; second++) {
        carMoves();
        await vi.advanceTimersByTimeAsync(1000);
      }
    },
    assigned({status: 'waiting'}),
  ],
  [
    'a car moves for a ride that still looks for one',
    () => {
      // The record says `searching`, so a moving car hints that an acceptance was missed.
      renderRide(ride({version: 1}));
      carMoves();
    },
    assigned(),
  ],
])('the rides are read again when %s', async (_, happens, now) => {
  await happens();
  // Leaves time for a reading that is put off briefly rather than made at once.
  await vi.advanceTimersByTimeAsync(350);
  await tellRides(page, [now]);
  await settled();
  expect([visible(), currentRide]).toEqual(['s-active', now]);
});

// Twenty positions, one a second, of the same assignment cause just four requests, since the
// server keeps saying that the search goes on. A position with another `assigned_at` is a new
// reason and is looked into without that delay.
test('a car that moves for a search is looked into ever more rarely, and at once when it comes anew', async () => {
  renderRide(ride({version: 1}));
  await vi.advanceTimersByTimeAsync(1000);
  await tellRides(page, [ride({version: 1})]);
  // Unlike the outer `asked`, this counts requests of every path made during the given seconds.
  const asked = async (seconds: number, assigned_at: string) => {
    const before = page.requests.length;
    for (let second = 0; second < seconds; second++) {
      onWsMessage({type: 'driver_position', ride_id: 'r1', lat: 42.14, lng: 24.75, ts: '', assigned_at});
      await tellRides(page, [ride({version: 1})]);
      await vi.advanceTimersByTimeAsync(1000);
    }
    return page.requests.length - before;
  };
  expect(await asked(20, 'first')).toBe(4);
  expect(await asked(1, 'second')).toBe(1);
});

test('a ride ordered in another tab is shown in this one', async () => {
  const tabs: EventTarget[] = [];
  const told = vi.fn();
  // Collects each channel that is made, so the test can speak as the other tab. The stub is needed
  // only while `listenToOtherTabs` runs, as the page keeps the channel it made.
  vi.stubGlobal(
    'BroadcastChannel',
    class extends EventTarget {
      constructor() {
        super();
        tabs.push(this);
      }
      postMessage = told;
    },
  );
  listenToOtherTabs();
  vi.unstubAllGlobals();
  // The message carries no ride; it only prompts a reading, and the answer brings the search onto
  // the screen.
  tabs[0]?.dispatchEvent(new Event('message'));
  await tellRides(page, [ride()]);
  expect(visible()).toBe('s-searching');
  expect(told).toHaveBeenCalledOnce();
});

// The id and status are sound, so the search still opens. The unusable addresses give way to the
// general words for pickup and destination, and no other broken field stops the drawing.
test('wrong types in a ride cost only what they say', async () => {
  const broken = {...ride(), pickup: {address: 7}, dropoff: null, stops: 'x', driver: {name: {}}, times: [], note: 3};
  void checkRides();
  await tellRides(page, [broken as unknown as RideRecord]);
  expect([visible(), text('searching-pickup'), text('searching-dropoff')]).toEqual([
    's-searching',
    'Място на вземане',
    'Дестинация',
  ]);
});

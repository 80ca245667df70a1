// @vitest-environment happy-dom
import {afterEach, expect, test, vi} from 'vitest';
import '../../shared/vehicle-presentation/index.ts';
import type {DriverPosition, RideRecord} from '../../shared/records.ts';
import {createFinder, type FinderView, type OpenFinderView} from './finder.ts';

/**
 * Nine minutes after the assignment, which leaves room for positions that are old and yet belong
 * to this ride.
 */
const NOW = Date.parse('2026-06-01T09:10:00.000Z');
const ASSIGNED = '2026-06-01T09:01:00.000Z';
const HERE = {lat: 42.1437, lng: 24.7496};
const METRE = 1 / 111_195; // of latitude

/**
 * The slash in the id is there to show that the request path encodes it, as `r%2F1`.
 */
const RIDE = {
  id: 'r/1',
  status: 'waiting',
  driver: {id: 'd1', vehicle: {make: 'Hyundai', model: 'Ioniq', plate: 'РВ 0252 ТХ', fleet_number: 252}},
  times: {requested_at: ASSIGNED, assigned_at: ASSIGNED},
} as RideRecord;

/**
 * A good position `north` metres due north of the phone, so its true bearing is 0; `change`
 * replaces single fields. Its time is fixed at `NOW` and does not follow the test's clock.
 */
const car = (north: number, change: Partial<DriverPosition> = {}): DriverPosition => ({
  ride_id: RIDE.id,
  driver_id: 'd1',
  assigned_at: ASSIGNED,
  lat: HERE.lat + north * METRE,
  lng: HERE.lng,
  accuracy: 5,
  ts: new Date(NOW).toISOString(),
  ...change,
});

// Also undoes the spy on `document.hidden`, which the case that sets it does not restore itself.
afterEach(() => {
  vi.restoreAllMocks();
});

/**
 * Starts a finder on fakes and returns handles to drive it. `state` is the very object that the
 * finder gets as its context, so a test changes the ride or the session by assigning to it. By
 * default the snapshot request never settles, which keeps it out of tests that send positions
 * themselves.
 */
function openFinder({geolocation = true, snapshot = async (): Promise<unknown> => new Promise(() => {})} = {}) {
  // `watches` and `repeats` go up on start and down on stop, so 0 means that everything begun was
  // let go.
  const state = {now: NOW, ride: RIDE, session: 'one', watches: 0, repeats: 0};
  let view: FinderView = {open: false};
  let painted = 0;
  let located: PositionCallback = () => {};
  let lost: PositionErrorCallback = () => {};
  let tick = () => {};
  const request = vi.fn(snapshot);
  const geo = {
    watchPosition(success: PositionCallback, failure: PositionErrorCallback) {
      [located, lost] = [success, failure];
      return ++state.watches;
    },
    clearWatch: () => void state.watches--,
  } as unknown as Geolocation;
  const finder = createFinder({
    // `null` stands for a device without a receiver; leaving the option out is what the dialog
    // does for the ordinary case.
    context: () => state,
    request,
    geo: geolocation ? geo : (null as unknown as Geolocation),
    // Both clocks read the same number, so moving `state.now` ages positions and compass readings
    // alike.
    clock: () => state.now,
    steady: () => state.now,
    paint(next) {
      view = next;
      painted++;
    },
    // Keeps the callback instead of scheduling it: time passes for the finder when a test says so.
    repeat(callback) {
      tick = callback;
      return ++state.repeats;
    },
    stopRepeat: () => void state.repeats--,
  });
  // Every test therefore begins with an open finder that has asked for the phone's place and has
  // none yet.
  finder.start();
  return {
    finder,
    state,
    request,
    // Getters, because a plain property would keep the value from the moment that this object was
    // made.
    get painted() {
      return painted;
    },
    /** What is seen; a closed dialog has nothing. */
    get seen() {
      const {status, distance, bearing, relative} = (view.open ? view : {}) as Partial<OpenFinderView>;
      return {status, distance, bearing: bearing == null ? bearing : Math.round(bearing), relative};
    },
    // Meant for an open finder; the cast does not check that.
    get view() {
      return view as OpenFinderView;
    },
    // The default time is read at each call, so a fix is fresh unless a test says otherwise.
    locate: (accuracy = 5, timestamp = state.now) =>
      located({
        coords: {latitude: HERE.lat, longitude: HERE.lng, accuracy},
        timestamp,
      } as GeolocationPosition),
    fail: (code: number) => lost({code} as GeolocationPositionError),
    // Ticks once, however long the wait; what depends on age has to come from the clock and not
    // from the number of ticks.
    wait(ms: number) {
      state.now += ms;
      tick();
    },
  };
}

// The missing piece is named in turn, first the phone's place and then the car's. The numbers are
// rounded for reading: 122 m becomes 120, and errors of 12.4 and 7.6 become 12 and 8.
test('from two good fixes comes a distance, a direction and how exact they are', () => {
  const open = openFinder();
  expect(open.seen.status).toBe('Разреши местоположението, за да намериш автомобила.');
  open.locate(12.4);
  expect(open.seen.status).toBe('Очакваме актуална позиция на автомобила.');
  open.finder.position(car(122, {accuracy: 7.6}));
  expect(open.seen).toEqual({status: 'Автомобилът е на север', distance: 120, bearing: 0, relative: false});
  expect(open.view).toMatchObject({fleetNumber: 252, plate: 'РВ 0252 ТХ', showModel: true, model: 'Ioniq'});
  expect(open.view.note).toBe('По права линия · твоята точност ±12 м · автомобил ±8 м');

  open.finder.position(car(40, {accuracy: null, ts: new Date(NOW + 1000).toISOString()}));
  expect(open.view.note).toBe('По права линия · твоята точност ±12 м · точността на автомобила е неизвестна');
  // The phone's fix is now 30.5 s old, the car's 29.5 s, so it is the passenger's own place that
  // is reported as stale.
  open.wait(30_500);
  expect(open.seen).toMatchObject({status: 'Позицията ти е остаряла. Изчакай нов GPS сигнал.', distance: null});
});

// The errors add up to 10 m. Coming from nearby, 14 m gives no arrow and 16 m does; once shown it
// survives 13 m and goes at 11 m. The order matters, since 13 m keeps an arrow here that 14 m did
// not earn. The gap stops it from flickering at one border.
test('the arrow appears a little beyond the reach of both errors, and stays until the car is within it', () => {
  const open = openFinder();
  open.locate();
  const directionAt = (north: number, seconds: number) => {
    // Each position is a second later than the last, because an older one would be dropped. They
    // run up to 3 s ahead of the clock, which is still accepted.
    open.finder.position(car(north, {ts: new Date(NOW + seconds * 1000).toISOString()}));
    return open.seen.bearing !== null;
  };
  expect([directionAt(14, 0), directionAt(16, 1), directionAt(13, 2), directionAt(11, 3)]).toEqual([
    false,
    true,
    true,
    false,
  ]);
  expect(open.seen).toMatchObject({status: 'Автомобилът е наблизо.', distance: 10});
});

// The car is 200 m off, well beyond either error, so the missing distance is due to the accuracy
// and not to nearness.
test.each([
  ['the phone', 70, 5],
  ['the car', 5, 61],
])('when %s knows its place only vaguely, nothing is measured', (_, own, its) => {
  const open = openFinder();
  open.locate(own);
  open.finder.position(car(200, {accuracy: its}));
  expect(open.seen).toMatchObject({
    status: 'GPS сигналът е неточен. Изчакай на открито или се обади на шофьора.',
    distance: null,
  });
});

// Each case changes one field of a position at 300 m; had it been taken, the distance would leave
// 100. The last case lies after the assignment and is recent, and is refused for its order.
test.each<[string, Partial<DriverPosition>]>([
  ['of another assignment', {assigned_at: '2026-06-01T09:00:00.000Z'}],
  ['of another driver', {driver_id: 'd2'}],
  ['from the future', {ts: new Date(NOW + 6000).toISOString()}],
  ['from before the driver took the ride', {ts: '2026-06-01T09:00:59.000Z'}],
  ['that tells no place', {lat: null as unknown as number}],
  ['older than the last', {ts: new Date(NOW - 1000).toISOString()}],
])('a position %s moves nothing', (_, change) => {
  const open = openFinder();
  open.locate();
  open.finder.position(car(100));
  open.finder.position(car(300, change));
  expect(open.seen.distance).toBe(100);
});

// The car is due north, so a heading of 90 puts it at 270, to the left; had 95 been taken, it
// would be 265. Counting starts after the first heading: the four calls that follow lead to two
// paints.
test('the arrow turns with the phone, without a repaint for every tremor, and back to north when the compass is silent', () => {
  const open = openFinder();
  open.locate();
  open.finder.position(car(100));
  open.finder.heading(-0.1);
  expect(open.seen).toMatchObject({relative: true, status: 'Автомобилът е пред теб.'});
  const before = open.painted;
  open.state.now += 100;
  open.finder.heading(0.3);
  open.finder.heading(Number.NaN);
  open.finder.heading(90);
  open.finder.heading(95); // within the same frame
  expect(open.painted).toBe(before + 2);
  expect(open.seen).toMatchObject({bearing: 270, status: 'Автомобилът е вляво.'});
  // Over three seconds without a heading make the last one worthless, and the arrow returns to the
  // true bearing.
  open.wait(3100);
  expect(open.seen).toMatchObject({bearing: 0, relative: false, status: 'Автомобилът е на север'});
});

// In the geolocation standard, 1 is a refused permission and 3 a timeout. Even with good positions
// of both at hand, the trouble takes the distance away.
test.each([
  [1, 'Местоположението не е разрешено. Можеш да се обадиш на шофьора.'],
  [3, 'Няма GPS сигнал. Изчакай на открито или опитай отново.'],
])('trouble %s of the phone’s receiver is told until it has a place again', (code, status) => {
  const open = openFinder();
  open.finder.position(car(100));
  open.locate();
  open.fail(code);
  expect(open.seen).toMatchObject({status, distance: null});
  // Moved without a tick, so that it is the new fix itself that brings the distance back.
  open.state.now += 1000;
  open.locate();
  expect(open.seen.distance).toBe(100);
});

// Without the phone's place the car's is of no use, so neither the request nor the repeating check
// is begun.
test('a device without a receiver says so and asks for nothing', () => {
  const open = openFinder({geolocation: false});
  open.finder.position(car(100));
  expect(open.seen.status).toBe('Местоположението не се поддържа на това устройство.');
  expect([open.request.mock.calls.length, open.state.repeats]).toEqual([0, 0]);
});

/**
 * An answer that agrees with `RIDE` in ride, status, driver and assignment; the cases spoil one
 * part of it.
 */
const snapshotOf = (change: object = {}) => ({
  ride_id: RIDE.id,
  status: 'waiting',
  assignment: {driver_id: 'd1', assigned_at: ASSIGNED},
  position: {lat: HERE.lat + 100 * METRE, lng: HERE.lng, ts: new Date(NOW).toISOString(), accuracy: 5},
  ...change,
});

// The third value is the status shown afterwards; `undefined` means that the finder has closed, as
// it does when the server knows no such ride. Other failures leave it open, and live positions
// still work.
test.each<[string, () => Promise<unknown>, string | undefined]>([
  ['with the car', async () => snapshotOf(), 'Автомобилът е на север'],
  ['without a car', async () => snapshotOf({position: null}), 'Очакваме потвърдена позиция на автомобила.'],
  [
    'about a later moment',
    async () => snapshotOf({status: 'in_progress'}),
    'Позицията на автомобила е недостъпна. Опитай отново.',
  ],
  [
    'that fails',
    () => Promise.reject(Object.assign(new Error(), {status: 500})),
    'Позицията на автомобила е недостъпна. Опитай отново.',
  ],
  ['that knows no such ride', () => Promise.reject(Object.assign(new Error(), {status: 404})), undefined],
])('an answer %s', async (_, snapshot, status) => {
  const open = openFinder({snapshot});
  open.locate();
  await vi.waitFor(() => expect(open.seen.status).toBe(status));
  expect(open.request).toHaveBeenCalledExactlyOnceWith('/api/rides/r%2F1/navigation');
  // One millisecond later than the snapshot's position, so that it counts as newer. For a closed
  // finder `status && 200` is `undefined`, just like the distance seen.
  open.finder.position(car(200, {ts: new Date(NOW + 1).toISOString()}));
  expect(open.seen.distance).toBe(status && 200);
});

// The changes take effect at `check`, which compares the context with what the finder was opened
// for.
test.each<[string, (state: ReturnType<typeof openFinder>['state']) => void]>([
  ['the ride begins', state => (state.ride = {...RIDE, status: 'in_progress'})],
  ['another car comes', state => (state.ride = {...RIDE, driver: {id: 'd2'}})],
  ['somebody else signs in', state => (state.session = 'two')],
  ['the page is hidden', () => vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)],
])('it closes when %s, and lets go of everything', (_, happens) => {
  const open = openFinder();
  open.locate();
  happens(open.state);
  open.finder.check();
  expect([open.finder.isOpen(), open.seen.status, open.state.watches, open.state.repeats]).toEqual([
    false,
    undefined,
    0,
    0,
  ]);
  // The fake still holds the callback of the ended watch; a fix that arrives so late must not
  // bring the view back.
  open.locate(5, NOW + 1);
  expect(open.seen.status).toBeUndefined();
});

// The second start leaves two requests open, and `answers` keeps them in order. The first belongs
// to the earlier opening and must be ignored although its content would fit.
test('what was asked for in an earlier opening does not reach the next one', async () => {
  const answers: ((value: unknown) => void)[] = [];
  const open = openFinder({snapshot: () => new Promise(resolve => answers.push(resolve))});
  open.finder.start();
  open.locate();
  answers[0]?.(snapshotOf());
  // Gives the reactions to the first answer a chance to run; without these turns the expectation
  // would hold simply because nothing had happened yet.
  await Promise.resolve();
  await Promise.resolve();
  expect(open.seen.distance).toBeNull();
  answers[1]?.(snapshotOf());
  await vi.waitFor(() => expect(open.seen.distance).toBe(100));
});

// @vitest-environment happy-dom

import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page as scope} from '../../../shared/page-scope.ts';
import type {RideRecord} from '../../../shared/records.ts';
import * as steps from '../booking/booking-steps.ts';
import {addressSearch, invalidateAddressSearch} from '../booking/search-state.ts';
import * as pin from '../pin/pin.ts';
import {keepRide} from '../ride/known-rides.ts';
import {fakeMap, openShell, position, SESSION_CHANGES, settled, text} from '../shell.fixture.ts';
import {booking, shell} from '../state.ts';
import * as cars from './free-cars.ts';
import {
  locatePassengerPickup,
  pausePassengerLocate,
  requestInitialPickup,
  resumeHomePickup,
  stopPassengerLocate,
  waitForPickup,
} from './pickup.ts';
import {acquireAutomaticPickupFix} from './pickup-fix.ts';
import {improveAutomaticPickupLabel, pickupAddressAtFix, refinePickupLabelFromGps} from './pickup-label.ts';

// With spy: true the modules keep their real code and calls are recorded; beforeEach then empties
// just the three functions that the tests count.
vi.mock('./free-cars.ts', {spy: true});
vi.mock('../pin/pin.ts', {spy: true});
vi.mock('../booking/booking-steps.ts', {spy: true});

/** A device that reports its position when the test says so. */
const device = {
  // Placeholders until a search hands over its callbacks; the latest search replaces those of the
  // one before.
  report: (_position: GeolocationPosition) => {},
  fail: (_failure: {code: number}) => {},
  watching: 0,
  watchPosition(report: PositionCallback, fail: PositionErrorCallback) {
    Object.assign(device, {report, fail});
    return ++device.watching;
  },
  getCurrentPosition: (report: PositionCallback, fail: PositionErrorCallback) =>
    void Object.assign(device, {report, fail}),
  // The id is ignored and open watches are merely counted, so a watch left open or cleared twice
  // shows as a number other than 0.
  clearWatch: () => void device.watching--,
};

const STREET = 'ул. „Железарска“ 12';
const here = {lat: 42.1437, lng: 24.7496};
const chosen = {...here, address: 'Мол Пловдив'};

let page: ReturnType<typeof openShell>;

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  vi.stubGlobal('navigator', {...navigator, geolocation: device});
  device.watching = 0;
  vi.mocked(cars.refreshNearby).mockImplementation(() => {});
  vi.mocked(pin.openPin).mockImplementation(() => {});
  vi.mocked(steps.advance).mockImplementation(() => {});
  addressSearch.field = 'dropoff';
  page = openShell();
  shell.passengerMap = fakeMap();
});

afterEach(() => {
  // Ends a search that a test left open while the fake clock it was started under is still in
  // place.
  stopPassengerLocate();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Reports a position and lets the promises that hang on it run, so the caller can look at the
 * outcome or answer the next request.
 */
async function report(accuracy: number, where = {}) {
  device.report(position(accuracy, where));
  await settled();
}

// Times count from the start of the search. With 38 m at 0 the wait of 1800 ms begins; the 30 m at
// 1000 is better but not precise, so it becomes the answer without starting the wait anew. With 39
// m at 8000 that wait would last until 9800, so the overall limit of 9000 ends the search first.
// The 60 m fix is shown but is not usable, and 120 m is ignored.
test.each<[string, [after: number, accuracy: number][], accuracy: number | null, ms: number]>([
  ['a precise fix ends it at once', [[0, 22]], 22, 0],
  ['a usable one waits a little for a better', [[0, 35]], 35, 1800],
  [
    'the better one that comes meanwhile',
    [
      [0, 35],
      [600, 20],
    ],
    20,
    600,
  ],
  [
    'a slightly better one keeps the first deadline',
    [
      [0, 38],
      [1000, 30],
    ],
    30,
    1800,
  ],
  [
    'coarse ones alone are none',
    [
      [0, 60],
      [3000, 120],
    ],
    null,
    9000,
  ],
  [
    'a coarse and then a usable one',
    [
      [0, 80],
      [8000, 39],
    ],
    39,
    9000,
  ],
])('looking for a position: %s', async (_, reports, accuracy, ms) => {
  const shown: boolean[] = [];
  const started = Date.now();
  let ended = 0;
  const looking = acquireAutomaticPickupFix(device, new AbortController().signal, (_fix, first) => shown.push(first));
  // Notes the moment on the fake clock when the promise settles, since the test itself runs the
  // clock well past it.
  void looking.then(() => {
    ended = Date.now() - started;
  });
  for (const [after, value] of reports) {
    // The table's times are absolute, so the clock moves by what is left until the next one.
    await vi.advanceTimersByTimeAsync(started + after - Date.now());
    device.report(position(value));
  }
  // Another 9000 ms after the last report outlasts both the short wait and the overall limit.
  await vi.advanceTimersByTimeAsync(9000);
  expect((await looking)?.accuracy ?? null).toBe(accuracy);
  expect(ended).toBe(ms);
  expect(shown[0]).toBe(true);
  expect(device.watching).toBe(0);
});

test('the time for a position runs from the moment when the phone may tell it', async () => {
  // Just enough of a permission status: a state that is read once and an event to wait for.
  const permission = Object.assign(new EventTarget(), {state: 'prompt'});
  vi.stubGlobal('navigator', {...navigator, permissions: {query: async () => permission}});
  let ended = false;
  const looking = acquireAutomaticPickupFix(device, new AbortController().signal, () => {});
  void looking.then(() => {
    ended = true;
  });
  // No position is reported here, as a report would start the countdown too, permission or not.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(ended).toBe(false);
  // The state stays at prompt, for the search waits for the event and does not read the state
  // again.
  permission.dispatchEvent(new Event('change'));
  await vi.advanceTimersByTimeAsync(9000);
  expect(await looking).toBeNull();
});

test('home finds the pickup by itself and says so meanwhile', async () => {
  requestInitialPickup();
  expect(text('home-pickup-label')).toBe('Търсим местоположението ти…');
  // 15 m is within the 25 m of a precise fix, so the search ends without the clock being moved and
  // the address is asked for.
  await report(15);
  expect(shell.passengerMap?.setCenter).toHaveBeenCalledExactlyOnceWith(
    [here.lat, here.lng],
    17,
    expect.objectContaining({duration: 0}),
  );

  const request = page.request('/api/geo/reverse');
  expect(request.path).toBe('/api/geo/reverse?lat=42.1437&lng=24.7496&label=street');
  await request.answer({address: STREET, in_service_area: true});
  expect(booking.pickup).toEqual({...here, address: STREET});
  // The very same object, not an equal one: a later fix refines the label only while the two are
  // identical.
  expect(booking.lastAutomaticPickup?.point).toBe(booking.pickup);
  expect([booking.pickupConfirmed, shell.passengerGpsEnabled]).toEqual([true, true]);
  expect(text('home-pickup-label')).toBe(STREET);
  expect(document.getElementById('btn-home-locate')?.ariaBusy ?? null).toBeNull();
});

type Change = () => unknown;
/**
 * Ways in which the passenger or the session can move on while a search is under way.
 */
const overtaken: [string, Change][] = [
  ...SESSION_CHANGES.map<[string, Change]>(([name, change]) => [name, () => change(page.session)]),
  ['the pickup was chosen by hand', () => Object.assign(booking, {pickup: chosen})],
  ['the account was opened', () => page.show('s-menu')],
  ['the search was stopped', stopPassengerLocate],
];

test.each(overtaken)('a position or an address that comes after %s changes nothing', async (_, change) => {
  // The change comes before the fix, or between the fix and the answer of the server, which either
  // succeeds or fails.
  for (const moment of ['position', 'address', 'failure'] as const) {
    // A fresh shell for each moment, because the change has already altered the session or the
    // booking of the one before.
    page = openShell();
    shell.passengerMap = fakeMap();
    const locating = locatePassengerPickup();
    if (moment === 'position') change();
    await report(15);
    if (moment !== 'position') {
      change();
      const request = page.request('/api/geo/reverse');
      if (moment === 'failure') await request.refuse();
      else await request.answer({address: STREET, in_service_area: true});
    }
    await locating;
    // Allows just two outcomes, the pickup chosen by hand or none; one built from the late address
    // would be neither.
    expect(booking.pickup).toBe(booking.pickup === chosen ? chosen : null);
    // A search that was overtaken keeps quiet about its failure as well.
    expect(page.toasts).toEqual([]);
    expect(cars.refreshNearby).not.toHaveBeenCalled();
  }
});

// The codes are those of the Geolocation API: 1 for permission denied, 2 for position unavailable
// and 3 for timeout. An accuracy of 900 m is beyond even the coarse limit of 100.
test.each<[string, () => unknown, string]>([
  ['refused', () => device.fail({code: 1}), 'Разреши достъп до местоположението от настройките на приложението.'],
  ['not found', () => device.fail({code: 2}), 'Не получихме местоположение. Избери адрес ръчно.'],
  ['too slow', () => device.fail({code: 3}), 'GPS не отговори навреме. Опитай отново или избери точка на картата.'],
  [
    'too vague',
    () => device.report(position(900)),
    'GPS още не е достатъчно точен. Излез на открито или посочи мястото на картата.',
  ],
])('a position that is %s is explained to who asked for it, and never to who did not', async (_, happen, message) => {
  const asked = locatePassengerPickup();
  happen();
  await asked;
  expect(page.toasts).toEqual([message]);

  requestInitialPickup();
  happen();
  // The initial search ignores the 900 m fix and keeps watching, so its case ends at the limit of
  // 9000 ms.
  await vi.advanceTimersByTimeAsync(9000);
  // Still the one message from the search that was asked for; the initial one added none.
  expect(page.toasts).toEqual([message]);
  expect(text('home-pickup-label')).toBe('Избери място на вземане');
});

test('the search’s button gives way to a passenger who types on', async () => {
  addressSearch.field = 'pickup';
  page.show('s-dest');
  // Both an invalidated search and a switch to the other field overtake the button, and the fix is
  // dropped before any address is requested.
  for (const change of [invalidateAddressSearch, () => Object.assign(addressSearch, {field: 'dropoff'})]) {
    const locating = locatePassengerPickup(true);
    change();
    await report(15);
    await locating;
    expect(page.requests).toEqual([]);
  }
});

test('outside the service area, and without an address in time, the passenger hears what to do', async () => {
  const outside = locatePassengerPickup();
  await report(15);
  await page.request('/api/geo/reverse').answer({address: 'Асеновград', in_service_area: false});
  await outside;
  const late = locatePassengerPickup();
  await report(15);
  // The address request is left unanswered, and 8000 ms is the time after which the passenger is
  // told.
  await vi.advanceTimersByTimeAsync(8000);
  await late;
  expect(page.toasts).toEqual([
    'Местоположението е извън зоната на обслужване. Избери адрес в Пловдив.',
    'Адресът не се зареди. Опитай отново или посочи място на картата.',
  ]);
  expect(booking.pickup).toBeNull();
  // The second centring of the map, after the one for the first fix. Should it be missing, the
  // fallbacks give a latitude of 0, so the expectation fails instead of the destructuring
  // throwing.
  const [[lat]] = vi.mocked(shell.passengerMap?.setCenter ?? vi.fn()).mock.calls[1] ?? [[0]];
  expect(lat).toBeCloseTo(42.1354); // back to the city, which is all that there is a map of
});

// The chosen place has the same coordinates as the fix, so identity is what shows that the pickup
// was left alone. No address is needed for that, hence no request.
test('home’s button leaves a chosen pickup alone and shows where the passenger is', async () => {
  booking.pickup = chosen;
  const locating = locatePassengerPickup();
  await report(15);
  await locating;
  expect(booking.pickup).toBe(chosen);
  expect(shell.passengerMap?.setCenter).toHaveBeenCalledOnce();
  expect(cars.refreshNearby).toHaveBeenCalledOnce();
  expect(page.requests).toEqual([]);
});

test('the search’s button has its point confirmed on the map, with the way back to what was chosen before', async () => {
  addressSearch.field = 'pickup';
  page.show('s-dest');
  booking.pickup = chosen;
  booking.pickupConfirmed = true;
  const locating = locatePassengerPickup(true);
  await report(15);
  await page.request('/api/geo/reverse').answer({address: STREET, in_service_area: true});
  await locating;
  // The earlier confirmation belonged to the old point and must not carry over to the new one.
  expect(booking.pickupConfirmed).toBe(false);
  expect(pin.openPin).toHaveBeenCalledExactlyOnceWith('pickup', {
    gpsFix: expect.objectContaining(here),
    previousSelection: {pickup: chosen, confirmed: true, automatic: null},
  });
});

test('a destination chosen before the pickup was found goes on by itself, unless it changed meanwhile', async () => {
  // Both rounds share one count of advance: the first adds a call and the second must add none, so
  // 1 is right after either.
  for (const kept of [true, false]) {
    booking.pickup = null;
    // Without this reset the second round would start no search, as an initial pickup is requested
    // once.
    booking.initialPickupRequested = false;
    requestInitialPickup();
    const operation = booking.pickupLocationOperation;
    page.show('s-dest');
    // Going on to the destination screen keeps the running search, or the destination would have
    // nothing to wait for.
    expect(booking.pickupLocationOperation).toBe(operation);
    booking.dropoff = chosen;
    if (operation) {
      operation.destination = {point: chosen, search: addressSearch.generation, screen: 's-dest'};
    }
    await report(15);
    // An equal copy already counts as a change, since the destination is compared as an object and
    // not by its coordinates.
    if (!kept) booking.dropoff = {...chosen};
    await page.request('/api/geo/reverse').answer({address: STREET, in_service_area: true});
    expect(steps.advance).toHaveBeenCalledTimes(1);
    page.show('s-home');
  }
});

test('a phone that still asks whether it may tell its position does not hold the booking', async () => {
  const permission = Object.assign(new EventTarget(), {state: 'prompt'});
  vi.stubGlobal('navigator', {...navigator, permissions: {query: async () => permission}});
  requestInitialPickup();
  page.show('s-dest');
  booking.dropoff = chosen;
  const operation = booking.pickupLocationOperation;
  if (operation) waitForPickup(operation, {point: chosen, search: addressSearch.generation, screen: 's-dest'});
  // The position search has not begun its own countdown while the phone asks, so the limit seen
  // here is that of the waiting booking: 8900 ms is still too early and 9000 ms lets it go on.
  await vi.advanceTimersByTimeAsync(8900);
  expect(steps.advance).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(100);
  expect(steps.advance).toHaveBeenCalledOnce();
  // Going on without a pickup also ends the search and closes its watch.
  expect([booking.pickupLocationOperation, device.watching]).toEqual([null, 0]);
});

test('a destination that waits for the pickup still does after the page was away', () => {
  requestInitialPickup();
  page.show('s-dest');
  booking.dropoff = chosen;
  const destination = {point: chosen, search: addressSearch.generation, screen: 's-dest'} as const;
  Object.assign(booking.pickupLocationOperation ?? {}, {destination});
  pausePassengerLocate();
  // The second pause finds no operation any more and must not wipe the destination remembered by
  // the first.
  pausePassengerLocate(); // the phone's shell says it too
  expect(booking.pickupLocationOperation).toBeNull();
  resumeHomePickup();
  expect(booking.pickupLocationOperation).toMatchObject({initial: true});
  // The new search has not found anything yet; the remembered destination is taken up again by
  // going through advance once.
  expect(steps.advance).toHaveBeenCalledOnce();
});

test('an automatic pickup is found anew after a minute away, a chosen one is not', async () => {
  booking.dropoff = chosen; // a price was looked at meanwhile
  const automatic = {...here, address: STREET};
  booking.pickup = automatic;
  booking.initialPickupRequested = true;
  booking.lastAutomaticPickup = {point: automatic, time: Date.now(), accuracy: 12};
  // Exactly 60 000 ms away still keeps the pickup; the one millisecond more below makes it stale.
  await vi.advanceTimersByTimeAsync(60_000);
  resumeHomePickup();
  expect(booking.pickup).toBe(automatic);
  await vi.advanceTimersByTimeAsync(1);
  resumeHomePickup();
  expect(booking.pickup).toBeNull();
  expect(booking.pickupLocationOperation?.initial).toBe(true);

  // Ends the search started by the renewal, so the second half begins with a chosen pickup and
  // nothing running.
  stopPassengerLocate();
  booking.pickup = chosen;
  resumeHomePickup();
  expect(booking.pickup).toBe(chosen);
});

test.each<[string, () => unknown]>([
  ['inside the iOS shell', () => Object.assign(scope, {OstrelIOSPassenger: {}})],
  ['during a ride', () => keepRide({id: 'r1', status: 'searching'} as RideRecord)],
  ['with a pickup', () => Object.assign(booking, {pickup: chosen})],
  ['a second time', () => Object.assign(booking, {initialPickupRequested: true})],
])('%s nobody is located without asking', (_, happen) => {
  happen();
  requestInitialPickup();
  // Set on the page's global scope, where it would otherwise remain for the tests that follow. For
  // the other rows there is nothing to delete.
  delete scope.OstrelIOSPassenger;
  expect(booking.pickupLocationOperation).toBeNull();
});

test('a device that only reports once must be exact to set the pickup', async () => {
  // Leaves the device with getCurrentPosition alone; its methods refer to device by name, so the
  // copy reports through the same callbacks.
  const {watchPosition: _, ...once} = device;
  vi.stubGlobal('navigator', {...navigator, geolocation: once});
  // 60 m would pass as a coarse fix in a watch but sets no pickup here, while 35 m does. The
  // second number is the total of requests so far.
  for (const [accuracy, asked] of [
    [60, 0],
    [35, 1],
  ] as const) {
    booking.initialPickupRequested = false;
    requestInitialPickup();
    await report(accuracy);
    expect(page.requests).toHaveLength(asked);
  }
});

const fix = {...here, accuracy: 12, observed_at: 0};

// With no road drawn, the server's "near" is not believed and becomes the passenger's own
// location. A "Точка до" label is kept, and a full address passes unchanged.
test.each([
  [STREET, STREET],
  ['Точка до Античен театър', 'Точка до Античен театър'],
  ['Близо до ул. „Грешна“', 'Моето местоположение'],
  ['Избрана точка: 42.1', 'Моето местоположение'],
  [null, 'Моето местоположение'],
])('the server’s %j becomes %j where no road is drawn', (address, label) => {
  expect(pickupAddressAtFix(address, fix)).toBe(label);
});

test('a street found later names the very same pickup, unless the booking moved on', async () => {
  for (const change of [
    null,
    () => Object.assign(booking, {passengerOrderPending: true}),
    () => Object.assign(booking, {pickup: chosen}),
    () => page.show('s-menu'),
  ]) {
    // Holds the resolver of the lookup, so that the street arrives after the change and not before
    // it.
    let find = (_street: string) => {};
    const lookupPickupStreet = () =>
      new Promise<string>(resolve => {
        find = resolve;
      });
    shell.passengerMap = fakeMap({lookupPickupStreet});
    const point = {...here, address: 'Моето местоположение'};
    booking.pickup = point;
    // Undoes the change of the round before, which would otherwise block the lookup here too.
    booking.passengerOrderPending = false;
    improveAutomaticPickupLabel(point, fix);
    change?.();
    find('ул. „Железарска“');
    await settled();
    // Reads the point itself and not booking.pickup, because in one round the booking already
    // holds another object.
    expect(point.address).toBe(change ? 'Моето местоположение' : 'Близо до ул. „Железарска“');
  }
});

test('the drawn roads are asked again whenever more of them have come, until one answers', async () => {
  // One listener for each event name is enough, and an empty map at the end proves that both were
  // taken off again.
  const heard = new Map<string, (event: {sourceId?: string}) => void>();
  let roads: object[] = [];
  const engine = {
    getLayer: () => ({source: 'streets'}),
    getZoom: () => 17,
    // Any spot will do, as the roads below are returned whatever box is asked for.
    project: () => ({x: 0, y: 0}),
    queryRenderedFeatures: () => roads,
    on: (name: string, listener: () => void) => heard.set(name, listener),
    off: (name: string) => heard.delete(name),
  };
  shell.passengerMap = fakeMap({ready: Promise.resolve(undefined), getMap: () => engine as never});
  const point = {...here, address: 'Моето местоположение'};
  booking.pickup = point;
  improveAutomaticPickupLabel(point, fix);
  await settled();

  // Runs a thousandth of a degree to either side of the fix and straight through it, so its
  // distance is 0.
  const line = [-1, 1].map(side => [here.lng + side / 1000, here.lat]);
  const properties = {name: 'ул. „Железарска“', geometry_source: 'openstreetmap-current'};
  roads = [{properties, geometry: {type: 'LineString', coordinates: line}}];
  // The roads are there by now, but this event comes from a source other than that of the roads
  // layer, so nobody looks.
  heard.get('sourcedata')?.({sourceId: 'buildings'});
  expect(point.address).toBe('Моето местоположение');
  heard.get('sourcedata')?.({sourceId: 'streets'});
  expect([point.address, heard.size]).toEqual(['Близо до ул. „Железарска“', 0]);
});

test('a fix that tells the pickup’s place clearly better looks for its street again', () => {
  const lookupPickupStreet = vi.fn(() => new Promise<string>(() => {}));
  shell.passengerMap = fakeMap({lookupPickupStreet});
  const point = {...here, address: 'Моето местоположение'};
  // A fix accurate to 12 m and 10 m from the pickup knows the pickup's place to 22 m.
  const tenMetresOff = {...fix, lat: here.lat + 10 / 111_320};
  booking.pickup = point;
  // From 25 to 22 is a gain of 3 m, below the 5 m that are worth a lookup, so 25 stays. From 30
  // the gain is 8 m: the accuracy becomes 22 and the street is looked up.
  for (const [before, after] of [
    [25, 25],
    [30, 22],
  ] as const) {
    booking.lastAutomaticPickup = {point, time: 0, accuracy: before};
    refinePickupLabelFromGps(tenMetresOff);
    expect(booking.lastAutomaticPickup.accuracy).toBeCloseTo(after);
  }
  // The lookup is made at the pickup's own coordinates, not at those of the new fix.
  expect(lookupPickupStreet).toHaveBeenCalledExactlyOnceWith(expect.objectContaining(here), expect.anything());
});

test('while an order is on its way its pickup is not looked for anew', () => {
  booking.passengerOrderPending = true;
  // Not awaited: the refusal has to show at once, with no operation ever entered in the booking.
  void locatePassengerPickup(true);
  expect(booking.pickupLocationOperation).toBeNull();
});

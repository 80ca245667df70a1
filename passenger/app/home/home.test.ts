// @vitest-environment happy-dom

import {beforeEach, expect, test, vi} from 'vitest';
import {page as scope} from '../../../shared/page-scope.ts';
import type {BookingPoint, RideRecord, SavedPlace} from '../../../shared/records.ts';
import * as account from '../account/account.ts';
import * as steps from '../booking/booking-steps.ts';
import {bookingPlace} from '../formats.ts';
import {currentRide, keepRide} from '../ride/known-rides.ts';
import * as status from '../ride/ride-status.ts';
import {loadRecents} from '../ride/server-rides.ts';
import {bindScreens} from '../screens.ts';
import {fakeMap, openShell, SESSION_CHANGES, settled, text} from '../shell.fixture.ts';
import {booking, shell, TRIP} from '../state.ts';
import {refreshNearby} from './free-cars.ts';
import {bindHome, goHome} from './home.ts';
import {editFavorite, loadSavedPlaces, recentAddressPoints, saveFavorite} from './home-places.ts';
import {renderHomePickup} from './pickup-card.ts';

vi.mock('../account/account.ts', {spy: true});
vi.mock('../ride/ride-status.ts', {spy: true});
vi.mock('../booking/booking-steps.ts', {spy: true});
vi.mock('./pickup.ts', {spy: true});

bindScreens();

const centre = {lat: 42.1437, lng: 24.7496};
const point = (address: string, more: Partial<BookingPoint> = {}): BookingPoint => ({...centre, address, ...more});
/**
 * The drop-off address doubles as the id, and the pickup is the same for each ride, since the
 * lists on home are built from the status and the drop-off.
 */
const ride = (dropoff: BookingPoint, state = 'completed') =>
  ({id: dropoff.address, status: state, times: {}, dropoff, pickup: point('тук')}) as RideRecord;
const home: SavedPlace = {...point('ул. „Велико Търново“ 18'), type: 'home', label: 'Дом'};
/**
 * About 700 m north of `home`, far beyond the 30 m within which two points count as one place.
 */
const work: SavedPlace = {...point('бул. „Руски“ 54', {lat: 42.15}), type: 'work', label: 'Работа'};

let page: ReturnType<typeof openShell>;

// Clearing the mocks forgets their calls. The stubs are set anew each time because the test of the
// waiting place takes the one on `advance` away.
beforeEach(() => {
  vi.clearAllMocks();
  vi.mocked(steps.advance).mockImplementation(() => {});
  vi.mocked(account.openProfile).mockImplementation(async () => page.show('s-profile'));
  vi.mocked(status.renderRide).mockImplementation(() => {});
  page = openShell();
  bindHome();
});

test('a list that is awaited keeps its room, also when it stays empty, until home is out of sight', async () => {
  localStorage.clear();
  // With nothing stored, `keepRoom` falls back on both names in LISTS, hence the two marked lists
  // below.
  bindHome();
  const room = () => document.querySelectorAll('[data-awaited]').length;
  expect(room()).toBe(2);

  void loadSavedPlaces();
  void loadRecents();
  await settled();
  await page.request('/api/me').answer({favorites: []});
  await page.request('/api/rides').answer([ride(point('Мол Пловдив'))]);
  // The filled list drops its mark at once. The empty one is still in sight, so `endWait` turns
  // its mark into 'nothing', which the selector finds too; leaving home then removes it.
  expect(room()).toBe(1);
  page.show('s-dest');
  expect(room()).toBe(0);
});

// An array counts by its length, an object by a `count` that is a positive safe integer. So -2,
// the string '4' and null, which `Object` turns into an empty object, all come out as 0 and hide
// the line.
test.each([
  [{count: 7}, '7 свободни коли наблизо', 'available'],
  [{count: 1}, '1 свободна кола наблизо', 'available'],
  [[{}, {}, {}], '3 свободни коли наблизо', 'available'],
  [{count: 0}, null, 'empty'],
  [{count: -2}, null, 'empty'],
  [{count: '4'}, null, 'empty'],
  [null, null, 'empty'],
])('a fleet that answers %j reads %j', async (answer, shown, state) => {
  refreshNearby(centre);
  // `countCars` runs as far as its request before it first yields, so the request is there without
  // any waiting.
  expect(page.request('/api/nearby').path).toBe('/api/nearby?lat=42.1437&lng=24.7496&view=availability');
  await page.request('/api/nearby').answer(answer);
  expect(text('home-cars-chip')).toBe(shown);
  expect(document.getElementById('home-cars-chip')?.dataset['state']).toBe(state);
});

test('cars are counted every ten seconds around what the map shows, while somebody looks at home', async () => {
  vi.useFakeTimers();
  try {
    // The first count uses the place it is given. The repeats pass none and ask the map, which is
    // why the second path has 42.2 in it.
    shell.passengerMap = fakeMap({getCenter: () => ({lat: 42.2, lng: 24.8})});
    refreshNearby(centre);
    await page.request('/api/nearby').refuse();
    expect(text('home-cars-chip')).toBe('Няма връзка с автопарка');

    await vi.advanceTimersByTimeAsync(10_000);
    // A refused count sets the timer as well, so a lost connection does not end the counting.
    expect(page.requests).toHaveLength(2);
    expect(page.request('/api/nearby').path).toContain('lat=42.2');

    const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
    await page.request('/api/nearby').refuse();
    await vi.advanceTimersByTimeAsync(60_000);
    // The timer does fire after ten seconds, but `countAgain` finds the page hidden and leaves a
    // listener instead of a request. The event below then counts at once, without another ten
    // seconds.
    expect(page.requests).toHaveLength(2);
    hidden.mockRestore();
    document.dispatchEvent(new Event('visibilitychange'));
    expect(page.requests).toHaveLength(3);

    page.show('s-dest');
    await page.request('/api/nearby').answer({count: 7});
    await vi.advanceTimersByTimeAsync(30_000);
    // The answer of 7 arrives after home was left: it is dropped before anything is painted and
    // before a new timer is set. The line keeps the text of the last refusal and the requests stay
    // at three.
    expect(text('home-cars-chip')).toBe('Няма връзка с автопарка');
    expect(page.requests).toHaveLength(3);
  } finally {
    // Put back even when an expectation fails, or the tests after this one would run on a clock
    // that stands still.
    vi.useRealTimers();
  }
});

test('an older count never replaces a newer one', async () => {
  refreshNearby(centre);
  refreshNearby(centre);
  await page.requests[1]?.answer({count: 2});
  // The second call raised `nearbyRevision`, so the 9 no longer belongs to the newest count and is
  // dropped, although it arrives last.
  await page.requests[0]?.answer({count: 9});
  expect(text('home-cars-chip')).toBe('2 свободни коли наблизо');
});

test.each(SESSION_CHANGES)('after %s nothing that home had asked for shows, success or failure', async (_, change) => {
  const before = document.getElementById('passenger-home-actions')?.innerHTML;
  // The order matters: the requests are told apart below by their position. `refreshNearby`
  // returns nothing to wait for and is listed here for its place in that order.
  const work = [refreshNearby(centre), loadRecents(), loadSavedPlaces(), loadRecents()];
  change(page.session);
  const [cars, rides, places, failing] = page.requests;
  await cars?.answer({count: 3});
  await rides?.answer([ride(point('Мол Пловдив'))]);
  await places?.answer({favorites: [home]});
  await failing?.refuse();
  await Promise.all(work);
  expect(document.getElementById('passenger-home-actions')?.innerHTML).toBe(before);
  expect(booking.savedPlaces).toEqual([]);
});

test('recent addresses are those of finished rides, each once, five at most and none that is saved', async () => {
  // A degree of latitude is about 111,320 m, so this point lies 25 m from `home`, within the 30 m.
  // Its address differs, which leaves the distance as the sole reason to skip it.
  const near = point('вход откъм двора', {lat: home.lat + 25 / 111_320});
  const far = (address: string) => point(address, {lat: 42.1});
  const loaded = loadRecents();
  await page
    .request('/api/rides')
    .answer([
      ride(near),
      ride(far('а'), 'cancelled'),
      ride(far('Моето местоположение')),
      ...['б', 'б', 'в', 'г', 'д', 'е', 'ж'].map(address => ride(far(address))),
    ]);
  await loaded;
  // The saved places come after the rides on purpose: the recent list is already painted with
  // `near` in it and has to be painted again without it.
  const places = loadSavedPlaces();
  await page.request('/api/me').answer({favorites: [home]});
  await places;

  const rows = [...document.querySelectorAll('#recent-list .row b')].map(row => row.textContent);
  // The saved, the cancelled and the own location fall out, the second 'б' is a duplicate, and 'е'
  // is the fifth address, so the walk stops before 'ж'.
  expect(rows).toEqual(['б', 'в', 'г', 'д', 'е']);
  // Without `skipSaved` the nearby point is back in front, and it is the very object from the ride
  // history, not a copy.
  expect(recentAddressPoints('dropoff')[0]).toBe(near);
});

test('a tap on a place makes a copy of it the destination and goes on', async () => {
  const places = loadSavedPlaces();
  await page.request('/api/me').answer({favorites: [home, work]});
  await places;
  document.querySelectorAll<HTMLElement>('#home-saved-places button')[1]?.click();
  expect(booking.dropoff).toEqual(work);
  // A shared object would let a later change to the destination reach into the saved list.
  expect(booking.dropoff).not.toBe(booking.savedPlaces[1]);
  expect(steps.advance).toHaveBeenCalledOnce();

  booking.dropoff = null;
  // An order on its way locks the booking, so `choose` returns before it touches the destination.
  booking.passengerOrderPending = true;
  document.querySelector<HTMLElement>('#home-saved-places button')?.click();
  expect(booking.dropoff).toBeNull();
});

test('a place that waits for the pickup stays marked until the booking goes on', async () => {
  const places = loadSavedPlaces();
  await page.request('/api/me').answer({favorites: [home, work]});
  await places;
  // The real step is needed here: `choose` marks a button when, after `go.on()`, the pickup
  // operation holds the new drop-off as its destination, and nothing in this test puts it there.
  vi.mocked(steps.advance).mockRestore();
  booking.pickupLocationOperation = {
    initial: true,
    acceptsScreen: () => true,
    controller: new AbortController(),
    setLoading() {},
  };
  const [first, second] = document.querySelectorAll<HTMLElement>('#home-saved-places button');
  const marked = () => [first?.ariaPressed, second?.ariaPressed];
  first?.click();
  second?.click();
  // `showWaiting` clears the earlier mark before it sets the next, so two taps leave one place
  // marked.
  expect(marked()).toEqual([null, 'true']);
  page.show('s-options');
  expect(marked()).toEqual([null, null]);
});

test('text from elsewhere stays text', async () => {
  // The quote and the bracket would end the `title` attribute and let the image become an element
  // if the text went into the markup unescaped.
  const hostile = '<img src=x onerror=alert(1)>"><b>';
  const places = loadSavedPlaces();
  await page.request('/api/me').answer({favorites: [{...point(hostile), type: 'x', label: hostile}]});
  await places;
  const rides = loadRecents();
  // The added '!' and the 16 km to the saved place keep this ride from being skipped as a saved
  // address.
  await page.request('/api/rides').answer([ride(point(`${hostile}!`, {name: hostile, lat: 42}))]);
  await rides;
  expect(document.querySelectorAll('#passenger-home-actions img')).toHaveLength(0);
  expect(document.querySelector('#home-saved-places span')?.textContent).toBe(hostile);
  expect(document.querySelector<HTMLElement>('#recent-list .row')?.title).toBe(`${hostile}!`);

  const failing = loadRecents();
  await page.request('/api/rides').refuse(new Error(hostile));
  await failing;
  expect(text('recent-list')).toBe(`Последните адреси не се заредиха: ${hostile}`);
});

test('recent addresses that failed to load once are back with the next answer', async () => {
  const rides = [ride(point('Мол, бул. „Руски“ 54', {name: 'Мол'}))];
  // The same rides come before and after the failure, so the markup is equal both times. Had
  // `showMissingHistory` not deleted the list from `painted`, the second painting would see no
  // change and leave the failure line standing.
  for (const outcome of ['answer', 'refuse', 'answer'] as const) {
    const loading = loadRecents();
    const request = page.request('/api/rides');
    await (outcome === 'answer' ? request.answer(rides) : request.refuse());
    await loading;
  }
  const lines = [...document.querySelectorAll('#recent-list .row > span > *')].map(line => line.textContent);
  expect(lines).toEqual(['Мол', 'бул. „Руски“ 54']);
});

test('a saved address replaces its kind and keeps the others', async () => {
  const places = loadSavedPlaces();
  await page.request('/api/me').answer({favorites: [home, work]});
  await places;
  editFavorite('work');
  const saved = saveFavorite(point('Мол Пловдив'));
  await settled();
  await page.request('/api/me').answer({favorites: [home, work]});
  const {body, answer} = page.request('/api/me', 'PATCH');
  // The old work address is filtered out and the new one appended, so home comes first. The label
  // is set by the kind of place, not by the point.
  expect(body).toEqual({favorites: [home, {...point('Мол Пловдив'), type: 'work', label: 'Работа'}]});
  await answer({favorites: [home]});
  expect(await saved).toBe(true);
  expect(page.toasts).toEqual(['Адресът е запазен.']);
  expect(account.openProfile).toHaveBeenCalledOnce();
  expect(booking.purpose).toBe(TRIP);
});

test('a failed or late reading of the account never costs a saved address', async () => {
  const first = loadSavedPlaces();
  await page.request('/api/me').answer({favorites: [home, work]});
  await first;
  const failing = loadSavedPlaces();
  await page.request('/api/me').refuse();
  await failing;
  // A refused reading becomes null, which ends the wait for the list but does not replace it.
  expect(booking.savedPlaces).toEqual([home, work]);

  const late = loadSavedPlaces();
  // Held on to now, because the save sends a GET of its own to the same path.
  const answerOfBefore = page.request('/api/me');
  editFavorite('home');
  const saved = saveFavorite(point('нов дом'));
  await settled();
  await page.request('/api/me').answer({favorites: [home, work]});
  const moved = {...point('нов дом'), type: 'home', label: 'Дом'};
  await page.request('/api/me', 'PATCH').answer({favorites: [work, moved]});
  await saved;
  // The save has raised `savedPlacesRevision` since this reading began, so its old list is dropped
  // and does not undo the move.
  await answerOfBefore.answer({favorites: [home, work]});
  await late;
  expect(booking.savedPlaces).toEqual([work, moved]);
});

test('a refused save leaves the search open and the intent alive', async () => {
  editFavorite('home');
  const saved = saveFavorite(home);
  await settled();
  await page.request('/api/me').answer({favorites: []});
  await page.request('/api/me', 'PATCH').refuse(new Error('Адресът не е приет.'));
  expect(await saved).toBe(false);
  expect(page.toasts).toEqual(['Адресът не е приет.']);
  expect(booking.purpose).toEqual({for: 'saved place', type: 'home'});
  expect(account.openProfile).not.toHaveBeenCalled();
});

test('the wish to save an address ends with the search, and its late success opens no profile', async () => {
  editFavorite('home');
  const saved = saveFavorite(home);
  await settled();
  await page.request('/api/me').answer({favorites: []});
  page.show('s-home');
  expect(booking.purpose).toBe(TRIP);
  // `saveFavorite` took the purpose when it began, so the address is still stored. Afterwards
  // `booking.purpose` is another object, and the profile stays closed.
  await page.request('/api/me', 'PATCH').answer({favorites: [home]});
  expect(await saved).toBe(true);
  expect(account.openProfile).not.toHaveBeenCalled();
});

// A nearness prefix moves from the label into the caption. Bare coordinates and an empty address
// both give the general label.
test.each([
  ['Точка до Античен театър', 'Вземане близо до', 'Античен театър'],
  ['Близо до ул. „Железарска“', 'Вземане близо до', 'ул. „Железарска“'],
  ['Избрана точка: 42.1, 24.7', 'Вземане от', 'Избрано място за вземане'],
  ['ул. „Железарска“ 12', 'Вземане от', 'ул. „Железарска“ 12'],
  ['', 'Вземане от', 'Избрано място за вземане'],
])('a pickup at %j reads %j %j', (address, caption, label) => {
  booking.pickup = point(address);
  renderHomePickup();
  expect([text('home-pickup-caption'), text('home-pickup-label')]).toEqual([caption, label]);
});

test('a live ride takes the place of home', async () => {
  page.show('s-menu');
  keepRide(ride(centre as BookingPoint, 'waiting'));
  await goHome();
  expect(status.renderRide).toHaveBeenCalledWith(currentRide);
  // `renderRide` is stubbed and shows nothing, so a screen that is still the menu means `goHome`
  // did not open home beside the ride.
  expect(document.querySelector('.visible')?.id).toBe('s-menu');
});

test('home takes a draft’s loose ends away, unless it was left while its page still slid in', async () => {
  for (const left of [false, true]) {
    const greeting = document.getElementById('home-greeting') as HTMLElement;
    greeting.textContent = 'Проверяваме за активно пътуване…';
    booking.purpose = {for: 'stop', index: null, point: null, current: () => true};
    let land = () => {};
    // The slide ends when `land` is called, which leaves room to go to another screen while
    // `goHome` still waits.
    const sliding = new Promise<void>(resolve => {
      land = resolve;
    });
    scope.PassengerJourneyMotion = {swapPending: () => sliding};
    const going = goHome();
    if (left) page.show('s-history');
    land();
    await going;
    // The purpose is the trip again in both rounds. The greeting is emptied in the first alone; in
    // the second the passenger has left before the slide ended.
    expect([booking.purpose, greeting.textContent === '']).toEqual([TRIP, !left]);
  }
});

test('home waits for the map under the receipt, but not if the passenger has gone elsewhere', async () => {
  let draw = () => {};
  const drawn = () =>
    new Promise<void>(resolve => {
      // Replaced at each call of `whenRendered`, so each round releases its own wait.
      draw = resolve;
    });
  shell.passengerMap = fakeMap({whenRendered: drawn});
  scope.PassengerJourneyMotion = {pushAllowed: () => true};
  const root = document.getElementById('mobility-map-root') as HTMLElement;

  for (const [elsewhere, landing] of [
    [null, 's-home'],
    ['s-history', 's-history'],
  ] as const) {
    page.show('s-rate');
    root.hidden = true;
    const going = goHome();
    // The map has to be laid out to draw, so it is no longer `hidden`, but it stays invisible
    // until it is ready.
    expect([root.hidden, root.style.visibility]).toEqual([false, 'hidden']);
    if (elsewhere) page.show(elsewhere);
    draw();
    await going;
    expect(document.querySelector('.visible')?.id).toBe(landing);
    // With the passenger elsewhere the preparation is taken back: the map is hidden again and
    // carries no leftover visibility.
    if (elsewhere) expect([root.hidden, root.style.visibility]).toEqual([true, '']);
  }
});

test('a bare map point is called by what it is for', () => {
  expect(bookingPlace(point('Избрана точка: 42'), 'Дестинация')).toBe('Дестинация');
  expect(bookingPlace(null, 'Дестинация')).toBe('Дестинация');
});

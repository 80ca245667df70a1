// @vitest-environment happy-dom

import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {distanceText} from '../../../shared/distance-text.ts';
import type {BookingPoint, DropoffAccess, RideRecord} from '../../../shared/records.ts';
import * as home from '../home/home.ts';
import * as pickup from '../home/pickup.ts';
import * as pin from '../pin/pin.ts';
import * as changes from '../ride/ride-changes.ts';
import {fakeMap, openShell, SESSION_CHANGES, settled} from '../shell.fixture.ts';
import {type AddressPurpose, booking, shell, TRIP} from '../state.ts';
import {bookingSuggestion} from './address-rows.ts';
import {advance, setPoint} from './booking-steps.ts';
import * as quote from './quote.ts';
import {bindSearch, openDest, queueDestinationSearch} from './search.ts';

// With spy: true the real modules keep running and their exports are wrapped, so a test can check
// the calls and replace a single function without rebuilding the whole module.
vi.mock('../home/home.ts', {spy: true});
vi.mock('../home/pickup.ts', {spy: true});
vi.mock('../pin/pin.ts', {spy: true});
vi.mock('./quote.ts', {spy: true});
vi.mock('../ride/ride-changes.ts', {spy: true});

/**
 * The spread comes last, so a test can add a name, a provenance or a drop-off point to the three
 * basic values, or override one of them.
 */
const at = (lat: number, lng: number, address: string, more: Partial<BookingPoint> = {}): BookingPoint => ({
  lat,
  lng,
  address,
  ...more,
});
/**
 * The point where the car stops and the entrance differ slightly (42.136 against 42.1362), so an
 * assertion can tell which of the two was used.
 */
const access: DropoffAccess = {
  lat: 42.136,
  lng: 24.75,
  address: 'ул. „Перущица“ 8',
  label: 'вход откъм ул. „Перущица“',
  walking_distance_m: 40,
  entrance: {lat: 42.1362, lng: 24.7503},
};
/**
 * The coordinate basis decides what a press leads to: this house is taken at once, while the
 * street below has to be pointed out on the map first.
 */
const HOUSE = at(42.15, 24.75, 'ул. „Железарска“ 12', {provenance: {coordinate_basis: 'address'}});
const STREET = at(42.14, 24.74, 'ул. „Молдова“', {provenance: {coordinate_basis: 'street_segment'}});
const VENUE = at(42.13, 24.73, 'Театър, пл. „Съединение“ 1', {
  name: 'Театър',
  provenance: {coordinate_basis: 'object_centroid'},
});
/**
 * confirm_dropoff_on_map keeps this place from becoming the destination directly and leaves it out
 * of the distance request.
 */
const MALL = at(42.1, 24.7, 'Мол, бул. „Руски“ 54', {name: 'Мол', confirm_dropoff_on_map: true});
/**
 * Carries its own drop-off point, so as a destination the row, the distance and the booked
 * coordinates come from access and not from 42.12, 24.72. As a pickup the row shows the place's
 * own address.
 */
const STATION = at(42.12, 24.72, 'Гара, пл. 1', {name: 'Гара', dropoff_access: access, source: 'osm'});

let page: ReturnType<typeof openShell>;
let from: HTMLInputElement;
let to: HTMLInputElement;
let list: HTMLElement;

/**
 * Throws with the selector in the message, so a missing element stops the test there and not at
 * some later property access.
 */
const find = <E extends HTMLElement>(selector: string) => {
  const found = document.querySelector<E>(selector);
  if (!found) throw new Error(`${selector} is missing`);
  return found;
};
/**
 * Queries the list afresh on each call, because painting replaces the row elements; a row kept
 * from an earlier call may no longer be in the document.
 */
const rows = () => [...list.querySelectorAll<HTMLElement>('.address-result')];
const searches = () => page.requests.filter(({path}) => path.startsWith('/api/geo/search'));

/**
 * Setting value from code fires no input event, so the event that the search listens for is
 * dispatched by hand.
 */
function type(field: HTMLInputElement, text: string) {
  field.value = text;
  field.dispatchEvent(new Event('input'));
}

/** What the passenger typed was looked for, and the server answers. */
async function search(text: string, places: BookingPoint[], field = to) {
  type(field, text);
  // Exactly the typing pause of the search: one millisecond less and there would be no request to
  // answer.
  await vi.advanceTimersByTimeAsync(220);
  await page.request('/api/geo/search').answer(places);
}

// Fake timers come first, so the typing pause runs on a clock that the tests move. The confirmed
// pickup makes distances measurable and lets a chosen house lead on to the options. openPin and
// gotoOptions are cut down to a change of screen, which is all that the tests look at. bindSearch
// runs before openDest, so the listeners are in place when the search appears.
beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  page = openShell();
  Object.assign(booking, {stops: [], pickup: HOUSE, pickupConfirmed: true});
  shell.passengerMap = fakeMap();
  vi.mocked(pin.openPin).mockImplementation(() => page.show('s-pin'));
  vi.mocked(quote.gotoOptions).mockImplementation(async () => page.show('s-options'));
  bindSearch();
  from = find('#inp-pickup');
  to = find('#inp-dropoff');
  list = find('#dest-suggestions');
  openDest();
});

afterEach(() => vi.useRealTimers());

test('typing asks once per pause, for the whole text, and never for less than three characters', async () => {
  expect(document.activeElement).toBe(to);
  // One and two characters are below the minimum, so even a full second of waiting sends nothing
  // and the list asks for more.
  for (const text of ['м', 'мо']) type(to, text);
  await vi.advanceTimersByTimeAsync(1000);
  expect(list.textContent).toBe('Въведи поне 3 знака.');
  expect(searches()).toEqual([]);

  type(to, 'мол');
  // At 219 ms the first timer is just short of firing. The next input starts the pause again, so
  // one request goes out and it carries the later text.
  await vi.advanceTimersByTimeAsync(219);
  type(to, 'мол & пл');
  await vi.advanceTimersByTimeAsync(220);
  // The ampersand has to be encoded: unencoded, the query would break there and q would come back
  // as "мол ".
  expect(searches().map(({path}) => new URLSearchParams(path.split('?')[1]).get('q'))).toEqual(['мол & пл']);
  expect(searches()[0]?.path).toContain('purpose=destination');
});

// Compares the element itself and not its text: were the message rebuilt at each keystroke,
// whatever delays its appearance would start again each time.
test('a pending message starts its invisible moment once, however long the passenger types', async () => {
  type(to, 'мол');
  const line = list.firstElementChild;
  type(to, 'мол п');
  expect(list.firstElementChild).toBe(line);
  expect(line?.getAttribute('data-pending')).toBe('true');

  await vi.advanceTimersByTimeAsync(220);
  await page.request('/api/geo/search').refuse(new Error('Няма връзка.'));
  // The failure is written into the same element, which then stops being marked as pending.
  expect([line?.textContent, line?.getAttribute('data-pending')]).toEqual(['Няма връзка.', 'false']);

  // Trying again goes straight to the request without the typing pause, so the second search is
  // there before any timer is advanced.
  list.querySelector('button')?.click();
  expect([searches().length, list.textContent]).toEqual([2, 'Търсим адрес…']);
});

/**
 * Each entry makes an earlier search outdated in its own way: a newer generation, another active
 * field, a hidden screen or a changed session. Both tests below run through the whole table.
 */
const OVERTAKEN: [string, () => unknown][] = [
  ['the passenger typed on', () => type(to, 'гара')],
  ['the other field was opened', () => from.dispatchEvent(new Event('focus'))],
  ['the search was left', () => page.show('s-home')],
  ...SESSION_CHANGES.map(([name, change]): [string, () => unknown] => [name, () => change(page.session)]),
];

test.each(OVERTAKEN)('an answer or a failure that comes after %s shows nothing', async (_, change) => {
  type(to, 'мол');
  await vi.advanceTimersByTimeAsync(220);
  const request = page.request('/api/geo/search');
  change();
  // The snapshot is taken after the change, because the change may itself repaint the list. What
  // matters is that the late answer adds nothing to that.
  const shown = list.innerHTML;
  await request.answer([MALL]);
  expect(list.innerHTML).toBe(shown);
});

test.each(OVERTAKEN)('a row of before %s does nothing when it is pressed', async (_, change) => {
  await search('железарска', [HOUSE]);
  const [row] = rows();
  change();
  // The change may have removed the row. Putting it back lets the click bubble to the list's own
  // listener, so it is the check for an outdated search that is tested and not the absence of the
  // row.
  list.append(row ?? '');
  row?.click();
  expect(booking.dropoff).toBeNull();
});

test('without a match the passenger may ask the outside provider, once', async () => {
  await search('непозната', []);
  expect(list.textContent).toContain('Няма съвпадение в местния указател.');
  // The explicit request is made on the click itself, with no pause. When it is empty too, the
  // message has no button, so the same text cannot be sent outside again from there.
  find('#explicit-address-search').click();
  expect(page.request('/api/geo/search').path).toContain('explicit=1');
  await page.request('/api/geo/search').answer([]);
  expect(list.textContent).toBe('Няма резултати за този адрес.');
});

test.each([
  ['a house', HOUSE, 'dropoff', 'ул. „Железарска“ 12', ''],
  ['a street without a number', STREET, 'dropoff', 'ул. „Молдова“', 'Посочи номера или входа на картата'],
  ['a place to go to', VENUE, 'dropoff', 'Театър · пл. „Съединение“ 1', 'Център на обекта'],
  ['a place to be picked up at', VENUE, 'pickup', 'Театър · пл. „Съединение“ 1', 'Избери вход на картата'],
  ['a large place', MALL, 'dropoff', 'Мол · бул. „Руски“ 54', 'Избери място за слизане на картата'],
  ['a large place to be picked up at', MALL, 'pickup', 'Мол · бул. „Руски“ 54', ''],
  ['a drop-off point', STATION, 'dropoff', 'Гара · Слизане · вход откъм ул. „Перущица“', ''],
  ['no drop-off point for a pickup', STATION, 'pickup', 'Гара · пл. 1', ''],
] as const)('a row says what it is and how it will be confirmed: %s', (_, place, field, lines, hint) => {
  list.innerHTML = bookingSuggestion(place, 0, {field, saving: false});
  // Bold and small texts are joined in document order, so one string checks both the wording and
  // the split: "Театър, пл. „Съединение“ 1" appears as the name and then the rest, without the
  // name twice.
  const text = [...list.querySelectorAll('b, small')].map(({textContent}) => textContent);
  expect([text.join(' · '), list.querySelector('.hint')?.textContent ?? '']).toEqual([lines, hint]);
  const walk = list.querySelector('.metrics')?.textContent;
  // The walk belongs to the drop-off point, so the same station shows 40 m as a destination and
  // nothing as a pickup.
  expect(walk).toBe(place === STATION && field === 'dropoff' ? '≈ 40 м пеша до входа' : '');
});

test('text from a geocoder stays text', async () => {
  // Used as name, address and label, with a tag and both kinds of quote. If a row inserted it as
  // markup, an img element would turn up in the list.
  const evil = '<img src=x onerror=alert(1)>"\'';
  const place = at(1, 1, evil, {name: evil, dropoff_access: {...access, label: evil}});
  await search('нещо', [place, at(1, 1, evil)]);
  expect(list.querySelector('img')).toBeNull();
  expect(rows()[0]?.querySelector('b')?.textContent).toBe(evil);
  expect(list.querySelector('a')?.rel).toBe('noopener noreferrer');
});

// The middle case sits on the edge: 999.6 rounds to 1000, so it has to read as "1,0 км" and not as
// "1000 м".
test.each([
  [999, '999 м'],
  [999.6, '1,0 км'],
  [2600, '2,6 км'],
])('%d m read "%s"', (metres, text) => expect(distanceText(metres)).toBe(text));

// Distances

test('each result tells how far the car drives, to where it really stops', async () => {
  await search('всичко', [HOUSE, MALL, STATION, STREET, VENUE]);
  const asked = page.request('/api/geo/destination-distances', 'POST');
  // Five results give three destinations. The large place and the street are left out, as their
  // stopping point is still to be picked on the map, and the station is measured to its drop-off
  // point.
  expect(asked.body).toEqual({
    pickup: {lat: HOUSE.lat, lng: HOUSE.lng},
    destinations: [
      {lat: HOUSE.lat, lng: HOUSE.lng},
      {lat: access.lat, lng: access.lng},
      {lat: VENUE.lat, lng: VENUE.lng},
    ],
  });
  // The answers follow the order of the request, not of the rows: null belongs to the house and
  // leaves it blank, 2600 to the station in the third row, and 0 to the venue in the fifth. Zero
  // is a real distance and is shown.
  await asked.answer({distances_m: [null, 2600, 0]});
  const metrics = rows().map(row => row.querySelector('.metrics')?.textContent);
  expect(metrics).toEqual(['', '', '2,6 км с кола≈ 40 м пеша до входа', '', '0 м с кола']);
});

test.each([
  ['fail', false],
  ['are all missing', false],
  ['are overtaken by typing', true],
])('distances that %s leave the results usable', async (how, silent) => {
  await search('гара', [HOUSE]);
  const asked = page.request('/api/geo/destination-distances', 'POST');
  // A negative distance counts as missing, so an answer of [-1] ends in the same notice as a
  // refused request. Typing on aborts the request instead and shows no notice.
  if (how === 'fail') await asked.refuse();
  else if (how === 'are all missing') await asked.answer({distances_m: [-1]});
  else type(to, 'гарата');
  await settled();
  if (silent) expect(asked.signal?.aborted).toBe(true);
  else expect(rows()).toHaveLength(1);
  expect(list.textContent?.includes('Разстоянието с кола в момента е недостъпно.')).toBe(!silent);
});

test('a pickup chosen for the distances leads back to the same destination search', async () => {
  Object.assign(booking, {pickup: null, pickupConfirmed: false});
  await search('гара', [STATION]);
  // The press remembers "гара" and moves the focus to the pickup field. Choosing a pickup then
  // puts that text back and searches for it again, after the usual pause.
  find('#choose-pickup-first').click();
  expect(document.activeElement).toBe(from);

  await search('железарска', [HOUSE], from);
  expect(page.request('/api/geo/search').path).toContain('purpose=pickup');
  rows()[0]?.click();
  expect([booking.pickup, to.value, document.activeElement]).toEqual([HOUSE, 'гара', to]);
  await vi.advanceTimersByTimeAsync(220);
  expect(page.request('/api/geo/search').path).toContain('purpose=destination');
});

test('a passenger who goes back to the destination instead is not led there again', async () => {
  Object.assign(booking, {pickup: null, pickupConfirmed: false});
  await search('гара', [STATION]);
  find('#choose-pickup-first').click();
  // Focusing the destination by hand drops the remembered search. The later return to the pickup
  // does not bring it back, so "гара" in the field at the end would mean that it had been resumed.
  to.focus();
  from.focus();
  await search('железарска', [HOUSE], from);
  rows()[0]?.click();
  expect(to.value).toBe('');
});

test('with a stop on the way there is no single distance to show', async () => {
  // One stop is enough: the way then has two legs, and no distance request may go out.
  booking.stops = [HOUSE];
  await search('гара', [STATION]);
  expect(page.requests.some(({path}) => path.includes('distances'))).toBe(false);
});

test('the only match is shown on the map when the text is telling, and goes with the search', async () => {
  const setPoints = vi.mocked(shell.passengerMap?.setPoints ?? vi.fn());
  // Four characters stay under the limit of five, so the single match is not drawn. The six of
  // "гарата" pass it, and both the drop-off point and the entrance appear.
  await search('гара', [STATION]);
  expect(setPoints).not.toHaveBeenCalled();
  await search('гарата', [STATION]);
  expect(setPoints.mock.lastCall?.[0]).toMatchObject([
    {lat: access.lat, label: 'Слизане'},
    {lat: access.entrance.lat, label: 'Вход'},
  ]);
  // Leaving the search has to clear its points, or they would stay on the map behind the next
  // screen.
  page.show('s-home');
  expect(setPoints).toHaveBeenLastCalledWith([]);
});

// Choosing

test.each([
  ['a house becomes the destination', HOUSE, {dropoff: HOUSE}, 's-options', null],
  ['a place becomes the destination as it is', VENUE, {dropoff: VENUE}, 's-options', null],
  [
    'a place with a drop-off point is entered from there',
    STATION,
    {dropoff: {name: 'Гара', address: access.address, lat: access.lat, lng: access.lng, dropoff_access: access}},
    's-options',
    null,
  ],
  ['a street goes to the map', STREET, {dropoff: STREET}, 's-pin', ['dropoff']],
  ['a large place goes to the map', MALL, {dropoff: null}, 's-pin', ['dropoff', {destinationLandmark: MALL}]],
] as const)('%s', async (_, place, changed, screen, opened) => {
  await search('избор', [place]);
  rows()[0]?.click();
  // The large place leaves dropoff at null and travels to the pin as a landmark, since its own
  // coordinates are not where the car stops. The street is already stored when its pin opens. The
  // station keeps its name but takes address and coordinates from the drop-off point.
  expect(booking).toMatchObject(changed);
  expect(document.querySelector('.visible')?.id).toBe(screen);
  if (opened) expect(pin.openPin).toHaveBeenCalledWith(...opened);
});

test.each([
  ['a house', HOUSE, true],
  ['a place, whose entrance is asked for', VENUE, false],
  ['a street', STREET, false],
])('as a pickup, %s', async (_, place, confirmed) => {
  openDest('pickup');
  await search('избор', [place], from);
  rows()[0]?.click();
  expect(booking.pickup).toEqual(place);
  // The booking has to hold its own object, so a later change to the pickup does not reach into
  // the search result. An unconfirmed pickup is stored as well, but goes on to the pin.
  expect(booking.pickup).not.toBe(place);
  expect(booking.pickupConfirmed).toBe(confirmed);
  expect(vi.mocked(pin.openPin).mock.calls).toEqual(confirmed ? [] : [['pickup']]);
});

test.each([
  ['a house is the stop', HOUSE, null],
  ['a street goes to the map first', STREET, ['stop']],
  ['a large place goes to the map first', MALL, ['stop', {destinationLandmark: MALL}]],
] as const)('for a stop on the way, %s', async (_, place, opened) => {
  booking.dropoff = VENUE;
  openDest('dropoff', {purpose: {for: 'stop', index: null, point: null, current: () => true}});
  await search('избор', [place]);
  rows()[0]?.click();
  // A stop must not touch the destination that was already chosen. A point that needs the map is
  // kept in the purpose and joins no stops yet; a finished one is added, and the purpose goes back
  // to the trip.
  expect([booking.stops, booking.dropoff]).toEqual([opened ? [] : [place], VENUE]);
  expect(booking.purpose).toEqual(opened ? expect.objectContaining({point: place}) : TRIP);
  expect(vi.mocked(pin.openPin).mock.calls).toEqual(opened ? [opened] : []);
});

test('a destination chosen while the pickup is still being found waits for it', async () => {
  Object.assign(booking, {pickup: null, pickupConfirmed: false});
  // Stands for the first automatic search for the pickup. The initial flag is what lets a press
  // into the pickup field stop it.
  const locating = {initial: true, acceptsScreen: () => true, controller: new AbortController(), setLoading: vi.fn()};
  booking.pickupLocationOperation = locating;
  await search('железарска', [HOUSE]);
  rows()[0]?.click();
  expect(list.textContent).toBe('Търсим местоположението ти…');
  // The choice is parked on the running operation together with the screen it was made on, so the
  // passenger is not asked for a pickup that may still be found.
  expect(locating).toMatchObject({destination: {point: booking.dropoff, screen: 's-dest'}});
  expect(pin.openPin).not.toHaveBeenCalled();

  from.focus(); // the passenger would rather say it
  expect(pickup.stopPassengerLocate).toHaveBeenCalled();
  expect(booking.pickupLocationOperation).toBeNull();
  // With the operation gone and still no pickup, the next step asks for it on the map.
  advance();
  expect(pin.openPin).toHaveBeenCalledWith('pickup');
});

test('while an order is on its way the booking stays as it was, and Back still works', async () => {
  await search('железарска', [HOUSE, MALL]);
  // Set after the results are painted, so the rows are there and look as usual; it is the press
  // that has to be refused.
  booking.passengerOrderPending = true;
  for (const row of rows()) row.click();
  expect([booking.dropoff, document.querySelector('.visible')?.id]).toEqual([null, 's-dest']);
  vi.mocked(home.goHome).mockImplementation(async () => page.show('s-home'));
  find('#btn-dest-back').click();
  expect(document.querySelector('.visible')?.id).toBe('s-home');
});

test('a street for a home address or for a running ride leaves the booking alone', () => {
  booking.purpose = {for: 'saved place', type: 'home'};
  setPoint('dropoff', STREET);
  // The street goes to the pin as a starting point and not through booking.dropoff, which belongs
  // to the trip.
  expect(pin.openPin).toHaveBeenLastCalledWith('dropoff', {start: STREET});

  // The replaced openPin has switched to the pin screen, so the search is shown again before the
  // case of the ride.
  page.show('s-dest');
  booking.purpose = {for: 'ride', ride: {id: 'r'} as RideRecord};
  setPoint('dropoff', STREET);
  setPoint('dropoff', HOUSE);
  // For a running ride only the exact address goes on to confirmation; the street before it needs
  // the map. Neither is written to the booking.
  expect(changes.confirmDestinationEdit).toHaveBeenCalledWith(HOUSE);
  expect(booking.dropoff).toBeNull();
});

test.each<[string, AddressPurpose, boolean]>([
  ['a trip', TRIP, true],
  ['a home address', {for: 'saved place', type: 'home'}, false],
  ['a stop', {for: 'stop', index: null, point: null, current: () => true}, false],
])('the search for %s asks only for what it needs', (_, purpose, pickup) => {
  openDest('dropoff', {purpose});
  // The hidden attribute sits on a wrapper around the input, so the ancestors are searched and not
  // the field alone.
  expect(from.closest('[hidden]') === null).toBe(pickup);
});

test('a home address on its way to the server cannot be sent twice, and the results are back when it was refused', async () => {
  openDest('dropoff', {purpose: {for: 'saved place', type: 'home'}});
  await search('Железарска 12', [HOUSE]);
  rows()[0]?.click();
  // The rows disappear as soon as one is pressed, so there is nothing left to press twice while
  // the address is being saved.
  expect([rows().length, list.textContent]).toEqual([0, 'Запазваме адреса…']);
  await settled();
  await page.request('/api/me').refuse();
  // After the refusal the typed text is back in the field and is searched for again through the
  // ordinary pause, still for the saved place.
  await vi.advanceTimersByTimeAsync(220);
  await page.request('/api/geo/search').answer([HOUSE]);
  expect([rows().length, to.value, booking.purpose.for]).toEqual([1, 'Железарска 12', 'saved place']);
});

// Fields and keys

test('moving between settled fields searches nothing; an unfinished text is looked for again', async () => {
  Object.assign(booking, {pickup: at(1, 1, 'Близо до ул. „Железарска“'), dropoff: HOUSE});
  // The pickup text passes through the translation and the destination address does not. The field
  // then differs from the stored address, yet it must count as settled, or each focus would start
  // a search.
  Object.assign(globalThis, {OstrelPassengerLocale: {language: 'en', t: (text: string) => `en ${text}`}});
  openDest();
  expect([from.value, to.value]).toEqual(['en Близо до ул. „Железарска“', HOUSE.address]);
  expect(find('#pick-on-map-label').textContent).toBe('Място за слизане на картата');
  from.focus();
  await vi.advanceTimersByTimeAsync(220);
  expect(searches()).toEqual([]);
  expect([find('#btn-dest-locate').hidden, find('#pick-on-map-label').textContent]).toEqual([
    false,
    'Посочи на картата',
  ]);

  // No input event is sent here, so it is the focus alone that notices a text that stands for no
  // chosen point.
  to.value = 'гара';
  to.focus();
  await vi.advanceTimersByTimeAsync(220);
  expect(searches()).toHaveLength(1);
  // The locale sits on globalThis and would otherwise reach the tests that follow.
  Object.assign(globalThis, {OstrelPassengerLocale: undefined});
});

test('the arrows walk through the results and back into the field', async () => {
  await search('избор', [HOUSE, VENUE]);
  // Returns what dispatchEvent returns, which is false once a handler has prevented the default.
  // The walk below uses that to prove that each key was taken over.
  const press = (key: string, more = {}) =>
    document.activeElement?.dispatchEvent(
      new KeyboardEvent('keydown', {key, bubbles: true, cancelable: true, ...more}),
    );
  const [first, second] = rows();
  // While an input method is composing, the arrow belongs to its own list of candidates, so the
  // focus has to stay.
  press('ArrowDown', {isComposing: true});
  expect(document.activeElement).toBe(to);
  // Covers both ends: Down on the last row stays there, and Up on the first returns to the field.
  const walk: [string, Element | undefined][] = [
    ['ArrowDown', first],
    ['ArrowDown', second],
    ['ArrowDown', second],
    ['ArrowUp', first],
    ['ArrowUp', to],
    ['ArrowDown', first],
    ['Escape', to],
  ];
  for (const [key, focused] of walk) {
    expect(press(key)).toBe(false);
    expect(document.activeElement, key).toBe(focused);
  }
  // Enter searches at once, so the second request is there without moving the clock.
  press('Enter');
  expect(searches()).toHaveLength(2);
});

test('a search that was given its text from outside waits for the pause too', async () => {
  // Called directly, with no input event, the way code does that brings its own text.
  queueDestinationSearch('гара', 'dropoff');
  expect(searches()).toEqual([]);
  await vi.advanceTimersByTimeAsync(220);
  expect(searches()).toHaveLength(1);
});

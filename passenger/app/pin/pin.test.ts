// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import type {BookingPoint, LatLng, RideRecord} from '../../../shared/records.ts';
import type {MobilitySceneProxy, RendererMap} from '../../active/types.ts';
import * as account from '../account/account.ts';
import * as steps from '../booking/booking-steps.ts';
import * as quote from '../booking/quote.ts';
import * as search from '../booking/search.ts';
import {addressSearch} from '../booking/search-state.ts';
import * as home from '../home/home.ts';
import * as places from '../home/home-places.ts';
import {fakeMap, openShell, SESSION_CHANGES, settled, text} from '../shell.fixture.ts';
import {booking, type PinTarget, shell, TRIP} from '../state.ts';
import {bindPin, openPin, type PinOptions} from './pin.ts';

// `spy: true` keeps the real functions and records their calls, so a test can replace one of them
// and let the rest of the module run.
vi.mock('../account/account.ts', {spy: true});
vi.mock('../home/home.ts', {spy: true});
vi.mock('../home/home-places.ts', {spy: true});
vi.mock('../booking/quote.ts', {spy: true});
vi.mock('../booking/booking-steps.ts', {spy: true});
vi.mock('../booking/search.ts', {spy: true});

const HOUSE: BookingPoint = {lat: 42.15, lng: 24.75, address: 'ул. „Железарска“ 12'};
const MALL: BookingPoint = {lat: 42.14, lng: 24.74, address: 'Мол, бул. „Руски“ 54', name: 'Мол'};
/**
 * This address differs from those of `HOUSE` and `MALL`, so an assertion can tell a label given by
 * the server from one that the point brought along.
 */
const SERVED = {in_service_area: true, address: 'бул. „Руски“ 10'};
const CHECKING = 'Проверяваме адреса…';

let page: ReturnType<typeof openShell>;
let map: ReturnType<typeof movableMap>;

/**
 * Ten times the tolerance of 1e-7 degrees in `samePinPoint`: a foot that is one whole pixel off
 * already counts as another place.
 */
const DEGREE = 1e-6; // per pixel
/**
 * With these boxes `pinFrame` puts the foot at x = 195 and y = (78 + 586) / 2 = 332, which is 90
 * pixels above the map's middle at 422. A test may change them in place, but must put them back,
 * since nothing resets them between tests.
 */
const BOXES: Record<string, DOMRect> = {
  'mobility-map-root': new DOMRect(0, 0, 390, 844),
  'pin-sheet': new DOMRect(0, 600, 390, 244),
  'btn-pin-back': new DOMRect(16, 12, 48, 48),
};

/** A real little projection, so that the pin must look at its foot and not at the middle of the map. */
function movableMap(members: Partial<MobilitySceneProxy> = {}) {
  let centre: LatLng = {lat: 0, lng: 0};
  // The editor hears `moveend` from the scene and `movestart` from the renderer, so each has its
  // own table. A table holds one handler for each event name, and `off` removes it by name alone.
  const scene = new Map<string, (event?: object) => void>();
  const renderer: typeof scene = new Map();
  const listen = (to: typeof scene) => ({
    on: (name: string, heard: (event: never) => void) => to.set(name, heard as () => void),
    off: (name: string) => to.delete(name),
  });
  const engine = {
    // Pixels count downwards while latitude grows upwards, hence the minus. The foot at (195, 332)
    // gives the centre's latitude plus 0.00009.
    unproject: ([x, y]: [number, number]) => ({
      lat: centre.lat - (y - 422) * DEGREE,
      lng: centre.lng + (x - 195) * DEGREE,
    }),
    getZoom: () => 17,
    ...listen(renderer),
  } as unknown as RendererMap;

  /** Moves the map until the point lies this far from its middle. */
  const bring = ({lat, lng}: LatLng, [x, y]: [number, number]) => {
    // The reverse of `unproject`. For the offset [0, -90] the centre goes 0.00009 degrees south of
    // the point, and unprojecting the foot then gives the point again.
    centre = {lat: lat + y * DEGREE, lng: lng - x * DEGREE};
  };
  const street: {found: (name: string) => void} = {found: () => {}};
  const fake = fakeMap({
    ...listen(scene),
    ready: Promise.resolve(undefined),
    getMap: () => engine,
    // Without a flat map the editor centres through `setCenter`, and takes a move for the
    // passenger's own only if it carries `originalEvent`.
    getFlatMap: () => null,
    setCenter: async ([lat, lng], _zoom, {offset = [0, 0]} = {}) => bring({lat, lng}, offset as [number, number]),
    // The street stays unanswered until a test calls `street.found`, so the label can be checked
    // both before and after it comes.
    lookupPickupStreet: () =>
      new Promise<string | null>(resolve => {
        street.found = resolve;
      }),
    ...members,
  });
  // Reads the foot back from the style that the editor sets, as an offset from the map's middle.
  // The map begins at 0, 0, so window and map pixels are the same here.
  const foot = () => {
    const {style} = document.getElementById('pin-overlay') as HTMLElement;
    const at = (name: string) => Number.parseFloat(style.getPropertyValue(name));
    return [at('--pin-x') - 195, at('--pin-y') - 422] as [number, number];
  };
  const hold = () => renderer.get('movestart')?.({originalEvent: new Event('touchmove')});
  return {
    fake,
    street,
    hold,
    /** As the renderer moves when its size has changed, by this many pixels. */
    async shift(pixels: number) {
      // No `originalEvent`, so the editor doesn't see a hand at work. At `moveend` it finds
      // another point under the foot than the settled one and brings the settled one back.
      renderer.get('movestart')?.({});
      centre = {...centre, lng: centre.lng + pixels * DEGREE};
      scene.get('moveend')?.({});
      await vi.advanceTimersByTimeAsync(350);
    },
    /** Brings a point under the foot that is seen, without a word about it. */
    slip: (point: LatLng) => bring(point, foot()),
    async release(point: LatLng) {
      // The hold must come first: a `moveend` without it would be taken for the renderer's own
      // move, and the chosen point would be undone.
      hold();
      bring(point, foot());
      scene.get('moveend')?.();
      await vi.advanceTimersByTimeAsync(350);
    },
    listeners: () => scene.size + renderer.size,
  };
}

/**
 * Seven digits allow a difference below 5e-8 degrees: enough for rounding in the projection, far
 * less than one pixel.
 */
const near = ({lat, lng}: LatLng) => ({lat: expect.closeTo(lat, 7), lng: expect.closeTo(lng, 7)});
const press = (id: string) => document.getElementById(id)?.click();
const confirmable = () => !(document.getElementById('btn-pin-confirm') as HTMLButtonElement).disabled;
const screen = () => document.querySelector('.visible')?.id;
const reverse = () => page.request('/api/geo/reverse');

/** Opens the pin and lets it come to its first lookup. */
async function place(which: PinTarget, options?: PinOptions) {
  // The 350 ms are the rest that `check` waits for before it looks a place up; the asynchronous
  // advance also lets the promises in between run.
  openPin(which, options);
  await vi.advanceTimersByTimeAsync(350);
}

beforeEach(() => {
  // The fake clock has to be there before a pin opens, or the lookup's timer would run on real
  // time.
  vi.useFakeTimers();
  vi.clearAllMocks();
  page = openShell();
  map = movableMap();
  shell.passengerMap = map.fake;
  Object.assign(booking, {stops: [], pickup: HOUSE, dropoff: MALL});
  vi.mocked(quote.gotoOptions).mockImplementation(async () => page.show('s-options'));
  vi.mocked(steps.advance).mockImplementation(() => page.show('s-options'));
  vi.mocked(home.goHome).mockImplementation(async () => page.show('s-home'));
  vi.mocked(account.openProfile).mockImplementation(async () => page.show('s-profile'));
  // The test page has no layout, so boxes are served by id and an unlisted element gets an empty
  // one. It must be a `function`, since `this` is the measured element.
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockImplementation(function (this: Element) {
    return BOXES[this.id] ?? new DOMRect();
  });
  bindPin();
});

afterEach(() => {
  page.show('s-home');
  vi.useRealTimers();
});

test('what is confirmed is the point under the pin, with the address that the server gave it', async () => {
  await place('pickup');
  expect(text('pin-addr')).toBe(CHECKING);
  // Taking the offset away and adding it again can leave 42.1499… instead of 42.15, so the pattern
  // accepts both.
  expect(reverse().path).toMatch(/lat=42\.1[45]\d*&lng=24\.7[45]\d*&purpose=pickup$/);
  await reverse().answer(SERVED);
  expect(text('pin-addr')).toBe(HOUSE.address); // unmoved, it keeps the name that it came with

  map.hold();
  expect([text('pin-addr'), confirmable()]).toEqual([CHECKING, false]);
  await map.release({lat: 42.16, lng: 24.76});
  await reverse().answer(SERVED);
  press('btn-pin-confirm');
  expect(booking.pickup).toEqual({...near({lat: 42.16, lng: 24.76}), address: SERVED.address});
  // No listeners left means that both the scene's `moveend` and the renderer's `movestart` were
  // let go.
  expect([booking.pickupConfirmed, screen(), map.listeners()]).toEqual([true, 's-options', 0]);
});

test.each([
  [
    'outside the service area',
    {in_service_area: false, address: 'с. Марково'},
    'Адресът е извън зоната на обслужване.',
  ],
  ['without an answer', null, 'Премести маркера и опитай пак.'],
])('a place %s cannot be confirmed', async (_, answer, message) => {
  await place('dropoff');
  // After 8000 ms the lookup is given up and counts as no answer, which has another message than a
  // refusal.
  if (answer) await reverse().answer(answer);
  else await vi.advanceTimersByTimeAsync(8000);
  expect([text('pin-addr'), confirmable()]).toEqual([message, false]);

  // The returning connection has the same point checked again, without a move of the map; it too
  // rests for 350 ms first.
  window.dispatchEvent(new Event('ostrel-connection-restored'));
  await vi.advanceTimersByTimeAsync(350);
  await reverse().answer(SERVED);
  expect(confirmable()).toBe(true);
});

test.each([
  ['the map moved on', () => map.hold()],
  ['the pin was left', () => press('btn-pin-back')],
  ['another pin was opened', () => openPin('dropoff')],
  ...SESSION_CHANGES.map(([name, change]): [string, () => unknown] => [name, () => change(page.session)]),
])('an answer that comes after %s confirms nothing', async (_, change) => {
  await place('pickup');
  // Taken before the change, so that the answer goes to the old lookup and not to one that the
  // change may have started.
  const request = reverse();
  change();
  await request.answer(SERVED);
  await settled();
  expect([text('pin-addr'), confirmable()]).toEqual([CHECKING, false]);
});

test.each([
  ['near where the device vaguely is', {lat: 42.15, lng: 24.73}, {lat: 42.15, lng: 24.73}],
  ['in the middle of the city for somebody far away', {lat: 42.7, lng: 23.3}, {lat: 42.1354, lng: 24.7453}],
])('without a pickup the pin begins %s', async (_, device, start) => {
  booking.pickup = null;
  shell.pickupGpsFix = {...device, accuracy: 90, observed_at: Date.now()};
  await place('pickup');
  // The page shows no coordinates, so the start is read from the first lookup.
  const asked = new URLSearchParams(reverse().path.split('?')[1]);
  expect({lat: Number(asked.get('lat')), lng: Number(asked.get('lng'))}).toEqual(near(start));
});

test('a map that moved since the check is not confirmed', async () => {
  await place('pickup');
  await reverse().answer(SERVED);
  // Neither `movestart` nor `moveend` is sent, so the earlier answer still stands. Only comparing
  // the point under the foot with the checked one can stop this confirmation.
  map.slip({lat: 42.3, lng: 24.9});
  press('btn-pin-confirm');
  expect([page.toasts, screen()]).toEqual([['Изчакай да проверим точното място.'], 's-pin']);
});

test('turning the phone leaves the chosen point under the pin, however often the layout passes through another', async () => {
  await place('pickup');
  const settledLayout = {...BOXES};
  // The sheet now leaves 390 − 155 = 235 pixels at its right, so the foot moves beside it, to x =
  // 272.5 and y = 454.
  BOXES['pin-sheet'] = new DOMRect(0, 100, 155, 744);
  window.dispatchEvent(new Event('resize'));
  await vi.advanceTimersByTimeAsync(350);
  Object.assign(BOXES, settledLayout);
  // No `resize` tells of the restored boxes. The shift of 0.00012 degrees makes the editor measure
  // again and put `HOUSE` back under the foot.
  await map.shift(120);
  await reverse().answer(SERVED);
  press('btn-pin-confirm');
  expect(booking.pickup).toEqual({...near(HOUSE), address: HOUSE.address});
});

test('a map that takes its time is asked about its point all the same', async () => {
  const ready = new Promise<undefined>(resolve => setTimeout(() => resolve(undefined), 2000));
  // Only `ready` is replaced. The rest of 350 ms ends long before the map is ready, but the lookup
  // waits for the framing and asks once the point can be read.
  const late = {get: (map: object, name: string) => (name === 'ready' ? ready : Reflect.get(map, name))};
  shell.passengerMap = new Proxy(map.fake, late as ProxyHandler<typeof map.fake>);
  await place('pickup');
  await vi.advanceTimersByTimeAsync(2000);
  await reverse().answer(SERVED);
  expect(confirmable()).toBe(true);
});

test('on a page without maps an address that was searched for can be confirmed, and nothing else', async () => {
  // Without a map the point is the one being edited, here `HOUSE`. Once the pickup is null there
  // is none, and only the message remains.
  shell.passengerMap = null;
  await place('pickup');
  await reverse().answer(SERVED);
  expect([text('pin-addr'), confirmable()]).toEqual([HOUSE.address, true]);

  booking.pickup = null;
  await place('pickup');
  expect([text('pin-addr'), confirmable()]).toEqual(['Картата не се зареди. Опитай пак.', false]);
});

test('a map that cannot be loaded says so, and the pin stands on it once it can', async () => {
  let start = () => {};
  const started = new Promise<undefined>(resolve => {
    start = () => resolve(undefined);
  });
  map = movableMap({ready: Promise.reject(new Error('engine')), whenStarted: () => started});
  shell.passengerMap = map.fake;
  await place('pickup');
  expect(text('pin-addr')).toBe('Картата не се зареди. Опитай пак.');
  // The lookup is still waiting for the framing, which itself waits for `whenStarted`, so no
  // request may have gone out.
  expect(page.requests).toEqual([]);

  start(); // the passenger asked for another try
  await settled();
  expect(text('pin-addr')).toBe(CHECKING);
  await vi.advanceTimersByTimeAsync(350);
  await reverse().answer(SERVED);
  expect(reverse().path).toContain('lat=42.15');
  expect(confirmable()).toBe(true);
});

test('a place is entered from the street and never from its own middle', async () => {
  await place('dropoff', {destinationLandmark: MALL});
  expect(reverse().path).toContain('label=street');
  // The server accepts the place, yet it is refused: the pin lies within a metre of the landmark
  // itself.
  await reverse().answer(SERVED);
  expect([text('pin-addr'), confirmable()]).toEqual(['Премести маркера от обекта до мястото за спиране.', false]);

  // 0.0001 degrees each way is roughly 14 metres, enough to leave the landmark. The address then
  // joins its name and the street.
  await map.release({lat: 42.1401, lng: 24.7401});
  await reverse().answer({in_service_area: true, address: 'бул. „Руски“'});
  press('btn-pin-confirm');
  expect(booking.dropoff).toEqual({
    ...near({lat: 42.1401, lng: 24.7401}),
    name: 'Мол',
    address: 'Мол · бул. „Руски“',
  });
});

test('a pickup from the device takes the street that the map finds', async () => {
  const gpsFix = {lat: 42.15, lng: 24.75, accuracy: 9, observed_at: Date.now()};
  // This label is no address to keep, so the server's is taken. As that begins with „Точка до“,
  // the map is asked for a street, and the point can be confirmed meanwhile.
  booking.pickup = {...HOUSE, address: 'Моето местоположение'};
  await place('pickup', {gpsFix});
  await reverse().answer({in_service_area: true, address: 'Точка до Античен театър'});
  expect([text('pin-addr'), confirmable()]).toEqual(['Точка до Античен театър', true]);
  map.street.found('ул. „Железарска“');
  await settled();
  expect(text('pin-addr')).toBe('Близо до ул. „Железарска“');
});

test('Back takes the pickup of the locate button away, unless another was chosen since', async () => {
  const before = {pickup: HOUSE, confirmed: true, automatic: null};
  page.show('s-dest');
  booking.pickup = {...MALL};
  await place('pickup', {previousSelection: before});
  press('btn-pin-back');
  expect([booking.pickup, screen()]).toEqual([HOUSE, 's-dest']);

  booking.pickup = {...MALL};
  openPin('pickup', {previousSelection: before});
  // Equal in value but a new object: it counts as another choice, so Back must not bring `HOUSE`
  // back.
  booking.pickup = {...MALL};
  press('btn-pin-back');
  expect(booking.pickup).toEqual(MALL);
});

test('Back leads where the pin was opened, with what was typed there', async () => {
  search.openDest('dropoff');
  const field = document.getElementById('inp-dropoff') as HTMLInputElement;
  field.value = 'молд';
  addressSearch.returnTo = {query: 'гара', session: 'one'};
  openPin('dropoff');
  press('btn-pin-back');
  expect([screen(), field.value, addressSearch.returnTo?.query]).toEqual(['s-dest', 'молд', 'гара']);
  // Back also takes the search up again: after 220 ms the request carries the text left in the
  // field, not the older query in `returnTo`.
  await vi.advanceTimersByTimeAsync(220);
  expect(page.request('/api/geo/search').path).toContain(encodeURIComponent('молд'));

  for (const origin of ['s-home', 's-options'] as const) {
    page.show(origin);
    openPin('pickup');
    press('btn-pin-back');
    expect(screen()).toBe(origin);
  }
  page.show('s-dest');
  // With a ride as the purpose, Back must return to the search for that ride's new destination and
  // keep its title.
  booking.purpose = {for: 'ride', ride: {id: 'r', pickup: HOUSE} as RideRecord};
  openPin('dropoff');
  press('btn-pin-back');
  expect([screen(), text('dest-sheet-title')]).toEqual(['s-dest', 'Нова дестинация']);
});

test('a home address that could not be saved can be confirmed again, moved or left', async () => {
  page.show('s-dest');
  booking.purpose = {for: 'saved place', type: 'home'};
  await place('dropoff');
  expect(text('pin-title')).toBe('Запазен адрес');
  await reverse().answer(SERVED);
  const button = document.getElementById('btn-pin-confirm') as HTMLButtonElement;

  for (const attempt of [1, 2]) {
    let answer: (saved: boolean) => void = () => {};
    // The save stays open until `answer` is called, so the second press falls into a running save
    // and must not start another.
    const save = new Promise<boolean>(resolve => {
      answer = resolve;
    });
    vi.mocked(places.saveFavorite).mockReturnValueOnce(save);
    press('btn-pin-confirm');
    press('btn-pin-confirm');
    expect(places.saveFavorite).toHaveBeenCalledTimes(attempt);
    expect([button.disabled, button.ariaBusy]).toEqual([true, 'true']);
    answer(false);
    await settled();
    expect(confirmable()).toBe(true);
  }

  map.hold();
  await map.release({lat: 42.2, lng: 24.8});
  await reverse().answer(SERVED);
  expect(confirmable()).toBe(true);
  // The trip's own drop-off is still `MALL`: setting a home address leaves it alone.
  press('btn-pin-back');
  expect([screen(), booking.dropoff]).toEqual(['s-dest', MALL]);
});

test('a stop that cannot be stored leaves the pin alive', async () => {
  // With no `point` to edit there is no label to keep, so the stop gets the server's address
  // although the pin was never moved.
  booking.purpose = {for: 'stop', index: null, point: null, current: () => true};
  await place('stop');
  await reverse().answer(SERVED);
  booking.passengerOrderPending = true;
  press('btn-pin-confirm');
  expect([screen(), booking.stops]).toEqual(['s-pin', []]);

  // No second lookup is needed: the refused attempt left the checked point as it was.
  booking.passengerOrderPending = false;
  press('btn-pin-confirm');
  expect([screen(), booking.stops, booking.purpose]).toEqual([
    's-options',
    [{...near(MALL), address: SERVED.address}],
    TRIP,
  ]);
});

test('while an order is on its way nothing is confirmed, and Back still works', async () => {
  await place('pickup');
  await reverse().answer(SERVED);
  booking.passengerOrderPending = true;
  press('btn-pin-confirm');
  // The pickup alone would prove little, as the unmoved pin stands on `HOUSE` anyway; the screen
  // shows that the press was refused.
  expect([booking.pickup, screen()]).toEqual([HOUSE, 's-pin']);
  press('btn-pin-back');
  expect(screen()).toBe('s-home');
});

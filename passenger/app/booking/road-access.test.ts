// @vitest-environment happy-dom
import {expect, test, vi} from 'vitest';
import {page} from '../../../shared/page-scope.ts';
import {reaches, suggest} from '../../dropoff-access/dropoff-access.ts';
import {SESSION_CHANGES, text} from '../shell.fixture.ts';
import {booking, shell} from '../state.ts';
import {buttonLabel, MALL, ON_ROAD, openBooking, press, quoteOf} from './booking.fixture.ts';
import {currentPickupRoadReview, selectedVehiclePickup} from './pickup-review.ts';
import {gotoOptions} from './quote.ts';
import {passengerQuoteInputs} from './quote-inputs.ts';
import {bookingMapPadding} from './quote-map.ts';

/**
 * Both paths are matched exactly, so counting the requests to them shows how often each question
 * was asked.
 */
const PREVIEW = '/api/rides/pickup-access/preview';
const ESTIMATE = '/api/rides/estimate';
/**
 * The fraction exercises the rounding, 28.6 becoming 29 m on the card. The tags in the road name
 * have to come out as text, not as an element.
 */
const STOPPING = {lat: 42.1439, lng: 24.7498, offset_m: 28.6, token: 'road-1', road_name: 'ул. „Отец <b>Паисий</b>“'};
const NEARBY = {road_access: 'nearby', candidate: STOPPING};

/**
 * The card's markup is a template with line breaks and indentation, so runs of white space are
 * reduced to one space before whole sentences are compared.
 */
const card = () => text('pickup-road-choice')?.replace(/\s+/g, ' ') ?? null;
/**
 * Counts answered and refused requests too, so the number only grows during a test.
 */
const asked = (opened: ReturnType<typeof openBooking>, path: string) =>
  opened.requests.filter(request => request.path === path).length;

test('a pin on a road is no question: the price follows at once', async () => {
  const opened = openBooking();
  // Not awaited, because the test itself has to answer the request that this call starts.
  void gotoOptions();
  expect(card()).toBe('Търсим място за спиране…');
  await opened.request(PREVIEW, 'POST').answer(ON_ROAD);
  expect(card()).toBeNull();
  // A verdict of 'at_meeting' carries no candidate, so there is no token to send with the price
  // request.
  expect(opened.request(ESTIMATE, 'POST').body).not.toHaveProperty('vehicle_pickup_token');
});

test('a stopping place nearby is asked for a price only when the passenger accepts it', async () => {
  const opened = openBooking();
  void gotoOptions();
  await opened.request(PREVIEW, 'POST').answer(NEARBY);
  // The parts run together because they are neighbouring elements without white space between
  // them.
  expect(card()).toBe('Спиране за вземанеул. „Отец <b>Паисий</b>“29 м от адреса Промени');
  // The name is shown inside a b element, so a b within a b would mean that its own tags had been
  // parsed.
  expect(document.querySelector('#pickup-road-choice b b')).toBeNull();
  // While the proposal waits for an answer, the button that accepts it takes the place of the
  // order button.
  expect([buttonLabel('btn-order'), buttonLabel('btn-road-confirm')]).toEqual([null, 'Вземи ме оттук']);
  expect(asked(opened, ESTIMATE)).toBe(0);

  await press('btn-road-confirm');
  // The pickup stays where the passenger waits, at 42.1437 and not at the 42.1439 of the stopping
  // place; the token alone tells the server where the car stops.
  expect(opened.request(ESTIMATE, 'POST').body).toMatchObject({
    pickup: {lat: 42.1437},
    vehicle_pickup_token: 'road-1',
  });
  // The distance belongs to the question, so it goes once the status is 'selected'.
  expect(card()).not.toContain('м от адреса');
  expect(buttonLabel('btn-order')).toBe('Поръчай такси');
  const points = vi.mocked(shell.passengerMap?.setPoints)?.mock.lastCall?.[0];
  expect(points?.map(({label}) => label)).toEqual(['Вземане', 'Спиране']);

  // An acceptance holds for one pair of pickup and destination: with a new destination nothing is
  // selected and the check starts again.
  booking.dropoff = {...MALL, lat: 42.15};
  void gotoOptions();
  expect([selectedVehiclePickup(), card()]).toEqual([null, 'Търсим място за спиране…']);
});

// Each answer fails a different condition: 3 m is over the limit of 2 m, the token is empty,
// latitude 142 is outside ±90, and 'unknown' is neither of the two good verdicts.
test.each([
  ['a road 3 m off the pin', {...ON_ROAD, road_observation: {...ON_ROAD.road_observation, offset_m: 3}}],
  ['a stopping place without a token', {...NEARBY, candidate: {...STOPPING, token: ''}}],
  ['a stopping place nowhere on earth', {...NEARBY, candidate: {...STOPPING, lat: 142}}],
  ['no verdict', {road_access: 'unknown'}],
])('%s leads to no order, but to the map or another try', async (_, answer) => {
  const opened = openBooking();
  void gotoOptions();
  await opened.request(PREVIEW, 'POST').answer(answer);
  expect(card()).toContain('Избери място на достъпна улица.');
  // Without quote inputs no price can be asked for, which is what keeps an order out of reach.
  expect(passengerQuoteInputs()).toBeNull();

  document.querySelector<HTMLElement>('[data-pickup-road="retry"]')?.click();
  expect(card()).toBe('Търсим място за спиране…');
  // A request that fails gets a message of its own, unlike an answer that names no usable place.
  await opened.request(PREVIEW, 'POST').refuse();
  expect(card()).toContain('Проверката на мястото за спиране не успя.');
  expect(asked(opened, PREVIEW)).toBe(2);

  // The reconnection asks again only because the last failure was that of the check itself; the
  // count goes from 2 to 3.
  window.dispatchEvent(new Event('ostrel-connection-restored'));
  expect(asked(opened, PREVIEW)).toBe(3);
});

// Each change happens between the question and its answer, when the review is still 'checking'.
test.each<[string, (opened: ReturnType<typeof openBooking>) => unknown]>([
  ['the address changed', () => Object.assign(booking, {dropoff: {...MALL, lat: 42.16}})],
  ['the options were left', ({show}) => show('s-dest')],
  ...SESSION_CHANGES.map(([how, change]): [string, (opened: ReturnType<typeof openBooking>) => unknown] => [
    how,
    ({session}) => change(session),
  ]),
])('a verdict that comes after %s shows nothing and asks for nothing', async (_, change) => {
  const opened = openBooking();
  void gotoOptions();
  const preview = opened.request(PREVIEW, 'POST');
  change(opened);
  // Taken after the change, which may repaint the page itself, so that the comparison measures the
  // answer alone.
  const shown = document.body.innerHTML;
  await preview.answer(ON_ROAD);
  expect(document.body.innerHTML).toBe(shown);
  expect(asked(opened, ESTIMATE)).toBe(0);
});

test('eight pairs of pickup and destination are remembered, the latest ones', async () => {
  const opened = openBooking();
  // Nine destinations, from latitude 42 to 42.5, are one more than is kept, so the ninth pushes
  // out the first.
  for (let trip = 0; trip < 9; trip++) {
    booking.dropoff = {...MALL, lat: 42 + trip / 16};
    void gotoOptions();
    await opened.request(PREVIEW, 'POST').answer(NEARBY);
  }
  booking.dropoff = {...MALL, lat: 42 + 1 / 16};
  // The second trip is now the oldest one left, and its verdict is there without a new request;
  // the first trip has none.
  expect(currentPickupRoadReview()?.status).toBe('nearby');
  booking.dropoff = {...MALL, lat: 42};
  expect(currentPickupRoadReview()).toBeNull();
});

test('a stopping place that the server gives up is looked for again', async () => {
  const opened = openBooking();
  void gotoOptions();
  await opened.request(PREVIEW, 'POST').answer(NEARBY);
  await press('btn-road-confirm');
  // The code decides here: it is looked up among the known refusals, and the accepted place is
  // dropped when it is found.
  const gone = Object.assign(new Error('…'), {status: 409, code: 'VEHICLE_PICKUP_ROUTE_UNAVAILABLE'});
  await opened.request(ESTIMATE, 'POST').refuse(gone);
  expect(card()).toContain('В момента няма пътен маршрут до избраното място за спиране.');
  expect(text('opt-meta')).toBe('');
});

test('a known place offers the rank that the way passes, and takes it back when no road leads there', async () => {
  Object.assign(page, {OstrelDropoffAccess: {suggest, reaches}});
  const opened = openBooking();
  const hotel = {
    lat: 42.1411589,
    lng: 24.7511159,
    address: 'Хотел Тримонциум',
    provenance: {source_url: 'https://www.openstreetmap.org/way/414328883'},
  };
  booking.dropoff = hotel;
  // The line heads west at about the latitude of the rank, turns south and comes back to end a few
  // metres from the hotel. So it passes the rank but does not end there.
  const past = quoteOf({
    route_geometry: [
      [42.141817, 24.7534065],
      [42.1416782, 24.7524516],
      [42.1415, 24.748],
      [42.1395, 24.748],
      [42.1411, 24.751],
    ],
  });
  // Looked up at every call, since the button comes and goes as the card is painted.
  const offer = () => document.querySelector<HTMLElement>('#dropoff-road-choice button');

  void gotoOptions();
  await opened.request(PREVIEW, 'POST').answer(ON_ROAD);
  await opened.request(ESTIMATE, 'POST').answer(past);
  expect(offer()?.textContent).toContain('260 м пеша');

  offer()?.click();
  // The rank is a new destination, so the pickup is judged again before the second price.
  await opened.request(PREVIEW, 'POST').answer(ON_ROAD);
  expect(opened.request(ESTIMATE, 'POST').body).toMatchObject({dropoff: {lat: 42.1416471}});
  // The same line is answered for the rank, yet it still ends at the hotel. That counts as no road
  // to the rank, and the very object that was the destination before is put back.
  await opened.request(ESTIMATE, 'POST').answer(past);
  expect(booking.dropoff).toBe(hotel);
  expect(opened.toasts).toEqual(['Маршрутът до стоянката е недостъпен. Върнахме първоначалната дестинация.']);

  // No preview comes first this time, because the verdict for the hotel is still remembered.
  await opened.request(ESTIMATE, 'POST').answer(past);
  // The offer that has just failed is not made a second time.
  expect([offer(), buttonLabel('btn-order')]).toEqual([null, 'Поръчай такси']);
});

// Under a sheet at the bottom, the lower inset is the window height less the sheet's top, plus 18:
// 844 − 380 + 18 = 482, and 1100 − 600 + 18 = 518 on the tablet. For the sheet that fills the
// window this would give 586; the expected 500 leaves 66 px of map below the upper inset of 74.
// Beside the card at the left, the left inset is its right edge plus 16, 404 + 16 = 420.
test.each([
  [
    'a phone',
    390,
    844,
    {left: 0, right: 390, top: 380, width: 390, height: 464},
    {top: 74, left: 24, right: 24, bottom: 482},
  ],
  [
    'a sheet that fills the window',
    390,
    640,
    {left: 0, right: 390, top: 72, width: 390, height: 568},
    {top: 74, left: 24, right: 24, bottom: 500},
  ],
  [
    'a low window with a card at the left',
    844,
    390,
    {left: 16, right: 404, top: 16, width: 388, height: 358},
    {top: 60, left: 420, right: 27, bottom: 22},
  ],
  [
    'a tablet with a sheet in the middle',
    800,
    1100,
    {left: 120, right: 680, top: 600, width: 560, height: 476},
    {top: 74, left: 24, right: 24, bottom: 518},
  ],
])('the route is framed beside the sheet: %s', (_, width, height, box, insets) => {
  openBooking();
  Object.assign(window, {innerWidth: width, innerHeight: height});
  const place = (id: string, {left, top, width, height}: typeof box) => {
    const found = document.getElementById(id) as HTMLElement;
    // The test environment does no layout, so the boxes have to be supplied by hand.
    found.getBoundingClientRect = () => new DOMRect(left, top, width, height);
  };
  place('options-sheet', box);
  // The button ends at 12 + 48 = 60, and the upper inset of the tall windows is 14 more.
  place('btn-quote-center', {left: 326, right: 374, top: 12, width: 48, height: 48});
  expect(bookingMapPadding()).toEqual(insets);
});

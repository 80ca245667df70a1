// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page} from '../../../shared/page-scope.ts';
import type {Estimate} from '../../../shared/records.ts';
import {SESSION_CHANGES, text} from '../shell.fixture.ts';
import {booking, shell} from '../state.ts';
import {buttonLabel, MALL, ON_ROAD, openBooking, PICKUP, press, quoteOf} from './booking.fixture.ts';
import {refreshPassengerOrderButton} from './order-button.ts';
import {gotoOptions} from './quote.ts';
import {passengerEstimateError} from './quote-rules.ts';

const ESTIMATE = '/api/rides/estimate';
type Opened = ReturnType<typeof openBooking>;

// The clock stands still at noon UTC, and the expected texts read it as 14:00, two hours ahead. It
// moves only when a test advances it, so the 15-second repaint, the placeholder delay and the age
// of a quote can each be hit exactly.
beforeEach(() => {
  vi.useFakeTimers({now: Date.parse('2026-12-25T12:00:00Z')});
});
afterEach(() => vi.useRealTimers());

/** The options with a quote on its way. */
async function waiting() {
  // The pickup preview has to be answered before there is an estimate to answer. On return exactly
  // one estimate is open and unanswered, and the tests that count requests start from that one.
  const opened = openBooking();
  void gotoOptions();
  await opened.request('/api/rides/pickup-access/preview', 'POST').answer(ON_ROAD);
  return opened;
}

async function quoted(change: Partial<Estimate> = {}) {
  const opened = await waiting();
  await opened.request(ESTIMATE, 'POST').answer(quoteOf(change));
  return opened;
}

/**
 * Aborted requests stay in this list, so its length counts what was asked for and not what is
 * still running.
 */
const estimates = ({requests}: Opened) => requests.filter(({path}) => path === ESTIMATE);
/**
 * A missing button gives undefined, which counts as not orderable.
 */
const orderable = () => document.querySelector<HTMLButtonElement>('#btn-order')?.disabled === false;
/**
 * The price is read through its row first: while the row yields nothing, a text left in the value
 * does not count as shown.
 */
const shown = () => ({
  price: text('quote-price') && text('quote-price-value'),
  pickup: text('quote-pickup-time'),
  arrival: text('quote-dropoff-time'),
  cars: text('quote-arrival'),
  notice: text('opt-meta'),
});

test('the price comes with its times, its route and one lit button', async () => {
  await quoted({traffic_pricing: {included: true}});
  // The wait puts pickup about four minutes after 14:00 and the ride takes about nine more. Since
  // the wait is known, the line about a free car nearby stays away. Traffic that is included
  // without a forecast is named as the current one.
  expect(shown()).toEqual({
    price: '≈ 3,40–4,10 €',
    pickup: '≈ 14:04',
    arrival: '≈ 14:13',
    cars: null,
    notice: 'С текущия трафик',
  });
  expect(orderable()).toBe(true);
  expect(shell.passengerMap?.setRoute).toHaveBeenLastCalledWith(quoteOf().route_geometry, {
    approximate: false,
    reveal: true,
  });
});

test('the times move on with the clock, and who comes back later is asked the price of then', async () => {
  const opened = await quoted();
  // Sixty seconds are four rounds of the 15-second timer, so both times move on by one minute
  // without a new quote. At that age, below the limit of 120 seconds, coming back to the page asks
  // for nothing.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(shown()).toMatchObject({pickup: '≈ 14:05', arrival: '≈ 14:14'});
  document.dispatchEvent(new Event('visibilitychange'));
  expect(estimates(opened)).toHaveLength(1);

  // Now the quote is 60 + 90 = 150 seconds old, which is past the limit. The old price and the
  // order button go at once, before the new answer is there.
  await vi.advanceTimersByTimeAsync(90_000);
  document.dispatchEvent(new Event('visibilitychange'));
  expect([estimates(opened).length, shown().price, orderable()]).toEqual([2, null, false]);
  // Without options the bounds come from the quote itself, here 5 and 6.
  await opened.request(ESTIMATE, 'POST').answer(quoteOf({options: [], price_min: 5, price_max: 6}));
  expect([shown().price, orderable()]).toEqual(['≈ 5,00–6,00 €', true]);
});

/**
 * An option with nothing but its category: fareBounds then falls back to the figures of the whole
 * quote, and rideTimes finds neither cars nor a wait.
 */
const service = {category: 'standard'};
// Each row changes one part of a good quote and names only the fields it cares about. A missing
// fare still allows an order by the meter, while an unreadable currency or a promised fare without
// a price is refused. The blank notice of the short trip is trimmed to nothing and gives way to
// the built-in sentence. In the row in lev the doubled words are the message followed by the label
// of the retry button.
test.each<[string, Partial<Estimate>, Partial<ReturnType<typeof shown>>, boolean]>([
  ['without a road route', {approximate: true}, {price: 'По таксиметровия апарат', arrival: null}, true],
  ['without a promise of a fare', {fare_available: undefined}, {price: 'По таксиметровия апарат'}, true],
  ['with one price', {options: [], price_max: 3.4}, {price: '≈ 3,40 €', pickup: null, arrival: null}, true],
  [
    'with cars but no wait',
    {options: [{...service, cars_nearby: 2}]},
    {cars: 'Има свободна кола наблизо', pickup: null},
    true,
  ],
  ['without a car', {options: [{...service, cars_nearby: 0, pickup_eta_s: 60}]}, {cars: null, pickup: null}, true],
  [
    'for too short a way',
    {min_distance: {satisfied: false, notice: '  '}},
    {price: null, pickup: null, notice: 'Този маршрут е твърде кратък за поръчка през приложението.'},
    false,
  ],
  ['in lev', {currency: 'BGN'}, {price: null, notice: 'Прогнозата не е налична. Опитай отново.Опитай отново'}, false],
  ['with an option in lev', {options: [{...service, currency: 'BGN'}]}, {price: null}, false],
  ['with a fare but no price', {price: null}, {price: null}, false],
  ['with half an answer', {options: undefined}, {price: null}, false],
])('a quote %s', async (_, change, expected, canOrder) => {
  await quoted(change);
  expect(shown()).toMatchObject(expected);
  expect(orderable()).toBe(canOrder);
});

// The destination changes by its address alone, which is enough: only the pickup's address is left
// out of the key.
test.each([
  ['the destination', () => Object.assign(booking, {dropoff: {...MALL, address: 'Мол Пловдив, вход 2'}})],
  ['a stop', () => booking.stops.push({...MALL, lat: 42.15})],
  ['the pickup', () => Object.assign(booking, {pickup: {...PICKUP, lng: 24.7497}})],
  ['the time', () => Object.assign(booking, {scheduleEnabled: true})],
])('a quote for another trip is not shown: %s changed', async (_, change) => {
  const opened = await waiting();
  // The booking is changed without calling gotoOptions, so nothing ends the running request. What
  // holds the answer back is the comparison of keys once it has arrived.
  change();
  await opened.request(ESTIMATE, 'POST').answer(quoteOf());
  expect(shown()).toMatchObject({price: null, pickup: null, notice: ''});
  expect([orderable(), booking.estimate]).toEqual([false, null]);
});

// After leaving and reopening, the options are visible again, so visibility could not tell the old
// visit from the new one. The number of the visit does, as the boot number and the session do for
// the other rows.
test.each<[string, (opened: Opened) => unknown]>([
  ['the options were left', ({show}) => show('s-dest')],
  ['the options were left and opened again', ({show}) => ['s-dest', 's-options'].forEach(show)],
  ['the page started anew', () => shell.bootGeneration++],
  ...SESSION_CHANGES.map(([how, change]): [string, (opened: Opened) => unknown] => [
    how,
    ({session}) => change(session),
  ]),
])('neither a quote nor its failure shows after %s', async (_, change) => {
  // Both outcomes are tried because they take different ways: an answer is dropped after the
  // await, a failure in the catch branch.
  for (const outcome of ['answer', 'refuse'] as const) {
    const opened = await waiting();
    const request = opened.request(ESTIMATE, 'POST');
    change(opened);
    await (outcome === 'answer' ? request.answer(quoteOf()) : request.refuse());
    expect(shown()).toMatchObject({price: null, pickup: null, notice: ''});
    expect([orderable(), booking.estimate]).toEqual([false, null]);
    // A session change may leave this set, and gotoOptions would then return at once, so the
    // second round would find no request to answer.
    shell.sessionInvalidated = false;
  }
});

test('one estimate is in flight: the same one is not asked for twice, another one ends it', async () => {
  const opened = await waiting();
  void gotoOptions();
  // Same key and same visit, so the second call returns before it touches anything.
  expect(estimates(opened)).toHaveLength(1);
  booking.stops.push({...MALL, lat: 42.15});
  void gotoOptions();
  expect(estimates(opened).map(({signal}) => signal?.aborted)).toEqual([true, false]);
});

test('the route waits for the screen to stand still, and only the present one is drawn', async () => {
  const later: (() => void)[] = [];
  const land = () => {
    for (const work of later.splice(0)) work();
  };
  const opened = await waiting();
  // From here on map work is only collected, and runs when land is called.
  page.PassengerJourneyMotion = {afterHop: work => void later.push(work)};
  const setRoute = vi.mocked(shell.passengerMap?.setRoute ?? vi.fn());
  setRoute.mockClear();
  // gotoOptions clears the map with an empty route, so only calls with points count as a drawn
  // quote.
  const drawn = () => setRoute.mock.calls.filter(([route]) => route.length > 0).length;

  await opened.request(ESTIMATE, 'POST').answer(quoteOf());
  expect(drawn()).toBe(0);
  // The work of the first quote is still queued when the trip changes. It then finds that its
  // quote is no longer the one in the booking and draws nothing.
  booking.stops.push({...MALL, lat: 42.15});
  void gotoOptions();
  land();
  expect(drawn()).toBe(0);

  await opened.request(ESTIMATE, 'POST').answer(quoteOf());
  // Two quotes have left work in the queue by the time the screen lands, and only the one still
  // held by the booking is drawn.
  opened.show('s-dest');
  void gotoOptions();
  await opened.request(ESTIMATE, 'POST').answer(quoteOf());
  land();
  expect([drawn(), shown().price]).toEqual([1, '≈ 3,40–4,10 €']); // what leaving had emptied later

  void gotoOptions();
  await opened.request(ESTIMATE, 'POST').answer(quoteOf());
  const setTarget = vi.mocked(shell.passengerMap?.setTarget ?? vi.fn());
  setTarget.mockClear();
  // This time the screen is left before landing. The queued work is dropped as a whole, so the
  // target is not set either.
  opened.show('s-dest');
  land();
  expect([drawn(), setTarget.mock.calls]).toEqual([1, []]);
});

// Reduced motion keeps the cue off altogether. Otherwise it is set once and does not come back
// when the button is refreshed.
test.each([
  [true, false, null],
  [false, false, ''],
  [false, true, null],
])('a quote lights the order button once: reduced motion %s, seen before %s', async (matches, seen, cue) => {
  vi.stubGlobal('matchMedia', () => ({matches}));
  const opened = await waiting();
  const button = document.getElementById('btn-order');
  await opened.request(ESTIMATE, 'POST').answer(quoteOf());
  if (seen) {
    // Stands for the end of the animation, when bindQuoteCues takes the attribute away.
    button?.removeAttribute('data-ready-cue');
    refreshPassengerOrderButton();
  }
  expect(button?.getAttribute('data-ready-cue')).toBe(cue);
  vi.unstubAllGlobals();
});

test('nothing is ordered before the start has ruled out a ride under way', async () => {
  await quoted();
  shell.passengerBootReady = false;
  refreshPassengerOrderButton();
  expect(orderable()).toBe(false);
});

test('a better name for the pickup leaves the price, any other change takes the order button away', async () => {
  await quoted();
  if (booking.pickup) booking.pickup.address = 'Близо до ул. „Железарска“';
  refreshPassengerOrderButton();
  expect(orderable()).toBe(true);
  // The address is not part of the key but the coordinates are, so even a shift of 0.0001 degrees
  // makes the quote one for another trip.
  if (booking.pickup) booking.pickup.lat += 0.0001;
  refreshPassengerOrderButton();
  expect(orderable()).toBe(false);
});

test('only a price that takes longer than a moment leaves a still block in its place', async () => {
  const loading = () => document.getElementById('quote-price')?.hasAttribute('data-loading');
  const opened = await waiting();
  // One millisecond on either side of the 300 ms delay shows the exact border.
  vi.advanceTimersByTime(299);
  expect(loading()).toBe(false);
  vi.advanceTimersByTime(1);
  expect(loading()).toBe(true);
  await opened.request(ESTIMATE, 'POST').answer(quoteOf());
  expect(loading()).toBe(false);

  // Here the answer comes before the delay is over and must cancel the timer, or the block would
  // appear beside a finished price.
  const quick = await waiting();
  await quick.request(ESTIMATE, 'POST').answer(quoteOf());
  vi.advanceTimersByTime(1000);
  expect(loading()).toBe(false);
});

test('a failed quote says why and is asked for again', async () => {
  const opened = await waiting();
  await opened.request(ESTIMATE, 'POST').refuse(new Error('Извън работно време.'));
  expect(document.getElementById('opt-meta')?.role).toBe('alert');
  expect(shown().notice).toContain('Извън работно време.');
  // The first retry goes through the button. The second comes from the restored connection, which
  // presses the same button.
  await press('passenger-estimate-retry');
  await opened.request(ESTIMATE, 'POST').refuse();
  window.dispatchEvent(new Event('ostrel-connection-restored'));
  await opened.request(ESTIMATE, 'POST').answer(quoteOf());
  expect(shown()).toMatchObject({price: '≈ 3,40–4,10 €', notice: ''});
});

// An unfit message is replaced by the general sentence and so no longer equals what was put in.
// The last row has 221 characters, one more than allowed.
test.each([
  ['Няма кола.', true],
  ['No car.', false],
  ['Грешка 502', false],
  ['Няма <b>кола</b>.', false],
  ['Няма\nкола.', false],
  ['я'.repeat(221), false],
])('of a failure, %j is fit to be read: %s', (message, readable) => {
  expect(passengerEstimateError(new Error(message)) === message).toBe(readable);
});

test('a planned ride has an exact pickup time and a price for that hour', async () => {
  const opened = openBooking();
  Object.assign(booking, {scheduleEnabled: true});
  const when = document.getElementById('inp-when') as HTMLInputElement;
  void gotoOptions();
  await opened.request('/api/rides/pickup-access/preview', 'POST').answer(ON_ROAD);
  // With the stopping place known, only the empty time field still keeps the estimate from being
  // asked for.
  expect(text('opt-meta')).toBe('Избери валиден час на вземане.');

  when.value = '2026-12-26T07:30';
  void gotoOptions();
  // The field holds local time: 07:30 is sent as 05:30 UTC.
  expect(opened.request(ESTIMATE, 'POST').body).toMatchObject({scheduled_for: '2026-12-26T05:30:00.000Z'});
  await opened.request(ESTIMATE, 'POST').answer(quoteOf({traffic_pricing: {included: true, forecast_available: true}}));
  // The planned pickup is exact and has no ≈, while the arrival about nine minutes later remains
  // an estimate.
  expect(shown()).toMatchObject({pickup: '07:30', arrival: '≈ 07:39', notice: 'С обичайния трафик за часа'});
  expect([text('quote-schedule-label'), buttonLabel('btn-order')]).toEqual(['26 дек., 07:30', 'Планирай пътуването']);
});

test('a note is kept as written, marked on its button, and is no markup', async () => {
  const opened = await quoted();
  const write = async (note: string) => {
    await press('btn-quote-note');
    const field = document.getElementById('driver-note-text') as HTMLTextAreaElement;
    // What the field holds on opening is the note kept so far, so each call returns what the one
    // before it saved.
    const before = field.value;
    field.value = note;
    document.querySelector('#driver-note-form')?.dispatchEvent(new Event('submit', {cancelable: true}));
    return before;
  };
  // Put in as markup, this text would close the field and leave an image in the dialog. It has to
  // come back as plain text, without the blanks at its ends.
  await write('  </textarea><img src=x onerror=alert(1)> ');
  expect(document.getElementById('btn-quote-note')?.dataset['hasNote']).toBe('true');
  expect(await write('')).toBe('</textarea><img src=x onerror=alert(1)>');
  expect(document.querySelector('#modal-holder img')).toBeNull();
  expect(document.getElementById('btn-quote-note')?.dataset['hasNote']).toBe('false');
  // A note has no part in the price, so it asks for no new estimate.
  expect(estimates(opened)).toHaveLength(1);
});

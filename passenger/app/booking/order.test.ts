// @vitest-environment happy-dom

import {expect, test, vi} from 'vitest';
import type {OrderRequest} from '../../../shared/records.ts';
import {currentRide, scheduledRides} from '../ride/known-rides.ts';
import {ride, tellRides, visible} from '../ride/ride.fixture.ts';
import {renderRide} from '../ride/ride-status.ts';
import {SESSION_CHANGES, text} from '../shell.fixture.ts';
import {booking, shell} from '../state.ts';
import {MALL, ON_ROAD, openBooking, press, quoteOf} from './booking.fixture.ts';
import {refreshPassengerOrderButton} from './order-button.ts';
import {gotoOptions} from './quote.ts';
import {openPassengerSchedule} from './schedule.ts';
import {openStopAddress} from './stops.ts';

const RIDE = ride({dropoff: MALL, version: 1});
/**
 * 04:30 UTC is 07:30 on a local clock three hours ahead, the time that plan() types into the form.
 */
const PLANNED = {...RIDE, scheduled_for: '2099-06-01T04:30:00.000Z', scheduled_pending: true};
type Opened = ReturnType<typeof openBooking>;

/**
 * Leaves the options screen with a current quote and an enabled button. gotoOptions is not
 * awaited, because it waits for the two answers given here; the estimate is answered after the
 * preview of the pick-up.
 */
async function ready() {
  const opened = openBooking();
  void gotoOptions();
  await opened.request('/api/rides/pickup-access/preview', 'POST').answer(ON_ROAD);
  await opened.request('/api/rides/estimate', 'POST').answer(quoteOf());
  return opened;
}
/**
 * Collects the bodies of the orders that were sent, oldest first, including those that were
 * refused or never answered.
 */
const orders = ({requests}: Opened) =>
  requests.filter(({path, method}) => path === '/api/rides' && method === 'POST').map(({body}) => body as OrderRequest);
const order = () => press('btn-order');

test('two presses order one taxi, and the passenger sees it being looked for', async () => {
  const opened = await ready();
  await order();
  // The first order has no answer yet, so passengerOrderPending keeps the button disabled and this
  // press sends nothing. The list below, with exactly one body, proves it.
  await order();
  expect(orders(opened)).toEqual([
    {
      pickup: booking.pickup,
      dropoff: booking.dropoff,
      stops: [],
      category: 'standard',
      scheduled_for: null,
      note: '',
      payment_method: 'cash',
      card_id: null,
      pin_required: false,
      rider_name: null,
      rider_phone: null,
      client_request_id: expect.stringMatching(/^[0-9a-f-]{36}$/),
    },
  ]);
  await opened.request('/api/rides', 'POST').answer(RIDE);
  expect(shell.ws?.subscribeRide).toHaveBeenCalledExactlyOnceWith('r1');
  expect([visible(), currentRide]).toEqual(['s-searching', RIDE]);
});

test('a lost answer can be asked for again under the same id; another order has its own', async () => {
  const opened = await ready();
  // Three rounds: the first order, the same one again, and one with a changed note. Each is
  // refused without a plain answer, so the order stays pending until the list of rides arrives;
  // the empty list means that no ride came of it, and only then does the toast appear.
  for (const change of [
    () => {},
    () => {},
    () => Object.assign(document.getElementById('inp-note') ?? {}, {value: 'вход Б'}),
  ]) {
    change();
    await order();
    await opened.request('/api/rides', 'POST').refuse();
    expect(document.getElementById('btn-order')?.ariaBusy).toBe('true'); // until it is known that there is no ride
    await tellRides(opened, []);
  }
  expect(opened.toasts).toEqual(['Няма връзка.', 'Няма връзка.', 'Няма връзка.']);
  const [first, second, noted] = orders(opened).map(({client_request_id}) => client_request_id);
  // The id belongs to the JSON of the body. Rounds one and two have equal bodies and share an id;
  // the note in round three changes the body and so the id.
  expect([second === first, noted === first]).toEqual([true, false]);

  booking.passengerBookingRequest = null; // as after a finished ride
  await order();
  // The body is the same as in round three, so only the cleared passengerBookingRequest can bring
  // a new id.
  expect(orders(opened).at(-1)?.client_request_id).not.toBe(noted);
});

test('the employer’s voucher and department go along, and the voucher pays once', async () => {
  const opened = await ready();
  const center = {id: 'c1', version: 3};
  booking.pay = {method: 'corporate', card_id: null, voucher: {code: 'TQ-1', suffix: 'Q-1'}, center};
  await order();
  expect(orders(opened)[0]).toMatchObject({
    payment_method: 'corporate',
    corporate_voucher_code: 'TQ-1',
    corporate_cost_center: center,
  });
  await opened.request('/api/rides', 'POST').answer(RIDE);
  // The voucher is deleted once the ride is accepted, while the method and the department stay for
  // the next order.
  expect(booking.pay).toEqual({method: 'corporate', card_id: null, center});
});

test('an employer’s order without a fare says why it cannot be sent, until cash is chosen', async () => {
  const opened = openBooking();
  booking.pay = {method: 'corporate', card_id: null};
  void gotoOptions();
  await opened.request('/api/rides/pickup-access/preview', 'POST').answer(ON_ROAD);
  await opened.request('/api/rides/estimate', 'POST').answer(quoteOf({fare_available: false}));
  const button = document.getElementById('btn-order') as HTMLButtonElement;
  expect([text('opt-meta'), button.disabled]).toEqual(['За служебно плащане е нужна прогнозна цена.', true]);
  booking.pay = {method: 'cash', card_id: null};
  // booking.pay is plain state that nobody watches, so the change shows only after this call.
  refreshPassengerOrderButton();
  expect([document.getElementById('opt-meta')?.textContent, button.disabled]).toEqual(['', false]);
});

/**
 * Turns a booking that is already on the options screen into a planned one and sends it. The
 * options are opened again because the time belongs to what is quoted, and the old quote would no
 * longer match.
 */
async function plan(opened: Opened) {
  booking.scheduleEnabled = true;
  (document.getElementById('inp-when') as HTMLInputElement).value = '2099-06-01T07:30';
  void gotoOptions();
  await opened.request('/api/rides/estimate', 'POST').answer(quoteOf());
  await order();
}

test('a planned ride waits on home, and the booking starts anew', async () => {
  const opened = await ready();
  await plan(opened);
  expect(orders(opened)[0]?.scheduled_for).toBe(PLANNED.scheduled_for);
  await opened.request('/api/rides', 'POST').answer(PLANNED);
  // A planned ride never becomes currentRide here: it is kept among the scheduled ones and shown
  // as a banner, and the emptied destination shows that the booking began anew.
  expect([visible(), currentRide, booking.dropoff]).toEqual(['s-home', null, null]);
  expect(text('sched-banner-holder')).toContain('Мол Пловдив');
});

test('a live event that overtakes the answer keeps its newer record', async () => {
  const opened = await ready();
  await order();
  // The event brings version 2 before the order's own answer brings version 1. ordered() then
  // finds the id already known and does not show its older record, which would lead back from
  // s-active to s-searching.
  renderRide({...RIDE, status: 'assigned', version: 2});
  await opened.request('/api/rides', 'POST').answer(RIDE);
  expect([visible(), currentRide?.status]).toEqual(['s-active', 'assigned']);
});

// In all three cases the answer does not settle whether a ride exists. Even the 409 may speak of
// the very ride that this order made, so the rides are read before anything is called a failure.
test.each<[string, (opened: Opened) => unknown]>([
  ['was lost', opened => opened.request('/api/rides', 'POST').refuse()],
  ['is garbled', opened => opened.request('/api/rides', 'POST').answer(null)],
  [
    'says that there is one already',
    opened =>
      opened.request('/api/rides', 'POST').refuse(Object.assign(new Error('Вече имаш поръчка.'), {status: 409})),
  ],
])(
  'when the answer to an order %s, the ride that the server has is shown and nothing is called a failure',
  async (_, trouble) => {
    const opened = await ready();
    await order();
    await trouble(opened);
    // RIDE is live, unplanned and ends at the same destination, within the 50 m that answersOrder
    // allows, so it is taken for the lost order.
    await tellRides(opened, [RIDE]);
    expect([visible(), currentRide, opened.toasts]).toEqual(['s-searching', RIDE, []]);

    const later = await ready();
    await plan(later);
    await later.request('/api/rides', 'POST').refuse();
    // answersOrder is false for any planned order, so findOrder can recognise this one only by
    // booking.lostOrder having changed when the list was read.
    await tellRides(later, [PLANNED]);
    expect([visible(), booking.dropoff, later.toasts]).toEqual(['s-home', null, []]);
    expect([...scheduledRides.keys()]).toEqual(['r1']);
  },
);

test('an order that nobody answers ends, says so and can be sent again as the same one', async () => {
  const opened = await ready();
  // Installed only after ready(), so that the quote arrives in real time and just the order's own
  // limits are run through.
  vi.useFakeTimers();
  try {
    await order();
    // The press is refused by the edit lock: the screen stays and the toast gives the reason.
    await press('btn-quote-dropoff');
    expect([visible(), opened.toasts]).toEqual(['s-options', ['Поръчката се изпраща. Изчакай момент.']]);
    await vi.advanceTimersByTimeAsync(20_000); // the order
    await vi.advanceTimersByTimeAsync(8000); // the look for what became of it
    await vi.waitFor(() => expect(opened.toasts.at(-1)).toBe('Връзката е прекъсната. Опитайте отново.'));
    await order();
    const [first, second] = orders(opened);
    // Nothing in the body changed and the stored request was kept, so the server can tell the
    // second order from a new one.
    expect(second?.client_request_id).toBe(first?.client_request_id);
  } finally {
    // Has to happen after a failed expectation too, or the following tests would run on a stopped
    // clock.
    vi.useRealTimers();
  }
});

// On success placeOrder asks only whether the session is the same, not whether the options are
// still on screen; the visit is compared for failures alone.
test.each<[string, (opened: Opened) => unknown]>([
  ['went back', ({show}) => show('s-dest')],
  ['looks at the account', ({show}) => show('s-profile')],
  ['has started the page anew', () => shell.bootGeneration++],
])('a passenger who %s sees the ride that was ordered', async (_, leave) => {
  const opened = await ready();
  await order();
  leave(opened);
  await opened.request('/api/rides', 'POST').answer(RIDE);
  expect(visible()).toBe('s-searching');
});

test.each(SESSION_CHANGES)('neither an answer nor a failure shows after %s', async (_, change) => {
  for (const outcome of ['answer', 'refuse'] as const) {
    const opened = await ready();
    await order();
    const request = opened.request('/api/rides', 'POST');
    change(opened.session);
    await (outcome === 'answer' ? request.answer(RIDE) : request.refuse());
    expect([visible(), currentRide, opened.toasts]).toEqual(['s-options', null, []]);
    // The pending mark is cleared in `finally` whatever became of the session; otherwise the
    // booking would stay locked.
    expect(booking.passengerOrderPending).toBe(false);
    // Reset inside the loop as well, so that the second outcome starts with a valid session.
    shell.sessionInvalidated = false;
  }
});

test('a trip that the server finds too short is not ordered twice', async () => {
  const opened = await ready();
  await order();
  const short = Object.assign(new Error('Под 350 м не приемаме поръчки.'), {status: 422, code: 'RIDE_TOO_SHORT'});
  await opened.request('/api/rides', 'POST').refuse(short);
  // The refusal is written into the estimate as an unsatisfied min_distance. From there it becomes
  // an order limit with the server's words, which disables the button, so the next press sends
  // nothing and no toast is needed.
  expect([text('opt-meta'), text('quote-price'), text('pay-list')]).toEqual([short.message, null, null]);
  await order();
  expect(orders(opened)).toHaveLength(1);
  expect(opened.toasts).toEqual([]);
});

test('while an order is on its way nothing of the booking can be edited, but Back works', async () => {
  const opened = await ready();
  await order();
  // Counted after the order was sent, so any request from the presses and calls below would show.
  const before = opened.requests.length;
  for (const id of ['btn-quote-pickup', 'btn-quote-dropoff', 'btn-quote-note', 'btn-toggle-sched', 'btn-add-stop']) {
    await press(id);
  }
  // Called directly as well, because the lock has to hold inside the functions and not merely at
  // their buttons.
  openPassengerSchedule();
  openStopAddress();
  void gotoOptions();
  expect(document.querySelector('#modal-holder dialog')).toBeNull();
  expect(document.querySelector('.screen.visible')?.id).toBe('s-options');
  expect(opened.requests).toHaveLength(before);
  // The refused gotoOptions must not have thrown away the quote that the order was made from.
  expect(booking.estimate).not.toBeNull();

  await press('btn-opt-back');
  expect(document.querySelector('.screen.visible')?.id).toBe('s-dest');
});

test('a planned ride that begins during the order is shown, and the refusal is told', async () => {
  const opened = await ready();
  openPassengerSchedule();
  await order();
  const refusal = Object.assign(new Error('Вече имаш поръчка.'), {status: 409});
  await opened.request('/api/rides', 'POST').refuse(refusal);
  // The ride is live, but it carries a scheduled_for and the order had none. It is therefore not
  // taken for the order's result, and the refusal is told although a ride appears.
  await tellRides(opened, [{...PLANNED, scheduled_pending: false}]);
  expect([visible(), opened.toasts]).toEqual(['s-searching', [refusal.message]]);
  expect(document.querySelector('#modal-holder dialog')).toBeNull();
  // With a live ride, opening the options leads nowhere: the ride stays on screen.
  void gotoOptions();
  expect(visible()).toBe('s-searching');
});

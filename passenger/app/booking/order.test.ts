// @vitest-environment happy-dom
import {beforeEach, expect, test, vi} from 'vitest';
import type {OrderRequest, RideRecord} from '../../../shared/records.ts';
import {goHome} from '../home/home.ts';
import {renderRide, resetOrderState} from '../ride/ride-status.ts';
import {SESSION_CHANGES, text} from '../shell.fixture.ts';
import {booking, shell} from '../state.ts';
import {MALL, ON_ROAD, openBooking, press, quoteOf} from './booking.fixture.ts';
import {gotoOptions} from './quote.ts';
import {openPassengerSchedule} from './schedule.ts';
import {openStopAddress} from './stops.ts';

vi.mock('../ride/ride-status.ts');
vi.mock('../home/home.ts', {spy: true});

const RIDE = {id: 'r1', status: 'searching', dropoff: MALL} as RideRecord;
type Opened = ReturnType<typeof openBooking>;

beforeEach(() => {
  vi.clearAllMocks();
  vi.mocked(goHome).mockResolvedValue();
});

async function ready() {
  const opened = openBooking();
  void gotoOptions();
  await opened.request('/api/rides/pickup-access/preview', 'POST').answer(ON_ROAD);
  await opened.request('/api/rides/estimate', 'POST').answer(quoteOf());
  return opened;
}
const orders = ({requests}: Opened) =>
  requests.filter(({path, method}) => path === '/api/rides' && method === 'POST').map(({body}) => body as OrderRequest);
const order = () => press('btn-order');

test('two presses order one taxi, and the passenger sees it being looked for', async () => {
  const opened = await ready();
  await order();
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
  expect(shell.ws?.subscribeRide).toHaveBeenCalledWith('r1');
  expect(renderRide).toHaveBeenCalledExactlyOnceWith(RIDE);
});

test('a lost answer can be asked for again under the same id; another order has its own', async () => {
  const opened = await ready();
  for (const change of [
    () => {},
    () => {},
    () => Object.assign(document.getElementById('inp-note') ?? {}, {value: 'вход Б'}),
  ]) {
    change();
    await order();
    await opened.request('/api/rides', 'POST').refuse();
  }
  expect(opened.toasts).toEqual(['Няма връзка.', 'Няма връзка.', 'Няма връзка.']);
  const [first, second, noted] = orders(opened).map(({client_request_id}) => client_request_id);
  expect([second === first, noted === first]).toEqual([true, false]);

  booking.passengerBookingRequest = null; // as after a finished ride
  await order();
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
  expect(booking.pay).toEqual({method: 'corporate', card_id: null, center});
});

test('a planned ride waits on home, and the booking starts anew', async () => {
  const opened = await ready();
  let locked = true;
  vi.mocked(goHome).mockImplementation(async () => {
    locked = booking.passengerOrderPending;
  });
  booking.scheduleEnabled = true;
  (document.getElementById('inp-when') as HTMLInputElement).value = '2099-06-01T07:30';
  void gotoOptions();
  await opened.request('/api/rides/estimate', 'POST').answer(quoteOf());
  await order();
  expect(orders(opened)[0]?.scheduled_for).toBe('2099-06-01T04:30:00.000Z');
  await opened.request('/api/rides', 'POST').answer(RIDE);
  expect(shell.scheduledRides.get('r1')).toBe(RIDE);
  expect(resetOrderState).toHaveBeenCalledExactlyOnceWith(false);
  expect(goHome).toHaveBeenCalledOnce();
  expect(locked).toBe(false); // home looks for the next pickup
  expect(renderRide).not.toHaveBeenCalled();
});

test('a live event that overtakes the answer keeps its newer record; the ride is followed all the same', async () => {
  const opened = await ready();
  await order();
  const assigned = {...RIDE, status: 'assigned'} as RideRecord;
  Object.assign(shell, {currentRide: assigned});
  opened.show('s-active');
  await opened.request('/api/rides', 'POST').answer(RIDE);
  expect(shell.ws?.subscribeRide).toHaveBeenCalledWith('r1');
  expect(renderRide).not.toHaveBeenCalled();
  expect(shell.currentRide).toBe(assigned);
});

test('a planned ride whose event came first leaves no draft behind', async () => {
  const opened = await ready();
  await order();
  booking.scheduleEnabled = true;
  const announced = {...RIDE, scheduled_pending: true} as RideRecord;
  shell.scheduledRides.set('r1', announced);
  opened.show('s-home');
  await opened.request('/api/rides', 'POST').answer(RIDE);
  expect(resetOrderState).toHaveBeenCalledExactlyOnceWith(false);
  expect(shell.scheduledRides.get('r1')).toBe(announced);
  expect(goHome).toHaveBeenCalledOnce();
});

test.each<[string, (opened: Opened) => unknown]>([
  ['the passenger went back', ({show}) => show('s-dest')],
  ['the page started anew', () => shell.bootGeneration++],
  ...SESSION_CHANGES.map(([how, change]): [string, (opened: Opened) => unknown] => [
    how,
    ({session}) => change(session),
  ]),
])('neither an answer nor a failure shows after %s', async (_, change) => {
  for (const outcome of ['answer', 'refuse'] as const) {
    const opened = await ready();
    await order();
    const request = opened.request('/api/rides', 'POST');
    change(opened);
    await (outcome === 'answer' ? request.answer(RIDE) : request.refuse());
    expect([renderRide, resetOrderState, goHome].map(done => vi.mocked(done).mock.calls.length)).toEqual([0, 0, 0]);
    expect(opened.toasts).toEqual([]);
    expect(booking.passengerOrderPending).toBe(false);
    shell.sessionInvalidated = false;
  }
});

test('a trip that the server finds too short is not ordered twice', async () => {
  const opened = await ready();
  await order();
  const short = Object.assign(new Error('Под 350 м не приемаме поръчки.'), {status: 422, code: 'RIDE_TOO_SHORT'});
  await opened.request('/api/rides', 'POST').refuse(short);
  expect([text('opt-meta'), text('quote-price'), text('pay-list')]).toEqual([short.message, null, null]);
  await order();
  expect(orders(opened)).toHaveLength(1);
  expect(opened.toasts).toEqual([]);
});

test('while an order is on its way nothing of the booking can be edited, but Back works', async () => {
  const opened = await ready();
  await order();
  const before = opened.requests.length;
  for (const id of ['btn-quote-pickup', 'btn-quote-dropoff', 'btn-quote-note', 'btn-toggle-sched', 'btn-add-stop']) {
    await press(id);
  }
  openPassengerSchedule();
  openStopAddress();
  void gotoOptions();
  expect(document.querySelector('#modal-holder dialog')).toBeNull();
  expect(document.querySelector('.screen.visible')?.id).toBe('s-options');
  expect(opened.requests).toHaveLength(before);
  expect(booking.estimate).not.toBeNull();

  await press('btn-opt-back');
  expect(document.querySelector('.screen.visible')?.id).toBe('s-dest');
});

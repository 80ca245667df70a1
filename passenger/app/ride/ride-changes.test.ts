// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {SESSION_CHANGES, settled} from '../shell.fixture.ts';
import {booking, shell, TRIP} from '../state.ts';
import {dialogTitle, openRide, ride, tellRides, visible} from './ride.fixture.ts';
import {
  cancelRide,
  confirmActiveCancel,
  confirmDestinationEdit,
  destinationChangeResult,
  openDestinationEdit,
  ownAddressChangeEcho,
  passengerEstimateRange,
} from './ride-changes.ts';
import {renderRide} from './ride-status.ts';

/**
 * Opened afresh by beforeEach for each test. It collects the requests, which a test answers or
 * refuses by hand, and the toasts in the order in which they appeared.
 */
let page: ReturnType<typeof openRide>;
beforeEach(() => {
  page = openRide();
});
// The tests with a fake clock do not put the real one back themselves. Done here, it also happens
// when an assertion fails halfway.
afterEach(() => vi.useRealTimers());

/**
 * A button that is missing is passed over in silence, so the assertion after a press has to show
 * that it had an effect.
 */
const press = (id: string) => {
  document.getElementById(id)?.click();
  return settled();
};
/**
 * Filtered anew at each call, in the order of sending: [0] stays the first cancellation after a
 * second has gone out.
 */
const cancels = () => page.requests.filter(({path}) => path.endsWith('/cancel'));
/**
 * `confirmDestinationEdit` chooses its words by `code`; this message is seen only where the code
 * has no words of its own.
 */
const refusal = (code: string, status = 409, message = 'Отказано.') =>
  Object.assign(new Error(message), {code, status});

test('a search is cancelled with one tap, however often it is given; a failure leaves it as it was', async () => {
  renderRide(ride());
  void cancelRide();
  // The second call finds `cancelling` set for the same ride and sends nothing. It is silent too,
  // because the reminder speaks only on s-active.
  void cancelRide();
  expect(cancels()).toHaveLength(1);
  await cancels()[0]?.refuse();
  // `cancelRide` looks at what became of the ride before it reports the failure, so the toast is
  // due only once the rides have been told.
  await tellRides(page, [ride()]);
  expect([page.toasts, visible()]).toEqual([['Няма връзка.'], 's-searching']);

  // The failure has cleared `cancelling`, so this tap sends a request again.
  void cancelRide();
  await cancels()[1]?.answer(ride({status: 'cancelled'}));
  expect([page.toasts.at(-1), visible()]).toEqual(['Поръчката е отменена.', 's-home']);
});

test('a cancellation whose answer was lost is no failure', async () => {
  renderRide(ride({version: 1}));
  void cancelRide();
  await cancels()[0]?.answer(null);
  // The ride is found cancelled and is no longer the current one, so `current()` is false and the
  // error toast is left out. The one toast is that of the ending.
  await tellRides(page, [ride({version: 2, status: 'cancelled'})]);
  expect([page.toasts, visible()]).toEqual([['Поръчката е отменена.'], 's-home']);
});

test('on the ride screen a slow cancellation is told of', async () => {
  vi.useFakeTimers();
  renderRide(ride({status: 'assigned'}));
  void cancelRide();
  // 800 ms is `UNNOTICED`, the delay after which the reminder is given.
  await vi.advanceTimersByTimeAsync(800);
  expect(page.toasts).toEqual(['Отменяме поръчката…']);
  // `cancelling` belongs to the module and outlives the test. Left set for r1, it would swallow
  // the first cancellation of the next test.
  await cancels()[0]?.answer(ride({status: 'cancelled'}));
});

test('a driver who accepts during a cancellation does not seem to have undone it', async () => {
  renderRide(ride());
  void cancelRide();
  // The reminder comes with the change of screen here, without waiting for the 800 ms.
  renderRide(ride({status: 'assigned'}));
  expect([visible(), page.toasts]).toEqual(['s-active', ['Отменяме поръчката…']]);
  await cancels()[0]?.answer(ride({status: 'cancelled'}));
});

test('a cancel that nobody answers can be tried again', async () => {
  vi.useFakeTimers();
  renderRide(ride());
  void cancelRide();
  // Long enough for the request to run into its time limit. The failure then frees `cancelling`,
  // without which the second tap would send nothing.
  await vi.advanceTimersByTimeAsync(20_000);
  await tellRides(page, [ride()]);
  expect(page.toasts).toEqual(['Връзката е прекъсната. Опитайте отново.']);
  void cancelRide();
  expect(cancels()).toHaveLength(2);
  await cancels()[1]?.refuse();
  await tellRides(page, [ride()]);
});

test.each(SESSION_CHANGES)('the answer of a cancel comes to nothing after %s', async (_, change) => {
  renderRide(ride());
  void cancelRide();
  // The ride is still the same, but `workOn` also asks for the session in which the tap was made.
  // The answer is therefore dropped without a toast or a change of screen.
  change(page.session);
  await cancels()[0]?.answer(ride({status: 'cancelled'}));
  expect([page.toasts, visible()]).toEqual([[], 's-searching']);
  // The flag lives on the shared shell, so it is put back before the next case.
  shell.sessionInvalidated = false;
});

test('a driver on the way is only sent home after a second thought, which follows the ride', async () => {
  renderRide(ride({status: 'assigned'}));
  confirmActiveCancel();
  expect(dialogTitle()).toBe('Шофьорът вече идва.');
  // The open question is kept and only its title changes.
  renderRide(ride({status: 'waiting'}));
  expect(dialogTitle()).toBe('Шофьорът те чака.');
  // Once the trip has begun there is nothing left to ask: the status is neither assigned nor
  // waiting, so the dialog closes and no cancellation is sent.
  renderRide(ride({status: 'in_progress'}));
  expect(dialogTitle()).toBeNull();
  expect(cancels()).toHaveLength(0);

  renderRide(ride({status: 'assigned'}));
  confirmActiveCancel();
  await press('active-cancel-yes');
  expect([dialogTitle(), cancels().length]).toEqual([null, 1]);
  await cancels()[0]?.refuse();
});

test('the destination is edited only while the route’s revision is known', () => {
  // Takes the revision out of the record altogether, rather than setting it to some value.
  const {address_version: _, ...unknown} = ride({status: 'assigned'});
  renderRide(unknown);
  openDestinationEdit();
  expect(page.toasts).toEqual(['Промяната на дестинацията не е достъпна за този курс.']);

  renderRide(ride({status: 'assigned'}));
  openDestinationEdit();
  const pickup = document.getElementById('inp-pickup') as HTMLInputElement;
  // Only the destination is in question, so the pickup is shown but locked.
  expect([visible(), pickup.disabled, pickup.value]).toEqual(['s-dest', true, 'ул. „Железарска“ 12']);
  // A step of the ride ends the search and gives the booking its ordinary purpose back.
  renderRide(ride({status: 'waiting'}));
  expect([visible(), booking.purpose]).toEqual(['s-active', TRIP]);
});

/**
 * The markup shows whether the address is escaped: unescaped, the text read back would lose its
 * tags and differ from this string.
 */
const STATION = {lat: 42.134, lng: 24.741, address: 'Гара <b>Пловдив</b>'};

/**
 * Leaves the confirmation dialog open. The edit has to be opened first, because
 * `confirmDestinationEdit` turns the point away unless the booking's purpose is this ride.
 */
function choose() {
  renderRide(ride({status: 'assigned'}));
  openDestinationEdit();
  confirmDestinationEdit(STATION);
}
const send = async () => {
  await press('address-change-confirm');
  return page.request('/api/rides/r1/address', 'POST');
};
/**
 * Undefined once the dialog is gone, so a matching text also proves that it is still open.
 */
const result = () => document.getElementById('address-change-result')?.textContent;

test('a change carries the revision that the passenger saw, and its echo is known', async () => {
  choose();
  expect(document.querySelector('#modal-holder b')?.textContent).toBe(STATION.address);
  // Revision 7 arrives while the dialog is open. The request still carries 4, the one the
  // passenger decided on, so that the service can notice the difference.
  renderRide(ride({status: 'assigned', address_version: 7}));
  const request = await send();
  expect(request.body).toEqual({expected_version: 4, dropoff: STATION, reason: 'Промяна от пътника'});

  // The expected echo is the sent revision plus one: 4 + 1 = 5.
  const echo = {ride_id: 'r1', address_version: 5};
  expect(ownAddressChangeEcho({...echo, actor_type: 'driver'})).toBe(false);
  expect(ownAddressChangeEcho({...echo, address_version: 6})).toBe(false);
  // The first match uses the echo up, so the same message counts as somebody else's the second
  // time. A missing `actor_type` is taken for the passenger.
  expect([ownAddressChangeEcho(echo), ownAddressChangeEcho(echo)]).toEqual([true, false]);

  await request.answer({new_estimate: {price_min: 4.2, price_max: 5, currency: 'EUR'}});
  expect(result()).toBe('Дестинацията е променена. Нова прогноза ≈ 4,20–5,00 €.');
  // After a success the same button closes the dialog instead of sending again.
  await press('address-change-confirm');
  expect(dialogTitle()).toBeNull();
});

// The first two codes have words of their own, which replace the service's message. The third has
// none, so the message itself is shown.
test.each([
  ['ADDRESS_VERSION_CHANGED', 409, 'Дестинацията беше променена междувременно. Провери и опитай пак.'],
  ['OUTSIDE_SERVICE_AREA', 422, 'Адресът е извън зоната на обслужване.'],
  ['SOMETHING_ELSE', 500, 'Отказано.'],
])('a change refused with %s is explained, and the ride is read again', async (code, status, words) => {
  choose();
  const request = await send();
  await request.refuse(refusal(code, status));
  // The ride still has the fixture's revision 4 and not 5, so the change is not taken to have
  // arrived.
  await tellRides(page, [ride({status: 'assigned'})]);
  expect([page.toasts, dialogTitle()]).toEqual([[words], null]);
  expect(page.requests.some(({path}) => path === '/api/rides/r1')).toBe(true);
});

test('a change whose answer was lost is found in the ride', async () => {
  choose();
  const request = await send();
  await request.refuse();
  // Revision 5 is what the change would have produced (4 + 1), so it counts as made. No estimate
  // came with it, hence the shorter sentence.
  await tellRides(page, [ride({status: 'assigned', address_version: 5})]);
  expect([result(), page.toasts]).toEqual(['Дестинацията е променена.', []]);
});

test('a trip that would be too short keeps the old destination and the way out', async () => {
  choose();
  const request = await send();
  // This code is written into the dialog, which stays open, instead of closing it with a toast.
  await request.refuse(refusal('RIDE_TOO_SHORT', 422, 'Твърде близо.'));
  expect(result()).toBe('Твърде близо. Дестинацията остава без промяна.');
  await press('address-change-cancel');
  expect(dialogTitle()).toBeNull();
});

test('a price is only promised when it is one', () => {
  const euro = {price: 4, currency: 'EUR'} as const;
  expect(passengerEstimateRange(euro)).toBe('4,00 €');
  // In turn: no estimate, no currency, a currency that gives no quote, and a price marked as
  // approximate.
  for (const unsure of [null, {price: 4}, {...euro, currency: 'BGN'} as const, {...euro, approximate: true}]) {
    expect(passengerEstimateRange(unsure)).toBeNull();
  }
  // The range ends with a full stop already, so no second one is added.
  expect(destinationChangeResult('8,00 лв.')).toBe('Дестинацията е променена. Нова прогноза ≈ 8,00 лв.');
});

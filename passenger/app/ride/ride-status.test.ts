// @vitest-environment happy-dom

import {beforeEach, expect, test, vi} from 'vitest';
import {page as scope} from '../../../shared/page-scope.ts';
import type {RideRecord} from '../../../shared/records.ts';
import {modal} from '../dialog.ts';
import {settled, text} from '../shell.fixture.ts';
import {booking, shell} from '../state.ts';
import {currentRide, leaveRide, scheduledRides} from './known-rides.ts';
import {dialogTitle, openRide, ride, visible} from './ride.fixture.ts';
import {finishActiveRide, onDriverPosition, renderRide, resetOrderState} from './ride-status.ts';
import {searchingText} from './searching.ts';

/**
 * Opened afresh by beforeEach, and again inside the tests that run through several rides.
 * `page.screen` holds mocks of what the ride screen's own script provides.
 */
let page: ReturnType<typeof openRide>;
beforeEach(() => {
  page = openRide();
});

/**
 * A fixed moment, handed to `searchingText` so that no test depends on the real clock. The texts
 * give local time, three hours ahead: 09:05Z reads 12:05.
 */
const NOW = Date.parse('2026-06-01T09:00:00Z');
/**
 * A car kept until so many minutes after `NOW`. Without an arrival the key is left out of the
 * record entirely.
 */
const reserved = (minutes: number, arrival?: string): Partial<RideRecord> => ({
  incoming_dispatch: {
    state: 'reserved',
    reservation_expires_at: new Date(NOW + minutes * 60_000).toISOString(),
    ...(arrival && {estimated_arrival_at: arrival}),
  },
});
const dispatch = (state: string, area?: string) => ({dispatch_search: {state, area}}) as Partial<RideRecord>;

// Each row gives the name of the case, what the record adds to a plain search, and the symbol and
// detail expected. The last row marks the boundary: a reservation that expires exactly at `NOW` no
// longer counts, and the text falls back to that of an ordinary search.
test.each<[string, Partial<RideRecord>, string, string]>([
  ['nothing is known', {}, 'search', 'Проверяваме за свободна кола за адреса ти.'],
  [
    'a near car was asked',
    dispatch('offering', 'pickup'),
    'send',
    'Предложихме курса на кола от твоя район. Очакваме отговор.',
  ],
  [
    'a far car was asked',
    dispatch('offering', 'other'),
    'send',
    'Предложихме курса на кола от друг обслужващ район. Очакваме отговор.',
  ],
  ['some car was asked', dispatch('offering'), 'send', 'Предложихме курса на шофьор. Очакваме отговор.'],
  [
    'no car is free',
    dispatch('waiting_for_driver', 'eligible_zones'),
    'clock',
    'В момента няма кола, която да поеме курса. Заявката ти остава активна.',
  ],
  ['drivers think it over', dispatch('waiting_for_driver', 'pickup'), 'clock', 'Очакваме шофьор да приеме.'],
  ['a person took over', dispatch('waiting_for_dispatcher'), 'headphones', 'Централата ще назначи автомобил.'],
  ['a car is kept', reserved(5), 'circle-check', 'Запазена до 12:05'],
  [
    'the kept car has a time',
    reserved(5, '2026-06-01T09:04:00Z'),
    'circle-check',
    'Пристигане около 12:04 · Запазена до 12:05',
  ],
  ['a car was kept until just now', reserved(0), 'search', 'Проверяваме за свободна кола за адреса ти.'],
])('the search says so when %s', (_, record, symbol, detail) => {
  // Only the symbol and the detail are compared; the title may be anything.
  expect(searchingText(ride(record), NOW)).toMatchObject({symbol, detail});
});

test('a search becomes the current ride, is followed, and stands still while its texts change', async () => {
  const shown = vi.fn();
  document.addEventListener('screenchange', shown);
  const map = shell.passengerMap;
  renderRide(ride());
  // Same ride and same status, only another dispatch state: the texts have to change, but neither
  // the screen nor the centre of the map.
  renderRide(ride(dispatch('waiting_for_dispatcher')));
  // Waited for before the listener goes, so that a late second screen change would still be
  // counted.
  await settled();
  document.removeEventListener('screenchange', shown);

  expect(shown).toHaveBeenCalledOnce();
  expect(map?.setCenter).toHaveBeenCalledExactlyOnceWith([42.1437, 24.7496], 16.8, expect.anything());
  expect(shell.ws?.subscribeRide).toHaveBeenCalledWith('r1');
  expect([text('searching-title'), text('searching-pickup'), text('searching-dropoff')]).toEqual([
    'Заявката е при диспечер',
    'ул. „Железарска“ 12',
    'Мол Пловдив',
  ]);
});

test('only a step of the ride takes the passenger out of an account page', () => {
  for (const [status, next] of [
    ['searching', 'assigned'],
    ['assigned', 'waiting'],
  ] as const) {
    // Each pair starts from a new shell, so that the ride of the first does not reach into the
    // second.
    page = openRide();
    renderRide(ride({status}));
    page.show('s-profile');
    // A record with the same status but another note. It must become the current ride without
    // taking the passenger away from the profile.
    const noted = ride({status, note: 'вход Б'});
    renderRide(noted);
    expect([visible(), currentRide]).toEqual(['s-profile', noted]);
    renderRide(ride({status: next}));
    expect(visible()).toBe('s-active');
  }
});

test('the search for a new destination goes on until somebody else changes the route', () => {
  const assigned = ride({status: 'assigned'});
  renderRide(assigned);
  page.show('s-dest');
  // Set by hand to what opening the destination search for this ride would leave in the booking.
  booking.purpose = {for: 'ride', ride: assigned};
  renderRide(ride({status: 'assigned', note: 'вход Б'}));
  expect([visible(), booking.purpose.for]).toEqual(['s-dest', 'ride']);
  // The fixture's ride has revision 4, so 5 means that the route was changed elsewhere. Unlike the
  // note before it, this ends the search and resets the purpose.
  renderRide(ride({status: 'assigned', address_version: 5}));
  expect([visible(), booking.purpose.for]).toEqual(['s-active', 'trip']);
});

test('an address with markup in it stays text', () => {
  const address = '<img src=x onerror=alert(1)>';
  const hostile = {lat: 42, lng: 24, address};
  renderRide(ride({pickup: hostile, dropoff: hostile}));
  expect(text('searching-pickup')).toBe(address);
  // The equal text alone does not show that no element was made, so the image is looked for as
  // well.
  expect(document.querySelector('#s-searching img')).toBeNull();
});

test.each<[RideRecord['status'], string]>([
  ['assigned', 's-active'],
  ['waiting', 's-active'],
  ['in_progress', 's-active'],
  ['completed', 's-rate'],
  ['cancelled', 's-home'],
  ['no_show', 's-home'],
])('a ride that is %s shows %s, with and without the ride screen’s own script', (status, screen) => {
  // The second round takes the script's functions off the page scope. The screen shown must be the
  // same, so the change of screen may not depend on them.
  for (const screenLoaded of [true, false]) {
    page = openRide();
    if (!screenLoaded) {
      for (const name of Object.keys(page.screen)) Reflect.deleteProperty(scope, name);
    }
    // The search comes first, so that each status arrives as a step of a ride already known here.
    renderRide(ride());
    renderRide(ride({status}));
    expect(visible()).toBe(screen);
  }
});

// A cancellation is worded by how far the ride had come: before a driver was assigned it is the
// order that is cancelled, afterwards the ride. A reason given with the record is told in its own
// words.
test.each<[string, Partial<RideRecord>]>([
  ['Поръчката е отменена.', {status: 'cancelled'}],
  ['Курсът е отменен.', {status: 'cancelled', times: {requested_at: '', assigned_at: '2026-06-01T09:01:00Z'}}],
  ['Курсът е отменен.', {status: 'no_show'}],
  ['Не намерихме кола.', {status: 'cancelled', cancel_reason: 'Не намерихме кола.'}],
])('an ending is told as: %s', (words, ending) => {
  renderRide(ride());
  renderRide(ride(ending));
  expect(page.toasts).toEqual([words]);
  expect(currentRide).toBeNull();
});

test('a ride that has ended here stays ended, whatever is still on its way', () => {
  for (const status of ['cancelled', 'completed'] as const) {
    page = openRide();
    renderRide(ride());
    renderRide(ride({status}));
    const screen = visible();
    // A late record from before the end. It may neither change the screen nor bring the ride back.
    renderRide(ride({status: 'in_progress'}));
    // A cancelled ride is dropped, so there is no status to read; a completed one stays the
    // current ride while it is being rated.
    expect([visible(), currentRide?.status]).toEqual([screen, status === 'completed' ? status : undefined]);
  }
});

test('a second record of the finished ride brings the sum and leaves the rating as it is', () => {
  renderRide(ride({status: 'in_progress'}));
  renderRide(ride({status: 'completed'}));
  expect(text('rate-total')).toBe('Очаква сума');
  const comment = document.getElementById('rate-comment') as HTMLTextAreaElement;
  // Typed between the two records: drawing the rating anew for the second one would wipe it out.
  comment.value = 'Благодаря!';
  shell.receiptRefresh = vi.fn();

  // The sum comes in hundredths: 1250 is shown as 12,50 €.
  renderRide(ride({status: 'completed', meter_control: {phase: 'completed', amount_due_minor: 1250}}));
  expect(text('rate-total')).toBe('12,50 €');
  expect(comment.value).toBe('Благодаря!');
  expect(shell.receiptRefresh).toHaveBeenCalledOnce();
});

test('a finished ride holds its screen as long as the motion asks, and is torn down once', () => {
  // By returning true the motion keeps the ride's map in place after s-rate has come up, until
  // `finishActiveRide` is called.
  const completion = vi.fn(() => true);
  renderRide(ride({status: 'in_progress'}));
  scope.PassengerJourneyMotion = {completion};
  renderRide(ride({status: 'completed'}));
  expect(visible()).toBe('s-rate');
  expect(page.screen.retireActiveRideMap).not.toHaveBeenCalled();
  // The first call does the work and returns true. The second finds nothing left to finish, so the
  // map is retired once.
  expect([finishActiveRide(), finishActiveRide()]).toEqual([true, false]);
  expect(page.screen.retireActiveRideMap).toHaveBeenCalledOnce();
});

test('a planned order goes to home’s tickets and disturbs neither a ride nor a booking', () => {
  const planned = ride({id: 'r2', scheduled_pending: true, scheduled_for: '2099-06-01T04:30:00Z'});
  renderRide(ride({status: 'in_progress'}));
  // Forgets the calls made for the running ride, so that the check below counts only what the
  // planned order causes.
  page.screen.suspendActiveRideView.mockClear();
  renderRide(planned);
  expect([visible(), currentRide?.id]).toEqual(['s-active', 'r1']);
  expect(page.screen.suspendActiveRideView).not.toHaveBeenCalled();
  expect(text('sched-banner-holder')).toContain('Мол Пловдив');

  // With no ride left, the planned order meets a passenger who is in the middle of a booking.
  leaveRide();
  page.show('s-options');
  // The same number afterwards means that the options were not entered anew, which looking at the
  // visible screen alone would not show.
  const visit = shell.optionsGeneration;
  renderRide({...planned, note: 'вход Б'});
  expect([visible(), shell.optionsGeneration]).toEqual(['s-options', visit]);

  // Once it is no longer pending, the same order turns into a search and leaves the scheduled
  // rides.
  renderRide({...planned, scheduled_pending: false});
  expect([visible(), scheduledRides.size]).toEqual(['s-searching', 0]);
});

test('only positions of the car that comes for this ride reach its map', () => {
  const at = (ride_id: string) => onDriverPosition({ride_id} as Parameters<typeof onDriverPosition>[0]);
  renderRide(ride());
  // The right ride, but still searching: no car is coming yet, so the position is ignored.
  at('r1');
  renderRide(ride({status: 'assigned'}));
  // A car is on its way now, but this position belongs to another ride.
  at('r7');
  expect(page.screen.activeRidePosition).not.toHaveBeenCalled();
  at('r1');
  expect(page.screen.activeRidePosition).toHaveBeenCalledOnce();
});

test('a reset forgets the booking and the ride, and keeps how the passenger pays', () => {
  renderRide(ride());
  // Fills the booking with values that differ from the expected ones, so that a field the reset
  // passes over shows up.
  Object.assign(booking, {
    pickup: ride().pickup,
    dropoff: ride().dropoff,
    stops: [ride().pickup],
    scheduleEnabled: true,
    pay: {method: 'corporate', card_id: null, voucher: {code: 'TQ-1', suffix: '1'}},
    passengerBookingRequest: {key: 'k'},
  });
  resetOrderState(false);
  // With false the reset leaves the screen alone, although the ride has been let go of.
  expect(visible()).toBe('s-searching');
  expect(shell.ws?.unsubscribeRide).toHaveBeenCalledWith('r1');
  expect(booking).toMatchObject({
    pickup: null,
    dropoff: null,
    stops: [],
    scheduleEnabled: false,
    pay: {method: 'corporate', card_id: null},
    passengerBookingRequest: null,
  });
  // Checked on its own, because `toMatchObject` would let a leftover voucher pass. The method of
  // payment stays, the voucher does not.
  expect(booking.pay.voucher).toBeUndefined();
});

test('a driver who gives the ride back takes the dialogs along', () => {
  renderRide(ride({status: 'assigned'}));
  modal('<h2>Чат с шофьора</h2>');
  // A repeated record without a step must leave the open dialog alone.
  renderRide(ride({status: 'assigned'}));
  expect(dialogTitle()).toBe('Чат с шофьора');
  // Back to searching: a chat with a driver who no longer has the ride would lead nowhere, so the
  // dialog goes with him.
  renderRide(ride());
  expect([dialogTitle(), visible()]).toEqual([null, 's-searching']);
});

test('a ride whose screen is slow to load is told of in words, and shown without what it can do without', async () => {
  vi.useFakeTimers();
  vi.spyOn(HTMLLinkElement.prototype, 'after').mockImplementation(() => {}); // nothing comes
  // Two scripts are marked as still to come: the ride screen's own, and the portrait, which the
  // ride can be shown without.
  document.head.innerHTML =
    '<link rel="soon-script" href="/active-ride.js"><link rel="soon-script" href="/driver-portrait.js">';
  renderRide(ride({status: 'assigned', driver: {id: 'd1', name: 'Георги', vehicle: {plate: 'РВ 0252 ТХ'}}}));
  // By now the wait has become noticeable, and the searching screen tells in words who is coming.
  await vi.advanceTimersByTimeAsync(1500);
  expect([visible(), text('searching-title'), text('searching-status')]).toEqual([
    's-searching',
    'Шофьорът идва',
    'Георги · РВ 0252 ТХ',
  ]);
  // A step during the wait changes the words at once, while the ride screen is still not drawn.
  renderRide(ride({status: 'waiting'}));
  await vi.advanceTimersByTimeAsync(0);
  expect(text('searching-title')).toBe('Колата е тук');
  expect(page.screen.renderActiveRideView).not.toHaveBeenCalled();

  // Only this link goes. The portrait's stays, so the screen that now appears shows that it does
  // not wait for the portrait.
  document.querySelector('[href="/active-ride.js"]')?.remove();
  await vi.advanceTimersByTimeAsync(1000);
  expect(visible()).toBe('s-active');
  expect(page.screen.renderActiveRideView).toHaveBeenCalledOnce();
  // The head, the mocks and the clock are shared with whatever runs after this test in the same
  // file.
  document.head.innerHTML = '';
  vi.restoreAllMocks();
  vi.useRealTimers();
});

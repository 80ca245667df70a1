// @vitest-environment happy-dom

import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import type {LiveEvent} from '../../shared/records.ts';
import {onWsMessage, presentPassengerNotification} from './events.ts';
import {currentRide, rateRide, rideRevision} from './ride/known-rides.ts';
import {openRide, ride, visible} from './ride/ride.fixture.ts';
import {renderRide} from './ride/ride-status.ts';
import {SESSION_CHANGES, text} from './shell.fixture.ts';
import {booking, shell, TRIP} from './state.ts';

let page: ReturnType<typeof openRide>;
beforeEach(() => {
  page = openRide();
  // The wait of 350 ms after a notification then passes only when a test advances the clock.
  vi.useFakeTimers();
});
afterEach(() => vi.useRealTimers());

/**
 * Sends the change through onWsMessage, so reading the record and choosing its branch are tested
 * along with the result.
 */
const update = (...change: Parameters<typeof ride>) => onWsMessage({type: 'ride_update', ride: ride(...change)});

test('a ride that nobody here knows is shown when it is live, and ignored when it is over or another one is', () => {
  // A completed ride is not live, so it does not count as unknown and nothing is drawn.
  update({status: 'completed'});
  expect([visible(), currentRide]).toEqual(['s-home', null]);
  update();
  // This one is live, but r1 already holds the screen: the handler asks the service about the
  // rides instead of drawing r2.
  update({id: 'r2', status: 'assigned'});
  expect([visible(), currentRide?.id]).toEqual(['s-searching', 'r1']);
});

test('what is being read of a ride is older than what was just pushed', () => {
  renderRide(ride());
  const revision = rideRevision;
  // One pushed record moves the revision by exactly one, which lets a reader that noted the old
  // number see that its answer is late.
  update({status: 'assigned'});
  expect(rideRevision).toBe(revision + 1);
});

test('a planned ride that the service cancels leaves home, without a word, and does not come back', () => {
  // The distant date keeps the ride in the future whenever the test runs.
  const planned = {id: 'r2', scheduled_pending: true, scheduled_for: '2099-06-01T04:30:00Z'};
  update(planned);
  expect(text('sched-banner-holder')).toContain('Планирана поръчка');
  update({...planned, status: 'cancelled'});
  // The late repeat looks live again; the empty banner below proves that an ended ride is not
  // taken for a new one.
  update(planned);
  expect([text('sched-banner-holder'), page.toasts, visible()]).toEqual(['', [], 's-home']);
  expect(shell.ws?.unsubscribeRide).toHaveBeenCalledWith('r2');
});

test('the final sum reaches the finish screen of a ride that is no longer current', () => {
  // Makes r1 the ride being rated while no ride is current, so the update below takes the branch
  // of repeatCompleted.
  rateRide(ride({status: 'completed'}));
  update({status: 'completed', price: {final: 7.4}});
  expect(text('rate-total')).toBe('7,40 €');
});

test('only the ride’s own navigation wakes its map', () => {
  const navigationChanged = vi.fn();
  vi.stubGlobal('activeScene', {navigationChanged});
  renderRide(ride({status: 'assigned'}));
  // The id differs from the current ride's, so the message falls through to the switch, which has
  // no case for it.
  onWsMessage({type: 'navigation_update', ride_id: 'r2'});
  expect(navigationChanged).not.toHaveBeenCalled();
  onWsMessage({type: 'navigation_update', ride_id: 'r1'});
  expect(navigationChanged).toHaveBeenCalledOnce();
  vi.unstubAllGlobals();
});

test('a route that somebody else changed is announced and read again, and ends an edit of it', () => {
  renderRide(ride({status: 'assigned'}));
  // Puts the page in the middle of a destination edit, which the handler must end by setting the
  // purpose back to TRIP.
  booking.purpose = {for: 'ride', ride: ride({status: 'assigned'})};
  page.show('s-dest');
  // A change to another ride stops at the id check, before any toast or edit is touched.
  onWsMessage({type: 'ride_address_changed', ride_id: 'r2', address_version: 5});
  expect(page.toasts).toEqual([]);
  onWsMessage({type: 'ride_address_changed', ride_id: 'r1', address_version: 5, actor_type: 'dispatcher'});
  expect([page.toasts, visible(), booking.purpose]).toEqual([['Маршрутът на курса е обновен.'], 's-active', TRIP]);
  expect(page.request('/api/rides/r1')).toBeDefined();
});

const arrived = {type: 'driver_arrived', title: 'Колата е тук', body: 'Такси 252', payload: {ride_id: 'r1'}};
const WORDS = 'Колата е тук — Такси 252';

// Each row does something between the notification and the end of its wait. With the event lost,
// the ride is still 'assigned', which does not account for an arrival, so the words appear. With
// 'waiting' on the ride's own screen they would only repeat it. A changed session or another
// current ride silences them too.
test.each<[string, () => unknown, string[]]>([
  ['the ride’s screen says it already', () => renderRide(ride({status: 'waiting'})), []],
  ['its event was lost', () => {}, [WORDS]],
  ['the passenger looks elsewhere', () => page.show('s-menu'), [WORDS]],
  ['another ride is current', () => renderRide(ride({id: 'r2', status: 'assigned'})), []],
  ...SESSION_CHANGES.map(([how, change]): [string, () => unknown, string[]] => [how, () => change(page.session), []]),
])('news of the arrival, when %s', (_, meanwhile, toasts) => {
  renderRide(ride({status: 'assigned'}));
  presentPassengerNotification(arrived);
  // The ride is current and the page is in sight, so the news is held back at first.
  expect(page.toasts).toEqual([]);
  meanwhile();
  // Exactly the length of SAME_NEWS, enough for the timer to run.
  vi.advanceTimersByTime(350);
  expect(page.toasts).toEqual(toasts);
});

const CANCELLED = 'Поръчката е отменена';
const WHY = 'Няма свободна кола.';

// The order of arrival changes the words. In the second row the notification has only a title:
// arriving first, it is read out and the record adds the reason; arriving second, it adds nothing,
// because the reason already told of the cancelling. In the last row the two reasons differ, so
// both are read in either order.
test.each<[string, string, string | undefined, string[], string[]]>([
  // title and body of the notification, the record's reason, what is read: with the notification first, with the record first
  [CANCELLED, WHY, WHY, [`${CANCELLED} — ${WHY}`], [WHY]],
  [CANCELLED, '', WHY, [CANCELLED, WHY], [WHY]],
  [CANCELLED, WHY, undefined, [`${CANCELLED} — ${WHY}`], [`${CANCELLED}.`, WHY]],
  [CANCELLED, '', undefined, [CANCELLED], [`${CANCELLED}.`]],
  [WHY, '', undefined, [WHY], [`${CANCELLED}.`, WHY]],
  [
    CANCELLED,
    'Шофьорът има повреда.',
    WHY,
    [`${CANCELLED} — Шофьорът има повреда.`, WHY],
    [WHY, 'Шофьорът има повреда.'],
  ],
])('a cancelled ride with “%s”, “%s” and “%s” is told of once, and nothing of it is lost', (...texts) => {
  const [title, body, cancel_reason, notificationFirst, recordFirst] = texts;
  // Without a reason the key is left out of the record altogether, not set to undefined.
  const record = {
    type: 'ride_update',
    ride: ride({status: 'cancelled', ...(cancel_reason && {cancel_reason})}),
  } as const;
  const notification = {type: 'ride_cancelled', title, body, payload: {ride_id: 'r1'}};
  const news: LiveEvent[] = [{type: 'notification', notification}, record];
  for (const [order, read] of [
    [news, notificationFirst],
    [news.toReversed(), recordFirst],
  ] as const) {
    // A new page for each order, so that toasts from the first order are not counted in the
    // second.
    page = openRide();
    renderRide(ride());
    // Both messages are sent twice, since a repeated delivery must not be told again.
    for (const event of [...order, ...order]) onWsMessage(event);
    expect(page.toasts).toEqual(read);
  }
});

test('why a planned ride was cancelled is told with its notification, whichever comes first', () => {
  const planned = ride({scheduled_pending: true, scheduled_for: '2099-06-01T04:30:00Z'});
  const notification = {type: 'ride_cancelled', title: CANCELLED, body: '', payload: {ride_id: 'r1'}};
  const news: LiveEvent[] = [
    {type: 'notification', notification},
    {type: 'ride_update', ride: {...planned, status: 'cancelled', cancel_reason: WHY}},
  ];
  // Unlike the current ride above, a planned one must give the title before the reason in both
  // orders.
  for (const order of [news, news.toReversed()]) {
    page = openRide();
    renderRide(planned);
    for (const event of order) onWsMessage(event);
    // Joined this way, one toast with both texts and two separate toasts read alike, while their
    // order still counts.
    expect(page.toasts.join(' — ')).toBe(`${CANCELLED} — ${WHY}`);
  }
});

test('a cancelling that comes while the page is out of sight is told when somebody looks', () => {
  renderRide(ride());
  // The property is a getter, so it is replaced as one; the toast must then wait although the
  // record has been handled.
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  update({status: 'cancelled', cancel_reason: WHY});
  expect(page.toasts).toEqual([]);
  hidden.mockRestore();
  // Restoring the getter fires nothing by itself, so the event that a browser would send is sent
  // by hand.
  document.dispatchEvent(new Event('visibilitychange'));
  expect(page.toasts).toEqual([WHY]);
});

test('other news comes at once, and a payment’s reloads the open receipt', () => {
  shell.receiptRefresh = vi.fn();
  // The type begins with 'payment_', which triggers the reload. The empty payload names no ride,
  // so no later check is scheduled, and the empty body leaves the title without a dash.
  const notification = {type: 'payment_captured', title: 'Платено', body: '', payload: {}};
  onWsMessage({type: 'notification', notification});
  expect(shell.receiptRefresh).toHaveBeenCalledOnce();
  expect(page.toasts).toEqual(['Платено']);
});

test('after another tab ended the session nothing is heard any more', () => {
  // The flag is tested at the top of onWsMessage, so neither a live ride nor a notification gets
  // as far as the switch.
  shell.sessionInvalidated = true;
  const messages: LiveEvent[] = [
    {type: 'ride_update', ride: ride()},
    {type: 'notification', notification: arrived},
  ];
  for (const message of messages) onWsMessage(message);
  expect([visible(), currentRide, page.toasts]).toEqual(['s-home', null, []]);
});

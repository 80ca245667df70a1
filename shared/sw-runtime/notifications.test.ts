/*
 * Sends pushes and taps to a worker on a simulated device, then looks at what is on its screen and
 * what its pages were told. A fresh device runs the passenger's worker before each test, and a
 * test about drivers runs the driver's instead.
 */
import {beforeEach, expect, test} from 'vitest';
import {createDevice} from './worker.fixture.ts';

let device: ReturnType<typeof createDevice>;
beforeEach(() => {
  device = createDevice();
  device.run();
});

/**
 * Strings go out as they stand and anything else as JSON, so a test can also send what is no
 * message.
 */
const push = (message: unknown) => {
  const text = typeof message === 'string' ? message : JSON.stringify(message);
  return device.send('push', {data: {text: () => text}});
};
/**
 * A negative number gives a moment to come, as an offer that still stands needs.
 */
const ago = (seconds: number) => new Date(Date.now() - seconds * 1000).toISOString();
const ride = (payload: object) => ({
  type: 'ride_phase',
  title: 'Твоето такси е тук',
  body: 'Такси 252',
  payload: {role: 'passenger', ride_id: 'r1', revision: 1, created_at: ago(1), phase: 'assigned', ...payload},
});
const shown = () => [...device.shown].map(([tag, {title, look}]) => ({tag, title, ...look}));

test('a ride has one notification, which only newer news replace, also when they come all at once', async () => {
  // All four are sent before any is done. Without the queue in `receive` each could find the
  // screen empty, and revision 3, sent last, could replace 5. In turn, 4 is shown, 5 replaces it,
  // and the second 5 and the 3 are dropped, since an equal revision is no news either.
  await Promise.all([4, 5, 5, 3].map(revision => push(ride({revision}))));
  expect(shown()).toMatchObject([{tag: 'ride-phase:passenger:r1', silent: true, data: {revision: 5}}]);
  expect(shown()[0]).not.toHaveProperty('vibrate'); // a browser refuses both together
  await push(ride({revision: 6, phase: 'waiting'}));
  expect(shown()).toMatchObject([{renotify: true, vibrate: [230, 170, 230], data: {revision: 6}}]);
  expect(shown()[0]).not.toHaveProperty('silent');
});

// Each row spoils one member of a good message. 'yesterday' parses to NaN, and no comparison with
// NaN holds, so the age check is written to refuse whatever isn't provably fresh. The revision '7'
// is refused for being a string.
test.each([
  ['for a driver', {role: 'driver'}],
  ['too old', {created_at: ago(121)}],
  ['without a time', {created_at: 'yesterday'}],
  ['without a revision', {revision: '7'}],
  ['without a ride', {ride_id: ''}],
])('news of a ride that are %s show nothing', async (_, payload) => {
  await push(ride(payload));
  expect(shown()).toEqual([]);
});

// Three of these are valid JSON, but a string, a list and null have no members to read, so they
// are treated like text that doesn't parse.
test.each(['plain words', '"words"', '[1]', 'null', ''])('a push of %j is shown as the text that it is', async text => {
  await push(text);
  expect(shown()).toMatchObject([{title: 'Острел такси', body: text, tag: 'ostrel', vibrate: [200, 100, 200]}]);
});

test('the passenger gets no offers of rides, and news of the service quietly', async () => {
  await push({type: 'driver_offer', payload: {offer_id: 'o', expires_at: ago(-60)}});
  await push({type: 'campaign', notification_id: 'n', title: 'Нови цени'});
  expect(shown()).toMatchObject([{tag: 'campaign', renotify: false, vibrate: [200, 100, 200], data: {}}]);
});

// The expired offer shows nothing. A dispatcher's message is tagged by its own id before the
// ride's, so two messages about one ride don't replace each other. `renotify` has to be false
// where there is no tag, because browsers refuse it without one.
test('a driver is called for offers that still stand and for what the dispatch says', async () => {
  device.run({app: 'driver', shell: '/driver/', required: ['/driver/']});
  await push({type: 'driver_offer', payload: {offer_id: 'late', expires_at: ago(1)}});
  await push({type: 'driver_offer', payload: {offer_id: 'o', expires_at: ago(-60)}});
  await push({type: 'campaign', notification_id: 'n'});
  await push({type: 'campaign'});
  await push({type: 'ride_cancelled', payload: {ride_id: 'r'}});
  await push({type: 'dispatcher_message', payload: {ride_id: 'r', dispatch_message_id: 'm'}});
  expect(shown().map(({tag, renotify}) => [tag, renotify])).toEqual([
    ['driver-offer:o', false],
    ['campaign:n', true],
    ['2', false], // has no tag, so it stands alone
    ['ride_cancelled:r', true],
    ['dispatcher_message:m', true],
  ]);
});

test('a tap brings the open app to the front and has it look after the ride', async () => {
  const tap = (notification_type: string) =>
    device.send('notificationclick', {notification: {close() {}, data: {notification_type}}});
  // A page of the same origin that isn't the app's start page is passed over, so the app is opened
  // in a new window.
  const elsewhere = device.open('/install/');
  await tap('ride_phase');
  expect([device.opened, elsewhere.log]).toEqual([['https://taxi.test/'], []]);

  // Only the path is compared, so the query doesn't hide the open app.
  const app = device.open('/passenger/?a=b');
  await tap('ride_phase');
  await tap('campaign');
  // The ride's tap sends the message before the focus; the campaign's tap only brings the page
  // forward.
  expect(app.log).toEqual([{type: 'OSTREL_PASSENGER_RECONCILE'}, 'focus', 'focus']);
});

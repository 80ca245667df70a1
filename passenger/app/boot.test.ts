// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page} from '../../shared/page-scope.ts';
import type {RideRecord} from '../../shared/records.ts';
import {boot, bootAfterReconnection} from './boot.ts';
import {loadRecents} from './home/home-places.ts';
import {requestInitialPickup} from './home/pickup.ts';
import {renderRide} from './ride/ride-status.ts';
import {bindPassengerSession, shell} from './state.ts';

vi.mock('./home/home.ts', {spy: true});
vi.mock('./home/home-places.ts', {spy: true});
vi.mock('./home/pickup.ts', {spy: true});
vi.mock('./ride/ride-status.ts', {spy: true});
vi.mock('./map-host.ts', {spy: true});
vi.mock('./booking/shown-quote.ts');
vi.mock('./booking/order-button.ts');

const ride = (change: Partial<RideRecord> = {}) =>
  ({id: '7', status: 'assigned', scheduled_pending: false, dropoff: {}, times: {}, ...change}) as RideRecord;

/** A server whose answer about the live ride comes when the test lets it. */
function heldServer() {
  const waiting: {answer(ride: RideRecord | null): void; refuse(failure: Error): void}[] = [];
  const session = {accessToken: 'a', refreshToken: 'r', sessionIdentity: 'one', user: {id: 'maria', role: 'passenger'}};
  const get = (path: string, {signal}: {signal?: AbortSignal} = {}) =>
    path === '/api/rides/active'
      ? new Promise((answer, refuse) => {
          waiting.push({answer, refuse});
          signal?.addEventListener('abort', () => refuse(signal.reason));
        })
      : Promise.resolve([]);
  shell.api = Object.assign(session, {get}) as unknown as typeof shell.api;
  bindPassengerSession();
  return {session, waiting};
}

const sockets: {close: () => void; subscribeRide: () => void}[] = [];
const booking = () => document.querySelector<HTMLButtonElement>('#btn-where')?.disabled === false;

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  document.body.innerHTML = `
    <section class="screen" id="s-login"></section>
    <section class="screen" id="s-home">
      <div id="sched-banner-holder"></div><p id="home-greeting"></p><button id="btn-where"></button>
    </section>`;
  Object.assign(page, {
    show(id: string) {
      for (const screen of document.querySelectorAll('.screen')) screen.classList.toggle('visible', screen.id === id);
    },
    createWs() {
      const socket = {connect: vi.fn(), close: vi.fn(), subscribeRide: vi.fn()};
      sockets.push(socket);
      return socket;
    },
  });
  vi.mocked(loadRecents).mockResolvedValue();
  vi.mocked(renderRide).mockImplementation(() => {});
  vi.mocked(requestInitialPickup).mockImplementation(() => {});
  Object.assign(shell, {currentRide: null, sessionInvalidated: false, ws: null, historyCache: []});
  shell.scheduledRides.clear();
  sockets.length = 0;
});

afterEach(() => vi.useRealTimers());

test('without a ride, booking opens and the pickup is looked for', async () => {
  const {waiting} = heldServer();
  const started = boot();
  expect(booking()).toBe(false);

  waiting[0]?.answer(null);
  await started;

  expect(booking()).toBe(true);
  expect(requestInitialPickup).toHaveBeenCalledOnce();
  expect(shell.passengerBootReady).toBe(true);
});

test('a live ride is followed and shown once', async () => {
  const {waiting} = heldServer();
  const started = boot();
  waiting[0]?.answer(ride());
  await started;

  expect(renderRide).toHaveBeenCalledExactlyOnceWith(ride());
  expect(sockets[0]?.subscribeRide).toHaveBeenCalledWith('7');
  expect(requestInitialPickup).not.toHaveBeenCalled();
});

type Session = ReturnType<typeof heldServer>['session'];

test.each<[string, (session: Session) => object]>([
  ['another passenger', session => Object.assign(session, {user: {id: 'kalin'}})],
  ['a new session of the same passenger', session => Object.assign(session, {sessionIdentity: 'two'})],
  ['a session that another tab ended', () => Object.assign(shell, {sessionInvalidated: true})],
])('an answer that comes back to %s shows nothing, whether it succeeded or failed', async (_, change) => {
  for (const outcome of ['answer', 'refuse'] as const) {
    const held = heldServer();
    shell.sessionInvalidated = false;
    const started = boot();
    change(held.session);
    if (outcome === 'answer') held.waiting[0]?.answer(ride());
    else held.waiting[0]?.refuse(new Error('Няма връзка.'));
    await started;

    expect(renderRide).not.toHaveBeenCalled();
    expect(document.querySelector('#boot-retry')).toBeNull();
    expect(shell.passengerBootReady).toBe(false);
  }
});

test('a second start overtakes the first, with its socket and its late answer', async () => {
  const {waiting} = heldServer();
  const first = boot();
  const second = boot();
  expect(sockets[0]?.close).toHaveBeenCalled();

  waiting[0]?.answer(ride({id: 'old'}));
  await first;
  expect(renderRide).not.toHaveBeenCalled();
  expect(document.querySelector('#boot-retry')).toBeNull();

  waiting[1]?.answer(ride({id: 'new'}));
  await second;
  expect(renderRide).toHaveBeenCalledExactlyOnceWith(ride({id: 'new'}));
});

test('a ride event that arrives during the check is newer than its answer', async () => {
  const {waiting} = heldServer();
  const started = boot();
  shell.rideRevision++;
  shell.currentRide = ride({status: 'waiting'});
  waiting[0]?.answer(ride({status: 'assigned'}));
  await started;

  expect(renderRide).not.toHaveBeenCalled();
  expect(shell.currentRide.status).toBe('waiting');
  expect(shell.passengerBootReady).toBe(true);
});

test('a check that fails after a ride event opens booking behind that ride, or else offers to check again', async () => {
  const {waiting} = heldServer();
  const withRide = boot();
  shell.rideRevision++;
  shell.currentRide = ride();
  waiting[0]?.refuse(new Error('Няма връзка.'));
  await withRide;
  expect([booking(), shell.passengerBootReady]).toEqual([true, true]);

  shell.currentRide = null;
  const withPlannedRide = boot();
  shell.rideRevision++;
  waiting[1]?.refuse(new Error('Няма връзка.'));
  await withPlannedRide;
  expect(document.querySelector('#boot-retry')).not.toBeNull();
});

test('a check that takes too long says so, and a restored connection tries again only from that notice', async () => {
  const {waiting} = heldServer();
  const started = boot();
  await vi.advanceTimersByTimeAsync(8000);
  await started;

  expect(document.querySelector('[role=alert]')?.textContent).toContain('Проверката на поръчката отнема повече време.');
  expect(booking()).toBe(false);

  page.show?.('s-login');
  bootAfterReconnection();
  expect(waiting).toHaveLength(1);
  page.show?.('s-home');
  bootAfterReconnection();
  expect(waiting).toHaveLength(2);
  expect(document.querySelector('#boot-retry')).toBeNull();
});

test('a ride history that never comes keeps nobody from ordering, and its planned rides still join', async () => {
  const planned = ride({id: 'tomorrow', status: 'searching', scheduled_pending: true});
  let loaded = () => {};
  vi.mocked(loadRecents).mockImplementation(
    () =>
      new Promise<void>(resolve => {
        loaded = () => {
          shell.historyCache = [planned];
          resolve();
        };
      }),
  );
  const {waiting} = heldServer();
  const started = boot();
  waiting[0]?.answer(null);
  await vi.advanceTimersByTimeAsync(7900);
  expect(shell.passengerBootReady).toBe(false);
  await vi.advanceTimersByTimeAsync(100);
  await started;
  expect(shell.passengerBootReady).toBe(true);

  loaded();
  await vi.advanceTimersByTimeAsync(0);
  expect([...shell.scheduledRides.keys()]).toEqual(['tomorrow']);
  expect(sockets[0]?.subscribeRide).toHaveBeenCalledWith('tomorrow');
});

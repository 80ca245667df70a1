/*
 * Drives the live socket client through losses, token refreshes, repeated events, session changes
 * and wake-ups without a network. connected() joins an API client on a fake device to a platform
 * that hands out FakeSockets; a test then acts on the newest socket and lets fake time pass. The
 * timers must be faked before connected() runs, because connecting starts the handshake timer at
 * once.
 */
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {createApi} from './api-client.ts';
import {createDevice, json, MARIA, PETAR} from './device.fixture.ts';
import {createWs, type SocketPlatform} from './live-socket.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Has just the parts of a WebSocket that the client touches, with the standard states 0 to 3.
 * CONNECTING and OPEN are instance fields because the client compares readyState with the socket's
 * own constants.
 */
class FakeSocket {
  readonly CONNECTING = 0;
  readonly OPEN = 1;
  readyState = 0;
  sent: unknown[] = [];
  onopen?: () => void;
  onmessage?: (event: {data: string}) => void;
  onclose?: (event: {code: number}) => void;
  onerror?: () => void;

  constructor(readonly token: string) {}

  open() {
    this.readyState = 1;
    this.onopen?.();
  }
  deliver(message: object | string) {
    this.onmessage?.({data: typeof message === 'string' ? message : JSON.stringify(message)});
  }
  /**
   * Browsers report 1006 for a connection that was lost without a closing handshake.
   */
  drop(code = 1006) {
    this.readyState = 3;
    this.onclose?.({code});
  }
  send(text: string) {
    this.sent.push(JSON.parse(text));
  }
  close() {
    // As with a real socket, the close event comes after close() has returned. By then the client
    // may have moved on to another generation and must ignore it.
    if (this.readyState < 3) queueMicrotask(() => this.drop(1000));
    this.readyState = 2;
  }
}

function connected({handler = vi.fn()} = {}) {
  const device = createDevice();
  const api = createApi('passenger', device.tab());
  api.saveSession({access_token: 'access-1', refresh_token: 'refresh-1', user: MARIA});
  api.onLogout = vi.fn();
  device.answer = () => json({access_token: 'access-2', refresh_token: 'refresh-2'});

  const sockets: FakeSocket[] = [];
  const network = {online: true};
  const surroundings = {window: new EventTarget(), document: Object.assign(new EventTarget(), {hidden: false})};
  const platform: SocketPlatform = {
    ...surroundings,
    open(token) {
      const socket = new FakeSocket(token);
      sockets.push(socket);
      return socket as unknown as WebSocket;
    },
    online: () => network.online,
  };
  const states: boolean[] = [];
  // Records each report in order, so tests can check repeated reports as well as the latest state.
  const live = createWs(api, handler, state => states.push(state), platform);
  live.connect();

  const newest = () => sockets.at(-1) ?? new FakeSocket('none');
  return {device, api, live, sockets, newest, states, handler, network, ...surroundings};
}

/** How long the client waits until it opens the next socket, in whole seconds. */
async function nextSocketAfter(sockets: unknown[], seconds = 40) {
  const before = sockets.length;
  // Looks before each step of one second, so a socket opened by a 2 s timer is found at 2. The
  // limit of 40 lies above the longest wait of 30 s; null therefore means that no attempt is
  // coming. The async advance also lets promises settle, such as a pending refresh.
  for (let second = 0; second <= seconds; second++) {
    if (sockets.length > before) return second;
    await vi.advanceTimersByTimeAsync(1000);
  }
  return null;
}

test('the waits grow to half a minute and start over after a connection', async () => {
  const {sockets, newest} = connected();
  const waits = [];
  for (let failure = 0; failure < 6; failure++) {
    newest().drop();
    waits.push(await nextSocketAfter(sockets));
  }
  // Failure n waits 2^n seconds: 2, 4, 8, 16, then 32 cut to 30.
  expect(waits).toEqual([2, 4, 8, 16, 30, 30]);

  newest().open();
  newest().drop();
  expect(await nextSocketAfter(sockets)).toBe(2);
});

test('a refused token is renewed before the next connection, otherwise every third failure renews it', async () => {
  const {device, sockets, newest} = connected();
  newest().drop(4001);
  await nextSocketAfter(sockets);
  expect([device.refreshes().length, newest().token]).toEqual([1, 'access-2']);

  // The refused token was failure 1, so these drops are 2 and 3. Only 3 divides by three, and it
  // renews although its close code says nothing about the token.
  newest().drop();
  await nextSocketAfter(sockets);
  expect(device.refreshes()).toHaveLength(1);
  newest().drop();
  await nextSocketAfter(sockets);
  expect(device.refreshes()).toHaveLength(2);
});

test('a handshake that hangs counts as a failure but renews nothing', async () => {
  const {device, sockets, newest, states} = connected();
  newest().drop();
  await nextSocketAfter(sockets);
  newest().drop();
  await nextSocketAfter(sockets);

  const hanging = newest();
  // The handshake is given up after 15 s as failure 3, which then waits 2^3 = 8 s. This path does
  // not go through the close handler, so the third failure asks for no refresh here.
  expect(await nextSocketAfter(sockets)).toBe(15 + 8);
  const reports = states.length;
  hanging.drop(4001); // whatever it still says is too late
  // Failure 4, hence 16 s. The late 4001 came from a replaced generation; had it counted, it would
  // have caused a refresh and a second state report.
  newest().drop();
  expect(await nextSocketAfter(sockets)).toBe(16);
  expect(device.refreshes()).toHaveLength(0);
  expect(states).toHaveLength(reports + 1);
});

test.each([
  {refresh: 'refused', status: 401, ended: true},
  {refresh: 'that fails', status: 503, ended: false},
])('a refresh $refresh after a refused token ends the session: $ended', async ({status, ended}) => {
  const {device, api, sockets, newest} = connected();
  device.answer = () => json({}, status);
  newest().drop(4001);
  // A 401 is a refusal: the session is cleared and nothing reconnects. A 503 proves nothing about
  // the token, so the client keeps access-1 and retries after the usual 2 s.
  expect(await nextSocketAfter(sockets)).toBe(ended ? null : 2);
  expect(api.accessToken).toBe(ended ? null : 'access-1');
  expect(api.onLogout).toHaveBeenCalledTimes(ended ? 1 : 0);
});

test('a token that another tab has renewed is taken over, not renewed again', async () => {
  const {device, sockets, newest} = connected();
  // The client compares the token its socket was opened with, access-1, to the current one. They
  // differ, so a refresh would be wasted.
  device.store('access', 'access-7');
  newest().drop(4001);
  await nextSocketAfter(sockets);
  expect([device.refreshes().length, newest().token]).toEqual([0, 'access-7']);
});

test('a line that the page closes during a refresh stays closed', async () => {
  const {device, live, sockets, newest} = connected();
  // Runs while the client awaits its refresh, so the line is closed between the request and its
  // result. The client must check again after the await, even though the refresh succeeds.
  device.answer = () => {
    live.close();
    return json({access_token: 'access-2', refresh_token: 'refresh-2'});
  };
  newest().drop(4001);
  expect(await nextSocketAfter(sockets)).toBeNull();
});

test('a socket that reports an error is replaced', async () => {
  const {sockets, newest} = connected();
  newest().open();
  // The error handler plans no attempt itself; it closes the socket, and the close event that
  // follows starts the wait.
  newest().onerror?.();
  expect(await nextSocketAfter(sockets)).toBe(2);
});

test('every connection follows the rides again, in their order', async () => {
  const {live, sockets, newest} = connected();
  // Nothing can be sent before the socket opens, so both rides are just remembered and go out on
  // opening. The later repeat of r1 adds no third message.
  live.subscribeRide('r1');
  live.subscribeRide('r2');
  newest().open();
  live.subscribeRide('r1');
  const both = [
    {type: 'subscribe_ride', ride_id: 'r1'},
    {type: 'subscribe_ride', ride_id: 'r2'},
  ];
  expect(newest().sent).toEqual(both);

  live.unsubscribeRide('r1');
  newest().drop();
  // A message sent between two connections is refused, not queued.
  expect(live.send({type: 'position'})).toBe(false);
  await nextSocketAfter(sockets);
  newest().open();
  expect(newest().sent).toEqual(both.slice(1));
});

test('a repeated event is handed on once, even across connections, until 256 others came', async () => {
  const {sockets, newest, handler} = connected();
  newest().open();
  const say = (type: string, event_id?: string) => newest().deliver({type, event_id});
  say('ride_update', 'e0');
  newest().drop();
  await nextSocketAfter(sockets);
  newest().open();
  say('ride_update', 'e0');
  expect(handler).toHaveBeenCalledTimes(1);

  // With e256 the memory would hold 257 ids, so the oldest, e0, is dropped and counts as new: 1 +
  // 256 + 1 calls.
  for (let id = 1; id <= 256; id++) say('ride_update', `e${id}`);
  say('ride_update', 'e0');
  expect(handler).toHaveBeenCalledTimes(1 + 256 + 1);

  handler.mockClear();
  // Answers to positions pass although e0 is remembered, and events without an id cannot be
  // compared: 3 + 2 = 5 calls.
  for (const type of ['position_ack', 'position_rejected', 'position_ack']) say(type, 'e0');
  say('notification');
  say('notification');
  expect(handler).toHaveBeenCalledTimes(5);
});

test('neither a garbled frame nor a failing handler costs the connection', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const handler = vi.fn().mockImplementationOnce(() => {
    throw new Error('handler');
  });
  const {newest, live} = connected({handler});
  newest().open();
  newest().deliver('{"type":');
  newest().deliver({type: 'ride_update'});
  newest().deliver({type: 'ride_update'});
  // The cut-off JSON never reaches the handler; the two calls are the one that throws and the one
  // after it.
  expect(handler).toHaveBeenCalledTimes(2);
  expect(live.connected).toBe(true);
  expect(JSON.stringify(warn.mock.calls)).not.toContain('access-1');
});

test.each(['opening', 'message', 'close', 'wake-up'])(
  'a new sign-in in another tab closes the line at its next %s',
  async how => {
    const {device, sockets, newest, window, handler, states} = connected();
    if (how !== 'opening') newest().open();
    // Forgets the reports from before the new sign-in, so a true found later would be wrong.
    states.length = 0;
    // Both clients use the same device's storage, so this sign-in replaces the session under the
    // first client too.
    const other = createApi('passenger', device.tab());
    other.saveSession({access_token: 'access-9', refresh_token: 'refresh-9', user: PETAR});

    if (how === 'opening') newest().open();
    if (how === 'message') newest().deliver({type: 'chat_message'});
    if (how === 'close') newest().drop();
    if (how === 'wake-up') window.dispatchEvent(new Event('online'));
    expect(await nextSocketAfter(sockets)).toBeNull();
    expect(newest().readyState).toBe(3);
    expect(handler).not.toHaveBeenCalled();
    expect(states).not.toContain(true);
    // The old line must end without clearing the session, which now belongs to the other user.
    expect(other.accessToken).toBe('access-9');
  },
);

test('a wake-up cuts the wait short, replaces a hanging handshake and reports an open line again', async () => {
  const {sockets, newest, states, document, window, network} = connected();
  newest().drop();
  document.hidden = true;
  document.dispatchEvent(new Event('visibilitychange'));
  document.hidden = false;
  network.online = false;
  document.dispatchEvent(new Event('visibilitychange'));
  // The hidden page and the missing network each blocked a wake-up. No fake time passes here, so
  // the second socket can only come from the next event, not from the 2 s timer.
  expect(sockets).toHaveLength(1);
  network.online = true;
  document.dispatchEvent(new Event('visibilitychange'));
  expect(sockets).toHaveLength(2);

  const hanging = newest();
  await vi.advanceTimersByTimeAsync(500);
  // A plain Event has no persisted property and counts as a wake-up; the handshake is spared
  // because it is 500 ms old, under the limit of 1000.
  window.dispatchEvent(new Event('pageshow'));
  expect(sockets).toHaveLength(2);
  await vi.advanceTimersByTimeAsync(1500);
  window.dispatchEvent(Object.assign(new Event('pageshow'), {persisted: false})); // a slow page has only just loaded
  expect(sockets).toHaveLength(2);
  // At 2000 ms the handshake counts as hanging, so it is retired and a third socket opens at once.
  window.dispatchEvent(new Event('ostrel-native-resume'));
  expect(sockets).toHaveLength(3);

  newest().open();
  // The retired socket opens too late: its generation is over, so it is closed and reports
  // nothing.
  hanging.open();
  await vi.advanceTimersByTimeAsync(500);
  states.length = 0;
  window.dispatchEvent(new Event('online'));
  // The opening was reported 500 ms ago, too recently to repeat; after another 1000 ms the same
  // event brings a report.
  expect(states).toEqual([]);
  await vi.advanceTimersByTimeAsync(1000);
  window.dispatchEvent(new Event('online'));
  expect(states).toEqual([true]);
});

test('a line that the page closed stays closed until it is connected again', async () => {
  const {live, sockets, newest, states, window} = connected();
  newest().open();
  live.close();
  window.dispatchEvent(new Event('online'));
  expect(await nextSocketAfter(sockets)).toBeNull();
  // Closing reports false once; the socket's own close event, which follows later, adds no second
  // report.
  expect([live.connected, states]).toEqual([false, [true, false]]);
  live.connect();
  expect(sockets).toHaveLength(2);
});

// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {createApi} from './api-client.ts';
import {createDevice, json, MARIA, PETAR, rotatingServer} from './device.fixture.ts';
import {inFlight} from './token-refresh.ts';

const GRANT = {access_token: 'access-1', refresh_token: 'refresh-1', user: MARIA};
const LOST = 'Връзката е прекъсната. Опитайте отново.';
const CHANGED = 'Сесията е променена. Обновете приложението.';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  // No test may leave a refresh under way, whatever else it checks.
  expect(inFlight.count).toBe(0);
});

/**
 * A page on a device that already holds the session. Further tabs come from the same device and
 * share its storage; onLogout is a mock so that tests can count how often the page is told.
 */
function signedIn(device = createDevice(), role = 'passenger') {
  const api = createApi(role, device.tab());
  api.saveSession(GRANT);
  api.onLogout = vi.fn();
  return {device, api};
}

// `lag` is the delay after which one tab sees what another has stored. At 100 the waiting tab
// still notices the new pair and spares its own refresh; at 400 it does not and a second one is
// sent, yet both tabs end with refresh-2.
test.each([
  {tabs: 'under the shared lock', locks: true, lag: 0, refreshes: 1},
  {tabs: 'under the lock, seeing each other’s tokens late', locks: true, lag: 100, refreshes: 1},
  {tabs: 'under the lock, seeing them far too late', locks: true, lag: 400, refreshes: 2},
  {tabs: 'without a shared lock', locks: false, lag: 0, refreshes: 2},
])(
  'requests refused at once in two tabs $tabs end with one new pair and nobody signed out',
  async ({locks, lag, refreshes}) => {
    const {device, api} = signedIn(createDevice({locks, lag}));
    const other = createApi('passenger', device.tab());
    other.onLogout = vi.fn();
    device.answer = rotatingServer();

    // Awaited only after the clock has moved: on fake timers an await at this point could wait
    // forever.
    const answers = Promise.all([api.get('/api/a'), api.get('/api/b'), other.get('/api/c'), other.post('/api/d')]);
    await vi.advanceTimersByTimeAsync(1000);

    expect(await answers).toEqual(Array(4).fill({ride: 'r1'}));
    expect(device.refreshes()).toHaveLength(refreshes);
    expect([api.refreshToken, other.refreshToken]).toEqual(['refresh-2', 'refresh-2']);
    expect(api.onLogout).not.toHaveBeenCalled();
    expect(other.onLogout).not.toHaveBeenCalled();
  },
);

test('a request refused after another tab renewed the token is sent again without a refresh', async () => {
  const {device, api} = signedIn();
  // The first request carries access-1 and is refused, while the new token lands in the storage as
  // if another tab had put it there; the repeat carries access-2.
  device.answer = ({access}) => {
    if (access === 'access-2') return json('found');
    device.store('access', 'access-2');
    return json({}, 401);
  };
  expect(await api.get('/api/rides/active')).toBe('found');
  expect(device.refreshes()).toHaveLength(0);
});

// The session ends when the refresh is refused with 403 or answered for somebody else. A 500, an
// answer without tokens and a dead line do not say that it is over, so it is kept. `failure` is
// the lastRefreshFailure expected, 0 for the last two of these.
test.each([
  {refresh: 'answered 500', answer: () => json({}, 500), message: LOST, kept: true, failure: 500},
  {refresh: 'answered 403', answer: () => json({}, 403), message: 'Сесията е изтекла.', kept: false, failure: 403},
  {
    refresh: 'answered for another user',
    answer: () => json({access_token: 'a', refresh_token: 'r', user: PETAR}),
    message: 'Сесията е изтекла.',
    kept: false,
    failure: 401,
  },
  {refresh: 'answered without tokens', answer: () => json({}), message: LOST, kept: true, failure: 0},
  {
    refresh: 'that does not reach the server',
    answer: () => Promise.reject(new TypeError('offline')),
    message: LOST,
    kept: true,
    failure: 0,
  },
])('a refresh $refresh: "$message"', async ({answer, message, kept, failure}) => {
  const {device, api} = signedIn();
  // All paths but the refresh are refused, so the request depends on what the refresh brings.
  device.answer = ({path}) => (path === '/api/auth/refresh' ? answer() : json({}, 401));

  const refused = expect(api.get('/api/me')).rejects.toThrow(message);
  await vi.advanceTimersByTimeAsync(1000);
  await refused;
  expect(api.lastRefreshFailure).toBe(failure);
  expect([api.accessToken, api.user?.id ?? null]).toEqual(kept ? ['access-1', 'maria'] : [null, null]);
  expect(api.onLogout).toHaveBeenCalledTimes(kept ? 0 : 1);
});

test('a refresh without an answer is given up after 12 seconds', async () => {
  const {device, api} = signedIn();
  // This server never answers; the promise fails only when the client aborts the request.
  device.answer = ({signal}) =>
    new Promise((_answer, fail) => signal?.addEventListener('abort', () => fail(signal.reason)));
  const outcome = api.tryRefresh();
  // 11,900 ms is still inside the limit and 200 more pass it: at 12,100 the refresh is over,
  // counted as failure 0, and the token stays.
  await vi.advanceTimersByTimeAsync(11_900);
  expect(inFlight.count).toBe(1);
  await vi.advanceTimersByTimeAsync(200);
  expect([await outcome, api.lastRefreshFailure, api.refreshToken]).toEqual([false, 0, 'refresh-1']);
});

test('without a shared lock a refused refresh waits three seconds at most for the other tab', async () => {
  const {device, api} = signedIn(createDevice({locks: false}));
  device.answer = () => json({}, 401);
  const outcome = api.tryRefresh();
  // Looks from both sides of the three seconds: still waiting at 2,900 ms, over at 3,100.
  await vi.advanceTimersByTimeAsync(2_900);
  expect(inFlight.count).toBe(1);
  await vi.advanceTimersByTimeAsync(200);
  expect([await outcome, api.lastRefreshFailure]).toEqual([false, 401]);
});

test('a second refusal after the refresh is the answer, and the session stays', async () => {
  const {device, api} = signedIn();
  // The repeat is refused as well. No second refresh follows, and the error takes message and code
  // from the body.
  device.answer = ({path}) =>
    path === '/api/auth/refresh'
      ? json({access_token: 'access-2', refresh_token: 'refresh-2'})
      : json({error: 'Нямате достъп.', code: 'DENIED'}, 401);
  await expect(api.get('/api/me')).rejects.toMatchObject({message: 'Нямате достъп.', status: 401, code: 'DENIED'});
  expect(device.refreshes()).toHaveLength(1);
  expect(api.accessToken).toBe('access-2');
});

/**
 * GRANT brings the same tokens again, so after the second change something other than the tokens
 * has to tell the two sessions apart.
 */
const CHANGES = [
  {change: 'a sign-out', act: (api: ReturnType<typeof createApi>) => api.clearSession()},
  {change: 'a new sign-in of the same user', act: (api: ReturnType<typeof createApi>) => api.saveSession(GRANT)},
];

test.each(CHANGES)('no answer is handed out across $change in another tab', async ({act}) => {
  const {device, api} = signedIn();
  const other = createApi('passenger', device.tab());
  device.answer = () => {
    act(other);
    return json({ride: 'r1'});
  };
  await expect(api.get('/api/rides/active')).rejects.toThrow(CHANGED);

  // Signs in again, since the first half may have ended the session.
  api.saveSession(GRANT);
  const whenRead = {highWaterMark: 0}; // the answer's head has arrived by then
  const body = new ReadableStream<Uint8Array>(
    {
      // Runs when the body is read. With the usual mark of 1 the stream would pull as soon as it
      // is made, and the change would not wait for the reading.
      pull(stream) {
        act(other);
        stream.enqueue(new TextEncoder().encode('{"ride":"r1"}'));
        stream.close();
      },
    },
    whenRead,
  );
  device.answer = () => new Response(body);
  await expect(api.get('/api/rides/active')).rejects.toThrow(CHANGED);
});

test.each(CHANGES)('a refresh that $change overtakes leaves the newer state alone', async ({act}) => {
  const {device, api} = signedIn();
  const other = createApi('passenger', device.tab());
  device.answer = () => {
    act(other);
    return json({access_token: 'stale', refresh_token: 'stale', user: MARIA});
  };
  expect(await api.tryRefresh()).toBe(false);
  // Null after the sign-out and access-1 after the sign-in; comparing with the other tab covers
  // both.
  expect(api.accessToken).toBe(other.accessToken);
  expect(api.accessToken).not.toBe('stale');
});

test('a tab that waited for its turn spends no token of a session that has ended meanwhile', async () => {
  const {device, api} = signedIn();
  const other = createApi('passenger', device.tab());
  // The first tab's refresh ends the session before it is answered, so the second, whose turn
  // comes later, finds no token to send.
  device.answer = async () => {
    other.clearSession();
    return json({}, 401);
  };
  const outcomes = Promise.all([other.tryRefresh(), api.tryRefresh()]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(await outcomes).toEqual([false, false]);
  expect(device.refreshes()).toHaveLength(1);
});

test('an answer that breaks off is a lost connection, one that is empty is null', async () => {
  const {device, api} = signedIn();
  device.answer = () => new Response(new ReadableStream({pull: stream => stream.error(new TypeError('terminated'))}));
  await expect(api.get('/api/rides/active')).rejects.toMatchObject({message: LOST, cause: expect.anything()});

  // No body, an empty one and one that is not JSON all come to null and no error.
  for (const body of [null, '', 'Поддръжка']) {
    device.answer = () => new Response(body);
    expect(await api.get('/api/rides/active')).toBeNull();
  }
});

test('a request that never reached the server says so, an aborted one keeps its reason', async () => {
  const {device, api} = signedIn();
  const offline = new TypeError('Failed to fetch');
  device.answer = () => Promise.reject(offline);
  await expect(api.get('/api/me')).rejects.toMatchObject({message: LOST, cause: offline});

  const abort = new AbortController();
  // The fetch fails with a TypeError as on a dead line, but the signal's own reason wins.
  device.answer = () => {
    abort.abort(new Error('Търсенето е сменено'));
    return Promise.reject(new TypeError('aborted'));
  };
  await expect(api.get('/api/geo/search', {signal: abort.signal})).rejects.toThrow('Търсенето е сменено');
  const sent = device.asked.length;
  // A signal that is already aborted keeps the request from being sent at all.
  await expect(api.get('/api/geo/search', {signal: abort.signal})).rejects.toThrow('Търсенето е сменено');
  expect(device.asked).toHaveLength(sent);
});

test('what is sent: JSON always, an empty object for a post without a body', async () => {
  const {device, api} = signedIn();
  await api.get('/api/me');
  await api.post('/api/rides/r1/cancel');
  await api.patch('/api/me', {first_name: 'Мария'});
  expect(device.asked.map(({method, body, access}) => [method, body, access])).toEqual([
    ['GET', undefined, 'access-1'],
    ['POST', '{}', 'access-1'],
    ['PATCH', '{"first_name":"Мария"}', 'access-1'],
  ]);
});

test('a session keeps its identity through refreshes and gets a new one with every sign-in', () => {
  const device = createDevice();
  // These tokens come without a sign-in, and the client still gives their session an identity.
  device.store('access', 'old');
  device.store('refresh', 'old');
  const api = createApi('passenger', device.tab());
  const given = api.sessionIdentity;
  expect(given).toBeTruthy();

  // The refresh flag is what separates a renewal from a sign-in.
  api.saveSession({access_token: 'a', refresh_token: 'r'}, {refresh: true});
  expect(api.sessionIdentity).toBe(given);
  api.saveSession(GRANT);
  expect(api.sessionIdentity).not.toBe(given);
});

test('storage that cannot be read is an empty one', async () => {
  const platform = createDevice().tab();
  const blocked = {...platform};
  // Reading the property itself throws, as in a browser that denies storage. Reads then give null
  // and requests still go out, but a sign-in fails aloud, since it could not be kept.
  Object.defineProperty(blocked, 'storage', {
    get() {
      throw new DOMException('denied', 'SecurityError');
    },
  });
  const api = createApi('passenger', blocked);
  expect([api.accessToken, api.user, api.sessionIdentity]).toEqual([null, null, null]);
  expect(await api.get('/api/public/config')).toBeNull();
  expect(() => api.saveSession(GRANT)).toThrow('Входът не можа да се запази на това устройство.');
});

test('a sign-in that does not fit into the storage leaves nothing behind', () => {
  const device = createDevice();
  const platform = device.tab();
  const {setItem} = platform.storage;
  platform.storage.setItem = (key, value) => {
    // Only the refresh token fails, so other parts of the session may be stored by then and have
    // to be taken back.
    if (key.endsWith('_refresh')) throw new DOMException('full', 'QuotaExceededError');
    setItem(key, value);
  };
  const api = createApi('passenger', platform);
  expect(() => api.saveSession(GRANT)).toThrow('Входът не можа да се запази на това устройство.');
  expect([api.sessionIdentity, api.accessToken]).toEqual([null, null]);
});

test('a driver page covers itself once when another tab signs out, not when it renews the tokens', () => {
  const device = createDevice({role: 'driver'});
  const {api} = signedIn(device, 'driver');
  const other = createApi('driver', device.tab());
  const dialog = document.body.appendChild(document.createElement('dialog'));
  // A modal dialog lies above the page, so covering the body includes closing it.
  dialog.showModal();

  other.saveSession({access_token: 'access-2', refresh_token: 'refresh-2'}, {refresh: true});
  expect(api.onLogout).not.toHaveBeenCalled();

  device.wipe();
  expect(api.onLogout).toHaveBeenCalledTimes(1);
  other.clearSession();
  expect(api.onLogout).toHaveBeenCalledTimes(1);
  expect([dialog.open, document.body.hidden, document.body.inert]).toEqual([false, true, true]);
});

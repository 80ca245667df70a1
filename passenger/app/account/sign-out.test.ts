// @vitest-environment happy-dom
import {beforeEach, expect, test, vi} from 'vitest';
import {createApi} from '../../../shared/lib/api-client.ts';
import {createDevice, MARIA, rotatingServer} from '../../../shared/lib/device.fixture.ts';
import {page as scope} from '../../../shared/page-scope.ts';
import {openShell} from '../shell.fixture.ts';
import {shell} from '../state.ts';
import {signOut} from './sign-out.ts';

const reload = vi.fn();
const clearSession = vi.fn();
let server: ReturnType<typeof openShell>;

// Calls are counted per test, so both spies are emptied first. The spy is put on shell.api after
// openShell has run; signOut then meets it through the api it takes from shell.
beforeEach(() => {
  reload.mockClear();
  clearSession.mockClear();
  server = openShell('s-menu');
  Object.assign(shell.api, {clearSession});
});

test('somebody who signs out without a network is signed out of this device all the same', async () => {
  const done = signOut(reload);
  // The logout request goes out only after signOut has awaited giveUpPush, so it is not there yet
  // when the call returns.
  await vi.waitFor(() => expect(server.requests).toHaveLength(1));
  expect(server.requests[0]).toMatchObject({
    path: '/api/auth/logout',
    body: {refresh_token: 'r', push_endpoint: null},
  });
  // The session must outlive the request, because the body reads its refresh token from the api at
  // each attempt.
  expect(clearSession).not.toHaveBeenCalled();
  await server.requests[0]?.refuse();
  await done;
  expect(clearSession).toHaveBeenCalledOnce();
  expect(reload).toHaveBeenCalledOnce();
});

test('nobody waits longer than five seconds to be signed out', async () => {
  vi.useFakeTimers();
  // A promise that never settles uses up the whole wait for push, 2000 ms. The logout request then
  // stays unanswered for its own 3000 ms, which makes the 5000 advanced below.
  scope.detachRidePush = () => new Promise(() => {});
  const done = signOut(reload);
  await vi.advanceTimersByTimeAsync(5000);
  await done;
  expect(clearSession).toHaveBeenCalledOnce();
  delete scope.detachRidePush;
  vi.useRealTimers();
});

test('a sign-out leaves the session alone that another tab has begun meanwhile', async () => {
  const done = signOut(reload);
  await vi.waitFor(() => expect(server.requests).toHaveLength(1));
  // The identity changes between request and answer, so signOut passes its first comparison and
  // stops at the second, before anything is cleared.
  Object.assign(shell.api, {sessionIdentity: 'two'});
  await server.requests[0]?.answer({});
  await done;
  expect(clearSession).not.toHaveBeenCalled();
  expect(reload).not.toHaveBeenCalled();
});

test('a pair of tokens that is renewed on the way is the one that ends', async () => {
  const device = createDevice();
  device.answer = rotatingServer();
  shell.api = createApi('passenger', device.tab());
  shell.api.saveSession({access_token: 'access-1', refresh_token: 'refresh-1', user: MARIA});
  await signOut(reload);
  const [refused, accepted] = device.asked.filter(({path}) => path === '/api/auth/logout');
  // The token in the body is a getter. Were it copied once, both attempts would carry refresh-1.
  expect([refused, accepted].map(one => JSON.parse(one?.body ?? '').refresh_token)).toEqual(['refresh-1', 'refresh-2']);
});

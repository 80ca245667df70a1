// @vitest-environment happy-dom
import {beforeEach, expect, test, vi} from 'vitest';
import {page as scope} from '../../../shared/page-scope.ts';
import {openShell} from '../shell.fixture.ts';
import {shell} from '../state.ts';
import {signOut} from './sign-out.ts';

const reload = vi.fn();
const clearSession = vi.fn();
let server: ReturnType<typeof openShell>;

beforeEach(() => {
  reload.mockClear();
  clearSession.mockClear();
  server = openShell('s-menu');
  Object.assign(shell.api, {clearSession});
});

test('somebody who signs out without a network is signed out of this device all the same', async () => {
  const done = signOut(reload);
  await vi.waitFor(() => expect(server.requests).toHaveLength(1));
  expect(server.requests[0]).toMatchObject({
    path: '/api/auth/logout',
    body: {refresh_token: 'r', push_endpoint: null},
  });
  expect(clearSession).not.toHaveBeenCalled();
  await server.requests[0]?.refuse();
  await done;
  expect(clearSession).toHaveBeenCalledOnce();
  expect(reload).toHaveBeenCalledOnce();
});

test('nobody waits longer than five seconds to be signed out', async () => {
  vi.useFakeTimers();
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
  Object.assign(shell.api, {sessionIdentity: 'two'});
  await server.requests[0]?.answer({});
  await done;
  expect(clearSession).not.toHaveBeenCalled();
  expect(reload).not.toHaveBeenCalled();
});

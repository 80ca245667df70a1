/*
 * Runs the workspace sign-in against a fake starter and a fake API client. The client's session
 * lives in `stored`, which the tests set and inspect, while `me` is what the server answers about
 * the signed-in user. Both are put back before each test to an owner account "o" that the starter
 * also names, so a test changes just the part it is about.
 */
import {beforeEach, expect, test, vi} from 'vitest';
import type {ApiClient, createApi} from '../lib/api-client.ts';
import type {AppRole, SessionGrant, UserRecord} from '../records.ts';
import {openWorkspace} from './open-workspace.ts';

const grant = (id: string, role: AppRole, refresh_token = 'r'): SessionGrant => ({
  access_token: 'a',
  refresh_token,
  user: {id, role} as UserRecord,
});

/** Who the server says is signed in, whatever the page has stored. */
let me: Partial<UserRecord> | Error;
let stored: SessionGrant | null;
const host = {context: vi.fn(), login: vi.fn(), complete: vi.fn()};
const say = vi.fn();

/**
 * The getters read `stored` at each access, so a session saved or cleared during the sign-in shows
 * at once.
 */
const create = vi.fn((_role: string) => ({
  get user() {
    return stored?.user ?? null;
  },
  get accessToken() {
    return stored?.access_token ?? null;
  },
  saveSession(given: SessionGrant) {
    stored = given;
  },
  clearSession() {
    stored = null;
  },
  async get() {
    if (me instanceof Error) throw me;
    return me;
  },
}));

/**
 * Passing undefined here would select the default host, so the test without a starter calls
 * `openWorkspace` directly.
 */
const open = (lent: typeof host | undefined = host) =>
  openWorkspace(lent, {create: create as unknown as (role: string) => ApiClient as typeof createApi, say});

beforeEach(() => {
  vi.clearAllMocks();
  stored = null;
  me = {id: 'o', role: 'owner'};
  host.context.mockResolvedValue({scope: 'admin', id: 'o'});
  host.login.mockResolvedValue(grant('o', 'owner'));
});

test('the reviewer is signed in with the account that the starter names, and the workspace opens', async () => {
  stored = grant('somebody', 'owner');
  expect(await open()).toBe('/admin/');
  expect(stored).toEqual(grant('o', 'owner'));
  expect(create).toHaveBeenCalledWith('admin');
  expect(say).toHaveBeenCalledBefore(host.complete);
});

test('a session that the server still knows is used again, one with another role is not', async () => {
  stored = grant('o', 'owner');
  await open();
  expect(host.login).not.toHaveBeenCalled();

  // The stored session now fails the role check, and so does the new one after login: one login
  // call, and the saved grant is cleared again.
  me = {id: 'o', role: 'admin'};
  await expect(open()).rejects.toThrow('Акаунтът не е потвърден.');
  expect([host.login.mock.calls.length, stored]).toEqual([1, null]);
});

test.each([grant('x', 'owner'), grant('o', 'admin'), grant('o', 'owner', ''), null])(
  'a sign-in that is not the one asked for is not kept: %j',
  async given => {
    host.login.mockResolvedValue(given);
    await expect(open()).rejects.toThrow('Акаунтът не е потвърден.');
    expect([stored, host.complete.mock.calls.length]).toEqual([null, 0]);
  },
);

test('outside the starter, and for a workspace that is none, nothing happens', async () => {
  await expect(openWorkspace(undefined, {create: create as never, say})).rejects.toThrow('от локалния стартер');
  // "owner" is a role, not a workspace key, so the lookup fails before a client is created.
  host.context.mockResolvedValue({scope: 'owner', id: 'o'});
  await expect(open()).rejects.toThrow('Невалидно работно пространство.');
  expect(create).not.toHaveBeenCalled();
});

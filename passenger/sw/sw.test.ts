/*
 * Runs the worker's script with importScripts and the installer replaced by stubs. Both write into
 * one list, which shows what was called and in which order.
 */
import {beforeEach, expect, test, vi} from 'vitest';

const calls: unknown[] = [];

beforeEach(() => {
  calls.length = 0;
  // Without this, a second import would return the cached module and run nothing.
  vi.resetModules();
  vi.stubGlobal('importScripts', (...paths: string[]) => calls.push(...paths));
  vi.stubGlobal('installOstrelPwa', (app: string) => calls.push(app));
});

const run = (search: string) => {
  vi.stubGlobal('location', {search});
  return import('./index.ts');
};

test.each(['', `?v=${'0a'.repeat(10)}`])(
  'the worker "%s" loads its list and its runtime from the same release',
  async search => {
    await run(search);
    expect(calls).toEqual([`/shared/pwa-assets.js${search}`, `/shared/sw-runtime.js${search}`, 'passenger']);
  },
);

test.each([`?v=${'A'.repeat(20)}`, `?v=${'a'.repeat(20)}&x=1`, '?x'])(
  'a worker of no release does not run: %s',
  async search => {
    await expect(run(search)).rejects.toThrow('Invalid worker asset revision');
    expect(calls).toEqual([]);
  },
);

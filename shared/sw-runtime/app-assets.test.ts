/*
 * Feeds `readAssets` records that are right but for one detail, and checks which of its two errors
 * comes: the first for a malformed record or version, the second for paths or list sizes.
 */
import {expect, test} from 'vitest';
import {type AppRecord, readAssets} from './app-assets.ts';

const files = (count: number, name: string) => Array.from({length: count}, (_, index) => `/${name}${index}.js`);
const read = (own: Partial<AppRecord>, {app = 'passenger', version = '0123456789abcdef0123'} = {}) =>
  readAssets({version, apps: {[app]: {shell: '/', required: ['/'], optional: [], ...own}}}, app, 'https://taxi.test');

test.each([
  ['a version in capitals', {version: 'A'.repeat(20)}],
  ['a short version', {version: 'a'.repeat(19)}],
])('a worker refuses %s', (_, facts) => {
  expect(() => read({}, facts)).toThrow('Invalid PWA asset manifest');
});

test('a worker keeps public files of its own origin only, each under its one name', () => {
  // The last two pass the patterns and fail only when the URL is built: `/a/../b.js` becomes
  // `/b.js`, and the space becomes `%20`, so neither equals its own address.
  for (const path of [
    '/a.js?v=1',
    '/a.js#b',
    '//other.test/a.js',
    '/api',
    '/api/health',
    'a.js',
    '/a/../b.js',
    '/a b.js',
  ]) {
    expect(() => read({optional: [path]}), path).toThrow('Unsafe PWA assets');
  }
  expect(read({optional: ['/apix']}).optional).toEqual(['/apix']);
});

// Each refused row breaks one limit: 75 is over 74 required, 19 over 18 optional, 74 + 18 = 92
// over 91 together, and 69 over the driver's 68.
test.each([
  ['passenger', 74, 17, true],
  ['passenger', 75, 0, false],
  ['passenger', 60, 19, false],
  ['passenger', 74, 18, false],
  ['driver', 69, 0, false],
])('the lists of the %s app may have %i and %i files: %s', (app, required, optional, fits) => {
  // The start page counts as one of the required files, hence one generated name fewer.
  const lists = {required: ['/', ...files(required - 1, 'r')], optional: files(optional, 'o')};
  if (fits) expect(read(lists, {app}).entries).toBe(91);
  else expect(() => read(lists, {app})).toThrow('Unsafe PWA assets');
});

test('the start page has to be among what is always kept', () => {
  expect(() => read({required: ['/app.js']})).toThrow('Unsafe PWA assets');
});

/*
 * Builds small releases as maps from address to content and checks how `assetRecord` divides them
 * into required and optional files, and which records `offlineProblem` turns down. Contents matter
 * only where sheets are searched for addresses or sizes are measured.
 */
import {expect, test} from 'vitest';
import {assetRecord, offlineProblem} from './offline-assets.ts';

test('a start without a network keeps what the first map needs, not what a later scene brings', () => {
  const chunk = (name: string) => `/shared/maps/chunks/${name}.js`;
  const [engine, guide] = ['/shared/maps/mobility-renderer.js', '/shared/maps/architectural-guide.js'];
  const names = ['common', 'close-city', 'three', 'studio', 'passenger-place-fallback-1', 'street-1'];
  const files = new Map([engine, guide, ...names.map(chunk)].map(path => [path, '']));
  const {apps} = assetRecord(
    files,
    new Map([
      [engine, {now: [chunk('common')], later: [chunk('close-city'), chunk('passenger-place-fallback-1')]}],
      [chunk('close-city'), {now: [chunk('common'), chunk('three')], later: []}],
      [guide, {now: [chunk('three'), chunk('studio')], later: []}],
    ]),
    {},
    'a'.repeat(20),
  );
  const {required = [], optional = []} = apps['passenger'] ?? {};
  // The record also names the page's scripts and styles, which these files lack, so only known map
  // files are compared.
  const maps = (paths: string[]) => paths.filter(path => path.startsWith('/shared/maps/') && files.has(path)).sort();
  expect(maps(required)).toEqual([chunk('common'), chunk('passenger-place-fallback-1'), engine]);
  // `studio` comes along with the guide that needs it. `street-1` is in neither list, because no
  // required module imports it later.
  expect(maps(optional)).toEqual([guide, chunk('close-city'), chunk('studio'), chunk('three')]);
});

test('every font and picture that the sheets name is kept', () => {
  // One address starts at the root and the other has no leading slash; both must be found as root
  // addresses.
  const sheet = '@font-face{src:url("/shared/fonts/signs.woff2")format("woff2")}a{background:url(media/night.webp)}';
  const files = new Map([
    ['/shared/style.css', sheet],
    ...['/shared/fonts/signs.woff2', '/media/night.webp'].map(path => [path, 'x'] as const),
  ]);
  const {apps} = assetRecord(files, new Map(), {}, 'a'.repeat(20));
  expect(apps['passenger']?.required).toEqual(expect.arrayContaining([...files.keys()]));
});

test('icons are kept from the start as far as the list has room, the others once they are asked for', () => {
  const icons = ['180', '192', '512', 'maskable-512'].map(name => `/icons/passenger-${name}.png`);
  const listed = (others: number) => {
    const files = [...icons, ...Array.from({length: others}, (_, i) => `/brand/${i}.svg`)];
    const {apps} = assetRecord(new Map(files.map(path => [path, 'x'])), new Map(), {}, 'a'.repeat(20));
    return {required: [], optional: [], ...apps['passenger']};
  };
  const {required} = listed(0);
  expect(required).toEqual(expect.arrayContaining(icons));
  // Every brand file is required, and two more than fit beside all icons push out two icons. The
  // 192 icon is required anyway, and the 180 one takes the last of the 74 places, being first in
  // order.
  const full = listed(74 - required.length + 2);
  expect([full.required.length, full.optional]).toEqual([74, icons.slice(2)]);
});

test('a release is refused whose offline list the worker could not take', () => {
  const files = new Map([
    ['/index.html', 'page'],
    ['/a.js', 'a'],
  ]);
  const problem = (required: string[], optional: string[] = []) =>
    offlineProblem({version: 'a'.repeat(20), apps: {passenger: {shell: '/', required, optional}}}, files);
  expect(problem(['/'], ['/a.js'])).toBeNull();
  // The count is checked before any size, so one file repeated 75 times is enough.
  expect(problem(Array(75).fill('/a.js'))).toContain('75 required');
  // A file that the release lacks counts as zero bytes, which is how it is noticed.
  expect(problem(['/'], ['/lost.js'])).toContain('/lost.js');
  files.set('/a.js', 'a'.repeat(2 * 1024 * 1024 + 1));
  // The file has to stand among the required ones here, as optional files are not measured against
  // the size limit.
  expect(problem(['/', '/a.js'])).toContain('/a.js');
});

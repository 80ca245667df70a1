import {expect, test} from 'vitest';
import {assetRecord} from './offline-assets.ts';

test('a start without a network keeps what the first map needs, not what a later scene brings', () => {
  const chunk = (name: string) => `/shared/maps/chunks/${name}.js`;
  const [engine, guide] = ['/shared/maps/mobility-renderer.js', '/shared/maps/architectural-guide.js'];
  const names = ['common', 'close-city', 'three', 'studio', 'passenger-place-fallback-1', 'street-1'];
  const files = new Map([engine, guide, ...names.map(chunk)].map(path => [path, '']));
  const record = assetRecord(
    files,
    new Map([
      [engine, {now: [chunk('common')], later: [chunk('close-city'), chunk('passenger-place-fallback-1')]}],
      [chunk('close-city'), {now: [chunk('common'), chunk('three')], later: []}],
      [guide, {now: [chunk('three'), chunk('studio')], later: []}],
    ]),
    {},
    'a'.repeat(20),
  );
  const {required, optional} = JSON.parse(record.slice(record.indexOf('{'), -1)).apps.passenger;
  const maps = (paths: string[]) => paths.filter(path => path.startsWith('/shared/maps/') && files.has(path)).sort();
  expect(maps(required)).toEqual([chunk('common'), chunk('passenger-place-fallback-1'), engine]);
  expect(maps(optional)).toEqual([guide, chunk('close-city'), chunk('studio'), chunk('three')]);
});

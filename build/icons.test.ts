/*
 * Searches the sources below `passenger` and `shared` for icon names and expects `iconSprite` to
 * hold a symbol for each, since a missing one would otherwise show only as an empty place on the
 * page.
 */
import {readFileSync} from 'node:fs';
import {join} from 'node:path';
import {expect, test} from 'vitest';
import {filesBelow} from './files.ts';
import {iconSprite} from './icons.ts';
import {ROOT} from './page-scripts.ts';

/** An icon named by the markup, or by a script in a plain text. */
const NAMED = /\{\{icon ([\w-]+)|data-icon="([a-z][\w-]+)"|\bicon\(['"]([\w-]+)['"]/g;

test('the sprite holds every icon that the page and its scripts name', () => {
  const sprite = iconSprite();
  const sources = ['passenger', 'shared']
    .flatMap(folder => filesBelow(join(ROOT, folder)))
    .filter(path => /\.(ts|html)$/.test(path) && !path.endsWith('.test.ts'));
  // A match fills one of the three groups, by the way the icon is named. The closing quote in the
  // search keeps `car-suv` from passing for `car`.
  const missing = sources.flatMap(path =>
    [...readFileSync(path, 'utf8').matchAll(NAMED)]
      .map(([, markup, attribute, script]) => markup ?? attribute ?? script)
      .filter(name => !sprite.includes(`<symbol id="${name}"`))
      .map(name => `${path.slice(ROOT.length)}: ${name}`),
  );
  expect(missing).toEqual([]);
});

import {describe, expect, test} from 'vitest';
import {evaluate, passes} from '../../../tests/style-evaluation.ts';
import {flatOrientationLayers} from '../style/flat-orientation.ts';
import {passengerPlaceTypes, placeEdgeOpacity, placeInk, placeSymbol} from './passenger-places.ts';

const {filter, layout} = placeSymbol();
const firstZoom = (place: Record<string, unknown>) =>
  [13, 14, 15, 16, 16.5, 17, 20].find(zoom => passes(filter, {name: 'Място', ...place, zoom}));

test.each([
  ['a station of a kind of its own', {class: 'railway', subclass: 'halt'}, 13],
  ['a school without a known kind', {class: 'school', subclass: 'driving'}, undefined],
  ['a small park', {subclass: 'park', rank: 40}, 14],
  ['a prominent museum', {subclass: 'museum', rank: 9}, 15],
  ['a hidden museum', {subclass: 'museum', rank: 12}, 17],
  ['a hotel', {subclass: 'hotel', rank: 9}, 16],
  ['a lesser hotel', {subclass: 'hotel', rank: 10}, 17],
  ['a restaurant of no rank', {subclass: 'restaurant'}, 17],
  ['the first of all bus stops', {subclass: 'bus_stop', rank: 1}, 17],
  ['a place without a name', {subclass: 'park', name: undefined}, undefined],
  ['a place with an empty Bulgarian name', {subclass: 'park', 'name:bg': ''}, undefined],
])('%s shows from zoom %s', (_, place, zoom) => {
  expect(firstZoom(place)).toBe(zoom);
});

test('the more useful place gets the room', () => {
  const order = (place: Record<string, unknown>) => evaluate(layout?.['symbol-sort-key'], place);
  expect(order({subclass: 'station', rank: 1})).toBe(157);
  expect(order({subclass: 'park', rank: 1})).toBe(169);
  expect(order({subclass: 'university', rank: 30})).toBe(210);
  expect(order({subclass: 'cafe', rank: 1})).toBe(205);
});

test('ink, icon and edge follow the place', () => {
  const ink = placeInk((dark, light) => (dark === '#aecdf4' ? light : dark), '#000000');
  expect(evaluate(ink, {subclass: 'tram_stop'})).toBe('#355777');
  expect(evaluate(ink, {subclass: 'museum'})).toBe('#d3c0e0');
  expect(evaluate(ink, {subclass: 'bench'})).toBe('#000000');
  expect(evaluate(placeSymbol(true).layout?.['icon-image'], {class: 'college'})).toBe('destination-depth-campus');
  expect([evaluate(placeEdgeOpacity), evaluate(placeEdgeOpacity, {state: {placeEdge: 0.25}})]).toEqual([1, 0.25]);
  expect(passengerPlaceTypes.size).toBe(36);
});

describe('the flat map of the sibling clients', () => {
  const [avenues, , places] = flatOrientationLayers({
    id: 'street-names',
    type: 'symbol',
    source: 'streets',
    minzoom: 15.5,
  });

  test('names avenues until the streets have names', () => {
    expect(avenues).toMatchObject({source: 'streets', minzoom: 13, maxzoom: 15.5});
  });

  test.each([
    [{subclass: 'bus_stop', rank: 3}, undefined],
    [{subclass: 'bus_stop', rank: 2}, 17],
    [{subclass: 'station'}, 13],
    [{subclass: 'park', rank: 2}, 14],
    [{class: 'museum', rank: 5}, 15],
    [{class: 'museum', rank: 6}, 17],
    [{class: 'shop', rank: 1}, undefined],
  ])('%o from zoom %s', (place, zoom) => {
    const first = [13, 14, 15, 16, 17, 20].find(level =>
      passes(places?.filter, {name: 'Място', ...place, zoom: level}),
    );
    expect(first).toBe(zoom);
  });
});

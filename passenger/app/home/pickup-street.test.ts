/*
 * Checks which street is named for a fix, against a made-up map instead of a real renderer. Roads
 * are given in metres from the fix, turned into degrees for the geometry and back into pixels by
 * project, so the distances in the table can be read directly against the limits of the code under
 * test.
 */
import {expect, test} from 'vitest';
import {type DrawnRoads, renderedPickupStreet} from './pickup-street.ts';

const fix = {lat: 42.1437, lng: 24.7496, accuracy: 5};
/**
 * Metres in a degree of longitude at this latitude; a degree of latitude is taken as 111 320 m.
 */
const east = 111_320 * Math.cos((fix.lat * Math.PI) / 180);

interface Road {
  name: string;
  /** Metres north of the fix. */
  at: number;
  properties?: object;
  /** Metres east where it begins; it runs on for 60 m. */
  from?: number;
}

/** Streets that run from west to east, each on a screen where a pixel is a metre. */
function drawn(roads: Road[], map: Partial<DrawnRoads> = {}): DrawnRoads {
  const place = (x: number, y: number) => [fix.lng + x / east, fix.lat + y / 111_320];
  return {
    getLayer: () => ({source: 'streets'}),
    getZoom: () => 16,
    isSourceLoaded: () => true,
    // Screen y grows downwards, so north is negative here.
    project: ([lng, lat]: [number, number]) => ({x: (lng - fix.lng) * east, y: (fix.lat - lat) * 111_320}),
    queryRenderedFeatures: (box: [number, number][]) => {
      // The square asked for reaches 34 m to each side, which at a pixel a metre is 34 pixels.
      expect(box.flat().map(Math.round)).toEqual([-34, -34, 34, 34]);
      return roads.map(({name, at, from = -30, properties}) => ({
        properties: {name, geometry_source: 'openstreetmap-current', ...properties},
        geometry: {type: 'LineString', coordinates: [place(from, at), place(from + 60, at)]},
      }));
    },
    ...map,
  } as unknown as DrawnRoads;
}

const road = (name: string, at: number, more: Partial<Road> = {}): Road => ({name, at, ...more});

// A street counts up to 18 m away, and the next must be at least 6 m further, as the accuracy of 5
// is below that margin. So 8 and 12 differ by 4 and name none, while 8 and 15 differ by 7 and name
// the nearer. The road that begins 20 m to the east is 20 m away, not 0.
test.each<[string, Road[], string | null]>([
  ['one beside the passenger', [road('Железарска', 12)], 'Железарска'],
  ['one too far away', [road('Железарска', 19)], null],
  ['two that cannot be told apart', [road('Железарска', 8), road('Абаджийска', -12)], null],
  ['a clearly nearer one', [road('Железарска', 8), road('Абаджийска', -15)], 'Железарска'],
  ['two pieces of the same', [road('Железарска', 8), road('Железарска', 9)], 'Железарска'],
  ['one that ends before the passenger', [road('Железарска', 0, {from: 20})], null],
  ['a tunnel beneath', [road('Подлез', 2, {properties: {brunnel: 'tunnel'}})], null],
  ['one under construction', [road('Нова', 2, {properties: {construction: true}})], null],
  ['a footpath that no car may use', [road('Алея', 2, {properties: {routable: false}})], null],
  [
    'a Bulgarian name before another',
    [road('Rayko', 3, {properties: {'name:bg': 'Райко Даскалов'}})],
    'Райко Даскалов',
  ],
])('the street of a fix: %s', (_, roads, street) => {
  expect(renderedPickupStreet(drawn(roads), fix)).toBe(street);
});

test('a vague fix, a far view and a half-loaded map name no street', () => {
  const roads = [road('Железарска', 2)];
  // Just past the limits: 31 against an accuracy of 30, and below it 13.9 against a zoom of 14.
  expect(renderedPickupStreet(drawn(roads), {...fix, accuracy: 31})).toBeNull();
  expect(renderedPickupStreet(drawn(roads, {getZoom: () => 13.9}), fix)).toBeNull();
  expect(renderedPickupStreet(drawn(roads, {isSourceLoaded: () => false}), fix)).toBeNull();
  expect(renderedPickupStreet(drawn(roads, {getLayer: () => undefined}), fix)).toBeNull();
});

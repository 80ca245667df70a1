/*
 * Pins the colours, opacities and light of the native map paint at night, by day and in between.
 * Expressions are run through `evaluate` with a zoom and feature properties, so the tests check
 * what a feature would show and not how the expression is built.
 */
import {describe, expect, test} from 'vitest';
import {evaluate} from '../../../tests/style-evaluation.ts';
import {
  type NativePalette,
  PASSENGER_NATIVE_GRAPHITE,
  PASSENGER_NATIVE_LIGHT_PAINT,
  PASSENGER_NATIVE_PAINT,
  PASSENGER_NATIVE_PORCELAIN,
  passengerContextPaint,
  passengerNativeLight,
  passengerNativeMaterialPalette,
  passengerNativePaint,
  passengerRoadDetailOpacity,
  passengerThemeColor,
  spatialRoadDetailOpacity,
} from './native-graphite.ts';

// Halfway, red goes from 18 and 200 to 109, which is 6d. A weight that is not a number counts as
// night, and the last row shows that half a level rounds up.
test.each([
  ['#121212', '#c8ccd2', 0.5, '#6d6f72'],
  ['#121212', '#c8ccd2', 0, '#121212'],
  ['#121212', '#c8ccd2', 1, '#c8ccd2'],
  ['#121212', '#c8ccd2', Number.NaN, '#121212'],
  ['#000000', '#010101', 0.5, '#010101'],
])('%s to %s at %d is %s', (dark, light, weight, mixed) => {
  expect(passengerThemeColor(dark, light, weight)).toBe(mixed);
});

describe('the palette', () => {
  test('is calibrated against the lit materials at dusk', () => {
    // These values follow from materials, light, fog and view angles together, so a change to one
    // of those moves them. `toMatchObject` leaves the keys not listed here unchecked, such as the
    // tertiary road.
    expect(passengerNativeMaterialPalette(0.5)).toMatchObject({
      ground: '#727477',
      majorRoad: '#717272',
      localRoad: '#717172',
      park: '#6a796d',
      open: '#717477',
      parking: '#6a6d70',
      water: '#587a8f',
      path: '#646465',
      building: '#7e8184',
      railway: '#6e7175',
      footprint: '#828589',
      footprintEdge: '#60656c',
    });
  });

  // Flattens a palette into its channels in key order. The comparison below goes by position, so
  // the tables and the computed palette have to list their keys in the same order.
  const channels = (palette: NativePalette) =>
    Object.values(palette).flatMap(color => (color.slice(1).match(/../g) ?? []).map(pair => Number.parseInt(pair, 16)));

  test.each([
    [0, 0.001, PASSENGER_NATIVE_GRAPHITE],
    [1, 0.999, PASSENGER_NATIVE_PORCELAIN],
  ])('meets the table at weight %d without a step', (end, nearly, table) => {
    expect(passengerNativeMaterialPalette(end)).toBe(table);
    const there = channels(table);
    const steps = channels(passengerNativeMaterialPalette(nearly)).map((level, i) => Math.abs(level - (there[i] ?? 0)));
    // One level in 255 allows for rounding; a larger step would show as a jump when the theme
    // starts or stops changing.
    expect(Math.max(...steps)).toBeLessThanOrEqual(1);
  });
});

test('the paint of both ends is built once', () => {
  // `toBe` compares identity, so this also proves that weights outside 0 to 1 reuse the finished
  // object.
  for (const weight of [-1, 0, Number.NaN]) expect(passengerNativePaint(weight)).toBe(PASSENGER_NATIVE_PAINT);
  for (const weight of [1, 2]) expect(passengerNativePaint(weight)).toBe(PASSENGER_NATIVE_LIGHT_PAINT);
});

test('a driver sees grass as the passenger does by day and in the park colour otherwise', () => {
  const grass = (weight: number) =>
    evaluate(passengerNativePaint(weight, true)['environment-surfaces']?.['fill-color'], {kind: 'grass'});
  // The driver's day paint is built without the driver flag, hence the passenger's grass colour.
  expect(grass(1)).toBe('#becdad');
  expect(grass(0.5)).toBe(passengerNativeMaterialPalette(0.5, true).park);
});

test('the light dims towards the day and never moves', () => {
  expect(passengerNativeLight(0.5)).toMatchObject({intensity: 0.62, position: [1, 225, 34]});
  // The driver's light is 0.8 − 0.52 × 0.5, compared loosely because of floating point.
  expect(passengerNativeLight(0.5, true).intensity).toBeCloseTo(0.54);
  expect(passengerNativeLight(1).position).toEqual([1, 225, 34]);
});

test('the finer the road, the closer it waits', () => {
  const opacity = (schedule: unknown, zoom: number, road: string) => evaluate(schedule, {zoom, class: road});
  const flat = passengerRoadDetailOpacity();
  const spatial = spatialRoadDetailOpacity();
  // `minor` is not a class that the schedule names, so it stands for the fallback.
  expect(['service', 'minor', 'primary'].map(road => opacity(flat, 12, road))).toEqual([0.04, 0.16, 1]);
  expect(['service', 'minor', 'primary'].map(road => opacity(spatial, 12, road))).toEqual([0.12, 0.3, 1]);
  expect(opacity(flat, 16.4, 'service')).toBe(1);
  expect(opacity(spatialRoadDetailOpacity(0.6), 17, 'motorway')).toBe(0.6);
});

test('building contacts and district names follow the theme', () => {
  const contact = passengerContextPaint(0)['building-contact']?.['line-opacity'];
  // The middle value is the night opacity 0.38 times 0.78, the last one 0.38 plus 0.08.
  expect([16, 16.8, 17.8].map(zoom => Number(evaluate(contact, {zoom})))).toEqual([0, 0.38 * 0.78, 0.46]);
  for (const weight of [0, 0.4, 1]) expect(passengerContextPaint(weight)['district-names']?.['text-opacity']).toBe(1);
});

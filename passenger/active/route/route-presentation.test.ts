/*
 * Checks the rounding of turns, the thinning of straight samples and the handling of whole
 * features. Cases are written in metres around one point, turned into degrees for the code and
 * back for the comparison. Where nothing should change, toBe demands the very same object, because
 * callers can then detect a change by identity.
 */
import type {Feature, LineString, MultiLineString, Position} from 'geojson';
import {describe, expect, test} from 'vitest';
import {passengerRouteFeature, roundedLine, straightJoinSamples} from './route-presentation.ts';

const DEGREE = (2 * Math.PI * 6371008.8) / 360;
const EAST = DEGREE * Math.cos((42.14 * Math.PI) / 180);

/** Positions from metres east and north of the city's centre. */
const line = (...points: [number, number][]): Position[] =>
  points.map(([x, y]) => [24.75 + x / EAST, 42.14 + y / DEGREE]);
/**
 * Adding 0 turns -0 into 0, which toEqual would tell apart.
 */
const inMetres = (point: Position | undefined) =>
  [((point?.[0] ?? 0) - 24.75) * EAST, ((point?.[1] ?? 0) - 42.14) * DEGREE].map(value => Number(value.toFixed(2)) + 0);
/**
 * The end of a leg that starts at 40 m east and turns left from due east by the given angle.
 */
const turned = (degrees: number, length = 40): [number, number] => [
  40 + length * Math.cos((degrees * Math.PI) / 180),
  length * Math.sin((degrees * Math.PI) / 180),
];

describe('a turn becomes an arc', () => {
  test.each([
    ['of a quarter of the leg', 20, 5],
    ['of six metres at most', 40, 6],
  ])('%s', (_, leg, trim) => {
    const corner = roundedLine(line([-leg, 0], [0, 0], [0, leg]));
    // Both ends plus the 13 points of 12 arc segments; the corner itself is gone.
    expect(corner).toHaveLength(2 + 13);
    expect(inMetres(corner[1])).toEqual([-trim, 0]);
    // Halfway along the curve each leg weighs a quarter of the trim: 1.25 m for a trim of 5.
    expect(inMetres(corner[7])).toEqual([-trim / 4, trim / 4]);
    expect(inMetres(corner[13])).toEqual([0, trim]);
  });

  test('that shrinks as the car comes up to the corner', () => {
    const corner = roundedLine(line([-2, 0], [0, 0], [0, 30]));
    expect(inMetres(corner[1])).toEqual([-0.5, 0]);
  });

  test('unless it is a bend, a U-turn or squeezed between corners', () => {
    for (const degrees of [44.9, 110.1, 180]) {
      const sharp = line([0, 0], [40, 0], turned(degrees));
      expect(roundedLine(sharp)).toBe(sharp);
    }
    // The middle leg of 7 m is under the minimum of 8, and neither corner has it as an end leg.
    const squeezed = line([0, 0], [20, 0], [20, 7], [40, 7]);
    expect(roundedLine(squeezed)).toBe(squeezed);
  });
});

test('samples on a straight road go, one at a time', () => {
  const kept = straightJoinSamples(line([0, 0], [40, 0], [44, 0], [48, 0], [90, 0]));
  // 40 goes, so 44 must stay although it is just as straight; then 48 may go.
  expect(kept.map(point => inMetres(point)[0])).toEqual([0, 44, 90]);
  const apart = line([0, 0], [7, 0], [14, 0]);
  expect(straightJoinSamples(apart)).toBe(apart);
});

describe('a feature', () => {
  const corner = line([-20, 0], [0, 0], [0, 20]);
  const straight = line([0, 0], [50, 0]);
  const feature = (geometry: unknown) => ({type: 'Feature', properties: {part: 1}, geometry}) as Feature;

  test('keeps everything but its turns', () => {
    const given = feature({type: 'MultiLineString', coordinates: [straight, corner]});
    const shown = passengerRouteFeature(given) as Feature<MultiLineString>;
    expect(shown.properties).toBe(given.properties);
    expect(shown.geometry.coordinates[0]).toBe(straight);
    expect(shown.geometry.coordinates[1]).toHaveLength(15);
    expect(
      (passengerRouteFeature(feature({type: 'LineString', coordinates: corner})) as Feature<LineString>).geometry
        .coordinates,
    ).toHaveLength(15);
  });

  // Several of these contain a corner that would be rounded, so it is the guard that keeps them:
  // 85 degrees is already too far north, and the jump spans 181.05 degrees.
  test.each([
    ['nothing to round', feature({type: 'MultiLineString', coordinates: [straight]})],
    ['a height', feature({type: 'LineString', coordinates: corner.map(point => [...point, 5])})],
    ['a pole', feature({type: 'LineString', coordinates: [...corner, [24, 85]]})],
    ['a jump around the world', feature({type: 'LineString', coordinates: [...corner, [-156.3, 42]]})],
    ['a point', feature({type: 'Point', coordinates: corner[0]})],
    ['no geometry', {type: 'Feature'}],
    ['no feature', null],
  ])('with %s comes back itself', (_, given) => {
    expect(passengerRouteFeature(given)).toBe(given);
  });
});

/*
 * Checks the sun's altitude at fixed moments, then the weights built on it, from the fade between
 * two altitudes to the small lift of a dark scene.
 */
import {expect, test} from 'vitest';
import {
  plovdivDaylightVisibilityWeight,
  plovdivDaylightWeight,
  plovdivSolarAltitude,
  sceneAppearanceWeight,
} from './daylight-weight.ts';

test('the sun stands where the almanac puts it', () => {
  expect(plovdivSolarAltitude(Date.UTC(2025, 5, 21, 10, 23))).toBeCloseTo(71.32, 2);
  expect(plovdivSolarAltitude(new Date(Date.UTC(2025, 0, 1)))).toBeCloseTo(-62.37, 2);
  // Moments before 1970 are negative, and a plain remainder would give a negative minute of the
  // day; the altitude wraps it into the day first.
  expect(plovdivSolarAltitude(Date.UTC(1969, 5, 21, 10, 23))).toBeCloseTo(71.3, 0);
  expect(plovdivSolarAltitude(Number.NaN)).toBeNull();
  expect(plovdivSolarAltitude(1e20)).toBeNull();
});

test('daylight fades in between civil twilight and a high sun', () => {
  const noon = Date.UTC(2025, 5, 21, 10, 23);
  expect(plovdivDaylightWeight(noon)).toBe(1);
  expect(plovdivDaylightVisibilityWeight(noon)).toBe(0.065);
  expect(plovdivDaylightWeight(Date.UTC(2025, 0, 1))).toBe(0);
  expect(plovdivDaylightWeight(Number.NaN)).toBe(0);

  // The fade runs from −6° to 12°, so 3° gives (3 + 6) / 18 = 0.5, which the smoothing leaves at
  // 0.5.
  const atThreeDegrees = whenAltitudeIs(3, Date.UTC(2025, 0, 15, 10), Date.UTC(2025, 0, 15, 16));
  expect(plovdivDaylightWeight(atThreeDegrees)).toBeCloseTo(0.5, 4);
});

test('daylight lifts a dark scene a little and a light one not at all', () => {
  expect(sceneAppearanceWeight(1, 0)).toBe(1);
  expect(sceneAppearanceWeight(1, 1)).toBe(1);
  expect(sceneAppearanceWeight(0, 1)).toBe(0.065);
  expect(sceneAppearanceWeight(Number.NaN, 5)).toBe(0.065);
});

/**
 * Halves the span until at most 10 ms remain, keeping `early` above the altitude and `late` at or
 * below it. The sun must sink through that altitude between the two moments.
 */
function whenAltitudeIs(altitude: number, above: number, below: number): number {
  let [early, late] = [above, below];
  while (late - early > 10) {
    const middle = (early + late) / 2;
    if ((plovdivSolarAltitude(middle) ?? 0) > altitude) early = middle;
    else late = middle;
  }
  return early;
}

/*
 * Checks the theme's weight and materials, then the lighting they are used with. The light and
 * dark tables are paired by index alone, so their names must agree in order. The lighting tests
 * share one set of directions: the key light found by the satin test is the same one the
 * world-light test derives from its angles.
 */
import {Matrix4, Vector3} from 'three';
import {describe, expect, test} from 'vitest';
import {
  GRAPHITE_MATERIALS,
  graphiteDiffuseCoefficients,
  graphiteMaterials,
  graphiteSatinResponse,
} from '../style/graphite-materials.ts';
import {SOFT_LIGHT_MATERIALS, sceneThemeMaterial, sceneThemeWeight} from './scene-theme.ts';
import {PASSENGER_RIM_LIGHT, passengerLocalLightDirection} from './world-light.ts';

test('a theme weight is a share of daylight, and dark when it is no number', () => {
  // Infinity is no finite number and counts as dark, while 1.2 is merely clamped to 1.
  expect([Number.NaN, Number.POSITIVE_INFINITY, undefined, -0.5, 1.2].map(sceneThemeWeight)).toEqual([0, 0, 0, 0, 1]);
});

describe('materials', () => {
  test('pair by index in all three tables', () => {
    const names = SOFT_LIGHT_MATERIALS.map(({name}) => name);
    expect(GRAPHITE_MATERIALS.map(({name}) => name)).toEqual(names);
    expect(graphiteMaterials(true).map(({name}) => name)).toEqual(names);
  });

  test('mix between shared records', () => {
    const ground = GRAPHITE_MATERIALS[0];
    // `toBe` asks for the very same object: at both ends no new record is made.
    expect(sceneThemeMaterial(ground, 0, 0)).toBe(ground);
    expect(sceneThemeMaterial(ground, 0, 1)).toBe(SOFT_LIGHT_MATERIALS[0]);
    // The table holds 12 materials, so 12 is the first index past its end.
    expect(sceneThemeMaterial(ground, 12, 0.5)).toBeNull();
    expect(sceneThemeMaterial(undefined, 0, 0.5)).toBeNull();

    const half = sceneThemeMaterial(ground, 0, 0.5);
    // Each channel lies midway between the two tables: red is (0.06 + 0.736) / 2 = 0.398.
    [0.398, 0.4055, 0.416].forEach((channel, i) => {
      expect(half?.color[i]).toBeCloseTo(channel, 10);
    });
    expect(half?.roughness).toBeCloseTo(1.05);
    expect(half?.satinRoughness).toBeCloseTo(0.84);
    expect(half?.coat).toBeCloseTo(0.015);
  });
});

describe('lighting', () => {
  // The pairs fit the Oren–Nayar terms: roughness 1 gives 1 − 0.5 / 1.33 and 0.45 / 1.09. No
  // number and a negative one act as 0, and 2 gives the values of π/2.
  test.each([
    [1, 0.62406, 0.412844],
    [Number.NaN, 1, 0],
    [-1, 1, 0],
    [2, 0.558983, 0.434164],
  ])('diffuse coefficients of roughness %d', (roughness, a, b) => {
    const pair = graphiteDiffuseCoefficients(roughness);
    expect(pair[0]).toBeCloseTo(a, 6);
    expect(pair[1]).toBeCloseTo(b, 6);
  });

  const up = [0, 0, 1];
  const key = [-0.395409, 0.395409, 0.829038];
  // The key direction reflected about `up`: x and y change sign and z stays, which is where a
  // mirror would send the light.
  const mirrored = [0.395409, -0.395409, 0.829038];

  test('satin shines back from the mirrored side, within its cap', () => {
    expect(graphiteSatinResponse(up, key, mirrored, 0.82, 0.016)).toBeCloseTo(0.011299, 6);
    // The last argument is 62.5 times larger than above, but the response only about three times,
    // because it is limited.
    expect(graphiteSatinResponse(up, key, mirrored, 0.82, 1)).toBeCloseTo(0.03531, 5);
    expect(graphiteSatinResponse(up, [0, 0, -1], mirrored, 0.82, 1)).toBe(0);
    // A viewer below the surface gets nothing, just as a light below it gives nothing.
    expect(graphiteSatinResponse(up, key, [0, 1, -0.1], 0.82, 1)).toBe(0);
    expect(graphiteSatinResponse(up, key, [0, 1], 0.82, 1)).toBe(0);
    expect(graphiteSatinResponse(up, key, mirrored, Number.NaN, 1)).toBe(0);
  });

  test('world lights turn against the car, and scale and place do not matter', () => {
    const still = passengerLocalLightDirection(new Vector3(), new Matrix4());
    expect(still.toArray().map(value => Number(value.toFixed(6)))).toEqual(key);

    // The inverse turns the light by −90°, taking (x, y) to (y, −x). Directions ignore the
    // position, and normalising removes the scale of 3.
    const quarter = new Matrix4()
      .makeRotationZ(Math.PI / 2)
      .scale(new Vector3(3, 3, 3))
      .setPosition(5, 6, 7)
      .invert();
    const turned = passengerLocalLightDirection(new Vector3(), quarter);
    expect(turned.toArray().map(value => Number(value.toFixed(6)))).toEqual([0.395409, 0.395409, 0.829038]);

    expect(PASSENGER_RIM_LIGHT.azimuth).toBe(45);
    const rim = passengerLocalLightDirection(new Vector3(), new Matrix4(), PASSENGER_RIM_LIGHT);
    // From azimuth 45 and polar 60: sin 60° · sin 45° = 0.612372, and cos 60° = 0.5.
    expect(rim.toArray().map(value => Number(value.toFixed(6)))).toEqual([0.612372, -0.612372, 0.5]);
  });
});

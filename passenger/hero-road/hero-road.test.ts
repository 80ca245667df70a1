/*
 * Pins the canvas pixel ratio for given windows and devices, and the shader edits that fade a
 * road, all without a WebGL context.
 */
import {MeshStandardMaterial, ShaderLib} from 'three';
import {expect, test} from 'vitest';
import {fadeHeroRoad, heroPresentationPixelRatio, roadFocus} from './hero-road.ts';

const ordinary = {cores: 8, memory: 8, saveData: false};

// The whole phone screen has 390 x 844 = 329160 pixels, and sqrt(1250000 / 329160) = 1.9487 is
// below the requested 2. The window that saves data would get 0.64, but stops at the floor of
// 0.75.
test.each([
  ['a phone', {width: 390, height: 300, pixelRatio: 3, ...ordinary}, 2],
  ['a weak phone', {width: 390, height: 300, pixelRatio: 3, ...ordinary, cores: 4}, 1.25],
  ['a phone that keeps its memory to itself', {width: 390, height: 300, pixelRatio: 3, cores: 8, memory: 0}, 2],
  ['the whole screen of a phone', {width: 390, height: 844, pixelRatio: 3, ...ordinary}, 1.9487],
  ['a coarse screen', {width: 800, height: 600, pixelRatio: 0.8, ...ordinary}, 1.5],
  ['a large window', {width: 1920, height: 1080, pixelRatio: 1, ...ordinary}, 0.7764],
  ['a large window that saves data', {width: 1920, height: 1080, pixelRatio: 1, saveData: true}, 0.75],
  ['no window yet', {width: 0, height: 0, pixelRatio: 3, ...ordinary}, 2],
])('the canvas on %s', (_, size, ratio) => {
  expect(heroPresentationPixelRatio(size)).toBeCloseTo(ratio, 4);
});

test('a road fades around a focus that moves without a new shader', () => {
  const road = fadeHeroRoad(new MeshStandardMaterial(), {focus: 3});
  const {vertexShader, fragmentShader} = ShaderLib.physical;
  const shader = {vertexShader, fragmentShader, uniforms: {} as Record<string, {value: number}>};
  road.onBeforeCompile(shader as never, null as never);
  // Set after the compile hook has run: the uniform must be the very holder that roadFocus
  // returns, or the fade would stay at 3.
  roadFocus(road).value = 7;
  expect(shader.uniforms['uHeroRoadFocus']?.value).toBe(7);
  expect(shader.vertexShader).toContain('vHeroRoad = (');
  expect(shader.fragmentShader).toMatch(/diffuseColor\.a \*=[^;]+;\n#include <opaque_fragment>/);
  // Both hooks have the same source text, so without distinct keys three.js would share one
  // program between the two fades.
  expect(road.customProgramCacheKey()).not.toBe(
    fadeHeroRoad(new MeshStandardMaterial(), {lateral: false}).customProgramCacheKey(),
  );
});

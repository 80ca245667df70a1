/*
 * Checks the atmosphere layer in two ways. The pure functions for grade strength, focal row and
 * inverse view are compared with worked numbers. The layer itself runs against a recording WebGL
 * context and a stub map, where the tests count draws, read uniforms and look at the order of
 * calls. One shared camera matrix serves both the geometry test and the layer's frames.
 */
import {mat4, vec4} from 'gl-matrix';
import type {CustomRenderMethodInput} from 'maplibre-gl';
import {expect, test, vi} from 'vitest';
import {recordingGl} from '../layer/gl.fixture.ts';
import {mercator} from '../layer/local-metre-frame.ts';
import type {RendererMap} from '../types.ts';
import {atmosphereLayer, atmosphericViewMatrix, passengerGradeFocalRow, passengerScreenGrade} from './atmosphere.ts';

test('only close, tilted views of the night are graded', () => {
  // Both ramps are just full: (18 - 15.9) / 2.1 = 1 and (48 - 14) / 34 = 1.
  expect(passengerScreenGrade(18, 48, 0)).toBe(1);
  // The smoothed ramps give about 0.536 for the zoom and 0.456 for the pitch; half a day's theme
  // halves their product to 0.1221.
  expect(passengerScreenGrade(17, 30, 0.5)).toBeCloseTo(0.1221, 4);
  // Each row spoils one input and leaves the others good: zoom at the foot of its ramp, pitch
  // likewise, full day, and a zoom that is no number.
  for (const [zoom, pitch, theme] of [
    [15.9, 60, 0],
    [18, 14, 0],
    [18, 48, 1],
    [Number.NaN, 48, 0],
  ] as const) {
    expect(passengerScreenGrade(zoom, pitch, theme)).toBe(0);
  }
});

test('the grade is measured from the part of the map that no panel covers', () => {
  expect(passengerGradeFocalRow({top: 100, bottom: 300}, 800)).toBe(0.25);
  // 500 / 800 would be 0.625, so the limit of 0.38 applies. The next two cases have no usable
  // height or bottom and fall back to 0.
  expect(passengerGradeFocalRow({top: 0, bottom: 500}, 800)).toBe(0.38);
  expect(passengerGradeFocalRow({top: 0, bottom: 500}, 0)).toBe(0);
  expect(passengerGradeFocalRow({top: 0}, 800)).toBe(0);
});

const center = {lng: 24.75, lat: 42.14};
const [x, y] = mercator([center.lng, center.lat]);
/**
 * The length of the parallel through the centre, and so the metres in one Mercator unit there.
 */
const WORLD = 40_075_016.686 * Math.cos((center.lat * Math.PI) / 180); // metres

/** A camera 300 m over a point south of the centre that looks north over it. */
function mainMatrix(): mat4 {
  // These steps act on a point in reverse order: it is moved to the centre, scaled to metres, seen
  // by the camera and then projected. Mercator y grows southwards, so the eye at y = 300 is south
  // of the centre.
  const main = mat4.perspective(new Float64Array(16), 0.7, 0.5, 1, 5000);
  mat4.multiply(main, main, mat4.lookAt(new Float64Array(16), [0, 300, 300], [0, 0, 0], [0, 0, 1]));
  mat4.scale(main, main, [WORLD, WORLD, WORLD]);
  return mat4.translate(main, main, [-x, -y, 0]);
}

test('clip space leads back to metres around the centre', () => {
  const main = mainMatrix();
  const view = atmosphericViewMatrix(main, center);
  // A point 200 m east, 900 m north and 10 m up. The result is homogeneous, hence the division by
  // `w` below.
  const clip = vec4.transformMat4(new Float64Array(4), [x + 200 / WORLD, y - 900 / WORLD, 10 / WORLD, 1], main);
  const [east = 0, south = 0, up = 0, w = 0] = vec4.transformMat4(new Float64Array(4), clip, view ?? main);
  for (const [metres, expected] of [
    [east, 200],
    [south, -900],
    [up, 10],
  ] as const) {
    expect(metres / w).toBeCloseTo(expected, 1);
  }

  // Three refusals: a latitude beyond 85, a matrix of zeros that has no inverse, and a copy of the
  // good matrix with one NaN in it.
  expect(atmosphericViewMatrix(main, {...center, lat: 86})).toBeNull();
  expect(atmosphericViewMatrix(new Float64Array(16), center)).toBeNull();
  expect(atmosphericViewMatrix(Float64Array.from(main).fill(Number.NaN, 3, 4), center)).toBeNull();
});

/** The layer on a map that looks at the close city by night. */
function air(options: Parameters<typeof atmosphereLayer>[1], overrides: Record<string, unknown> = {}, pitch = 50) {
  const context = recordingGl({getParameter: () => [true, true, true, true], ...overrides});
  const map = {
    // 1600 device pixels at a ratio of 2 make 800 CSS pixels, the unit of the padding. The focal
    // row is then (300 - 100) / 800 = 0.25.
    getCanvas: () => ({height: 1600}),
    getCenter: () => center,
    getPadding: () => ({top: 100, bottom: 300}),
    getPitch: () => pitch,
    getPixelRatio: () => 2,
    getZoom: () => 18,
  } as unknown as RendererMap;
  const onFailure = vi.fn();
  const layer = atmosphereLayer(onFailure, options);
  layer.onAdd(map, context.gl);
  const frame = {defaultProjectionData: {mainMatrix: mainMatrix()}} as unknown as CustomRenderMethodInput;
  return {...context, onFailure, draw: () => layer.render(context.gl, frame)};
}

test('it draws while the map shows a close 3D city, and nothing is hazed twice', () => {
  let shown = true;
  const grade = air({screenGrade: () => shown});
  grade.draw();
  expect([grade.count('drawArrays'), grade.uniform('focalRow')]).toEqual([1, 0.25]);
  // The callback is asked again on each frame, so the count of draws stays at 1.
  shown = false;
  grade.draw();
  expect(grade.count('drawArrays')).toBe(1);

  // The first draws at a pitch of 50. The second is a degree short of the 30 that haze needs, and
  // in the third the surfaces' own haze brings the strength to 0.
  const hazes = [air({}), air({}, {}, 29), air({isSurfaceAtmosphereReady: () => true})];
  for (const {draw} of hazes) draw();
  expect(hazes.map(({count}) => count('drawArrays'))).toEqual([1, 0, 0]);
});

test("the renderer's own frame gets its scissors back", () => {
  // In the renderer's pass the layer doesn't save the whole state, so it has to turn the scissor
  // test back on itself, last of all.
  const {draw, calls} = air({screenGrade: () => true, rendererPass: true}, {isEnabled: () => true});
  draw();
  expect(calls.slice(-2)).toEqual([
    ['bindVertexArray', null],
    ['enable', 'SCISSOR_TEST'],
  ]);
});

// The first failure strikes in `onAdd`, the second in the middle of a frame; both must release
// what was made.
test.each([
  ['createBuffer', () => null, 'Atmosphere buffer allocation failed'],
  [
    'drawArrays',
    () => {
      throw new Error('lost');
    },
    'lost',
  ],
])('a refused %s is reported once, and the map goes on without air', (call, answer, message) => {
  const {draw, onFailure, count} = air({screenGrade: () => true}, {[call]: answer});
  draw();
  // By now the layer holds no GPU objects, so this frame returns early and neither reports nor
  // deletes a second time.
  draw();
  expect(onFailure.mock.calls).toEqual([[expect.objectContaining({message})]]);
  expect([count('deleteProgram'), count('deleteVertexArray')]).toEqual([1, 1]);
});

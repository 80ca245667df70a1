/*
 * Checks the order and the masks of the draws that paint ground and kerbs. A helper packs, uploads
 * and draws a small scene on a recorded context, then replays the mask calls so that each draw
 * carries the colour and depth writes in force. One test covers kerbs that are settled through the
 * depth buffer, the other the plain painting used where that buffer can't serve.
 */
import {expect, test} from 'vitest';
import {recordingGl} from '../layer/gl.fixture.ts';
import {CENTRE, road, square} from './ground.fixture.ts';
import {SurfaceDrawing} from './surface-drawing.ts';
import {worldSurfaceGeometry} from './world-surface-geometry.ts';

/**
 * North is the smaller number, as y grows southwards in these metres.
 */
const BOUNDS = {west: -100, east: 100, north: -100, south: 100};
const STREET = road([
  [-50, 0],
  [50, 0],
]);
const FOOTWAY = road(
  [
    [0, -50],
    [0, 50],
  ],
  {class: 'path', width_m: 2},
  {},
  'paths',
);

/** What each draw writes, and which vertices of the kerbed range it takes. */
function drawn({bits = 24, depthRange = [0, 0.9] as number[] | null} = {}) {
  const {gl, calls, forget} = recordingGl({getParameter: (name: string) => (name === 'DEPTH_BITS' ? bits : true)});
  const drawing = new SurfaceDrawing(gl, {relief: true, regional: false, operationalDriver: false});
  const batch = worldSurfaceGeometry([square('parks', 30), FOOTWAY, STREET], CENTRE, {clipBounds: BOUNDS});
  drawing.upload(gl, drawing.pack(batch, BOUNDS));
  const rims = calls.findLast(([name, location]) => name === 'vertexAttribPointer' && location === 2)?.at(-1);
  forget();
  const matrix = new Float32Array(16);
  drawing.draw(gl, {matrix, eye: matrix, depthView: matrix, detail: 1, theme: 0, depthRange});

  const writes = {colorMask: true, depthMask: true};
  const draws: {color: boolean; depth: boolean; first: unknown; count: unknown}[] = [];
  for (const [name, ...values] of calls) {
    if (name === 'colorMask' || name === 'depthMask') writes[name] = values[0] === true;
    // Matches drawArraysInstanced too; both take mode, first and count in that order.
    if (!name.startsWith('drawArrays')) continue;
    draws.push({color: writes.colorMask, depth: writes.depthMask, first: values[1], count: values[2]});
  }
  return {draws, batch, rims, ranges: calls.filter(([name]) => name === 'depthRange').map(([, ...range]) => range)};
}

test('who owns a kerb is settled before any is coloured, in the depth that houses leave free', () => {
  const {draws, batch, rims, ranges} = drawn();
  const [ground, ...kerbs] = draws;
  expect(ground).toMatchObject({color: true, depth: true, first: 0, count: batch.reliefStart});
  const coloured = kerbs.findIndex(({color}) => color);
  expect(coloured).toBeGreaterThan(0);
  // Reads as color === (i >= coloured): the passes that write only depth come first, and from the
  // first coloured one on no draw writes depth.
  expect(kerbs.every(({color, depth}, i) => color === i >= coloured && depth === i < coloured)).toBe(true);
  expect(ranges).toEqual([
    [0, 1],
    [0, 0.9],
  ]);

  // Footways lie below streets, and their rims follow all vertices.
  expect(batch.roadStart).toBeGreaterThan(0);
  // First is 0 because the kerbed vertex array already starts at reliefStart.
  expect(kerbs).toContainEqual({color: true, depth: false, first: 0, count: batch.roadStart});
  expect(rims).toBe(batch.vertices.byteLength);
});

test.each([
  ['a house is drawn before the ground', {depthRange: null}],
  ['houses take all of the depth', {depthRange: [0, 1]}],
  ['the depth is too coarse', {bits: 16}],
])('where %s, kerbs are painted in order and leave the depth alone', (_, options) => {
  const {draws, ranges} = drawn(options);
  // An empty list would pass the next check; here the ground and four kerb passes make five draws.
  expect(draws.length).toBeGreaterThan(3);
  expect(draws.every(({color, depth}) => color && !depth)).toBe(true);
  expect(ranges).toEqual([]);
});

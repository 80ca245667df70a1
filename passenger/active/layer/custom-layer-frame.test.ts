/*
 * Tests the matrices that carry local metres into the renderer's frame, and the saving and
 * restoring of GPU state around a pass. `frame` builds a camera whose position is known, so that
 * the eye can be recovered and compared. `context` keeps GL state in a plain record, which
 * `disturb` spoils between saving and restoring.
 */
import {mat4, vec4} from 'gl-matrix';
import {expect, test} from 'vitest';
import {
  buildingMaterialEyePosition,
  buildingMaterialHeightUnits,
  buildingMaterialViewMatrix,
  restoreBuildingMaterialGlState,
  saveBuildingMaterialGlState,
} from './custom-layer-frame.ts';
import {BUILDING_MATERIAL_UNITS, BUILDING_MATERIAL_WORLD} from './local-metre-frame.ts';

test("heights rise by the renderer's own scale", () => {
  // Fifteen decimals on a number this small still compare about eight significant digits.
  expect(buildingMaterialHeightUnits()).toBeCloseTo(3.3689635e-8, 15);
  expect(buildingMaterialHeightUnits(85)).toBeCloseTo(2.8662622e-7, 14);
  expect([85.5, -90, Number.NaN, Infinity].map(latitude => buildingMaterialHeightUnits(latitude))).toEqual([
    null,
    null,
    null,
    null,
  ]);
});

/** The renderer's two matrices for a camera that stands `eye` local metres from the origin and looks north. */
function frame(eye: [number, number, number]) {
  const height = buildingMaterialHeightUnits() ?? 0;
  const projection = mat4.perspective(new Float64Array(16), 0.7, 0.5, 1, 5000);
  // North is towards smaller y, so the camera looks at the ground 100 m north of where it stands.
  const view = mat4.lookAt(new Float64Array(16), eye, [eye[0], eye[1] - 100, 0], [0, 0, 1]);
  const worldToLocal = mat4.fromScaling(new Float64Array(16), [
    1 / BUILDING_MATERIAL_UNITS,
    1 / BUILDING_MATERIAL_UNITS,
    1 / height,
  ]);
  // gl-matrix multiplies on the right, so a point is first moved by the origin and only then
  // scaled to metres. This undoes the local-to-world matrix, and the tested product comes back to
  // projection times view.
  mat4.translate(worldToLocal, worldToLocal, [-BUILDING_MATERIAL_WORLD[0], -BUILDING_MATERIAL_WORLD[1], 0]);
  const main = mat4.multiply(new Float64Array(16), projection, view);
  return {projection, main: mat4.multiply(main, main, worldToLocal) as Float64Array};
}

test('local metres land where the renderer has them, and the eye where its camera stands', () => {
  const {projection, main} = frame([120, -340, 55]);
  const scratch = new Float64Array(16);
  const output = new Float32Array(16);
  expect(buildingMaterialViewMatrix(main, output, scratch)).toBe(output);
  expect(Array.from(output)).toEqual(Array.from(scratch, Math.fround));

  // The very point the camera looks at, 100 m north of y = -340, so it must fall in the middle of
  // the picture.
  const clip = vec4.transformMat4(vec4.create(), [120, -440, 0, 1], scratch);
  expect([clip[0] / clip[3], clip[1] / clip[3]]).toEqual([expect.closeTo(0, 5), expect.closeTo(0, 5)]);

  const eye = buildingMaterialEyePosition(projection, scratch, new Float64Array(3));
  expect(Array.from(eye ?? [])).toEqual([120, -340, 55].map(metres => expect.closeTo(metres, 3)));
});

test('what is no matrix answers null and writes nothing', () => {
  const {main, projection} = frame([0, 0, 50]);
  const output = new Float32Array(16).fill(7);
  const scratch = new Float64Array(16).fill(7);
  // Spoils one entry only, since a single NaN is enough to refuse the matrix.
  const broken = Float64Array.from(main).fill(Number.NaN, 3, 4);
  for (const [matrix, height] of [
    [null, 1],
    [main.slice(1), 1],
    [broken, 1],
    [main, 0],
    [main, -1],
    [main, null],
  ] as const) {
    expect(buildingMaterialViewMatrix(matrix, output, scratch, height)).toBeNull();
  }
  // Holds because every refusal above comes before the first write.
  expect([...output, ...scratch].every(value => value === 7)).toBe(true);
  // Finite in 64 bits but beyond the range of a 32-bit float, so the rounded copy holds
  // infinities. This refusal comes after writing, hence no shared arrays here.
  expect(buildingMaterialViewMatrix(main.map(value => value * 1e40))).toBeNull();
  // Zeros pass as sixteen finite numbers; it is the inversion that fails, first of the projection,
  // then of the view.
  expect(buildingMaterialEyePosition(new Float64Array(16), main)).toBeNull();
  expect(buildingMaterialEyePosition(projection, new Float64Array(16))).toBeNull();
});

/** A context that remembers the state of a pass; names that are left out do not exist on it. */
function context(missing: string[] = []) {
  // Each GL constant on the fake is its own name, so the same string finds the value here.
  const state: Record<string, unknown> = {
    CURRENT_PROGRAM: null,
    VERTEX_ARRAY_BINDING: 'vao',
    ARRAY_BUFFER_BINDING: 'buffer',
    BLEND: true,
    DEPTH_TEST: false,
    CULL_FACE: false,
    POLYGON_OFFSET_FILL: true,
    STENCIL_TEST: true,
    SCISSOR_TEST: false,
    DEPTH_WRITEMASK: true,
    DEPTH_FUNC: 515,
    COLOR_WRITEMASK: [true, true, true, false],
    POLYGON_OFFSET_FACTOR: 1,
    POLYGON_OFFSET_UNITS: 2,
    BLEND_EQUATION_RGB: 3,
    BLEND_EQUATION_ALPHA: 4,
    BLEND_SRC_RGB: 5,
    BLEND_DST_RGB: 6,
    BLEND_SRC_ALPHA: 7,
    BLEND_DST_ALPHA: 8,
  };
  const set =
    (...names: string[]) =>
    (...values: unknown[]) =>
      void names.forEach((name, i) => {
        state[name] = values[i];
      });
  const gl = {
    ...Object.fromEntries(
      Object.keys(state)
        .filter(name => !missing.includes(name))
        .map(name => [name, name]),
    ),
    getParameter: (name: string) => state[name],
    isEnabled: missing.includes('isEnabled') ? undefined : (name: string) => state[name],
    enable: (name: string) => set(name)(true),
    disable: (name: string) => set(name)(false),
    useProgram: set('CURRENT_PROGRAM'),
    bindVertexArray: set('VERTEX_ARRAY_BINDING'),
    bindBuffer: (_: unknown, buffer: unknown) => set('ARRAY_BUFFER_BINDING')(buffer),
    depthMask: set('DEPTH_WRITEMASK'),
    depthFunc: set('DEPTH_FUNC'),
    // Four arguments become one array, the shape in which the mask is read back.
    colorMask: (...mask: boolean[]) => set('COLOR_WRITEMASK')(mask),
    polygonOffset: set('POLYGON_OFFSET_FACTOR', 'POLYGON_OFFSET_UNITS'),
    blendEquationSeparate: set('BLEND_EQUATION_RGB', 'BLEND_EQUATION_ALPHA'),
    blendFuncSeparate: set('BLEND_SRC_RGB', 'BLEND_DST_RGB', 'BLEND_SRC_ALPHA', 'BLEND_DST_ALPHA'),
  } as unknown as WebGL2RenderingContext;
  const disturb = () => {
    // Every entry changes, so whatever is not restored shows. The null program turns into 'other'
    // too, and must come back as null rather than be skipped.
    for (const name of Object.keys(state)) state[name] = typeof state[name] === 'boolean' ? !state[name] : 'other';
  };
  return {gl, state, disturb};
}

test("a pass leaves the renderer's state exactly as it found it", () => {
  const {gl, state, disturb} = context();
  // A copy, because the calls below write into `state` itself.
  const before = structuredClone(state);
  const saved = saveBuildingMaterialGlState(gl);
  disturb();
  restoreBuildingMaterialGlState(gl, saved);
  expect(state).toEqual(before);
});

test('what a context does not know is neither read nor restored', () => {
  const {gl, state, disturb} = context(['isEnabled', 'POLYGON_OFFSET_UNITS', 'BLEND_DST_RGB']);
  const saved = saveBuildingMaterialGlState(gl);
  disturb();
  restoreBuildingMaterialGlState(gl, saved);
  // The switches stay flipped without `isEnabled`. One unknown value also holds back its whole
  // group: the offset factor is not restored without the units, nor any blend factor without all
  // four, while the blend equations still return.
  expect(state).toMatchObject({
    BLEND: false,
    DEPTH_TEST: true,
    POLYGON_OFFSET_FACTOR: 'other',
    BLEND_SRC_RGB: 'other',
    BLEND_EQUATION_RGB: 3,
    DEPTH_FUNC: 515,
  });
});

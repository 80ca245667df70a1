// @vitest-environment happy-dom
import {Vector3} from 'three';
import {expect, test} from 'vitest';
import {LAMP_SPILL_FRONT, LAMP_SPILL_REAR, lampGroundLight, paintLampSpill} from './vehicle-decals.ts';

/** Red and opacity of the pixel at a place on the road, metres from the car's middle. */
function pixel(words: Uint32Array, x: number, z: number) {
  const column = Math.floor(((x + 3.2) / 6.4) * 192);
  // The picture's middle lies 2.1 m before the car's, so row 0 is at z = -5.7.
  const row = Math.floor(((z - 2.1 + 7.8) / 15.6) * 384);
  const word = words[row * 192 + column] ?? 0;
  return {red: word & 255, opacity: word >>> 24};
}

test('two beams lie before the car, a red glow behind it, and nothing under it', () => {
  const light = paintLampSpill(LAMP_SPILL_FRONT, LAMP_SPILL_REAR);
  const beam = pixel(light, 0.49, LAMP_SPILL_FRONT + 0.5);
  expect(beam.red).toBe(218);
  // Half a metre ahead the strength is 0.34 · e^(-0.5/4), about 0.30, and 255 times that is about
  // 77.
  expect(Math.abs(beam.opacity - 77)).toBeLessThan(3);
  expect(pixel(light, -0.49, LAMP_SPILL_FRONT + 0.5).opacity).toBe(beam.opacity);
  // Between the beams only their faint edges add up, to about 9.
  expect(pixel(light, 0, LAMP_SPILL_FRONT + 0.5).opacity).toBeLessThan(12);

  const glow = pixel(light, 0.48, -LAMP_SPILL_REAR - 0.3);
  expect(glow.red).toBe(190);
  expect(Math.abs(glow.opacity - 54)).toBeLessThan(3);

  // Under the car, 7.23 m before the front lamps' start (they end at 7) and 2.71 m behind the
  // rear's (1.65).
  for (const z of [0, 9.5, -5]) expect(pixel(light, 0.48, z).opacity, `${z} m`).toBe(0);
});

test.each([
  ['a longer car', 2.4, 2.3, true],
  ['the usual car', 2.235, 2.235, false],
  ['what is no car', 3, 2.3, false],
])('the lamps of %s', (_, nose, tail, moved) => {
  const spill = lampGroundLight();
  // Making the texture has already raised its version, so only a rise after this counts as a
  // repaint.
  const before = spill.texture.version;
  spill.fitBumpers({min: new Vector3(-1, 0, -tail), max: new Vector3(1, 1.5, nose)});
  expect(spill.texture.version > before).toBe(moved);
  const words = new Uint32Array((spill.texture.image.data as unknown as Uint8Array).buffer);
  // A nose at 2.4 starts the beams at 2.435, beyond this row at about 2.36, which therefore goes
  // dark.
  expect(pixel(words, 0.48, LAMP_SPILL_FRONT + 0.1).opacity > 0).toBe(!moved);
});

/*
 * Packs invented light with `radiancePicture`, reads it with the loader from three.js and compares
 * each number with what went in.
 */
import {DataUtils} from 'three';
import {HDRLoader} from 'three/examples/jsm/loaders/HDRLoader.js';
import {expect, test} from 'vitest';
import {radiancePicture} from './radiance.ts';

test('a picture of light can be read again, in its dark as in its bright places', () => {
  const [width, height] = [300, 2];
  const light = Float32Array.from({length: width * height * 3}, (_, index) => (index < 700 ? 0.25 : (index % 97) ** 2));
  // The copy has a buffer of its own, whereas a Node `Buffer` may be a slice of a larger one.
  const picture = Uint8Array.from(radiancePicture(light, width, height));
  const {data} = new HDRLoader().parse(picture.buffer);
  const worst = light.reduce((most, value, index) => {
    const pixel = Math.floor(index / 3);
    const read = DataUtils.fromHalfFloat((data as Uint16Array)[pixel * 4 + (index % 3)] ?? 0);
    // A pixel's channels share one exponent, so the error is measured against its brightest
    // channel.
    const brightest = Math.max(...light.subarray(pixel * 3, pixel * 3 + 3));
    return Math.max(most, Math.abs(read - value) / brightest);
  }, 0);
  expect(worst).toBeLessThan(0.01);
});

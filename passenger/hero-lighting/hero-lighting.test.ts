/*
 * Tests the car's reflections without a graphics context: the toning of the photograph, the studio
 * scene, the ways loading can fail, and the swap of one environment for another. A tiny picture
 * built in memory replaces the download, and plain objects stand in for renderer and render
 * targets, which works because these paths never draw.
 */
import {type Color, DataUtils, Mesh, MeshStandardMaterial, Scene, Texture, type WebGLRenderTarget} from 'three';
import {expect, test, vi} from 'vitest';
import {heroEnvironmentTexture, loadHeroLighting, makeHeroStudioRig, replaceHeroEnvironment} from './hero-lighting.ts';

/** A picture one pixel high in the uncompressed form of the format; channels share the exponent 2^1. */
function photograph(...pixels: [r: number, g: number, b: number][]): ArrayBuffer {
  const header = `#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y 1 +X ${pixels.length}\n`;
  // The last byte, 129, means a factor of two, so channels are halved before scaling to 255. A
  // value of 1 is stored as 128 and read back as about 1.004, hence the loose comparison below.
  const bytes = pixels.flatMap(channels => [...channels.map(value => Math.round((value * 255) / 2)), 129]);
  return Uint8Array.from([...Buffer.from(header), ...bytes]).buffer;
}

test('a photographed street keeps its brightness and a tenth of its colour', () => {
  const {image} = heroEnvironmentTexture(photograph([1, 0, 0], [0.5, 0.5, 0.5]));
  const values = Array.from(image.data as unknown as Uint16Array, DataUtils.fromHalfFloat);
  // For pure red the grey part is 0.9 * 0.2126 = 0.1913, and red gets a further 0.1 of its own
  // value. Neutral grey passes unchanged, and alpha is 1.
  for (const [index, value] of [0.2913, 0.1913, 0.1913, 1, 0.5, 0.5, 0.5, 1].entries()) {
    expect(values[index]).toBeCloseTo(value, 2);
  }
});

test('the studio stands on its own dark ground, or dimly in a real place', () => {
  const plain = makeHeroStudioRig();
  expect((plain.background as Color).getHexString()).toBe('121718');
  expect(plain.backgroundIntensity).toBe(1);
  expect(makeHeroStudioRig(new Texture()).backgroundIntensity).toBe(0.045);
  expect(plain.children).toHaveLength(5);
});

test.each([
  ['Vehicle reflection environment unavailable', 404, false],
  ['Vehicle scene closed', 200, true],
])('%s', async (reason, status, closed) => {
  const scene = new AbortController();
  const fetcher = vi.fn(async () => {
    // The abort comes while the answer is on its way, and the answer itself succeeds, so it is the
    // check after reading the body that rejects.
    if (closed) scene.abort();
    return new Response(photograph([1, 1, 1]), {status});
  });
  // The empty renderer suffices because both cases fail before anything is baked.
  await expect(loadHeroLighting({} as never, {signal: scene.signal, fetcher})).rejects.toThrow(reason);
});

test('a better environment reaches the finishes that hold the old one, and no others', () => {
  const [old, better, other] = [new Texture(), new Texture(), new Texture()];
  const materials = [old, other].map(envMap => new MeshStandardMaterial({envMap}));
  // Both materials sit in a list on one mesh, so the swap has to look at each entry and not at the
  // mesh as a whole.
  const scene = new Scene().add(new Mesh(undefined, materials));
  const dispose = vi.fn();
  replaceHeroEnvironment(
    scene,
    {texture: old, dispose} as unknown as WebGLRenderTarget,
    {texture: better} as WebGLRenderTarget,
  );
  expect(scene.environment).toBe(better);
  expect(materials.map(({envMap}) => envMap)).toEqual([better, other]);
  expect(dispose).toHaveBeenCalled();
});

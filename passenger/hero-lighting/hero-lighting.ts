import {
  DataTexture,
  DataUtils,
  EquirectangularReflectionMapping,
  HalfFloatType,
  LinearFilter,
  LinearSRGBColorSpace,
  type Material,
  type Mesh,
  PMREMGenerator,
  RGBAFormat,
  type Scene,
  type Texture,
  type WebGLRenderer,
  type WebGLRenderTarget,
} from 'three';
import {HDRLoader} from 'three/examples/jsm/loaders/HDRLoader.js';
import {page} from '../../shared/page-scope.ts';
import {makeHeroStudioRig, STUDIO_BLUR} from './studio-rig.ts';

export {makeHeroStudioRig};

/** A street at night, from which a car gets a trace of the real world between the studio's panels. */
export const HERO_ENVIRONMENT_URL = '/environments/cobblestone-street-night-1k.hdr';

const COLOUR_KEPT = 0.1;

/** The photograph with nearly all of its colour taken out, so that lamps do not tint the paint. */
export function heroEnvironmentTexture(bytes: ArrayBuffer): DataTexture {
  const {width, height, data} = new HDRLoader().parse(bytes);
  const pixels = data as Uint16Array;
  const {fromHalfFloat, toHalfFloat} = DataUtils;
  for (let pixel = 0; pixel < pixels.length; pixel += 4) {
    const read = (channel: number) => fromHalfFloat(pixels[pixel + channel] ?? 0);
    const [r, g, b] = [read(0), read(1), read(2)];
    const grey = (1 - COLOUR_KEPT) * (0.2126 * r + 0.7152 * g + 0.0722 * b);
    [r, g, b].forEach((value, channel) => {
      pixels[pixel + channel] = toHalfFloat(grey + COLOUR_KEPT * value);
    });
  }
  const texture = new DataTexture(pixels, width, height, RGBAFormat, HalfFloatType, EquirectangularReflectionMapping);
  texture.colorSpace = LinearSRGBColorSpace;
  texture.minFilter = LinearFilter;
  texture.magFilter = LinearFilter;
  texture.flipY = true;
  texture.needsUpdate = true;
  return texture;
}

interface LightingOptions {
  signal?: AbortSignal;
  fetcher?: typeof fetch;
}

/** The studio with the photographed street behind it, baked. The caller owns the result. */
export async function loadHeroLighting(
  renderer: WebGLRenderer,
  {signal, fetcher = (...request) => fetch(...request)}: LightingOptions = {},
): Promise<WebGLRenderTarget> {
  const address = page.ostrelAssetUrl?.(HERO_ENVIRONMENT_URL) ?? HERO_ENVIRONMENT_URL;
  const answer = await fetcher(address, signal ? {signal} : {});
  if (!answer.ok) throw new Error('Vehicle reflection environment unavailable');
  const bytes = await answer.arrayBuffer();
  if (signal?.aborted) throw new Error('Vehicle scene closed');

  const street = heroEnvironmentTexture(bytes);
  const studio = makeHeroStudioRig(street);
  const generator = new PMREMGenerator(renderer);
  try {
    return generator.fromScene(studio, STUDIO_BLUR);
  } finally {
    studio.dispose();
    street.dispose();
    generator.dispose();
  }
}

/** Moves a running scene, and every material that holds the old environment itself, onto a better one. */
export function replaceHeroEnvironment(scene: Scene, previous: WebGLRenderTarget, next: WebGLRenderTarget): void {
  scene.environment = next.texture;
  scene.traverse(object => {
    const {material} = object as Mesh;
    for (const own of material ? [material].flat() : []) {
      const reflecting = own as Material & {envMap?: Texture | null};
      if (reflecting.envMap !== previous.texture) continue;
      reflecting.envMap = next.texture;
      reflecting.needsUpdate = true;
    }
  });
  previous.dispose();
}

import {ShaderChunk} from 'three';

/** How the library samples a shadow map around a point: five times, in another direction for every pixel. */
const NOISY = /float phi = interleavedGradientNoise\(\s*gl_FragCoord\.xy\s*\) \* PI2;\s*shadow = \([\s\S]*?\) \* 0\.2;/;

/** Samples lie at most 2.4 texels apart, each blends its four neighbours, and the middle counts most. */
const EVEN = /* glsl */ `
  int reach = int(shadowRadius / 2.5);
  vec2 apart = radius / (float(reach) + 0.5);
  shadow = 0.0;
  for (int x = -reach; x <= reach; x++) {
    for (int y = -reach; y <= reach; y++) {
      float weight = float((reach + 1 - abs(x)) * (reach + 1 - abs(y)));
      shadow += weight * texture(shadowMap, vec3(shadowCoord.xy + vec2(x, y) * apart, shadowCoord.z));
    }
  }
  shadow /= pow(float(reach + 1), 4.0);`;

/**
 * Lets shadows fade evenly. The library's own samples leave a grain, which on a car's door seen from close by looks like
 * dots. It applies to every program compiled from then on.
 */
export function softenShadows(): void {
  ShaderChunk.shadowmap_pars_fragment = ShaderChunk.shadowmap_pars_fragment.replace(NOISY, EVEN);
}

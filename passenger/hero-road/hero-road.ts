import {LinearMipmapLinearFilter, type MeshStandardMaterial, PlaneGeometry, type ShaderMaterial} from 'three';
import {Reflector} from 'three/examples/jsm/objects/Reflector.js';

export {heroPresentationPixelRatio} from './pixel-ratio.ts';

/*
 * Flat layers lie on each other without flickering when they keep their heights, in metres: the road at -0.015 or lower,
 * its reflection, the car's shadow at -0.006, and the tyres' contacts at 0.
 */
const REFLECTION_HEIGHT = -0.012;

/** Where along the road the car is; the road fades with the distance from it. */
interface RoadFocus {
  value: number;
}

const ALONG = /* glsl */ `(1.0 - smoothstep(4.0, 16.0, abs(vHeroRoad.y - uHeroRoadFocus)))`;
const ACROSS = /* glsl */ `smoothstep(-2.15, -0.95, vHeroRoad.x) * (1.0 - smoothstep(3.4, 5.35, vHeroRoad.x))`;

interface FadeOptions {
  /** Metres along z. Afterwards the scene moves the fade through {@link roadFocus}. */
  focus?: number;
  /** Fades the road's sides too. */
  lateral?: boolean;
}

/** Lets a road, a kerb or a footway end in the scene's own ground, not at an edge. */
export function fadeHeroRoad<Surface extends MeshStandardMaterial>(
  material: Surface,
  {focus = 0, lateral = true}: FadeOptions = {},
): Surface {
  const holder: RoadFocus = {value: focus};
  material.userData['ostrelRoadFocus'] = holder;
  material.transparent = true;
  material.depthWrite = false;
  material.onBeforeCompile = shader => {
    shader.uniforms['uHeroRoadFocus'] = holder;
    shader.vertexShader = shader.vertexShader
      .replace('void main() {', 'varying vec2 vHeroRoad;\nvoid main() {')
      .replace(
        '#include <project_vertex>',
        `#include <project_vertex>
        vec4 heroRoad = vec4(transformed, 1.0);
        #ifdef USE_INSTANCING
          heroRoad = instanceMatrix * heroRoad;
        #endif
        vHeroRoad = (modelMatrix * heroRoad).xz;`,
      );
    shader.fragmentShader = shader.fragmentShader
      .replace('void main() {', 'varying vec2 vHeroRoad;\nuniform float uHeroRoadFocus;\nvoid main() {')
      .replace(
        '#include <opaque_fragment>',
        `diffuseColor.a *= ${lateral ? `${ALONG} * ${ACROSS}` : ALONG};\n#include <opaque_fragment>`,
      );
  };
  material.customProgramCacheKey = () => `ostrel-hero-road-1${lateral ? '-lateral' : ''}`;
  return material;
}

/** The focus of a material that `fadeHeroRoad` has prepared. */
export const roadFocus = (material: MeshStandardMaterial): RoadFocus => material.userData['ostrelRoadFocus'];

const MIRROR_SIZE = 512;

const ROAD_MIRROR = {
  name: 'HeroRoadReflection',
  uniforms: {
    color: {value: null},
    tDiffuse: {value: null},
    textureMatrix: {value: null},
    uHeroReflectionStrength: {value: 1},
    uHeroRoadFocus: {value: 0},
  },
  vertexShader: /* glsl */ `
    uniform mat4 textureMatrix;
    varying vec4 vMirror;
    varying vec3 vWorld;
    varying vec2 vPlane;
    void main() {
      vMirror = textureMatrix * vec4(position, 1.0);
      vWorld = (modelMatrix * vec4(position, 1.0)).xyz;
      vPlane = uv;
      gl_Position = projectionMatrix * viewMatrix * vec4(vWorld, 1.0);
    }`,
  // Five taps of a coarser image, in which a grille or a lamp leaves no single bright dots, stand in for the blur of rough asphalt; it grows with the distance, and more along the view than across.
  fragmentShader: /* glsl */ `
    uniform vec3 color;
    uniform sampler2D tDiffuse;
    uniform float uHeroReflectionStrength;
    uniform float uHeroRoadFocus;
    varying vec4 vMirror;
    varying vec3 vWorld;
    varying vec2 vPlane;
    float within(float border, float at) {
      return smoothstep(0.0, border, at) * smoothstep(0.0, border, 1.0 - at);
    }
    void main() {
      vec2 at = vMirror.xy / vMirror.w;
      float away = abs(vWorld.z - uHeroRoadFocus);
      vec2 blur = vec2(2.2, 3.6) / ${MIRROR_SIZE}.0 * (1.0 + 2.0 * smoothstep(3.0, 16.0, away));
      vec2 wide = vec2(blur.x, 0.0);
      vec2 high = vec2(0.0, blur.y);
      vec3 mirrored = 0.28 * texture2D(tDiffuse, at, 2.0).rgb + 0.18 * (
        texture2D(tDiffuse, at + wide, 2.0).rgb + texture2D(tDiffuse, at - wide, 2.0).rgb +
        texture2D(tDiffuse, at + high, 2.0).rgb + texture2D(tDiffuse, at - high, 2.0).rgb);
      float grazing = pow(1.0 - abs(normalize(cameraPosition - vWorld).y), 3.0);
      float alpha = within(0.10, vPlane.x) * within(0.16, vPlane.y)
        * (1.0 - smoothstep(4.0, 16.0, away)) * (0.018 + 0.11 * grazing) * uHeroReflectionStrength;
      gl_FragColor = vec4(mirrored * color, alpha);
      #include <tonemapping_fragment>
      #include <colorspace_fragment>
    }`,
};

type HeroRoadReflection = Reflector & {
  material: ShaderMaterial & {uniforms: Record<'uHeroReflectionStrength' | 'uHeroRoadFocus', {value: number}>};
};

/** The car's faint mirror image on the asphalt. It is drawn within the scene's own frames; the scene disposes of it. */
export function createHeroRoadReflection(): HeroRoadReflection {
  const reflection = new Reflector(new PlaneGeometry(7.3, 26), {
    textureWidth: MIRROR_SIZE,
    textureHeight: MIRROR_SIZE,
    multisample: 0,
    clipBias: 0.003,
    color: '#ffffff',
    shader: ROAD_MIRROR,
  }) as HeroRoadReflection;
  Object.assign(reflection.getRenderTarget().texture, {generateMipmaps: true, minFilter: LinearMipmapLinearFilter});
  reflection.name = 'Stationary asphalt reflection';
  reflection.rotation.x = -Math.PI / 2;
  reflection.position.set(1.6, REFLECTION_HEIGHT, 7);
  Object.assign(reflection.material, {transparent: true, depthWrite: false});
  return reflection;
}

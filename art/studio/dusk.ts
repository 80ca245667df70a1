/** Runs in the browser: photographs the taxi in a street at dusk. Opened by `studio.ts`. */
import {
  ACESFilmicToneMapping,
  AdditiveBlending,
  BackSide,
  Color,
  CubeCamera,
  DirectionalLight,
  FloatType,
  HalfFloatType,
  Mesh,
  MeshStandardMaterial,
  PerspectiveCamera,
  PlaneGeometry,
  PMREMGenerator,
  PointLight,
  Scene,
  ShaderMaterial,
  SphereGeometry,
  SpotLight,
  type Texture,
  Vector2,
  Vector3,
  WebGLCubeRenderTarget,
  WebGLRenderer,
  WebGLRenderTarget,
} from 'three';
import {Reflector} from 'three/examples/jsm/objects/Reflector.js';
import {EffectComposer} from 'three/examples/jsm/postprocessing/EffectComposer.js';
import {OutputPass} from 'three/examples/jsm/postprocessing/OutputPass.js';
import {FullScreenQuad} from 'three/examples/jsm/postprocessing/Pass.js';
import {TexturePass} from 'three/examples/jsm/postprocessing/TexturePass.js';
import {UnrealBloomPass} from 'three/examples/jsm/postprocessing/UnrealBloomPass.js';
import {loadCar} from './load-car.ts';
import {dice, street} from './street.ts';

export interface DuskShot {
  model: string;
  width: number;
  height: number;
  /** Exposures that are laid over each other, each with other light, lens and mirror. */
  rounds: number;
  camera: [number, number, number];
  aim: [number, number, number];
  /**
   * The vertical angle of view in degrees, as `PerspectiveCamera` takes it.
   */
  field: number;
  exposure: number;
  /** How far the car stands across the street, in radians. */
  turned: number;
}

declare global {
  interface Window {
    photographDusk(shot: DuskShot): Promise<string>;
  }
}

/**
 * GLSL for the sky's colour in a direction. The warm band fades quickly with height and is
 * strongest towards -z, where `west` is 1; on the opposite side it is 0.1, and squared only 0.01.
 * The small addend keeps `normalize` from dividing by zero straight up.
 */
const SKY = `
  vec3 sky(vec3 way) {
    float up = way.y;
    vec3 high = vec3(0.018, 0.034, 0.072);
    vec3 middle = vec3(0.075, 0.125, 0.21);
    vec3 low = vec3(0.72, 0.36, 0.2);
    float west = 0.55 + 0.45 * dot(normalize(vec3(way.x, 0.0, way.z) + 1e-5), vec3(0.1, 0.0, -0.995));
    vec3 colour = mix(middle, high, smoothstep(0.08, 0.6, up));
    return mix(colour, low, exp(-max(up, 0.0) * 9.0) * west * west);
  }`;

/**
 * Seen from inside, hence `BackSide`. The radius of 600 must stay within the reach of both cameras
 * below, 1000 for the probe and 1500 for the picture.
 */
export function skyDome() {
  const material = new ShaderMaterial({
    side: BackSide,
    depthWrite: false,
    vertexShader:
      'varying vec3 way; void main() { way = position; gl_Position = projectionMatrix * modelViewMatrix * vec4(position, 1.0); }',
    fragmentShader: `varying vec3 way; ${SKY} void main() { gl_FragColor = vec4(sky(normalize(way)), 1.0); }`,
  });
  return new Mesh(new SphereGeometry(600, 32, 24), material);
}

/** Wet asphalt: it mirrors the street, the more the flatter one looks at it, and in puddles more than elsewhere. */
function wetRoad(width: number, height: number) {
  const mirror = new Reflector(new PlaneGeometry(8.6, 90), {
    textureWidth: width,
    textureHeight: height,
    clipBias: 0.001,
    multisample: 0,
    shader: {
      name: 'WetRoad',
      uniforms: {
        ripple: {value: new Vector2()},
        color: {value: null},
        tDiffuse: {value: null},
        textureMatrix: {value: null},
      },
      vertexShader: `
        uniform mat4 textureMatrix; varying vec4 place; varying vec3 spot;
        void main() {
          place = textureMatrix * vec4(position, 1.0);
          spot = (modelMatrix * vec4(position, 1.0)).xyz;
          gl_Position = projectionMatrix * modelViewMatrix * vec4(position, 1.0);
        }`,
      fragmentShader: `
        uniform sampler2D tDiffuse; uniform vec2 ripple; varying vec4 place; varying vec3 spot;
        float spread(vec2 at) { return fract(sin(dot(at, vec2(12.99, 78.23))) * 43758.5453); }
        float noise(vec2 at) {
          vec2 cell = floor(at); vec2 part = fract(at); part = part * part * (3.0 - 2.0 * part);
          return mix(mix(spread(cell), spread(cell + vec2(1, 0)), part.x),
            mix(spread(cell + vec2(0, 1)), spread(cell + vec2(1, 1)), part.x), part.y);
        }
        void main() {
          vec3 look = normalize(cameraPosition - spot);
          float fresnel = 0.02 + 0.98 * pow(1.0 - look.y, 5.0);
          float wet = smoothstep(0.3, 0.75, 0.6 * noise(spot.xz * vec2(0.7, 0.35)) + 0.4 * noise(spot.xz * 2.3));
          float grain = 0.75 + 0.5 * noise(spot.xz * 60.0);
          vec2 wave = vec2(noise(spot.xz * vec2(9.0, 5.0)), noise(spot.xz * vec2(7.0, 4.0) + 9.0)) - 0.5;
          vec2 at = place.xy / place.w + (ripple + wave * vec2(0.006, 0.016)) * (1.3 - wet);
          gl_FragColor = vec4(texture2D(tDiffuse, at).rgb * fresnel * (0.35 + 0.65 * wet) * grain, 1.0);
        }`,
    },
  });
  const material = mirror.material as ShaderMaterial;
  // The reflection is added to what is already drawn beneath it, so it has to come after the
  // opaque things and must not hide anything in the depth buffer.
  material.transparent = true;
  material.blending = AdditiveBlending;
  material.depthWrite = false;
  // The plane is made upright and is laid down here. With its length of 90 it runs from z = -75 to
  // 15, a little above height 0 so that it does not flicker against a ground there.
  mirror.rotation.x = -Math.PI / 2;
  mirror.position.set(0, 0.004, -30);
  return mirror;
}

/**
 * Materials already changed. Several meshes can share one, and a second change would dim its soft
 * light to a sixteenth instead of a quarter.
 */
const lessSoft = new WeakSet<MeshStandardMaterial>();

/** The environment gives reflections only: its soft light comes from the changing sky lamp, which casts shadows. */
function reflectionsOnly(material: MeshStandardMaterial) {
  if (lessSoft.has(material)) return;
  lessSoft.add(material);
  // A hook that the material already had still runs, and runs first.
  const before = material.onBeforeCompile;
  material.onBeforeCompile = (shader, renderer) => {
    before.call(material, shader, renderer);
    shader.fragmentShader = shader.fragmentShader.replace(
      '#include <lights_fragment_maps>',
      '#include <lights_fragment_maps>\n#ifdef RE_IndirectDiffuse\n irradiance *= 0.25;\n#endif',
    );
  };
}

async function taxi(model: string) {
  const car = await loadCar(model);
  car.traverse(part => {
    if (!(part instanceof Mesh) || !(part.material instanceof MeshStandardMaterial)) return;
    if (part.material.name.includes('LED')) part.material.emissiveIntensity = 9;
    if (part.material.name.includes('ruby')) part.material.emissiveIntensity = 3;
    reflectionsOnly(part.material);
  });
  return car;
}

// Builds the scene once, then renders it `rounds` times with small random changes and keeps a
// running mean. Soft shadows, blur outside the focus, smooth edges and rough reflections all come
// from that mean, so few rounds leave visible grain. Tone mapping and glow follow once at the end,
// and the picture returns as a data URL.
window.photographDusk = async ({model, width, height, rounds, camera: eye, aim, field, exposure, turned}) => {
  // Without this the browser may clear the canvas before `toDataURL` reads it.
  const renderer = new WebGLRenderer({preserveDrawingBuffer: true});
  renderer.setSize(width, height);
  renderer.shadowMap.enabled = true;
  // The rounds draw all their chance from here in a fixed order, so one more call shifts every
  // later value.
  const random = dice(11);
  const scene = new Scene();
  const town = street();
  scene.add(skyDome(), town);

  const surroundings = new WebGLCubeRenderTarget(512, {type: HalfFloatType});
  const probe = new CubeCamera(0.1, 1000, surroundings);
  probe.position.set(0, 1.1, 1);
  // Taken while only sky and street are in the scene. Were the car added earlier, it would stand
  // round the probe and be mirrored in itself.
  probe.update(renderer, scene);
  scene.environment = new PMREMGenerator(renderer).fromCubemap(surroundings.texture).texture;
  town.traverse(part => {
    if (part instanceof Mesh && part.material instanceof MeshStandardMaterial) reflectionsOnly(part.material);
  });

  const car = await taxi(model);
  car.rotation.y = turned;
  for (const side of [-1, 1]) {
    const glow = new PointLight('#fff0cf', 0.35, 1.5);
    glow.position.set(0, 1.62, 0.02 + side * 0.4);
    // As children of the car these lamps turn with it.
    car.add(glow);
  }
  scene.add(car);
  for (const side of [-1, 1]) {
    const beam = new SpotLight('#eef4ff', 5, 22, 0.42, 0.9, 1.6);
    beam.position.set(side * 0.78, 0.72, 2.2);
    beam.target.position.set(side * 0.9, -0.35, 9);
    // A spotlight's target has to be in the scene too, or its world position is not updated and
    // the beam keeps pointing at the origin.
    scene.add(beam, beam.target);
  }
  const lantern = new SpotLight('#ffe2bd', 260, 30, 0.36, 1, 2);
  lantern.castShadow = true;
  lantern.shadow.mapSize.set(1024, 1024);
  lantern.shadow.normalBias = 0.03;
  lantern.target.position.set(0, 0.6, 0);
  scene.add(lantern, lantern.target);
  const light = new DirectionalLight('#ffffff', 1);
  light.castShadow = true;
  light.shadow.mapSize.set(1024, 1024);
  light.shadow.normalBias = 0.03;
  // The box in which this lamp casts shadows, 16 wide and high. The lamp stands about 30 from the
  // origin, well between `near` and `far`.
  Object.assign(light.shadow.camera, {left: -8, right: 8, top: 8, bottom: -8, near: 1, far: 60});
  scene.add(light);
  const road = wetRoad(width / 2, height / 2);
  scene.add(road);
  // `Reflector` clones the uniforms it is given, so the vector to change in each round is the one
  // in its material.
  const ripple: Vector2 = (road.material as ShaderMaterial).uniforms['ripple']?.value;

  const camera = new PerspectiveCamera(field, width / height, 0.2, 1500);
  const target = new Vector3(...aim);
  const frame = new WebGLRenderTarget(width, height, {type: HalfFloatType});
  // Two targets, because a shader cannot read the texture it is writing to. Full floats keep small
  // shares exact over many rounds.
  const sums = [0, 1].map(() => new WebGLRenderTarget(width, height, {type: FloatType}));
  // One step of the mean. The newer picture is capped at 24, so that a single glaring pixel in one
  // round does not leave a bright speck.
  const blend = new ShaderMaterial({
    uniforms: {older: {value: null as Texture | null}, newer: {value: null as Texture | null}, share: {value: 1}},
    vertexShader: 'varying vec2 at; void main() { at = uv; gl_Position = vec4(position.xy, 0.0, 1.0); }',
    fragmentShader: `uniform sampler2D older, newer; uniform float share; varying vec2 at;
      void main() { gl_FragColor = mix(texture2D(older, at), min(texture2D(newer, at), vec4(24.0)), share); }`,
    depthTest: false,
  });
  const quad = new FullScreenQuad(blend);
  let [older, newer] = sums as [WebGLRenderTarget, WebGLRenderTarget];

  for (let round = 0; round < rounds; round++) {
    // A place in the lens, a place in the pixel, a patch of sky and a ripple of the road.
    const [spread, turn] = [Math.sqrt(random()) * 0.03, random() * 2 * Math.PI];
    // The first `lookAt` sets the lens plane in which the camera is shifted, the second turns it
    // back to the target. What lies at that distance stays sharp, and things nearer or farther
    // blur.
    camera.position.set(...eye);
    camera.lookAt(target);
    camera.translateX(spread * Math.cos(turn));
    camera.translateY(spread * Math.sin(turn));
    camera.lookAt(target);
    // Shifts the picture by up to half a pixel each way, which smooths the edges in the mean.
    camera.setViewOffset(width, height, random() - 0.5, random() - 0.5, width, height);
    camera.updateMatrixWorld();
    // An even choice of height gives an even spread over the half sphere of sky. At a height of
    // 0.6 the level part is 0.8. The 0.08 added below keeps the lamp above the horizon.
    const [height01, way] = [random(), random() * 2 * Math.PI];
    const flat = Math.sqrt(1 - height01 * height01);
    light.position.set(flat * Math.cos(way), height01 + 0.08, flat * Math.sin(way)).multiplyScalar(30);
    // Light from the side of the glow, towards -z, is warmer and stronger: up to 2 instead of 1.1.
    const west = Math.max(0, -Math.sin(way)) * flat;
    light.color.copy(new Color(0.3, 0.42, 0.66).lerp(new Color(1, 0.6, 0.4), west * 0.55));
    light.intensity = 1.1 + 0.9 * west;
    // The sum of two draws favours small shifts. The reach is larger upwards than sideways, which
    // draws reflections out into upright streaks.
    ripple.set((random() + random() - 1) * 0.006, (random() + random() - 1) * 0.035);

    // The lantern wanders within a small box, so its shadows get soft edges.
    lantern.position.set(-6.5 + random() * 1.2, 5.2 + random() * 0.6, 6 + random() * 1.2);

    renderer.setRenderTarget(frame);
    renderer.render(scene, camera);
    blend.uniforms['older'] = {value: older.texture};
    blend.uniforms['newer'] = {value: frame.texture};
    // Shares of 1, 1/2, 1/3 and so on give every round the same weight. The first share of 1 also
    // discards whatever the unused target held.
    blend.uniforms['share'] = {value: 1 / (round + 1)};
    renderer.setRenderTarget(newer);
    quad.render(renderer);
    // After the swap `older` holds the latest mean, also when the loop has ended.
    [older, newer] = [newer, older];
  }

  // Set only now, since the mean has to be taken of linear light. `OutputPass` reads the curve and
  // the exposure from the renderer, and the glow before it starts from light brighter than about
  // 1.1.
  renderer.toneMapping = ACESFilmicToneMapping;
  renderer.toneMappingExposure = exposure;
  const darkroom = new EffectComposer(renderer);
  darkroom.addPass(new TexturePass(older.texture));
  darkroom.addPass(new UnrealBloomPass(new Vector2(width, height), 0.16, 0.5, 1.1));
  darkroom.addPass(new OutputPass());
  darkroom.render();
  return renderer.domElement.toDataURL('image/png');
};

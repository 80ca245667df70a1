// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import {
  ACESFilmicToneMapping,
  BoxGeometry,
  CanvasTexture,
  Color,
  DirectionalLight,
  Float32BufferAttribute,
  FogExp2,
  HemisphereLight,
  type Light,
  type Material,
  MathUtils,
  Mesh,
  MeshBasicMaterial,
  MeshStandardMaterial,
  type PerspectiveCamera,
  PlaneGeometry,
  PointLight,
  RingGeometry,
  type Scene,
  SpotLight,
  SRGBColorSpace,
  type Texture,
  type WebGLRenderer,
} from 'three';
import {HERO_LAMP_ANCHORS} from '../hero-headlamps/hero-headlamps.ts';
import {createHeroRoadReflection, fadeHeroRoad, roadFocus} from '../hero-road/hero-road.ts';
import {createHeroShadows} from '../hero-shadows/hero-shadows.ts';
import {makeAsphalt, makeHeadlightWash} from '../hero-street/hero-street.ts';
import {createWelcomeArchitecture} from './welcome-architecture.ts';
import type {OpeningSample} from './welcome-opening.ts';
import type {ViewPose} from './welcome-phase.ts';

/** The car has lights of its own. */
export const CAR_LAYER = 1;

/** See-through layers write no depth, so they are drawn in this order wherever the camera is. */
const ORDER = {ground: -3, road: -2, mirror: -1, lights: 2};

/**
 * The size on the road onto which the canvas of contactShadow is stretched.
 */
const CONTACT = {width: 3.1, length: 5.8}; // metres
const LENS_TO_LAMP = 0.012; // metres ahead of the lens
const WASH_AHEAD = 7.9; // metres
const CABIN_LIGHT_AT = -0.55; // metres along z

/**
 * Each pair is what paint mixes by daylight, from dark at 0 to light at 1.
 */
const colours = (dark: string, light: string) => ({dark: new Color(dark), light: new Color(light)});
const LOOK = {
  sky: colours('#080a09', '#edf1ee'),
  road: colours('#202729', '#e4ebe6'),
  kerb: colours('#373a39', '#a6b3ab'),
  footway: colours('#151816', '#d6dfd8'),
};

/** What a frame shows of the street around the car. */
interface StreetState {
  /** From 0 in the dark to 1 by day. */
  daylight: number;
  pose: ViewPose;
  /**
   * Its travel shifts all that belongs to the car; its beam and key scale the lamps.
   */
  opening: OpeningSample;
  /** How far the car's door is open at this moment. */
  door: number;
}

export type WelcomeStreet = ReturnType<typeof buildStreet>;

/** The street that the car rolls along, with its lights. `environment` is what the stones reflect. */
export function buildStreet(scene: Scene, renderer: WebGLRenderer, camera: PerspectiveCamera, environment: Texture) {
  renderer.outputColorSpace = SRGBColorSpace;
  renderer.toneMapping = ACESFilmicToneMapping;
  // three skips meshes and lights on layers that the camera does not see, so without this both the
  // car and the lamps from forCar would be missing.
  camera.layers.enable(CAR_LAYER);
  const fog = new FogExp2(LOOK.sky.dark, 0.022);
  scene.fog = fog;

  const forCar = <Lamp extends Light>(lamp: Lamp, at?: [x: number, y: number, z: number]): Lamp => {
    lamp.layers.set(CAR_LAYER);
    if (at) lamp.position.set(...at);
    scene.add(lamp);
    return lamp;
  };
  const carAmbient = forCar(new HemisphereLight('#dce4eb', '#020304', 0.12));
  // The strengths given to the lamps here last only until the first paint, which sets them all
  // anew.
  const key = forCar(new DirectionalLight('#f2f6ff', 1.1), [-4, 5, 5]);
  const shadows = createHeroShadows(scene, renderer, key);
  const fill = forCar(new DirectionalLight('#d9e3ee', 0.18), [3, 1.1, 5]);
  const rim = forCar(new DirectionalLight('#c8dfff', 0.8), [3, 3, -4]);
  // Dark at first: paint raises it with the door, up to 2.4. It reaches 2.8 m.
  const cabin = forCar(new PointLight('#e7f5e2', 0, 2.8, 2), [-0.2, 1.22, CABIN_LIGHT_AT]);
  const ambient = new HemisphereLight('#84949e', '#020304', 0.09);

  const ground = openGround();
  const asphalt = makeAsphalt(document);
  // The road is seen at a flat angle, where plain filtering blurs it; 4 samples at most, fewer
  // where the graphics chip offers fewer.
  asphalt.anisotropy = Math.min(4, renderer.capabilities.getMaxAnisotropy() || 1);
  const stone = (roughness: number, envMapIntensity: number, map: Texture | null = null) =>
    new MeshStandardMaterial({map, roughness, metalness: 0, envMap: environment, envMapIntensity});
  const road = fadeHeroRoad(stone(0.92, 0.025, asphalt));
  // 7.5 m wide around x 1.6, so its edge is at -2.15, where the kerb begins. The kerb ends at
  // -2.31, where the footway begins. Changing one width or place opens a gap unless its neighbour
  // follows. Along z all three run from -40 to 80.
  const roadway = flat(road, [7.5, 120], [1.6, -0.015, 20], ORDER.road);
  roadway.name = 'Stationary night road';
  const reflection = createHeroRoadReflection();
  reflection.renderOrder = ORDER.mirror;
  const kerb = fadeHeroRoad(stone(0.93, 0.02), {lateral: false});
  const kerbstones = block('Stationary kerb', kerb, [0.16, 0.13], [-2.23, 0.045]);
  const footway = fadeHeroRoad(stone(0.99, 0.02), {lateral: false});
  const paving = block('Stationary footway', footway, [2.4, 0.11], [-3.51, 0.04]);

  const architecture = createWelcomeArchitecture(scene);

  const headlights = HERO_LAMP_ANCHORS.map(([x, y, z]) => {
    const light = new SpotLight('#e9ffe3', 62, 19, 0.32, 0.85, 2);
    const side = Math.sign(x);
    const ahead = side < 0 ? 9.8 : 8.6; // metres; the beam on the kerb side reaches further
    light.name = 'Forward headlight';
    light.position.set(x, y, z + LENS_TO_LAMP);
    light.target.position.set(0.9 * side, 0, ahead);
    // The target must be in the scene as well, or three would not update its world position when
    // paint moves it.
    scene.add(light, light.target);
    // Both are resting places along z. paint adds the travel to them each time, so nothing piles
    // up from frame to frame.
    return {light, from: z + LENS_TO_LAMP, ahead};
  });
  // 12 m long around 7.9, so it lies from 1.9 to 13.9 m ahead of the car's middle. It is 3 mm
  // above the contact shadow, and both are above the road at -0.015.
  const wash = flat(glow(makeHeadlightWash(document), 0.15), [7, 12], [0, 0.008, WASH_AHEAD], ORDER.lights);
  wash.name = 'Forward ground light';
  const under = flat(glow(contactShadow()), [CONTACT.width, CONTACT.length], [0, 0.005, 0], ORDER.lights);
  scene.add(ambient, ground, roadway, reflection, kerbstones, paving, wash, under);

  const {uHeroReflectionStrength, uHeroRoadFocus} = reflection.material.uniforms;
  // These are holders with a `value`, not numbers, so paint can write the car's place into all
  // four.
  const focuses = [...[road, kerb, footway].map(roadFocus), uHeroRoadFocus];

  return {
    shadows,

    /** Writes what changes with the light, the view and the car's way. */
    paint({daylight, pose, opening, door}: StreetState): void {
      // 0 or less. Each thing that goes with the car gets its resting place plus this: with -1.8,
      // the beam aimed at 9.8 m points at 8.
      const {travel} = opening;
      const blend = (target: Color, {dark, light}: {dark: Color; light: Color}) =>
        target.lerpColors(dark, light, daylight);
      blend(ground.material.color, LOOK.sky);
      // The alpha of 0 leaves the canvas clear where nothing is drawn, so the page shows behind
      // the street.
      renderer.setClearColor(ground.material.color, 0);
      // Ground and fog share one colour, so that distant things fade into the ground's own tone.
      // It must be copied after the blend above.
      fog.color.copy(ground.material.color);
      fog.density = 0.022 + 0.018 * daylight;
      scene.environmentIntensity = 0.52 + 0.08 * daylight;
      renderer.toneMappingExposure = 0.9 + 0.12 * daylight;

      blend(road.color, LOOK.road);
      // From 0.94 in the dark to 0.56 by day.
      road.opacity = 0.94 - 0.38 * daylight;
      blend(kerb.color, LOOK.kerb);
      kerb.opacity = 0.36 - 0.12 * daylight;
      blend(footway.color, LOOK.footway);
      footway.opacity = 0.12;

      carAmbient.intensity = 0.12 + 0.18 * daylight;
      fill.intensity = 0.18 + 0.08 * daylight;
      ambient.intensity = 0.09 + 0.4 * daylight;
      uHeroReflectionStrength.value = 0.55 - 0.43 * daylight;

      cabin.intensity = 2.4 * door;
      cabin.position.z = CABIN_LIGHT_AT + travel;
      architecture.update({daylight, pose});

      // The view's strength times the opening's: the first frame of the intro has 1 * 0.1.
      const beam = pose.beam * opening.beam;
      for (const {light, from, ahead} of headlights) {
        light.position.z = from + travel;
        light.target.position.z = ahead + travel;
        // By day a tenth is left, 6.2 of 62 at full beam. The wash below keeps even less, 4
        // percent.
        light.intensity = 62 * beam * (1 - 0.9 * daylight);
      }
      wash.material.opacity = 0.62 * beam * (1 - 0.96 * daylight);
      wash.position.z = WASH_AHEAD + travel;
      key.intensity = (1.18 + 0.38 * daylight) * pose.key * opening.key;
      // Only about a third of this lamp follows the opening. At the start, with key 0.28, it has
      // 0.65 + 0.098 of its strength, so the car's outline shows before the key light is up.
      rim.intensity = (0.8 - 0.2 * daylight) * (0.65 + 0.35 * opening.key);

      for (const focus of focuses) focus.value = travel;
      // The car's place and its door both change the shape that throws the shadow, so both are
      // passed on.
      shadows.update({daylight, focus: travel, articulation: door});
      under.material.opacity = 0.32 - 0.1 * daylight;
      under.position.z = travel;
    },
  };
}

function flat<Surface extends Material>(
  material: Surface,
  [width, length]: [number, number],
  at: [x: number, y: number, z: number],
  order = 0,
): Mesh<PlaneGeometry, Surface> {
  const plane = new Mesh(new PlaneGeometry(width, length), material);
  // A plane is built upright and facing +z. This turn lays it face up, with its length along z and
  // the top of its texture towards -z, the car's rear.
  plane.rotation.x = -Math.PI / 2;
  plane.position.set(...at);
  plane.renderOrder = order;
  return plane;
}

/** Dark around the car, and gone before the horizon, whose glow would otherwise end at an edge. */
function openGround(): Mesh<RingGeometry, MeshBasicMaterial> {
  // The ring has 12 steps of 5 m, which give the fade enough corners to run smoothly.
  const reach = 60; // metres
  const shape = new RingGeometry(0, reach, 48, 12);
  const {position} = shape.attributes;
  const colours = Array.from({length: position?.count ?? 0}, (_, corner) => {
    // Measured in the ring's own x and y, which become the road's plane once the mesh is turned
    // below.
    const away = Math.hypot(position?.getX(corner) ?? 0, position?.getY(corner) ?? 0);
    // White, so that the material's colour shows unchanged; the fourth number is the alpha. It is
    // 1 up to 5 m, 0.5 at 32.5 m and 0 at the rim.
    return [1, 1, 1, 1 - MathUtils.smoothstep(away, 5, reach)];
  });
  shape.setAttribute('color', new Float32BufferAttribute(colours.flat(), 4));
  const material = new MeshBasicMaterial({vertexColors: true, transparent: true, depthWrite: false, toneMapped: false});
  const ground = new Mesh(shape, material);
  ground.rotation.x = -Math.PI / 2;
  // 15 mm under the road, so that the two do not lie in one plane.
  ground.position.y = -0.03;
  ground.renderOrder = ORDER.ground;
  return ground;
}

/** A row of stones along the whole road. */
function block(name: string, material: Material, [width, height]: [number, number], [x, y]: [number, number]): Mesh {
  const stones = new Mesh(new BoxGeometry(width, height, 120), material);
  stones.name = name;
  // Same length and middle as the road, so that they end together.
  stones.position.set(x, y, 20);
  stones.renderOrder = ORDER.road;
  return stones;
}

/** Light on the road, or the lack of it: drawn over what lies there, and never in its way. */
const glow = (map: Texture, opacity = 1) =>
  new MeshBasicMaterial({map, opacity, transparent: true, depthWrite: false, toneMapped: false});

/** The dark under the car: a haze, the body, and the four tyres. Places and half sizes in pixels. */
function contactShadow(): CanvasTexture {
  const canvas = document.createElement('canvas');
  // 192 by 384 pixels cover 3.1 by 5.8 m, about 62 pixels a metre across and 66 along.
  canvas.width = 192;
  canvas.height = 384;
  const context = canvas.getContext('2d');
  const darken = (x: number, y: number, width: number, height: number, alpha: number) => {
    // Without a 2D context the canvas stays clear and the car merely lacks this shade.
    if (!context) return;
    const fade = context.createRadialGradient(0, 0, 0.05, 0, 0, 1);
    fade.addColorStop(0, `rgba(0,0,0,${alpha})`);
    fade.addColorStop(0.5, `rgba(0,0,0,${alpha * 0.62})`);
    fade.addColorStop(1, 'rgba(0,0,0,0)');
    // Stretches the unit circle into an ellipse of the given half sizes around x, y. It replaces
    // the previous matrix, so calls do not add up.
    context.setTransform(width, 0, 0, height, x, y);
    context.fillStyle = fade;
    context.fillRect(-1, -1, 2, 2);
  };
  darken(98, 194, 87, 173, 0.38);
  // Laid over the haze, so their alphas combine and the middle is darkest.
  darken(96, 192, 62, 143, 0.94);
  // Tyres sit 56 pixels to each side of the middle and 96 before and behind it, which is about 0.9
  // m and 1.45 m on the road.
  for (const x of [40, 152]) for (const y of [96, 288]) darken(x, y, 13, 22, 0.98);
  const texture = new CanvasTexture(canvas);
  texture.colorSpace = SRGBColorSpace;
  return texture;
}

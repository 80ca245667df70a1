import {
  ACESFilmicToneMapping,
  Box3,
  BoxGeometry,
  CanvasTexture,
  DirectionalLight,
  FogExp2,
  Group,
  HemisphereLight,
  type Material,
  Mesh,
  MeshBasicMaterial,
  MeshStandardMaterial,
  type Object3D,
  PerspectiveCamera,
  PlaneGeometry,
  PointLight,
  Scene,
  SpotLight,
  SRGBColorSpace,
  type Texture,
  Vector3,
  WebGLRenderer,
  type WebGLRenderTarget,
} from 'three';
import {GLTFLoader} from 'three/examples/jsm/loaders/GLTFLoader.js';
import {page} from '../../shared/page-scope.ts';
import {announceGpu} from '../active/map-scene/gpu.ts';
import {bakeStudio} from '../active/vehicle/vehicle-environment.ts';
import {createHeroHeadlamps, HERO_LAMP_ANCHORS} from '../hero-headlamps/hero-headlamps.ts';
import {createHeroRoadReflection, fadeHeroRoad, roadFocus} from '../hero-road/hero-road.ts';
import {createHeroShadows, type HeroShadows} from '../hero-shadows/hero-shadows.ts';
import {makeAsphalt, makeHeadlightWash} from '../hero-street/hero-street.ts';
import {tuneHeroVehicle} from '../hero-vehicle/hero-vehicle.ts';
import {vehicleAxles, vehicleLampAnchors, vehicleRollingRadius} from '../vehicle-extras/vehicle-extras.ts';
import {releaseRenderer} from '../vehicle-inspection/renderer-life.ts';
import {CONTACT_SIZE, ContactShadow} from './contact-shadow.ts';
import type {Pause} from './schedule.ts';
import {compileShadowDepth, compileWith, uploadTextures, type View} from './warming.ts';

/** What a stage holds from its first moment on, to be given back at its end. */
export interface Surface extends View {
  environment: WebGLRenderTarget | null;
  shadows: HeroShadows | null;
  /** The car stands there, and its programs are being compiled or are there already. */
  preparing?: boolean;
  /** Let go of what only helps until the first frame is drawn. */
  releases: (() => void)[];
}

/**
 * See-through layers write no depth and lie within a hand's breadth, so they are drawn in this order wherever the camera
 * is. The car's shadow comes between the mirror and the lights by its own order, 1.
 */
const LAYER = {road: -2, mirror: -1, lights: 2, glass: 3};

const ROLLING_RADIUS = 0.3169; // metres, of the usual car
const LENS_TO_LAMP = 0.012; // metres ahead of the lens

/** Names a moment of the set-up in the page's own performance record. */
export function mark(name: string): void {
  try {
    performance.mark(`kv:boarding:${name}`);
  } catch {
    // A browser without marks builds the stage all the same.
  }
}

export function createRenderer(): Surface {
  mark('build:start');
  const renderer = new WebGLRenderer({alpha: true, antialias: true, powerPreference: 'low-power'});
  renderer.setPixelRatio(Math.min(globalThis.devicePixelRatio || 1, 1.75));
  renderer.setClearColor('#050708', 0);
  renderer.outputColorSpace = SRGBColorSpace;
  renderer.toneMapping = ACESFilmicToneMapping;
  renderer.debug.checkShaderErrors = page.OstrelMapDevelopment === true;
  renderer.domElement.setAttribute('aria-hidden', 'true');
  announceGpu(renderer.getContext());
  const camera = new PerspectiveCamera(30, 1, 0.1, 80);
  return {renderer, scene: new Scene(), camera, environment: null, shadows: null, releases: []};
}

/** Gives back everything that the stage holds on the graphics card, and the context with it. */
export function disposeSurface(surface: Surface): void {
  releaseHelpers(surface);
  surface.shadows?.dispose();
  surface.environment?.dispose();
  releaseRenderer(surface.renderer, surface.scene);
}

function releaseHelpers({releases}: Surface): void {
  for (const release of releases.splice(0)) release();
}

/** The street with the car on it, complete. What changes with the light and the car's movement is named. */
export type Studio = ReturnType<typeof furnish>;

/**
 * Builds the studio in steps that the schedule lays between the page's frames. Colours, strengths and positions that
 * move are written before each frame, so here they are left as they come.
 */
export function* buildStudio(
  surface: Surface,
  loading: Promise<Group>,
  show: () => void,
): Generator<Pause, Studio, void> {
  const {renderer, scene} = surface;
  yield;
  mark('build:renderer');
  const environment = bakeStudio(renderer, 128);
  surface.environment = environment;
  scene.environment = environment.texture;
  scene.fog = new FogExp2('#050708', 0.033);
  yield;
  mark('build:environment');
  const stage = buildStage(surface);
  yield;
  mark('build:lights');
  const road = buildRoad(surface);
  yield;
  mark('build:stage');
  const lamps = buildLamps(road.car);
  yield;
  mark('build:headlights');
  const cabin = buildCabin(road.car);
  show();
  mark('build:lamps');
  const model = yield* placeModel(loading, environment.texture);
  yield;
  mark('build:model-tuned');
  const studio = furnish(surface, {...stage, ...road, ...lamps, ...cabin}, model);
  mark('build:model');
  yield;
  surface.preparing = true;
  yield compileWith(surface, model.root, null);
  yield compileWith(surface, scene, null);
  yield compileWith(surface, scene, road.reflection.getRenderTarget());
  if (stage.key.castShadow) {
    const {compiled, release} = compileShadowDepth(surface);
    surface.releases.push(release);
    yield compiled;
  }
  yield* uploadTextures(surface);
  yield;
  mark('build:compiled');
  return studio;
}

function flat<Surfaced extends Material>(
  material: Surfaced,
  [width, length]: [number, number],
  at: [x: number, y: number, z: number],
  layer = 0,
): Mesh<PlaneGeometry, Surfaced> {
  const plane = new Mesh(new PlaneGeometry(width, length), material);
  plane.rotation.x = -Math.PI / 2;
  plane.position.set(...at);
  plane.renderOrder = layer;
  return plane;
}

/** Light on the road, or the lack of it: drawn over what lies there, and never in its way. */
const glow = (map: Texture) => new MeshBasicMaterial({map, transparent: true, depthWrite: false, toneMapped: false});

function buildStage(surface: Surface) {
  const {scene, renderer} = surface;
  const lamp = (colour: string, ...at: [number, number, number]) => {
    const light = new DirectionalLight(colour);
    light.position.set(...at);
    scene.add(light);
    return light;
  };
  const hemisphere = new HemisphereLight('#d1ded8', '#101813');
  const key = lamp('#f1f6ff', -4.5, 5.8, 2.2);
  const fill = lamp('#edf4f0', 3.4, 2.4, 5.2);
  const rim = lamp('#c9efdb', 4.8, 2.2, -3.8);
  const shadows = createHeroShadows(scene, renderer, key);
  surface.shadows = shadows;
  const ground = flat(new MeshBasicMaterial({toneMapped: false}), [45, 110], [0, -0.03, 20]);
  scene.add(hemisphere, ground);
  return {hemisphere, key, fill, rim, shadows, ground: ground.material};
}

function buildRoad({scene, renderer}: Surface) {
  const asphalt = makeAsphalt(document);
  asphalt.anisotropy = Math.min(4, renderer.capabilities.getMaxAnisotropy() || 1);
  const road = fadeHeroRoad(
    new MeshStandardMaterial({map: asphalt, roughness: 0.92, metalness: 0, envMapIntensity: 0.025}),
  );
  const kerb = fadeHeroRoad(new MeshStandardMaterial({roughness: 0.88}), {lateral: false});
  const kerbstones = new Mesh(new BoxGeometry(0.18, 0.11, 100), kerb);
  kerbstones.position.set(-2.23, 0.02, 20);
  kerbstones.renderOrder = LAYER.road;
  const reflection = createHeroRoadReflection();
  reflection.renderOrder = LAYER.mirror;
  const car = new Group();
  scene.add(flat(road, [7.5, 120], [1.6, -0.02, 20], LAYER.road), reflection, kerbstones, car);
  return {road, kerb, reflection, car, focuses: [roadFocus(road), roadFocus(kerb)]};
}

function buildLamps(car: Group) {
  const headlights = HERO_LAMP_ANCHORS.map(([x, y, z]) => {
    const light = new SpotLight('#f1f6ee', 52, 18, 0.32, 0.92, 2);
    light.position.set(x, y, z + LENS_TO_LAMP);
    light.target.position.set(Math.sign(x) * 0.84, 0, 9.3);
    car.add(light, light.target);
    return light;
  });
  const wash = flat(glow(makeHeadlightWash(document)), [7, 12], [0, 0.009, 7.9], LAYER.lights);
  car.add(wash);
  return {headlights, wash: wash.material};
}

function buildCabin(car: Group) {
  const pool = flat(glow(poolOfLight()), [1.9, 2.1], [-1.25, 0.015, -0.62], LAYER.lights);
  const cabinLight = new PointLight('#fff1d8', 0, 2.8);
  cabinLight.position.set(-0.6, 0.85, -0.7);
  const contacts = new ContactShadow(document);
  const under = flat(glow(contacts), [CONTACT_SIZE.width, CONTACT_SIZE.length], [0, 0.005, 0], LAYER.lights);
  car.add(pool, cabinLight, under);
  return {pool: pool.material, cabinLight, contacts, under: under.material};
}

/** What falls out of the open door onto the pavement. */
function poolOfLight(): CanvasTexture {
  const canvas = document.createElement('canvas');
  canvas.width = 128;
  canvas.height = 128;
  const context = canvas.getContext('2d');
  if (context) {
    const light = context.createRadialGradient(64, 64, 4, 64, 64, 64);
    light.addColorStop(0, '#f4ead5aa');
    light.addColorStop(0.4, '#e6e6c736');
    light.addColorStop(1, '#d8e1ce00');
    context.fillStyle = light;
    context.fillRect(0, 0, 128, 128);
  }
  const texture = new CanvasTexture(canvas);
  texture.colorSpace = SRGBColorSpace;
  return texture;
}

/** Reads a model from the bytes that the page has fetched already, or fetches it. */
export async function loadModel(address: string, bytes: ArrayBuffer | null): Promise<Group> {
  const loader = new GLTFLoader();
  const {scene} = await (bytes
    ? loader.parseAsync(bytes, '')
    : loader.loadAsync(page.ostrelAssetUrl?.(address) ?? address));
  return scene;
}

interface PlacedModel {
  root: Object3D;
  hinge: Object3D;
}

function* placeModel(loading: Promise<Group>, environment: Texture): Generator<Pause, PlacedModel, void> {
  const loaded: {car?: Group} = {};
  yield loading.then(car => {
    loaded.car = car;
  });
  mark('build:model-parsed');
  const {car: root} = loaded;
  const hinge = root?.getObjectByName('OstrelBoardingRearDoor');
  if (!root || !hinge) throw new Error('The boarding model has no rear door hinge');
  tuneHeroVehicle(root, environment);
  return {root, hinge};
}

type Furniture = ReturnType<typeof buildStage> &
  ReturnType<typeof buildRoad> &
  ReturnType<typeof buildLamps> &
  ReturnType<typeof buildCabin>;

/** Stands the car on the street and fits to its measures what depends on them. */
function furnish(surface: Surface, furniture: Furniture, {root, hinge}: PlacedModel) {
  const {car, shadows, headlights, contacts} = furniture;
  const wheels: Object3D[] = [];
  root.traverse(part => {
    if (part.name.startsWith('OstrelBoardingWheel')) wheels.push(part);
    if ([(part as Mesh).material ?? []].flat().some(({transparent}) => transparent)) part.renderOrder = LAYER.glass;
  });
  vehicleLampAnchors(root)?.forEach(([x, y, z], side) => {
    headlights[side]?.position.set(x, y, z + LENS_TO_LAMP);
  });
  const axles = vehicleAxles(root);
  if (axles) contacts.standOn(axles);
  const lamps = createHeroHeadlamps(root, document);
  const corners = cornersOf(root);
  car.add(root);
  shadows.attach(root);
  return {
    ...surface,
    ...furniture,
    hinge,
    wheels,
    lamps,
    /** Of the box around the car where it stands at the kerb. */
    corners,
    rollingRadius: vehicleRollingRadius(root) ?? ROLLING_RADIUS,
    fog: surface.scene.fog as FogExp2,
    release: () => releaseHelpers(surface),
  };
}

function cornersOf(root: Object3D): Vector3[] {
  root.updateMatrixWorld(true);
  const {min, max} = new Box3().setFromObject(root);
  return [min.x, max.x].flatMap(x => [min.y, max.y].flatMap(y => [min.z, max.z].map(z => new Vector3(x, y, z))));
}

/*
 * Sets up a three.js stage that shows one car on a transparent canvas. `place` puts the car at the
 * origin, measures how large the camera sees it and calls `frame`, which fits the camera to the
 * container; `draw` then renders a single picture from the shares of daylight and entrance. `car`
 * and `seen` carry the results of `place` to the other two, and until a car is placed `draw` does
 * nothing. There is no loop here: the caller decides when to draw, and calls `frame` again when
 * the container's size changes.
 */
import {
  ACESFilmicToneMapping,
  Box3,
  DirectionalLight,
  HemisphereLight,
  Mesh,
  MeshBasicMaterial,
  type Object3D,
  OrthographicCamera,
  PlaneGeometry,
  Scene,
  SRGBColorSpace,
  Vector3,
  WebGLRenderer,
} from 'three';
import {bakeStudio} from '../active/vehicle/vehicle-environment.ts';
import {createHeroHeadlamps, type HeroHeadlamps} from '../hero-headlamps/hero-headlamps.ts';
import {makeVehicleInspection, type VehicleInspection} from '../hero-inspection/hero-inspection.ts';
import {heroPresentationPixelRatio} from '../hero-road/pixel-ratio.ts';
import {
  CONTACT_FOOTPRINT,
  vehicleInspectionContacts,
  vehicleInspectionContactTexture,
} from '../vehicle-contact/vehicle-contact.ts';
import {compileAhead, releaseRenderer} from './renderer-life.ts';

export type Presentation = 'finder' | 'studio';

/** A value at the start of the entrance, or at night, and how much it gains until its end, or by day. */
type Gain = readonly [from: number, by: number];

/**
 * `emphasis` and `zoom` follow the entrance; the other gains follow the daylight.
 */
interface View {
  camera: readonly [x: number, y: number, z: number];
  environment: Gain;
  emphasis: Gain;
  beam: Gain;
  contact: Gain;
  zoom: Gain;
}

const VIEWS: Record<Presentation, View> = {
  /** From above, the nose up, as the car lies on a map. */
  finder: {
    camera: [0, 14, -2.4],
    environment: [0.46, 0.1],
    emphasis: [0.72, 0.18],
    beam: [0.58, -0.38],
    contact: [0.36, -0.16],
    zoom: [0.97, 0.03],
  },
  studio: {
    camera: [-6, 6.6, 5.6],
    environment: [0.94, -0.2],
    emphasis: [0.58, 0.42],
    beam: [0.82, -0.54],
    contact: [0.52, -0.27],
    zoom: [0.94, 0.06],
  },
};

/**
 * A negative gain lowers the value: the finder's beam is 0.58 at night and 0.58 - 0.38 = 0.2 by
 * day.
 */
const at = ([from, by]: Gain, share: number) => from + by * share;

/** One car on its own shadow, seen by a camera that stays where it is. The ground around it is the page's. */
export function createInspectionScene(container: HTMLElement, presentation: Presentation) {
  const view = VIEWS[presentation];
  const renderer = new WebGLRenderer({alpha: true, antialias: true, powerPreference: 'low-power'});
  const canvas = renderer.domElement;
  const scene = new Scene();
  const camera = new OrthographicCamera(-2, 2, 3, -3, 0.1, 30);
  let environment: ReturnType<typeof bakeStudio> | null = null;
  let car: {drawn: VehicleInspection; lamps: HeroHeadlamps; contact: Mesh<PlaneGeometry, MeshBasicMaterial>} | null =
    null;
  /** Half of what the camera sees of the car, metres. */
  let seen = {width: 2.4, height: 1.4};

  function dispose(): void {
    // May still be null when the setup failed before the studio was baked.
    environment?.dispose();
    releaseRenderer(renderer, scene);
    car = null;
  }

  /** Fits the car into the picture's present size. */
  function frame(): void {
    const {clientWidth: width, clientHeight: height} = container;
    // A container without a size would make the aspect 0 or not a number, so the last good frame
    // stays.
    if (!width || !height) return;
    const aspect = width / height;
    // The larger need wins, so the car fills at most 88% of the height and 93% of the width at
    // zoom 1. With `seen` at 2.4 by 1.4 and an aspect of 2, the height asks for 1.59 and the width
    // for 1.29, so half is 1.59.
    const half = Math.max(seen.height / 0.88, seen.width / (aspect * 0.93));
    Object.assign(camera, {left: -half * aspect, right: half * aspect, top: half, bottom: -half});
    camera.updateProjectionMatrix();
    renderer.setPixelRatio(heroPresentationPixelRatio({width, height}));
    // `false` leaves the canvas's CSS size to the page.
    renderer.setSize(width, height, false);
  }

  /** Draws the loaded car anew and puts that in its place; the loaded one stays the caller's. */
  function place(loaded: Object3D): void {
    const drawn = makeVehicleInspection(loaded, {presentation});
    const {group} = drawn;
    scene.add(group);
    const lamps = createHeroHeadlamps(group, null, {halo: false});
    const contact = new Mesh(
      new PlaneGeometry(CONTACT_FOOTPRINT.width, CONTACT_FOOTPRINT.length),
      new MeshBasicMaterial({transparent: true, depthWrite: false, toneMapped: false, opacity: 0.52}),
    );
    car = {drawn, lamps, contact};

    const box = new Box3().setFromObject(group);
    // An empty box has an infinite lower edge, which would throw the group's position off.
    if (box.isEmpty()) throw new Error('The car has no body.');
    const middle = box.getCenter(new Vector3());
    // Brings the middle to x = 0 and z = 0 and the lowest point to y = 0. The tyre contacts must
    // be measured after this, because their picture is centred on the origin.
    group.position.sub(new Vector3(middle.x, box.min.y, middle.z));

    contact.name = 'Ostrel tyre contact shadow';
    contact.material.map = vehicleInspectionContactTexture(container.ownerDocument, vehicleInspectionContacts(group));
    // A plane is made upright; this lays it flat, facing up, with the top of the picture towards
    // negative z, as the spots are painted.
    contact.rotation.x = -Math.PI / 2;
    contact.position.y = -0.015;
    scene.add(contact);

    // The box was measured before the move, which changes its place but not its size.
    const half = box.getSize(new Vector3()).multiplyScalar(0.5);
    camera.position.fromArray(view.camera);
    camera.lookAt(0, half.y, 0);
    // `lookAt` only sets the rotation; the axes below are read from the world matrix.
    camera.updateMatrixWorld();
    const axes = [new Vector3(), new Vector3(), new Vector3()] as const;
    camera.matrixWorld.extractBasis(...axes);
    // Half the extent of a box along an axis is the sum of its half sizes, each times the axis's
    // share in that direction. For half sizes 0.9, 0.75, 2.2 and the axis (0, 0.6, 0.8) that is
    // 0.45 + 1.76 = 2.21.
    const [width, height] = axes.map(({x, y, z}) => Math.abs(x) * half.x + Math.abs(y) * half.y + Math.abs(z) * half.z);
    seen = {width: width ?? seen.width, height: height ?? seen.height};
    frame();
  }

  /** `light` is 0 at night and 1 by day; `entrance` 0 at its beginning and 1 when the car has come to rest. */
  function draw(light: number, entrance: number): void {
    if (!car) return;
    // With alpha 0 the page shows through around the car.
    renderer.setClearColor(light > 0.5 ? '#f9fcfa' : '#080c0b', 0);
    renderer.toneMappingExposure = 1.07 + 0.07 * light;
    scene.environmentIntensity = at(view.environment, light);
    car.drawn.applyTheme(light);
    car.drawn.setArchitecture(at(view.emphasis, entrance));
    car.lamps.setOutput(at(view.beam, light), light);
    car.contact.material.opacity = at(view.contact, light);
    camera.zoom = at(view.zoom, entrance);
    // A new zoom has no effect until the projection is computed again.
    camera.updateProjectionMatrix();
    renderer.render(scene, camera);
  }

  try {
    renderer.outputColorSpace = SRGBColorSpace;
    renderer.toneMapping = ACESFilmicToneMapping;
    canvas.setAttribute('aria-hidden', 'true');
    container.append(canvas);
    environment = bakeStudio(renderer);
    scene.environment = environment.texture;
    const key = new DirectionalLight('#f7fff9', 1.5);
    key.position.set(-3, 6, 4);
    const edge = new DirectionalLight('#dbeee8', 0.58);
    edge.position.set(3, 3, -4);
    scene.add(new HemisphereLight('#f3f9f8', '#313b37', 1.13), key, edge);
    frame();
  } catch (failure) {
    // The renderer already holds a graphics context here, and the caller gets no object to dispose
    // of it with.
    dispose();
    throw failure;
  }

  return {canvas, place, frame, compile: () => compileAhead(renderer, scene, camera), draw, dispose};
}

export type InspectionScene = ReturnType<typeof createInspectionScene>;

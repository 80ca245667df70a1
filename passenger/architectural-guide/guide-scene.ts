/*
 * Sets up renderer, lights and all streets once, then draws single frames on request. `draw` does
 * nothing until `place` has supplied a car and `measure` has taken a size. Each frame poses the
 * car, shows the street of the step, moves the route's window, and lets camera and key light
 * follow the pose. No loop runs here, so the caller decides when a frame is due.
 */
import {
  ACESFilmicToneMapping,
  Color,
  DirectionalLight,
  Fog,
  HemisphereLight,
  Mesh,
  MeshBasicMaterial,
  type Object3D,
  PCFShadowMap,
  PerspectiveCamera,
  PlaneGeometry,
  Scene,
  SRGBColorSpace,
  WebGLRenderer,
} from 'three';
import {
  architecturalGuideLayout,
  GUIDE_ROUTE_AHEAD,
  GUIDE_ROUTE_LENGTH,
  type GuidePose,
  guideCameraForAspect,
} from '../architectural-guide-motion/architectural-guide-motion.ts';
import {softenShadows} from '../hero-shadows/soft-edges.ts';
import {compileAhead, releaseRenderer} from '../vehicle-inspection/renderer-life.ts';
import {type GuideStreet, makeRoad} from './diorama.ts';
import {type GuideCar, makeGuideCar} from './guide-car.ts';
import {lightTexture} from './light-texture.ts';

const NIGHT = '#030405';

/** From the car to the key light, metres. */
const KEY = {x: 9, y: 18, z: 7};

/** The four streets of the guide and the car that drives through them, one street shown at a time. */
export function createGuideScene(container: HTMLElement) {
  const renderer = new WebGLRenderer({antialias: true, powerPreference: 'low-power'});
  const canvas = renderer.domElement;
  const scene = new Scene();
  const camera = new PerspectiveCamera(38, 1, 0.1, 120);
  const key = new DirectionalLight('#f3f5fa', 2.45);
  let streets: GuideStreet[] = [];
  let car: GuideCar | null = null;
  const size = {width: 0, height: 0};

  function dispose(): void {
    key.dispose(); // and its shadow
    releaseRenderer(renderer, scene);
  }

  /** Takes the element's present size. */
  function measure(): void {
    const box = container.getBoundingClientRect();
    // A collapsed element counts as 1 by 1, which keeps the aspect ratio finite.
    const [width, height] = [box.width, box.height].map(side => Math.max(1, Math.round(side)));
    // Resizing clears a canvas, so an unchanged size is left alone; after a real change a new
    // `draw` is needed.
    if (!width || !height || (width === size.width && height === size.height)) return;
    Object.assign(size, {width, height});
    // `false` leaves the canvas's style untouched, so it keeps filling its container at 100%.
    renderer.setSize(width, height, false);
  }

  function draw(pose: GuidePose, step: number): void {
    if (!car || !size.width) return;
    car.pose(pose);
    for (const [index, {group}] of streets.entries()) group.visible = index === step;
    const street = streets[step];
    if (street) showRoute(street, pose);

    const aspect = size.width / size.height;
    const {position, target, fov} = guideCameraForAspect(pose, aspect);
    Object.assign(camera, {aspect, fov});
    camera.position.fromArray(position);
    camera.lookAt(...target);
    // Changes to aspect and fov take effect only through this call.
    camera.updateProjectionMatrix();

    // Light and target move together, so the light's direction stays the same while its shadow
    // area travels with the car.
    key.position.set(pose.x + KEY.x, KEY.y, pose.z + KEY.z);
    key.target.position.set(pose.x, 0.6, pose.z);
    key.shadow.needsUpdate = true;
    renderer.shadowMap.needsUpdate = true; // either alone draws nothing
    renderer.render(scene, camera);
  }

  function build(): void {
    // Held between 1 and 1.5: a screen with ratio 3 is drawn at 1.5, which costs a quarter of the
    // pixels.
    renderer.setPixelRatio(Math.min(1.5, Math.max(1, globalThis.devicePixelRatio || 1)));
    renderer.outputColorSpace = SRGBColorSpace;
    renderer.setClearColor(NIGHT);
    renderer.toneMapping = ACESFilmicToneMapping;
    renderer.toneMappingExposure = 1.08;
    canvas.setAttribute('aria-hidden', 'true');
    Object.assign(canvas.style, {display: 'block', width: '100%', height: '100%'});
    container.append(canvas);
    scene.background = new Color(NIGHT);
    scene.fog = new Fog(NIGHT, 38, 75);

    const fill = new DirectionalLight('#e1eafa', 1.2);
    fill.position.set(-8, 5, 8);
    const rim = new DirectionalLight('#e0eef4', 0.85);
    rim.position.set(5, 7, -11);
    // The key light's target is moved later, and its world position is updated only if it is in
    // the scene too.
    scene.add(new HemisphereLight('#eef4fa', '#242830', 1.25), key, key.target, fill, rim);

    renderer.shadowMap.enabled = true;
    renderer.shadowMap.type = PCFShadowMap;
    renderer.shadowMap.autoUpdate = false;
    softenShadows();
    const {shadow} = key;
    key.castShadow = true;
    Object.assign(shadow, {autoUpdate: false, bias: -0.00015, normalBias: 0.018, radius: 3});
    shadow.mapSize.set(512, 512);
    // The light is about 20.8 m from its target, well between near and far. The 26 m width spread
    // over 512 texels gives roughly 5 cm each; a wider area would coarsen the shadows.
    Object.assign(shadow.camera, {left: -13, right: 13, top: 14, bottom: -14, near: 1, far: 45});

    // A street's place in this list is its step number, which `draw` relies on.
    streets = [0, 1, 2, 3].map(step => makeRoad(scene, architecturalGuideLayout(step)));
    scene.add(...ground());
  }

  try {
    build();
  } catch (failure) {
    // A failed build returns no scene to the caller, so the renderer is released here before the
    // error goes on.
    dispose();
    throw failure;
  }

  return {
    canvas,
    measure,
    draw,
    dispose,
    compile: () => compileAhead(renderer, scene, camera),
    /** The loaded car stays the caller's. */
    place(loaded: Object3D): void {
      car = makeGuideCar(loaded);
      scene.add(car.group);
    },
  };
}

export type GuideScene = ReturnType<typeof createGuideScene>;

/** Before the car the route is lit; it fades out right behind it. */
export function showRoute({route, routeHalo, destination}: GuideStreet, pose: GuidePose): void {
  const {context, distance, routeReveal, z} = pose;
  // The car's place as a share of the route. The journey divides by the same total length as
  // `DriveCurve`; on arrival z = -12 gives 0 and z = -6 gives 0.5.
  const passed =
    context === 'journey'
      ? distance / (GUIDE_ROUTE_LENGTH + GUIDE_ROUTE_AHEAD)
      : context === 'arrival'
        ? (z + 12) / 12
        : 0;
  for (const line of [route, routeHalo]) {
    if (!line) continue;
    const {start, end} = line.material.userData.guideWindow;
    // At 0.5 the start is 0.475, and the line is fully lit again from 0.483, just behind the car's
    // middle. A share of 0 moves the soft start off the line, so its beginning is fully lit.
    start.value = passed ? passed - 0.025 : -0.04;
    // A reveal of 0 puts the end at -0.02 and shows nothing. When complete, 1.04 pushes the soft
    // end past the line's tip.
    end.value = routeReveal >= 0.999 ? 1.04 : routeReveal - 0.02;
  }
  if (destination) destination.visible = routeReveal >= 0.98;
}

/** Darkness all around, and a little light in the middle of it. */
function ground(): Mesh[] {
  // Has the colour of fog and background, so its far edges cannot be told from them.
  const floor = new Mesh(new PlaneGeometry(110, 110), new MeshBasicMaterial({color: NIGHT, toneMapped: false}));
  floor.position.y = -0.04;
  const glow = new Mesh(
    new PlaneGeometry(52, 68),
    new MeshBasicMaterial({
      color: '#222629',
      map: lightTexture('ground'),
      opacity: 0.62,
      transparent: true,
      depthWrite: false,
      toneMapped: false,
    }),
  );
  glow.position.set(0, -0.032, 2);
  // Draws the glow before the other see-through layers, which lie above it.
  glow.renderOrder = -2;
  for (const plane of [floor, glow]) plane.rotation.x = -Math.PI / 2;
  return [floor, glow];
}

/** Runs in the browser: photographs a car model on no ground at all. Opened by `studio.ts`. */
import {
  ACESFilmicToneMapping,
  Box3,
  CanvasTexture,
  Color,
  DirectionalLight,
  DoubleSide,
  Mesh,
  MeshBasicMaterial,
  OrthographicCamera,
  PerspectiveCamera,
  PlaneGeometry,
  PMREMGenerator,
  Scene,
  Vector3,
  WebGLRenderer,
} from 'three';
import './dusk.ts';
import './panorama.ts';
import {loadCar} from './load-car.ts';

export interface Shot {
  /** Base64 of the model file. */
  model: string;
  /**
   * Pixels of the picture; their ratio also decides how much is seen sideways.
   */
  width: number;
  height: number;
  /** From the car to the camera; null looks down on it, nose up. */
  from: [number, number, number] | null;
  /**
   * Counts only together with `from`; the view from above has a fixed camera height.
   */
  distance: number;
  /** Vertical field of view in degrees, or metres from top to bottom when looking down. */
  field: number;
  exposure: number;
  /**
   * Opacity of the dark patch under the car; the shadows of the key light do not depend on it.
   */
  shadow: number;
}

declare global {
  interface Window {
    photograph(shot: Shot): Promise<string>;
  }
}

/** Soft boxes around and above the car, which its paint reflects. */
function studio(): Scene {
  const scene = new Scene();
  scene.background = new Color('#4c5254');
  // Light above 1 is brighter than display white, which makes a panel stand out as a highlight in
  // the paint.
  const panels: [width: number, height: number, x: number, y: number, z: number, light: number][] = [
    [7, 2.4, -0.5, 6, 0.5, 7],
    [2.2, 9, -7, 3.6, 1, 3.4],
    [1.2, 9, 7, 3, 0, 2.8],
    [8, 1.5, 0, 3.2, 8, 2.6],
    [8, 1.2, 0, 3, -8, 2],
  ];
  for (const [width, height, x, y, z, light] of panels) {
    const panel = new Mesh(
      new PlaneGeometry(width, height),
      new MeshBasicMaterial({color: new Color(light, light, light), side: DoubleSide}),
    );
    panel.position.set(x, y, z);
    // Must follow the position, because the turn is worked out from where the panel stands.
    panel.lookAt(0, 0.6, 0);
    scene.add(panel);
  }
  const floor = new Mesh(new PlaneGeometry(60, 60), new MeshBasicMaterial({color: '#34383a'}));
  floor.rotation.x = -Math.PI / 2;
  floor.position.y = -0.6;
  scene.add(floor);
  return scene;
}

function underside(strength: number): Mesh {
  const canvas = document.createElement('canvas');
  canvas.width = 128;
  canvas.height = 256;
  const context = canvas.getContext('2d');
  if (context) {
    context.filter = 'blur(9px)';
    context.fillStyle = '#000';
    context.beginPath();
    // The shape ends at 103 of 128 across and 232 of 256 down, which leaves about 25 pixels on
    // each side for the blur to fade out before the edge.
    context.roundRect(25, 24, 78, 208, 26);
    context.fill();
  }
  const texture = new CanvasTexture(canvas);
  const shade = new Mesh(
    new PlaneGeometry(2.9, 5.5),
    new MeshBasicMaterial({map: texture, transparent: true, opacity: strength, depthWrite: false}),
  );
  shade.rotation.x = -Math.PI / 2;
  shade.position.y = 0.004;
  return shade;
}

window.photograph = async ({model, width, height, from, distance, field, exposure, shadow}) => {
  const renderer = new WebGLRenderer({alpha: true, antialias: true, preserveDrawingBuffer: true});
  renderer.setSize(width, height);
  renderer.toneMapping = ACESFilmicToneMapping;
  renderer.toneMappingExposure = exposure;
  renderer.shadowMap.enabled = true;

  const scene = new Scene();
  // The studio is only baked into reflections and never drawn itself; the photographed scene has
  // no background and stays transparent.
  scene.environment = new PMREMGenerator(renderer).fromScene(studio(), 0.01).texture;
  const key = new DirectionalLight('#ffffff', 1.5);
  key.position.set(-4, 8, 5);
  key.castShadow = true;
  key.shadow.mapSize.set(2048, 2048);
  key.shadow.normalBias = 0.02;
  key.shadow.radius = 5;
  // Seven metres across 2048 texels is about 3.4 mm for each; parts outside this square would cast
  // no shadow.
  Object.assign(key.shadow.camera, {left: -3.5, right: 3.5, top: 3.5, bottom: -3.5});
  scene.add(key);

  const car = await loadCar(model);
  scene.add(car, underside(shadow));

  const middle = new Box3().setFromObject(car).getCenter(new Vector3());
  const aim = new Vector3(middle.x, 0.68, middle.z);
  if (from) {
    const camera = new PerspectiveCamera(field, width / height, 0.1, 100);
    // Only the direction of `from` matters: [3, 0, 4] at distance 10 puts the camera 6 along x and
    // 8 along z from the aim.
    camera.position.copy(new Vector3(...from).normalize().multiplyScalar(distance).add(aim));
    camera.lookAt(aim);
    renderer.render(scene, camera);
  } else {
    // A field of 6 in a picture of 600 by 300 gives 3 up and 6 sideways, so 12 metres by 6 are
    // seen.
    const [up, side] = [field / 2, (field / 2) * (width / height)];
    const camera = new OrthographicCamera(-side, side, up, -up, 0.1, 50);
    camera.position.set(0, 20, 0);
    // The usual up, y, would lie along the line of sight here; z becomes the top of the picture.
    // It has to be set before `lookAt`.
    camera.up.set(0, 0, 1);
    camera.lookAt(0, 0, 0);
    renderer.render(scene, camera);
  }
  const picture = renderer.domElement.toDataURL('image/png');
  renderer.dispose();
  return picture;
};

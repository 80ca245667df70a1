/*
 * Wraps a loaded car in a group that can be put at any pose of the guide. On creation the model is
 * centred, its door and wheels are looked up by name, its materials are adjusted, and patches of
 * shadow and lamp light are laid beneath and before it. After that, `pose` moves the whole group
 * and turns the parts found.
 */
import {
  AdditiveBlending,
  Box3,
  Group,
  type Material,
  Mesh,
  MeshBasicMaterial,
  type MeshStandardMaterial,
  NormalBlending,
  type Object3D,
  PlaneGeometry,
  Vector3,
} from 'three';
import {createGuideWheelMotion, type GuidePose} from '../architectural-guide-motion/architectural-guide-motion.ts';
import {createHeroHeadlamps} from '../hero-headlamps/hero-headlamps.ts';
import {makeVehicleInspection} from '../hero-inspection/hero-inspection.ts';
import {lightTexture} from './light-texture.ts';

const ROLLING_RADIUS = 0.3169; // m

/** How much of a drawing the car is: the most where one looks for its number. */
const EMPHASIS: Record<GuidePose['context'], (progress: number) => number> = {
  request: () => 0.22,
  arrival: () => 0.12,
  // Rises from 0.8 to 1 over the step; halfway it is 0.9.
  identify: progress => 0.8 + 0.2 * progress,
  journey: () => 0.22,
};

/** The fleet's car, drawn like its street, with the light and the shadow that travel with it. */
export function makeGuideCar(loaded: Object3D) {
  const inspection = makeVehicleInspection(loaded);
  const drawn = inspection.group;
  const box = new Box3().setFromObject(drawn);
  const middle = box.getCenter(new Vector3());
  // Puts the middle of the car's footprint at the origin and its lowest point at y = 0, so that
  // the group turns about the car's middle and stands on the road.
  drawn.position.sub(new Vector3(middle.x, box.min.y, middle.z));

  let door: Object3D | null = null;
  const wheels: {node: Object3D; motion: ReturnType<typeof createGuideWheelMotion>}[] = [];
  drawn.traverse(node => {
    if (node.name === 'OstrelBoardingRearDoor') door ??= node;
    if (node.name.startsWith('OstrelBoardingWheel')) {
      node.rotation.order = 'YXZ'; // the wheel rolls about the axle that it steers
      wheels.push({node, motion: createGuideWheelMotion(node.position.x, node.position.z)});
    }
    if ((node as Mesh).isMesh) finish(node as Mesh);
  });
  createHeroHeadlamps(drawn, null, {halo: false});

  const group = new Group().add(drawn);
  group.add(
    onGround('contact', {width: 2.65, length: 5.8, y: 0.029, z: 0}),
    onGround('lamps', {width: 6.4, length: 10, y: 0.032, z: 6.8}),
  );

  return {
    group,
    pose({context, x, z, heading, door: angle, distance, progress}: GuidePose): void {
      group.visible = context !== 'request';
      group.position.set(x, 0, z);
      group.rotation.y = heading;
      inspection.setArchitecture(EMPHASIS[context](progress));
      if (door) door.rotation.y = angle;
      for (const {node, motion} of wheels) {
        // Only the journey steers. Elsewhere each wheel rolls straight by the car's own distance.
        const rolled = context === 'journey' ? motion(distance) : {steering: 0, distance};
        // Distance over radius is the angle in radians, one full turn every 1.99 m. `set` without
        // an order keeps the YXZ chosen above.
        node.rotation.set(rolled.distance / ROLLING_RADIUS, rolled.steering, 0);
      }
    },
  };
}

export type GuideCar = ReturnType<typeof makeGuideCar>;

function finish(mesh: Mesh): void {
  // A mesh has one material or a list of them; both become a list here.
  const materials = [mesh.material].flat() as Material[];
  // One see-through, lettered, chequered or LED material is enough to take the whole mesh out of
  // the shadows, both cast and received.
  const solid = materials.every(({transparent, name}) => !transparent && !/letter|checker|led/i.test(name));
  mesh.castShadow = solid;
  mesh.receiveShadow = solid;
  for (const material of materials as MeshStandardMaterial[]) {
    if (material.name.includes('LED lamps')) material.emissiveIntensity = 1.7;
    else if (material.name.includes('white taxi lettering')) material.emissiveIntensity = 0.55;
  }
}

interface Patch {
  width: number;
  length: number;
  y: number;
  z: number;
}

/** Light or shadow lying on the road. */
function onGround(kind: 'contact' | 'lamps', {width, length, y, z}: Patch): Mesh {
  const patch = new Mesh(
    new PlaneGeometry(width, length),
    new MeshBasicMaterial({
      map: lightTexture(kind),
      transparent: true,
      depthWrite: false,
      toneMapped: false,
      blending: kind === 'lamps' ? AdditiveBlending : NormalBlending,
    }),
  );
  // Lays the plane flat with the top of its picture towards the car. The lamp patch, 10 long and
  // centred at 6.8, thus covers 1.8 to 11.8 ahead.
  patch.rotation.x = -Math.PI / 2;
  patch.position.set(0, y, z);
  return patch;
}

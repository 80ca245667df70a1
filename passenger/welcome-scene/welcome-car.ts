// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import {Box3, type Group, type Mesh, type Object3D, type Texture, Vector3} from 'three';
import {createHeroHeadlamps} from '../hero-headlamps/hero-headlamps.ts';
import {tuneHeroVehicle} from '../hero-vehicle/hero-vehicle.ts';
import type {OpeningSample} from './welcome-opening.ts';
import {CAR_LAYER} from './welcome-street.ts';

const DOOR_ANGLE = 1.12; // rad, wide open
const GLASS_ORDER = 3; // after all light that lies on the road

export type WelcomeCar = ReturnType<typeof placeCar>;

/** Stands the freshly loaded car in the middle of the scene, with lamps, wheels and door ready to move. */
export function placeCar(model: Group, environment: Texture) {
  tuneHeroVehicle(model, environment);
  const lamps = createHeroHeadlamps(model, document);
  const wheels: Object3D[] = [];
  model.traverse(part => {
    part.layers.set(CAR_LAYER);
    if (part.name.startsWith('OstrelBoardingWheel')) wheels.push(part);
    if ([(part as Mesh).material ?? []].flat().some(({transparent}) => transparent)) part.renderOrder = GLASS_ORDER;
  });
  const hinge = model.getObjectByName('OstrelBoardingRearDoor');

  const found = new Box3().setFromObject(model);
  const middle = found.getCenter(new Vector3());
  model.position.sub(new Vector3(middle.x, found.min.y, middle.z));
  const base = model.position.z;

  const box = new Box3().setFromObject(model);
  const centre = box.getCenter(new Vector3());
  if (hinge) {
    hinge.rotation.y = DOOR_ANGLE;
    box.union(new Box3().setFromObject(model));
    hinge.rotation.y = 0;
  }
  const {min, max} = box;

  return {
    model,
    /** Of the car with its door shut. */
    centre,
    /** Of the box that also holds the open door. */
    corners: [min.x, max.x].flatMap(x => [min.y, max.y].flatMap(y => [min.z, max.z].map(z => new Vector3(x, y, z)))),

    paint(opening: OpeningSample, beam: number, door: number, daylight: number): void {
      model.position.z = base + opening.travel;
      for (const wheel of wheels) wheel.rotation.x = opening.wheelAngle;
      if (hinge) hinge.rotation.y = DOOR_ANGLE * door;
      lamps.setOutput(beam, daylight);
    },
  };
}

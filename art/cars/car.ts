/*
 * Assembles a car from the parts of its left side. `buildCar` mirrors that side for the right and
 * splits the result into a fixed body, in the car's frame, and a door and four wheels, whose
 * points count from their own pivots. `parked` adds the pivots back and gives one flat list.
 * `measured` brings a list to the exact length, both for `buildCar` and for callers that have
 * changed the meshes since.
 */
import {bodySurface} from './body-surface.ts';
import type {Point3} from './curves.ts';
import type {CarDesign} from './design.ts';
import {fittings, handle, mirror, plate} from './fittings.ts';
import type {Assembly, Part} from './glb.ts';
import {mapped, minus, mirrored, moved} from './mesh.ts';
import {panels} from './panels.ts';
import {wheel} from './wheel.ts';

/** Half the distance between the wheels' middles. */
const TRACK = 0.785;

export interface Car {
  body: Part[];
  /** The right rear door about its hinge, and the four wheels about their hubs. */
  door: Assembly;
  wheels: Assembly[];
}

const placed = (parts: Part[], by: Point3): Part[] => parts.map(part => ({...part, mesh: moved(part.mesh, by)}));
const opposite = (parts: Part[]): Part[] => parts.map(part => ({...part, mesh: mirrored(part.mesh)}));

/** Stretches what lies beyond the wheels by a hair, so that both bumpers end exactly at `length / 2`. */
export function measured(parts: Part[], length: number): Part[] {
  const from = 1.75;
  const ends = [1, -1].map(way => {
    const far = Math.max(
      ...parts.map(({mesh}) => mesh.points.reduce((most, point) => Math.max(most, point[2] * way), 0)),
    );
    // Some part has to reach beyond 1.75 m at each end, or this would be infinite or negative. For
    // a half length of 2.235 and a mesh that ends at 2.225 it is 0.485 / 0.475, about 1.021, so a
    // point at 2 m moves to 2.005.
    return (length / 2 - from) / (far - from);
  });
  const place = ([x, y, z]: Point3): Point3 => {
    const beyond = Math.abs(z) - from;
    return beyond <= 0 ? [x, y, z] : [x, y, Math.sign(z) * (from + beyond * ((z > 0 ? ends[0] : ends[1]) ?? 1))];
  };
  return parts.map(part => ({...part, mesh: mapped(part.mesh, place, normal => normal)}));
}

export async function buildCar(design: CarDesign): Promise<Car> {
  const {lines} = design;
  const {skin} = bodySurface(lines);
  const half = await panels(design);
  const side = [...half.fixed, ...(await mirror(design)), await handle(design, design.handles.front)];
  const rear = [...half.door, await handle(design, design.handles.rear)];
  // The left rear door stays in the body, as only the right one opens. Each side has its own
  // lettering, since a mirrored word would read backwards.
  const body = [
    ...side,
    half.words.left.fixed,
    ...opposite([...side, half.words.right.fixed]),
    ...rear,
    half.words.left.door,
    ...(await fittings(design)),
    ...(await plate(skin, design.plate.front, 1)),
    ...(await plate(skin, design.plate.rear, -1)),
  ];

  const {tyre, alloy, hub} = await wheel(lines.wheelRadius, 0.1, design.spokes);
  const rolling: Part[] = [
    {surface: 'tyre', mesh: tyre},
    {surface: 'alloy', mesh: alloy},
    {surface: 'trim', mesh: hub},
  ];
  const sides = {left: rolling, right: opposite(rolling)};
  const wheels = Object.entries(lines.axles).flatMap(([axle, z]) =>
    (['left', 'right'] as const).map((side): Assembly => {
      const pivot: Point3 = [side === 'left' ? TRACK : -TRACK, lines.wheelRadius, z];
      return {name: `OstrelBoardingWheel ${axle} ${side}`, pivot, parts: sides[side]};
    }),
  );
  const hinge: Point3 = [-0.85, 0, -0.24];
  // Door and wheels skip the stretch. An axle at 1.35 with a radius of 0.317 puts the tyre's end
  // at 1.667, short of the 1.75 where it starts.
  return {
    body: measured(body, design.length),
    door: {
      name: 'OstrelBoardingRearDoor',
      pivot: hinge,
      parts: placed(opposite([...rear, half.words.right.door]), minus([0, 0, 0], hinge)),
    },
    wheels,
  };
}

/** The car in one piece. */
export const parked = ({body, door, wheels}: Car): Part[] => [
  ...body,
  ...[door, ...wheels].flatMap(({parts, pivot}) => placed(parts, pivot)),
];

import type {BodyLines} from './body-surface.ts';
import type {Curve, Point2, Point3} from './curves.ts';
import type {Surface} from './materials.ts';

/** A line in the side view through (z, y) that moves forward by `lean` for every metre that it rises. */
export interface Slant {
  z: number;
  y: number;
  lean: number;
}

/**
 * A car: its surface, and the lines along which that surface is cut into panels. Lines on nose and tail are drawn over
 * the height and a distance that runs from the centre line around the corner and along the side, so that a lamp can
 * reach round it.
 */
export interface CarDesign {
  lines: BodyLines;
  /** From bumper to bumper. */
  length: number;
  /** The lower edge of bumpers and sills. */
  floor: number;
  headlamp: Point2[];
  /** Centre of the lit lens on the car's left. */
  lens: Point3;
  tailLamp: Point2[];
  /** Upper edge of the bumpers, over the distance around the corner, and of their white part. */
  bumper: Curve;
  rearBumper: Curve;
  white: {front: Curve; rear: Curve};
  /** What joins the tail lamps across the lid. */
  garnish: {shape: Point2[]; surface: Surface};
  grille: Point2[];
  intake: Point2[];
  /** The opening at the bumper's corner; its first two points are the ends of its outer edge. */
  vent: Point2[];
  reflector: Point2[];
  /** Upper edge of the bumpers' dark lower part. */
  valance: {front: Curve; rear: Curve};
  /** Half width of the bonnet, by z. */
  bonnet: Curve;
  /** Where windscreen and rear window end under the roof, and the rear window above the boot. */
  glass: {header: number; rearTop: number; rearFoot: number};
  /** Where the last side window ends. */
  quarter: Slant;
  /** Outlines of the doors in the side view. */
  frontDoor: Point2[];
  rearDoor: Point2[];
  /** The rear door's window ends here, ahead of the small fixed one. */
  division: Slant;
  /** Half width of the boot lid or tailgate. */
  lid: number;
  plate: {front: number; rear: number};
  spokes: number;
  /** Middle of the door mirror on the car's left. */
  mirror: Point3;
  /** Where the grips of the doors begin, by z. */
  handles: {front: number; rear: number};
  /** Foot of the windscreen and place of the roof's aerial, by z. */
  cowl: number;
  aerial: number;
  seats: {front: number; rear: number};
}

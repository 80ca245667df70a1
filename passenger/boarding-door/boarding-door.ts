export * from './boarding-pose.ts';

export type Point = readonly [x: number, y: number, z: number];
/** A point is inside where `a x + b y + c z + d` is not negative. */
type DoorPlane = readonly [a: number, b: number, c: number, d: number];

/**
 * The right rear door lies inside all of these planes. Metres, y up, z ahead, the car's left at positive x. The first
 * follows the door's skin, which leans inwards as it rises, and the last one its slanted rear edge.
 */
export const DOOR_PLANES: readonly DoorPlane[] = [
  [-1, 0.28, 0, -0.95],
  [0, 1, 0, -0.35],
  [0, -1, 0, 1.44],
  [0, 0, -1, -0.237],
  [0, 0, 1, 1.27],
  [0, 1, 1, 0.49],
];

const value = ([x, y, z]: Point, [a, b, c, d]: DoorPlane) => a * x + b * y + c * z + d;

/** The part of a convex polygon on one side of a plane. Both sides share the cut edge. */
export function clipPolygon(vertices: readonly Point[], plane: DoorPlane, inside = true): Point[] {
  const side = inside ? 1 : -1;
  const clipped: Point[] = [];
  let from = vertices.at(-1);
  for (const to of vertices) {
    if (!from) break;
    const [before, after] = [side * value(from, plane), side * value(to, plane)];
    if (before >= 0 !== after >= 0) {
      const t = before / (before - after);
      clipped.push([from[0] + (to[0] - from[0]) * t, from[1] + (to[1] - from[1]) * t, from[2] + (to[2] - from[2]) * t]);
    }
    if (after >= 0) clipped.push(to);
    from = to;
  }
  return clipped;
}

/** Cuts a triangle of a car's body along the door: convex pieces that stay, and the one that swings with it. */
export function splitDoorTriangle(triangle: readonly Point[]): {body: Point[][]; door: Point[][]} {
  const body: Point[][] = [];
  let door = [...triangle];
  for (const plane of DOOR_PLANES) {
    if (!door.length) break;
    const outside = clipPolygon(door, plane, false);
    if (outside.length >= 3) body.push(outside);
    door = clipPolygon(door, plane);
  }
  return {body, door: door.length >= 3 ? [door] : []};
}

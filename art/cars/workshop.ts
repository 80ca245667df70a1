import {type BodySurface, bodySurface} from './body-surface.ts';
import {outline, type Point2, type Point3} from './curves.ts';
import type {CarDesign, Slant} from './design.ts';
import type {Part} from './glb.ts';
import type {Surface} from './materials.ts';
import {add, flipped, lifted, type Mesh, simplified, smoothed, split, surface, walls} from './mesh.ts';

/** Negative where a panel lies. */
export type Side = (point: Point3, normal: Point3) => number;

/** Width of the gaps between panels. */
export const GAP = 0.0045;
/** How far a panel's edges are turned in. */
const RETURN = 0.03;

/** A piece of sheet from which panels are cut; what is left over stays. */
export class Sheet {
  left: Mesh;

  constructor(mesh: Mesh) {
    this.left = mesh;
  }

  /** Takes what lies where `side` is negative; the cut is `gap` wide. */
  take(side: Side, gap = 0): Mesh {
    const [taken, left] = split(this.left, side, gap);
    this.left = left;
    return taken;
  }
}

export const both =
  (...sides: Side[]): Side =>
  (point, normal) =>
    Math.max(...sides.map(side => side(point, normal)));

/** Ahead of the front wheels and behind the rear ones. */
export const NOSE: Side = ([, , z]) => 1.4 - z;
export const TAIL: Side = ([, , z]) => z + 1.4;

/** The way from the centre line around the bumper's corner and along the side, about. */
export const around = ([x, , z]: Point3) => x + 0.7 * (2.2 - Math.abs(z));

/** Behind a line that leans forward as it rises. */
export const behind =
  ({z, y, lean}: Slant): Side =>
  point =>
    (point[2] - z - (point[1] - y) * lean) / Math.hypot(1, lean);

export const wrapped = (points: Point2[], radius: number): Side => {
  const shape = outline(points, radius);
  return point => shape(around(point), point[1]);
};

export const facing = (points: Point2[], radius: number): Side => {
  const shape = outline(points, radius);
  return ([x, y]) => shape(x, y);
};

/** The car's left half on the bench: the sheet that is still uncut, and the parts that are done. */
export class Workshop {
  readonly surfaces: BodySurface;
  readonly sheet: Sheet;
  /** `door` moves with the rear door. */
  readonly fixed: Part[] = [];
  readonly door: Part[] = [];
  readonly inFrontDoor: Side;
  readonly inRearDoor: Side;
  readonly design: CarDesign;

  constructor(design: CarDesign) {
    this.design = design;
    this.surfaces = bodySurface(design.lines);
    const skin = surface(this.surfaces.skin, [-0.024, 0.1, -2.5], [1, 1.6, 2.5], 0.009);
    const [, half] = split(skin, ([x]) => x);
    this.sheet = new Sheet({...half, points: half.points.map(([x, y, z]) => [x < 1e-7 ? 0 : x, y, z])});
    const front = outline(design.frontDoor, 0.035);
    const rear = outline(design.rearDoor, 0.035);
    this.inFrontDoor = ([, y, z]) => front(z, y);
    this.inRearDoor = ([, y, z]) => rear(z, y);
  }

  /** A finished panel, thinned out and with its edges turned in by `depth`. */
  async panel(surface: Surface, mesh: Mesh, depth = RETURN, list = this.fixed) {
    // A highlight that runs over painted sheet shows what matt surfaces hide.
    const glossy = surface === 'paint' || surface === 'white';
    const thin = await simplified(mesh, 0.0003, glossy ? 0.15 : 0.008);
    if (thin.faces.length === 0) return;
    list.push({surface, mesh: thin});
    if (depth === 0) return;
    const turned = walls(thin, (point, normal) => add(point, normal, -depth));
    list.push({surface: 'trim', edge: true, mesh: await simplified(smoothed(turned, 55), 0.0008)});
  }

  /** Cuts a panel in what belongs to the front door, the rear door and the body. */
  async panelAcrossDoors(surface: Surface, mesh: Mesh, depth = RETURN) {
    const rest = new Sheet(mesh);
    await this.panel(surface, rest.take(this.inRearDoor, GAP), depth, this.door);
    await this.panel(surface, rest.take(this.inFrontDoor, GAP), depth);
    await this.panel(surface, rest.left, depth);
  }

  /** Sinks a piece of the sheet; gives its floor. */
  async sunk(mesh: Mesh, depth: number, surface: Surface): Promise<Sheet> {
    const rim = flipped(await simplified(mesh, 0.0006));
    const sides = walls(rim, (point, normal) => add(point, normal, depth));
    this.fixed.push({surface, edge: true, mesh: await simplified(smoothed(sides, 30), 0.0005)});
    return new Sheet(lifted(mesh, -depth));
  }

  /** Something that stands on a floor, with sides of its own. */
  async block(surface: Surface, mesh: Mesh, height: number) {
    const top = lifted(await simplified(mesh, 0.0006), height);
    const sides = walls(top, (point, normal) => add(point, normal, -height));
    this.fixed.push({surface, mesh: top}, {surface, edge: true, mesh: await simplified(smoothed(sides, 30), 0.0005)});
  }
}

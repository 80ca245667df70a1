import {bodySurface} from './body-surface.ts';
import {at, type Curve, clamp, outline, type Point2, type Point3, smoothMax} from './curves.ts';
import type {CarDesign} from './design.ts';
import type {Part} from './glb.ts';
import {text} from './lettering.ts';
import type {Surface} from './materials.ts';
import {
  add,
  flipped,
  join,
  lifted,
  type Mesh,
  mapped,
  minus,
  moved,
  openEdges,
  refined,
  settle,
  simplified,
  smoothed,
  split,
  surface,
  walls,
} from './mesh.ts';

type Side = (point: Point3, normal: Point3) => number;

/** A piece of sheet from which panels are cut; what is left over stays. */
class Sheet {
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

/** Width of the gaps between panels. */
const GAP = 0.0045;
/** How far a panel's edges are turned in. */
const RETURN = 0.03;

/** The car's left half; `door` holds what moves with the rear door, the same on both sides. */
export interface Half {
  fixed: Part[];
  door: Part[];
  /** What reads from front to back on one side and from back to front on the other. */
  words: {left: Part[]; right: Part[]};
  doorWords: {left: Part[]; right: Part[]};
}

export async function panels(design: CarDesign): Promise<Half> {
  const {lines, glass, quarter, division} = design;
  const {skin, body, cabin, roof, wall} = bodySurface(lines);
  const fixed: Part[] = [];
  const door: Part[] = [];
  const add2 = (list: Part[], surface: Surface, mesh: Mesh, inside = false) => list.push({surface, mesh, inside});

  const whole = surface(skin, [-0.024, 0.1, -2.5], [1, 1.6, 2.5], 0.0125);
  const [, half] = split({...whole, points: whole.points}, ([x]) => x);
  const sheet = new Sheet({...half, points: half.points.map(([x, y, z]) => [Math.abs(x) < 1e-7 ? 0 : x, y, z])});

  const around = ([x, , z]: Point3) => x + 0.7 * (2.2 - Math.abs(z));
  const leaning = ({z, y, lean}: CarDesign['quarter'], point: Point3) =>
    (point[2] - z - (point[1] - y) * lean) / Math.hypot(1, lean);
  const isFront = outline(design.frontDoor, 0.035);
  const isRear = outline(design.rearDoor, 0.035);
  const inFront: Side = ([, y, z]) => isFront(z, y);
  const inRear: Side = ([, y, z]) => isRear(z, y);

  /** A finished sheet panel: thinned out, with its edges turned in. */
  async function panel(list: Part[], surface: Surface, mesh: Mesh, depth = RETURN) {
    const thin = await simplified(mesh, 0.0003);
    if (thin.faces.length === 0) return;
    add2(list, surface, thin);
    if (depth > 0) add2(list, 'trim', smoothed(walls(thin, (point, normal) => add(point, normal, -depth))));
  }

  /** Cuts a panel in what belongs to the front door, the rear door and the body. */
  async function withDoors(surface: Surface, mesh: Mesh, depth = RETURN) {
    const rest = new Sheet(mesh);
    const rear = rest.take(inRear, design.doorGap);
    const front = rest.take(inFront, design.doorGap);
    await panel(door, surface, rear, depth);
    await panel(fixed, surface, front, depth);
    await panel(fixed, surface, rest.left, depth);
  }

  // Underside and wheel openings.
  sheet.take(([, y]) => y - design.floor);
  for (const axle of [lines.axles.front, lines.axles.rear]) {
    const opening: Side = ([x, y, z]) =>
      x < 0.5 ? 1 : Math.hypot(y - lines.wheelRadius, z - axle) - lines.wheelRadius - 0.036;
    const cut = sheet.take(opening);
    const thin = await simplified(cut, 0.001);
    const liner = walls(thin, ([, y, z]) => [0.56, y, z]);
    const well = mapped(
      thin,
      ([, y, z]) => [0.56, y, z],
      () => [1, 0, 0],
    );
    add2(fixed, 'recess', join(smoothed(flipped(liner), 60), well));
  }

  const ground = openEdges(sheet.left)
    .map(([a, b]) => [at(sheet.left.points, a), at(sheet.left.points, b)] as const)
    .filter(([a, b]) => a[1] < design.floor + 0.001 && b[1] < design.floor + 0.001);
  const pan: Mesh = {points: [], normals: [], faces: []};
  for (const [a, b] of ground) {
    const first = pan.points.push(a, b, [0, b[1], b[2]], [0, a[1], a[2]]) - 4;
    for (let corner = 0; corner < 4; corner++) pan.normals.push([0, -1, 0]);
    pan.faces.push([first, first + 2, first + 1], [first, first + 3, first + 2]);
  }
  add2(fixed, 'recess', await simplified(pan, 0.004));

  // Windows, roof and pillars.
  const top = new Sheet(sheet.take(point => cabin(...point) - body(...point)));
  const screen = ([x, y, z]: Point3) =>
    smoothMax(smoothMax(wall(x, y, z) + 0.05, glass.header - z - 0.3 * x * x, 0.05), 0.012 - body(x, y, z), 0.02);
  const rearScreen = ([x, y, z]: Point3) =>
    smoothMax(
      smoothMax(wall(x, y, z) + 0.07, z + 0.1 * x * x - glass.rearTop, 0.08),
      smoothMax(glass.rearFoot - z, 0.014 - body(x, y, z), 0.03),
      0.08,
    );
  const sideWindow: Side = point => {
    const [x, y, z] = point;
    return smoothMax(
      smoothMax(roof(x, y, z) + 0.05, 0.016 - body(x, y, z), 0.02),
      Math.max(-leaning(quarter, point), z - 0.86),
      0.05,
    );
  };
  const windscreen = top.take(screen, 0.003);
  const rearWindow = top.take(rearScreen, 0.003);
  const sides = new Sheet(top.take(sideWindow, 0.003));
  const pillar = sides.take(([, , z]) => Math.abs(z + 0.236) - 0.045);
  const fixedWindow = sides.take(point => leaning(division, point) + 0.022);
  const divider = sides.take(point => leaning(division, point) - 0.022);
  const frame = new Sheet(top.take(([x, y, z]) => roof(x, y, z) - wall(x, y, z) - 0.012));
  const rearPillar = frame.take(point => leaning({...quarter, z: quarter.z - 0.03}, point));
  for (const pane of [windscreen, rearWindow, fixedWindow]) await panel(fixed, 'glass', pane, 0);
  await withDoors('glass', sides.left, 0);
  await withDoors('trim', join(pillar, divider, frame.left));
  await panel(fixed, 'paint', rearPillar);
  await panel(fixed, 'black', top.left);

  // Nose.
  const nose: Side = ([, , z]) => 1.4 - z;
  const tail: Side = ([, , z]) => z + 1.4;
  const only =
    (end: Side, side: Side): Side =>
    (point, normal) =>
      Math.max(end(point, normal), side(point, normal));
  const onEnd = (points: Point2[], radius: number, end: Side): Side => {
    const shape = outline(points, radius);
    return only(end, point => shape(around(point), point[1]));
  };
  const across = (points: Point2[], radius: number, end: Side): Side => {
    const shape = outline(points, radius);
    return only(end, ([x, y]) => shape(x, y));
  };

  /** An opening with dark walls and floor; gives the floor. */
  async function recess(mesh: Mesh, depth: number, surface: Surface = 'recess') {
    const thin = flipped(await simplified(mesh, 0.0006));
    add2(
      fixed,
      surface,
      smoothed(
        walls(thin, (point, normal) => add(point, normal, depth)),
        30,
      ),
    );
    return lifted(mesh, -depth);
  }
  /** Something that stands on a floor, with sides of its own. */
  async function block(surface: Surface, mesh: Mesh, height: number) {
    const upper = lifted(await simplified(mesh, 0.0004), height);
    add2(fixed, surface, upper);
    add2(
      fixed,
      surface,
      smoothed(
        walls(upper, (point, normal) => add(point, normal, -height)),
        30,
      ),
    );
  }

  const headlamp = refined(sheet.take(onEnd(design.headlamp, 0.02, nose), GAP), skin, 1);
  {
    const depth = 0.022;
    const floor = new Sheet(await recess(headlamp, depth, 'trim'));
    const shape = outline(design.headlamp, 0.02);
    const middle = settle((...point) => skin(...point) + depth, design.lens);
    const [lx, ly] = [around(middle), middle[1]];
    const lit = floor.take(point => {
      const u = around(point);
      return smoothMax(
        Math.abs(shape(u, point[1]) + 0.02) - 0.006,
        Math.max(point[1] - 0.765 - (u - 1) * 0.1, 0.56 - u),
        0.004,
      );
    });
    await block('lamp', lit, 0.012);
    const lens = floor.take(point => Math.hypot(around(point) - lx, (point[1] - ly) * 1.2) - 0.029);
    const thin = await simplified(lens, 0.0006);
    const off = minus(design.lens, middle);
    if (Math.hypot(...off) > 0.02)
      throw new Error(`The lens lies ${off.map(value => value.toFixed(3))} beside the lamp`);
    add2(fixed, 'black', moved(lifted(thin, 0.004), off));
    for (const shift of [0, -0.13]) {
      const ring: Side = point =>
        Math.abs(Math.hypot(around(point) - lx - shift, (point[1] - ly) * 1.2) - 0.037) - 0.006;
      await block('alloy', floor.take(ring), 0.01);
    }
    await panel(fixed, 'trim', floor.left, 0);
  }

  const grille = sheet.take(across(design.grille, 0.03, nose), 0);
  const lip = outline(design.grille, 0.03);
  await block('alloy', sheet.take(only(nose, ([x, y]) => lip(x, y) - 0.009)), 0.004);
  const intake = sheet.take(across(design.intake, 0.025, nose), 0);
  for (const [opening, pitch, surface] of [
    [grille, 0.042, 'trim'],
    [intake, 0.03, 'trim'],
  ] as const) {
    const fine = refined(opening, skin, 1);
    const floor = new Sheet(await recess(fine, 0.045));
    const bars = floor.take(([, y]) => Math.abs(((y / pitch) % 1) - 0.5) * pitch - 0.006);
    await block(surface, bars, 0.03);
    await panel(fixed, 'recess', floor.left, 0);
  }

  // Tail.
  const tailLamp = refined(sheet.take(onEnd(design.tailLamp, 0.018, tail), GAP), skin, 1);
  {
    const shape = outline(design.tailLamp, 0.018);
    const face = new Sheet(tailLamp);
    const edge = face.take(point => -shape(around(point), point[1]) - 0.012);
    await panel(fixed, 'trim', edge, 0.02);
    await panel(fixed, 'tail', face.left, 0);
  }

  // Bumpers, sills, bonnet, lid, doors and wings.
  const under = (end: Side, edge: Curve): Side => only(end, point => point[1] - edge(clamp(around(point), 0, 1.4)));
  await panel(fixed, 'white', sheet.take(under(nose, design.bumper), GAP));
  await panel(fixed, 'white', sheet.take(under(tail, design.rearBumper), GAP));
  await panel(
    fixed,
    'white',
    sheet.take(([, y]) => y - 0.343, GAP),
  );
  await panel(
    fixed,
    'paint',
    sheet.take(([x, , z]) => Math.max(x - design.bonnet(z), 0.95 - z), GAP),
  );
  await panel(
    fixed,
    'paint',
    sheet.take(([x, , z]) => Math.max(x - design.lid, z + 1.7), GAP),
  );
  const band = ([, y, z]: Point3) => y - lines.shoulder(z) + 0.135;
  const [strip] = split(sheet.left, point => Math.max(Math.abs(band(point)) - 0.04, Math.abs(point[2] + 0.02) - 0.98));
  const squares: Mesh[] = [];
  let columns = refined(strip, skin, 1);
  for (let column = 0; columns.faces.length > 0; column++) {
    const [cell, further] = split(columns, ([, , z]) => 0.93 - 0.034 * (column + 1) - z);
    columns = further;
    squares.push(split(cell, point => (column % 2 ? 1 : -1) * band(point))[0]);
  }
  const [checker] = split(join(...squares), point => Math.abs(band(point)) - 0.034);
  const raised = async (list: Part[], mesh: Mesh) =>
    add2(list, 'lettering', lifted(await simplified(mesh, 0.0003), 0.0014));
  const [rearChecker, others] = split(checker, inRear, design.doorGap);
  await raised(door, rearChecker);
  await raised(fixed, split(others, inFront, design.doorGap)[0]);
  const words = {left: [] as Part[], right: [] as Part[]};
  const doorWords = {left: [] as Part[], right: [] as Part[]};
  for (const [label, z, list] of [
    ['ОСТРЕЛ', 0.33, words],
    ['ТАКСИ', -0.56, doorWords],
  ] as const) {
    const word = text(label, 0.1);
    const [field] = split(sheet.left, point =>
      Math.max(Math.abs(point[1] - 0.48) - 0.07, Math.abs(point[2] - z) - 0.4),
    );
    const fine = refined(field, skin, 2);
    for (const [side, way] of [
      ['left', -1],
      ['right', 1],
    ] as const) {
      await raised(list[side], split(fine, point => word((point[2] - z) * way, point[1] - 0.43))[0]);
    }
  }
  await withDoors('paint', sheet.left);

  // The inner side of the sheet, seen through the windows and in the gaps.
  const deep = 0.055;
  const inner = surface((...point) => skin(...point) + deep, [-0.03, 0.12, -2.4], [1, 1.5, 2.4], 0.03);
  const lining = new Sheet(split(inner, ([x]) => x)[1]);
  lining.take(([, y]) => y - design.floor - 0.04);
  for (const axle of [lines.axles.front, lines.axles.rear]) {
    lining.take(([x, y, z]) => (x < 0.5 ? 1 : Math.hypot(y - lines.wheelRadius, z - axle) - lines.wheelRadius - 0.05));
  }
  const seen =
    (side: Side): Side =>
    (point, normal) =>
      side(settle(skin, add(point, normal, deep), 2), normal) + 0.004;
  for (const opening of [screen, rearScreen, sideWindow]) lining.take(seen(opening));
  const doorLining = lining.take(seen(point => Math.max(inRear(point, point), 0.5 - point[0])));
  add2(door, 'doorTrim', flipped(await simplified(doorLining, 0.002)));
  const room = lining.take(([, , z]) => Math.abs(z + 0.35) - 1.45);
  add2(fixed, 'black', flipped(await simplified(room, 0.002)), true);
  add2(fixed, 'recess', flipped(await simplified(lining.left, 0.003)));

  return {fixed, door, words, doorWords};
}

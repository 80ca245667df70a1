/*
 * Divides the left half of the car's skin into finished parts, each with its surface. A shared
 * sheet is consumed step by step: a region is taken out with a signed condition, negative inside,
 * and later steps work on what is left, so their order decides who gets a disputed strip. The
 * parts gather in the workshop's `fixed` and `door` lists, while lettering is returned apart.
 * `windows` supplies the openings for both the glass and the lining behind it.
 */
import {at, smoothMax} from './curves.ts';
import type {CarDesign} from './design.ts';
import {nose, tail} from './ends.ts';
import type {Part} from './glb.ts';
import {checkerBand, doorWord} from './livery.ts';
import {
  add,
  flipped,
  join,
  type Mesh,
  mapped,
  openEdges,
  settle,
  simplified,
  smoothed,
  split,
  surface,
  walls,
} from './mesh.ts';
import {behind, GAP, Sheet, type Side, Workshop} from './workshop.ts';

/** The car's left half; `door` holds what moves with the rear door, the same on both sides. */
export interface Half {
  fixed: Part[];
  door: Part[];
  /** Lettering, which must not be mirrored: for each side as it stands on the left half. */
  words: Record<'left' | 'right', {fixed: Part; door: Part}>;
}

/** How far the inner side of the sheet lies under the outer one. */
const LINING = 0.055;

function wheelHousings({sheet, fixed, design}: Workshop): Promise<unknown> {
  const {axles, wheelRadius} = design.lines;
  // Both calls run up to their first `await` at once, so the front opening is out of the sheet
  // before the rear one is cut.
  return Promise.all(
    [axles.front, axles.rear].map(async axle => {
      // A cylinder about the axle, 0.03 wider than the wheel. Anything nearer to the centre line
      // than 0.5 gets the value 1 and stays.
      const opening = sheet.take(([x, y, z]) =>
        x < 0.5 ? 1 : Math.hypot(y - wheelRadius, z - axle) - wheelRadius - 0.03,
      );
      // Thinned before it is used twice, so that the back plate and the walls meet in the same
      // points.
      const thin = await simplified(opening, 0.001);
      const back = mapped(
        thin,
        ([, y, z]) => [0.56, y, z],
        () => [1, 0, 0],
      );
      // Edges at the floor return their own point and so get no wall, which leaves the housing
      // open below. The walls face away from the opening and have to be flipped to show their
      // inner side.
      const round = flipped(
        walls(thin, point => (point[1] < design.floor + 0.002 ? point : [0.56, point[1], point[2]])),
      );
      fixed.push({surface: 'recess', mesh: join(smoothed(round, 60), back)});
    }),
  );
}

/**
 * Spans a flat pan from the sheet's lower rim to the centre line, one quad for each open edge. It
 * needs the floor cut made in `panels`, which creates that rim.
 */
async function underside({sheet, fixed, design}: Workshop) {
  const pan: Mesh = {points: [], normals: [], faces: []};
  for (const edge of openEdges(sheet.left)) {
    const [a, b] = [at(sheet.left.points, edge[0]), at(sheet.left.points, edge[1])];
    // Both ends must lie at floor level; this passes over the centre line and the arches of the
    // wheels.
    if (Math.max(a[1], b[1]) > design.floor + 0.001) continue;
    const first = pan.points.push(a, b, [0, b[1], b[2]], [0, a[1], a[2]]) - 4;
    for (let corner = 0; corner < 4; corner++) pan.normals.push([0, -1, 0]);
    pan.faces.push([first, first + 2, first + 1], [first, first + 3, first + 2]);
  }
  fixed.push({surface: 'recess', mesh: await simplified(pan, 0.004)});
}

/** The openings of the windows, each as its glass lies in the cabin's surface. */
function windows({surfaces: {body, roof, wall}, design: {glass, quarter}}: Workshop) {
  // Conditions are intersected with a rounded maximum, which rounds the corners of the glass. The
  // term with x squared bends the upper edge: at x = 0.5 it lies 0.075 further back than in the
  // middle.
  const windscreen: Side = ([x, y, z]) => {
    const upper = smoothMax(wall(x, y, z) + 0.05, glass.header - z - 0.3 * x * x, 0.05);
    return smoothMax(upper, 0.012 - body(x, y, z), 0.02);
  };
  const rear: Side = ([x, y, z]) => {
    const upper = smoothMax(wall(x, y, z) + 0.07, z + 0.1 * x * x - glass.rearTop, 0.08);
    return smoothMax(upper, smoothMax(glass.rearFoot - z, 0.014 - body(x, y, z), 0.03), 0.08);
  };
  const side: Side = (point, normal) => {
    const height = smoothMax(roof(...point) + 0.05, 0.016 - body(...point), 0.02);
    return smoothMax(height, Math.max(-behind(quarter)(point, normal), point[2] - 0.86), 0.05);
  };
  return {windscreen, rear, side};
}

async function greenhouse(shop: Workshop, openings: ReturnType<typeof windows>) {
  const {design, surfaces} = shop;
  const {cabin, body, roof, wall} = surfaces;
  // Where the cabin's field is the smaller one, the skin belongs to the cabin rather than to the
  // body.
  const top = new Sheet(shop.sheet.take(point => cabin(...point) - body(...point)));
  const windscreen = top.take(openings.windscreen, 0.003);
  const rear = top.take(openings.rear, 0.003);
  const sides = new Sheet(top.take(openings.side, 0.003));
  const middlePillar = sides.take(([, , z]) => Math.abs(z + 0.236) - 0.045);
  // The quarter pane ends 0.022 behind the dividing line, and the next cut ends 0.022 before it.
  // Since the pane is already gone, that cut yields just the bar of 0.044 between them.
  const quarter = sides.take((point, normal) => behind(design.division)(point, normal) + 0.022);
  const division = sides.take((point, normal) => behind(design.division)(point, normal) - 0.022);
  for (const pane of [windscreen, rear, quarter]) await shop.panel('glass', pane, 0);
  await shop.panelAcrossDoors('glass', sides.left, 0);

  const frame = new Sheet(top.take(point => roof(...point) - wall(...point) - 0.012));
  const rearPillar = frame.take(behind({...design.quarter, z: design.quarter.z - 0.03}));
  const belt = frame.take((point, normal) =>
    Math.max(Math.abs(body(...point) - 0.0085) - 0.003, -behind(design.quarter)(point, normal), point[2] - 0.9),
  );
  await shop.panelAcrossDoors('alloy', belt, 0);
  await shop.panelAcrossDoors('trim', join(middlePillar, division, frame.left));
  await shop.panel('paint', rearPillar);
  await shop.panel('black', top.left);
}

/** The inner side of the sheet, which shows through the windows and in the gaps. */
async function lining({design, surfaces: {skin}, fixed, door, inRearDoor}: Workshop, openings: Side[]) {
  const {axles, wheelRadius} = design.lines;
  // Adding to the field moves its zero inwards by `LINING`. The grid starts a little beyond the
  // centre plane so that the cut at x = 0 gets a clean edge.
  const inner = surface((...point) => skin(...point) + LINING, [-0.03, 0.12, -2.4], [1, 1.5, 2.4], 0.03);
  const sheet = new Sheet(split(inner, ([x]) => x)[1]);
  sheet.take(([, y]) => y - design.floor - 0.04);
  for (const axle of [axles.front, axles.rear]) {
    sheet.take(([x, y, z]) => (x < 0.5 ? 1 : Math.hypot(y - wheelRadius, z - axle) - wheelRadius - 0.05));
  }
  // Carries a condition made for the outer skin to the lining: the point goes out along its
  // normal, is settled on the skin and is tested there. The added 0.004 makes the opening slightly
  // smaller, so the lining reaches past the edge of the sheet.
  const under =
    (side: Side): Side =>
    (point, normal) =>
      side(settle(skin, add(point, normal, LINING), 2), normal) + 0.004;
  for (const opening of openings) sheet.take(under(opening));
  const doorSide = sheet.take(under((point, normal) => Math.max(inRearDoor(point, normal), 0.5 - point[0])));
  const room = sheet.take(([, , z]) => Math.abs(z + 0.35) - 1.45);
  door.push({surface: 'doorTrim', mesh: flipped(await simplified(doorSide, 0.002))});
  fixed.push({surface: 'black', inside: true, mesh: flipped(await simplified(room, 0.002))});
  fixed.push({surface: 'recess', mesh: flipped(await simplified(sheet.left, 0.003))});
}

/**
 * The floor cut has to come first, and the wheel openings before the pan. Sill, bonnet and lid
 * leave the sheet before the rest is painted as one piece.
 */
export async function panels(design: CarDesign): Promise<Half> {
  const shop = new Workshop(design);
  const {sheet} = shop;
  sheet.take(([, y]) => y - design.floor);
  await wheelHousings(shop);
  await underside(shop);
  const openings = windows(shop);
  await greenhouse(shop, openings);
  await nose(shop);
  await tail(shop);

  const {inFrontDoor, inRearDoor} = shop;
  // Low strips outside both doors: the negated door conditions are below 0 only there.
  const sill = new Sheet(
    sheet.take((...at) => Math.max(at[0][1] - 0.352, -inFrontDoor(...at), -inRearDoor(...at)), GAP),
  );
  await shop.panel(
    'trim',
    sill.take(([, y]) => y - 0.235),
    0,
  );
  const bonnet = sheet.take(([x, , z]) => Math.max(x - design.bonnet(z), 0.95 - z), GAP);
  const lid = sheet.take(([x, , z]) => Math.max(x - design.lid, z + 1.7), GAP);
  await shop.panel('white', sill.left);
  await shop.panel('paint', bonnet);
  await shop.panel('paint', lid);
  await checkerBand(shop);
  const [front, rear] = [0.33, -0.56];
  // The right side's words change places because they are read from the tail to the nose. After
  // mirroring, both sides show the same word first.
  const words = {
    left: {fixed: await doorWord(shop, 'ОСТРЕЛ', front, 'left'), door: await doorWord(shop, 'ТАКСИ', rear, 'left')},
    right: {fixed: await doorWord(shop, 'ТАКСИ', front, 'right'), door: await doorWord(shop, 'ОСТРЕЛ', rear, 'right')},
  };
  await shop.panelAcrossDoors('paint', sheet.left);
  await lining(shop, Object.values(openings));
  return {fixed: shop.fixed, door: shop.door, words};
}

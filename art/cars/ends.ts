/*
 * Cuts the lamps, grilles, vent and bumpers of both ends out of the body sheet that the workshop
 * holds. Each region is a field that is negative inside it, and many are drawn over height and
 * distance around the corner. `take` cuts such a region out and `left` is what remains, so the
 * order of calls decides which part gets an overlap. Lamps and openings come first, then the
 * valance, and the bumper last.
 */
import {type Curve, clamp, outline, type Point2, type Point3, smoothMax, smoothstep} from './curves.ts';
import {lifted, type Mesh, minus, moved, refined, settle, simplified} from './mesh.ts';
import {around, both, facing, GAP, NOSE, Sheet, type Side, TAIL, type Workshop, wrapped} from './workshop.ts';

/**
 * Negative below the edge. Past 1.4 around the corner the edge keeps the height it has there
 * instead of following the curve on.
 */
const under =
  (edge: Curve): Side =>
  point =>
    point[1] - edge(clamp(around(point), 0, 1.4));

/** How deep a headlamp's inside lies under the sheet. */
const LAMP_DEPTH = 0.026;

async function headlamp(shop: Workshop) {
  const {design, surfaces} = shop;
  const opening = shop.sheet.take(both(NOSE, wrapped(design.headlamp, 0.02)), GAP);
  const floor = await shop.sunk(refined(opening, surfaces.skin, 2), LAMP_DEPTH, 'trim');
  const shape = outline(design.headlamp, 0.02);
  /** Negative where the daytime light runs: along the lower edge, and up at its outer end. */
  const under = ([x, y, z]: Point3) => {
    const u = around([x, y, z]);
    // The larger value counts, so both limits must hold: at u = 1 only heights below 0.765 pass,
    // and nothing passes where u is under 0.56.
    return Math.max(y - 0.765 - (u - 1) * 0.12, 0.56 - u);
  };
  await shop.block(
    'lamp',
    floor.take(point => smoothMax(Math.abs(shape(around(point), point[1]) + 0.014) - 0.0045, under(point), 0.004)),
    0.021,
  );

  // Adding the depth moves the field's zero from the skin to the lamp's floor. `off` is the step
  // from there to the designed lens, and more than 25 mm of it stops the build.
  const centre = settle((...point) => surfaces.skin(...point) + LAMP_DEPTH, design.lens);
  const off = minus(design.lens, centre);
  if (Math.hypot(...off) > 0.025) throw new Error(`The lens lies ${off.map(part => part.toFixed(3))} beside its lamp`);
  const beside =
    (ahead: number): Side =>
    point =>
      Math.hypot(Math.max(0, Math.abs(around(point) - around(centre) + ahead) - 0.016), (point[1] - centre[1]) * 1.1);
  const lens = await simplified(
    floor.take(point => Math.hypot(around(point) - around(centre), (point[1] - centre[1]) * 1.1) - 0.0235),
    0.0004,
  );
  shop.fixed.push({surface: 'black', mesh: moved(lifted(lens, 0.004), off)});
  for (const ahead of [0, 0.105]) {
    const hood: Side = (point, normal) => Math.abs(beside(ahead)(point, normal) - 0.0275) - 0.0035;
    await shop.block('trim', floor.take(hood), Math.hypot(...off) + 0.006);
  }
  // Beside the light this piece stays 30 mm inside the outline, clear of the light's inner edge at
  // 18.5 mm; 20 mm further on it widens to 10 mm.
  await shop.block(
    'alloy',
    floor.take(point => shape(around(point), point[1]) + 0.03 - 0.02 * smoothstep(under(point), 0, 0.02)),
    0.002,
  );
  await shop.panel('trim', floor.left, 0);
}

/** An opening with bars across it. */
async function grille(shop: Workshop, shape: Side, pitch: number, lip: number) {
  const opening = shop.sheet.take(both(NOSE, shape));
  // The opening must be cut out before this: the widened shape covers it too, and only because it
  // is gone does a rim of width `lip` remain.
  if (lip > 0)
    await shop.block('alloy', shop.sheet.take(both(NOSE, (point, normal) => shape(point, normal) - lip)), 0.004);
  const floor = await shop.sunk(refined(opening, shop.surfaces.skin, 1), 0.045, 'recess');
  await shop.block(
    'trim',
    floor.take(([, y]) => Math.abs(((y / pitch) % 1) - 0.5) * pitch - 0.006),
    0.03,
  );
  await shop.panel('recess', floor.left, 0);
}

/** The dark lower edge of a bumper under a thin coloured line. */
async function valance(shop: Workshop, end: Side, edge: Curve) {
  await shop.panel('trim', shop.sheet.take(both(end, under(edge))), 0.012);
  // What lies below the edge is already taken, so this yields a 9 mm strip above it that ends 1.02
  // around the corner.
  const line = both(end, (point, normal) => Math.max(under(edge)(point, normal) - 0.009, around(point) - 1.02));
  await shop.block('accent', shop.sheet.take(line), 0.002);
}

/** Painted above, white below, in two pieces with a fine joint. */
async function bumper(shop: Workshop, mesh: Mesh, edge: Curve) {
  const whole = new Sheet(mesh);
  await shop.panel('white', whole.take(under(edge), 0.002));
  await shop.panel('paint', whole.left);
}

export async function nose(shop: Workshop) {
  const {design, sheet, surfaces} = shop;
  await headlamp(shop);
  await grille(shop, facing(design.grille, 0.03), 0.042, 0.009);
  await grille(shop, facing(design.intake, 0.02), 0.03, 0);

  const vent = await shop.sunk(
    refined(sheet.take(both(NOSE, wrapped(design.vent, 0.015))), surfaces.skin, 1),
    0.035,
    'recess',
  );
  const [edge = [0, 0], foot = [0, 0]] = design.vent;
  // Returns the signed distance from the line through the vent's outer edge, and the share of the
  // way from `foot` (0) to `edge` (1). The two points must differ.
  const along = (point: readonly number[]): Point2 => {
    const [u, v] = [(point[0] ?? 0) - foot[0], (point[1] ?? 0) - foot[1]];
    const [du, dv] = [edge[0] - foot[0], edge[1] - foot[1]];
    const length = Math.hypot(du, dv);
    return [(u * dv - v * du) / length, (u * du + v * dv) / length / length];
  };
  const strip: Side = point => {
    const [across, share] = along([around(point), point[1]]);
    return Math.max(Math.abs(Math.abs(across) - 0.022) - 0.005, (Math.abs(share - 0.5) - 0.34) * 0.2);
  };
  await shop.block('lamp', vent.take(strip), 0.02);
  await shop.panel('recess', vent.left, 0);

  // Has to precede the bumper, whose region also reaches down over the valance and would take it
  // along.
  await valance(shop, NOSE, design.valance.front);
  await bumper(shop, sheet.take(both(NOSE, under(design.bumper)), GAP), design.white.front);
}

export async function tail(shop: Workshop) {
  const {design, sheet, surfaces} = shop;
  const shape = wrapped(design.tailLamp, 0.018);
  const lamp = refined(sheet.take(both(TAIL, shape), GAP), surfaces.skin, 2);
  const floor = await shop.sunk(lamp, 0.012, 'trim');
  const frame: Side = (point, normal) => Math.abs(shape(point, normal) + 0.014) - 0.0065;
  // Ribs 6.4 mm high repeat every 12.5 mm, starting 27 mm inside the outline. The frame ends at
  // 20.5 mm, which leaves 6.5 mm of floor between them.
  const ribs: Side = (point, normal) =>
    Math.max(shape(point, normal) + 0.027, Math.abs(((point[1] / 0.0125) % 1) - 0.5) * 0.0125 - 0.0032);
  await shop.block('tail', floor.take(frame), 0.01);
  await shop.block('tail', floor.take(ribs), 0.003);
  await shop.panel('recess', floor.left, 0);
  const {garnish} = design;
  await shop.block(garnish.surface, sheet.take(both(TAIL, facing(garnish.shape, 0.004))), 0.004);
  await shop.block('tail', sheet.take(both(TAIL, wrapped(design.reflector, 0.01))), 0.002);
  await valance(shop, TAIL, design.valance.rear);
  await bumper(shop, sheet.take(both(TAIL, under(design.rearBumper)), GAP), design.white.rear);
}

import {type Curve, clamp, outline, type Point2, smoothMax} from './curves.ts';
import {lifted, minus, moved, refined, settle, simplified} from './mesh.ts';
import {around, both, facing, GAP, NOSE, type Side, TAIL, type Workshop, wrapped} from './workshop.ts';

const under =
  (edge: Curve): Side =>
  point =>
    point[1] - edge(clamp(around(point), 0, 1.4));

/** How deep a headlamp's inside lies under the sheet. */
const LAMP_DEPTH = 0.022;

async function headlamp(shop: Workshop) {
  const {design, surfaces} = shop;
  const opening = shop.sheet.take(both(NOSE, wrapped(design.headlamp, 0.02)), GAP);
  const floor = await shop.sunk(refined(opening, surfaces.skin, 1), LAMP_DEPTH, 'trim');
  const shape = outline(design.headlamp, 0.02);
  await shop.block(
    'lamp',
    floor.take(point => {
      const u = around(point);
      const upper = Math.max(point[1] - 0.765 - (u - 1) * 0.1, 0.56 - u);
      return smoothMax(Math.abs(shape(u, point[1]) + 0.02) - 0.006, upper, 0.004);
    }),
    0.012,
  );

  const centre = settle((...point) => surfaces.skin(...point) + LAMP_DEPTH, design.lens);
  const off = minus(design.lens, centre);
  if (Math.hypot(...off) > 0.02) throw new Error(`The lens lies ${off.map(part => part.toFixed(3))} beside its lamp`);
  const from =
    (ahead: number): Side =>
    point =>
      Math.hypot(around(point) - around(centre) + ahead, (point[1] - centre[1]) * 1.2);
  const lens = await simplified(
    floor.take((point, normal) => from(0)(point, normal) - 0.029),
    0.0006,
  );
  shop.fixed.push({surface: 'black', mesh: moved(lifted(lens, 0.004), off)});
  for (const ahead of [0, 0.13]) {
    const ring: Side = (point, normal) => Math.abs(from(ahead)(point, normal) - 0.037) - 0.006;
    await shop.block('alloy', floor.take(ring), 0.01);
  }
  await shop.panel('trim', floor.left, 0);
}

/** An opening with bars across it. */
async function grille(shop: Workshop, shape: Side, pitch: number, lip: number) {
  const opening = shop.sheet.take(both(NOSE, shape));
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
  const line = both(end, (point, normal) => Math.max(under(edge)(point, normal) - 0.009, around(point) - 1.02));
  await shop.block('accent', shop.sheet.take(line), 0.002);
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

  await valance(shop, NOSE, design.valance.front);
  await shop.panel('white', sheet.take(both(NOSE, under(design.bumper)), GAP));
}

export async function tail(shop: Workshop) {
  const {design, sheet, surfaces} = shop;
  const lamp = refined(sheet.take(both(TAIL, wrapped(design.tailLamp, 0.018)), GAP), surfaces.skin, 1);
  const shape = wrapped(design.tailLamp, 0.018);
  const floor = await shop.sunk(lamp, 0.004, 'trim');
  await shop.block(
    'tail',
    floor.take((point, normal) => {
      const inwards = -shape(point, normal);
      return Math.max(0.01 - inwards, 0.0035 - Math.abs(inwards - 0.03));
    }),
    0.004,
  );
  await shop.panel('trim', floor.left, 0);
  await shop.block('tail', sheet.take(both(TAIL, wrapped(design.reflector, 0.01))), 0.002);
  await valance(shop, TAIL, design.valance.rear);
  await shop.panel('white', sheet.take(both(TAIL, under(design.rearBumper)), GAP));
}

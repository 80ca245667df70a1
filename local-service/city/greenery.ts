/*
 * Furnishes the generated streets, parks, hills and blocks with trees, lamps, benches, hedges and
 * rocks, as points and lines in metres around the middle of the city. `plantCity` goes over the
 * ways, then the grounds, then the blocks, and passes one seeded `Chance` to the helpers. That
 * stream is the shared state: an extra draw or another order changes what is planted afterwards,
 * while two calls with the same plan agree. `canopyOver` starts a stream of its own and keeps only
 * the avenue rows, widened into areas.
 */
import {junctionsOf, stopsOf, stretch} from './bridges.ts';
import {type Chance, chanceFrom} from './chance.ts';
import {inset} from './mesh.ts';
import {
  add,
  alongLine,
  at,
  boxOf,
  distance,
  Grid,
  holds,
  left,
  lineLength,
  nearestOn,
  type Spot,
  scale,
  strip,
  towards,
} from './plane.ts';
import {type Block, innerLand, type Plan, type Way} from './streets.ts';

/** Something that stands in the street: a point, or a line when it is long. */
export interface Planted {
  kind:
    | 'tree'
    | 'tree_row'
    | 'hedge'
    | 'street_lamp'
    | 'bench'
    | 'bollard'
    | 'drinking_water'
    | 'waste_basket'
    | 'planter'
    | 'rock';
  spots: Spot[];
  height_m?: number;
  crown_m?: number;
  dimension_estimated?: boolean;
  /** Degrees clockwise from north. */
  heading?: number;
}

const MAPPED = 1700; // m from the middle of the city; beyond it nobody has mapped single objects
const LINED = new Set<Way['kind']>(['primary', 'secondary', 'tertiary']);
const CORNER = 16; // m from a junction that stay free to look round

const tenth = (value: number) => Math.round(value * 10) / 10;
/**
 * With x to the east and y to the north, `atan2(x, y)` counts clockwise from north: [1, 0] gives
 * 90, and [-1, 0] gives -90, which the added 360 turns into 270.
 */
const headingOf = ([x, y]: Spot) => Math.round(((Math.atan2(x, y) * 180) / Math.PI + 360) % 360);

/** Trees, rows, hedges, lamps and benches of the inner city. */
export function plantCity(plan: Plan): Planted[] {
  const chance = chanceFrom('greenery');
  const planted: Planted[] = [];
  const near = (spot: Spot) => distance(spot, [0, 0]) < MAPPED;
  const junctions = junctionsOf(plan.ways);
  for (const way of plan.ways) {
    // The spot halfway down the list decides for the whole way, index 2 of 5, so a street is
    // planted to its end or not at all. Bridges and tunnels stay bare.
    if (way.brunnel || !near(at(way.line, way.line.length >> 1))) continue;
    if (LINED.has(way.kind)) planted.push(...avenue(way, junctions, chance));
    else if (way.kind === 'minor') planted.push(...sideStreet(way, junctions, chance));
    else if (way.kind === 'pedestrian') planted.push(...promenade(way, chance));
    else if (way.kind === 'path') planted.push(...parkPath(way, chance));
  }

  // The boxes are 3 m wider than the paths, more than the 2.5 m a tree must keep away, so looking
  // up a single point still finds the paths that matter.
  const paths = new Grid<Way>(120);
  for (const way of plan.ways) if (way.kind === 'path') paths.put(boxOf(way.line, 3), way);
  const free = (spot: Spot) =>
    [...paths.near([spot[0], spot[1], spot[0], spot[1]])].every(way => nearestOn(way.line, spot).distance > 2.5);
  for (const ground of plan.grounds) {
    if (!near(at(ground.ring, 0).at)) continue;
    const land = inset(ground.ring, 3);
    if (land.length < 3) continue;
    // Trees on a path are dropped only after the grove is complete, so the paths have no effect on
    // the draws that follow.
    if (ground.kind === 'park') planted.push(...grove(land, 260, chance).filter(({spots}) => free(at(spots, 0))));
    if (ground.kind === 'hill') planted.push(...grove(land, 700, chance), ...rocks(land, chance));
  }
  for (const block of plan.blocks) {
    if (block.village || !near(at(block.land, 0).at)) continue;
    if (block.green) planted.push(...grove(innerLand(block, 2), 200, chance));
    if (block.green || (block.fabric === 'panel' && chance.likely(0.4))) planted.push(...hedges(block, chance));
  }
  return planted;
}

/** What crowns cover as it is seen from the air: stands in parks, and rows along the avenues. */
export function canopyOver(plan: Plan): Spot[][] {
  const junctions = junctionsOf(plan.ways);
  const chance = chanceFrom('greenery');
  // Rows count out to 3400 m, judged by the first spot of the way. Each avenue row carries its
  // `crown_m`; the default of 5 only satisfies the optional field.
  return plan.ways
    .filter(way => LINED.has(way.kind) && !way.brunnel && distance(at(way.line, 0), [0, 0]) < 2 * MAPPED)
    .flatMap(way => avenue(way, junctions, chance))
    .filter(({kind}) => kind === 'tree_row')
    .map(({spots, crown_m = 5}) => strip(spots, crown_m / 2));
}

/** The free stretches of a street between its corners. */
function* stretches({line}: Way, junctions: Set<Spot>): Generator<Spot[]> {
  const stops = stopsOf(line, junctions);
  for (let i = 1; i < stops.length; i++) {
    // Both corners take 16 m, so stops at 0 and 60 leave 16 to 44, while stops 50 m apart leave
    // exactly 18 m and are skipped.
    const [from, to] = [at(stops, i - 1) + CORNER, at(stops, i) - CORNER];
    if (to - from > 18) yield stretch(line, from, to);
  }
}

const beside = (line: readonly Spot[], metres: number): Spot[] =>
  line.map((spot, i) => {
    // The direction runs from the spot before to the spot after, which evens out a bend. The
    // clamped indexes let the first and last spot use their only segment.
    const way = towards(at(line, Math.max(0, i - 1)), at(line, Math.min(line.length - 1, i + 1)));
    return add(spot, scale(left(way), metres));
  });

function avenue(way: Way, junctions: Set<Spot>, chance: Chance): Planted[] {
  const planted: Planted[] = [];
  // A street 14 m wide gets its trees 8.6 m from the middle line and its lamps at 7.9 m, between
  // trees and carriageway.
  const kerb = way.width / 2 + 1.6;
  for (const line of stretches(way, junctions)) {
    const size = {height_m: tenth(chance.range(8, 15)), crown_m: tenth(chance.range(4, 6.5))};
    for (const side of [-1, 1])
      if (chance.likely(0.78)) planted.push({kind: 'tree_row', spots: beside(line, side * kerb), ...size});
    planted.push(...lamps(line, kerb - 0.7, 38, 9));
  }
  return planted;
}

function sideStreet(way: Way, junctions: Set<Spot>, chance: Chance): Planted[] {
  const planted: Planted[] = [];
  const leafy = way.width > 5 && chance.likely(0.4);
  for (const line of stretches(way, junctions)) {
    planted.push(...lamps(line, way.width / 2 + 0.6, 46, 6));
    if (!leafy) continue;
    const side = chance.likely(0.5) ? 1 : -1;
    for (let along = 4; along < lineLength(line); along += chance.range(8, 13)) {
      const {spot, direction} = alongLine(line, along);
      planted.push(tree(add(spot, scale(left(direction), side * (way.width / 2 + 1.2))), 0.75, chance));
    }
  }
  return planted;
}

/** Lamps on both sides in turn, each facing the carriageway. */
function* lamps(line: readonly Spot[], aside: number, step: number, height: number): Generator<Planted> {
  // Lamps take no draws, so another spacing or height leaves the rest of the planting as it was.
  let side = 1;
  for (let along = 2; along < lineLength(line); along += step) {
    const {spot, direction} = alongLine(line, along);
    // A lamp set to the west, outward [-1, 0], gets the reversed direction [1, 0] and so heading
    // 90.
    const outward = scale(left(direction), side);
    yield {
      kind: 'street_lamp',
      spots: [add(spot, scale(outward, aside))],
      height_m: height,
      heading: headingOf(scale(outward, -1)),
    };
    side = -side;
  }
}

function promenade(way: Way, chance: Chance): Planted[] {
  const length = lineLength(way.line);
  const edge = way.width / 2 - 1;
  const planted: Planted[] = [...lamps(way.line, edge, 24, 4.5)];
  for (const end of [3, length - 3]) {
    const {spot, direction} = alongLine(way.line, end);
    for (const aside of [-1.6, 0, 1.6])
      planted.push({kind: 'bollard', spots: [add(spot, scale(left(direction), aside))], height_m: 0.9});
  }
  if (edge < 2) return planted;
  // Benches start more than 8 m before the end, which leaves room for the fountain 6 m further on.
  for (let along = 12; along < length - 8; along += chance.range(15, 24)) {
    const {spot, direction} = alongLine(way.line, along);
    const aside = scale(left(direction), chance.likely(0.5) ? edge : -edge);
    const place = (further: number) => add(add(spot, aside), scale(direction, further));
    // Long benches are mapped as lines.
    if (chance.likely(0.3)) planted.push({kind: 'bench', spots: [place(0), place(2.4)]});
    else planted.push({kind: 'bench', spots: [place(0)], heading: headingOf(scale(aside, -1))});
    planted.push({kind: chance.pick(['waste_basket', 'planter', 'planter']), spots: [place(4.2)]});
    if (chance.likely(0.12)) planted.push({kind: 'drinking_water', spots: [place(6)], heading: headingOf(direction)});
  }
  return planted;
}

function parkPath(way: Way, chance: Chance): Planted[] {
  const planted: Planted[] = [];
  for (let along = 14; along < lineLength(way.line) - 6; along += chance.range(26, 44)) {
    const {spot, direction} = alongLine(way.line, along);
    const aside = scale(left(direction), way.width / 2 + 0.8);
    planted.push({kind: 'bench', spots: [add(spot, aside)], heading: headingOf(scale(aside, -1))});
    if (chance.likely(0.5)) planted.push({kind: 'waste_basket', spots: [add(add(spot, aside), scale(direction, 2))]});
  }
  return planted;
}

/** Single trees, one on about so many square metres. */
function grove(land: readonly Spot[], room: number, chance: Chance): Planted[] {
  if (land.length < 3) return [];
  const [west, south, east, north] = boxOf(land);
  const planted: Planted[] = [];
  const step = Math.sqrt(room);
  for (let x = west; x < east; x += step)
    for (let y = south; y < north; y += step) {
      // Each cell draws one spot inside itself, which avoids straight rows. Cells at the edge may
      // put theirs outside the land, and these stay empty.
      const spot: Spot = [x + chance.range(0, step), y + chance.range(0, step)];
      if (holds(land, spot)) planted.push(tree(spot, 1, chance));
    }
  return planted;
}

/** Most trees were measured from the air; the size of some is a guess, and of others nothing is known. */
function tree(spot: Spot, size: number, chance: Chance): Planted {
  // The height is drawn even for a tree that will not show it. Below 0.15 nothing is known, from
  // there to 0.35 the size counts as estimated, and above that as measured.
  const height = size * chance.range(5, 16);
  const known = chance.next();
  if (known < 0.15) return {kind: 'tree', spots: [spot]};
  return {
    kind: 'tree',
    spots: [spot],
    height_m: tenth(height),
    crown_m: tenth(height * chance.range(0.42, 0.62)),
    ...(known < 0.35 && {dimension_estimated: true}),
  };
}

/**
 * Borrows only the spots of a sparse grove, with cells of about 72 m, and replaces the tree sizes.
 */
const rocks = (land: readonly Spot[], chance: Chance): Planted[] =>
  grove(land, 5200, chance).map(({spots}) => ({
    kind: 'rock',
    spots,
    height_m: tenth(chance.range(0.5, 2.2)),
    crown_m: tenth(chance.range(1, 4)),
  }));

/** A hedge along each side of the land, open where people come in. */
function hedges(block: Block, chance: Chance): Planted[] {
  const ring = innerLand(block, 1);
  return ring.flatMap((from, i): Planted[] => {
    const to = at(ring, i + 1);
    const length = distance(from, to);
    if (length < 14 || chance.likely(0.3)) return [];
    const way = towards(from, to);
    const on = (metres: number) => add(from, scale(way, metres));
    // The shortest side, 14 m, puts the gate between 4.9 and 9.1 m, so even the shorter piece, 1
    // to 2.9 m or 11.1 to 13 m, keeps some length.
    const gate = length * chance.range(0.35, 0.65);
    const size = {height_m: tenth(chance.range(0.8, 1.6)), crown_m: 0.9};
    return [
      {kind: 'hedge', spots: [on(1), on(gate - 2)], ...size},
      {kind: 'hedge', spots: [on(gate + 2), on(length - 1)], ...size},
    ];
  });
}

/*
 * Turns the city plan and its places into map features: shapes on the plane with a layer,
 * properties and the first zoom that shows them. drawCity gathers sketches from one function per
 * theme and adds the boxes at the end. drawEnvironment takes a separate path and returns plain
 * kinds of surface with their rings, without zooms or properties. Scattered trees draw on chances
 * seeded from fixed text or a ring's first corner, so their shapes depend on the input and on the
 * order of the draws.
 */
import {streamBeds} from './bridges.ts';
import {type Chance, chanceFrom} from './chance.ts';
import {DISTRICTS, FOOTHILLS, ISLANDS, path, RAILWAYS, REGION, RIVER, STREAMS, VILLAGES} from './geography.ts';
import {inset, landBox, outline} from './mesh.ts';
import type {Place} from './places.ts';
import {
  add,
  area,
  around,
  at,
  type Box,
  boxOf,
  distance,
  Grid,
  holds,
  left,
  type Spot,
  scale,
  smooth,
  spotAt,
  strip,
  towards,
} from './plane.ts';
import {hilltops, openSquares, rowingCanal} from './sites.ts';
import {type Block, type Ground, innerLand, type Plan, type Way} from './streets.ts';

export type Properties = Record<string, string | number | boolean>;

/** Something that a map layer shows, still on the plane. */
export interface Drawing {
  layer: 'water' | 'waterway' | 'landcover' | 'landuse' | 'park' | 'place' | 'poi' | 'transportation';
  shape: 'point' | 'line' | 'area';
  /**
   * For an area, the outer ring and then its holes; for a line, its points; for a point, a single
   * spot in a single list.
   */
  spots: Spot[][];
  /** The first tile zoom that carries it. */
  from: number;
  properties: Properties;
  id?: number;
  /**
   * Bounds of all the spots, worked out in drawCity, so the sketches do without it.
   */
  box: Box;
}

type Sketch = Omit<Drawing, 'box'>;

/** The main station and the two smaller ones. */
const YARDS = [
  [24.7414, 42.1341],
  [24.743, 42.1732],
  [24.8035, 42.1376],
] as const;

/** The most important first. */
const ROAD_ORDER: Way['kind'][] = [
  'motorway',
  'trunk',
  'primary',
  'secondary',
  'tertiary',
  'minor',
  'service',
  'pedestrian',
  'track',
  'path',
];

/** Later features lie on top: a side street never runs over an avenue. */
export const inDrawingOrder = (ways: readonly Way[]) =>
  [...ways].sort((a, b) => ROAD_ORDER.indexOf(b.kind) - ROAD_ORDER.indexOf(a.kind));

export function drawCity(plan: Plan, places: readonly Place[]): Drawing[] {
  // The order of this list is the order of the result, and later features lie on top within it.
  // Ways are therefore sorted here, with the least important first.
  const sketches: Sketch[] = [
    ...drawWater(plan),
    ...drawCountry(plan),
    ...plan.grounds.flatMap(drawGround),
    ...plan.blocks.map(drawBlock),
    ...RAILWAYS.flatMap(drawRailwayLand),
    ...inDrawingOrder(plan.ways).map(drawWay),
    ...RAILWAYS.map(drawRailway),
    ...drawLabels(places),
  ];
  return sketches.map(sketch => ({...sketch, box: boxOf(sketch.spots.flat())}));
}

/**
 * An empty name adds no keys at all, so a nameless feature carries no blank label.
 */
const named = (name: string): Properties => (name ? {name, 'name:bg': name} : {});

function drawWater({river}: Plan): Sketch[] {
  const islands = ISLANDS.map(({path: line, halfWidth}) => {
    const spots = smooth(path(line), 45);
    // Widest in the middle and narrow at both ends, never under 2. The offsets 0.4 and 0.2 keep
    // the sine above zero at the first and last point, where a negative value would make the power
    // NaN. With 11 points, point 5 gives 5.4 / 10.8, half of pi, and so the full half-width.
    return strip(spots, i => Math.max(2, halfWidth * Math.sin((Math.PI * (i + 0.4)) / (spots.length - 0.2)) ** 0.6));
  });
  // The islands serve twice: as holes in the river's area, and further down as wooded land of
  // their own.
  return [
    {layer: 'water', shape: 'area', from: 10, spots: [river, ...islands], properties: {class: 'river'}},
    {
      layer: 'water',
      shape: 'area',
      from: 10,
      spots: [rowingCanal()],
      properties: {class: 'lake'},
    },
    {
      layer: 'waterway',
      shape: 'line',
      from: 10,
      spots: [smooth(path(RIVER.path), 120)],
      properties: {class: 'river', ...named(RIVER.name)},
    },
    ...streamBeds().map(
      (ring): Sketch => ({layer: 'water', shape: 'area', from: 12, spots: [ring], properties: {class: 'river'}}),
    ),
    ...STREAMS.map(
      (stream): Sketch => ({
        layer: 'waterway',
        shape: 'line',
        from: stream.kind === 'river' ? 10 : 11,
        spots: [smooth(path(stream.path), 130)],
        // The bed of a river is an area of its own, and its line only carries the name.
        properties: {
          class: stream.kind,
          ...(stream.kind !== 'river' && {width_m: stream.width}),
          ...named(stream.name),
        },
      }),
    ),
    ...islands.map(
      (ring): Sketch => ({layer: 'landcover', shape: 'area', from: 12, spots: [ring], properties: {class: 'wood'}}),
    ),
  ];
}

const cover = (ring: Spot[], kind: string, from: number): Sketch => ({
  layer: 'landcover',
  shape: 'area',
  from,
  spots: [ring],
  properties: {class: kind},
});

function drawGround(ground: Ground): Sketch[] {
  const {kind, name} = ground;
  const ring = outline(ground.ring);
  const chance = chanceFrom(`ground ${at(ring, 0).join()}`);
  if (kind === 'country') return [];
  if (kind === 'green' || kind === 'bank')
    return [cover(ring, 'grass', 11), ...groves(ring, chance, 0.25).map(grove => cover(grove, 'wood', 13))];
  if (kind === 'water') return [];
  // Hills become wood as a whole and need no groves; parks get groves on top of their own cover.
  const inner = inset(ground.ring, 1);
  return [
    {layer: 'park', shape: 'area', from: 10, spots: [inner], properties: {class: 'park', ...named(name)}},
    cover(inner, kind === 'hill' ? 'wood' : 'park', 11),
    ...(kind === 'hill' ? [] : groves(inner, chance, 0.45).map(grove => cover(grove, 'wood', 13))),
  ];
}

/** The forest of the mountain's foot in the south, trees along the river and copses between the fields. */
function drawCountry(plan: Plan): Sketch[] {
  const chance = chanceFrom('country');
  // Each point of the edge moves up to 260 metres north or south, and a second smoothing turns the
  // jumps into gentle bends.
  const edge = smooth(
    smooth(path(FOOTHILLS), 620).map((spot): Spot => add(spot, [0, chance.range(-260, 260)])),
    150,
  );
  // Must be read before the edge is reversed below, because reverse() changes the array in place
  // and would swap the two ends.
  const [west, east] = [at(edge, 0)[0], at(edge, -1)[0]];
  const south = spotAt(0, REGION.south - 0.06)[1];
  // Runs along the south, then back along the edge from its last point to its first, which closes
  // the ring without a crossing.
  const forest: Spot[] = [[west, south], [east, south], ...edge.reverse()];
  // Of 46 tries, only those that lie wholly within the forest remain, since they become holes in
  // its area.
  const clearings = Array.from({length: 46}, () =>
    blob([chance.range(west, east), chance.range(south, 0)], chance.range(90, 330), chance),
  ).filter(ring => ring.every(spot => holds(forest, spot)));

  const copses: Spot[][] = [];
  const built = new Grid<Box>(900);
  // Blocks are entered by their boxes, so a copse also keeps off the empty corners of a box around
  // a slanting block.
  for (const block of plan.blocks) built.put(landBox(block.land), landBox(block.land));
  for (let i = 0; i < 420; i++) {
    const middle = spotAt(chance.range(REGION.west, REGION.east), chance.range(42.05, REGION.north));
    // About one copse in eight is 3.4 times as large, with a radius between 85 and 204 metres.
    const size = chance.range(25, 60) * (chance.likely(0.12) ? 3.4 : 1);
    if (built.near(around(middle, size)).size === 0 && !holds(plan.river, middle))
      copses.push(blob(middle, size, chance));
  }

  const banks: Spot[][] = [];
  const river = smooth(path(RIVER.path), 160);
  for (const side of [-1, 1]) {
    for (let i = 2; i < river.length - 12; ) {
      const length = Math.round(chance.range(3, 10));
      const piece = river.slice(i, i + length);
      // Steps past the piece and a random gap before the test below, so that skipped pieces do not
      // hold up the loop.
      i += length + Math.round(chance.range(0, 3));
      if (piece.length < 3 || piece.some(([x]) => x > -3000 && x < 3400)) continue;
      const bed = smooth(piece, 55);
      const [breadth, phase] = [chance.range(26, 62), chance.range(0, 6)];
      const width = bed.map((_, k) => {
        // Stays strictly between 0 and 1, so the sine under the root is positive at both ends and
        // the belt tapers to little more than 3 metres there.
        const share = (k + 0.2) / (bed.length - 0.6);
        return 3 + breadth * Math.sin(Math.PI * share) ** 0.5 * (1 + 0.35 * Math.sin(phase + k * 0.8));
      });
      const off = bed.map((spot, k): Spot => {
        // The direction comes from the two neighbours. The indices are clamped because the bed is
        // an open line, and -1 would fetch its last point.
        const way = towards(at(bed, Math.max(0, k - 1)), at(bed, Math.min(bed.length - 1, k + 1)));
        // The belt's own half-width is added, so its inner edge follows the river bank. With a
        // river half-width of 100 and a belt of 40, the centre lies at 140 and the trees reach
        // from 100 to 180.
        return add(spot, scale(left(way), side * (RIVER.halfWidth + at(width, k))));
      });
      banks.push(strip(off, k => at(width, k)));
    }
  }
  return [
    {...cover(forest, 'wood', 10), spots: [forest, ...clearings]},
    ...[...copses, ...banks].map(ring => cover(ring, 'wood', 11)),
  ];
}

/** Rounded stands of trees that cover about a share of the land. */
export function groves(land: Spot[], chance: Chance, share: number): Spot[][] {
  const [west, south, east, north] = boxOf(land);
  const found: Spot[][] = [];
  // Grows with the land up to 60 metres. Below 6, which means under 1296 square metres, there is
  // no room for groves. The area is taken without its sign, so the turn of the ring does not
  // matter.
  const size = Math.min(60, Math.sqrt(Math.abs(area(land))) / 6);
  if (size < 6) return found;
  // The number of tries, not of groves: those that cross the border are dropped, so the covered
  // share comes out lower. Land of 120 by 120 metres gives a size of 20 and, for a share of 0.45,
  // 6480 / 800 or 8 tries.
  const count = Math.min(260, Math.round((Math.abs(area(land)) * share) / (size * size * 2)));
  for (let i = 0; i < count; i++) {
    const middle: Spot = [chance.range(west, east), chance.range(south, north)];
    const grove = blob(middle, size * chance.range(0.5, 1.2), chance);
    if (grove.every(spot => holds(land, spot))) found.push(grove);
  }
  return found;
}

/**
 * Eleven corners at even angles, each at its own distance of 0.72 to 1.15 times the radius, so the
 * outline is uneven but never crosses itself.
 */
function blob(middle: Spot, radius: number, chance: Chance): Spot[] {
  return Array.from({length: 11}, (_, i): Spot => {
    const angle = (i / 11) * 2 * Math.PI;
    const size = radius * chance.range(0.72, 1.15);
    return [middle[0] + Math.cos(angle) * size, middle[1] + Math.sin(angle) * size];
  });
}

/**
 * Map class by fabric, read for blocks that are not green. A new fabric needs an entry here.
 */
const LANDUSE = {
  old: 'residential',
  lanes: 'commercial',
  centre: 'residential',
  mixed: 'residential',
  panel: 'residential',
  houses: 'residential',
  industry: 'industrial',
};

function drawBlock(block: Block): Sketch {
  if (block.green)
    return {layer: 'park', shape: 'area', from: 11, spots: [innerLand(block)], properties: {class: 'park'}};
  const properties = {class: LANDUSE[block.fabric]};
  return {layer: 'landuse', shape: 'area', from: 10, spots: [outline(block.land)], properties};
}

const FIRST_ZOOM: Record<Way['kind'], number> = {
  motorway: 10,
  trunk: 10,
  primary: 10,
  secondary: 10,
  tertiary: 11,
  minor: 12,
  service: 13,
  pedestrian: 12,
  track: 13,
  path: 13,
};

/**
 * Spreading a false or missing value adds nothing, so an optional key is absent rather than false.
 * The lane count sits inside the width condition and is left out together with it.
 */
export function roadProperties(way: Way): Properties {
  return {
    class: way.kind,
    ...(way.kind === 'pedestrian' || way.kind === 'path'
      ? {subclass: way.kind === 'path' ? 'footway' : 'pedestrian'}
      : {}),
    // The old promenade carries no width of its own: readers know it by its identity.
    ...(way.id !== 118820595 && {width_m: way.width, ...(way.lanes && {lanes: way.lanes})}),
    ...(way.brunnel && {brunnel: way.brunnel, layer: way.brunnel === 'bridge' ? 1 : -1}),
    ...(way.surface && {surface: way.surface}),
    ...(way.oneway && {oneway: 1}),
    ...named(way.name),
    feature_kind: 'road',
    source_feature_id: `way:${way.id}`,
    geometry_source: 'openstreetmap-current',
    routable: way.kind !== 'path' && way.kind !== 'track',
    construction: false,
  };
}

const drawWay = (way: Way): Sketch => ({
  layer: 'transportation',
  shape: 'line',
  from: FIRST_ZOOM[way.kind],
  spots: [way.line],
  properties: roadProperties(way),
  id: way.id,
});

/** Ballast and ditches along the tracks, broad where trains are shunted. */
function drawRailwayLand({path: line}: (typeof RAILWAYS)[number]): Sketch[] {
  const curve = smooth(path(line), 90);
  // Half-widths: 10 metres in the open and 36 at a yard, fading out over 520. At 390 metres from
  // the nearest yard the root of 0.25 adds 13, which makes 23. The floor at 0 keeps the root real
  // farther away.
  const breadth = curve.map(spot => {
    const off = Math.min(...YARDS.map(([lng, lat]) => distance(spot, spotAt(lng, lat))));
    return 10 + 26 * Math.max(0, 1 - off / 520) ** 0.5;
  });
  const pieces: Sketch[] = [];
  // Cuts the strip into pieces of up to 13 points in steps of 12, so neighbours share a point and
  // no gap opens. The breadths belong to the whole curve, hence the index i + k.
  for (let i = 0; i + 1 < curve.length; i += 12)
    pieces.push({
      layer: 'landuse',
      shape: 'area',
      from: 11,
      spots: [strip(curve.slice(i, i + 13), k => at(breadth, i + k))],
      properties: {class: 'railway'},
    });
  return pieces;
}

const drawRailway = ({path: line}: (typeof RAILWAYS)[number]): Sketch => ({
  layer: 'transportation',
  shape: 'line',
  from: 10,
  spots: [smooth(path(line), 120)],
  properties: {class: 'rail', subclass: 'rail'},
});

function drawLabels(places: readonly Place[]): Sketch[] {
  const label = (name: string, kind: string, spot: Spot, from: number, rank: number): Sketch => ({
    layer: 'place',
    shape: 'point',
    from,
    spots: [[spot]],
    properties: {class: kind, rank, ...named(name)},
  });
  // Neighbourhoods are filtered out before the numbering, so district ranks run on from 10 without
  // holes. Towns get ranks 3 to 6 and other villages 6 to 9, repeating every four entries.
  return [
    label('Пловдив', 'city', spotAt(24.7495, 42.1419), 10, 1),
    ...DISTRICTS.filter(({place}) => place !== 'neighbourhood').map(({name, place, at: spot}, i) =>
      label(name, place, spotAt(...spot), place === 'suburb' ? 11 : 12, 10 + i),
    ),
    ...VILLAGES.map(({name, place, at: spot}, i) =>
      label(name, place, spotAt(...spot), 10, (place === 'town' ? 3 : 6) + (i % 4)),
    ),
    ...places.map(
      (place): Sketch => ({
        layer: 'poi',
        shape: 'point',
        from: place.rank < 4 ? 12 : 13,
        spots: [[place.spot]],
        properties: {class: place.class, subclass: place.subclass, rank: place.rank, ...named(place.name)},
        id: place.id,
      }),
    ),
  ];
}

/** Green, squares and stone on the ground, for the close view. */
export function drawEnvironment(plan: Plan): {kind: string; ring: Spot[]}[] {
  // Everything below is pushed onto the list that openSquares() returns, so that list must be a
  // fresh one for each call.
  const surfaces: {kind: string; ring: Spot[]}[] = openSquares();
  // Rings with fewer than three corners are dropped, as an inset can use up a narrow piece of
  // land.
  const put = (kind: string, ring: Spot[]) => ring.length > 2 && surfaces.push({kind, ring});
  for (const ground of plan.grounds) {
    if (ground.kind === 'hill') put('woodland', inset(ground.ring, 1));
    if (ground.kind === 'park') put('park', inset(ground.ring, 1));
    if (ground.kind === 'bank' || ground.kind === 'green') put('grass', inset(ground.ring, 1));
  }
  for (const block of plan.blocks) {
    if (block.village) continue;
    // Green decides before fabric. Blocks of old houses, lanes and industry match no case and get
    // no surface; the second argument sets how far the green keeps from the edge, farthest in the
    // centre.
    if (block.green) put('park', innerLand(block));
    else if (block.fabric === 'panel') put('grass', innerLand(block, 5));
    else if (block.fabric === 'mixed' || block.fabric === 'houses') put('garden', innerLand(block, 7));
    else if (block.fabric === 'centre') put('grass', innerLand(block, 21));
  }
  for (const ring of hilltops()) put('scrub', ring);
  for (const way of plan.ways) if (way.kind === 'pedestrian') put('pedestrian_area', strip(way.line, way.width / 2));
  return surfaces;
}

/**
 * In the order west, south, east, north, in degrees rather than metres on the plane.
 */
export const REGION_BOUNDS: [number, number, number, number] = [REGION.west, REGION.south, REGION.east, REGION.north];

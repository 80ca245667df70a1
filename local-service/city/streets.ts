/*
 * Builds the street plan from the geography data. Main roads, river, railways and edges go into
 * one mesh, whose enclosed lands are judged one by one: some become grounds, the others are woven
 * into blocks with smaller streets. Main roads are then cut into bridges at the river, woven
 * streets are carved around landmarks, and joinWays finally puts shared vertices where streets
 * meet. That last step must see the finished lines of both, since it compares them with each other
 * and changes them in place.
 */
import {chanceFrom} from './chance.ts';
import {
  CITY_EDGES,
  DISTRICTS,
  type District,
  type Fabric,
  GROUNDS,
  MAIN_ROADS,
  type MainRoad,
  path,
  RAILWAYS,
  RIVER,
  ROUNDABOUTS,
  type RoadClass,
  VILLAGES,
  type Village,
} from './geography.ts';
import {type Corner, createMesh, type Drawn, inset, outline} from './mesh.ts';
import {
  add,
  area,
  around,
  at,
  between,
  boxOf,
  distance,
  dot,
  frameOf,
  Grid,
  heartOf,
  holds,
  left,
  lineLength,
  minus,
  overlap,
  type Spot,
  scale,
  smooth,
  spotAt,
  strip,
  towards,
} from './plane.ts';
import {createClearing, hilltops, openSquares, raiseSites, rowingCanal, siteRings} from './sites.ts';
import {createWeaver} from './weaver.ts';

export interface Way {
  /**
   * Holds 0 for a way without a number until joinWays gives it one.
   */
  id: number;
  name: string;
  kind: RoadClass;
  /** Metres of carriageway. */
  width: number;
  lanes: number;
  oneway: boolean;
  surface?: 'sett' | 'paving_stones';
  brunnel?: 'bridge' | 'tunnel';
  /** Ways that meet share the very same vertex. */
  line: Spot[];
}

/**
 * Land to build on, with the fabric that says how. Blocks are numbered from 1 in the order of
 * weaving.
 */
export interface Block {
  id: number;
  /** The land between the streets' middles. */
  land: Corner[];
  fabric: Fabric;
  /** The village, or nothing inside the city. */
  village?: Village;
  /** A small park instead of houses. */
  green?: boolean;
}

type GroundKind = (typeof GROUNDS)[number]['kind'] | 'water' | 'country' | 'green';

/**
 * Land that gets no blocks. Its name stays empty unless it comes from the list of grounds.
 */
export interface Ground {
  kind: GroundKind;
  name: string;
  ring: Corner[];
}

export interface Plan {
  ways: Way[];
  blocks: Block[];
  grounds: Ground[];
  river: Spot[];
}

/** Carriageway in metres; the pavement comes on top. */
const MAIN_WIDTH: Record<RoadClass, number> = {
  motorway: 23,
  trunk: 17,
  primary: 15,
  secondary: 12,
  tertiary: 9,
  minor: 7,
  service: 4.5,
  pedestrian: 10,
  path: 2,
  track: 3,
};

/**
 * Does two jobs: it is the river's reach in the mesh, and judge knows a riverside land by a corner
 * with exactly this reach. No other line may have the same value; a main road 11 m wide would get
 * 5.5 + 3.5 = 9 and be taken for the bank.
 */
const BANK = 9;

/** The share of blocks that are small parks. */
const GREEN: Record<Fabric, number> = {
  old: 0.012,
  lanes: 0,
  centre: 0.035,
  mixed: 0.028,
  panel: 0.05,
  houses: 0.008,
  industry: 0.01,
};

/** Lays the streets: main roads as they are in the city, and between them as many smaller ones as each district has. */
export function planCity(): Plan {
  // The two waves make the half width swing by at most 16 m to either side, so the banks do not
  // run parallel.
  const river = strip(
    smooth(path(RIVER.path), 90),
    i => RIVER.halfWidth + 9 * Math.sin(i / 4.1) + 7 * Math.sin(i / 1.7),
  );
  // Each edge is drawn once and used twice, as a line in the mesh and later to tell which lands
  // lie inside the village.
  const villages = VILLAGES.map(village => ({village, edge: villageEdge(village)}));
  const mesh = createMesh<MainRoad>([
    ...layRoundabouts(
      MAIN_ROADS.map(
        (road): Drawn<MainRoad> => ({
          road,
          reach: MAIN_WIDTH[road.kind] / 2 + (road.kind === 'pedestrian' ? 0 : 3.5),
          path: path(road.path),
          separate: road.brunnel !== undefined,
          step: 70,
        }),
      ),
    ),
    {road: null, reach: BANK, path: river, step: 0},
    ...RAILWAYS.map(line => ({road: null, reach: 13, path: path(line.path), step: 120})),
    ...CITY_EDGES.map(line => ({road: null, reach: 4, path: path(line), step: 90})),
    ...villages.map(({edge}) => ({road: null, reach: 3, path: edge, step: 0})),
  ]);

  const grounds: Ground[] = [];
  // texture, where set, replaces the fabric for weaving only. The block still keeps its fabric.
  const lands: {ring: Corner[]; fabric: Fabric; texture?: 'yard' | 'whole'; village?: Village}[] = [];
  for (const ring of mesh.lands) {
    // Two kinds of ground are built on after all: a fair is woven as yards of industry, a block is
    // kept whole with the fabric of the centre. Other grounds are put aside.
    const land = judge(ring, river, villages);
    if ('kind' in land && land.kind === 'fair') lands.push({ring, fabric: 'industry', texture: 'yard'});
    else if ('kind' in land && land.kind === 'block') lands.push({ring, fabric: 'centre', texture: 'whole'});
    else if ('kind' in land) grounds.push(land);
    else lands.push({ring, ...land});
  }

  // One weaver serves blocks and parks and collects their streets, so its ways are read only after
  // the last weaving.
  const weaver = createWeaver();
  const blocks: Block[] = [];
  // One draw is made per block, in order. A block added early therefore shifts the draws of those
  // after it.
  const chance = chanceFrom('greens');
  // The last argument grows with the village: a radius of 1400 gives 2, and anything up to 700
  // stays at 1, as in the city.
  for (const {ring, fabric, texture, village} of lands) {
    // Country towns are far from every ride: fewer, larger blocks are enough.
    for (const land of weaver.weave(ring, texture ?? fabric, village ? Math.max(1, village.radius / 700) : 1)) {
      // Seeded by the block's first corner rather than by a running count, so the decision for one
      // block does not hang on how many came before it.
      const yards = fabric === 'panel' && chanceFrom(at(land, 0).at.join()).likely(0.72);
      for (const plot of yards ? weaver.weave(land, 'yard') : [land])
        blocks.push({
          id: blocks.length + 1,
          land: plot,
          fabric,
          ...(village && {village}),
          ...(GREEN[fabric] > chance.next() && {green: true}),
        });
    }
  }
  // Done for the paths alone; the pieces of land it returns are not needed, because the ground
  // stays whole.
  for (const {kind, ring} of grounds) if (kind === 'park' || kind === 'hill') weaver.weave(ring, 'park');

  const ways = joinWays([...mainWays(mesh.roads, river), ...carve(weaver.ways())]);
  return {ways, blocks, grounds, river};
}

/** Roads that meet at a roundabout end on its ring, which traffic follows anticlockwise. */
function layRoundabouts(drawings: Drawn<MainRoad>[]): Drawn<MainRoad>[] {
  // Each roundabout works on the roads left by the one before, so a road that passes two of them
  // is cut at both.
  return ROUNDABOUTS.reduce((roads, {name, at: [lng, lat], radius}) => {
    const middle = spotAt(lng, lat);
    const ends: Spot[] = [];
    const kinds: RoadClass[] = [];
    // Puts the end of an arm on the circle, in the direction of its neighbouring vertex, and
    // remembers it so that the ring passes through the very same point.
    const onRing = (spot: Spot) => {
      const end = add(middle, scale(towards(middle, spot), radius));
      ends.push(end);
      return end;
    };
    const arms = roads.flatMap(drawn => {
      // The road needs a vertex within 10 m of the middle; a line that merely passes by is not
      // cut. Roads drawn as separate, such as bridges and tunnels, run on untouched.
      const index = drawn.path.findIndex(spot => distance(spot, middle) < 10);
      if (index < 0 || drawn.separate) return [drawn];
      if (drawn.road) kinds.push(drawn.road.kind);
      // The vertex in the middle is dropped and the road falls into two arms. If it starts or ends
      // there, one side is empty and only one arm remains.
      const [before, after] = [drawn.path.slice(0, index), drawn.path.slice(index + 1)];
      return [
        ...(before.length ? [{...drawn, path: [...before, onRing(at(before, -1))]}] : []),
        ...(after.length ? [{...drawn, path: [onRing(at(after, 0)), ...after]}] : []),
      ];
    });
    const angle = ([x, y]: Spot) => Math.atan2(y - middle[1], x - middle[0]);
    // Sixteen points stand 22.5 degrees apart, and those within 8 m of an arm's end give way to
    // it. At a radius of 20 m neighbours are about 7.8 m apart, so an end right on a point removes
    // three.
    const ring = Array.from({length: 16}, (_, i): Spot => {
      const turn = (i / 16) * 2 * Math.PI;
      return add(middle, [Math.cos(turn) * radius, Math.sin(turn) * radius]);
    }).filter(spot => ends.every(end => distance(end, spot) > 8));
    // Sorting by angle sets the order of the line, and with it the direction of traffic, because
    // the ring is one-way.
    const round = [...ring, ...ends].sort((a, b) => angle(a) - angle(b));
    // As broad as its broadest arm, whose round end would otherwise reach over the island.
    const kind = kinds.reduce((best, other) => (MAIN_WIDTH[other] > MAIN_WIDTH[best] ? other : best), 'secondary');
    const road: MainRoad = {name, kind, lanes: 2, oneway: true, path: ''};
    return [...arms, {road, reach: MAIN_WIDTH[kind] / 2 + 1, path: [...round, at(round, 0)], step: 0}];
  }, drawings);
}

/**
 * Draws a flattened ring of 13 uneven corners, then turns it. At a radius of 1000 a corner lies
 * 820 to 1120 m out before flattening. The draws depend on their order, so a new one between them
 * would reshape each village. The first corner is repeated to close the line.
 */
function villageEdge({name, at: [lng, lat], radius}: Village): Spot[] {
  const chance = chanceFrom(name);
  const middle = spotAt(lng, lat);
  const turn = chance.range(0, 3);
  const squeeze = chance.range(0.68, 0.92);
  const corners = Array.from({length: 13}, (_, i): Spot => {
    const angle = (i / 13) * 2 * Math.PI;
    const size = radius * chance.range(0.82, 1.12);
    const [x, y] = [Math.cos(angle) * size, Math.sin(angle) * size * squeeze];
    return add(middle, [x * Math.cos(turn) - y * Math.sin(turn), x * Math.sin(turn) + y * Math.cos(turn)]);
  });
  return [...corners, at(corners, 0)];
}

type Judgement = Ground | {fabric: Fabric; village?: Village};

/**
 * The order of the tests decides. A named ground is found before size is looked at, so a tiny park
 * keeps its name, and a village is found before the distance to the city, which would turn it into
 * country.
 */
function judge(ring: Corner[], river: Spot[], villages: {village: Village; edge: Spot[]}[]): Judgement {
  const spots = outline(ring);
  const heart = heartOf(spots);
  if (holds(river, heart)) return {kind: 'water', name: '', ring};

  // A land belongs to a ground when it contains the ground's point. If it contains several, the
  // first in the list wins.
  const ground = GROUNDS.find(({at: [lng, lat]}) => holds(spots, spotAt(lng, lat)));
  if (ground) return {kind: ground.kind, name: ground.name, ring};

  const size = area(spots);
  const narrow = frameOf(spots);
  // Twice the area over the perimeter comes close to the width of a long strip: 500 by 20 m gives
  // 20000 / 1040 = 19.2, under the limit of 22 below. A square yields half its side, so one by the
  // river counts as bank up to nearly 230 m.
  const breadth = (2 * size) / lineLength([...spots, at(spots, 0)]); // of a long strip
  if (breadth < 115 && ring.some(corner => corner.reach === BANK)) return {kind: 'bank', name: '', ring};
  if (size < 900 || narrow.short < 30 || breadth < 22) return {kind: 'green', name: '', ring};

  const home = villages.find(({edge}) => holds(edge, heart));
  if (home) return {fabric: 'houses', village: home.village};

  const district = nearestDistrict(heart);
  // Applies to lands over 4.5 square kilometres or with their heart more than 1500 m from the
  // nearest district's point.
  if (size > 4_500_000 || district.off > 1500) return {kind: 'country', name: '', ring};
  return {fabric: district.fabric};
}

function nearestDistrict(spot: Spot): District & {off: number} {
  let best: (District & {off: number}) | null = null;
  for (const district of DISTRICTS) {
    const off = distance(spot, spotAt(...district.at));
    if (!best || off < best.off) best = {...district, off};
  }
  // Reached only if the list of districts is empty.
  if (!best) throw new Error('The city has no districts.');
  return best;
}

/** The mesh keeps corners apart, so a roundabout gets the rest of its circle afterwards. */
function rounded(line: Spot[]): Spot[] {
  for (const {
    at: [lng, lat],
    radius,
  } of ROUNDABOUTS) {
    const middle = spotAt(lng, lat);
    // A roundabout is recognised by its shape: all its vertices lie within 1 m of the circle.
    // Other lines come back unchanged.
    if (!line.every(spot => Math.abs(distance(spot, middle) - radius) < 1)) continue;
    return line.flatMap((spot, i) => {
      const next = line[i + 1];
      if (!next) return [spot];
      // Pieces are at most 3 m long: a gap of 10 m gets 4 steps, thus 3 new points, each pushed
      // from the chord out to the circle. The old vertices stay the same objects, so the arms
      // remain attached.
      const steps = Math.ceil(distance(spot, next) / 3);
      const onArc = (step: number) => add(middle, scale(towards(middle, between(spot, next, step / steps)), radius));
      return [spot, ...Array.from({length: steps - 1}, (_, step) => onArc(step + 1))];
    });
  }
  return line;
}

/**
 * Turns each mesh road into one way, or several where it crosses the river. A piece over water
 * becomes a bridge whatever the road itself says.
 */
function mainWays(roads: {road: MainRoad; line: Spot[]}[], river: Spot[]): Way[] {
  return roads.flatMap(({road, line}) =>
    cutAtWater(rounded(line), river).map(
      (piece): Way => ({
        id: road.way ?? 0,
        name: road.name,
        kind: road.kind,
        width: MAIN_WIDTH[road.kind],
        lanes: road.lanes,
        oneway: road.oneway ?? false,
        ...(road.surface && {surface: road.surface}),
        ...(piece.wet ? {brunnel: 'bridge' as const} : road.brunnel && {brunnel: road.brunnel}),
        line: piece.line,
      }),
    ),
  );
}

function cutAtWater(line: Spot[], river: Spot[]): {line: Spot[]; wet: boolean}[] {
  if (!overlap(boxOf(line), boxOf(river))) return [{line, wet: false}];
  const pieces: {line: Spot[]; wet: boolean}[] = [];
  for (let i = 1; i < line.length; i++) {
    const [a, b] = [at(line, i - 1), at(line, i)];
    // The middle of a segment decides for all of it, so cuts fall on vertices and not on the shore
    // itself. Neighbouring pieces share the vertex at the cut and stay connected. Segments that
    // are dry, wet, wet, dry give three pieces.
    const wet = holds(river, between(a, b, 0.5));
    const last = pieces.at(-1);
    if (last?.wet === wet) last.line.push(b);
    else pieces.push({wet, line: [a, b]});
  }
  return pieces;
}

/** Takes out what would run through a landmark. */
function carve(ways: Way[]): Way[] {
  const open = openSquares().filter(({kind}) => kind === 'amphitheatre');
  // Streets keep 4 m of room from landmarks, amphitheatres and hilltops. The second clearing, with
  // 1 m round fountains and the canal, stops paths only.
  const cleared = createClearing([...siteRings(raiseSites()), ...open.map(({ring}) => ring), ...hilltops()], 4);
  const pools = openSquares().filter(({kind}) => kind === 'fountain');
  const wet = createClearing([...pools.map(({ring}) => ring), rowingCanal()], 1);
  return ways.flatMap(way => {
    const stops = (spot: Spot) => cleared([spot]) || (way.kind === 'path' && wet([spot]));
    const runs: Spot[][] = [[]];
    way.line.forEach((spot, i) => {
      const next = way.line[i + 1];
      runs.at(-1)?.push(spot);
      // Five samples stand for the segment, on 100 m one each 20 m. A hit opens a new run, which
      // leaves out the whole segment and not just the blocked part.
      if (next && [0.1, 0.3, 0.5, 0.7, 0.9].some(share => stops(between(spot, next, share)))) runs.push([]);
    });
    // Runs of a single vertex, left between two blocked segments, are no line and are dropped.
    return runs.length === 1 ? [way] : runs.filter(line => line.length > 1).map(line => ({...way, line}));
  });
}

/** Puts the ends of streets into the lines that they end on, and numbers everything. */
function joinWays(ways: Way[]): Way[] {
  const segments = new Grid<{way: Way; from: Spot; to: Spot}>(120);
  for (const way of ways)
    for (let i = 1; i < way.line.length; i++) {
      const segment = {way, from: at(way.line, i - 1), to: at(way.line, i)};
      segments.put(boxOf([segment.from, segment.to]), segment);
    }

  // For each way, the vertices to insert, filed under the start of the segment they fall on. They
  // are gathered first and inserted afterwards, so the lines stay as the grid knows them during
  // the scan.
  const missing = new Map<Way, Map<Spot, Spot[]>>();
  for (const way of ways) {
    // A closed ring holds its first vertex twice; the set keeps it from being entered twice.
    for (const spot of new Set(way.line)) {
      for (const {way: other, from, to} of segments.near(around(spot, 0.1))) {
        // Compares by identity: a way that already holds this very vertex is joined and needs
        // nothing.
        if (other === way || other.line.includes(spot)) continue;
        const direction = towards(from, to);
        const off = minus(spot, from);
        const along = dot(off, direction);
        // The vertex must lie within 6 cm of the line and strictly between the segment's ends.
        if (Math.abs(dot(off, left(direction))) > 0.06 || along <= 0 || along >= distance(from, to)) continue;
        const rows = missing.get(other) ?? new Map<Spot, Spot[]>();
        missing.set(other, rows);
        rows.set(from, [...(rows.get(from) ?? []), spot]);
      }
    }
  }
  // Several streets may end on one segment, so their vertices are sorted by distance from its
  // start; otherwise the line would double back. Inserting the same objects is what lets the road
  // network see a junction.
  for (const [way, rows] of missing)
    way.line = way.line.flatMap(from => [
      from,
      ...(rows.get(from) ?? []).sort((a, b) => distance(from, a) - distance(from, b)),
    ]);

  // The count moves on for ways that keep a number of their own too, so the first way would get
  // 40100050 and the third 40100150 whatever the second has.
  let id = 40_100_000;
  for (const way of ways) {
    id += 50; // a bridge cuts a way into pieces with numbers of their own
    if (!way.id) way.id = id;
  }
  return ways;
}

/**
 * Block land runs to the middle of the streets, so this gives the part inside them; extra is
 * passed on to the inset and is 0 unless asked for.
 */
export const innerLand = (block: Block, extra = 0) => inset(block.land, extra);

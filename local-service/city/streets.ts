import {type Chance, chanceFrom} from './chance.ts';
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
  crossing,
  distance,
  dot,
  frameOf,
  Grid,
  heartOf,
  holds,
  left,
  lineLength,
  minus,
  type Spot,
  scale,
  smooth,
  spotAt,
  strip,
  towards,
} from './plane.ts';

export interface Way {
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

export interface Block {
  id: number;
  /** The land between the streets' middles. */
  land: Corner[];
  fabric: Fabric;
  /** The village, or nothing inside the city. */
  village?: Village;
}

export type GroundKind = (typeof GROUNDS)[number]['kind'] | 'water' | 'country' | 'green';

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

interface Weave {
  /** Sides of a city block in metres. */
  long: number;
  short: number;
  /** How far a street may stray from the straight middle, as a share. */
  stray: number;
  width: number;
  pavement: number;
  surface?: 'sett';
}

const WEAVES: Record<Fabric, Weave> = {
  old: {long: 74, short: 46, stray: 0.26, width: 3.6, pavement: 0.8, surface: 'sett'},
  lanes: {long: 58, short: 34, stray: 0.16, width: 4, pavement: 1, surface: 'sett'},
  centre: {long: 112, short: 74, stray: 0.16, width: 7, pavement: 2.8},
  mixed: {long: 138, short: 84, stray: 0.14, width: 6.6, pavement: 2.6},
  panel: {long: 290, short: 185, stray: 0.12, width: 7, pavement: 3},
  houses: {long: 165, short: 74, stray: 0.15, width: 5.6, pavement: 1.8},
  industry: {long: 340, short: 210, stray: 0.14, width: 7, pavement: 2.5},
};

const BANK = 9;

/** Lays the streets: main roads as they are in the city, and between them as many smaller ones as each district has. */
export function planCity(): Plan {
  const river = strip(smooth(path(RIVER.path), 120), RIVER.halfWidth);
  const villages = VILLAGES.map(village => ({village, edge: villageEdge(village)}));
  const mesh = createMesh<MainRoad>([
    ...MAIN_ROADS.map(
      (road): Drawn<MainRoad> => ({
        road,
        reach: MAIN_WIDTH[road.kind] / 2 + (road.kind === 'pedestrian' ? 0 : 3.5),
        path: path(road.path),
        separate: road.brunnel !== undefined,
        step: 70,
      }),
    ),
    {road: null, reach: BANK, path: river, step: 0},
    ...RAILWAYS.map(line => ({road: null, reach: 13, path: path(line.path), step: 120})),
    ...CITY_EDGES.map(line => ({road: null, reach: 4, path: path(line), step: 90})),
    ...villages.map(({edge}) => ({road: null, reach: 3, path: edge, step: 0})),
  ]);

  const grounds: Ground[] = [];
  const lands: {ring: Corner[]; fabric: Fabric; village?: Village}[] = [];
  for (const ring of mesh.lands) {
    const land = judge(ring, river, villages);
    if ('kind' in land) grounds.push(land);
    else lands.push({ring, ...land});
  }

  const weaver = createWeaver();
  const blocks: Block[] = [];
  for (const {ring, fabric, village} of lands)
    for (const land of weaver.weave(ring, fabric))
      blocks.push({id: blocks.length + 1, land, fabric, ...(village && {village})});

  const ways = nameWays([...mainWays(mesh.roads, river), ...weaver.ways()]);
  return {ways, blocks, grounds, river};
}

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

function judge(ring: Corner[], river: Spot[], villages: {village: Village; edge: Spot[]}[]): Judgement {
  const spots = outline(ring);
  const heart = heartOf(spots);
  if (holds(river, heart)) return {kind: 'water', name: '', ring};

  const ground = GROUNDS.find(({at: [lng, lat]}) => holds(spots, spotAt(lng, lat)));
  if (ground) return {kind: ground.kind, name: ground.name, ring};

  const size = area(spots);
  const narrow = frameOf(spots);
  const bank = ring.some(corner => corner.reach === BANK);
  if (bank && narrow.short < 330 && size / narrow.long < 135) return {kind: 'bank', name: '', ring};
  if (size < 900 || narrow.short < 30 || size / lineLength([...spots, at(spots, 0)]) < 11)
    return {kind: 'green', name: '', ring};

  const home = villages.find(({edge}) => holds(edge, heart));
  if (home) return {fabric: 'houses', village: home.village};

  const district = nearestDistrict(heart);
  if (size > 4_500_000 || district.off > 1500) return {kind: 'country', name: '', ring};
  return {fabric: district.fabric};
}

export function nearestDistrict(spot: Spot): District & {off: number} {
  let best: (District & {off: number}) | null = null;
  for (const district of DISTRICTS) {
    const off = distance(spot, spotAt(...district.at));
    if (!best || off < best.off) best = {...district, off};
  }
  if (!best) throw new Error('The city has no districts.');
  return best;
}

interface Street {
  line: Spot[];
  fabric: Fabric;
  width: number;
}

const JOIN = 24; // m; a street that would end this close to the other side's street meets it in a crossing

function createWeaver() {
  const streets: Street[] = [];
  const junctions = new Grid<Spot>(60);

  /** Cuts land into city blocks with streets, the longest first, as a town grows. */
  function weave(land: Corner[], fabric: Fabric): Corner[][] {
    const rule = WEAVES[fabric];
    const chance = chanceFrom(`${fabric} ${at(land, 0).at.join()}`);
    const done: Corner[][] = [];
    const open = [land];
    for (let ring = open.pop(); ring; ring = open.pop()) {
      const cut = cutLand(ring, fabric, rule, chance);
      if (cut) open.push(...cut);
      else done.push(ring);
    }
    return done;
  }

  function cutLand(ring: Corner[], fabric: Fabric, rule: Weave, chance: Chance): [Corner[], Corner[]] | null {
    const spots = outline(ring);
    const frame = frameOf(spots);
    const across = frame.long / rule.long;
    const lengthwise = frame.short / rule.short;
    if (Math.max(across, lengthwise) < 1.3 + chance.range(0, 0.25)) return null;

    const level = Math.max(across, lengthwise);
    const width = rule.width + (level > 4 ? 1.6 : 0);
    const reach = width / 2 + rule.pavement;
    for (let attempt = 0; attempt < 5; attempt++) {
      const alongLong = across < lengthwise !== attempt > 2;
      const direction = alongLong ? frame.direction : left(frame.direction);
      const parts = Math.max(2, Math.round(alongLong ? lengthwise : across));
      // Land of three blocks' length is cut after the first, so that blocks keep their size.
      const share = (Math.floor(parts / 2) / parts - 0.5) * (chance.likely(0.5) ? 1 : -1);
      const size = alongLong ? frame.short : frame.long;
      const aside = alongLong ? left(frame.direction) : frame.direction;
      const through = add(frame.middle, scale(aside, size * (share + chance.range(-rule.stray, rule.stray) / parts)));
      const lean = chance.range(-rule.stray, rule.stray) * 0.6;
      const street = findStreet(ring, through, add(direction, scale(left(direction), lean)));
      if (!street) continue;

      const halves = divide(ring, street, reach);
      if (halves.some(half => tooThin(half, rule))) continue;
      streets.push({line: street.line, fabric, width});
      junctions.put(around(at(street.line, 0), 0), at(street.line, 0));
      junctions.put(around(at(street.line, -1), 0), at(street.line, -1));
      return halves;
    }
    return null;
  }

  function findStreet(ring: Corner[], through: Spot, direction: Spot): Cut | null {
    const far = scale(direction, 20_000);
    const hits: {side: number; spot: Spot; along: number}[] = [];
    ring.forEach((corner, side) => {
      const hit = crossing(minus(through, far), add(through, far), corner.at, at(ring, side + 1).at);
      if (hit) hits.push({side, spot: between(corner.at, at(ring, side + 1).at, hit[1]), along: hit[0]});
    });
    hits.sort((a, b) => a.along - b.along);
    // Land that bends round a hill is crossed where the cut comes nearest to its middle.
    let best: [number, number] | null = null;
    let nearest = Infinity;
    for (let i = 1; i < hits.length; i += 2) {
      const [from, to] = [at(hits, i - 1).along, at(hits, i).along];
      const off = Math.max(from - 0.5, 0.5 - to, 0);
      if (off < nearest) {
        nearest = off;
        best = [i - 1, i];
      }
    }
    if (!best) return null;

    const [start, end] = best.map(index => settle(ring, at(hits, index)));
    if (!start || !end || start.spot === end.spot || start.side === end.side) return null;
    const line = bend(ring, start, end);
    return line && {from: start, to: end, line};
  }

  /** The place on the border where a street may really end: a corner, a junction from the other side, or here. */
  function settle(ring: Corner[], {side, spot}: {side: number; spot: Spot}): End {
    const [a, b] = [at(ring, side).at, at(ring, side + 1).at];
    if (distance(a, spot) < 9) return {side, spot: a, corner: true};
    if (distance(b, spot) < 9) return {side: (side + 1) % ring.length, spot: b, corner: true};
    if (at(ring, side).street) {
      for (const junction of junctions.near(around(spot, JOIN))) {
        if (distance(junction, spot) > JOIN || junction === a || junction === b) continue;
        const way = towards(a, b);
        const off = minus(junction, a);
        const along = dot(off, way);
        if (along > 4 && along < distance(a, b) - 4 && Math.abs(dot(off, left(way))) < 0.05)
          return {side, spot: junction, corner: false};
      }
    }
    return {side, spot, corner: false};
  }

  return {weave, ways: () => joinStreets(streets)};
}

interface End {
  side: number;
  spot: Spot;
  /** The spot is the corner at which this side starts. */
  corner: boolean;
}

interface Cut {
  from: End;
  to: End;
  line: Spot[];
}

/** A street leaves the road it starts from at a right angle and bends in between. */
function bend(ring: readonly Corner[], from: End, to: End): Spot[] | null {
  const inward = (end: End) => left(towards(at(ring, end.side).at, at(ring, end.side + 1).at));
  const span = distance(from.spot, to.spot);
  if (span < 12) return null;

  const straight = towards(from.spot, to.spot);
  const tangent = (end: End, ahead: Spot) => {
    const square = inward(end);
    return end.corner || dot(square, ahead) < 0.72 ? ahead : square;
  };
  const first = add(from.spot, scale(tangent(from, straight), span * 0.32));
  const second = add(to.spot, scale(tangent(to, scale(straight, -1)), span * 0.32));
  const pieces = Math.min(12, Math.max(3, Math.round(span / 32)));
  const curve = Array.from({length: pieces + 1}, (_, i): Spot => {
    if (i === 0) return from.spot;
    if (i === pieces) return to.spot;
    const t = i / pieces;
    const u = 1 - t;
    const mix = (n: 0 | 1) =>
      u * u * u * from.spot[n] + 3 * u * u * t * first[n] + 3 * u * t * t * second[n] + t * t * t * to.spot[n];
    return [mix(0), mix(1)];
  });
  const sag = Math.max(...curve.map(spot => Math.abs(dot(minus(spot, from.spot), left(straight)))));
  for (const line of sag > 1.5 ? [curve, [from.spot, to.spot]] : [[from.spot, to.spot]])
    if (staysInside(ring, line)) return line;
  return null;
}

function staysInside(ring: readonly Corner[], line: readonly Spot[]): boolean {
  for (let i = 1; i < line.length; i++) {
    const [a, b] = [at(line, i - 1), at(line, i)];
    // The ends lie on the border, so that part of the line is left out of the test.
    const inner = between(a, b, i === 1 ? 0.02 : 0);
    const outer = between(a, b, i === line.length - 1 ? 0.98 : 1);
    for (let side = 0; side < ring.length; side++)
      if (crossing(inner, outer, at(ring, side).at, at(ring, side + 1).at)) return false;
  }
  return holds(outline(ring), between(at(line, 0), at(line, 1), 0.5));
}

function divide(ring: readonly Corner[], {from, to, line}: Cut, reach: number): [Corner[], Corner[]] {
  const inner = (spots: readonly Spot[]): Corner[] => spots.map(spot => ({at: spot, reach, street: true}));
  const piece = (start: End, end: End, back: readonly Spot[]): Corner[] => {
    const corners: Corner[] = [{...at(ring, start.side), at: start.spot}];
    for (let side = (start.side + 1) % ring.length; ; side = (side + 1) % ring.length) {
      if (end.corner && side === end.side) break;
      corners.push(at(ring, side));
      if (side === end.side) break;
    }
    return [...corners, ...inner(back.slice(0, -1))];
  };
  return [piece(from, to, [...line].reverse()), piece(to, from, line)];
}

function tooThin(ring: readonly Corner[], rule: Weave): boolean {
  const frame = frameOf(outline(ring));
  return frame.short < rule.short * 0.42 || area(outline(ring)) < rule.long * rule.short * 0.3;
}

/** Gives each street a vertex where another one ends on it, and joins those that run on across a crossing. */
function joinStreets(streets: Street[]): Way[] {
  const ends = new Map<Spot, {street: Street; end: 0 | -1}[]>();
  for (const street of streets)
    for (const end of [0, -1] as const) {
      const spot = at(street.line, end);
      const list = ends.get(spot) ?? [];
      ends.set(spot, [...list, {street, end}]);
    }

  const gone = new Set<Street>();
  const joined: Street[] = [];
  const onward = (street: Street, end: 0 | -1) => {
    const spot = at(street.line, end);
    const heading = towards(at(street.line, end === 0 ? 1 : -2), spot);
    let best: {street: Street; end: 0 | -1} | null = null;
    let straightest = 0.93;
    for (const other of ends.get(spot) ?? []) {
      if (gone.has(other.street) || other.street === street || other.street.fabric !== street.fabric) continue;
      const turn = dot(heading, towards(spot, at(other.street.line, other.end === 0 ? 1 : -2)));
      if (turn > straightest) {
        straightest = turn;
        best = other;
      }
    }
    return best;
  };

  for (const street of streets) {
    if (gone.has(street)) continue;
    gone.add(street);
    const whole: Street = {...street, line: [...street.line]};
    for (const end of [0, -1] as const) {
      for (let next = onward(whole, end); next; next = onward(whole, end)) {
        gone.add(next.street);
        const more = next.end === 0 ? next.street.line : [...next.street.line].reverse();
        if (end === 0) whole.line.unshift(...more.slice(1).reverse());
        else whole.line.push(...more.slice(1));
        if (lineLength(whole.line) > 2600) break;
      }
    }
    joined.push(whole);
  }

  return joined.map(({line, fabric, width}): Way => {
    const {surface} = WEAVES[fabric];
    const lane = fabric === 'old' || fabric === 'lanes';
    return {
      id: 0,
      name: '',
      kind: fabric === 'lanes' ? 'pedestrian' : 'minor',
      width,
      lanes: lane ? 1 : 2,
      oneway: false,
      ...(surface && {surface}),
      line,
    };
  });
}

function mainWays(roads: {road: MainRoad; line: Spot[]}[], river: Spot[]): Way[] {
  return roads.flatMap(({road, line}) =>
    cutAtWater(line, river).map(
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
  const pieces: {line: Spot[]; wet: boolean}[] = [];
  for (let i = 1; i < line.length; i++) {
    const [a, b] = [at(line, i - 1), at(line, i)];
    const wet = holds(river, between(a, b, 0.5));
    const last = pieces.at(-1);
    if (last?.wet === wet) last.line.push(b);
    else pieces.push({wet, line: [a, b]});
  }
  return pieces;
}

/** Puts the ends of streets into the lines that they end on, and numbers everything. */
function nameWays(ways: Way[]): Way[] {
  const segments = new Grid<{way: Way; from: Spot; to: Spot}>(120);
  for (const way of ways)
    for (let i = 1; i < way.line.length; i++) {
      const segment = {way, from: at(way.line, i - 1), to: at(way.line, i)};
      segments.put(boxOf([segment.from, segment.to]), segment);
    }

  const missing = new Map<Way, Map<Spot, Spot[]>>();
  for (const way of ways) {
    for (const spot of new Set(way.line)) {
      for (const {way: other, from, to} of segments.near(around(spot, 0.1))) {
        if (other === way || other.line.includes(spot)) continue;
        const direction = towards(from, to);
        const off = minus(spot, from);
        const along = dot(off, direction);
        if (Math.abs(dot(off, left(direction))) > 0.06 || along <= 0 || along >= distance(from, to)) continue;
        const rows = missing.get(other) ?? new Map<Spot, Spot[]>();
        missing.set(other, rows);
        rows.set(from, [...(rows.get(from) ?? []), spot]);
      }
    }
  }
  for (const [way, rows] of missing)
    way.line = way.line.flatMap(from => [
      from,
      ...(rows.get(from) ?? []).sort((a, b) => distance(from, a) - distance(from, b)),
    ]);

  let id = 40_100_000;
  for (const way of ways) {
    id += 7;
    if (!way.id) way.id = id;
  }
  return ways;
}

export const innerLand = (block: Block, extra = 0) => inset(block.land, extra);

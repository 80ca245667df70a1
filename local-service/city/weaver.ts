/*
 * Divides land into blocks by laying streets through it, and hands the streets out as ways. Each
 * piece of land is cut in two again and again until it is about the size its texture asks for or
 * no cut fits. A cut looks for a line through the land, settles its ends on the border, bends it
 * and splits the ring along it. Streets and junctions are shared by all calls on one weaver, so
 * land woven later can meet the streets of its neighbours. Ends are matched by the identity of
 * their spot objects, not by coordinates, so a spot must be passed on and never copied.
 */
import {type Chance, chanceFrom} from './chance.ts';
import type {Fabric, RoadClass} from './geography.ts';
import {type Corner, outline} from './mesh.ts';
import {
  add,
  area,
  around,
  at,
  between,
  crossing,
  distance,
  dot,
  frameOf,
  Grid,
  holds,
  left,
  lineLength,
  minus,
  type Spot,
  scale,
  towards,
} from './plane.ts';
import type {Way} from './streets.ts';

interface Weave {
  /** Sides of a block in metres. */
  long: number;
  short: number;
  /** How far a street may stray from the straight middle, as a share. */
  stray: number;
  /**
   * Class of an ordinary street here; collectors become 'tertiary' instead.
   */
  kind: RoadClass;
  width: number;
  pavement: number;
  surface?: 'sett' | 'paving_stones';
  /** Streets that cut land of so many blocks are collectors. */
  collects: number;
}

/** `whole` leaves the land uncut, `yard` lays the lanes inside an estate, `park` the paths of a park. */
export type Texture = Fabric | 'whole' | 'yard' | 'park';

/**
 * `whole` has no special case in the code: its sides of 900 m are what keeps land of ordinary size
 * in one piece.
 */
const WEAVES: Record<Texture, Weave> = {
  old: {long: 78, short: 46, stray: 0.3, kind: 'minor', width: 3.6, pavement: 0.8, surface: 'sett', collects: 99},
  lanes: {long: 58, short: 34, stray: 0.16, kind: 'pedestrian', width: 4, pavement: 1, surface: 'sett', collects: 99},
  centre: {long: 118, short: 78, stray: 0.17, kind: 'minor', width: 7, pavement: 2.8, collects: 8},
  mixed: {long: 150, short: 92, stray: 0.17, kind: 'minor', width: 6.4, pavement: 2.6, collects: 7},
  panel: {long: 330, short: 215, stray: 0.14, kind: 'minor', width: 7, pavement: 3, collects: 4.5},
  yard: {long: 165, short: 96, stray: 0.2, kind: 'service', width: 4.2, pavement: 1, collects: 99},
  whole: {long: 900, short: 900, stray: 0, kind: 'minor', width: 7, pavement: 2.8, collects: 99},
  houses: {long: 170, short: 80, stray: 0.17, kind: 'minor', width: 5.4, pavement: 1.8, collects: 8},
  industry: {long: 360, short: 230, stray: 0.16, kind: 'minor', width: 7, pavement: 2.5, collects: 99},
  park: {long: 170, short: 110, stray: 0.5, kind: 'path', width: 2.6, pavement: 0, collects: 99},
};

interface Street {
  line: Spot[];
  texture: Texture;
  kind: RoadClass;
  width: number;
}

const JOIN = 24; // m; a street that would end this close to the other side's street meets it in a crossing

export function createWeaver() {
  // Both lists grow with every call of weave, so the order in which lands are woven influences the
  // result.
  const streets: Street[] = [];
  const junctions = new Grid<Spot>(60);

  /** Cuts land into blocks with streets, the longest first, as a town grows. */
  function weave(land: Corner[], texture: Texture, coarse = 1): Corner[][] {
    // Seeded by texture and first corner, so the same land draws the same numbers each time.
    const chance = chanceFrom(`${texture} ${at(land, 0).at.join()}`);
    // One factor for both sides keeps the proportions of a block: with coarse 1 the 118 m of
    // `centre` become about 104 to 144 m.
    const size = coarse * chance.range(0.88, 1.22);
    const rule = {...WEAVES[texture], long: WEAVES[texture].long * size, short: WEAVES[texture].short * size};
    const done: Corner[][] = [];
    const open = [land];
    for (let ring = open.pop(); ring; ring = open.pop()) {
      const cut = cutLand(ring, texture, rule, chance);
      // Land that could not be cut is finished too, even if it is still larger than a block.
      if (cut) open.push(...cut);
      else done.push(ring);
    }
    return done;
  }

  function cutLand(ring: Corner[], texture: Texture, rule: Weave, chance: Chance): [Corner[], Corner[]] | null {
    const spots = outline(ring);
    const frame = frameOf(spots);
    // The land measured in blocks, along its long side and along its short one.
    const across = frame.long / rule.long;
    const lengthwise = frame.short / rule.short;
    // Land up to 1.3 blocks is never cut; between 1.3 and 1.55 chance decides.
    if (Math.max(across, lengthwise) < 1.3 + chance.range(0, 0.25)) return null;

    const level = Math.max(across, lengthwise);
    const collects = level > rule.collects;
    const width = rule.width + (collects ? 2 : 0);
    // From the middle of the street to the edge of the block: in `centre` 7 / 2 + 2.8 = 6.3 m, for
    // a collector 7.3 m.
    const reach = width / 2 + rule.pavement;
    for (let attempt = 0; attempt < 5; attempt++) {
      // Three attempts cut the direction that holds more blocks, the last two the other one. Each
      // attempt draws a new place and lean.
      const alongLong = across < lengthwise !== attempt > 2;
      const direction = alongLong ? frame.direction : left(frame.direction);
      // An even number of parts is cut at the middle. Three parts give a share of 1/3 - 1/2, so
      // the cut lies a sixth of the size to one side, at a third of the land.
      const parts = Math.max(2, Math.round(alongLong ? lengthwise : across));
      // Land of three blocks' length is cut after the first, so that blocks keep their size.
      const share = (Math.floor(parts / 2) / parts - 0.5) * (chance.likely(0.5) ? 1 : -1);
      const size = alongLong ? frame.short : frame.long;
      const aside = alongLong ? left(frame.direction) : frame.direction;
      // With a size of 300 m, three parts and a stray of 0.17, the cut is moved by 50 m, give or
      // take 17 m.
      const through = add(frame.middle, scale(aside, size * (share + chance.range(-rule.stray, rule.stray) / parts)));
      const lean = chance.range(-rule.stray, rule.stray) * 0.6;
      const street = findStreet(ring, through, add(direction, scale(left(direction), lean)));
      if (!street) continue;

      const halves = divide(ring, street, reach);
      // Nothing is recorded before both halves pass, so a failed attempt leaves no street or
      // junction behind.
      if (halves.some(half => tooThin(half, rule))) continue;
      streets.push({line: openEnds(ring, street), texture, kind: collects ? 'tertiary' : rule.kind, width});
      // The junction is the spot on the border, even where openEnds has shortened the drawn line,
      // because that is where a neighbour's street can meet it.
      junctions.put(around(at(street.line, 0), 0), at(street.line, 0));
      junctions.put(around(at(street.line, -1), 0), at(street.line, -1));
      return halves;
    }
    return null;
  }

  function findStreet(ring: Corner[], through: Spot, direction: Spot): Cut | null {
    // Long enough to reach past the land on both sides. `through` lies at 0.5 of this line, which
    // is what the distances below are measured from.
    const far = scale(direction, 20_000);
    const hits: {side: number; spot: Spot; along: number}[] = [];
    ring.forEach((corner, side) => {
      const hit = crossing(minus(through, far), add(through, far), corner.at, at(ring, side + 1).at);
      if (hit) hits.push({side, spot: between(corner.at, at(ring, side + 1).at, hit[1]), along: hit[0]});
    });
    // In sorted order the hits pair up: between the first and second the line is inside the land,
    // between the second and third outside.
    hits.sort((a, b) => a.along - b.along);
    // Land that bends round a hill is crossed where the cut comes nearest to its middle.
    let best: [number, number] | null = null;
    let nearest = Infinity;
    for (let i = 1; i < hits.length; i += 2) {
      const [from, to] = [at(hits, i - 1).along, at(hits, i).along];
      // Zero if the stretch contains `through`. A stretch from 0.502 to 0.51 is off by 0.002,
      // about 80 m on this line of some 40 km.
      const off = Math.max(from - 0.5, 0.5 - to, 0);
      if (off < nearest) {
        nearest = off;
        best = [i - 1, i];
      }
    }
    if (!best) return null;

    const [start, end] = best.map(index => settle(ring, at(hits, index)));
    // Two ends on one side or at one corner would cut nothing off.
    if (!start || !end || start.spot === end.spot || start.side === end.side) return null;
    const line = bend(ring, start, end);
    return line && {from: start, to: end, line};
  }

  /** The place on the border where a street may really end: a corner, a junction from the other side, or here. */
  function settle(ring: Corner[], {side, spot}: {side: number; spot: Spot}): End {
    const [a, b] = [at(ring, side).at, at(ring, side + 1).at];
    // Corners win over junctions, as a spot just beside a corner would leave a tiny side. The
    // corner's own spot object is returned, so streets ending there can be joined.
    if (distance(a, spot) < 9) return {side, spot: a, corner: true};
    if (distance(b, spot) < 9) return {side: (side + 1) % ring.length, spot: b, corner: true};
    if (at(ring, side).street) {
      for (const junction of junctions.near(around(spot, JOIN))) {
        // The corners of this side are left out here, since they would otherwise be returned
        // without the corner flag that divide relies on.
        if (distance(junction, spot) > JOIN || junction === a || junction === b) continue;
        const way = towards(a, b);
        const off = minus(junction, a);
        const along = dot(off, way);
        // The junction must lie on this very side: within 5 cm of its line and more than 4 m from
        // either end. The first that fits is taken, not the nearest.
        if (along > 4 && along < distance(a, b) - 4 && Math.abs(dot(off, left(way))) < 0.05)
          return {side, spot: junction, corner: false};
      }
    }
    return {side, spot, corner: false};
  }

  // ways joins the streets woven so far, so it belongs after the last weave.
  return {weave, ways: () => joinStreets(streets)};
}

interface End {
  side: number;
  spot: Spot;
  /** The spot is the corner at which this side starts. */
  corner: boolean;
}

/**
 * The line starts with the spot object of `from` and ends with that of `to`.
 */
interface Cut {
  from: End;
  to: End;
  line: Spot[];
}

/** A street leaves the road it starts from at a right angle and bends in between. */
function bend(ring: readonly Corner[], from: End, to: End): Spot[] | null {
  // Left of a side is inside only if the ring runs anticlockwise.
  const inward = (end: End) => left(towards(at(ring, end.side).at, at(ring, end.side + 1).at));
  const span = distance(from.spot, to.spot);
  if (span < 12) return null;

  const straight = towards(from.spot, to.spot);
  const tangent = (end: End, ahead: Spot) => {
    const square = inward(end);
    // Where the way ahead is more than about 44 degrees off the right angle, or the street starts
    // at a corner, it sets out straight, as a right angle would force a sharp bend.
    return end.corner || dot(square, ahead) < 0.72 ? ahead : square;
  };
  const first = add(from.spot, scale(tangent(from, straight), span * 0.32));
  const second = add(to.spot, scale(tangent(to, scale(straight, -1)), span * 0.32));
  // About one piece per 32 m, but 3 to 12 in all: a span of 200 m gets 6.
  const pieces = Math.min(12, Math.max(3, Math.round(span / 32)));
  const curve = Array.from({length: pieces + 1}, (_, i): Spot => {
    // The ends are returned as they are and not calculated, because joinStreets recognises them by
    // identity.
    if (i === 0) return from.spot;
    if (i === pieces) return to.spot;
    const t = i / pieces;
    const u = 1 - t;
    // A cubic Bezier curve with `first` and `second` as its control points.
    const mix = (n: 0 | 1) =>
      u * u * u * from.spot[n] + 3 * u * u * t * first[n] + 3 * u * t * t * second[n] + t * t * t * to.spot[n];
    return [mix(0), mix(1)];
  });
  // Greatest distance of the curve from the straight line. Up to 1.5 m the bend is not worth its
  // vertices; beyond that the straight line remains as the second choice if the curve leaves the
  // land.
  const sag = Math.max(...curve.map(spot => Math.abs(dot(minus(spot, from.spot), left(straight)))));
  for (const line of sag > 1.5 ? [curve, [from.spot, to.spot]] : [[from.spot, to.spot]])
    if (staysInside(ring, line)) return line;
  return null;
}

/** A street that meets a railway or a bank ends in front of it. */
function openEnds(ring: readonly Corner[], {from, to, line}: Cut): Spot[] {
  const ends = [from, to].map(end => {
    const {street, reach} = at(ring, end.side);
    // Only an end on a side without a street, and not at a corner, is drawn back, by the reach of
    // that side.
    return street || end.corner ? 0 : reach;
  });
  const [first = 0, last = 0] = ends;
  // Too short to lose both ends and keep 30 m, so it stays whole.
  if (lineLength(line) < first + last + 30) return line;
  const cut = [...line];
  // Moves the end along its first piece, 6 m of 30 m being a share of 0.2; the limit of 0.8 keeps
  // it from reaching the next vertex.
  if (first) cut[0] = between(at(line, 0), at(line, 1), Math.min(0.8, first / distance(at(line, 0), at(line, 1))));
  if (last)
    cut[cut.length - 1] = between(
      at(line, -1),
      at(line, -2),
      Math.min(0.8, last / distance(at(line, -1), at(line, -2))),
    );
  return cut;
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
  // A line outside the land crosses no side either, so one point of it has to be tested as well.
  return holds(outline(ring), between(at(line, 0), at(line, 1), 0.5));
}

function divide(ring: readonly Corner[], {from, to, line}: Cut, reach: number): [Corner[], Corner[]] {
  // A corner's reach and street flag describe the side that starts there; the new sides get those
  // of the cut.
  const inner = (spots: readonly Spot[]): Corner[] => spots.map(spot => ({at: spot, reach, street: true}));
  // Walks the border from start to end and returns along the street. In a square cut from side 0
  // to side 2, one piece has corners 1 and 2, the other 3 and 0, and both keep the direction of
  // the ring.
  const piece = (start: End, end: End, back: readonly Spot[]): Corner[] => {
    const corners: Corner[] = [{...at(ring, start.side), at: start.spot}];
    for (let side = (start.side + 1) % ring.length; ; side = (side + 1) % ring.length) {
      // An end at a corner is already the first spot of the way back and would appear twice.
      if (end.corner && side === end.side) break;
      corners.push(at(ring, side));
      if (side === end.side) break;
    }
    // The last spot of the way back is the start, which the piece already has.
    return [...corners, ...inner(back.slice(0, -1))];
  };
  return [piece(from, to, [...line].reverse()), piece(to, from, line)];
}

function tooThin(ring: readonly Corner[], rule: Weave): boolean {
  const frame = frameOf(outline(ring));
  // In `centre`, before the random factor, a half needs a short side of about 33 m and some 2760
  // square metres. The area is signed, so a clockwise ring always fails.
  return frame.short < rule.short * 0.42 || area(outline(ring)) < rule.long * rule.short * 0.3;
}

/** Gives each street a vertex where another one ends on it, and joins those that run on across a crossing. */
function joinStreets(streets: Street[]): Way[] {
  // Keyed by spot object: ends with equal coordinates but different objects do not meet.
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
    // Cosine of about 21.6 degrees; a sharper turn counts as another street. Among several
    // candidates the straightest wins.
    let straightest = 0.93;
    for (const other of ends.get(spot) ?? []) {
      // A street is used once and continued only by one of its own kind.
      if (gone.has(other.street) || other.street === street || other.street.kind !== street.kind) continue;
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
    // The line is copied because it grows, while `ends` still refers to the original streets by
    // their first and last vertices.
    const whole: Street = {...street, line: [...street.line]};
    for (const end of [0, -1] as const) {
      for (let next = onward(whole, end); next; next = onward(whole, end)) {
        gone.add(next.street);
        // Turned so that it begins at the shared spot, which is then dropped because the whole
        // line already has it.
        const more = next.end === 0 ? next.street.line : [...next.street.line].reverse();
        if (end === 0) whole.line.unshift(...more.slice(1).reverse());
        else whole.line.push(...more.slice(1));
        // Tested after joining, so the result may exceed 2600 m, and the other end can still gain
        // a street.
        if (lineLength(whole.line) > 2600) break;
      }
    }
    joined.push(whole);
  }

  return joined.map(({line, texture, kind, width}): Way => {
    const {surface} = WEAVES[texture];
    // A yard lane of 4.2 m gets one lane, a street among houses of 5.4 m two, and a pedestrian
    // street one at any width.
    const narrow = width < 5 || kind === 'pedestrian';
    return {
      id: 0,
      name: '',
      kind,
      width,
      lanes: kind === 'path' ? 0 : narrow ? 1 : 2,
      oneway: false,
      ...(surface && {surface}),
      line,
    };
  });
}

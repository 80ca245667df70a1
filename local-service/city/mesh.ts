import {
  add,
  area,
  around,
  at,
  type Box,
  boxOf,
  crossing,
  distance,
  Grid,
  left,
  minus,
  nearestOn,
  type Spot,
  scale,
  smooth,
  towards,
} from './plane.ts';

/** A hand-drawn line: a road, or something that streets cannot cross. */
export interface Drawn<T> {
  road: T | null;
  /** Metres from the line to the land beside it. */
  reach: number;
  path: readonly Spot[];
  /** Below or above everything else between its ends. */
  separate?: boolean;
  /** Metres between the vertices of the smoothed line; 0 leaves it as drawn. */
  step: number;
}

/** A corner of a piece of land, with what runs along the side that starts there. */
export interface Corner {
  at: Spot;
  reach: number;
  street: boolean;
}

export interface Mesh<T> {
  /** Pieces of land between the lines, anticlockwise. */
  lands: Corner[][];
  /** The roads as drawn, cut free of overshooting ends; roads that meet share the very same vertex. */
  roads: {road: T; line: Spot[]}[];
}

interface Edge<T> {
  from: Spot;
  to: Spot;
  drawn: Drawn<T>;
}

const SAME = 7; // m; corners closer than this are one
const MEETS = 45; // m; a line that ends this close to another one was meant to touch it
const STUB = 75; // m; what is left over behind a junction

/** One vertex for every place, so that lines which meet can be joined by identity. */
function createPool() {
  const grid = new Grid<Spot>(50);
  return (spot: Spot, reach = SAME): Spot => {
    let best: Spot | null = null;
    let nearest = reach;
    for (const known of grid.near(around(spot, reach))) {
      const off = distance(known, spot);
      if (off < nearest) {
        best = known;
        nearest = off;
      }
    }
    if (best) return best;
    grid.put(around(spot, 0), spot);
    return spot;
  };
}

/** Joins hand-drawn lines into one network and finds the land between them. */
export function createMesh<T>(drawings: readonly Drawn<T>[]): Mesh<T> {
  const pool = createPool();
  const lines = drawings.map(drawn => ({
    drawn,
    spots: (drawn.step ? smooth(drawn.path, drawn.step) : [...drawn.path]).map(spot => pool(spot)),
  }));
  meetNeighbours(lines);
  const edges = cutAtCrossings(lines, pool);
  const stubs = findStubs(edges);
  return {
    lands: traceLands(edges.filter(edge => !edge.drawn.separate)),
    roads: joinRoads(edges, stubs),
  };
}

interface Line<T> {
  drawn: Drawn<T>;
  spots: Spot[];
}

function meetNeighbours<T>(lines: Line<T>[]) {
  const grid = new Grid<Line<T>>(500);
  for (const line of lines) for (const spot of line.spots) grid.put(around(spot, 160), line);

  for (const line of lines) {
    if (distance(at(line.spots, 0), at(line.spots, -1)) < 1) continue;
    for (const end of [0, -1]) {
      const spot = at(line.spots, end);
      const near = [...grid.near(around(spot, 10))].filter(other => other !== line && !other.drawn.separate);
      if (near.some(other => other.spots.includes(spot))) continue;
      const before = at(line.spots, end === 0 ? 1 : -2);
      const passes = near.some(({spots}) =>
        spots.some((from, i) => i < spots.length - 1 && crossing(before, spot, from, at(spots, i + 1))),
      );
      if (passes) continue;
      const touch = near
        .map(other => nearestOn(other.spots, spot))
        .filter(found => found.distance < MEETS)
        .sort((a, b) => a.distance - b.distance)[0];
      if (!touch) continue;
      const onward = touch.distance > 1 ? towards(spot, touch.spot) : towards(before, spot);
      const beyond = add(touch.spot, scale(onward, SAME + 2));
      if (end === 0) line.spots.unshift(beyond);
      else line.spots.push(beyond);
    }
  }
}

function cutAtCrossings<T>(lines: Line<T>[], pool: (spot: Spot, reach?: number) => Spot): Edge<T>[] {
  const grid = new Grid<Edge<T> & {cuts: Spot[]}>(300);
  const segments: (Edge<T> & {cuts: Spot[]})[] = [];
  for (const {drawn, spots} of lines) {
    for (let i = 1; i < spots.length; i++) {
      const segment = {from: at(spots, i - 1), to: at(spots, i), drawn, cuts: [] as Spot[]};
      if (segment.from === segment.to) continue;
      const box = boxOf([segment.from, segment.to]);
      if (!drawn.separate) {
        for (const other of grid.near(box)) {
          if (other.from === segment.from || other.to === segment.to) continue;
          if (other.from === segment.to || other.to === segment.from) continue;
          const hit = crossing(segment.from, segment.to, other.from, other.to);
          if (!hit) continue;
          const way = minus(segment.to, segment.from);
          const place = add(segment.from, scale(way, hit[0]));
          const corner = [segment.from, segment.to, other.from, other.to].find(each => distance(each, place) < 2.5);
          // Only what really lies there may stand for the crossing: a corner further off would bend both lines.
          const spot = corner ?? pool(place, 1.5);
          segment.cuts.push(spot);
          other.cuts.push(spot);
        }
        grid.put(box, segment);
      }
      segments.push(segment);
    }
  }

  const known = new Map<Spot, Map<Spot, Edge<T>>>();
  const edges: Edge<T>[] = [];
  for (const {from, to, drawn, cuts} of segments) {
    const stops = [from, ...cuts.sort((a, b) => distance(from, a) - distance(from, b)), to];
    for (let i = 1; i < stops.length; i++) {
      const [a, b] = [at(stops, i - 1), at(stops, i)];
      if (a === b) continue;
      const twin = known.get(a)?.get(b) ?? known.get(b)?.get(a);
      if (twin) {
        if (drawn.road && !twin.drawn.road) twin.drawn = drawn;
        continue;
      }
      const edge = {from: a, to: b, drawn};
      edges.push(edge);
      const row = known.get(a) ?? new Map<Spot, Edge<T>>();
      known.set(a, row.set(b, edge));
    }
  }
  return edges;
}

function neighbours<T>(edges: readonly Edge<T>[]): Map<Spot, Edge<T>[]> {
  const map = new Map<Spot, Edge<T>[]>();
  for (const edge of edges)
    for (const spot of [edge.from, edge.to]) {
      const list = map.get(spot);
      if (list) list.push(edge);
      else map.set(spot, [edge]);
    }
  return map;
}

function findStubs<T>(edges: readonly Edge<T>[]): Set<Edge<T>> {
  const map = neighbours(edges);
  const stubs = new Set<Edge<T>>();
  for (const [start, first] of map) {
    if (first.length !== 1) continue;
    const chain: Edge<T>[] = [];
    let spot = start;
    let length = 0;
    for (let next = first[0]; next && length < STUB; ) {
      const edge = next;
      chain.push(edge);
      length += distance(edge.from, edge.to);
      spot = edge.from === spot ? edge.to : edge.from;
      const onward = (map.get(spot) ?? []).filter(other => other !== edge);
      next = onward.length === 1 ? onward[0] : undefined;
    }
    if (length < STUB) for (const edge of chain) stubs.add(edge);
  }
  return stubs;
}

/** Edges come in the order of their lines, so that neighbours in the list are neighbours on the road. */
function joinRoads<T>(edges: readonly Edge<T>[], stubs: Set<Edge<T>>): {road: T; line: Spot[]}[] {
  const pieces: {road: T; line: Spot[]}[] = [];
  let before: Drawn<T> | null = null;
  for (const {drawn, from, to} of edges.filter(edge => !stubs.has(edge))) {
    if (!drawn.road) continue;
    const last = pieces.at(-1)?.line;
    if (before === drawn && last?.at(-1) === from) last.push(to);
    else pieces.push({road: drawn.road, line: [from, to]});
    before = drawn;
  }
  return pieces;
}

function traceLands<T>(edges: readonly Edge<T>[]): Corner[][] {
  const map = neighbours(edges);
  // Lines that end somewhere in the open bound nothing.
  const loose = [...map.keys()].filter(spot => map.get(spot)?.length === 1);
  for (let end = loose.pop(); end; end = loose.pop()) {
    const edge = map.get(end)?.[0];
    if (!edge) continue;
    const other = edge.from === end ? edge.to : edge.from;
    const rest = (map.get(other) ?? []).filter(each => each !== edge);
    map.set(end, []).set(other, rest);
    if (rest.length === 1) loose.push(other);
  }
  const kept = edges.filter(edge => map.get(edge.from)?.includes(edge));

  const angle = (from: Spot, to: Spot) => Math.atan2(to[1] - from[1], to[0] - from[0]);
  const seen = new Map<Edge<T>, Set<Spot>>();
  const lands: Corner[][] = [];
  for (const first of kept) {
    for (const start of [first.from, first.to]) {
      if (seen.get(first)?.has(start)) continue;
      const ring: Corner[] = [];
      let edge = first;
      let from = start;
      while (!seen.get(edge)?.has(from)) {
        const mark = seen.get(edge) ?? new Set<Spot>();
        seen.set(edge, mark.add(from));
        ring.push({at: from, reach: edge.drawn.reach, street: edge.drawn.road !== null});
        const to = edge.from === from ? edge.to : edge.from;
        // The sharpest turn to the left keeps the same land on the left hand.
        const back = angle(to, from);
        let best = edge;
        let smallest = Infinity;
        for (const other of map.get(to) ?? []) {
          if (other === edge) continue;
          const heading = angle(to, other.from === to ? other.to : other.from);
          const turn = (back - heading + 4 * Math.PI) % (2 * Math.PI);
          if (turn < smallest) {
            smallest = turn;
            best = other;
          }
        }
        edge = best;
        from = to;
      }
      if (area(ring.map(corner => corner.at)) > 60) lands.push(ring);
    }
  }
  return lands;
}

/** The land inside the streets' reach: each side moves inwards by its own distance. Empty when nothing is left. */
export function inset(ring: readonly Corner[], extra = 0): Spot[] {
  let sides = ring
    .map((corner, i) => ({from: corner.at, to: at(ring, i + 1).at, reach: corner.reach + extra}))
    .filter(side => distance(side.from, side.to) > 0.5)
    .map(({from, to, reach}) => {
      const direction = towards(from, to);
      return {direction, from: add(from, scale(left(direction), reach))};
    });

  for (let round = 0; round < ring.length && sides.length > 2; round++) {
    const corners = sides.map((side, i) => meet(at(sides, i - 1), side));
    const turned = sides.map((side, i) => {
      const way = minus(at(corners, i + 1), at(corners, i));
      return way[0] * side.direction[0] + way[1] * side.direction[1];
    });
    const worst = turned.indexOf(Math.min(...turned));
    if (at(turned, worst) > 0.3) return area(corners) > 12 ? corners : [];
    sides = sides.filter((_, i) => i !== worst);
  }
  return [];
}

interface Side {
  from: Spot;
  direction: Spot;
}

function meet(a: Side, b: Side): Spot {
  const turn = a.direction[0] * b.direction[1] - a.direction[1] * b.direction[0];
  if (Math.abs(turn) < 0.04) {
    // Almost one line: the foot of the second side's start is as good as any place.
    const off = minus(b.from, a.from);
    const along = off[0] * a.direction[0] + off[1] * a.direction[1];
    const foot = add(a.from, scale(a.direction, along));
    return [(foot[0] + b.from[0]) / 2, (foot[1] + b.from[1]) / 2];
  }
  const off = minus(b.from, a.from);
  const share = (off[0] * b.direction[1] - off[1] * b.direction[0]) / turn;
  return add(a.from, scale(a.direction, share));
}

export const outline = (ring: readonly Corner[]): Spot[] => ring.map(corner => corner.at);
export const landBox = (ring: readonly Corner[]): Box => boxOf(ring.map(corner => corner.at));

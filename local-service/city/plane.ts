/**
 * The city is laid out on a flat plane: metres from its middle, x to the east and y to the north. Over these forty
 * kilometres the plane is off from the globe by far less than a street's width.
 */
export type Spot = readonly [x: number, y: number];
export type Box = readonly [west: number, south: number, east: number, north: number];

const MIDDLE = {lng: 24.75, lat: 42.14};
/** Of latitude, by the earth's mean radius. The city lies where this puts it. */
export const METRES_PER_DEGREE = 111_195;
const EAST = METRES_PER_DEGREE * Math.cos((MIDDLE.lat * Math.PI) / 180);

export const spotAt = (lng: number, lat: number): Spot => [
  (lng - MIDDLE.lng) * EAST,
  (lat - MIDDLE.lat) * METRES_PER_DEGREE,
];

const sevenDecimals = (degrees: number) => Math.round(degrees * 1e7) / 1e7;

/** [lng, lat] to a centimetre, so that lines which meet have equal ends. */
export const positionOf = ([x, y]: Spot): [number, number] => [
  sevenDecimals(MIDDLE.lng + x / EAST),
  sevenDecimals(MIDDLE.lat + y / METRES_PER_DEGREE),
];

/** The item at an index counted round the list, from either end. */
export function at<T>(list: readonly T[], index: number): T {
  const item = list[((index % list.length) + list.length) % list.length];
  if (item === undefined) throw new RangeError('An empty list has no items.');
  return item;
}

export const add = (a: Spot, b: Spot): Spot => [a[0] + b[0], a[1] + b[1]];
export const minus = (a: Spot, b: Spot): Spot => [a[0] - b[0], a[1] - b[1]];
export const scale = (a: Spot, factor: number): Spot => [a[0] * factor, a[1] * factor];
export const dot = (a: Spot, b: Spot) => a[0] * b[0] + a[1] * b[1];
export const cross = (a: Spot, b: Spot) => a[0] * b[1] - a[1] * b[0];
export const distance = (a: Spot, b: Spot) => {
  const x = a[0] - b[0];
  const y = a[1] - b[1];
  return Math.sqrt(x * x + y * y);
};
export const between = (a: Spot, b: Spot, share: number): Spot => [
  a[0] + (b[0] - a[0]) * share,
  a[1] + (b[1] - a[1]) * share,
];
export const towards = (a: Spot, b: Spot): Spot => {
  const length = distance(a, b) || 1;
  return [(b[0] - a[0]) / length, (b[1] - a[1]) / length];
};
/** A quarter turn to the left: the inner side of a ring that runs anticlockwise. */
export const left = (a: Spot): Spot => [-a[1], a[0]];

/** Positive for a ring that runs anticlockwise. */
export function area(ring: readonly Spot[]): number {
  let sum = 0;
  let previous = ring.at(-1);
  for (const spot of ring) {
    if (previous) sum += cross(previous, spot);
    previous = spot;
  }
  return sum / 2;
}

export function lineLength(line: readonly Spot[]): number {
  let sum = 0;
  for (let i = 1; i < line.length; i++) sum += distance(at(line, i - 1), at(line, i));
  return sum;
}

export function boxOf(spots: Iterable<Spot>, margin = 0): Box {
  let west = Infinity;
  let south = Infinity;
  let east = -Infinity;
  let north = -Infinity;
  for (const [x, y] of spots) {
    if (x < west) west = x;
    if (x > east) east = x;
    if (y < south) south = y;
    if (y > north) north = y;
  }
  return [west - margin, south - margin, east + margin, north + margin];
}

export const overlap = (a: Box, b: Box) => a[0] <= b[2] && b[0] <= a[2] && a[1] <= b[3] && b[1] <= a[3];

export function holds(ring: readonly Spot[], [x, y]: Spot): boolean {
  let inside = false;
  let before = ring.at(-1);
  for (const spot of ring) {
    if (before && spot[1] > y !== before[1] > y) {
      const crossing = spot[0] + ((y - spot[1]) / (before[1] - spot[1])) * (before[0] - spot[0]);
      if (x < crossing) inside = !inside;
    }
    before = spot;
  }
  return inside;
}

/** Where two segments cross, as shares of each; null when they are parallel or miss each other. */
export function crossing(a: Spot, b: Spot, c: Spot, d: Spot): [number, number] | null {
  // Asked millions of times while the streets are laid, so it makes no lists until it has an answer.
  const abx = b[0] - a[0];
  const aby = b[1] - a[1];
  const cdx = d[0] - c[0];
  const cdy = d[1] - c[1];
  const turn = abx * cdy - aby * cdx;
  if (Math.abs(turn) < 1e-9) return null;

  const acx = c[0] - a[0];
  const acy = c[1] - a[1];
  const first = (acx * cdy - acy * cdx) / turn;
  if (first < 0 || first > 1) return null;
  const second = (acx * aby - acy * abx) / turn;
  return second >= 0 && second <= 1 ? [first, second] : null;
}

export interface Nearest {
  spot: Spot;
  distance: number;
  /** Metres along the line. */
  along: number;
  /** Index of the segment's first vertex. */
  segment: number;
}

export function nearestOn(line: readonly Spot[], spot: Spot): Nearest {
  let best: Nearest = {spot: at(line, 0), distance: distance(at(line, 0), spot), along: 0, segment: 0};
  let walked = 0;
  for (let i = 1; i < line.length; i++) {
    const a = at(line, i - 1);
    const b = at(line, i);
    const way = minus(b, a);
    const size = dot(way, way);
    const share = size ? Math.min(1, Math.max(0, dot(minus(spot, a), way) / size)) : 0;
    const here = between(a, b, share);
    const off = distance(here, spot);
    const length = Math.sqrt(size);
    if (off < best.distance) best = {spot: here, distance: off, along: walked + share * length, segment: i - 1};
    walked += length;
  }
  return best;
}

/** The place some metres along a line, with the line's direction there. */
export function alongLine(line: readonly Spot[], metres: number): {spot: Spot; direction: Spot} {
  let rest = Math.max(0, metres);
  for (let i = 1; i < line.length; i++) {
    const a = at(line, i - 1);
    const b = at(line, i);
    const length = distance(a, b);
    if (rest <= length && length > 0) return {spot: between(a, b, rest / length), direction: towards(a, b)};
    rest -= length;
  }
  return {spot: at(line, -1), direction: towards(at(line, -2), at(line, -1))};
}

/** A strip of even width along a line, as a ring. */
export function strip(line: readonly Spot[], half: number | ((index: number) => number)): Spot[] {
  const sides: [Spot[], Spot[]] = [[], []];
  line.forEach((spot, i) => {
    const before = at(line, Math.max(0, i - 1));
    const after = at(line, Math.min(line.length - 1, i + 1));
    const aside = scale(left(towards(before, after)), typeof half === 'number' ? half : half(i));
    sides[0].push(minus(spot, aside));
    sides[1].push(add(spot, aside));
  });
  return [...sides[0], ...sides[1].reverse()];
}

/** A smooth curve through all spots, with a vertex about every `step` metres. */
export function smooth(line: readonly Spot[], step: number): Spot[] {
  const curve: Spot[] = [];
  for (let i = 0; i < line.length - 1; i++) {
    const [p0, p1, p2, p3] = [
      at(line, Math.max(0, i - 1)),
      at(line, i),
      at(line, i + 1),
      at(line, Math.min(line.length - 1, i + 2)),
    ];
    const pieces = Math.max(1, Math.round(distance(p1, p2) / step));
    for (let k = 0; k < pieces; k++) {
      const t = k / pieces;
      const axis = (n: 0 | 1) =>
        0.5 *
        (2 * p1[n] +
          (p2[n] - p0[n]) * t +
          (2 * p0[n] - 5 * p1[n] + 4 * p2[n] - p3[n]) * t * t +
          (3 * p1[n] - p0[n] - 3 * p2[n] + p3[n]) * t * t * t);
      curve.push([axis(0), axis(1)]);
    }
  }
  curve.push(at(line, -1));
  return curve;
}

export function centreOf(ring: readonly Spot[]): Spot {
  const size = area(ring);
  if (Math.abs(size) < 1e-6) return at(ring, 0);
  let x = 0;
  let y = 0;
  let before = at(ring, -1);
  for (const spot of ring) {
    const weight = cross(before, spot);
    x += (before[0] + spot[0]) * weight;
    y += (before[1] + spot[1]) * weight;
    before = spot;
  }
  return [x / (6 * size), y / (6 * size)];
}

/** A spot well inside a ring of any shape. */
export function heartOf(ring: readonly Spot[]): Spot {
  const centre = centreOf(ring);
  if (holds(ring, centre)) return centre;

  const [west, , east] = boxOf(ring);
  let best: Spot = centre;
  let widest = 0;
  for (const share of [0.5, 0.35, 0.65, 0.2, 0.8]) {
    const [, south, , north] = boxOf(ring);
    const y = south + (north - south) * share;
    const crossings: number[] = [];
    ring.forEach((a, i) => {
      const hit = crossing(a, at(ring, i + 1), [west - 1, y], [east + 1, y]);
      if (hit) crossings.push(west - 1 + hit[1] * (east - west + 2));
    });
    crossings.sort((a, b) => a - b);
    for (let i = 1; i < crossings.length; i += 2) {
      const [from, to] = [at(crossings, i - 1), at(crossings, i)];
      if (to - from > widest) {
        widest = to - from;
        best = [(from + to) / 2, y];
      }
    }
  }
  return best;
}

/** The narrowest rectangle round a ring, described by the direction of its long side. */
export function frameOf(ring: readonly Spot[]): {direction: Spot; long: number; short: number; middle: Spot} {
  let best = {direction: [1, 0] as Spot, long: 0, short: 0, middle: at(ring, 0)};
  let smallest = Infinity;
  for (const direction of directionsOf(ring)) {
    const [dx, dy] = direction;
    let lowA = Infinity;
    let highA = -Infinity;
    let lowB = Infinity;
    let highB = -Infinity;
    for (const spot of ring) {
      const u = spot[0] * dx + spot[1] * dy;
      const v = spot[1] * dx - spot[0] * dy;
      if (u < lowA) lowA = u;
      if (u > highA) highA = u;
      if (v < lowB) lowB = v;
      if (v > highB) highB = v;
    }
    const width = highA - lowA;
    const depth = highB - lowB;
    if (width * depth >= smallest) continue;
    smallest = width * depth;
    const aside = left(direction);
    const middle = add(scale(direction, (lowA + highA) / 2), scale(aside, (lowB + highB) / 2));
    best =
      width >= depth
        ? {direction, long: width, short: depth, middle}
        : {direction: aside, long: depth, short: width, middle};
  }
  return best;
}

/** The directions of a ring's longest sides: with more than a dozen the others hardly ever give a narrower frame. */
function directionsOf(ring: readonly Spot[]): Spot[] {
  const sides = ring.map((from, i) => ({from, to: at(ring, i + 1), length: distance(from, at(ring, i + 1))}));
  const long = sides.length > 14 ? sides.sort((a, b) => b.length - a.length).slice(0, 12) : sides;
  return long.filter(({length}) => length >= 4).map(({from, to}) => towards(from, to));
}

/** True when two convex rings share more than a border. */
export function collide(a: readonly Spot[], b: readonly Spot[], slack = 0.05): boolean {
  for (const [ring, other] of [
    [a, b],
    [b, a],
  ] as const) {
    for (let i = 0; i < ring.length; i++) {
      const from = at(ring, i);
      const outward = scale(left(towards(from, at(ring, i + 1))), -1);
      if (other.every(spot => dot(minus(spot, from), outward) > -slack)) return false;
    }
  }
  return true;
}

/** A grid over the plane that finds what lies near without looking at everything. */
export class Grid<T> {
  private readonly cells = new Map<number, T[]>();

  constructor(private readonly size: number) {}

  private each(box: Box, visit: (key: number) => void) {
    const east = Math.floor(box[2] / this.size);
    const north = Math.floor(box[3] / this.size);
    for (let x = Math.floor(box[0] / this.size); x <= east; x++)
      for (let y = Math.floor(box[1] / this.size); y <= north; y++) visit((x + 50_000) * 100_000 + y + 50_000);
  }

  put(box: Box, item: T) {
    this.each(box, key => {
      const cell = this.cells.get(key);
      if (cell) cell.push(item);
      else this.cells.set(key, [item]);
    });
  }

  /** Each item whose cells the box touches, once. */
  near(box: Box): Set<T> {
    const found = new Set<T>();
    this.each(box, key => {
      for (const item of this.cells.get(key) ?? NOTHING) found.add(item as T);
    });
    return found;
  }
}

const NOTHING: readonly never[] = [];

export const around = ([x, y]: Spot, margin: number): Box => [x - margin, y - margin, x + margin, y + margin];

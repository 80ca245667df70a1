import {path, RAILWAYS, type RoadClass, STREAMS} from './geography.ts';
import {
  add,
  at,
  boxOf,
  cross,
  crossing,
  distance,
  Grid,
  lineLength,
  type Spot,
  scale,
  smooth,
  strip,
  towards,
} from './plane.ts';
import type {Way} from './streets.ts';

/** What a street cannot meet on the ground. */
interface Barrier {
  from: Spot;
  to: Spot;
  /** Metres from its middle that must stay free. */
  reach: number;
  /** Metres that a deck needs beyond them to climb; with less than `least` the street stays on the ground. */
  climb: number;
  least: number;
}

interface Span {
  from: number;
  to: number;
  brunnel: 'bridge' | 'tunnel';
}

/** These dive below the railway; the others climb over it. */
const UNDERPASSES = new Set(['бул. Източен', 'бул. Свобода', 'бул. Никола Вапцаров']);
const OVER_RAILS = new Set<RoadClass>(['motorway', 'trunk', 'primary', 'secondary']);
const UNDER_MOTORWAY = new Set<RoadClass>(['primary', 'secondary', 'tertiary']);
const GAP = 4; // m between a deck's end and the next junction
const BED = 6; // m of bank on both sides together

/** The beds of the small rivers, in pieces. */
export const streamBeds = (): Spot[][] =>
  STREAMS.filter(({kind}) => kind === 'river').flatMap(({path: line, width}) => {
    const curve = smooth(path(line), 130);
    const pieces: Spot[][] = [];
    for (let i = 0; i + 1 < curve.length; i += 3) pieces.push(strip(curve.slice(i, i + 4), width / 2));
    return pieces;
  });

/** The spots where a way can be left for another one. */
export function junctionsOf(ways: readonly Way[]): Set<Spot> {
  const seen = new Set<Spot>();
  const shared = new Set<Spot>();
  for (const way of ways)
    for (const spot of new Set(way.line)) {
      if (seen.has(spot)) shared.add(spot);
      seen.add(spot);
    }
  return shared;
}

/** Carries streets over small rivers, over or under the railway, and the motorway over the roads of the country. */
export function raiseBridges(ways: readonly Way[]): Way[] {
  const streams = new Grid<Barrier>(300);
  const rails = new Grid<Barrier>(300);
  const roads = new Grid<Barrier>(300);
  for (const {path: line, width} of STREAMS)
    lay(streams, smooth(path(line), 130), {reach: (width + BED) / 2, climb: 6, least: 0});
  for (const {path: line} of RAILWAYS) lay(rails, smooth(path(line), 120), {reach: 6, climb: 38, least: 22});
  for (const way of ways)
    if (UNDER_MOTORWAY.has(way.kind)) lay(roads, way.line, {reach: way.width / 2 + 3, climb: 40, least: 30});

  const junctions = junctionsOf(ways);
  return ways.flatMap(way => {
    if (way.brunnel) return [way];
    const spans = spansOf(way.line, streams, junctions);
    if (OVER_RAILS.has(way.kind)) {
      const brunnel = UNDERPASSES.has(way.name) ? 'tunnel' : 'bridge';
      spans.push(...spansOf(way.line, rails, junctions).map(span => ({...span, brunnel}) as const));
    }
    // The motorway leaves the roads below it alone: their junction with it goes.
    if (way.kind === 'motorway') spans.push(...spansOf(way.line, roads, junctions, 3));
    return cut(way, joined(spans));
  });
}

function lay(grid: Grid<Barrier>, line: readonly Spot[], barrier: Omit<Barrier, 'from' | 'to'>) {
  for (let i = 1; i < line.length; i++) {
    const [from, to] = [at(line, i - 1), at(line, i)];
    grid.put(boxOf([from, to]), {...barrier, from, to});
  }
}

/** `own` is how near a junction may be to the crossing and still count as the crossing itself. */
function spansOf(line: readonly Spot[], barriers: Grid<Barrier>, junctions: Set<Spot>, own = 0): Span[] {
  const spans: Span[] = [];
  let walked = 0;
  let stops: number[] | null = null;
  if (!barriers.near(boxOf(line)).size) return spans;
  for (let i = 1; i < line.length; i++) {
    const [from, to] = [at(line, i - 1), at(line, i)];
    const length = distance(from, to);
    for (const barrier of barriers.near(boxOf([from, to]))) {
      const hit = crossing(from, to, barrier.from, barrier.to);
      if (!hit) continue;
      const middle = walked + hit[0] * length;
      const slant = Math.max(0.35, Math.abs(cross(towards(from, to), towards(barrier.from, barrier.to))));
      const reach = barrier.reach / slant;
      stops ??= stopsOf(line, junctions);
      const before = Math.max(...stops.filter(stop => stop <= middle - own)) + GAP;
      const after = Math.min(...stops.filter(stop => stop >= middle + own)) - GAP;
      const room = Math.min(middle - before, after - middle) - reach;
      if (room < barrier.least) continue;
      const half = reach + Math.min(room, barrier.climb);
      spans.push({from: middle - half, to: middle + half, brunnel: 'bridge'});
    }
    walked += length;
  }
  return spans;
}

/** In their order along the way; what would end right before the next one becomes one with it. */
function joined(spans: readonly Span[]): Span[] {
  const apart: Span[] = [];
  for (const span of [...spans].sort((a, b) => a.from - b.from)) {
    const last = apart.at(-1);
    if (last && span.from < last.to + GAP) last.to = Math.max(last.to, span.to);
    else apart.push({...span});
  }
  return apart;
}

/** Metres along a line at which it begins, meets others and ends. */
export function stopsOf(line: readonly Spot[], junctions: Set<Spot>): number[] {
  const stops = [0];
  let walked = 0;
  for (let i = 1; i < line.length; i++) {
    walked += distance(at(line, i - 1), at(line, i));
    if (i === line.length - 1 || junctions.has(at(line, i))) stops.push(walked);
  }
  return stops;
}

function cut(way: Way, spans: readonly Span[]): Way[] {
  if (!spans.length) return [way];
  const pieces: Way[] = [];
  const whole = lineLength(way.line);
  let start: Spot = at(way.line, 0);
  let from = 0;
  const piece = (to: number, brunnel?: Span['brunnel']) => {
    const line = stretch(way.line, from, to);
    // Pieces that follow each other share their end; what lies on a deck is shared with nobody.
    const inner = line.slice(1, -1).map((spot): Spot => (brunnel ? [...spot] : spot));
    const end = to >= whole ? at(way.line, -1) : at(line, -1);
    pieces.push({...way, id: way.id + pieces.length, line: [start, ...inner, end], ...(brunnel && {brunnel})});
    start = end;
    from = to;
  };
  for (const {from: first, to, brunnel} of spans) {
    piece(first);
    piece(to, brunnel);
  }
  piece(whole);
  return pieces;
}

/** The part of a line between two distances along it. */
export function stretch(line: readonly Spot[], from: number, to: number): Spot[] {
  const part: Spot[] = [];
  let walked = 0;
  for (let i = 1; i < line.length; i++) {
    const [a, b] = [at(line, i - 1), at(line, i)];
    const length = distance(a, b);
    const on = (metres: number) => add(a, scale(towards(a, b), metres - walked));
    if (!part.length && walked + length >= from) part.push(on(from));
    if (part.length && walked + length >= to) return [...part, on(to)];
    // A vertex right beside an end would make a segment of no length.
    if (part.length && walked + length > from + 0.5 && walked + length < to - 0.5) part.push(b);
    walked += length;
  }
  return [...part, at(line, -1)];
}

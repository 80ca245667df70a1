/*
 * Turns the city's ways into a network of nodes and links and answers questions about driving on
 * it. Building runs in a fixed order: vertices become nodes, links and a grid of segments, then
 * crossings get their signals, and last the well connected part is marked. A query first snaps a
 * place to a foothold on a marked segment, then runs an A* search between two footholds. Vertices
 * are matched by object identity, so ways connect only where their lines hold the very same Spot.
 */
import type {CityRoute, Point, RoadPoint} from './city.ts';
import type {RoadClass} from './geography.ts';
import {around, at, between, boxOf, distance, Grid, positionOf, type Spot, spotAt} from './plane.ts';
import type {Way} from './streets.ts';

/** Metres per second with ordinary traffic; 0 where no car may go. */
const SPEED: Record<RoadClass, number> = {
  motorway: 30,
  trunk: 21,
  primary: 12,
  secondary: 11,
  tertiary: 9.5,
  minor: 7,
  service: 4,
  pedestrian: 0,
  path: 0,
  track: 0,
};
/**
 * Equals the highest value in SPEED. The search divides straight distances by it, so a faster road
 * class needs this raised too, or the estimate could exceed the real time and the quickest way be
 * missed.
 */
const FASTEST = 30;
const SIGNAL = 9; // s lost at a traffic light on average
const PAVEMENT = 3.5; // m beside the carriageway from which one steps straight into a car

interface Node {
  index: number;
  spot: Spot;
  links: Link[];
  signal: boolean;
  /** Belongs to the one network that reaches everything. */
  joined: boolean;
}

interface Link {
  to: Node;
  seconds: number;
  metres: number;
  covered: boolean;
}

interface Segment {
  way: Way;
  from: Node;
  to: Node;
}

interface Foothold {
  segment: Segment;
  spot: Spot;
  /** Share of the segment. */
  share: number;
  off: number;
}

export const pointOf = (spot: Spot): Point => {
  const [lng, lat] = positionOf(spot);
  return {lat, lng};
};
export const spotOf = ({lat, lng}: Point): Spot => spotAt(lng, lat);

/** The streets as cars use them: where one can stop near a place, and the quickest way between places. */
export function createRoads(ways: readonly Way[]) {
  // A node's index is its position in this list. The search arrays and joinLargest rely on that,
  // so nodes may be appended but not removed or reordered.
  const nodes: Node[] = [];
  const segments = new Grid<Segment>(150);
  const known = new Map<Spot, Node>();
  const main = new Map<Node, Set<string>>();

  const nodeAt = (spot: Spot) => {
    let node = known.get(spot);
    if (!node) {
      node = {index: nodes.length, spot, links: [], signal: false, joined: false};
      nodes.push(node);
      known.set(spot, node);
    }
    return node;
  };
  for (const way of ways) {
    // Sett slows a minor street from 7 to 4.55 m/s. Ways of speed 0 are left out here, so they
    // never reach the grid and no later division by a speed meets a zero.
    const speed = SPEED[way.kind] * (way.surface === 'sett' ? 0.65 : 1);
    if (!speed) continue;
    for (let i = 1; i < way.line.length; i++) {
      const [from, to] = [nodeAt(at(way.line, i - 1)), nodeAt(at(way.line, i))];
      const metres = distance(from.spot, to.spot);
      const link = {metres, seconds: metres / speed, covered: way.brunnel === 'tunnel'};
      from.links.push({...link, to});
      // A one-way street gets no link back. The grid still holds each segment once, in drawing
      // direction, and the one-way checks in the search go by that direction.
      if (!way.oneway) to.links.push({...link, to: from});
      segments.put(boxOf([from.spot, to.spot]), {way, from, to});
    }
    if (way.kind === 'primary' || way.kind === 'secondary' || way.kind === 'tertiary')
      for (const spot of way.line) {
        const node = nodeAt(spot);
        main.set(node, (main.get(node) ?? new Set()).add(way.name));
      }
  }
  // Counts links, so it has to follow the loop. A light needs main roads of at least two different
  // names and more than two outgoing links; a bend within one street has a single name and gets
  // none.
  for (const [node, names] of main) node.signal = names.size > 1 && node.links.length > 2;
  joinLargest(nodes);

  function nearest(spot: Spot, reach = 900, fits: (way: Way) => boolean = () => true): Foothold | null {
    // Small radii come first, so a place beside a street looks at few segments. With the default
    // reach the last try is 900; a reach of 1000 also ends there, and 2500 has to be asked for.
    for (const radius of [40, 130, 400, 900, 2500]) {
      if (radius > reach) break;
      let best: Foothold | null = null;
      for (const segment of segments.near(around(spot, radius))) {
        // Unjoined ends would give a place that cannot be reached or left. Since tunnels give no
        // foothold, the partial first and last stretch of a route never lies in one.
        if (!segment.from.joined || !segment.to.joined || segment.way.brunnel || !fits(segment.way)) continue;
        const {from, to} = segment;
        const [dx, dy] = [to.spot[0] - from.spot[0], to.spot[1] - from.spot[1]];
        const size = dx * dx + dy * dy;
        // Projects the place onto the segment. From (0,0) to (100,0) with the place at (30,4) this
        // gives 3000 / 10000 = 0.3, hence 4 m off. Values outside 0 to 1 are clamped to an end,
        // and a segment without length counts as 0.
        const along = size ? ((spot[0] - from.spot[0]) * dx + (spot[1] - from.spot[1]) * dy) / size : 0;
        const share = Math.min(1, Math.max(0, along));
        const here = between(from.spot, to.spot, share);
        const off = distance(here, spot);
        // A hit beyond the radius is refused, because a nearer segment may lie outside the area
        // searched so far; the next radius decides.
        if (off <= radius && (!best || off < best.off)) best = {segment, spot: here, share, off};
      }
      if (best) return best;
    }
    return null;
  }

  /** Metres from the place where somebody can step from the pavement into the car. */
  const beside = ({off, segment}: Foothold) => Math.max(0, off - segment.way.width / 2 - PAVEMENT);

  const roadPoint = (foothold: Foothold, offset: number): RoadPoint => ({
    ...pointOf(foothold.spot),
    offset_m: Math.round(offset * 10) / 10,
    ...(foothold.segment.way.name && {road_name: foothold.segment.way.name}),
  });

  function route(points: readonly Point[]): CityRoute | null {
    // A single point without a foothold makes the whole route null, as the leg on either side of
    // it cannot be searched.
    const footholds = points.map(point => nearest(spotOf(point)));
    const whole: CityRoute = {geometry: [], distance_m: 0, duration_s: 0, times_s: [], signals: [], tunnels: []};
    for (let i = 1; i < footholds.length; i++) {
      const [from, to] = [at(footholds, i - 1), at(footholds, i)];
      const leg = from && to && searchWay(nodes, from, to);
      if (!leg) return null;
      leg.spots.forEach((spot, k) => {
        // Leg times start at 0, so the unrounded duration of the earlier legs is added. Rounding
        // waits until the end to keep errors from piling up.
        const seconds = whole.duration_s + at(leg.times, k);
        const {lat, lng} = pointOf(spot);
        const last = whole.geometry.at(-1);
        // A leg begins where the one before it ended. Skipping the repeat keeps geometry and
        // times_s the same length, index for index.
        if (last?.[0] === lat && last[1] === lng) return;
        whole.geometry.push([lat, lng]);
        whole.times_s.push(Math.round(seconds * 10) / 10);
      });
      whole.signals.push(...leg.signals.map(pointOf));
      for (const [first, last] of leg.tunnels) whole.tunnels.push([first + whole.duration_s, last + whole.duration_s]);
      whole.distance_m += leg.metres;
      whole.duration_s += at(leg.times, -1);
    }
    const [only] = footholds;
    if (!only) return null;
    // Stops that share one foothold leave a single position. It is doubled so that the geometry is
    // still a line, with both times at 0.
    if (whole.geometry.length === 1) {
      whole.geometry.push(at(whole.geometry, 0));
      whole.times_s.push(0);
    }
    whole.distance_m = Math.round(whole.distance_m);
    whole.duration_s = Math.round(whole.duration_s);
    return whole;
  }

  // Runs one search per destination from a start that is snapped once. The metres are those of the
  // quickest way, not of the shortest, and a destination without foothold or way yields null in
  // its own place.
  function distances(from: Point, destinations: readonly Point[]): (number | null)[] {
    const start = nearest(spotOf(from));
    return destinations.map(destination => {
      const end = nearest(spotOf(destination));
      const leg = start && end && searchWay(nodes, start, end);
      return leg ? Math.round(leg.metres) : null;
    });
  }

  return {nearest, beside, roadPoint, route, distances};
}

export type Roads = ReturnType<typeof createRoads>;

function joinLargest(nodes: readonly Node[]) {
  // The links turned round, so that the same walk can also find the nodes that lead to a given
  // one.
  const back = nodes.map((): Node[] => []);
  for (const node of nodes) for (const {to} of node.links) back[to.index]?.push(node);
  const reach = (start: Node, onward: (node: Node) => Iterable<Node>) => {
    const seen = new Uint8Array(nodes.length);
    seen[start.index] = 1;
    let count = 1;
    const open = [start];
    for (let node = open.pop(); node; node = open.pop())
      for (const next of onward(node)) {
        if (seen[next.index]) continue;
        // Marked when pushed, not when popped, so a node enters the stack once and count stays
        // exact.
        seen[next.index] = 1;
        count++;
        open.push(next);
      }
    return {seen, count};
  };

  // One-way streets: only what can be reached and left again counts.
  const tried = new Uint8Array(nodes.length);
  for (const start of nodes) {
    if (tried[start.index]) continue;
    const ahead = reach(start, function* (node) {
      for (const {to} of node.links) yield to;
    });
    ahead.seen.forEach((seen, i) => {
      if (seen) tried[i] = 1;
    });
    // With 10 nodes, a start must reach at least 5 and be reachable from at least 5, itself
    // included. The nodes found in both directions then form the joined network.
    if (ahead.count < nodes.length / 2) continue;
    const behind = reach(start, node => back[node.index] ?? []);
    if (behind.count < nodes.length / 2) continue;
    for (const node of nodes) node.joined = Boolean(ahead.seen[node.index] && behind.seen[node.index]);
    return;
  }
}

interface Leg {
  spots: Spot[];
  times: number[];
  metres: number;
  signals: Spot[];
  tunnels: [number, number][];
}

/** The quickest way by A*; both ends lie somewhere on a segment. */
function searchWay(nodes: readonly Node[], from: Foothold, to: Foothold): Leg | null {
  // Two footholds on one segment need no node between them, and the search below works only
  // through nodes.
  const straight = alongOneSegment(from, to);
  if (straight) return straight;

  const cost = new Float64Array(nodes.length).fill(Infinity);
  const before = new Int32Array(nodes.length).fill(-1);
  const queue = createQueue();
  const guess = (node: Node) => distance(node.spot, to.spot) / FASTEST;
  const pace = (foothold: Foothold) => SPEED[foothold.segment.way.kind];
  // Seeds an end of the starting segment with the time needed to drive there from the foothold.
  const reachFirst = (node: Node) => {
    const seconds = distance(from.spot, node.spot) / pace(from);
    if (seconds >= (cost[node.index] ?? 0)) return;
    cost[node.index] = seconds;
    queue.push(node.index, seconds + guess(node));
  };
  reachFirst(from.segment.to);
  if (!from.segment.way.oneway) reachFirst(from.segment.from);

  // Gates hold the seconds left from an end of the target segment to the foothold. A one-way
  // segment can be entered only at its start, so its far end is no gate.
  const gates = new Map<Node, number>([[to.segment.from, distance(to.segment.from.spot, to.spot) / pace(to)]]);
  if (!to.segment.way.oneway) gates.set(to.segment.to, distance(to.segment.to.spot, to.spot) / pace(to));
  let best = Infinity;
  let last: Node | null = null;
  for (let next = queue.pop(); next; next = queue.pop()) {
    // The guess never exceeds the true remaining time, so once the smallest rank is no better than
    // the best arrival, nothing still queued can beat it.
    if (next.rank >= best) break;
    const node = nodes[next.item];
    const seconds = cost[next.item];
    // A node is queued again whenever a cheaper way to it turns up. Its older entries carry a
    // higher rank and are dropped here.
    if (!node || seconds === undefined || next.rank > seconds + guess(node) + 1e-6) continue;
    const rest = gates.get(node);
    if (rest !== undefined && seconds + rest < best) {
      best = seconds + rest;
      last = node;
    }
    for (const link of node.links) {
      // The light is paid on entering its node: 70 m of minor street to a signal cost 10 + 9 = 19
      // s.
      const there = seconds + link.seconds + (link.to.signal ? SIGNAL : 0);
      if (there >= (cost[link.to.index] ?? 0)) continue;
      cost[link.to.index] = there;
      before[link.to.index] = node.index;
      queue.push(link.to.index, there + guess(link.to));
    }
  }
  if (!last) return null;

  const way: Node[] = [];
  // Follows the predecessors back from the last node. A seeded node has -1, which finds no node
  // and ends the walk.
  for (let node: Node | undefined = last; node; node = nodes[before[node.index] ?? -1]) way.unshift(node);
  const spots = [from.spot, ...way.map(node => node.spot), to.spot];
  const times = [0, ...way.map(node => cost[node.index] ?? 0), best];
  let metres = 0;
  for (let i = 1; i < spots.length; i++) metres += distance(at(spots, i - 1), at(spots, i));
  const tunnels: [number, number][] = [];
  way.forEach((node, i) => {
    const link = node.links.find(({to}) => to === way[i + 1]);
    if (!link?.covered) return;
    // The times begin with the starting foothold, so node i has its time at i + 1. Neighbouring
    // covered links merge: 40 to 52 and 52 to 60 become 40 to 60.
    const [enters, leaves] = [at(times, i + 1), at(times, i + 2)];
    const before = tunnels.at(-1);
    if (before?.[1] === enters) before[1] = leaves;
    else tunnels.push([enters, leaves]);
  });
  return {spots, times, metres, signals: way.filter(node => node.signal).map(node => node.spot), tunnels};
}

function alongOneSegment(from: Foothold, to: Foothold): Leg | null {
  const {segment} = from;
  if (segment.from !== to.segment.from || segment.to !== to.segment.to) return null;
  // Going backwards on a one-way segment is refused here, which sends the caller into the full
  // search for a way round.
  if (segment.way.oneway && to.share < from.share) return null;
  const metres = distance(from.spot, to.spot);
  const times = [0, metres / SPEED[segment.way.kind]];
  return {spots: [from.spot, to.spot], times, metres, signals: [], tunnels: []};
}

/** A binary heap: the smallest rank comes out first. */
function createQueue() {
  const heap: {item: number; rank: number}[] = [];
  const rankAt = (index: number) => heap[index]?.rank ?? Infinity;
  const swap = (a: number, b: number) => {
    const [first, second] = [heap[a], heap[b]];
    if (first && second) {
      heap[a] = second;
      heap[b] = first;
    }
  };
  return {
    push(item: number, rank: number) {
      heap.push({item, rank});
      for (let i = heap.length - 1; i > 0; ) {
        const parent = (i - 1) >> 1;
        // The new entry rises until its parent ranks no higher. The parent of index 4 is 1, whose
        // children are 3 and 4.
        if (rankAt(parent) <= rank) break;
        swap(i, parent);
        i = parent;
      }
    },
    pop() {
      const top = heap[0];
      const last = heap.pop();
      // An empty heap gives undefined. When the entry just taken off was the only one, it is the
      // top itself and must not be put back.
      if (!top || !last || heap.length === 0) return top;
      heap[0] = last;
      for (let i = 0; ; ) {
        // Positions past the end rank as Infinity, so a missing child never wins against a real
        // one, and an entry without children stops sinking.
        const child = rankAt(2 * i + 1) <= rankAt(2 * i + 2) ? 2 * i + 1 : 2 * i + 2;
        if (rankAt(child) >= rankAt(i)) return top;
        swap(i, child);
        i = child;
      }
    },
  };
}

import {smoothUnit, unit} from '../../../shared/clamp.ts';
import {METRES_PER_DEGREE, validPosition} from '../../../shared/ground.ts';
import type {DeviceHints, LatLng, LngLat, QualityTier, VehiclePose} from '../types.ts';

/*
 * From the driver's fixes to the car that the passenger sees: on the road, moving along it, facing where it drives.
 * Only the drawn car is filtered here; arrival times, guidance and telemetry use every fix as it came.
 *
 * Routes are in map order, longitude first. Headings are degrees clockwise from north.
 */

export type Route = readonly LngLat[];

const RADIANS = Math.PI / 180;

const isNumber = (value: unknown): value is number => Number.isFinite(value);
const finiteOr = <Other>(value: unknown, other: Other) => (isNumber(value) ? value : other);
const narrowing = (latitude: number) => Math.cos(latitude * RADIANS);

/** Of a displacement in any one unit. */
function bearing(east: number, north: number): number {
  return (Math.atan2(east, north) / RADIANS + 360) % 360;
}

export function metresBetween(a: LngLat, b: LngLat): number {
  const east = (b[0] - a[0]) * narrowing((a[1] + b[1]) / 2);
  return Math.hypot(east, b[1] - a[1]) * METRES_PER_DEGREE;
}

function bearingBetween(a: LngLat, b: LngLat): number {
  return bearing((b[0] - a[0]) * narrowing((a[1] + b[1]) / 2), b[1] - a[1]);
}

/** Metres from the route's start to each of its vertices. */
export function cumulativeLengths(route: Route): number[] {
  const lengths = [0];
  for (let i = 1; i < route.length; i++) {
    lengths.push(at(lengths, i - 1) + metresBetween(at(route, i - 1), at(route, i)));
  }
  return lengths;
}

export const lengthOf = (route: Route): number => cumulativeLengths(route).at(-1) ?? 0;

/** An element that is known to be there. */
function at<Item>(list: readonly Item[], index: number): Item {
  return list[index] as Item;
}

function between(a: LngLat, b: LngLat, t: number): LngLat {
  return [a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t];
}

/** The server's latitude-longitude pairs in map order; what is no position is left out. */
export function routeCoordinates(geometry: unknown): LngLat[] {
  if (!Array.isArray(geometry)) return [];
  return geometry.flatMap((pair: unknown): LngLat[] => {
    const [lat, lng] = Array.isArray(pair) ? pair : [];
    return isNumber(lat) && isNumber(lng) && Math.abs(lat) <= 90 && Math.abs(lng) <= 180 ? [[lng, lat]] : [];
  });
}

/** The signed turn between two headings, the shorter way; exactly half a turn reads −180. */
export function shortestAngle(from: number, to: number): number {
  return ((to - from + 540) % 360) - 180;
}

function turned(from: number, to: number, share: number): number {
  return (from + shortestAngle(from, to) * share + 360) % 360;
}

export function interpolatePose(from: VehiclePose, to: VehiclePose, t: number): VehiclePose {
  const share = unit(t);
  const [lng, lat] = between([from.lng, from.lat], [to.lng, to.lat], share);
  return {lng, lat, heading: turned(from.heading, to.heading, share)};
}

export interface RouteMatch {
  /** Infinite when the route has no usable segment. */
  distanceM: number;
  /** Of the first vertex of the matched segment. */
  index: number;
  point: LngLat;
}

/**
 * The nearest point of a route. A course keeps the match on the carriageway that runs its way: a segment against it
 * counts as 5 m further off. With null, the course is asked for but unknown, which only skips segments of no length.
 */
export function nearestRoutePoint(route: Route, position: LatLng, course?: number | null): RouteMatch {
  const narrow = narrowing(position.lat);
  const [east, north] = isNumber(course) ? [Math.sin(course * RADIANS), Math.cos(course * RADIANS)] : [0, 0];
  let best = Number.POSITIVE_INFINITY;
  let match: RouteMatch = {distanceM: Number.POSITIVE_INFINITY, index: 0, point: at(route, 0)};

  for (let index = 0; index < route.length - 1; index++) {
    const start = at(route, index);
    const end = at(route, index + 1);
    const dx = (end[0] - start[0]) * narrow;
    const dy = end[1] - start[1];
    const squared = dx * dx + dy * dy;
    if (squared === 0 && course !== undefined) continue;

    const t = unit(((position.lng - start[0]) * narrow * dx + (position.lat - start[1]) * dy) / (squared || 1));
    const point = between(start, end, t);
    const distance = Math.hypot((position.lng - point[0]) * narrow, position.lat - point[1]);
    let score = distance;
    if (isNumber(course)) {
      const against = 1 - (east * dx + north * dy) / Math.sqrt(squared);
      // A car that is on a street already keeps it while its measured course begins to turn.
      const weight = distance * METRES_PER_DEGREE <= 0.08 ? 0.001 : 1;
      score += ((2.5 * against) / METRES_PER_DEGREE) * weight;
    }
    if (!(score < best)) continue; // nor does what is no number
    best = score;
    match = {distanceM: distance * METRES_PER_DEGREE, index, point};
  }
  return match;
}

const LEG = 1; // m

/** Which way a road runs at one of its legs; one of centimetres points anywhere. Null for a road that has nothing else. */
export function roadHeading(road: Route, index: number): number | null {
  let [from, to] = [index, index + 1];
  const short = () => !(metresBetween(at(road, from), at(road, to)) >= LEG);
  while (to < road.length - 1 && short()) to++;
  while (from > 0 && short()) from--;
  return to >= road.length || short() ? null : bearingBetween(at(road, from), at(road, to));
}

export interface RouteSplit {
  completed: Route;
  remaining: Route;
}

/** The route cut at the car. Further than 75 m away the car is off the planned road and nothing is completed. */
export function splitRoute(route: Route, position: Partial<LatLng> | null | undefined): RouteSplit {
  if (route.length < 2 || !validPosition(position)) return {completed: [], remaining: route};
  const {distanceM, index, point} = nearestRoutePoint(route, position);
  if (!(distanceM <= 75)) return {completed: [], remaining: route};
  return {completed: [...route.slice(0, index + 1), point], remaining: [point, ...route.slice(index + 1)]};
}

export interface MeasuredFix extends LatLng {
  accuracy?: number | null;
  speed?: number | null;
  heading?: number | null;
}

/**
 * Where to show the car for one accepted fix. Answers `previous` itself when the fix says nothing new, so that
 * callers see by identity that nothing moved.
 */
export function passengerVehiclePose(
  road: Route,
  fix: MeasuredFix,
  previous?: VehiclePose | null,
  previousSpeed?: number | null,
): VehiclePose {
  const narrow = narrowing(fix.lat);
  const metres = (from: LngLat, to: LngLat): [east: number, north: number] => [
    (to[0] - from[0]) * narrow * METRES_PER_DEGREE,
    (to[1] - from[1]) * METRES_PER_DEGREE,
  ];
  const accuracy = Math.max(0, finiteOr(fix.accuracy, 10));
  const moving = finiteOr(fix.speed, 0) >= 1.5;
  const measured = finiteOr(fix.heading, null);
  const before: LngLat | null = previous ? [previous.lng, previous.lat] : null;

  let course = moving ? measured : null;
  if (before) {
    const travel = metres(before, [fix.lng, fix.lat]);
    if (Math.hypot(...travel) > Math.max(8, 1.4 * accuracy)) course = bearing(...travel);
  }

  let position: LngLat = [fix.lng, fix.lat];
  let heading = course ?? measured ?? previous?.heading ?? 0;
  let precise = false;
  const match = road.length >= 2 ? nearestRoutePoint(road, fix, course ?? previous?.heading ?? null) : null;
  if (match && match.distanceM <= Math.min(27, Math.max(8, accuracy + 4))) {
    position = match.point;
    const along = (from: number, to: number) => bearing(...metres(at(road, from), at(road, to)));
    heading = roadHeading(road, match.index) ?? heading;
    const direction = course ?? previous?.heading ?? measured;
    // A car that drives back along a street keeps facing its travel.
    const backwards = direction !== null && Math.abs(shortestAngle(heading, direction)) > 105 ? 180 : 0;
    heading = (heading + backwards) % 360;

    // The last braking sample still counts as precise motion.
    const drives = finiteOr(fix.speed, 0) > 0 || finiteOr(previousSpeed, 0) > 0;
    if (match.distanceM < 0.08 && accuracy <= 15 && measured !== null && drives) {
      const yaw = shortestAngle(heading, measured);
      precise = Math.abs(yaw) <= 80;

      const turnsTowards = (vertex: number, from: number, to: number) => {
        const [start, end] = [road[from], road[to]];
        if (!start || !end || Math.hypot(...metres(at(road, vertex), position)) > 7) return false;
        if (start[0] === end[0] && start[1] === end[1]) return false;
        const bend = shortestAngle(heading, (along(from, to) + backwards) % 360);
        return Math.sign(bend) === Math.sign(yaw) && Math.abs(bend) > 0.5 && Math.abs(yaw) <= Math.abs(bend) + 0.5;
      };
      const {index} = match;
      const atTurn = turnsTowards(index, index - 1, index) || turnsTowards(index + 1, index + 1, index + 2);
      if (precise && atTurn) heading = measured;
    }
  }

  if (previous && before) {
    const step = metres(before, position);
    const length = Math.hypot(...step);
    const flipsOnTheSpot = length < 0.05 && Math.abs(shortestAngle(previous.heading, heading)) > 90;
    const withinNoise = !precise && length <= uncertainty(accuracy, moving);
    const slipsBack =
      Math.abs(shortestAngle(previous.heading, bearing(...step))) > 115 &&
      length <= Math.min(22, Math.max(6, accuracy * 1.5));
    if (flipsOnTheSpot || withinNoise || slipsBack) return previous;
  }
  return {lng: position[0], lat: position[1], heading};
}

/**
 * How far a fix may lie from the last shown position without meaning that the car moved. Measured from there, real
 * travel adds up until it exceeds the bound.
 */
function uncertainty(accuracy: number, moving: boolean): number {
  if (!moving) return Math.min(55, Math.max(4, accuracy * 1.15));
  // A poor fix may claim a believable speed while it drifts by tens of metres.
  return Math.max(1.5, accuracy * (accuracy >= 25 ? 0.75 : 0.32));
}

const isRoute = (route: unknown): route is Route =>
  Array.isArray(route) &&
  route.length >= 2 &&
  route.length <= 10_000 &&
  route.every(
    point =>
      Array.isArray(point) &&
      isNumber(point[0]) &&
      isNumber(point[1]) &&
      Math.abs(point[0]) <= 180 &&
      Math.abs(point[1]) < 85,
  );

/** m of road that are drawn behind the car: the ribbon fades over 42. */
export const BEHIND = 44;

/**
 * A new route usually starts at the newest fix, ahead of the car that still glides there. This puts the stretch of
 * the old road that the car is on in front of it, for drawing only, and only where the new route provably goes on
 * along the old one. In any doubt it answers `next` itself.
 */
export function retainRoutePresentation(previous: Route, next: Route, pose: LatLng | null | undefined): Route {
  if (!isRoute(previous) || !isRoute(next) || !validPosition(pose)) return next;
  const lengths = cumulativeLengths(previous);
  const first = at(next, 0);
  const car = nearestRoutePoint(previous, pose);
  const join = nearestRoutePoint(previous, {lng: first[0], lat: first[1]});
  if (!(car.distanceM <= 1 && join.distanceM <= 1)) return next;

  const along = ({index, point}: RouteMatch) => at(lengths, index) + metresBetween(at(previous, index), point);
  const carAt = along(car);
  const joinAt = along(join);
  const ahead = joinAt - carAt;
  const direct = metresBetween([pose.lng, pose.lat], first);
  if (!(ahead > 0.01 && ahead <= Math.min(650, Math.max(60, 3 * direct)))) return next;
  if (!continuesAlong(previous, lengths, join.index, joinAt, next)) return next;

  const start = Math.max(0, carAt - BEHIND);
  let vertex = 1;
  while (vertex < previous.length - 1 && at(lengths, vertex) < start) vertex++;
  const segment = at(lengths, vertex) - at(lengths, vertex - 1);
  const share = segment > 0 ? (start - at(lengths, vertex - 1)) / segment : 0;
  const kept = [between(at(previous, vertex - 1), at(previous, vertex), share)];
  for (; vertex < previous.length && at(lengths, vertex) < joinAt - 0.0001; vertex++) {
    if (kept.length === 255) return next;
    kept.push(at(previous, vertex));
  }
  return [...kept, ...next];
}

/**
 * Whether the first 20 m of `next` follow the old road forward from the join. Only the road right after the join may
 * confirm it, so that a crossing of the route further on never matches.
 */
function continuesAlong(previous: Route, lengths: number[], joinIndex: number, joinAt: number, next: Route): boolean {
  let end = joinIndex + 1;
  while (end < previous.length - 1 && at(lengths, end) < joinAt + 22) end++;
  if (end - joinIndex > 511) return false;
  const proof = previous.slice(joinIndex, end + 1);

  let reached = joinAt;
  const follows = ([lng, lat]: LngLat) => {
    const {distanceM, index, point} = nearestRoutePoint(proof, {lng, lat});
    const along = at(lengths, joinIndex + index) + metresBetween(at(proof, index), point);
    if (!(distanceM <= 1 && along >= reached - 0.01)) return false;
    reached = along;
    return true;
  };

  let walked = 0;
  for (let i = 0; i < next.length - 1 && walked < 20; i++) {
    if (i === 256) return false;
    const [from, to] = [at(next, i), at(next, i + 1)];
    const length = metresBetween(from, to);
    if (length <= 1e-8) continue;
    const piece = Math.min(length, 20 - walked);
    for (let probe = 5; probe < piece; probe += 5) {
      if (!follows(between(from, to, probe / length))) return false;
    }
    if (!follows(between(from, to, piece / length))) return false;
    walked += piece;
  }
  return walked >= 0.01;
}

/** Whether a road is only what is left of another one: it may begin anywhere on it, and goes on through every vertex. */
export function isRestOf(road: Route, rest: Route): boolean {
  if (rest.length < 2) return false;
  let vertex = road.length;
  for (let i = rest.length - 1; i >= 0; i--) {
    const [lng, lat] = at(rest, i);
    const [before, after] = [road[vertex - 1], road[vertex]];
    if (before?.[0] === lng && before[1] === lat) vertex--;
    else if (!before || !after || !(nearestRoutePoint([before, after], {lng, lat}).distanceM <= 1)) return false;
  }
  return true;
}

interface RoadTurn {
  /** Along the path. */
  distance: number;
  radius: number;
  /** Unsigned. */
  angle: number;
  before: number;
  after: number;
}

/** From a share of the time to metres along a path; time is borrowed to slow down at turns. */
export function distanceClock(turns: readonly RoadTurn[], total: number, durationMs: number): (time: number) => number {
  const linear = (time: number) => time * total;
  if (!(durationMs > 0 && durationMs < Number.POSITIVE_INFINITY) || total < 8) return linear;

  const windows = turns
    .filter(({angle}) => angle >= 30)
    .map(({distance, radius, angle}) => {
      const span = 2 * radius;
      const share = Math.min(0.4, (1500 * angle) / (90 * durationMs)); // 1.5 s for a right angle
      return {start: distance - radius, span, weight: share - span / total};
    })
    .filter(({weight}) => weight > 0);
  if (windows.length === 0) return linear;

  const sum = windows.reduce((weights, {weight}) => weights + weight, 0);
  const reserve = Math.min(0.3, sum);
  const timeAt = (metres: number) => {
    let time = ((1 - reserve) * metres) / total;
    for (const {start, span, weight} of windows) {
      time += ((weight * reserve) / sum) * smoothUnit((metres - start) / span);
    }
    return time;
  };

  return time => {
    let [low, high] = [0, total];
    for (let halving = 0; halving < 20; halving++) {
      const middle = (low + high) / 2;
      if (timeAt(middle) < time) low = middle;
      else high = middle;
    }
    return (low + high) / 2;
  };
}

interface RoadLeg {
  start: number;
  end: number;
  heading: number;
}

/** Straight stretches of a path; vertices on a straight road do not end one. */
function roadLegs(path: Route, lengths: number[]): RoadLeg[] {
  const legs: RoadLeg[] = [];
  for (let i = 1; i < path.length; i++) {
    const [start, end] = [at(lengths, i - 1), at(lengths, i)];
    if (end <= start) continue;
    const heading = bearingBetween(at(path, i - 1), at(path, i));
    const last = legs.at(-1);
    if (last && Math.abs(shortestAngle(last.heading, heading)) < 0.5) last.end = end;
    else legs.push({start, end, heading});
  }
  return legs;
}

/**
 * The car's way from one accepted pose to the next along the road, as a function of the time's share; null where it
 * should rather move straight: off the route, backwards, or round an implausibly long way. `matched` poses were put
 * on the road before, and may drive back along it.
 */
export function routePoseTransition(
  route: Route,
  from: VehiclePose,
  to: VehiclePose,
  {durationMs, matched = false}: {durationMs: number; matched?: boolean},
): ((t: number) => VehiclePose) | null {
  if (route.length < 2 || !validPosition(from) || !validPosition(to)) return null;
  const start = nearestRoutePoint(route, from);
  const end = nearestRoutePoint(route, to);
  const tolerance = matched ? 3 : 30;
  if (!(start.distanceM <= tolerance && end.distanceM <= tolerance)) return null;

  const fromVertex = ({index, point}: RouteMatch) => metresBetween(at(route, index), point);
  const reversed = end.index < start.index || (end.index === start.index && fromVertex(start) - fromVertex(end) > 0.01);
  if (reversed && !matched) return null;

  const passed = reversed
    ? route.slice(end.index + 1, start.index + 1).reverse()
    : route.slice(start.index + 1, end.index + 1);
  const path: Route = [[from.lng, from.lat], ...passed, [to.lng, to.lat]];
  const total = lengthOf(path);
  const direct = metresBetween(at(path, 0), at(path, path.length - 1));
  if (!(total <= Math.min(650, Math.max(60, 3 * direct)))) return null;
  return alongPath(path, from, to, durationMs);
}

/** The same along a path that is known; null for one without length. */
export function alongPath(
  path: Route,
  from: VehiclePose,
  to: VehiclePose,
  durationMs: number,
): ((t: number) => VehiclePose) | null {
  const lengths = cumulativeLengths(path);
  const total = at(lengths, path.length - 1);
  if (!(total >= 0.01)) return null;

  const legs = roadLegs(path, lengths);
  const turns = legs.slice(1).map((leg, i): RoadTurn => {
    const before = at(legs, i);
    return {
      distance: leg.start,
      radius: Math.min(6, (before.end - before.start) / 2, (leg.end - leg.start) / 2),
      angle: Math.abs(shortestAngle(before.heading, leg.heading)),
      before: before.heading,
      after: leg.heading,
    };
  });
  const clock = distanceClock(turns, total, durationMs);
  const firstLeg = at(legs, 0);
  const lastLeg = at(legs, legs.length - 1);
  const entry = Math.min(6, (firstLeg.end - firstLeg.start) / 3);
  const exit = Math.min(6, (lastLeg.end - lastLeg.start) / 3);

  const headingAt = (metres: number) => {
    if (metres < entry) return turned(from.heading, firstLeg.heading, smoothUnit(metres / entry));
    if (metres > total - exit) {
      return turned(lastLeg.heading, to.heading, smoothUnit((metres - total + exit) / exit));
    }
    const turn = turns.find(({distance, radius}) => Math.abs(metres - distance) <= radius);
    if (!turn) return (legs.find(leg => leg.end >= metres) ?? lastLeg).heading;
    return turned(turn.before, turn.after, smoothUnit((metres - turn.distance + turn.radius) / (2 * turn.radius)));
  };

  return t => {
    const straight = interpolatePose(from, to, t);
    if (!(t > 0 && t < 1)) return straight;
    const metres = clock(t);
    let next = 1;
    while (next < path.length - 1 && at(lengths, next) < metres) next++;
    const segment = at(lengths, next) - at(lengths, next - 1);
    const share = segment > 0 ? (metres - at(lengths, next - 1)) / segment : 0;
    const [lng, lat] = between(at(path, next - 1), at(path, next), share);
    // A few metres give no tangent to trust.
    return {lng, lat, heading: total >= 8 ? headingAt(metres) : straight.heading};
  };
}

/** The tier of a device under the automatic preference; what it does not report never lowers it. */
export function chooseQuality({
  memory,
  cores,
  reducedMotion = false,
  saveData = false,
}: DeviceHints & {reducedMotion?: boolean} = {}): QualityTier {
  const atMost = (limit: number) => Boolean(memory && memory <= limit) || Boolean(cores && cores <= limit);
  const below = (limit: number) => Boolean(memory && memory < limit) || Boolean(cores && cores < limit);
  if (saveData || atMost(2)) return 'low';
  return reducedMotion || below(6) ? 'medium' : 'high';
}

import {metresApart, validPosition} from '../../../shared/ground.ts';
import type {NavigationRoute, NavigationSnapshot, TrafficSection, VehicleFix} from '../../../shared/records.ts';
import type {LatLng} from '../types.ts';

const FIX_LIFETIME = 25_000; // ms
const TRAFFIC_LIFETIME = 120_000; // ms
const AHEAD = 5000; // ms that something may be dated ahead of the clock
const PRECISE = 35; // m

/** A car that really stands, and not one that is only slow. */
const STANDSTILL = {
  speed: 0.8, // m/s, at most
  lasts: 6000, // ms, at least
  radius: 10, // m
  gap: 15_000, // ms between two fixes; nobody knows what a car did in a longer one
};

const SIGNAL = {
  radius: 22, // m
  accuracy: 18, // m of the car's fix, or it might stand at another one
  most: 8,
};

/** How well the car must match the place from which the traffic was looked at. */
const REPORT = {
  radius: 45, // m from the car then to the car now
  routeStart: 35, // m
  hereRadius: 24, // m
  hereAccuracy: 22, // m
};

export type RoadProblem = 'traffic' | 'delay' | 'works' | 'incident' | 'closure';

/** Times are milliseconds since the epoch. */
export type ApproachState = {expires: number} & (
  | {kind: 'signal' | 'stopped'; point: LatLng}
  | {
      kind: RoadProblem;
      focus: LatLng;
      /** The car is in it already. */
      here: boolean;
      /** Expected on the whole way. */
      minutes: number | null;
    }
  | {kind: 'moving'}
);

const PROBLEMS = new Map<string | undefined, RoadProblem>([
  ['roadWorks', 'works'],
  ['roadClosed', 'closure'],
  ['accident', 'incident'],
  ['jam', 'traffic'],
]);

/** The first trouble on the road of the coming car. */
interface RoadReport {
  at: number;
  /** Where the car was when the road was looked at. */
  origin: VehicleFix;
  kind: string | undefined;
  startsHere: boolean;
  start: LatLng;
  minutes: number | null;
}

/**
 * What the coming car does when it isn't simply driving: it stands, at lights perhaps, or the road is in its way. Only
 * what was observed of this very car counts, and nobody here knows what colour the lights show.
 */
export class ApproachActivity {
  #fix: VehicleFix | null = null;
  /** Of the last fix, precise or not. */
  #at = 0;
  #standstill: {since: number; anchor: VehicleFix} | null = null;
  #signals: readonly LatLng[] = [];
  #report: RoadReport | null = null;

  reset(): void {
    this.#fix = null;
    this.#at = 0;
    this.#standstill = null;
    this.navigation(null);
  }

  navigation(snapshot: NavigationSnapshot | null): void {
    const {route, position, mapped_signals: signals} = snapshot ?? {};
    const confirmed = route?.approximate === false;
    this.#signals = confirmed && Array.isArray(signals) ? signals.filter(isUsable).slice(0, SIGNAL.most) : [];
    this.#report = confirmed ? roadReport(route, position) : null;
  }

  observe(fix: VehicleFix, now: number): void {
    const time = Date.parse(fix.ts);
    if (!(time > this.#at && time <= now + AHEAD)) return;
    const gap = time - this.#at;
    this.#at = time;
    this.#fix = isPrecise(fix) && now - time < FIX_LIFETIME ? fix : null;
    if (!this.#fix || !isBetween(fix.speed, 0, STANDSTILL.speed)) {
      this.#standstill = null;
      return;
    }
    const anchor = this.#standstill?.anchor;
    if (!anchor || gap > STANDSTILL.gap || metresApart(fix, anchor) > STANDSTILL.radius) {
      this.#standstill = {since: time, anchor: fix};
    }
  }

  read(now: number): ApproachState | null {
    const fix = this.#fix;
    const at = this.#at;
    if (!fix || now - at >= FIX_LIFETIME || at > now + AHEAD) return null;
    const expires = at + FIX_LIFETIME;
    const stands = this.#standstill !== null && at - this.#standstill.since >= STANDSTILL.lasts;
    const signal = stands ? this.#signalAt(fix) : null;
    if (signal) return {kind: 'signal', point: signal, expires};

    const report = this.#report;
    if (report && this.#concerns(report, fix, now)) {
      const {kind, startsHere, start, minutes} = report;
      const near = isBetween(fix.accuracy, 0, REPORT.hereAccuracy) && metresApart(fix, start) <= REPORT.hereRadius;
      return {
        kind: PROBLEMS.get(kind) ?? 'delay',
        focus: start,
        here: startsHere && near,
        minutes,
        expires: Math.min(expires, report.at + TRAFFIC_LIFETIME),
      };
    }
    if (stands) return {kind: 'stopped', point: fix, expires};
    return isBetween(fix.speed, 1.5, 55) ? {kind: 'moving', expires} : null;
  }

  #signalAt(fix: VehicleFix): LatLng | null {
    if (!isBetween(fix.accuracy, 0, SIGNAL.accuracy)) return null;
    let nearest: LatLng | null = null;
    let reach = SIGNAL.radius;
    for (const signal of this.#signals) {
      const distance = metresApart(fix, signal);
      if (distance > reach) continue;
      nearest = signal;
      reach = distance;
    }
    return nearest;
  }

  /** The road was looked at a moment ago, and from where the car is. */
  #concerns({at, origin}: RoadReport, fix: VehicleFix, now: number): boolean {
    return (
      now - at < TRAFFIC_LIFETIME &&
      at <= now + AHEAD &&
      Math.abs(Date.parse(origin.ts) - this.#at) <= FIX_LIFETIME &&
      metresApart(fix, origin) <= REPORT.radius
    );
  }
}

/** The first trouble that a snapshot of the traffic knows on a route, seen from where the car was; null without one. */
export function roadReport(
  route: NavigationRoute | null | undefined,
  origin: VehicleFix | null | undefined,
): RoadReport | null {
  const {approximate, traffic, geometry, duration_s: duration} = route ?? {};
  if (approximate !== false || !origin || !isPrecise(origin)) return null;
  if (traffic?.available !== true || traffic.stale || traffic.provider !== 'tomtom_orbis') return null;
  const first = pointOf(geometry?.[0]);
  const at = Date.parse(traffic.calculated_at ?? '');
  if (!first || metresApart(origin, first) > REPORT.routeStart || Number.isNaN(at)) return null;

  let found: {from: number; section: TrafficSection; start: LatLng} | null = null;
  for (const section of Array.isArray(traffic.sections) ? traffic.sections : []) {
    const {from_index: from = -1, to_index: to = -1, geometry, delay_s: delay, kind} = section ?? {};
    const start = Array.isArray(geometry) && geometry.length >= 2 ? pointOf(geometry[0]) : null;
    const troubles = (delay ?? 0) > 0 || ['roadClosed', 'roadWorks', 'accident'].includes(kind ?? '');
    if (!start || !troubles || !Number.isSafeInteger(from) || from < 0 || !(to > from)) continue;
    if (!found || from < found.from) found = {from, section, start};
  }
  if (!found) return null;

  const {delay_s: delay, remaining_delay_approximate: vague} = traffic;
  const told = Number.isSafeInteger(delay) && isBetween(delay, 60, duration ?? 0) && !vague;
  return {
    at,
    origin,
    kind: found.section.kind,
    startsHere: found.from === 0,
    start: found.start,
    minutes: told ? Math.round((delay ?? 0) / 60) : null,
  };
}

const isBetween = (value: number | null | undefined, least: number, most: number): value is number =>
  typeof value === 'number' && value >= least && value <= most;

const isUsable = (place: LatLng | null | undefined): place is LatLng =>
  validPosition(place) && Math.abs(place.lat) <= 85;

const isPrecise = (fix: VehicleFix) => isUsable(fix) && isBetween(fix.accuracy, 0, PRECISE);

function pointOf(pair: readonly number[] | undefined): LatLng | null {
  const place = {lat: pair?.[0] ?? Number.NaN, lng: pair?.[1] ?? Number.NaN};
  return isUsable(place) ? place : null;
}

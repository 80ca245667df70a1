import type {DurationToken, MotionTier, ReleaseSpring} from './contract.ts';
import {DURATIONS} from './durations.ts';

const RESPONSE_CURVE = 'cubic-bezier(.16,.96,.36,1)';
const EXIT_CURVE = 'cubic-bezier(.4,0,1,1)';
const RELEASE_FALLBACK = 'cubic-bezier(.2,.8,.2,1)';

/** Natural frequency (1/s), damping ratio and start velocity (distances per second). */
interface SpringShape {
  omega: number;
  zeta: number;
  velocity?: number;
}

/** `cubic` stands in where the style engine has no piecewise-linear easing. */
const SPRINGS: Record<string, SpringShape & {cubic?: string}> = {
  pop: {omega: 26, zeta: 0.85, velocity: 26, cubic: 'cubic-bezier(.2,1.36,.4,.98)'},
  land: {omega: 26, zeta: 0.72, cubic: 'cubic-bezier(.28,.4,.12,1.26)'},
  hero: {omega: Math.sqrt(380), zeta: 0.8, cubic: 'cubic-bezier(.28,.4,.08,1.18)'},
  scene: {omega: 40, zeta: 1},
};

/** Least natural frequency (1/s) of a surface that a finger lets go. */
const RELEASE_FLOOR: Record<MotionTier, number> = {high: 17, balanced: 19.3, low: 30.6};

const STEP = 0.0005; // s
const LONGEST = 3; // s
const AT_REST = 0.002 + 1e-12; // of the distance; the crumb absorbs rounding where a curve meets it exactly

/** Position over time (s) of a spring that leaves 0 with velocity `u` and comes to rest at 1. */
export function kvSpringPosition(omega: number, zeta: number, u: number): (t: number) => number {
  if (zeta < 1) {
    const damped = omega * Math.sqrt(1 - zeta * zeta);
    const b = (u - zeta * omega) / damped;
    return t => 1 + Math.exp(-zeta * omega * t) * (b * Math.sin(damped * t) - Math.cos(damped * t));
  }
  if (zeta === 1) return t => 1 + ((u - omega) * t - 1) * Math.exp(-omega * t);
  const s = Math.sqrt(zeta * zeta - 1);
  const slow = -omega * (zeta - s);
  const fast = -omega * (zeta + s);
  const c2 = (u + slow) / (fast - slow);
  const c1 = -1 - c2;
  return t => 1 + c1 * Math.exp(slow * t) + c2 * Math.exp(fast * t);
}

/**
 * Seconds until a position stays within 0.2 % of rest. `stillBy` is a time by which it surely does; the nearer it
 * is, the sooner the answer is found, which counts when a finger has just let go.
 */
export function kvSettle(position: (t: number) => number, stillBy = LONGEST): number {
  let i = Math.ceil(Math.min(stillBy, LONGEST) / STEP) - 1;
  while (i > 0 && Math.abs(1 - position(i * STEP)) < AT_REST) i--;
  return i * STEP + STEP;
}

/** A time by which a spring is surely at rest: where its envelope has sunk to 0.2 %. */
function stillBy(omega: number, zeta: number, u: number): number {
  const depth = Math.log(1 / 0.002);
  if (zeta > 1) return LONGEST;
  if (zeta < 1) {
    const b = (u - zeta * omega) / (omega * Math.sqrt(1 - zeta * zeta));
    return (depth + Math.log(Math.hypot(1, b))) / (zeta * omega) + 2 * STEP;
  }
  let t = depth / omega;
  for (let i = 0; i < 12; i++) t = (depth + Math.log(1 + Math.abs(omega - u) * t)) / omega;
  return t + 2 * STEP;
}

export interface Spring {
  readonly easing: string;
  /** ms */
  readonly duration: number;
  readonly x: (t: number) => number;
  /** Settle time in seconds. */
  readonly end: number;
}

/** Springs already built, oldest first. */
export const kvSprings = new Map<string, Spring>();

/** A spring as CSS timing text. Similar start velocities share one record. */
export function kvSpring({omega, zeta, velocity = 0}: SpringShape): Spring {
  const u = Math.round(velocity * 4) / 4;
  const key = `${omega}:${zeta}:${u}`;
  const known = kvSprings.get(key);
  if (known) return known;

  const x = kvSpringPosition(omega, zeta, u);
  const end = kvSettle(x, stillBy(omega, zeta, u));
  const spring = {easing: linearEasing(x, end), duration: Math.round(end * 1000), x, end};
  if (kvSprings.size > 256) {
    const oldest = kvSprings.keys().next();
    if (!oldest.done) kvSprings.delete(oldest.value);
  }
  kvSprings.set(key, spring);
  return spring;
}

const SAMPLES = 600;
const DEVIATION = 0.0015;

function linearEasing(x: (t: number) => number, end: number): string {
  const values = Array.from({length: SAMPLES + 1}, (_, i) => (i === SAMPLES ? 1 : x((i / SAMPLES) * end)));
  const at = (i: number) => values[i] ?? 1;
  const kept = [0, SAMPLES];
  const spans: [number, number][] = [[0, SAMPLES]];
  for (let span = spans.pop(); span; span = spans.pop()) {
    const [from, to] = span;
    let furthest = 0;
    let distance = DEVIATION;
    for (let i = from + 1; i < to; i++) {
      const line = at(from) + ((at(to) - at(from)) * (i - from)) / (to - from);
      if (Math.abs(at(i) - line) > distance) {
        distance = Math.abs(at(i) - line);
        furthest = i;
      }
    }
    if (furthest === 0) continue;
    kept.push(furthest);
    spans.push([from, furthest], [furthest, to]);
  }
  const inner = kept
    .sort((a, b) => a - b)
    .slice(1, -1)
    .map(i => `${Number(at(i).toFixed(3))} ${Number(((i / SAMPLES) * 100).toFixed(1))}%`);
  return `linear(${['0', ...inner, '1'].join(', ')})`;
}

interface TimingOptions {
  current(): {tier: MotionTier; reduced: boolean};
  /** Whether the style engine has piecewise-linear easing. */
  supportsLinear(): boolean;
}

/** Durations and curves for the device's current tier. */
export function createTiming({current, supportsLinear}: TimingOptions) {
  const curves = new Map<string, (progress: number) => number>();
  let linear: boolean | undefined;

  function hasLinear(): boolean {
    linear ??= supportsLinear();
    return linear;
  }

  function ms(token: string): number {
    const {tier, reduced} = current();
    return reduced || !isToken(token) ? 0 : DURATIONS[token][tier];
  }

  function easing(token: string): string {
    if (token === 'exit') return EXIT_CURVE;
    const spring = Object.hasOwn(SPRINGS, token) ? SPRINGS[token] : undefined;
    if (!spring?.cubic || (token === 'hero' && current().tier === 'low')) return RESPONSE_CURVE;
    return hasLinear() ? kvSpring(spring).easing : spring.cubic;
  }

  function curve(token: string): (progress: number) => number {
    const known = curves.get(token);
    if (known) return known;
    const spring = Object.hasOwn(SPRINGS, token) ? SPRINGS[token] : undefined;
    const shape = spring ? springCurve(kvSpring(spring)) : responseCurve;
    curves.set(token, shape);
    return shape;
  }

  /** `u` is the velocity towards the target in distances per second. */
  function spring(distance: number, u: number): ReleaseSpring {
    const {tier, reduced} = current();
    const floor = RELEASE_FLOOR[tier];
    if (reduced || distance < 0.5) return {easing: RESPONSE_CURVE, duration: 0, landAt: 0, omega: floor};

    const omega = Math.max(floor, u);
    const velocity = Math.max(u, -omega);
    const x = kvSpringPosition(omega, 1, velocity);
    const shape = () => (hasLinear() ? kvSpring({omega, zeta: 1, velocity}).easing : RELEASE_FALLBACK);
    return {
      easing: u >= floor ? RESPONSE_CURVE : shape(),
      duration: Math.round(kvSettle(x, stillBy(omega, 1, velocity)) * 1000),
      landAt: landing(x, distance),
      omega,
    };
  }

  return {
    ms,
    easing,
    curve,
    release({distance, velocity = 0}: {distance: number; velocity?: number}): ReleaseSpring {
      const d = Math.abs(distance) || 0;
      return spring(d, (velocity || 0) / (d || 1));
    },
    response(distance: number): ReleaseSpring {
      const {tier} = current();
      return spring(
        Math.abs(distance) || 0,
        Math.max(RELEASE_FLOOR[tier], (Math.log(500) * 1000) / DURATIONS.surface[tier]),
      );
    },
  };
}

export type Timing = ReturnType<typeof createTiming>;

function isToken(name: string): name is DurationToken {
  return Object.hasOwn(DURATIONS, name);
}

function springCurve({x, end}: Spring): (progress: number) => number {
  const last = x(end);
  return t => (t <= 0 ? 0 : t >= 1 ? 1 : x(t * end) / last);
}

function responseCurve(t: number): number {
  return t <= 0 ? 0 : t >= 1 ? 1 : (1 - 500 ** -t) / (1 - 1 / 500);
}

/** ms at which a surface past its top speed looks landed: 2 px left, or no faster than 60 px/s. */
function landing(x: (t: number) => number, distance: number): number | null {
  const speed = (t: number) => ((x(t + STEP) - x(t)) / STEP) * distance;
  let top = Number.NEGATIVE_INFINITY;
  let i = 0;
  let fastest = 0;
  for (; i * STEP < LONGEST; i++) {
    const now = speed(i * STEP);
    if (now > top) {
      top = now;
      fastest = i;
    } else if (now < 0.999 * top) {
      break;
    }
  }
  for (i = fastest; i * STEP < LONGEST; i++) {
    const t = i * STEP;
    if ((1 - x(t)) * distance <= 2 || speed(t) <= 60) return Math.round(t * 1000);
  }
  return null;
}

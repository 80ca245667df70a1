/*
 * Answers how long an animation lasts, which curve it follows and whether it may run at all. Each
 * answer is looked for in the page's motion runtime first, then in the profile or the tables here,
 * and last in a fixed default. Callers take a new answer for each animation, since the tier and
 * the reduced flag are read once per mapMotion call. CSS timing text can also be turned into a
 * function, for drawing by script.
 */
import type {DurationToken, MotionFeature} from '../../../shared/lib/ui-motion/contract.ts';
import {DURATIONS} from '../../../shared/lib/ui-motion/durations.ts';
import {page} from '../../../shared/page-scope.ts';
import type {Easing} from '../types.ts';

/** How the page's motion stands right now; asked afresh by every animation. */
interface MapMotion {
  tier: string;
  reduced: boolean;
  /** 0 under reduced motion and for an unknown name. */
  ms(name: string): number;
  allows(feature: MotionFeature): boolean;
  /** CSS timing text. */
  easing(name: string): string;
  curve(name: string): Easing;
}

const RESPONSE = 'cubic-bezier(.16,.96,.36,1)';
const EASINGS: Record<string, string> = {
  response: RESPONSE,
  pop: 'cubic-bezier(.2,1.36,.4,.98)',
  land: 'cubic-bezier(.28,.4,.12,1.26)',
};

/**
 * Pins both ends, so a curve's rounding error never shows at rest, and time outside 0 to 1 cannot
 * overshoot.
 */
const between =
  (curve: Easing): Easing =>
  t =>
    t <= 0 ? 0 : t >= 1 ? 1 : curve(t);

const response = between(t => (1 - 500 ** -t) / (1 - 1 / 500));

/** Springs, scaled to end at exactly 1. */
const CURVES: Record<string, Easing> = {
  response,
  scene: between(t => (1 - (1 + 8.48 * t) * Math.exp(-8.48 * t)) / 0.99803215),
  land: between(t => {
    // An underdamped spring over a span of 0.2885. At t = 0.6, s is 0.1731 and the swing has gone
    // about half a turn, so the value is near 1.036; the divisor is the spring's own value at t =
    // 1.
    const [damping, pace, s] = [0.72, 26, 0.2885 * t];
    const swing = pace * Math.sqrt(1 - damping ** 2);
    const wave = Math.cos(swing * s) + ((damping * pace) / swing) * Math.sin(swing * s);
    return (1 - Math.exp(-damping * pace * s) * wave) / 1.0019883;
  }),
};

export function mapMotion(): MapMotion {
  const runtime = page.OstrelMotion;
  const profile = page.OstrelUiMotion?.current?.();
  // A profile without reduced: true counts as full motion; the device is asked only when there is
  // neither a runtime answer nor a profile.
  const still = runtime?.reduced?.() ?? (profile ? profile.reduced === true : reduced());
  const tier = runtime?.tier?.() ?? profile?.tier ?? 'high';
  const column = tier === 'low' || tier === 'balanced' ? tier : 'high';
  return {
    tier,
    reduced: still,
    // Stillness wins even over the runtime's own duration, while a runtime answer of 0 is kept,
    // because ?? passes on only null and undefined.
    ms: name => (still ? 0 : (runtime?.ms?.(name) ?? DURATIONS[name as DurationToken]?.[column] ?? 0)),
    allows: feature => runtime?.allows?.(feature) ?? (!still && tier !== 'low' && !document.hidden),
    easing: name => runtime?.easing?.(name) ?? EASINGS[name] ?? RESPONSE,
    curve(name) {
      const own: unknown = runtime?.curve?.(name);
      return typeof own === 'function' ? (own as Easing) : (CURVES[name] ?? response);
    },
  };
}

let stillness: {readonly by: unknown; readonly list: MediaQueryList | undefined} | null = null;

/** The device asks for less motion. Frames ask several times; the list stays and follows the device by itself. */
export function reduced(): boolean {
  const {matchMedia} = globalThis;
  // The list is kept for as long as matchMedia is the same function; a replaced one gets a new
  // list. Without matchMedia the answer is false.
  if (stillness?.by !== matchMedia) {
    stillness = {by: matchMedia, list: matchMedia?.('(prefers-reduced-motion: reduce)')};
  }
  return stillness?.list?.matches ?? false;
}

const NUMBER = String.raw`\s*([-+]?(?:\d+\.?\d*|\.\d+))\s*`;
const BEZIER = new RegExp(`cubic-bezier\\(${[NUMBER, NUMBER, NUMBER, NUMBER].join(',')}\\)`);

/** The function of a CSS timing text, for what a script draws itself. */
export function easingFunction(easing: unknown): Easing {
  if (typeof easing === 'function') return easing as Easing;
  const numbers = BEZIER.exec(String(easing))?.slice(1).map(Number);
  if (!numbers) return response;
  const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = numbers;
  // One coordinate of a cubic Bézier from 0 to 1 with control values a and b, at parameter u.
  const along = (a: number, b: number, u: number) => (((1 - 3 * b + 3 * a) * u + 3 * b - 6 * a) * u + 3 * a) * u;

  // CSS gives the progress for a time x, but the curve is known by u, so Newton's method first
  // finds the u whose x is t. With all four numbers 0.5 and t = 0.3, x is 0.342 and the slope
  // 0.87, so u moves to about 0.252. A zero slope ends the search, as it cannot be divided by.
  return between(t => {
    let u = t;
    for (let step = 0; step < 8; step++) {
      const off = along(x1, x2, u) - t;
      const slope = (3 * (1 - 3 * x2 + 3 * x1) * u + 2 * (3 * x2 - 6 * x1)) * u + 3 * x1;
      if (Math.abs(off) < 1e-5 || slope === 0) break;
      u = Math.min(1, Math.max(0, u - off / slope));
    }
    return along(y1, y2, u);
  });
}

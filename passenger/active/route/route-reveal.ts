import {unit} from '../../../shared/clamp.ts';

/** How the route appears: it draws itself from the car on, fades in, or waits hidden ahead of the car. */
export interface RouteReveal {
  /** Milliseconds of the page's clock; infinite while the route waits. */
  readonly start: number;
  readonly duration: number;
  readonly mode: 'draw' | 'fade';
  /** A bright head runs ahead of the drawn part. */
  readonly comet: boolean;
  readonly curve: (progress: number) => number;
  /** Metres of route where the drawing begins. */
  readonly from: number;
  readonly onEnd: (() => void) | null;
  /** Milliseconds shown so far. */
  elapsed: number;
  /** When the last frame was drawn. */
  last: number | null;
  /** Metres of route where the drawing ends. */
  to: number | null;
}

interface RevealFrame {
  /** Metres of route that are drawn. */
  end: number;
  fade: number;
  comet: number;
  done: boolean;
}

/** Metres beyond any route, exact in the shader's floats. */
const WHOLE_ROUTE = 1e7;
const COMET_FADES = 0.85; // share of the drawing; the head then dims instead of vanishing at the flag

export function responseCurve(t: number): number {
  return (1 - 500 ** -t) / (1 - 1 / 500);
}

/** What a reveal shows at a moment, on a route of `length` metres. */
export function routeRevealFrame(reveal: RouteReveal | null, now: number, length: number): RevealFrame {
  const whole = {end: WHOLE_ROUTE, fade: 1, comet: 0, done: true};
  if (!reveal) return whole;
  const {start, duration, mode, comet, curve} = reveal;
  const waits = start === Number.POSITIVE_INFINITY;
  const t = waits ? 0 : duration > 0 ? unit((now - start) / duration) : 1;
  if (t >= 1) return whole;

  const progress = unit(curve(t));
  if (mode === 'fade') return {end: WHOLE_ROUTE, fade: progress, comet: 0, done: false};
  const from = Math.max(0, reveal.from);
  const to = Number.isFinite(length) ? Math.max(from, length) : from;
  return {
    end: from + (to - from) * progress,
    fade: 1,
    comet: comet && !waits ? 1 - unit((t - COMET_FADES) / (1 - COMET_FADES)) : 0,
    done: false,
  };
}

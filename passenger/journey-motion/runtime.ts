import type {DurationToken, HapticKind, Motion, MotionFeature} from '../../shared/lib/ui-motion/contract.ts';
import {DURATIONS} from '../../shared/lib/ui-motion/durations.ts';
import {page} from '../../shared/page-scope.ts';
import {after, type Cancel, nextFrame} from './run.ts';

const RESPONSE = 'cubic-bezier(.16,1,.3,1)';
const EXIT = 'cubic-bezier(.4,0,1,1)';

const UNKNOWN_DEVICE = {tier: 'balanced', reduced: false, screenMotion: true, durationFactor: 1} as const;

/** Allowed without the page's own motion; the rest are for strong devices, or need what only that motion has. */
const SIMPLE: MotionFeature[] = ['plate'];
const RICH: MotionFeature[] = ['aura', 'gather', 'stagger', 'hero', 'recap'];

/** Off once the choreographer is destroyed: everything then answers as where motion is reduced. */
export const motionIs = {on: true};

export const prefersStill = () => !motionIs.on || matchMedia('(prefers-reduced-motion: reduce)').matches;

export function savesData(): boolean {
  return (navigator as {connection?: {saveData?: boolean}}).connection?.saveData === true;
}

/** The device's motion profile, as it is at this moment. */
export const profile = () => page.OstrelUiMotion?.current() ?? UNKNOWN_DEVICE;

/** The page's motion, looked up at every use, and for each member that it lacks an answer that is good enough. */
const own = (): Partial<Motion> => page.OstrelMotion ?? {};

export function reduced(): boolean {
  if (!motionIs.on) return true;
  return own().reduced?.() ?? (prefersStill() || profile().reduced || !profile().screenMotion);
}

/** Nothing moves: the passenger wants it so, or does not look. */
export const still = () => document.hidden || reduced();

export const tier = () => own().tier?.() ?? profile().tier;

export function ms(token: string): number {
  const {ms: tokenOf} = own();
  if (tokenOf) return tokenOf(token);
  if (reduced() || (token === 'stagger' && tier() === 'low')) return 0;
  return scaled(DURATIONS[token as DurationToken]?.high ?? 0);
}

/** A length or duration of the strongest devices, brought to this one. */
export function scaled(value: number): number {
  const {durationFactor} = profile();
  return Math.round(value * (Number.isFinite(durationFactor) ? durationFactor : 1));
}

export const easing = (token: string) => own().easing?.(token) ?? (token === 'exit' ? EXIT : RESPONSE);

/** Duration and curve of an animation by their tokens. */
export const timing = (duration: DurationToken, curve: string = duration) => ({
  duration: ms(duration),
  easing: easing(curve),
});

export function allows(feature: MotionFeature): boolean {
  const {allows: answer} = own();
  if (still()) return false;
  if (answer) return answer(feature);
  return SIMPLE.includes(feature) || (RICH.includes(feature) && tier() !== 'low' && !savesData());
}

const BEATS = {driverFound: 'confirm', carArrived: 'arrive', rideCompleted: 'confirm', pinLanded: 'selection'} as const;

/** A pulse for a moment of the journey, after `delay` ms; the answer calls it off. */
export function beat(name: keyof typeof BEATS, delay = 0): Cancel {
  if (still()) return () => {};
  const {haptics, haptic} = own();
  const kind: HapticKind = haptics?.[name] || BEATS[name];
  if (haptic) return haptic(kind, delay);
  if (delay <= 0) {
    page.OstrelHaptic?.(kind);
    return () => {};
  }
  return after(delay, () => page.OstrelHaptic?.(kind));
}

/** In a task of its own once the next frame has been painted. */
export function afterFrame(work: () => void): Cancel {
  if (document.hidden) return after(0, work);
  return own().afterFrame?.(work) ?? nextFrame(() => after(0, work));
}

export function mark(name: 'hop' | 'push', phase: 'start' | 'end'): void {
  const {mark: write} = own();
  if (write) write(name, phase);
  else performance.mark(`kv:${name}:${phase}`);
}

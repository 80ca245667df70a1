import type {DurationToken, MotionTier} from './contract.ts';

/** ms on each tier; the style sheet carries the same values as `--ui-motion-…`. */
export const DURATIONS: Readonly<Record<DurationToken, Record<MotionTier, number>>> = {
  press: {high: 90, balanced: 80, low: 65},
  handoff: {high: 90, balanced: 80, low: 65},
  handoffDelay: {high: 60, balanced: 55, low: 45},
  exit: {high: 150, balanced: 130, low: 110},
  effect: {high: 155, balanced: 135, low: 110},
  pop: {high: 265, balanced: 235, low: 190},
  land: {high: 290, balanced: 255, low: 210},
  surface: {high: 330, balanced: 290, low: 240},
  hero: {high: 410, balanced: 360, low: 295},
  stagger: {high: 36, balanced: 32, low: 0},
  scene: {high: 900, balanced: 790, low: 650},
  sceneLong: {high: 1200, balanced: 1055, low: 865},
};

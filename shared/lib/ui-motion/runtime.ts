/*
 * Assembles the page's motion from its parts and publishes it under two frozen names. One source
 * of the device's tier feeds timing, element motion, live texts and timed haptics, and the same
 * motion windows go to the device watcher and the element motion. Each part is built from earlier
 * ones, so the order of the steps matters.
 */
import {publish} from '../../page-scope.ts';
import {createElementMotion} from './element-motion.ts';
import {BEATS, createTimedHaptic} from './haptics.ts';
import {createLiveText} from './live-text.ts';
import {createTiming} from './springs.ts';
import {createMotionWindows, supportsStyle, watchDevice} from './tier.ts';
import {createViewTransition} from './view-transition.ts';

/** Builds the page's motion once, before any script that moves something runs. */
export function initUiMotion(): void {
  // Does nothing outside a browser page.
  if (typeof window === 'undefined' || typeof navigator === 'undefined' || !document.documentElement?.dataset) return;

  const windows = createMotionWindows();
  const tier = watchDevice(windows);
  const reduced = () => tier.current().reduced;
  const timing = createTiming({
    current: tier.current,
    supportsLinear: () => supportsStyle('transition-timing-function: linear(0, 1)'),
  });
  // `on` is taken out for the live texts and so stays off the published object, unlike the rest of
  // `elements`.
  const {on, ...elements} = createElementMotion({tier, timing, windows});
  const {roll, swap} = createLiveText({on, timing, low: () => tier.current().tier === 'low'});

  publish({
    OstrelUiMotion: Object.freeze({current: tier.current}),
    OstrelMotion: Object.freeze({
      version: 2 as const,
      tier: () => tier.current().tier,
      reduced,
      ...timing,
      ...elements,
      roll,
      swap,
      haptic: createTimedHaptic(reduced),
      haptics: BEATS,
      transition: createViewTransition({allows: elements.allows, timing}),
    }),
  });
}

import {page} from '../../page-scope.ts';
import type {EnterOptions, ExitOptions, Motion, MotionFeature} from './contract.ts';
import type {Timing} from './springs.ts';
import {deviceHints, type MotionWindows, type Tier} from './tier.ts';

type Animate = (element: Element, keyframes: Keyframe[], timing: KeyframeAnimationOptions) => Animation | null;

/**
 * Starts an animation, or answers null where the platform refuses it. One that holds no end state is taken off
 * its element as soon as it has finished.
 */
export const animate: Animate = (element, keyframes, timing) => {
  const fill = timing.fill ?? (timing.delay ? 'backwards' : 'none');
  try {
    const animation = element.animate(keyframes, {...timing, fill});
    if (fill !== 'forwards' && fill !== 'both') {
      animation.finished.then(
        () => animation.cancel(),
        () => {},
      );
    }
    return animation;
  } catch {
    return null;
  }
};

export function canAnimate(element: Element | null | undefined): element is Element {
  return typeof element?.animate === 'function';
}

const TEXT_FIELD = 'input, textarea, select, [contenteditable]:not([contenteditable="false"])';
const KEYBOARD = 80; // px that the visible part loses at least when the keyboard opens
const KEYBOARD_LEAVES = 300; // ms after a field lost the focus

/** Whether the on-screen keyboard is open, told from how far the visible part of the window has shrunk. */
function createKeyboardWatch() {
  let width = 0;
  let tallest = 0;
  let blurred = Number.NEGATIVE_INFINITY;

  function open(): boolean {
    if (innerWidth !== width) {
      width = innerWidth;
      tallest = 0;
    }
    tallest = Math.max(tallest, innerHeight);
    const visible = window.visualViewport?.height ?? innerHeight;
    return tallest - visible > KEYBOARD || performance.now() - blurred < KEYBOARD_LEAVES;
  }

  // The full height is known before a keyboard takes from it, and the page's start need not measure anything.
  document.addEventListener('focusin', open, {capture: true, passive: true});
  addEventListener('resize', open, {passive: true});
  document.addEventListener(
    'focusout',
    ({target}) => {
      if (target instanceof Element && target.matches(TEXT_FIELD)) blurred = performance.now();
    },
    {capture: true},
  );
  return open;
}

/** Callbacks that wait for a frame to be painted: the frame posts a message, and its task comes after the paint. */
function createAfterFrame(): Motion['afterFrame'] {
  const frames = typeof requestAnimationFrame === 'function' && typeof MessageChannel === 'function';
  if (!frames) {
    return callback => {
      const timer = setTimeout(callback, 0);
      return () => clearTimeout(timer);
    };
  }
  const channel = new MessageChannel();
  const waiting: (() => void)[] = [];
  channel.port1.onmessage = () => waiting.shift()?.();

  return callback => {
    let cancelled = false;
    const frame = requestAnimationFrame(() => {
      waiting.push(() => {
        if (!cancelled) callback();
      });
      channel.port2.postMessage(null);
    });
    return () => {
      cancelled = true;
      cancelAnimationFrame(frame);
    };
  };
}

interface ElementMotionOptions {
  tier: Tier;
  timing: Timing;
  windows: MotionWindows;
}

/** Enters, leaves and staggers elements, and answers which of the richer features may run at this moment. */
export function createElementMotion({tier, timing: {ms, easing}, windows}: ElementMotionOptions) {
  const keyboardOpen = createKeyboardWatch();
  const afterFrame = createAfterFrame();

  const on = () => !tier.current().reduced && !document.hidden;

  function allows(feature: MotionFeature): boolean {
    if (!on()) return false;
    if (feature === 'plate') return true;
    if (tier.current().tier === 'low') return false;
    switch (feature) {
      case 'stagger':
      case 'hero':
      case 'recap':
      case 'reveal':
      case 'arc':
        return true;
      case 'aura':
      case 'gather':
      case 'scene3d':
        return !deviceHints().saveData;
      case 'vt':
        return (
          typeof document.startViewTransition === 'function' &&
          deviceHints().viewTransitionClass &&
          !keyboardOpen() &&
          !document.documentElement.hasAttribute('data-kv-hop') &&
          !document.querySelector('dialog[open], [data-sheet-resizing], [data-sheet-gliding]')
        );
      default:
        return false;
    }
  }

  function enter(
    element: Element | null | undefined,
    {x = 0, y = 0, scale = 1, opacity = 0, spring = 'surface', delay = 0}: EnterOptions = {},
  ): Animation | null {
    if (!canAnimate(element) || !on()) return null;

    const shifted = x !== 0 || y !== 0;
    const start: Keyframe = {...(shifted && {translate: `${x}px ${y}px`}), ...(scale !== 1 && {scale})};
    const move =
      shifted || scale !== 1
        ? animate(element, [start], {duration: ms(spring) || ms('surface'), easing: easing(spring), delay})
        : null;
    const fade =
      opacity !== 1 ? animate(element, [{opacity}], {duration: ms('effect'), easing: easing('effect'), delay}) : null;
    move?.finished.catch(() => fade?.cancel());
    return move ?? fade;
  }

  function exit(
    element: Element | null | undefined,
    {x = 0, y = 8, opacity = 0, ms: duration = ms('exit')}: ExitOptions = {},
  ): Promise<void> {
    if (!canAnimate(element) || !on() || !(duration > 0)) return Promise.resolve();

    const end: Keyframe = {
      ...((x !== 0 || y !== 0) && {translate: `${x}px ${y}px`}),
      ...(opacity !== 1 && {opacity}),
    };
    const leaving = animate(element, [end], {duration, easing: easing('exit'), fill: 'forwards'});
    if (!leaving) return Promise.resolve();

    return new Promise(resolve => {
      const gone = () => {
        clearTimeout(deadline);
        resolve();
        // The end frame holds until whoever waits has hidden the element.
        afterFrame(() => leaving.cancel());
      };
      const deadline = setTimeout(gone, duration + 80);
      leaving.finished.then(gone, gone);
    });
  }

  function stagger(nodes: Iterable<Element>, {y = 8, delayMs = ms('stagger')} = {}): Animation[] {
    if (!on()) return [];
    const rows = [...nodes].filter(canAnimate);
    const isolated = rows.filter((row): row is HTMLElement => row instanceof HTMLElement && !row.style.isolation);
    for (const row of isolated) row.style.isolation = 'isolate';

    const running = rows.flatMap((row, i) => {
      const delay = Math.min(i, 4) * delayMs;
      return [
        animate(row, [{translate: `0px ${y}px`}], {duration: ms('surface'), easing: easing('surface'), delay}),
        animate(row, [{opacity: 0}], {duration: ms('effect'), easing: easing('effect'), delay}),
      ].filter(animation => animation !== null);
    });

    const settle = () =>
      afterFrame(() => {
        for (const row of isolated) if (row.style.isolation === 'isolate') row.style.isolation = '';
      });
    Promise.all(running.map(({finished}) => finished)).then(settle, settle);
    return running;
  }

  return {
    on,
    allows,
    enter,
    exit,
    stagger,
    keyboardOpen,
    afterFrame,

    /** The offer ring belongs to the drivers' app; elsewhere there is none. */
    ring: (host: unknown, options?: unknown) =>
      (on() && host instanceof Element && page.DriverExperience?.createRing?.(host, options)) || null,

    mark(name: string, phase: string) {
      try {
        performance.mark(`kv:${name}:${phase}`);
      } catch {
        // marks are for measuring only
      }
      windows.mark(name, phase, performance.now());
    },
  };
}

export type ElementMotion = ReturnType<typeof createElementMotion>;

declare global {
  interface PageNames {
    DriverExperience: {createRing?(host: Element, options?: unknown): unknown};
  }
}

import {page, publish} from '../../page-scope.ts';
import {steadyNow} from '../../steady-clock.ts';
import type {HapticKind, Motion} from './contract.ts';

/** The effect that a native shell of the first haptics protocol plays for each kind. */
const HAPTIC_NATIVE_V1: Record<HapticKind, string> = {
  selection: 'selection',
  confirm: 'confirm',
  reject: 'reject',
  grab: 'selection',
  detent: 'selection',
  settle: 'selection',
  arrive: 'confirm',
};

/** ms: vibrate, pause, vibrate. */
const HAPTIC_PULSES: Record<HapticKind, number | number[]> = {
  selection: 10,
  confirm: [10, 55, 14],
  reject: [18, 60, 18],
  grab: 12,
  detent: 6,
  settle: 8,
  arrive: [12, 70, 20],
};

/** Ticks that accompany a moving finger; they never crowd out a press. */
const HAPTIC_LIGHT: ReadonlySet<string> = new Set<HapticKind>(['detent', 'settle']);

const BETWEEN_PRESSES = 120; // ms
const BETWEEN_TICKS = 45; // ms

/** The haptics bridge that the native shells put on the page. */
export interface HapticsBridge {
  /** JSON: {supported, protocol_version, kinds}. */
  capability(): string;
  perform(name: string): void;
}

interface HapticsOptions {
  getBridge?(): HapticsBridge | null | undefined;
  navigator?: {vibrate?(pattern: number | number[]): boolean; userActivation?: {hasBeenActive: boolean}};
  visible?(): boolean;
  now?(): number;
  /** Plays the system's tick where the browser has no vibration. */
  apple?(): boolean;
}

/**
 * A pulse with a rate limit of its own. It answers true only when the browser's vibration or the switch tick
 * played; what a native shell does with a pulse is not known.
 */
export function createHaptics({
  getBridge = () => page.OstrelHaptics,
  navigator: platform = navigator,
  visible = () => !document.hidden,
  now = steadyNow,
  apple = appleSwitchTick,
}: HapticsOptions = {}): (kind: HapticKind) => boolean {
  let lastPress = Number.NEGATIVE_INFINITY;
  let lastTick = Number.NEGATIVE_INFINITY;

  function accepted(light: boolean): boolean {
    const time = now();
    if (light ? time - Math.max(lastTick, lastPress) < BETWEEN_TICKS : time - lastPress < BETWEEN_PRESSES) return false;
    if (light) lastTick = time;
    else lastPress = time;
    return true;
  }

  return kind => {
    try {
      if (!Object.hasOwn(HAPTIC_PULSES, kind) || !visible()) return false;
      const light = HAPTIC_LIGHT.has(kind);
      if (!accepted(light)) return false;

      const bridge = getBridge();
      if (bridge) {
        performNative(bridge, kind);
        return false;
      }
      // The browser refuses, with a complaint in its console, until the page was touched once.
      if (platform.userActivation?.hasBeenActive === false) return false;
      if (typeof platform.vibrate === 'function') return platform.vibrate(HAPTIC_PULSES[kind]);
      return !light && apple();
    } catch {
      return false;
    }
  };
}

function performNative(bridge: HapticsBridge, kind: HapticKind): void {
  const {supported, protocol_version: protocol, kinds} = JSON.parse(bridge.capability());
  if (supported !== true || typeof bridge.perform !== 'function') return;
  if (protocol === 1) bridge.perform(HAPTIC_NATIVE_V1[kind]);
  else if (protocol >= 2) {
    bridge.perform(Array.isArray(kinds) && kinds.includes(kind) ? kind : HAPTIC_NATIVE_V1[kind]);
  }
}

let switchLabel: HTMLLabelElement | null = null;

/**
 * The browser on iOS has no vibration, but its switch control ticks when it is toggled: a hidden one is clicked.
 * Never while text is being entered, since the click would take the focus.
 */
export function appleSwitchTick(): boolean {
  if (!document.body || !('switch' in HTMLInputElement.prototype)) return false;
  const focused = document.activeElement;
  if (focused instanceof HTMLElement && (focused.isContentEditable || focused.matches('input, textarea, select'))) {
    return false;
  }
  if (!switchLabel?.isConnected) {
    switchLabel = hiddenSwitch();
    document.body.append(switchLabel);
  }
  switchLabel.click();
  return true;
}

function hiddenSwitch(): HTMLLabelElement {
  const label = document.createElement('label');
  label.ariaHidden = 'true';
  label.style.cssText =
    'position:fixed;left:-20px;top:0;width:1px;height:1px;overflow:hidden;opacity:0;pointer-events:none';
  const input = document.createElement('input');
  input.type = 'checkbox';
  input.setAttribute('switch', '');
  input.tabIndex = -1;
  label.append(input);
  for (const element of [label, input]) {
    for (const type of ['click', 'change', 'input']) {
      element.addEventListener(type, event => event.stopPropagation());
    }
  }
  return label;
}

/** Wires the buttons and fields that ask for a pulse in the markup, and publishes the page's own pulse. */
export function bindHapticControls(root: Document): void {
  const stillness = matchMedia('(prefers-reduced-motion: reduce)');
  const pulse = createHaptics({visible: () => !root.hidden && !stillness.matches});
  publish({OstrelHaptic: pulse});

  root.addEventListener(
    'click',
    event => {
      if (!event.isTrusted || event.button !== 0 || !(event.target instanceof Element)) return;
      const button = event.target.closest<HTMLButtonElement>('button[data-haptic]');
      if (!button || button.disabled || button.closest('[inert], [hidden], [aria-disabled="true"]')) return;
      pulse(button.dataset['haptic'] === 'confirm' ? 'confirm' : 'selection');
    },
    {capture: true, passive: true},
  );

  root.addEventListener(
    'keydown',
    event => {
      if (!event.isTrusted || event.key !== 'Enter' || event.repeat || event.isComposing) return;
      const field = event.target;
      if (!(field instanceof HTMLInputElement) || field.disabled || !field.hasAttribute('data-haptic-enter')) return;
      if (field.value.trim().length >= 3) pulse('selection');
    },
    {passive: true},
  );
}

/** Plays a beat at the instant its motion lands. Whether the page is still in view is judged then. */
export function createTimedHaptic(reduced: () => boolean): Motion['haptic'] {
  const play = (kind: HapticKind) => {
    try {
      page.OstrelHaptic?.(kind);
    } catch {
      // a missed pulse is no failure
    }
  };

  return (kind, atMs = 0, signal) => {
    const nothing = () => {};
    if (reduced() || signal?.aborted) return nothing;
    if (!(atMs > 0)) {
      play(kind);
      return nothing;
    }
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', cancel);
      play(kind);
    }, atMs);
    const cancel = () => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', cancel);
    };
    signal?.addEventListener('abort', cancel, {once: true});
    return cancel;
  };
}

/** Kinds of the choreographed moments. */
export const BEATS: Motion['haptics'] = Object.freeze({
  driverFound: 'confirm',
  carArrived: 'arrive',
  rideCompleted: 'confirm',
  pinLanded: 'selection',
});

declare global {
  interface PageNames {
    createHaptics: typeof createHaptics;
    OstrelHaptics: HapticsBridge;
  }
}

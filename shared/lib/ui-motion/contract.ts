/** What the device can animate without dropping frames. */
export type MotionTier = 'low' | 'balanced' | 'high';

/** One evaluation of the device. It is replaced, never changed: ask `OstrelUiMotion.current()` at every use. */
export interface MotionProfile {
  readonly tier: MotionTier;
  /** The device asks for reduced motion. */
  readonly reduced: boolean;
  readonly screenMotion: boolean;
  /** Multiplies durations written for the high tier; 0 under reduced motion. */
  readonly durationFactor: number;
  readonly blurPx: number;
  readonly gloss: number;
}

export type DurationToken =
  | 'press'
  | 'handoff'
  | 'handoffDelay'
  | 'exit'
  | 'effect'
  | 'pop'
  | 'land'
  | 'surface'
  | 'hero'
  | 'stagger'
  | 'scene'
  | 'sceneLong';

/** Motion features that a device may have to do without. */
export type MotionFeature =
  'plate' | 'stagger' | 'hero' | 'recap' | 'reveal' | 'arc' | 'aura' | 'gather' | 'scene3d' | 'vt';

export type HapticKind = 'selection' | 'confirm' | 'reject' | 'grab' | 'detent' | 'settle' | 'arrive';

/** The motion of a surface on its way to rest. */
export interface ReleaseSpring {
  easing: string;
  /** ms until it rests. */
  duration: number;
  /** ms until it looks landed, the moment for a pulse; null when the spring never gets there. */
  landAt: number | null;
  omega: number;
}

export interface EnterOptions {
  x?: number;
  y?: number;
  scale?: number;
  opacity?: number;
  spring?: DurationToken;
  delay?: number;
}

export interface ExitOptions {
  x?: number;
  y?: number;
  opacity?: number;
  /** Instead of the tier's own exit duration. */
  ms?: number;
}

export interface LiveTextOptions {
  /** Which way a changed number rolls; told from the numbers when left out. */
  trend?: 'auto' | 'up' | 'down';
  /** Accessible name of an element that is not a live region. */
  label?: string;
  /** Whether the element announces its changes; told from its role and `aria-live` when left out. */
  live?: boolean;
  instant?: boolean;
}

export type Frames = Record<string, Keyframe[]>;

export interface TransitionOptions {
  direction?: string;
  /** View-transition names for the old and the new state. */
  names?: {old?: Record<string, Element | null | undefined>; new?: Record<string, Element | null | undefined>};
  /** Keyframes by pseudo-element, or a function of the values that an interrupted transition shows. */
  frames?: Frames | ((shown: Record<string, Keyframe>) => Frames);
  from?: Record<string, Keyframe> | ((shown: Record<string, Keyframe>) => Record<string, Keyframe>);
}

export interface RunningTransition {
  viewTransition: ViewTransition | null;
  /** Both settle even when the transition could not run. */
  ready: Promise<void>;
  finished: Promise<void>;
}

/** The motion that every script of the page uses. Where motion may not run, each member applies the end state. */
export interface Motion {
  readonly version: 2;
  tier(): MotionTier;
  reduced(): boolean;
  /** Whole ms of a token on this device; 0 under reduced motion and for an unknown name. */
  ms(token: string): number;
  /** CSS timing text for element animations. */
  easing(token: string): string;
  /** Eased progress for motion that a script draws. */
  curve(token: string): (progress: number) => number;
  /** For a surface let go by a finger: `distance` px left, `velocity` px/s towards the target. */
  release(move: {distance: number; velocity?: number}): ReleaseSpring;
  /** For a surface moved by a tap, a key or the wheel. */
  response(distance: number): ReleaseSpring;
  allows(feature: MotionFeature): boolean;
  enter(element: Element | null | undefined, options?: EnterOptions): Animation | null;
  /** Settles when the element may be hidden or removed. */
  exit(element: Element | null | undefined, options?: ExitOptions): Promise<void>;
  roll(element: Element | null | undefined, text: unknown, options?: LiveTextOptions): void;
  swap(element: Element | null | undefined, text: unknown, options?: LiveTextOptions): void;
  ring(host: unknown, options?: unknown): unknown;
  stagger(nodes: Iterable<Element>, options?: {y?: number; delayMs?: number}): Animation[];
  /** Plays a pulse after `atMs`; the answer cancels it. */
  haptic(kind: HapticKind, atMs?: number, signal?: AbortSignal): () => void;
  readonly haptics: Readonly<Record<'driverFound' | 'carArrived' | 'rideCompleted' | 'pinLanded', HapticKind>>;
  transition(update: () => void, options?: TransitionOptions): RunningTransition;
  keyboardOpen(): boolean;
  /** Runs the callback once the next frame has been painted; the answer cancels it. */
  afterFrame(callback: () => void): () => void;
  mark(name: string, phase: string): void;
}

declare global {
  interface PageNames {
    OstrelUiMotion: {current(): MotionProfile};
    OstrelMotion: Motion;
    OstrelHaptic: (kind: HapticKind) => boolean;
  }
}

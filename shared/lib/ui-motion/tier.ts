import type {MotionProfile, MotionTier} from './contract.ts';

/** What the platform tells about the device; an absent figure is one it does not tell. */
export interface DeviceHints {
  /** The page belongs to the drivers' app. */
  driver: boolean;
  saveData: boolean;
  ios: boolean;
  viewTransitionClass: boolean;
  /** GB */
  memory?: number | undefined;
  cores?: number | undefined;
}

/** Both are off: such devices stay at `low` until they have been measured on the road. */
export const IOS_BALANCED_TIER = false;
export const ANDROID_MID_BALANCED = false;

/** Graphics processors of about 2018 and before. */
export const KV_GPU_2018 = /Mali-T|Mali-G5[0-2]|Mali-G7[12]|Adreno \(TM\) [345]\d\d|PowerVR (?:Rogue )?GE?\d{4}/;

const RANKS: MotionTier[] = ['low', 'balanced', 'high'];

const STYLES: Record<MotionTier, Pick<MotionProfile, 'durationFactor' | 'blurPx' | 'gloss'>> = {
  low: {durationFactor: 0.72, blurPx: 0, gloss: 0.035},
  balanced: {durationFactor: 0.88, blurPx: 5, gloss: 0.06},
  high: {durationFactor: 1, blurPx: 10, gloss: 0.09},
};

/** Hardware class for map and motion work; a figure that is 0 or absent is unknown. */
export function ostrelMapClass({
  memory,
  cores,
  saveData,
}: Pick<DeviceHints, 'memory' | 'cores'> & {saveData?: boolean}): 'low' | 'medium' | 'high' {
  if (saveData || (memory && memory <= 2) || (cores && cores <= 2)) return 'low';
  if (!memory || !cores || memory < 6 || cores < 6) return 'medium';
  return 'high';
}

export function ostrelUiTier(
  {driver, saveData, ios, viewTransitionClass, memory, cores}: DeviceHints,
  {iosBalanced, androidMidBalanced}: {iosBalanced: boolean; androidMidBalanced: boolean},
): MotionTier {
  const strong = (memory ?? 0) >= 8 && (cores ?? 0) >= 8;
  const unknown = !memory && !cores;
  if (driver) {
    if (saveData || unknown || (memory && memory <= 4) || (cores && cores <= 4)) return 'low';
    return strong ? 'high' : 'balanced';
  }
  if (saveData) return 'low';
  if (ios) return viewTransitionClass && iosBalanced ? 'balanced' : 'low';
  if (unknown || (memory && memory <= 2) || (cores && cores <= 4)) return 'low';
  if (strong) return 'high';
  return androidMidBalanced ? 'balanced' : 'low';
}

/** One frame-timing sample of a map, as the map sends it. */
export interface FrameSample {
  fps: number;
  p95Ms: number;
  slowRatio: number;
  lowestQuality: boolean;
  tilesLoading?: boolean;
  source?: string;
}

interface LongFrame {
  startTime: number;
  duration: number;
  blockingDuration: number;
  scripts: {sourceURL: string; duration: number}[];
}

const WARM_UP = 10_000; // ms after navigation in which a busy map says nothing about the device
const MEMORY = 30_000; // ms for which a motion and a long frame can still be brought together
const LONG_FRAME = 100; // ms of blocked input
const LONG_FRAMES = 'long-animation-frame'; // the platform's name for its reports; not every one has them

/** The spans of time in which the page's own motion ran, as told by `mark`. */
export function createMotionWindows() {
  const open = new Map<string, number>();
  const closed: {start: number; end: number}[] = [];

  return {
    mark(name: string, phase: string, now: number) {
      if (phase === 'start') {
        open.set(name, now);
      } else {
        const start = open.get(name);
        open.delete(name);
        if (start !== undefined) closed.push({start, end: now});
      }
      while (closed[0] && closed[0].end < now - MEMORY) closed.shift();
    },
    overlap(start: number, end: number): boolean {
      return (
        [...open.values()].some(opened => opened <= end) ||
        closed.some(window => window.start <= end && window.end >= start)
      );
    },
  };
}

export type MotionWindows = ReturnType<typeof createMotionWindows>;

interface TierOptions {
  hints(): DeviceHints;
  reduced(): boolean;
  /** ms since the page began to load. */
  now(): number;
  windows: MotionWindows;
  /** Address that the page's own scripts begin with; empty when the page has none. */
  origin: string;
  /** Called with every new profile. */
  paint(profile: MotionProfile): void;
  switches?: {iosBalanced: boolean; androidMidBalanced: boolean};
}

/**
 * Sorts the device into a motion tier. What the device is decides the start; what it then fails to keep up with
 * lowers a ceiling that nothing raises again while the page lives.
 */
export function createTier({
  hints,
  reduced,
  now,
  windows,
  origin,
  paint,
  switches = {iosBalanced: IOS_BALANCED_TIER, androidMidBalanced: ANDROID_MID_BALANCED},
}: TierOptions) {
  let ceiling = 2;
  let overloaded = 0;
  let gpuSeen = false;
  let profile = measure();
  paint(profile);

  function measure(): MotionProfile {
    const device = hints();
    let rank = RANKS.indexOf(ostrelUiTier(device, switches));
    if (!device.driver) rank = Math.min(rank, ['low', 'medium', 'high'].indexOf(ostrelMapClass(device)), ceiling);
    const tier = RANKS[rank] ?? 'low';
    const still = reduced();
    return Object.freeze({
      ...STYLES[tier],
      ...(still && {durationFactor: 0}),
      tier,
      reduced: still,
      screenMotion: !still,
    });
  }

  function evaluate(): MotionProfile {
    profile = measure();
    paint(profile);
    return profile;
  }

  function downgrade() {
    if (profile.tier === 'low') return;
    ceiling = Math.min(ceiling, RANKS.indexOf(profile.tier) - 1);
    evaluate();
  }

  return {
    current: () => profile,
    evaluate,

    /** Only the first graphics processor that is reported counts. */
    gpu(renderer: unknown) {
      if (gpuSeen) return;
      gpuSeen = true;
      if (profile.tier === 'balanced' && typeof renderer === 'string' && KV_GPU_2018.test(renderer)) downgrade();
    },

    frameSample(sample: FrameSample | null | undefined) {
      if (!sample || (sample.source && sample.source !== 'map') || now() <= WARM_UP || sample.tilesLoading) return;
      const slow = sample.fps < 48 || (sample.p95Ms > 32 && sample.slowRatio > 0.2);
      overloaded = slow && sample.lowestQuality === true ? overloaded + 1 : 0;
      if (overloaded < 2) return;
      overloaded = 0;
      downgrade();
    },

    /** A long frame counts when the page's own scripts, not the map's, held it up during the page's own motion. */
    longFrame({startTime, duration, blockingDuration, scripts}: LongFrame) {
      if (blockingDuration < LONG_FRAME || startTime < now() - MEMORY) return;
      if (!windows.overlap(startTime, startTime + duration)) return;
      let own = 0;
      let other = 0;
      for (const script of scripts) {
        if (isOwnScript(script.sourceURL, origin)) own += script.duration;
        else other += script.duration;
      }
      if (own > 0 && own >= other) downgrade();
    },
  };
}

export type Tier = ReturnType<typeof createTier>;

function isOwnScript(address: string, origin: string): boolean {
  return origin !== '' && address.startsWith(origin) && !/\/shared\/maps\/|\/vendor\/|\/active-map\.js/.test(address);
}

interface DeviceNavigator extends Navigator {
  deviceMemory?: number;
  connection?: EventTarget & {saveData?: boolean};
}

export function supportsStyle(declaration: string): boolean {
  try {
    return CSS.supports(declaration);
  } catch {
    return false;
  }
}

function isDriverPage(): boolean {
  return Boolean(document.body?.classList.contains('driver-app')) || /^\/driver(?:\/|$)/.test(location.pathname);
}

export function deviceHints(): DeviceHints {
  const {deviceMemory, hardwareConcurrency, connection} = navigator as DeviceNavigator;
  const memory = typeof deviceMemory === 'number' && deviceMemory > 0 ? deviceMemory : undefined;
  return {
    driver: isDriverPage(),
    saveData: connection?.saveData === true,
    ios: memory === undefined && supportsStyle('-webkit-touch-callout: none'),
    viewTransitionClass: supportsStyle('view-transition-class: a'),
    memory,
    cores: hardwareConcurrency > 0 ? hardwareConcurrency : undefined,
  };
}

/** The tier of this page's device, kept up to date with the device's settings and with how it copes. */
export function watchDevice(windows: MotionWindows): Tier {
  const stillness = matchMedia('(prefers-reduced-motion: reduce)');
  const tier = createTier({
    hints: deviceHints,
    reduced: () => stillness.matches,
    now: () => performance.now(),
    windows,
    origin: location.origin === 'null' ? '' : location.origin,
    paint({tier, reduced}) {
      document.documentElement.dataset['uiPerformance'] = tier;
      document.documentElement.dataset['uiMotion'] = reduced ? 'reduced' : 'full';
    },
  });

  stillness.addEventListener?.('change', tier.evaluate);
  (navigator as DeviceNavigator).connection?.addEventListener?.('change', tier.evaluate);
  addEventListener('ostrel:gpu', event => tier.gpu((event as CustomEvent).detail?.renderer));
  addEventListener('ostrel:frame-sample', event => tier.frameSample((event as CustomEvent).detail));

  const reportsLongFrames = globalThis.PerformanceObserver?.supportedEntryTypes?.includes(LONG_FRAMES);
  if (reportsLongFrames && !isDriverPage() && tier.current().tier !== 'low') {
    const observer = new PerformanceObserver(list => {
      for (const entry of list.getEntries()) tier.longFrame(entry as unknown as LongFrame);
    });
    observer.observe({type: LONG_FRAMES});
  }
  return tier;
}

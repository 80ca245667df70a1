import type {DeviceHints, FrameSample, QualityPreference, QualityTier} from '../types.ts';

/** Turns drawn frames into a sample every `durationMs` of actual movement. */
export class FrameTimingWindow {
  #last: number | null = null;
  #intervals: number[] = [];
  #sum = 0;
  #poseCosts = 0;
  #poses = 0;
  readonly durationMs: number;

  constructor(durationMs = 2000) {
    this.durationMs = durationMs;
  }

  /** `active`: something moves, so the renderer draws as fast as it can. */
  record(now: number, active: boolean): FrameSample | null {
    if (!active || !Number.isFinite(now)) {
      this.pause();
      return null;
    }
    const interval = this.#last === null ? 0 : now - this.#last;
    this.#last = now;
    if (interval <= 0) return null;

    this.#intervals.push(interval);
    this.#sum += interval;
    if (this.#sum < this.durationMs || this.#intervals.length < 3) return null;

    const sample = this.#sample();
    this.reset();
    this.#last = now; // the next interval follows on without a gap
    return sample;
  }

  /** Time spent waiting for the next fix, or hidden, is no frame. */
  pause(): void {
    this.#last = null;
  }

  reset(): void {
    this.#last = null;
    this.#intervals = [];
    this.#sum = 0;
    this.#poseCosts = 0;
    this.#poses = 0;
  }

  notePoseCost(ms: number): void {
    if (!Number.isFinite(ms) || ms < 0) return;
    this.#poseCosts += ms;
    this.#poses++;
  }

  #sample(): FrameSample {
    const sorted = [...this.#intervals].sort((a, b) => a - b);
    const frames = sorted.length;
    return {
      fps: (1000 * frames) / this.#sum,
      p95Ms: sorted[Math.ceil((95 * frames) / 100) - 1] ?? 0,
      maxMs: sorted.at(-1) ?? 0,
      slowRatio: sorted.filter(ms => ms > 32).length / frames,
      frames,
      activeMs: this.#sum,
      poseCpuMs: this.#poses ? this.#poseCosts / this.#poses : 0,
    };
  }
}

const LOWER: Record<QualityTier, QualityTier> = {ultra: 'high', high: 'medium', medium: 'low', low: 'low'};

/** Lowers an automatic quality by one tier when the device could not keep up; never raises one. */
export function qualityAfterFrameSample(
  preference: QualityPreference,
  quality: QualityTier,
  sample: FrameSample | null | undefined,
): QualityTier {
  if (preference !== 'auto' || !sample) return quality;
  const overloaded = sample.fps < 48 || (sample.p95Ms > 32 && sample.slowRatio > 0.2);
  return overloaded ? LOWER[quality] : quality;
}

const TIER_RATIO: Record<QualityTier, number> = {low: 1, medium: 1.5, high: 2, ultra: 2.5};

/** Canvas pixels per logical pixel of a tier, never above the device's own. */
export function qualityPixelRatio(quality: QualityTier, deviceRatio: number | undefined): number {
  return Math.min(TIER_RATIO[quality] ?? TIER_RATIO.high, positive(deviceRatio) ?? 1);
}

export interface RasterBudget {
  ratio(): number;
  ceiling(): number;
  /** The lowest ratio that measured load can reach. */
  floor(): number;
  syncNative(nativeRatio: number | undefined): number;
  restore(): number;
  sample(sample: FrameSample | null | undefined, nativeRatio: number | undefined): number;
}

const STEPS = [1, 1.25, 1.5, 2];

/**
 * Trades the canvas's pixel density for speed and back. Geometry, camera and materials are not touched.
 * `nativeRatio` is the pixel ratio of the map's present tier.
 */
export function mobilityRasterBudget({nativeRatio, ...device}: DeviceHints & {nativeRatio?: number}): RasterBudget {
  const weak = constrained(device);
  let cap = ceilingFor(nativeRatio);
  let ratio = cap;
  let slow = 0;
  let fast = 0;

  return {ratio: () => ratio, ceiling: () => cap, floor, syncNative, restore, sample};

  function ceilingFor(native: number | undefined): number {
    return Math.min(weak ? 1.25 : 2, positive(native) ?? 1);
  }

  function floor(): number {
    return Math.min(cap, weak ? 1 : 1.5);
  }

  function settle(next: number): number {
    ratio = Math.min(cap, next);
    slow = 0;
    fast = 0;
    return ratio;
  }

  function syncNative(native: number | undefined): number {
    const next = ceilingFor(native);
    if (next === cap) return ratio;
    cap = next;
    return settle(ratio);
  }

  function restore(): number {
    return settle(cap);
  }

  function sample(frames: FrameSample | null | undefined, native: number | undefined): number {
    syncNative(native);
    if (!frames) return ratio;
    const {fps, p95Ms, slowRatio} = frames;
    if (![fps, p95Ms, slowRatio].every(Number.isFinite)) return ratio;

    slow = fps < 40 && (p95Ms > 32 || slowRatio > 0.2) ? slow + 1 : 0;
    fast = fps >= 55 && p95Ms <= 24 && slowRatio <= 0.05 ? fast + 1 : 0;
    if (slow >= 2 && ratio > floor()) {
      return settle(STEPS.findLast(step => step < ratio - 0.001 && step >= floor()) ?? floor());
    }
    if (fast >= 4 && ratio < cap) {
      return settle(STEPS.find(step => step > ratio + 0.001) ?? cap);
    }
    return ratio;
  }
}

export {mobilityRasterBudget as passengerRasterBudget};

interface TileStreamingProfile {
  maxTileCacheSize: number;
  maxTileCacheZoomLevels: number;
  cancelPendingTileRequestsWhileZooming: boolean;
}

/**
 * The renderer's tile cache for a device. Only a wish to save data cancels parent tiles during a zoom; everybody
 * else has a coarse backdrop under each cold tile.
 */
export function mobilityTileStreamingProfile(device: DeviceHints): TileStreamingProfile {
  if (device.saveData) return tileCache(48, 4, true);
  if (constrained(device)) return tileCache(64, 5);
  return capable(device) ? tileCache(144, 7) : tileCache(112, 6);
}

function tileCache(size: number, zoomLevels: number, cancel = false): TileStreamingProfile {
  return {
    maxTileCacheSize: size,
    maxTileCacheZoomLevels: zoomLevels,
    cancelPendingTileRequestsWhileZooming: cancel,
  };
}

/** A driver's device that should not carry the close city; one that does not report itself counts as weak. */
export function constrainedDriverMap(device: DeviceHints): boolean {
  return constrained(device) || positive(device.memory) === null || positive(device.cores) === null;
}

/** 4 GB, 4 cores or less, or a wish to save data. */
export function constrained({memory, cores, saveData}: DeviceHints): boolean {
  return saveData === true || (positive(memory) ?? 8) <= 4 || (positive(cores) ?? 8) <= 4;
}

/** Reports at least 6 GB and 6 cores. */
export function capable({memory, cores}: DeviceHints): boolean {
  return (positive(memory) ?? 0) >= 6 && (positive(cores) ?? 0) >= 6;
}

/** A hint that is missing, not finite or not above 0 is none. */
function positive(value: number | undefined): number | null {
  return value !== undefined && Number.isFinite(value) && value > 0 ? value : null;
}

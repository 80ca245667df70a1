/*
 * Turns the timing of drawn frames into a quality tier and a pixel ratio for the renderer. Each
 * drawn frame goes into a timing window; once that yields a sample, the sample is published, the
 * next tier is derived from it, and the pixel ratio follows from that tier and the raster budget.
 * A change of tier empties the window, so that one sample never mixes frames of two tiers. The
 * gesture code resets the same window when a hand starts or ends a move.
 */
import {FrameTimingWindow, qualityAfterFrameSample, qualityPixelRatio} from '../cost/performance.ts';
import type {FrameSample, QualityTier} from '../types.ts';
import type {MapScene} from './map-scene.ts';

/**
 * A sample that no device could undercut. It is never measured, only used to ask whether a still
 * lower tier is left.
 */
const WORST: FrameSample = {
  fps: 0,
  p95Ms: Number.POSITIVE_INFINITY,
  maxMs: Number.POSITIVE_INFINITY,
  slowRatio: 1,
  frames: 0,
  activeMs: 0,
  poseCpuMs: 0,
};

/** Measures how smoothly the map draws while something moves, and sheds load when the device cannot keep up. */
export class FrameMeter {
  readonly #scene: MapScene;
  readonly window = new FrameTimingWindow();

  constructor(scene: MapScene) {
    this.#scene = scene;
  }

  /** On every drawn frame. A gesture's frames carry tile uploads and preparation, so they never count. */
  measureFrame(): void {
    const scene = this.#scene;
    const {map, gestures, rendering, car, options, passenger, driver} = scene;
    if (!map || gestures.mapGestureActive || gestures.rasterGestureActive) return;
    // Frames of a still or hidden map are recorded as inactive, since they say nothing about
    // smooth motion.
    const active = (car.animation !== 0 || map.isMoving()) && scene.isVisible();
    const sample = this.window.record(performance.now(), active);
    if (!sample) return;

    // Kept from before the change below: the sample is reported under the tier that drew its
    // frames.
    const tier = rendering.quality;
    this.#write(sample, tier);
    options.onPerformance?.({...sample, quality: tier});

    const next = this.#tierAfter(sample, tier);
    const ratio = qualityPixelRatio(next, devicePixelRatio);
    // The ratio of the next tier is only a proposal; the raster budget weighs it against the
    // sample and returns the one to use.
    rendering.setPixelRatio(rendering.rasterBudget.sample(sample, ratio));
    const {dataset} = scene.element ?? {};
    if (dataset) {
      dataset['renderPixelRatio'] = String(rendering.rasterBudget.ratio());
      dataset['renderPixelRatioCeiling'] = String(rendering.rasterBudget.ceiling());
    }

    if (passenger && !driver) {
      const {rasterBudget} = rendering;
      // True when nothing is left to shed: even the worst sample would not change the tier, and
      // the pixel ratio is at its floor. With a locked tier the first half always holds, so the
      // ratio alone decides.
      const lowestQuality = this.#tierAfter(WORST, next) === next && rasterBudget.ratio() <= rasterBudget.floor();
      const {fps, p95Ms, maxMs, slowRatio} = sample;
      const detail = {fps, p95Ms, maxMs, slowRatio, quality: next, lowestQuality, source: 'map'};
      const tilesLoading = !map.areTilesLoaded();
      window.dispatchEvent(new CustomEvent('ostrel:frame-sample', {detail: {...detail, tilesLoading}}));
    }
    if (next !== tier) {
      // Set before `applyQuality` runs, whose promise nobody awaits here, so the next frame
      // already compares with the new tier.
      rendering.quality = next;
      this.window.reset();
      void rendering.applyQuality({preserveView: true});
    }
  }

  #tierAfter(sample: FrameSample, tier: QualityTier): QualityTier {
    const {passenger, options, rendering} = this.#scene;
    // For passengers the tier is locked unless `qualityLocked` is exactly false; leaving the
    // option out locks it too.
    if (passenger && options.qualityLocked !== false) return tier;
    return rendering.spatialQuality(qualityAfterFrameSample(rendering.qualityPreference, tier, sample));
  }

  #write(sample: FrameSample, tier: QualityTier): void {
    const {dataset} = this.#scene.element ?? {};
    if (!dataset) return;
    dataset['renderFps'] = String(Math.round(sample.fps));
    dataset['renderP95Ms'] = sample.p95Ms.toFixed(1);
    dataset['renderMaxMs'] = sample.maxMs.toFixed(1);
    dataset['renderSlowRatio'] = sample.slowRatio.toFixed(4);
    dataset['poseCpuMs'] = sample.poseCpuMs.toFixed(2);
    dataset['renderQuality'] = tier;
  }

  /** Measurements of another tier would describe the wrong one. */
  startTier(tier: QualityTier): void {
    const {dataset} = this.#scene.element ?? {};
    // The same tier keeps its figures, as they still describe it.
    if (!dataset || dataset['renderQuality'] === tier) return;
    dataset['renderQuality'] = tier;
    for (const old of ['renderFps', 'renderP95Ms', 'renderMaxMs', 'renderSlowRatio', 'poseCpuMs']) delete dataset[old];
  }
}

import {type GroundCoverage, worldSurfaceQueryCoverage} from '../layer/ground-query-coverage.ts';
import {reportedTile} from '../layer/renderer-reports.ts';
import type {LngLat, MapResourceBudget, RendererMap} from '../types.ts';
import type {MetreBounds} from './metre-bounds.ts';
import type {SurfaceFeature} from './surface-features.ts';
import {
  type RecordCache,
  type SurfaceRecord,
  worldSurfaceFeatureRecords,
  worldSurfaceSelectRecords,
} from './surface-records.ts';
import {type SourceEvent, worldSourceGroupCache} from './world-source-cache.ts';
import {sourceSurfaceFeatures, sourceSurfaceSnapshot, surfaceFeature} from './world-surface-sources.ts';

/** The camera, as far as the ground depends on it. */
export interface SurfaceView {
  /** Everything about it, at full precision. */
  readonly text: string;
  /** The renderer's question for what is on the picture would meet the ground behind the camera. */
  readonly nearHorizon: boolean;
}

const NEAR_HORIZON = 65; // degrees
const BANDS = 6;

export function surfaceView(map: RendererMap): SurfaceView {
  const {lng, lat} = map.getCenter();
  const {clientWidth, clientHeight} = map.getCanvas();
  const bounds = map.getBounds();
  const pitch = map.getPitch();
  const text = [
    ...[lng, lat, map.getZoom(), map.getBearing(), pitch, clientWidth, clientHeight],
    ...[bounds.getWest(), bounds.getEast(), bounds.getNorth(), bounds.getSouth()],
  ].join(':');
  return {text, nearHorizon: pitch >= NEAR_HORIZON};
}

type ScreenBox = [[x: number, y: number], [x: number, y: number]];

/**
 * The padded view in bands from top to bottom, since a question for all that is drawn in it would take too long for one
 * task. Each tells where on the screen its ground lies by then; null stands for all of a screen without a size.
 */
function bandsOf(map: RendererMap, padding: number): (() => ScreenBox | null)[] {
  const {clientWidth: width, clientHeight: height} = map.getCanvas();
  if (!width || !height) return [() => null];
  const within = (value: number, most: number) => Math.min(most + padding, Math.max(-padding, value));
  const sides = [-padding, width + padding];
  const edges = Array.from({length: BANDS + 1}, (_, i) =>
    sides.map(x => {
      const y = -padding + (i / BANDS) * (height + 2 * padding);
      const {lng, lat} = map.unproject([x, y]);
      return {x, y, ground: [lng, lat] as LngLat};
    }),
  );
  return edges.slice(1).map((lower, i) => () => {
    // What lies far away hardly moves, and near the horizon its place can't be told: its old one counts as well.
    const corners = [...(edges[i] ?? []), ...lower].flatMap(({ground, ...place}) => [place, map.project(ground)]);
    const xs = corners.map(({x}) => within(x, width));
    const ys = corners.map(({y}) => within(y, height));
    return [
      [Math.min(...xs), Math.min(...ys)],
      [Math.max(...xs), Math.max(...ys)],
    ];
  });
}

/** Reads the ground's surfaces out of what the map has loaded. */
export class SurfaceReader {
  readonly #layers: readonly string[];
  readonly #relief: boolean;
  readonly #groups;
  /** Records of features from sources, which stay the same objects while their tile is cached. */
  readonly #records: RecordCache = new WeakMap<SurfaceFeature, SurfaceRecord>();
  #loaded: readonly SurfaceFeature[] = [];
  /** Names what the sources held when they were last read. */
  sourceKey = '';
  #coverages: readonly {readonly text: string; readonly coverage: GroundCoverage}[] = [];

  constructor(layers: readonly string[], relief: boolean, resourceBudget: MapResourceBudget | undefined) {
    this.#layers = layers;
    this.#relief = relief;
    this.#groups = worldSourceGroupCache({resourceBudget});
  }

  /** The layers of the present style that the coat draws. */
  styleLayers(map: RendererMap): string[] {
    return this.#layers.filter(id => map.getLayer(id));
  }

  /** True when the sources hold something else than before. */
  readSources(map: RendererMap, {nearHorizon, text}: SurfaceView, revision: number): boolean {
    const snapshot = sourceSurfaceSnapshot(map, nearHorizon, revision, text, this.#layers);
    const key = snapshot?.key ?? String(revision);
    if (key === this.sourceKey) return false;
    this.#loaded = sourceSurfaceFeatures(snapshot, nearHorizon, this.#groups, text);
    this.sourceKey = key;
    return true;
  }

  /**
   * All surfaces within the bounds, each once, in painting order. `padding` is how far the view reaches beyond itself.
   * The camera may move between the steps.
   */
  *records(
    map: RendererMap,
    {nearHorizon}: SurfaceView,
    padding: number,
    clipBounds: MetreBounds,
  ): Generator<void, SurfaceRecord[]> {
    const canAskSources = typeof map.querySourceFeatures === 'function';
    const relief = this.#relief;
    const records: SurfaceRecord[] = [];
    for (const box of nearHorizon && canAskSources ? [] : bandsOf(map, padding)) {
      yield;
      records.push(...worldSurfaceFeatureRecords(this.#seenFeatures(map, box()), {clipBounds, relief}));
    }
    yield;
    records.push(...worldSurfaceFeatureRecords(this.#loaded, {clipBounds, relief, recordCache: this.#records}));
    yield;
    return worldSurfaceSelectRecords(records);
  }

  #seenFeatures(map: RendererMap, box: ScreenBox | null): SurfaceFeature[] {
    const layers = this.styleLayers(map);
    const features = box ? map.queryRenderedFeatures(box, {layers}) : map.queryRenderedFeatures({layers});
    return features.map(feature => {
      const {id, properties, geometry, layer} = feature;
      return surfaceFeature({id, properties, tile: reportedTile(feature)}, geometry, layer.id);
    });
  }

  /** The ground in view. The padded view and the plain one are both asked for again while the camera rests. */
  coverage(map: RendererMap, padding = 0): GroundCoverage {
    const text = `${padding}:${surfaceView(map).text}`;
    const known = this.#coverages.find(entry => entry.text === text);
    if (known) return known.coverage;
    const coverage = worldSurfaceQueryCoverage(map, padding);
    this.#coverages = [{text, coverage}, ...this.#coverages.slice(0, 1)];
    return coverage;
  }

  forget(event: SourceEvent): void {
    this.#groups.invalidate(event);
  }

  destroy(): void {
    this.#groups.destroy();
    this.#loaded = [];
  }
}

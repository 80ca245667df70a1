import type {GeoJSONSource} from 'maplibre-gl';
import {
  type CanonicalTile,
  isStreamedSourceTile,
  sourceGeometryTile,
  sourceTileDisjointFromCoverage,
  type TileEvent,
} from '../map-data/source-tile-coherence.ts';
import type {MapResourceBudget, ProtectedOwner, RendererMap} from '../types.ts';
import {type BuildingPartRecord, type GeographicBox, overlap, reaches} from './building-parts.ts';
import {renderedBuildingFeatures, sharedBuildingSourceAdmission} from './building-source-admission.ts';
import {buildingSourceRecordCache} from './building-source-records.ts';
import {
  buildingVolumeQuerySnapshot,
  byKey,
  nearbyBuildingFeatures,
  visibleBuildingVolumeRecords,
} from './building-volume-query.ts';

const CURATED = 'building-overrides';

export type SourceEvent = TileEvent & {sourceId?: string};

export interface Selection {
  records: readonly BuildingPartRecord[];
  /** Of the records, sorted. */
  keys: readonly string[];
}

interface Options {
  resourceBudget: MapResourceBudget | undefined;
  memory: ProtectedOwner | undefined;
  /** Somebody else has just read the loaded buildings, and this reader should look at the same ones. */
  onAdmission(): void;
}

/** Which parts of the loaded city the coat covers, and what news of the city's tiles mean to it. */
export class BuildingSelection {
  readonly #map: RendererMap;
  readonly #memory: ProtectedOwner | undefined;
  readonly #admission;
  readonly #records;
  #sourceRevision = 0;
  #keys: ReadonlySet<string> = new Set();
  /** The tiles that the selected parts came from; null when one of them does not say. */
  #tiles: readonly CanonicalTile[] | null = [];
  /** The parts are those of the last look at the city, and no news has put them in doubt. */
  isKnown = false;
  /** A tile arrived: what is drawn still holds, but the next look is due. */
  isDue = false;
  coverage: GeographicBox | null = null;
  /** Rises with all news that may change the selection. */
  revision = 0;
  statistics: Record<string, unknown> = {};

  constructor(map: RendererMap, {resourceBudget, memory, onAdmission}: Options) {
    this.#map = map;
    this.#memory = memory;
    this.#admission = sharedBuildingSourceAdmission(map, onAdmission);
    this.#records = buildingSourceRecordCache(feature => buildingVolumeQuerySnapshot([feature]), {resourceBudget});
  }

  /**
   * Looks at the city anew. With a clip matrix a part counts by its whole volume, as a steep view shows roofs whose
   * feet lie far below the screen; without one by its place on the ground.
   */
  select(view: GeographicBox, clip: ArrayLike<number> | null): Selection {
    const start = performance.now();
    const {records, ...statistics} = clip ? this.#inVolume(clip) : this.#onGround(view);
    records.sort(byKey);
    this.coverage = view;
    this.isDue = false;

    const tiles = new Map<string, CanonicalTile>();
    let areTilesKnown = true;
    for (const {feature} of records) {
      const tile = sourceGeometryTile(feature);
      if (tile) tiles.set(`${tile.z}/${tile.x}/${tile.y}`, tile);
      else areTilesKnown = false;
    }
    this.#tiles = areTilesKnown ? [...tiles.values()] : null;

    const {queries, reuses} = this.#admission.stats();
    const {hits, misses} = this.#records.stats();
    this.statistics = {
      ...statistics,
      selectedParts: records.length,
      volumeQuery: clip !== null,
      selectionMs: hundredths(performance.now() - start),
      sourceCacheHits: hits,
      sourceCacheMisses: misses,
      admissionQueries: queries,
      admissionReuses: reuses,
    };
    return {records, keys: records.map(({key}) => key)};
  }

  #inVolume(clip: ArrayLike<number>) {
    const features = this.#admission.read();
    const start = performance.now();
    const loaded = this.#records.read(nearbyBuildingFeatures(features, clip), this.#sourceRevision);
    const sourceBuildMs = hundredths(performance.now() - start);
    this.#memory?.set('loaded-source', this.#records.estimatedBytes(loaded));
    return {
      records: visibleBuildingVolumeRecords(loaded, clip) as BuildingPartRecord[],
      nativeFeatures: features.length,
      sourceBuildMs,
    };
  }

  #onGround(view: GeographicBox) {
    const features = renderedBuildingFeatures(this.#map);
    const start = performance.now();
    const records = this.#records.read(features, this.#sourceRevision).filter(({feature}) => reaches(feature, view));
    return {records, nativeFeatures: features.length, sourceBuildMs: hundredths(performance.now() - start)};
  }

  /** Takes over what was selected. */
  adopt(keys: readonly string[]): void {
    this.#keys = new Set(keys);
    this.isKnown = true;
  }

  /** It stands in the loaded city, or so far outside the last look that this look says nothing about it. */
  isCurrent(key: string, bounds: GeographicBox | null | undefined, inVolume: boolean): boolean {
    if (this.#keys.has(key)) return true;
    return !inVolume && Boolean(bounds && this.coverage && !overlap(bounds, this.coverage));
  }

  /**
   * False when the news cannot concern the coat. `views` are the places that it covers and the one that is seen,
   * `isSettled` tells that it stands complete on the ground.
   */
  notice(event: SourceEvent, state: {views: readonly (GeographicBox | null)[]; isSettled: boolean}): boolean {
    const isBuildings = event.sourceId === this.#map.getLayer('buildings-3d')?.source;
    if (!isBuildings && event.sourceId !== CURATED) return false;
    if (event.sourceDataType && event.sourceDataType !== 'content') return false;
    const isTile = isStreamedSourceTile(event);
    if (isTile && !isBuildings && this.#hasNoCurated()) return false;

    this.#admission.invalidate(event);
    this.#records.invalidate(event, ++this.#sourceRevision);
    const views = [...state.views, this.coverage].filter(view => view !== null);
    const isDisjoint =
      isBuildings && this.isKnown && this.#tiles !== null && sourceTileDisjointFromCoverage(event, views, this.#tiles);
    if (isDisjoint && state.isSettled) return false;

    this.revision++;
    if (!isDisjoint) {
      if (isTile && isBuildings) this.isDue = true;
      else this.isKnown = false;
    }
    return true;
  }

  #hasNoCurated(): boolean {
    const {data} = this.#map.getSource<GeoJSONSource>(CURATED)?.serialize() ?? {};
    return typeof data === 'object' && data.type === 'FeatureCollection' && data.features.length === 0;
  }

  release(): void {
    this.#admission.release();
    this.#records.destroy();
    this.isKnown = false;
    this.#keys = new Set();
  }
}

const hundredths = (value: number) => Math.round(value * 100) / 100;

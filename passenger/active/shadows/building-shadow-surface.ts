/*
 * Picks the buildings whose shadows fall into the padded view, projects them onto the ground and
 * hands the result both to a native fill and, where there is one, to a material layer. Camera and
 * source events schedule a refresh, which skips its work while the view key still matches, and
 * skips the projection while the same casters are chosen at the same level of detail. The material
 * may take over a drawing later than it was prepared, so the prepared area and the accepted area
 * are tracked apart. Validity checks first take in waiting source changes and can therefore start
 * a refresh themselves; a flag keeps this from recursing. An edit during a gesture suspends the
 * shadows, and they fade back in through the per-frame weight call.
 */
import type {GeoJSONSource, MapSourceDataEvent} from 'maplibre-gl';
import {unit} from '../../../shared/clamp.ts';
import {PASSENGER_CITY_DETAIL_PREP_ZOOM} from '../appearance/scene-detail.ts';
import type {GeographicBox} from '../buildings/building-parts.ts';
import {
  type BuildingSourceAdmission,
  buildingSourceRecordCache,
  renderedBuildingFeatures,
  type SourceRecordCache,
  sharedBuildingSourceAdmission,
} from '../buildings/building-volume-query.ts';
import {worldSurfaceQueryCoverage} from '../layer/ground-query-coverage.ts';
import {tellReady} from '../layer/ready-frame.ts';
import {
  type CanonicalTile,
  isStreamedSourceTile,
  sourceGeometryTile,
  sourceTileDisjointFromCoverage,
} from '../map-data/source-tile-coherence.ts';
import type {ProtectedOwner, RendererMap, SceneLayerOptions, SceneSurface} from '../types.ts';
import {AcceptedShadow, shadowSelection} from './accepted-shadow.ts';
import {
  buildingShadowQuerySnapshot,
  type ShadowCasterRecord,
  visibleBuildingShadowRecords,
} from './building-shadow-casters.ts';
import {passengerBuildingShadowLod, type ShadowLod} from './building-shadow-lod.ts';
import type {ShadowLayerStats, ShadowMaterialLayer, ShadowMaterialOptions} from './building-shadow-materials.ts';
import {
  buildingShadowProjectionCache,
  type ProjectedShadow,
  type ShadowProjectionCache,
} from './building-shadow-projection.ts';
import {belowBuildings, NativeShadowFill} from './native-shadow-fill.ts';

const OVERRIDES = 'building-overrides';
const LEAST_ZOOM = 15;
/** From here on the upper screen is sky, and only the loaded tiles know the buildings in front of it. */
const STEEP_PITCH = 65; // degrees
/**
 * Bounds the resting padding: rows of the screen that look beyond this angle are not worth
 * querying.
 */
const FARTHEST_SIGHT = 82; // degrees from straight down
const SHADOW_RESTORE_MS = 180;
/** Pixels around the view for which shadows are prepared; more at rest, so that a drag uncovers ready ground. */
const SHADOW_QUERY_PADDING = 64;
/**
 * Both limits cap the resting padding. The wide one needs a canvas of at least WIDE_CANVAS pixels
 * and a 'capable' resource profile together.
 */
const SHADOW_COMPACT_PADDING_LIMIT = 224;
const SHADOW_WIDE_PADDING_LIMIT = 560;
const RESTING_PADDING = 0.55; // of the canvas
const WIDE_CANVAS = 960; // pixels
/**
 * A weight up to this counts as hidden: the fill is switched off, and no fade-in starts.
 */
const UNSEEN = 0.0005;
/**
 * About a tenth of a millimetre on the ground, so that rounding does not make a view seem to stick
 * out of its own coverage.
 */
const SAME_PLACE = 1e-9; // degrees

export type GroundShadowStats = ShadowLayerStats & {
  /**
   * The three counts run on from construction, while the Ms values describe the latest refresh
   * that got as far as measuring.
   */
  shadowSourceReconciliations: number;
  shadowOwnershipLosses: number;
  shadowReadyTransitions: number;
  shadowSelectionMs: number;
  shadowSourceBuildMs: number;
  shadowBuildMs: number;
  projectionCacheHits: number;
  projectionCacheMisses: number;
};

export type BuildingShadowOptions = Partial<
  Pick<SceneLayerOptions, 'getDetailWeight' | 'getThemeWeight' | 'isInteracting' | 'resourceBudget' | 'resourceProfile'>
>;

/**
 * A remembered result of the coverage query; the stamp holds every input that the box is looked up
 * by.
 */
interface Viewport {
  stamp: string;
  box: GeographicBox;
}

/**
 * Chooses the buildings whose shadows reach the view and lays them on the ground, for a layer that draws them well and
 * for the renderer's own fill whenever that layer cannot. Both never show in the same frame.
 */
export class BuildingShadowSurface implements SceneSurface {
  readonly #map: RendererMap;
  readonly #isVisible: () => boolean;
  readonly #onStats: (stats: GroundShadowStats) => void;
  readonly #options: BuildingShadowOptions;
  readonly #projections: ShadowProjectionCache;
  readonly #records: SourceRecordCache<ShadowCasterRecord>;
  readonly #admission: BuildingSourceAdmission;
  readonly #memory: ProtectedOwner | undefined;
  readonly #native: NativeShadowFill;
  /**
   * Null without a factory, or when the factory declines. The native fill then draws alone.
   */
  readonly #material: ShadowMaterialLayer | null;
  /**
   * What the material has taken over so far. It can lag behind #signature and #preparedCoverage,
   * which describe the latest refresh.
   */
  readonly #accepted = new AcceptedShadow();

  #enabled = false;
  #destroyed = false;
  #refreshing = false;
  #timer: ReturnType<typeof setTimeout> | undefined;

  /** Counts what may have changed any building. */
  #sourceRevision = 0;
  /** Counts what may have changed the buildings of this view. */
  #selectionRevision = 0;
  /** Such a change waits for a refresh. */
  #sourceDirty = false;
  /** That change was an edit, and no mere arrival of a tile. */
  #castersMayHaveChanged = false;

  /**
   * Emptied to force the next refresh past its early return.
   */
  #viewKey = '';
  #signature = '';
  /**
   * Goes up whenever the ordered caster keys or the level of detail change, so that comparing
   * signatures stands for comparing whole lists.
   */
  #selectionVersion = 0;
  #selectionLod = '';
  #selectionKeys: readonly string[] = [];
  /**
   * Undefined as soon as one caster has no known tile; an empty list means that nothing was
   * chosen.
   */
  #selectedTiles: CanonicalTile[] | undefined;
  #geometry: ProjectedShadow | null = null;
  /**
   * The padded box of the latest refresh. Null until the first one, which is also why that one
   * runs without delay.
   */
  #preparedCoverage: GeographicBox | null = null;

  #materialReady = false;
  #materialFailed = false;
  /** The view in which the casters of the drawing were last looked at. */
  #renderBounds: GeographicBox | null = null;

  #detailWeight: number | null = null;
  #gestureSuspended = false;
  /**
   * Multiplies the detail weight: 0 from a suspension on, then up to 1 during the fade.
   */
  #gestureWeight = 1;
  #gestureRestoreAt: number | null = null;
  /** The latest ones first. */
  #viewports: Viewport[] = [];

  readonly #measures = {
    shadowSourceReconciliations: 0,
    shadowOwnershipLosses: 0,
    shadowReadyTransitions: 0,
    shadowSelectionMs: 0,
    shadowSourceBuildMs: 0,
    shadowBuildMs: 0,
  };

  constructor(
    map: RendererMap,
    isVisible: () => boolean,
    onStats: (stats: GroundShadowStats) => void = () => {},
    materialFactory: ((options: ShadowMaterialOptions) => ShadowMaterialLayer | null) | null = null,
    options: BuildingShadowOptions = {},
  ) {
    const {resourceBudget} = options;
    this.#map = map;
    this.#isVisible = isVisible;
    this.#onStats = onStats;
    this.#options = options;
    this.#projections = buildingShadowProjectionCache({resourceBudget});
    this.#memory = resourceBudget?.protectedOwner('native-shadow-display');
    this.#records = buildingSourceRecordCache(feature => buildingShadowQuerySnapshot([feature]), {resourceBudget});
    // Newly admitted tiles matter just where the casters are read from loaded tiles, at a steep
    // pitch. The view itself may not have moved, so its key is cleared or the refresh would return
    // early.
    this.#admission = sharedBuildingSourceAdmission(map, () => {
      if (!this.#readsLoadedTiles()) return;
      this.#viewKey = '';
      this.refresh();
    });

    // The fill has to exist before the material, whose options read its visibility.
    this.#native = new NativeShadowFill(map);
    this.#material = materialFactory?.(this.#materialOptions()) ?? null;
    // Above the fill, which so comes first in every frame.
    if (this.#material) map.addLayer(this.#material, belowBuildings(map));
    // A move during a gesture schedules nothing, because #mayRefresh refuses it; 'moveend' and
    // 'idle' give the refresh another chance.
    for (const event of ['idle', 'move', 'moveend'] as const) map.on(event, this.#onCamera);
    map.on('sourcedata', this.#onSource);
  }

  /**
   * Can be called twice. The destroyed flag is set first, so that callbacks still held by the
   * material or a timer find nothing left to do.
   */
  destroy(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.#enabled = false;
    this.#material?.setEnabled(false);
    clearTimeout(this.#timer);
    this.#memory?.destroy();
    this.#projections.destroy();
    this.#records.destroy();
    this.#admission.release();
    this.#geometry = null;
    this.#selectionKeys = [];
    for (const event of ['idle', 'move', 'moveend'] as const) this.#map.off(event, this.#onCamera);
    this.#map.off('sourcedata', this.#onSource);
  }

  setEnabled(enabled: boolean): void {
    if (this.#destroyed) return;
    this.#enabled = enabled;
    this.#material?.setEnabled(enabled);
    this.syncVisibility();
    // A pending timer is dropped in both cases: disabled, it has no work; enabled, schedule()
    // would otherwise see it and keep the old delay.
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (enabled) this.schedule();
  }

  // ── When to look at the city again ─────────────────────────────────────────────────────────────────────────────

  readonly #onCamera = (): void => {
    this.syncVisibility();
    this.schedule();
  };

  /**
   * Sorts source events into three kinds: irrelevant ones, tiles away from every area in use,
   * which just invalidate the caches, and changes that make the selection dirty.
   */
  readonly #onSource = (event: MapSourceDataEvent): void => {
    const {sourceId, sourceDataType} = event;
    const provider = this.#provider();
    if (sourceId !== provider && sourceId !== OVERRIDES) return;
    if (sourceDataType && sourceDataType !== 'content') return;
    // Tiles of an override source without features cannot change a building, so they must not
    // cause a refresh.
    if (sourceId === OVERRIDES && isStreamedSourceTile(event) && this.#hasNoOverrides()) return;

    // Both caches are told before the test for distance below. A tile outside the view would
    // otherwise leave old records behind for the moment the view reaches it.
    this.#admission.invalidate(event);
    this.#records.invalidate(event, ++this.#sourceRevision);
    // Three areas can differ: what was last prepared, what the material still draws, and what is
    // on screen now. The last is left out during a gesture, when no refresh can follow anyway.
    const areas = [
      this.#preparedCoverage,
      this.#accepted.coverage,
      this.#isInteracting() ? null : this.viewportBounds(),
    ].filter(area => area !== null);
    const isTile = sourceId === provider && isStreamedSourceTile(event);
    // While the accepted drawing still holds something retired, no tile is dismissed as being
    // elsewhere.
    const isElsewhere =
      isTile && !this.#accepted.retired && sourceTileDisjointFromCoverage(event, areas, this.#selectedTiles ?? [null]);
    if (isElsewhere) return; // its buildings join once the view gets there

    this.#selectionRevision++;
    this.#sourceDirty = true;
    // Everything but a tile of the building source counts as an edit, and an edit during a gesture
    // is what makes projectionUsable() suspend the shadows.
    if (!isTile) this.#castersMayHaveChanged = true;
    this.#map.triggerRepaint();
    this.schedule();
  };

  #provider(): string {
    return this.#map.getLayer('buildings-3d')?.source ?? 'city';
  }

  #hasNoOverrides(): boolean {
    // The data may also be a URL string, whose content is unknown here; that counts as having
    // overrides.
    const data = this.#map.getSource<GeoJSONSource>(OVERRIDES)?.serialize().data;
    return typeof data === 'object' && 'features' in data && data.features.length === 0;
  }

  #isInteracting(): boolean {
    return this.#options.isInteracting?.() ?? false;
  }

  #mayRefresh(): boolean {
    // With a detail weight the shadows can be prepared before they are shown, so another zoom
    // limit applies.
    const least = this.#options.getDetailWeight ? PASSENGER_CITY_DETAIL_PREP_ZOOM : LEAST_ZOOM;
    return (
      !this.#destroyed && this.#enabled && this.#isVisible() && !this.#isInteracting() && this.#map.getZoom() >= least
    );
  }

  /**
   * Requests are gathered rather than postponed: a running timer is kept, so steady camera
   * movement cannot push the refresh away for ever.
   */
  schedule(): void {
    if (this.#timer !== undefined || !this.#mayRefresh()) return;
    const delay = this.#preparedCoverage ? passengerBuildingShadowLod(this.#map.getZoom()).refreshMs : 0;
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      this.refresh();
    }, delay);
  }

  /** What has changed in the city is taken in before anything is said about the shadows at hand. */
  reconcileSource(): void {
    // The #refreshing test breaks a cycle: a refresh asks isPrepared(), which asks
    // coverageValid(), which comes back here.
    if (!this.#sourceDirty || this.#refreshing || this.#gestureSuspended || !this.#mayRefresh()) return;
    this.#measures.shadowSourceReconciliations++;
    this.refresh();
  }

  // ── Choice of casters ──────────────────────────────────────────────────────────────────────────────────────────

  refresh(): void {
    if (this.#refreshing || !this.#mayRefresh()) return;
    this.#refreshing = true;
    try {
      tellReady(
        this.#map,
        () => this.isPrepared(),
        () => this.#refresh(),
      );
    } finally {
      // Cleared even after an exception, since a flag left set would block every later refresh.
      this.#refreshing = false;
    }
  }

  /**
   * Works in the order view key, casters, selection, projection. Each step has its own way out, so
   * a small camera move costs a key comparison, and a larger one that finds the same casters costs
   * no projection.
   */
  #refresh(): void {
    const map = this.#map;
    // A suspension ends here and nowhere else, once the building source has loaded. The gesture
    // weight stays at 0, so the shadows do not jump back but wait for setDetailWeight().
    if (this.#gestureSuspended) {
      if (!map.isSourceLoaded(this.#provider())) return;
      this.#gestureSuspended = false;
      map.triggerRepaint();
    }

    const lod = passengerBuildingShadowLod(map.getZoom());
    const padding = this.#padding();
    const box = this.viewportBounds(padding);
    const viewKey = this.#keyOf(box, lod);
    // The material can ask for its geometry again although neither view nor casters have changed;
    // this overrules both shortcuts below.
    const wanted = this.#material?.needsPreparation() ?? false;
    if (!this.#sourceDirty && viewKey === this.#viewKey && !wanted && this.coverageValid()) return;
    this.#viewKey = viewKey;

    const started = performance.now();
    const casters = this.#casters(box, padding, lod);
    this.#sourceDirty = false;
    this.#castersMayHaveChanged = false;
    this.#select(casters, lod);
    const selected = performance.now();
    this.#measures.shadowSelectionMs = rounded(selected - started, 100);

    const signature = `${lod.key}:${this.#selectionVersion}`;
    const isSame = signature === this.#signature && !wanted;
    // Has to be set before #project(), which gives this box to the material as the coverage of the
    // new drawing.
    this.#preparedCoverage = box;
    if (isSame) {
      this.#measures.shadowBuildMs = 0;
      // The same casters serve the new box too, but the accepted area may grow only if the
      // material already holds this very selection and not an earlier one.
      if (this.#accepted.signature === signature) this.#accepted.extendTo(box);
    } else {
      this.#signature = signature;
      this.#project(casters, lod);
      this.#measures.shadowBuildMs = Math.min(60_000, rounded(performance.now() - selected, 10));
    }
    this.syncVisibility();
  }

  /**
   * A canvas of 1280 by 800 pixels with a capable profile has a share of 704, cut to 560; one of
   * 400 by 800 has a share of 220, under its limit of 224. The ground left above the canvas can
   * lower either, but never below 64.
   */
  #padding(): number {
    const {clientWidth: width, clientHeight: height} = this.#map.getCanvas();
    const atRest = this.#options.getDetailWeight && !this.#readsLoadedTiles() && !this.#map.isMoving();
    if (!atRest) return SHADOW_QUERY_PADDING;
    const wide = width >= WIDE_CANVAS && this.#options.resourceProfile?.profile === 'capable';
    const limit = wide ? SHADOW_WIDE_PADDING_LIMIT : SHADOW_COMPACT_PADDING_LIMIT;
    const share = RESTING_PADDING * (wide ? width : Math.min(width, height));
    return Math.max(SHADOW_QUERY_PADDING, Math.round(Math.min(limit, share, this.#groundAbove(height))));
  }

  /** How far above the canvas the ground goes on before it is too near the horizon, where a few pixels hold a city. */
  #groundAbove(height: number): number {
    const map = this.#map;
    const radians = Math.PI / 180;
    // The distance from eye to screen in pixels. With a height of 800 and a half angle whose
    // tangent is 1/3, it is 1200. At a pitch of 60 the line of farthest sight then lies 1200 · tan
    // 22° ≈ 485 pixels above the centre, and with the centre at y = 400 about 85 remain above the
    // canvas.
    const focal = height / 2 / Math.tan((map.getVerticalFieldOfView() * radians) / 2);
    const above = focal * Math.tan((FARTHEST_SIGHT - map.getPitch()) * radians);
    return above - map.project(map.getCenter()).y;
  }

  /** Equal for views between which no caster can come or go. */
  #keyOf({west, east, south, north}: GeographicBox, lod: ShadowLod): string {
    const map = this.#map;
    const steps = Math.round(map.getZoom() * 16);
    // Degrees of longitude per pixel in a world of 512 · 2^zoom pixels, times the cell size in
    // pixels. At zoom 16 one pixel is about 0.0000107 degrees. The zoom is taken in sixteenths, so
    // the cell does not change with every tiny zoom step.
    const cell = (360 / (512 * 2 ** (steps / 16))) * lod.viewCellPixels;
    const {lng, lat} = map.getCenter();
    return [
      ...[lng, lat, west, east, south, north].map(value => Math.round(value / cell)),
      steps,
      Math.round(map.getPitch() / 2),
      Math.round(Math.round(map.getBearing()) / 2),
      this.#selectionRevision,
      lod.key,
    ].join(':');
  }

  #readsLoadedTiles(): boolean {
    return this.#map.getPitch() >= STEEP_PITCH;
  }

  #casters(box: GeographicBox, padding: number, lod: ShadowLod): ShadowCasterRecord[] {
    const map = this.#map;
    let records: ShadowCasterRecord[];
    this.#measures.shadowSourceBuildMs = 0;
    // A steep view takes its casters from the loaded tiles, since a query of the screen would miss
    // buildings that stand in front of the sky. Otherwise the padded canvas rectangle is queried.
    if (this.#readsLoadedTiles()) {
      const started = performance.now();
      records = this.#records.read(this.#admission.read(), this.#sourceRevision);
      this.#measures.shadowSourceBuildMs = rounded(performance.now() - started, 100);
      this.#memory?.set('loaded-source', this.#records.estimatedBytes(records));
    } else {
      const {clientWidth: width, clientHeight: height} = map.getCanvas();
      const rendered = renderedBuildingFeatures(map, [
        [-padding, -padding],
        [width + padding, height + padding],
      ]);
      records = this.#records.read(rendered, this.#sourceRevision);
    }
    // Either way the records are narrowed to the box and to the polygon limit of the level of
    // detail.
    return visibleBuildingShadowRecords(records, box, lod.maxPolygons, map.getCenter());
  }

  #select(casters: readonly ShadowCasterRecord[], lod: ShadowLod): void {
    const tiles = new Map<string, CanonicalTile>();
    // Stops at the first caster without a tile, and the partly filled map is then discarded.
    // Casters that share a tile leave one entry.
    const hasTiles = casters.every(({building}) => {
      const tile = sourceGeometryTile(building);
      if (tile) tiles.set(`${tile.z}/${tile.x}/${tile.y}`, tile);
      return tile !== null;
    });
    this.#selectedTiles = hasTiles ? [...tiles.values()] : undefined;

    const keys = casters.map(({key}) => key);
    const isSame =
      lod.key === this.#selectionLod &&
      keys.length === this.#selectionKeys.length &&
      keys.every((key, i) => key === this.#selectionKeys[i]);
    if (!isSame) this.#selectionVersion++;
    this.#selectionLod = lod.key;
    this.#selectionKeys = keys;
    this.#accepted.setCurrent(new Set(keys));
  }

  #project(casters: readonly ShadowCasterRecord[], lod: ShadowLod): void {
    // Goes through the cache by caster key, so a building that stays selected need not be
    // projected anew. The groups stay separate for the fill, which removes overlaps within each
    // building, and are flattened for the material.
    const groups = casters.map(({building, key}) => this.#projections.project(building, key));
    const geometry: ProjectedShadow = {type: 'FeatureCollection', features: groups.flatMap(({features}) => features)};
    this.#memory?.set('current-projection', this.#projections.retainedBytes(groups));
    this.#geometry = geometry;
    this.#native.replace(groups);
    if (!this.#material || !this.#preparedCoverage) return;

    const coverage = this.#preparedCoverage;
    // Fixes signature, level of detail and coverage at this moment. The callbacks below compare
    // this selection with the live state, which may have moved on by the time they are called.
    const selection = shadowSelection(casters, {signature: this.#signature, lod: lod.key, coverage});
    this.#material.setGeometry(geometry, {
      groups,
      casterKeys: selection.keys,
      lod,
      signature: selection.signature,
      isCurrent: () => {
        // Comes before the comparisons, because it may run a refresh that changes the signature
        // and so makes this drawing outdated.
        this.reconcileSource();
        return (
          !this.#destroyed &&
          this.#enabled &&
          this.#isVisible() &&
          !this.#gestureSuspended &&
          !this.#sourceDirty &&
          this.#signature === selection.signature &&
          passengerBuildingShadowLod(this.#map.getZoom()).key === selection.lod &&
          this.viewportCovered(selection.coverage)
        );
      },
      onAccepted: () => this.#accepted.accept(selection),
    });
  }

  // ── What the shadows at hand are good for ──────────────────────────────────────────────────────────────────────

  viewportBounds(padding = 0): GeographicBox {
    const map = this.#map;
    const {lng, lat} = map.getCenter();
    const {clientWidth, clientHeight} = map.getCanvas();
    const bounds = map.getBounds().toArray();
    const camera = [lng, lat, map.getZoom(), map.getBearing(), map.getPitch()];
    const stamp = [padding, ...camera, clientWidth, clientHeight, ...bounds].join(':');
    const known = this.#viewports.find(viewport => viewport.stamp === stamp);
    if (known) return known.box;
    const box = worldSurfaceQueryCoverage(map, padding).geographic;
    // Keeps two entries, which lets the padded box of a refresh and the bare view box of the
    // checks stay side by side.
    this.#viewports = [{stamp, box}, ...this.#viewports.slice(0, 1)];
    return box;
  }

  /**
   * All four sides of the bare view have to lie within the coverage. The centre is tested first,
   * which spares the box when the view is plainly elsewhere.
   */
  viewportCovered(coverage: GeographicBox | null): boolean {
    if (!coverage || !this.#holdsCenter(coverage)) return false;
    const view = this.viewportBounds();
    return (
      view.west >= coverage.west - SAME_PLACE &&
      view.east <= coverage.east + SAME_PLACE &&
      view.south >= coverage.south - SAME_PLACE &&
      view.north <= coverage.north + SAME_PLACE
    );
  }

  #holdsCenter({west, east, south, north}: GeographicBox): boolean {
    const {lng, lat} = this.#map.getCenter();
    return lng >= west && lng <= east && lat >= south && lat <= north;
  }

  /** An edit of the city under a passenger's hand hides the shadows until the hand is gone. */
  projectionUsable(): boolean {
    if (this.#destroyed || this.#gestureSuspended) return false;
    if (this.#castersMayHaveChanged && this.#isInteracting()) {
      this.#gestureSuspended = true;
      this.#gestureWeight = 0;
      this.#gestureRestoreAt = null;
      return false;
    }
    return this.#preparedCoverage !== null;
  }

  projectionCovered(coverage: GeographicBox | null): boolean {
    return this.projectionUsable() && this.viewportCovered(coverage);
  }

  coverageValid(): boolean {
    this.reconcileSource();
    // An empty collection is valid geometry, so a view without buildings counts as covered; null
    // means that nothing was ever projected.
    return this.#geometry !== null && this.projectionCovered(this.#preparedCoverage);
  }

  isPrepared(): boolean {
    // A material that has failed is no longer waited for; the fill then needs nothing but valid
    // coverage.
    return this.coverageValid() && (!this.#material || this.#materialFailed || this.#material.isPrepared());
  }

  // ── Who draws ──────────────────────────────────────────────────────────────────────────────────────────────────

  weight(): number {
    // A weight set through setDetailWeight() goes before the option, and without either the
    // shadows have full weight.
    return unit(this.#detailWeight ?? this.#options.getDetailWeight?.() ?? 1) * this.#gestureWeight;
  }

  #themeWeight(): number {
    return unit(this.#options.getThemeWeight?.() ?? 0);
  }

  syncVisibility(): void {
    if (this.#destroyed) return;
    // During a fade-in a working material is left to bring the shadows back alone; the fill steps
    // in again once the gesture weight is 1.
    const hasNoOther = !this.#material || this.#materialFailed || this.#gestureWeight === 1;
    // The coverage is asked last, since that may start a refresh, which a hidden fill does not
    // need.
    const shown = this.#enabled && !this.#materialReady && hasNoOther && this.weight() > UNSEEN && this.coverageValid();
    if (!this.#materialReady) this.#native.paint(this.#themeWeight(), this.weight());
    this.#native.show(shown);
  }

  /** Called on every frame of the map; after a suspension the shadows fade back in through it. */
  setDetailWeight(weight: number | null, now = performance.now()): void {
    const before = this.#detailWeight;
    this.#detailWeight = weight === null ? null : unit(weight);
    const restoring =
      this.#gestureWeight < 1 &&
      (this.#detailWeight ?? 1) > UNSEEN &&
      this.#enabled &&
      !this.#gestureSuspended &&
      !this.#isInteracting() &&
      this.isPrepared();
    if (restoring) {
      // The first frame that can restore sets the start and still has weight 0. A frame 90 ms
      // later gets 90 / 180 = 0.5, and from 180 ms on the weight is 1.
      this.#gestureRestoreAt ??= now;
      this.#gestureWeight = unit((now - this.#gestureRestoreAt) / SHADOW_RESTORE_MS);
    }
    this.syncVisibility();
    // Each frame of the fade asks for the next one; without this a resting map would stop halfway.
    if (restoring || this.#detailWeight !== before) this.#map.triggerRepaint();
  }

  #materialOptions(): ShadowMaterialOptions {
    const {resourceBudget, resourceProfile} = this.#options;
    return {
      isVisible: this.#isVisible,
      resourceBudget,
      resourceProfile,
      getThemeWeight: () => this.#themeWeight(),
      getDetailWeight: () => this.weight(),
      getCoverageValid: () => this.#materialCoverageValid(),
      getRenderCoverageValid: () => this.#materialRenderCoverageValid(),
      getMaskCoverage: () => this.#accepted.coverage,
      getMaskCasterBounds: () => this.#accepted.extent,
      getNativeShadowVisible: () => this.#native.visible,
      // The bounds come from #materialRenderCoverageValid(), which renews them while something is
      // retired or the centre lies outside the accepted area.
      getCasterValid: key => this.#accepted.mayDraw(key, this.#renderBounds),
      getCasterValidityRevision: () => (this.#accepted.retired ? null : this.#selectionVersion),
      // Decides the hand-over. The new state is stored before syncVisibility(), which shows or
      // hides the fill by it.
      onReady: ready => {
        if (ready !== this.#materialReady) this.#measures.shadowReadyTransitions++;
        if (!ready && this.#materialReady) this.#measures.shadowOwnershipLosses++;
        this.#materialReady = ready;
        this.syncVisibility();
      },
      onStats: stats => {
        const {hits, builds} = this.#projections.stats();
        this.#onStats({...stats, ...this.#measures, projectionCacheHits: hits, projectionCacheMisses: builds});
      },
      onWarning: failure => {
        // Nothing clears this flag again, so from here on the fill no longer waits for the
        // material.
        this.#materialFailed = true;
        this.syncVisibility();
        console.warn('Ground shadow materials unavailable; retaining native projection.', failure);
      },
    };
  }

  /** The accepted drawing is complete for this view. */
  #materialCoverageValid(): boolean {
    this.reconcileSource();
    // Without asynchronous preparation there is no separate accepted state to judge, so the
    // prepared coverage decides.
    if (!this.#material?.supportsAsyncPreparation) return this.coverageValid();
    return this.projectionCovered(this.#accepted.coverage) && this.#accepted.mayDrawAll(this.viewportBounds());
  }

  /** It may be drawn, even if it ends within the view: it fades out towards its edge. */
  #materialRenderCoverageValid(): boolean {
    this.reconcileSource();
    if (!this.#material?.supportsAsyncPreparation) return this.coverageValid();
    const {coverage, retired} = this.#accepted;
    if (!this.projectionUsable() || !coverage) return false;
    // The quick way for the usual case: nothing retired and the centre covered. Otherwise it is
    // enough that the accepted area touches the view at all.
    if (!retired && this.#holdsCenter(coverage)) return true;
    this.#renderBounds = this.viewportBounds();
    const view = this.#renderBounds;
    return (
      coverage.west <= view.east &&
      coverage.east >= view.west &&
      coverage.south <= view.north &&
      coverage.north >= view.south
    );
  }
}

/**
 * Rounds to fractions of a millisecond: 12.34 with 10 parts becomes 12.3.
 */
function rounded(milliseconds: number, parts: number): number {
  return Math.round(milliseconds * parts) / parts;
}

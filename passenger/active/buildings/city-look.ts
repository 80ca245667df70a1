import {PASSENGER_CITY_DETAIL_PREP_ZOOM, PASSENGER_CITY_MESH_DETAIL_ZOOM} from '../appearance/scene-detail.ts';
import {worldSurfaceQueryCoverage} from '../layer/ground-query-coverage.ts';
import {MeshHandover} from '../layer/mesh-handover.ts';
import {tellReady} from '../layer/ready-frame.ts';
import {buildingShadowCasterBounds} from '../shadows/building-shadow-casters.ts';
import type {MapResourceBudget, MapResourceProfile, ProtectedOwner, QualityTier, RendererMap} from '../types.ts';
import {type BatchRequest, DrawableBatch} from './building-material-batch.ts';
import {buildingMaterialGeometryCache} from './building-material-cache.ts';
import {type BuildingMaterialBatch, buildingMaterialGeometry} from './building-material-geometry.ts';
import {type BuildingMeshOptions, buildingMaterialLOD, type MeshDetailTier} from './building-material-lod.ts';
import {BuildingPreparation} from './building-material-preparation.ts';
import {BuildingSelection, type Selection, type SourceEvent} from './building-material-selection.ts';
import {covers, poseOf, viewKeyOf} from './building-material-view.ts';
import {type GeographicBox, overlap} from './building-parts.ts';

const REFRESH_MS = {near: 140, far: 260};
/** From here on the screen shows roofs whose feet lie far outside it. */
const VOLUME_PITCH = 65;
/** So many parts of a still street are built before the next picture; more would hold up the page for longer than a frame. */
const BUILT_AT_ONCE = 12;

interface Options {
  quality: QualityTier;
  /** Local metres to clip space, in the frame that is being drawn. */
  clip: Float64Array;
  memory: ProtectedOwner | undefined;
  resourceBudget: MapResourceBudget | undefined;
  resourceProfile: MapResourceProfile | undefined;
  isVisible(): boolean;
  isInteracting(): boolean;
  /** The renderer's own volumes are the city, until the coat is drawn again. */
  onGone(): void;
  onStats(statistics: Record<string, unknown>): void;
  onWarning(failure: unknown): void;
  /** No mesh will come any more. */
  onFailure(failure: unknown): void;
}

/** Looks at the city whenever the view or the city has changed, and has the mesh made that its coat then lacks. */
export class CityLook {
  readonly meshes: MeshHandover<DrawableBatch, Float32Array>;
  readonly #map: RendererMap;
  readonly #options: Options;
  readonly #cache;
  readonly #city: BuildingSelection;
  readonly #preparation: BuildingPreparation;
  #quality: QualityTier;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isStopped = false;

  /** Of the last look; the same view needs no other. */
  #viewKey = '';
  /** What the newest mesh was asked for. */
  #asked: {tier: string; keys: readonly string[]; bounds: BatchRequest['bounds']} | null = null;
  #requested = 0;
  readonly #requests = new WeakMap<BuildingMeshOptions, BatchRequest>();
  /** Stands for the mesh that is not there yet. */
  readonly #nothing = new DrawableBatch();

  /** A steep view waits for a frame, whose clip volume decides what it shows. */
  #isVolumeDue = false;
  #isDrawing = false;
  #drawnPose = '';
  /** The last look failed; the next one comes with the next timer. */
  #isTroubled = false;
  #hasWarned = false;
  #statistics: Record<string, unknown> = {
    ...{parts: 0, triangles: 0, drawCalls: 0},
    ...{roofShoulderTriangles: 0, roofContactTriangles: 0, roofKeyShadowTriangles: 0},
  };

  constructor(map: RendererMap, options: Options) {
    const {quality, memory, resourceBudget, resourceProfile, onFailure} = options;
    this.#map = map;
    this.#options = options;
    this.#quality = quality;
    this.meshes = new MeshHandover(memory);
    this.#cache = buildingMaterialGeometryCache(undefined, {resourceBudget: resourceBudget ?? null});
    this.#city = new BuildingSelection(map, {resourceBudget, memory, onAdmission: () => this.#noteAdmission()});
    this.#preparation = new BuildingPreparation({
      cache: this.#cache,
      resourceBudget,
      resourceProfile,
      isWanted: job => this.#isWanted(job),
      onReady: (mesh, job, statistics) => this.#accept(mesh, job, {lod: job.tier, ...statistics}),
      onStale: job => this.#askAgain(job),
      onFailure(failure) {
        onFailure(failure);
        map.triggerRepaint();
      },
    });
  }

  get #accepted(): DrawableBatch {
    return this.meshes.accepted ?? this.#nothing;
  }

  get #isFine(): boolean {
    return this.#quality === 'high' || this.#quality === 'ultra';
  }

  get #isClose(): boolean {
    return this.#isFine && this.#map.getZoom() >= PASSENGER_CITY_DETAIL_PREP_ZOOM;
  }

  get #isSteep(): boolean {
    return this.#map.getPitch() >= VOLUME_PITCH;
  }

  get #seen(): GeographicBox {
    return worldSurfaceQueryCoverage(this.#map).geographic;
  }

  #report(changes: Record<string, unknown>): void {
    this.#statistics = {...this.#statistics, ...changes};
    this.#options.onStats(this.#statistics);
  }

  // ── What stands ────────────────────────────────────────────────────────────────────────────────────────────────

  /** There is a mesh for this view, and it shows the city as it is loaded. */
  isCoherent(): boolean {
    const {isVisible, isInteracting} = this.#options;
    if (this.#isStopped || !this.#city.isKnown || !isVisible() || !this.#isFine) return false;
    const {ranges, coverage} = this.meshes.drawn(isInteracting()) ?? this.#nothing;
    if (ranges.length === 0 || !coverage) return false;
    return covers(coverage, this.#map) || overlap(coverage, this.#seen);
  }

  isPrepared(): boolean {
    if (!this.#options.isVisible() || !this.#isFine) return false;
    if (this.#isTroubled) return true;
    const {count, isComplete, generation, coverage} = this.#accepted;
    const source = this.#map.getLayer('buildings-3d')?.source;
    if (count === 0 && source && !this.#map.isSourceLoaded(source)) return false;
    return this.#city.isKnown && isComplete && generation === this.#requested && covers(coverage, this.#map);
  }

  #reconcile(): void {
    const inVolume = this.#isSteep;
    for (const batch of new Set([this.meshes.accepted, this.meshes.resident])) {
      batch?.reconcile((key, bounds) => this.#city.isCurrent(key, bounds, inVolume));
    }
  }

  // ── Looking ────────────────────────────────────────────────────────────────────────────────────────────────────

  schedule(): void {
    const {isVisible, isInteracting} = this.#options;
    if (this.#isStopped || this.#timer !== undefined || !isVisible() || isInteracting()) return;
    const delay = this.#map.getZoom() < PASSENGER_CITY_MESH_DETAIL_ZOOM ? REFRESH_MS.far : REFRESH_MS.near;
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      this.#isTroubled = false;
      this.refresh();
    }, delay);
  }

  /** Coming to rest is no reason to repeat a look that has just failed. */
  noteMove({type}: {type: string}): void {
    if (!this.#isTroubled || type !== 'idle') this.schedule();
  }

  noteSource(event: SourceEvent): void {
    const {coverage, isComplete, generation} = this.#accepted;
    const isSettled = !this.#isSteep && isComplete && generation === this.#requested;
    if (this.#city.notice(event, {views: [coverage, this.#seen], isSettled})) this.schedule();
  }

  /** Shadows have just read the loaded buildings: both should show the same city. */
  #noteAdmission(): void {
    if (!this.#isSteep) return;
    this.#viewKey = '';
    this.refresh();
  }

  /**
   * The frame is placed. Whatever waited for its clip volume is looked at before it is drawn, and so is news of the city,
   * unless the coat is only being prepared: then nobody sees the difference, and the frame need not wait.
   */
  beforeFrame(isSeen: boolean): void {
    this.#drawnPose = poseOf(this.#map);
    const hasNews = !this.#city.isKnown || this.#city.isDue;
    if (this.#isTroubled || !(hasNews || this.#isVolumeDue) || !this.#isClose) return;
    if (!isSeen && !this.#isVolumeDue) {
      this.schedule();
      return;
    }
    this.#isDrawing = true;
    this.refresh();
    this.#isDrawing = false;
  }

  setQuality(quality: QualityTier): void {
    this.#quality = quality;
    this.#viewKey = '';
    if (!this.#isFine) this.#leave();
    this.schedule();
  }

  refresh(): void {
    const {isVisible, isInteracting} = this.#options;
    if (this.#isStopped || !isVisible() || isInteracting()) return;
    tellReady(
      this.#map,
      () => this.isPrepared(),
      () => {
        try {
          this.#look();
        } catch (failure) {
          this.#noteFailure(failure);
        }
      },
    );
  }

  #noteFailure(failure: unknown): void {
    const {onGone, onWarning} = this.#options;
    this.#isTroubled = true;
    this.#isVolumeDue = false;
    this.#viewKey = '';
    this.#asked = null;
    this.#city.isKnown = false;
    onGone();
    if (!this.#hasWarned) onWarning(failure);
    this.#hasWarned = true;
  }

  #look(): void {
    const map = this.#map;
    const city = this.#city;
    if (!this.#isClose) {
      this.#leave();
      this.#report({lod: 'native-overview', drawCalls: 0});
      return;
    }
    const isSteep = this.#isSteep;
    if (isSteep && this.#drawnPose !== poseOf(map)) {
      this.#lookInNextFrame();
      return;
    }

    const seen = this.#seen;
    const tier = buildingMaterialLOD(map.getZoom(), map.getCenter(), map.getPitch());
    const pose = isSteep ? this.#drawnPose : '';
    const key = [this.#quality, city.revision, viewKeyOf(map, seen, tier), pose].join(':');
    if (key === this.#viewKey) {
      this.#isVolumeDue = false;
      return;
    }
    if (isSteep && !this.#isDrawing) {
      this.#lookInNextFrame();
      return;
    }

    this.#isVolumeDue = false;
    this.#viewKey = key;
    const found = city.select(seen, isSteep ? this.#options.clip : null);
    const asked = this.#asked;
    const isSame = asked !== null && sameTexts(asked.keys, found.keys);
    if (!city.isKnown || !isSame) city.adopt(found.keys);
    this.#reconcile();
    if (asked && isSame && asked.tier === JSON.stringify(tier)) {
      if (this.#accepted.generation === this.#requested) this.#accepted.coverage = seen;
      this.#report(city.statistics);
      return;
    }
    this.#build(found, tier, seen);
  }

  #lookInNextFrame(): void {
    this.#isVolumeDue = true;
    this.#map.triggerRepaint();
  }

  /** The coat goes; everything that was made for it stays for the way back. */
  #leave(): void {
    if (this.#preparation.stopOnPage()) this.#asked = null;
    this.#viewKey = '';
    this.#options.onGone();
  }

  // ── Making the mesh ────────────────────────────────────────────────────────────────────────────────────────────

  #build({records, keys}: Selection, tier: MeshDetailTier, seen: GeographicBox): void {
    const known = this.#asked?.bounds;
    const bounds = new Map(
      records.map(({key, feature}) => [key, known?.get(key) ?? buildingShadowCasterBounds(feature)]),
    );
    this.#asked = {tier: JSON.stringify(tier), keys, bounds};
    const job: BuildingMeshOptions = {...tier, viewportBounds: seen, generation: ++this.#requested};
    this.#requests.set(job, {generation: this.#requested, keys, bounds});
    const parts = records.map(({feature}) => feature);
    if (tier.tier === 'overview' || this.#map.isMoving() || parts.length > BUILT_AT_ONCE) {
      this.#preparation.submit(parts, job);
      return;
    }
    this.#preparation.dropQueued();
    this.#preparation.stopOnPage();
    this.#accept(buildingMaterialGeometry(parts, this.#cache, tier), job, {lod: 'street', worker: false});
  }

  /**
   * The mesh of a view would still be shown, whole as it is. Houses that a moving camera has left behind are no reason to
   * drop it, or a ride would never see a new one.
   */
  #isWanted(job: BuildingMeshOptions): boolean {
    const {isVisible, isInteracting} = this.#options;
    if (this.#isStopped || !this.#city.isKnown || !isVisible() || isInteracting() || !this.#isClose) return false;
    const request = this.#requests.get(job);
    if (!request || request.generation < this.#accepted.generation) return false;
    const inVolume = this.#isSteep;
    return request.keys.every(key => this.#city.isCurrent(key, request.bounds.get(key), inVolume));
  }

  /** A mesh that came too late is asked for again, unless a newer one is on its way. */
  #askAgain(job?: BuildingMeshOptions): void {
    if (this.#isStopped || (job && job.generation !== this.#requested)) return;
    this.#asked = null;
    this.#viewKey = '';
    this.schedule();
    this.#map.triggerRepaint();
  }

  #accept(mesh: BuildingMaterialBatch, job: BuildingMeshOptions, details: Record<string, unknown>): void {
    const request = this.#requests.get(job);
    if (this.#isStopped || !request || request.generation < this.#accepted.generation) return;
    const batch = new DrawableBatch(request, mesh);
    this.meshes.accept(batch, mesh.vertices, mesh.vertices.byteLength);
    this.#reconcile();
    batch.coverage = job.viewportBounds ?? null;
    const {parts, triangles, roofShoulderTriangles, roofContactTriangles, roofKeyShadowTriangles} = mesh;
    this.#statistics = {
      ...{parts, triangles, roofShoulderTriangles, roofContactTriangles, roofKeyShadowTriangles},
      drawCalls: batch.count > 0 ? 1 : 0,
      ...this.#city.statistics,
    };
    this.#report(details);
    if (batch.count === 0) this.#options.onGone();
    this.#map.triggerRepaint();
  }

  stop(): void {
    this.#isStopped = true;
    clearTimeout(this.#timer);
    this.#preparation.destroy();
    this.#city.release();
    this.meshes.retire();
    this.#cache.destroy();
  }
}

const sameTexts = (a: readonly string[], b: readonly string[]) =>
  a.length === b.length && a.every((text, index) => text === b[index]);

import type {Feature} from 'geojson';
import {sourceTileDisjointFromCoverage} from '../map-data/source-tile-coherence.ts';
import type {MapResourceBudget, QualityTier, RendererMap} from '../types.ts';
import {type GroundPlan, isSameGround, lodOf, middleOf, planGround} from './ground-plan.ts';
import {RefreshClock} from './refresh-clock.ts';
import type {StandingGround} from './standing-ground.ts';
import type {SurfaceDrawing} from './surface-drawing.ts';
import {type SurfaceReader, surfaceView} from './surface-reader.ts';
import {persistentCanopyRecords, type SurfaceRecord} from './surface-records.ts';
import type {SourceEvent} from './world-source-cache.ts';
import {worldSurfaceGeometryCache, worldSurfaceViewKey, worldSurfaceViewProfile} from './world-surface-cache.ts';
import {type WorldSurfaceBatch, worldSurfaceGeometrySteps} from './world-surface-geometry.ts';
import {environmentIn, isLoaded, onlyAdds} from './world-surface-sources.ts';

const SLICE_MS = 8;
const NEXT_SLICE_MS = 32; // a moving camera must not leave the ground before it is finished
const HARDLY_MOVED = 16; // m that a camera near the horizon moves over one batch
const LONGEST_BUILD = 60_000; // ms, as reported

interface Options {
  ground: StandingGround;
  reader: SurfaceReader;
  quality: QualityTier;
  /** Tree cover of the caller's own. */
  canopy: readonly Feature[];
  resourceBudget: MapResourceBudget | undefined;
  /** The renderer draws the streets. */
  nativeStreets: boolean;
  /** Its own city goes on around the coat. */
  regional: boolean;
  relief: boolean;
  /** Only in moments in which the page has nothing else to do. */
  isDeferred: boolean;
  /** The coat is wanted in this view. */
  isActive(): boolean;
  isInteracting(): boolean;
  /** The ground that stands is in the picture. */
  isShown(): boolean;
  pack: SurfaceDrawing['pack'];
  onStats(stats: Record<string, unknown>): void;
  onWarning(failure: unknown): void;
}

/** Looks at the city whenever the view or the city has changed, and builds the ground that is then missing. */
export class GroundPreparation {
  readonly #map: RendererMap;
  readonly #options: Options;
  readonly #geometry;
  readonly #clock = new RefreshClock();
  readonly #sources: ReadonlySet<string>;
  #quality: QualityTier;
  #canopy: readonly SurfaceRecord[];
  /** Rises with every change of the sources. */
  #revision = 0;
  /** Of the last look; the same view needs no other. */
  #viewKey = '';
  /** The last look failed, and the next one tries again. */
  isTroubled = false;
  #hasWarned = false;
  #stats: Record<string, unknown> | null = null;

  constructor(map: RendererMap, options: Options) {
    this.#map = map;
    this.#options = options;
    this.#quality = options.quality;
    this.#canopy = persistentCanopyRecords(options.canopy);
    this.#geometry = worldSurfaceGeometryCache(undefined, {resourceBudget: options.resourceBudget});
    this.#sources = new Set(options.reader.styleLayers(map).flatMap(id => map.getLayer(id)?.source ?? []));
  }

  #report(changes: Record<string, unknown>): void {
    this.#options.onStats({...this.#stats, ...changes});
  }

  // ── When it looks ──────────────────────────────────────────────────────────────────────────────────────────────

  schedule(): void {
    const {isActive, isInteracting, isDeferred} = this.#options;
    if (!isActive() || this.#clock.isWaiting || isInteracting()) return;
    this.#clock.after(worldSurfaceViewProfile(this.#map.getZoom()).cadence, () => {
      if (!isActive() || isInteracting()) return;
      if (isDeferred && typeof requestIdleCallback === 'function') this.#clock.whenQuiet(() => this.refresh());
      else this.refresh();
    });
  }

  /** The next look is a real one, also from the same place. */
  scheduleAnew(): void {
    this.#viewKey = '';
    this.schedule();
  }

  noteSource(event: SourceEvent): void {
    const {ground, reader, regional} = this.#options;
    const {sourceId = '', sourceDataType: type, sourceDataChanged} = event;
    if (!this.#sources.has(sourceId)) return;
    if (type && type !== 'content' && type !== 'metadata' && !sourceDataChanged) return;
    reader.forget(event);
    this.#revision++;
    const {accepted} = ground;
    const isElsewhere = accepted !== null && sourceTileDisjointFromCoverage(event, [accepted.coverage.geographic]);
    if (!isElsewhere) ground.markChanged(!(regional && onlyAdds(this.#map, event, accepted?.environment)));
    this.schedule();
    this.#map.triggerRepaint();
  }

  setCanopy(features: readonly Feature[]): void {
    const {ground, regional, isDeferred} = this.#options;
    this.#canopy = persistentCanopyRecords(features);
    this.#revision++;
    ground.markChanged(!regional || ground.accepted?.hasCanopy === true);
    this.#viewKey = '';
    if (isDeferred) this.schedule();
    else this.refresh();
  }

  setQuality(quality: QualityTier): void {
    this.#quality = quality;
    if (this.#stats) this.#report(quality === 'low' ? {state: 'native', drawCalls: 0} : {state: 'ready', drawCalls: 1});
    this.scheduleAnew();
  }

  // ── Looking ────────────────────────────────────────────────────────────────────────────────────────────────────

  refresh(): void {
    const {isActive, isInteracting} = this.#options;
    if (isInteracting()) return;
    if (!isActive()) {
      this.#report({state: 'native-overview', drawCalls: 0});
      return;
    }
    this.#clock.stop();
    this.#attempt(() => this.#look());
  }

  /** A failure leaves the ground that stands for as long as it may be shown. */
  #attempt(work: () => void): void {
    try {
      work();
    } catch (failure) {
      this.#viewKey = '';
      this.isTroubled = true;
      const isShown = this.#options.isShown();
      this.#report({state: isShown ? 'ready' : 'native', drawCalls: Number(isShown)});
      if (!this.#hasWarned) this.#options.onWarning(failure);
      this.#hasWarned = true;
    }
  }

  #look(): void {
    const started = performance.now();
    const map = this.#map;
    const {ground, reader, nativeStreets, isShown} = this.#options;
    if (!isLoaded(map, 'city') || (!nativeStreets && !isLoaded(map, map.getLayer('roads')?.source))) {
      this.#report({state: 'native-streaming', drawCalls: Number(isShown())});
      return;
    }
    const [zoom, bearing, pitch] = [map.getZoom(), map.getBearing(), map.getPitch()];
    const key = worldSurfaceViewKey(map.getCenter(), zoom, bearing, pitch, this.#revision, this.#quality);
    const view = surfaceView(map);
    const hasNewSources = reader.readSources(map, view, this.#revision);
    // What is built now takes its place; a slow machine must not show the flat ground in between.
    if (hasNewSources && ground.accepted) ground.markChanged(false);
    if (key === this.#viewKey && !hasNewSources && ground.isReady(map)) return;

    const isKept = view.nearHorizon && this.#hasHardlyMoved();
    const plan = isKept ? null : planGround(map, reader, view, this.#quality, this.#canopy);
    if (plan && !(ground.accepted && isSameGround(plan, ground.accepted) && ground.fills(map))) {
      this.#build(plan, key, performance.now() - started);
      return;
    }
    if (plan) ground.revise({revision: this.#revision, sourceKey: reader.sourceKey});
    this.isTroubled = false;
    this.#viewKey = key;
    const spent = rounded(performance.now() - started);
    if (!this.#stats) return;
    this.#report({state: 'ready', drawCalls: 1, meshBuildMs: 0, selectionMs: spent, preparationMs: spent});
  }

  /** A follow camera looks far along the street: a few metres change nothing that it sees. */
  #hasHardlyMoved(): boolean {
    const {ground, reader} = this.#options;
    const {accepted} = ground;
    if (!accepted || !ground.isReady(this.#map) || accepted.revision !== this.#revision) return false;
    if (accepted.sourceKey !== reader.sourceKey || accepted.quality !== this.#quality) return false;
    const [x, y] = middleOf(this.#map);
    const moved = Math.hypot(x - accepted.origin[0], y - accepted.origin[1]);
    return accepted.lod === lodOf(this.#map) && moved <= HARDLY_MOVED;
  }

  // ── Building ───────────────────────────────────────────────────────────────────────────────────────────────────

  #build({records, ...choice}: GroundPlan, key: string, selectionMs: number): void {
    const map = this.#map;
    const {ground, reader, regional, relief, pack} = this.#options;
    const {lng, lat} = map.getCenter();
    const {lod, overview} = worldSurfaceViewProfile(map.getZoom());
    const {coverage, radius} = choice;
    const steps = worldSurfaceGeometrySteps([], [lng, lat], {
      ...{radius, records, relief, lod},
      ...{clipBounds: coverage, cache: this.#geometry},
    });
    const sources = {
      revision: this.#revision,
      sourceKey: reader.sourceKey,
      environment: regional ? environmentIn(map, records) : undefined,
    };
    this.#mesh(steps, 0, (batch, meshBuildMs) => {
      ground.accept({...choice, ...sources, isEmpty: batch.vertices.length === 0}, pack(batch, coverage));
      ground.isDirty = sources.revision !== this.#revision; // tiles came while it was built
      this.#viewKey = key;
      this.isTroubled = false;
      map.triggerRepaint();

      const {vertices: _, edges: __, ...counts} = batch;
      const {hits: cacheHits, misses: cacheMisses, bytes: cacheBytes} = this.#geometry.stats();
      const {west, east, north, south} = coverage;
      this.#stats = {
        ...counts,
        ...{state: 'ready', drawCalls: 1, cacheHits, cacheMisses, cacheBytes, radius},
        detail: overview ? 'overview' : 'close',
        meshBuildMs: Math.min(LONGEST_BUILD, rounded(meshBuildMs)),
        selectionMs: rounded(selectionMs),
        preparationMs: rounded(selectionMs + meshBuildMs),
        coverage: {west, east, north, south},
      };
      this.#report({});
    });
  }

  /** Meshes as much as fits between two frames, and goes on in the page's next quiet moment. */
  #mesh(
    steps: Generator<void, WorldSurfaceBatch>,
    before: number,
    done: (batch: WorldSurfaceBatch, meshBuildMs: number) => void,
  ): void {
    const {isActive, isInteracting, isDeferred} = this.#options;
    const started = performance.now();
    for (;;) {
      const step = steps.next();
      const spent = performance.now() - started;
      if (step.done) {
        done(step.value, before + spent);
        return;
      }
      if (isDeferred && spent > SLICE_MS) {
        this.#clock.whenQuiet(() => {
          // A hand on the map comes first; what is meshed so far stays in the cache for the next look.
          if (isActive() && !isInteracting()) this.#attempt(() => this.#mesh(steps, before + spent, done));
        }, NEXT_SLICE_MS);
        return;
      }
    }
  }

  stop(): void {
    this.#clock.stop();
    this.#geometry.destroy();
  }
}

const rounded = (ms: number) => Math.round(ms * 10) / 10;

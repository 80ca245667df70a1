import type {Feature} from 'geojson';
import {tellReady} from '../layer/ready-frame.ts';
import {sourceTileDisjointFromCoverage} from '../map-data/source-tile-coherence.ts';
import type {MapResourceBudget, QualityTier, RendererMap} from '../types.ts';
import {type GroundPlan, isBefore, isSameGround, lodOf, middleOf, planGround} from './ground-plan.ts';
import {RefreshClock} from './refresh-clock.ts';
import type {StandingGround} from './standing-ground.ts';
import type {SurfaceDrawing} from './surface-drawing.ts';
import {type SurfaceReader, surfaceView} from './surface-reader.ts';
import {persistentCanopyRecords, type SurfaceRecord} from './surface-records.ts';
import type {SourceEvent} from './world-source-cache.ts';
import {worldSurfaceGeometryCache, worldSurfaceViewKey, worldSurfaceViewProfile} from './world-surface-cache.ts';
import {worldSurfaceGeometrySteps} from './world-surface-geometry.ts';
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
  #isTroubled = false;
  /** Another look was wished for since this one began. */
  #isOwed = false;
  #hasWarned = false;
  #stats: Record<string, unknown> | null = null;
  /** When the present piece of work began, and the milliseconds of those before it. */
  #started = 0;
  #spent = 0;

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
    if (!isActive() || isInteracting()) return;
    if (this.#clock.isWaiting) {
      this.#isOwed = true;
      return;
    }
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
    this.#isOwed = false;
    this.#spent = 0;
    this.#attempt(() => this.#work(this.#look()));
  }

  /** Nobody has to wait for the ground of this view. */
  isReady(): boolean {
    return this.#isTroubled || this.#options.ground.isReady(this.#map);
  }

  /** A failure leaves the ground that stands for as long as it may be shown. */
  #attempt(work: () => void): void {
    tellReady(
      this.#map,
      () => this.isReady(),
      () => {
        try {
          work();
        } catch (failure) {
          this.#noteFailure(failure);
        }
      },
    );
  }

  #noteFailure(failure: unknown): void {
    const {isShown, onWarning} = this.#options;
    this.#viewKey = '';
    this.#isTroubled = true;
    const drawCalls = Number(isShown());
    this.#report({state: drawCalls ? 'ready' : 'native', drawCalls});
    if (!this.#hasWarned) onWarning(failure);
    this.#hasWarned = true;
  }

  *#look(): Generator<void, void> {
    const map = this.#map;
    const {ground, reader, nativeStreets, isShown} = this.#options;
    if (!isLoaded(map, 'city') || (!nativeStreets && !isLoaded(map, map.getLayer('roads')?.source))) {
      this.#report({state: 'native-streaming', drawCalls: Number(isShown())});
      return;
    }
    const revision = this.#revision;
    const [zoom, bearing, pitch] = [map.getZoom(), map.getBearing(), map.getPitch()];
    const key = worldSurfaceViewKey(map.getCenter(), zoom, bearing, pitch, revision, this.#quality);
    const view = surfaceView(map);
    const hasNewSources = reader.readSources(map, view, revision);
    // What is built now takes its place; a slow machine must not show the flat ground in between.
    if (hasNewSources && ground.accepted) ground.markChanged(false);
    if (key === this.#viewKey && !hasNewSources && ground.isReady(map)) return;

    const isKept = view.nearHorizon && this.#hasHardlyMoved();
    const plan = isKept ? null : yield* planGround(map, reader, view, this.#quality, this.#canopy);
    if (!plan && !isKept) {
      this.schedule();
      return;
    }
    if (plan && !(ground.accepted && isSameGround(plan, ground.accepted) && ground.fills(map))) {
      yield* this.#build(plan, key, revision);
      return;
    }
    if (plan) {
      ground.revise({revision, sourceKey: reader.sourceKey});
      ground.isDirty = revision !== this.#revision; // tiles came while it was read
    }
    this.#isTroubled = false;
    this.#viewKey = key;
    const spent = rounded(this.#workingTime());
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

  *#build({records, centre, profile, ...choice}: GroundPlan, key: string, revision: number): Generator<void, void> {
    const map = this.#map;
    const {ground, reader, regional, relief, pack} = this.#options;
    const {coverage, radius} = choice;
    const sources = {
      revision,
      sourceKey: reader.sourceKey,
      environment: regional ? environmentIn(map, records) : undefined,
    };
    const selectionMs = this.#workingTime();
    const steps = worldSurfaceGeometrySteps([], centre, {
      ...{radius, records, relief, lod: profile.lod},
      ...{clipBounds: coverage, cache: this.#geometry},
    });
    let step = steps.next();
    for (; !step.done; step = steps.next()) {
      yield;
      if (!isBefore(map, coverage)) {
        this.schedule();
        return;
      }
    }
    const batch = step.value;
    const preparationMs = this.#workingTime();
    ground.accept({...choice, ...sources, isEmpty: batch.vertices.length === 0}, pack(batch, coverage));
    ground.isDirty = revision !== this.#revision; // tiles came while it was built
    this.#viewKey = key;
    this.#isTroubled = false;
    map.triggerRepaint();

    const {vertices: _, edges: __, ...counts} = batch;
    const {hits: cacheHits, misses: cacheMisses, bytes: cacheBytes} = this.#geometry.stats();
    const {west, east, north, south} = coverage;
    this.#stats = {
      ...counts,
      ...{state: 'ready', drawCalls: 1, cacheHits, cacheMisses, cacheBytes, radius},
      detail: profile.overview ? 'overview' : 'close',
      meshBuildMs: Math.min(LONGEST_BUILD, rounded(preparationMs - selectionMs)),
      selectionMs: rounded(selectionMs),
      preparationMs: rounded(preparationMs),
      coverage: {west, east, north, south},
    };
    this.#report({});
  }

  // ── Piece by piece ─────────────────────────────────────────────────────────────────────────────────────────────

  /** Does as much as fits between two frames, and goes on in the page's next quiet moment. */
  #work(steps: Generator<void, void>): void {
    const {isActive, isInteracting, isDeferred} = this.#options;
    const started = performance.now();
    this.#started = started;
    while (!steps.next().done) {
      const spent = performance.now() - started;
      if (!isDeferred || spent <= SLICE_MS) continue;
      this.#spent += spent;
      this.#clock.whenQuiet(() => {
        // A hand on the map comes first; what is meshed so far stays in the cache for the next look.
        if (isActive() && !isInteracting()) this.#attempt(() => this.#work(steps));
      }, NEXT_SLICE_MS);
      return;
    }
    if (this.#isOwed) this.schedule();
  }

  /** Milliseconds of the present look, without its pauses. */
  #workingTime(): number {
    return this.#spent + performance.now() - this.#started;
  }

  stop(): void {
    this.#clock.stop();
    this.#geometry.destroy();
  }
}

const rounded = (ms: number) => Math.round(ms * 10) / 10;

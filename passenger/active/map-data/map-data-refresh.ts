/*
 * Finds out whether the server has newer map data and provides the means to show them.
 * `MapDataRefresh` polls the public configuration, compares identities and passes a differing one
 * to `onUpdate`, whose answer becomes the result of `wake`. For a change in place,
 * `mapSourceUpdatePlan` compares two styles and `applyMapSourceUpdates` carries out the plan, with
 * null or false meaning that it cannot be done that way. `MapDataUpdateControl` and
 * `mapViewSnapshot` serve a rebuild that the passenger starts. The caller joins these parts, as
 * the poller itself touches no map.
 */
import type {IControl, StyleSpecification} from 'maplibre-gl';
import {steadyNow} from '../../../shared/steady-clock.ts';
import type {ActiveRideMapConfig, CameraView, RendererMap} from '../types.ts';

export const MAP_DATA_POLL_MS = 300_000;

/** Two configurations with the same identity show the same map data. */
export function mapDataIdentity(config: ActiveRideMapConfig): string {
  // The order of the list is part of the identity. Undefined, an empty string and 0 all become
  // null, so a field that is missing on one side and blank on the other makes no difference.
  return JSON.stringify(
    [
      config.data_freshness?.dataset_version,
      config.vector_url,
      config.building_tiles_url,
      config.direct_osm_tiles_url,
      config.city_buildings_minzoom,
      config.road_details_url,
      config.road_structures_url,
      config.road_structures_revision,
      config.environment_url,
      config.canopy_url,
      config.glyphs_url,
      config.exploration_bounds || config.bounds,
    ].map(value => value || null),
  );
}

/** The same file of bridges and tunnels, also when only its address changed. */
export function sameRoadStructures(previous: ActiveRideMapConfig, next: ActiveRideMapConfig): boolean {
  const [before, after] = [previous.road_structures_url || null, next.road_structures_url || null];
  if (before === after) return true;
  const revision = previous.road_structures_revision ?? '';
  // A revision vouches for the content only if it is sixteen lowercase hex digits. With "/a" and
  // "/b" and no revision the answer is false, as it is when just one side has an address.
  return Boolean(before && after) && /^[a-f0-9]{16}$/.test(revision) && revision === next.road_structures_revision;
}

interface MapDataRefreshOptions {
  getConfig: () => ActiveRideMapConfig;
  isVisible: () => boolean;
  /** True when the new configuration was applied in place. */
  onUpdate: (next: ActiveRideMapConfig) => boolean;
  /** The server's data are the ones on the map. */
  onCurrent: (next: ActiveRideMapConfig) => void;
  onFailure?: () => void;
  request?: (options: {signal: AbortSignal}) => Promise<unknown>;
  now?: () => number;
  setTimer?: (run: () => void, ms: number) => unknown;
  clearTimer?: (timer: unknown) => void;
  intervalMs?: number;
  timeoutMs?: number;
}

/** Asks for new map data every five minutes while its map is seen. It never rebuilds a map by itself. */
export class MapDataRefresh {
  readonly #options: Required<MapDataRefreshOptions>;
  /**
   * When the latest check began, on the clock of `now`, or minus infinity when the next visible
   * wake should ask at once.
   */
  #checkedAt: number;
  /**
   * Goes up with each check and with `stop`, so a check that awaited its answer can tell whether
   * it still counts.
   */
  #revision = 0;
  #running: Promise<boolean> | null = null;
  #abort: AbortController | null = null;
  #timer: unknown = null;
  #stopped = false;

  constructor(options: MapDataRefreshOptions) {
    // The caller's options are spread last, so a key passed explicitly as undefined would replace
    // its default.
    this.#options = {
      onFailure: () => {},
      request: requestPublicConfig,
      now: steadyNow,
      setTimer: (run, ms) => setTimeout(run, ms),
      clearTimer: timer => clearTimeout(timer as ReturnType<typeof setTimeout>),
      intervalMs: MAP_DATA_POLL_MS,
      timeoutMs: 10_000,
      ...options,
    };
    // Construction counts as a check, since the map has just been given its configuration. The
    // first request comes one interval later.
    this.#checkedAt = this.#options.now();
    this.#schedule();
  }

  /** Checks if it is time to, or now with `force`; true when new data were applied in place. */
  wake({force = false} = {}): Promise<boolean> {
    if (this.#stopped) return Promise.resolve(false);
    // Callers during a check share its promise, forced or not, so two requests never overlap.
    if (this.#running) return this.#running;
    const {isVisible, now, intervalMs} = this.#options;
    // Being hidden outweighs `force`. The timer is set again in this branch too, or polling would
    // end with the first wake that declines.
    if (!isVisible() || (!force && now() - this.#checkedAt < intervalMs)) {
      this.#schedule();
      return Promise.resolve(false);
    }
    // `#running` is cleared before the next timer is set, whatever the outcome, so that later
    // wakes can start a new check.
    this.#running = this.#check().finally(() => {
      this.#running = null;
      this.#schedule();
    });
    return this.#running;
  }

  stop(): void {
    this.#stopped = true;
    // Raised before the abort, so the rejection that the abort causes finds itself outdated and
    // reports no failure. A stopped instance cannot be started again.
    this.#revision++;
    this.#abort?.abort();
    this.#options.clearTimer(this.#timer);
    this.#timer = null;
  }

  #schedule(): void {
    // At most one poll timer exists, which is why any path may call this freely.
    if (this.#stopped || this.#timer !== null) return;
    this.#timer = this.#options.setTimer(() => {
      // Forgotten before waking, because `#schedule` does nothing while a timer is noted.
      this.#timer = null;
      void this.wake();
    }, this.#options.intervalMs);
  }

  async #check(): Promise<boolean> {
    const {request, isVisible, getConfig, onCurrent, onUpdate, onFailure, now, setTimer, clearTimer, timeoutMs} =
      this.#options;
    const mine = ++this.#revision;
    const abort = new AbortController();
    this.#abort = abort;
    // Taken at the start, so a failed check waits a full interval like a successful one.
    this.#checkedAt = now();
    let deadline: unknown = null;
    // The race ends at the deadline even if `request` ignores its signal. The abort is there to
    // release the connection.
    const overdue = new Promise<never>((_, reject) => {
      deadline = setTimer(() => {
        abort.abort();
        reject(new Error('No answer about map data'));
      }, timeoutMs);
    });

    try {
      const answer = await Promise.race([request({signal: abort.signal}), overdue]);
      if (mine !== this.#revision) return false; // stopped meanwhile
      if (!isVisible()) {
        this.#checkedAt = Number.NEGATIVE_INFINITY; // the next wake asks at once
        return false;
      }
      const next = usableConfig(answer);
      // The callbacks run inside the `try`, so an exception from `onUpdate` or `onCurrent` is
      // reported through `onFailure` as well.
      if (mapDataIdentity(next) !== mapDataIdentity(getConfig())) return onUpdate(next);
      onCurrent(next);
      return false;
    } catch {
      if (mine === this.#revision) onFailure();
      return false;
    } finally {
      clearTimer(deadline);
      // Lets go of the controller only if it is still this check's own.
      if (this.#abort === abort) this.#abort = null;
    }
  }
}

async function requestPublicConfig({signal}: {signal: AbortSignal}): Promise<unknown> {
  const answer = await fetch('/api/public/config', {signal, cache: 'no-store', credentials: 'same-origin'});
  if (!answer.ok) throw new Error(`Map data check: ${answer.status}`);
  return answer.json();
}

function usableConfig(answer: unknown): ActiveRideMapConfig {
  const config = (answer as {active_ride_map?: Partial<ActiveRideMapConfig>} | null)?.active_ride_map;
  // Throwing here makes an answer without a basemap address a failed check, so it never reaches
  // `onUpdate`.
  if (!config || typeof config.vector_url !== 'string' || !config.vector_url) throw new Error('No map configuration');
  return config as ActiveRideMapConfig;
}

interface SourceUpdate {
  id: string;
  previous: string;
  next: string;
}

/** The vector addresses that turn one style into the other, or null when more than addresses changed. */
export function mapSourceUpdatePlan(
  previous: StyleSpecification | null | undefined,
  next: StyleSpecification | null | undefined,
): SourceUpdate[] | null {
  if (!previous?.sources || !next?.sources || topology(previous) !== topology(next)) return null;
  const ids = Object.keys(previous.sources);
  // Equal counts, together with finding every earlier id in the next style, prove that both hold
  // the same sources.
  if (ids.length !== Object.keys(next.sources).length) return null;

  const plan: SourceUpdate[] = [];
  for (const id of ids) {
    const before = previous.sources[id];
    const after = next.sources[id];
    if (!before || !after) return null;
    if (before.type !== 'vector' || after.type !== 'vector') {
      // The comparison is textual, so the same fields in another order count as a change and give
      // null.
      if (JSON.stringify(before) !== JSON.stringify(after)) return null;
      continue;
    }
    const {url: from, ...restBefore} = before;
    const {url: to, ...restAfter} = after;
    if (JSON.stringify(restBefore) !== JSON.stringify(restAfter)) return null;
    // Comes before the type check so that vector sources without a `url` on both sides pass as
    // unchanged.
    if (from === to) continue;
    if (typeof from !== 'string' || typeof to !== 'string') return null;
    plan.push({id, previous: from, next: to});
  }
  return plan;
}

function topology({layers}: StyleSpecification): string {
  // Paint and layout are left out, so styles that differ just there still yield a plan, and the
  // plan does not mention the difference.
  return JSON.stringify(
    layers.map((layer: Record<string, unknown>) =>
      ['id', 'type', 'source', 'source-layer', 'filter', 'minzoom', 'maxzoom'].map(field => layer[field] ?? null),
    ),
  );
}

interface ReaddressableSource {
  setUrl(url: string): unknown;
}

/** All addresses or none: a swap that fails takes the earlier ones back. */
export function applyMapSourceUpdates(
  map: {getSource(id: string): unknown},
  plan: readonly SourceUpdate[] | null,
): boolean {
  if (!plan) return false;
  const swaps = plan.map(update => ({...update, source: map.getSource(update.id) as ReaddressableSource | undefined}));
  // All sources are checked before the first is touched, so a missing one needs no way back.
  if (swaps.some(({source}) => typeof source?.setUrl !== 'function')) return false;

  const changed: typeof swaps = [];
  try {
    for (const swap of swaps) {
      swap.source?.setUrl(swap.next);
      // Noted after `setUrl` returns, so the list holds the swaps that went through and have to be
      // reversed.
      changed.push(swap);
    }
    return true;
  } catch {
    for (const {source, previous} of changed.reverse()) {
      try {
        source?.setUrl(previous);
      } catch {
        // The update button, which comes next, rebuilds the whole map.
      }
    }
    return false;
  }
}

type CameraReadings = Pick<RendererMap, 'getCenter' | 'getZoom' | 'getPitch' | 'getBearing'> &
  Partial<Pick<RendererMap, 'getRoll' | 'getPadding'>>;

/** The camera as a rebuilt map can open with it. */
export function mapViewSnapshot(map: CameraReadings): CameraView | null {
  const {lng, lat} = map.getCenter();
  const view = {zoom: map.getZoom(), pitch: map.getPitch(), bearing: map.getBearing()};
  // `Number.isFinite` is also false for undefined and for numeric strings, so nothing but real
  // numbers gets through.
  if (![lng, lat, ...Object.values(view)].every(Number.isFinite)) return null;
  // Roll and padding are optional in the renderer, and an unusable roll is left out rather than
  // spoiling the view. A roll of 0 is kept.
  const roll = map.getRoll?.();
  const padding = map.getPadding?.();
  return {
    center: [lng, lat],
    ...view,
    ...(roll !== undefined && Number.isFinite(roll) && {roll}),
    ...(padding && {
      padding: {
        top: padding.top ?? 0,
        bottom: padding.bottom ?? 0,
        left: padding.left ?? 0,
        right: padding.right ?? 0,
      },
    }),
  };
}

/** Offers to rebuild the map with newer data; busy until that is done. */
export class MapDataUpdateControl implements IControl {
  #element: HTMLElement | null = null;
  readonly #onApply: () => unknown;
  readonly #page: Document;

  constructor(onApply: () => unknown, page: Document = document) {
    this.#onApply = onApply;
    this.#page = page;
  }

  onAdd(): HTMLElement {
    const element = this.#page.createElement('div');
    element.className = 'maplibregl-ctrl maplibregl-ctrl-group mobility-map-update';
    const button = this.#page.createElement('button');
    button.type = 'button';
    button.textContent = 'Обнови картата';
    button.title = 'Налични са нови картни данни. Курсът и позицията се запазват.';
    button.addEventListener('click', () => this.#apply(button));
    element.append(button);
    this.#element = element;
    return element;
  }

  onRemove(): void {
    this.#element?.remove();
    this.#element = null;
  }

  async #apply(button: HTMLButtonElement): Promise<void> {
    if (button.disabled) return;
    button.disabled = true;
    button.setAttribute('aria-busy', 'true');
    try {
      // Awaiting covers plain and asynchronous callbacks alike. A failure is logged and the button
      // is freed, so the passenger can try again.
      await this.#onApply();
    } catch (failure) {
      console.warn('Map data update:', failure);
    } finally {
      button.disabled = false;
      button.removeAttribute('aria-busy');
    }
  }
}

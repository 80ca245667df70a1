import {type LostData, recoverLostData} from '../map-data/lost-data.ts';
import {
  applyMapSourceUpdates,
  MapDataRefresh,
  MapDataUpdateControl,
  mapSourceUpdatePlan,
  mapViewSnapshot,
  sameRoadStructures,
} from '../map-data/map-data-refresh.ts';
import {whenSlowAnswerMoves} from '../map-data/slow-answers.ts';
import {navigationStyle} from '../style/style.ts';
import type {ActiveRideMapConfig, RendererMap} from '../types.ts';
import type {MapScene} from './map-scene.ts';
import {whenOnlineAgain} from './page-signals.ts';

/**
 * Data for a map that stays open: what failed to come is asked for again, and newer data are shown in place where only
 * addresses change, else at the passenger's tap.
 */
export class MapData {
  readonly #scene: MapScene;
  #refresh: MapDataRefresh | null = null;
  #lost: LostData | null = null;
  #control: MapDataUpdateControl | null = null;
  #pending: ActiveRideMapConfig | null = null;

  constructor(scene: MapScene) {
    this.#scene = scene;
  }

  /** From the map's first moment until `signal`. */
  recover(map: RendererMap, signal: AbortSignal): void {
    const scene = this.#scene;
    const lost = recoverLostData(map, () => scene.map === map && scene.isVisible());
    this.#lost = lost;
    signal.addEventListener('abort', lost.stop);
    whenOnlineAgain(lost.reconnected, signal);
    whenSlowAnswerMoves(lost.moved, signal);
  }

  /** Part of what the view needs is not there. */
  get missing(): boolean {
    return this.#lost?.missing ?? false;
  }

  /** What is asked for again must not come from a store that may have kept a useless answer. */
  get asksAgain(): boolean {
    return this.#lost?.asking ?? false;
  }

  watch(config: ActiveRideMapConfig): void {
    const scene = this.#scene;
    this.#refresh?.stop();
    this.#refresh = new MapDataRefresh({
      getConfig: () => scene.config ?? config,
      isVisible: () => !scene.destroyed && scene.loaded && scene.isVisible(),
      onUpdate: next => this.offerMapData(next),
      onCurrent: () => this.clearMapDataControl(),
    });
  }

  /** The map is seen: what is due is asked for. */
  wake(): void {
    this.#lost?.wake();
    void this.#refresh?.wake();
  }

  stop(): void {
    this.#refresh?.stop();
    this.#refresh = null;
    this.#lost = null;
    this.clearMapDataControl();
  }

  /** True when the newer data are on the map already. */
  offerMapData(next: ActiveRideMapConfig): boolean {
    const scene = this.#scene;
    const {map, config, layers, geography} = scene;
    if (!map || !config || !scene.loaded) return false;
    if (this.#isSameMap(config, next)) {
      const {appearance} = scene.options;
      const plan = mapSourceUpdatePlan(navigationStyle(config, {appearance}), navigationStyle(next, {appearance}));
      if (applyMapSourceUpdates(map, plan)) {
        if (plan?.length === 0) this.#lost?.refresh(); // newer data under the old addresses
        scene.config = {...config, ...next};
        geography.geographyAvailable = false;
        this.clearMapDataControl();
        const moved = config.canopy_url !== next.canopy_url || config.environment_url !== next.environment_url;
        if (moved) layers.reloadEnvironment();
        return true;
      }
    }
    this.#pending = next;
    if (!this.#control) {
      this.#control = new MapDataUpdateControl(() => this.#apply());
      map.addControl(this.#control, 'bottom-left');
    }
    return false;
  }

  #isSameMap(config: ActiveRideMapConfig, next: ActiveRideMapConfig): boolean {
    const {passenger, regional} = this.#scene;
    const area = ({exploration_bounds, bounds}: ActiveRideMapConfig) => JSON.stringify(exploration_bounds || bounds);
    return (
      !regional.showsOverview &&
      (!passenger || sameRoadStructures(config, next)) &&
      config.glyphs_url === next.glyphs_url &&
      area(config) === area(next) &&
      (!regional.coverage || config.direct_osm_tiles_url === next.direct_osm_tiles_url)
    );
  }

  #apply(): Promise<unknown> | undefined {
    const scene = this.#scene;
    const config = this.#pending;
    if (!config || !scene.map || !scene.isVisible()) return undefined;
    scene.retry({config, view: mapViewSnapshot(scene.map)});
    return scene.ready;
  }

  clearMapDataControl(): void {
    const {map} = this.#scene;
    if (this.#control && map?.hasControl(this.#control)) map.removeControl(this.#control);
    this.#control = null;
    this.#pending = null;
  }
}

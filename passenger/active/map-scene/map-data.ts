import {
  applyMapSourceUpdates,
  MapDataRefresh,
  MapDataUpdateControl,
  mapSourceUpdatePlan,
  mapViewSnapshot,
  sameRoadStructures,
} from '../map-data/map-data-refresh.ts';
import {navigationStyle} from '../style/style.ts';
import type {ActiveRideMapConfig} from '../types.ts';
import type {MapScene} from './map-scene.ts';

/** Newer map data for a map that stays open: in place where only addresses change, else at the passenger's tap. */
export class MapData {
  readonly #scene: MapScene;
  #refresh: MapDataRefresh | null = null;
  #control: MapDataUpdateControl | null = null;
  #pending: ActiveRideMapConfig | null = null;

  constructor(scene: MapScene) {
    this.#scene = scene;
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

  /** Checks only when it is time to. */
  wake(): void {
    void this.#refresh?.wake();
  }

  stop(): void {
    this.#refresh?.stop();
    this.#refresh = null;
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

import {loadOnce} from '../map-scene/load-once.ts';
import type {MapScene} from '../map-scene/map-scene.ts';
import type {DisplayMode, FlatMap, RendererMap} from '../types.ts';

const loadPhotographs = () => import('./satellite.ts');

/**
 * Whether a passenger's map lies on photographs. They are flat, so the map is too for as long as they show; the wish
 * for them outlives a retry and the change to the flat map.
 */
export class PhotoMode {
  readonly #scene: MapScene;
  readonly #load: typeof loadPhotographs;
  /** The passenger wants them. */
  satelliteEnabled = false;
  /** They are on the map. */
  satelliteActive = false;
  /** What the present request is for. */
  satelliteMap: RendererMap | FlatMap | null = null;
  /** Aborting it takes the photographs off. */
  satelliteController: AbortController | null = null;
  satellitePending: Promise<void> | undefined;
  /** Comes back when they are switched off. */
  satelliteReturnMode: DisplayMode | null = null;

  constructor(scene: MapScene, load = loadPhotographs) {
    this.#scene = scene;
    this.#load = load;
  }

  setSatellite(enabled: boolean, {restoreMode = true} = {}): Promise<void> | undefined {
    const scene = this.#scene;
    const {options, passenger, driver, destroyed} = scene;
    if (destroyed || !passenger || driver) return undefined;
    const map = scene.loaded ? (scene.map ?? scene.flatMap) : scene.flatMap;
    const live = this.satelliteController?.signal.aborted === false;
    if (enabled && this.satelliteEnabled && map === this.satelliteMap && live) return this.satellitePending;

    if (enabled && !this.satelliteEnabled) this.satelliteReturnMode = scene.getDisplayMode();
    const wereThere = this.satelliteActive;
    this.leaveMap();
    const attachment = new AbortController();
    this.satelliteController = enabled ? attachment : null;
    this.satelliteEnabled = enabled;
    this.satelliteMap = enabled ? map : null;
    options.onSatelliteChange?.(enabled);
    options.onStatus('satellite', '');
    if (wereThere) this.#regrade();

    if (!enabled) {
      const mode = this.satelliteReturnMode;
      this.satelliteReturnMode = null;
      return restoreMode && mode === '3d' && !scene.flatMap ? scene.setDisplayMode('3d', {persist: false}) : undefined;
    }
    if (scene.displayMode !== '2d') void scene.setDisplayMode('2d', {persist: false});
    if (!map || attachment.signal.aborted) return undefined; // the start asks again once there is a map
    this.satellitePending = this.#attach(attachment.signal);
    return this.satellitePending;
  }

  /** The passenger picks how the map is drawn: photographs make room for 3D, and a flat map stays flat after them. */
  noteDisplayMode(mode: DisplayMode, persist: boolean): void {
    if (!this.satelliteEnabled) return;
    if (mode === '3d') void this.setSatellite(false, {restoreMode: false});
    else if (persist) this.satelliteReturnMode = '2d';
  }

  /** The map goes, and the photographs with it. */
  leaveMap(): void {
    this.satelliteController?.abort();
    this.satelliteActive = false;
    this.satelliteMap = null;
    this.satellitePending = undefined;
  }

  /** A new map stands. */
  replay(): void {
    if (this.satelliteEnabled) void this.setSatellite(true);
  }

  async #attach(signal: AbortSignal): Promise<void> {
    const scene = this.#scene;
    const {onSatelliteChange, onStatus} = scene.options;
    try {
      const [{attachSatellite}] = await Promise.all([loadOnce(this.#load), this.#flat(signal)]);
      if (signal.aborted) return;
      const {map, flatMap} = scene;
      attachSatellite({map, flatMap, signal, onCoverage: label => onSatelliteChange?.(true, label)});
      this.satelliteActive = true;
      this.#regrade();
    } catch (failure) {
      if (signal.aborted) return;
      console.warn('Photographs:', failure);
      void this.setSatellite(false);
      onStatus('satellite', 'Сателитната снимка не се зареди. Можеш да опиташ отново.');
    }
  }

  /** A camera that still lies down would ask for tiles as far as the horizon. */
  #flat(signal: AbortSignal): Promise<void> | undefined {
    const {map, rendering} = this.#scene;
    if (!map || !rendering.liesDown) return undefined;
    return new Promise(resolve => {
      map.once('moveend', () => resolve());
      signal.addEventListener('abort', () => resolve(), {once: true});
    });
  }

  /** Names and route have a look of their own over photographs. */
  #regrade(): void {
    const {look, map, flatMap, route} = this.#scene;
    look.syncPassengerDetail();
    map?.triggerRepaint();
    if (flatMap) route.updateFlatPassengerRoute();
  }
}

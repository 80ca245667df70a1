import type {FirstIdle, RendererMap} from '../types.ts';
import type {MapScene} from './map-scene.ts';

/** One painted feature of these proves that the city is drawn. */
const BASE = ['roads', 'roads-provider', 'roads-startup', 'building-flat', 'building-flat-startup', 'water', 'land'];
/** Where a few small looks find the city without searching the whole view; shares of width and height. */
const SPOTS = [
  [0.5, 0.5],
  [0.28, 0.3],
  [0.72, 0.3],
  [0.28, 0.72],
  [0.72, 0.72],
] as const;

/** Whether the city can be seen. */
export class Geography {
  readonly #scene: MapScene;
  /** It was seen; every start and every change of data asks anew. */
  geographyAvailable = false;
  /** The present map was last reported as ready, and not as incomplete since. */
  statusReady = false;
  /** The first of it is on its way, and the line belongs to it alone: what the map can do without comes after it. */
  awaited = false;
  readonly firstIdle: Promise<FirstIdle>;
  noteFirstIdle: (state: FirstIdle) => void = () => {};

  constructor(scene: MapScene) {
    this.#scene = scene;
    this.firstIdle = new Promise(resolve => {
      this.noteFirstIdle = resolve; // later calls change nothing
    });
  }

  hasGeography(allowFullQuery = true): boolean {
    const {map, loaded, gestures, regional} = this.#scene;
    if (!loaded || !map || regional.curtained) return false;
    if (this.geographyAvailable) return true;
    this.geographyAvailable = this.paintedGeography(map, allowFullQuery && !gestures.mapGestureActive);
    if (this.geographyAvailable) map.triggerRepaint(); // what waits for a painted city comes with that frame
    return this.geographyAvailable;
  }

  paintedGeography(map: RendererMap, allowFullQuery = true): boolean {
    const layers = BASE.filter(id => map.getLayer(id));
    if (layers.length === 0) return false;
    const {element, passenger, driver} = this.#scene;
    const [width, height] = [element?.clientWidth ?? 0, element?.clientHeight ?? 0];
    if (passenger && !driver && width > 0 && height > 0) {
      const reach = Math.round(Math.max(24, 0.09 * Math.min(width, height)));
      const hit = SPOTS.some(([x, y]) => {
        const [left, top] = [x * width, y * height];
        const box: [[number, number], [number, number]] = [
          [left - reach, top - reach],
          [left + reach, top + reach],
        ];
        return map.queryRenderedFeatures(box, {layers}).length > 0;
      });
      if (hit || !allowFullQuery) return hit;
    }
    return map.queryRenderedFeatures({layers}).length > 0;
  }

  hasBaseLayers(map: RendererMap): boolean {
    return BASE.some(id => map.getLayer(id));
  }
}

import type {RendererMap} from '../types.ts';
import type {MapScene} from './map-scene.ts';

export interface GestureWatch {
  /** This map still belongs to the scene's present start. */
  isCurrent(): boolean;
  /** The hands and the camera have come to rest. */
  afterSettle(): void;
  /** After every end of a camera move, the scene's own included. */
  onMoveEnd(event: unknown): void;
}

/** Watches the hands on the map: a drag ends following, and costly preparation waits until they rest. */
export class MapGestures {
  readonly #scene: MapScene;
  /** Where a finger that is down touched the canvas; the follow camera never jumps under it. */
  origin: {x: number; y: number} | null = null;
  /** From the first touch until everything has come to rest. */
  active = false;
  /** The renderer moves under a hand. */
  moving = false;

  constructor(scene: MapScene) {
    this.#scene = scene;
  }

  attach(map: RendererMap, _canvas: HTMLCanvasElement, {onMoveEnd}: GestureWatch): void {
    map.on('moveend', onMoveEnd);
  }

  /** Forgets every pointer and gesture of the present map. */
  reset(): void {
    this.origin = null;
    this.active = false;
    this.moving = false;
    this.#scene.rendering.cancelRasterRestore();
  }
}

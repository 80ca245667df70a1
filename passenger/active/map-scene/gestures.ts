import type {MapEventType} from 'maplibre-gl';
import {PASSENGER_CITY_DETAIL_PREP_ZOOM} from '../appearance/scene-detail.ts';
import type {FlatMap, RendererMap, ScreenPoint} from '../types.ts';
import type {MapScene} from './map-scene.ts';

const DRAG = 5; // px; less is a tap
/** ms from the last touch until work goes on; the first close view of the city is worth a shorter rest. */
const SETTLE = {usual: 180, firstCloseView: 90};
const STARTS = [
  'movestart',
  'zoomstart',
  'rotatestart',
  'pitchstart',
  'dragstart',
] as const satisfies (keyof MapEventType)[];

interface GestureWatch {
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
  gestureOrigin: ScreenPoint | null = null;
  /** From the first touch until everything has come to rest. */
  mapGestureActive = false;
  /** The renderer moves under a hand. */
  rasterGestureActive = false;

  /** Where each finger that is down touched the canvas, in their order. */
  readonly #fingers = new Map<number, ScreenPoint>();
  #settling: ReturnType<typeof setTimeout> | undefined;
  #flatMap: FlatMap | null = null;

  constructor(scene: MapScene) {
    this.#scene = scene;
  }

  /** Fingers drag, turn or stretch the map at this moment. */
  get inHand(): boolean {
    return this.rasterGestureActive && this.#fingers.size > 0;
  }

  attachCameraInput(
    map: RendererMap,
    canvas: HTMLCanvasElement,
    {isCurrent, afterSettle, onMoveEnd}: GestureWatch,
  ): void {
    const scene = this.#scene;
    const {rendering, frames} = scene;
    const attached = new AbortController();
    const {signal} = attached;

    const pausePreparation = () => {
      clearTimeout(this.#settling);
      this.#settling = undefined;
      rendering.cancelRasterRestore();
      this.mapGestureActive = true;
    };
    const settle = () => {
      const busy =
        !this.mapGestureActive || this.rasterGestureActive || this.#fingers.size > 0 || this.#settling !== undefined;
      if (busy || !isCurrent()) return;
      this.#settling = setTimeout(() => {
        this.#settling = undefined;
        if (!isCurrent()) return;
        if (map.isMoving()) {
          settle(); // the map still glides on
          return;
        }
        this.mapGestureActive = false;
        scene.layers.scheduleAll();
        rendering.scheduleRasterRestore();
        afterSettle();
        map.triggerRepaint();
      }, this.#rest(map));
    };
    const endMove = () => {
      if (!isCurrent() || !this.rasterGestureActive) return;
      this.rasterGestureActive = false;
      frames.window.reset();
      settle();
    };

    const lift = ({pointerId}: PointerEvent) => {
      if (!isCurrent() || !this.#fingers.delete(pointerId)) return;
      this.gestureOrigin = this.#fingers.values().next().value ?? null;
      settle();
    };
    const quiet = {passive: true, signal};
    canvas.addEventListener(
      'pointerdown',
      ({pointerId, button, clientX: x, clientY: y}) => {
        if (!isCurrent() || button > 2) return;
        this.gestureOrigin = {x, y};
        this.#fingers.set(pointerId, this.gestureOrigin);
        pausePreparation();
      },
      quiet,
    );
    canvas.addEventListener(
      'pointermove',
      ({pointerId, clientX, clientY}) => {
        const from = this.#fingers.get(pointerId);
        if (!from || !scene.camera.follow || !isCurrent()) return;
        if (Math.hypot(clientX - from.x, clientY - from.y) > DRAG) scene.stopFollow(true);
      },
      quiet,
    );
    // On the window, since a finger may leave the map before it is lifted.
    for (const name of ['pointerup', 'pointercancel'] as const) {
      window.addEventListener(name, lift, {...quiet, capture: true});
    }
    window.addEventListener(
      'blur',
      () => {
        if (!isCurrent()) return;
        this.#fingers.clear();
        this.gestureOrigin = null;
        if (!map.isMoving()) endMove();
        settle();
      },
      {signal},
    );

    for (const name of STARTS) {
      map.on(name, event => {
        if (!isCurrent()) return;
        rendering.cancelRasterRestore();
        if (!('originalEvent' in event && event.originalEvent) || this.rasterGestureActive) return; // the scene's own move
        pausePreparation();
        this.rasterGestureActive = true;
        scene.camera.handTakesOver();
        frames.window.reset();
        scene.stopFollow(true);
      });
    }
    map.on('moveend', event => {
      endMove();
      onMoveEnd(event);
    });
    map.once('remove', () => {
      attached.abort();
      this.resetMapInput(); // a finger that is still down is lifted unheard
    });
  }

  #rest(map: RendererMap): number {
    const {passenger, look} = this.#scene;
    const first = passenger && !look.cityDetailBlend.prepared && this.#scene.canRenderCloseCity();
    return first && map.getZoom() >= PASSENGER_CITY_DETAIL_PREP_ZOOM ? SETTLE.firstCloseView : SETTLE.usual;
  }

  /** The flat map's own gestures end following too. */
  watchFlat(flatMap: FlatMap): void {
    if (this.#flatMap === flatMap) return;
    this.#flatMap = flatMap;
    const scene = this.#scene;
    flatMap.on('dragstart', () => scene.stopFollow());
    flatMap.on('zoomstart', () => {
      if (!scene.camera.flatCameraUpdate) scene.stopFollow();
    });
    flatMap.on('unload', () => {
      if (this.#flatMap === flatMap) this.#flatMap = null;
    });
  }

  /** Forgets every pointer and gesture of the present map. */
  resetMapInput(): void {
    this.#fingers.clear();
    this.gestureOrigin = null;
    clearTimeout(this.#settling);
    this.#settling = undefined;
    this.mapGestureActive = false;
    this.rasterGestureActive = false;
  }
}

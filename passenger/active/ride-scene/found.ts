import {mapMotion, reduced} from '../map-scene/motion.ts';
import type {Easing} from '../types.ts';
import {frameLoop} from './frame-loop.ts';
import type {Scene} from './scene.ts';

const HOLD = 4000; // ms; then the road shows, whatever is still missing
const READY = 2000; // ms that a framed taxi waits for its map
const LATE_ROAD = 2000; // ms within which a road still draws itself from the car
const SMALL = 0.92; // the car's size when it is found

/** A driver has accepted: the road draws itself from the car to the pickup, whose flag springs up at its end. */
export class FoundBeat {
  readonly #scene: Scene;
  /** The road ahead of the car is not drawn yet, and the flag lies down. */
  #holds = false;
  #limit: ReturnType<typeof setTimeout> | undefined;
  /** Times of `performance.now()`; 0 for none. */
  #showBy = 0;
  #roadBy = 0;
  #settle: {start: number; duration: number; curve: Easing} | null = null;
  #stopSettle: (() => void) | null = null;

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  /** Another assignment. */
  forget(): void {
    this.#showBy = 0;
    this.#roadBy = 0;
    this.#stopSettle?.();
    this.#settle = null;
  }

  destroy(): void {
    clearTimeout(this.#limit);
    this.forget();
    this.#scene.route.endReveal();
  }

  hold(on: boolean): void {
    const {route, layers} = this.#scene;
    clearTimeout(this.#limit);
    if (on && !reduced()) {
      this.#holds = true;
      route.holdFlag();
      this.holdRoad();
      this.#limit = setTimeout(() => {
        if (!this.#holds || this.#scene.destroyed) return;
        this.#holds = false;
        this.#scene.revealRoute();
      }, HOLD);
      return;
    }
    if (!this.#holds) return;
    this.#holds = false;
    layers.routeMotion?.endReveal();
    route.popFlag({animate: false});
  }

  /** Also keeps a road back that arrives meanwhile. */
  holdRoad(): void {
    const {routeMotion} = this.#scene.layers;
    if (this.#holds && routeMotion?.ready() && !routeMotion.revealing()) routeMotion.hold();
  }

  /** A new renderer map has a new flag. */
  holdAgain(): void {
    if (this.#holds) this.#scene.route.holdFlag();
  }

  // ── The reveal ─────────────────────────────────────────────────────────────────────────────────────────────────

  /** The taxi is in view. */
  framed(): void {
    const ready = this.#scene.geography.statusReady;
    this.#showBy = ready ? 0 : performance.now() + READY;
    if (ready) this.#reveal();
  }

  /** The map is ready. */
  ready(): void {
    const due = performance.now() <= this.#showBy;
    this.#showBy = 0;
    if (due && this.#scene.taxi.framed && !this.#scene.destroyed) this.#reveal();
  }

  #reveal(): void {
    const scene = this.#scene;
    const {ride, route, layers, content} = scene;
    if (ride?.status !== 'assigned') return;
    clearTimeout(this.#limit);
    this.#holds = false;
    this.#settleCar();
    content.flag?.collapseRing();
    if (route.coordinates.length > 1) {
      scene.revealRoute();
      return;
    }
    const motion = mapMotion();
    if (reduced() || !motion.allows('reveal') || !content.target) {
      layers.routeMotion?.endReveal();
      route.popFlag({animate: false});
      return;
    }
    this.#roadBy = performance.now() + LATE_ROAD;
    route.awaitRoad(LATE_ROAD, () => {
      if (!this.#roadBy || scene.destroyed) return;
      this.#roadBy = 0;
      layers.routeMotion?.endReveal();
      route.popFlag();
    });
  }

  /** The map has a road again. */
  noteRoad(): void {
    if (!this.#roadBy || this.#scene.route.coordinates.length < 2) return;
    const due = performance.now() <= this.#roadBy;
    this.#roadBy = 0;
    if (due) this.#scene.revealRoute();
  }

  // ── The car grows to its size ──────────────────────────────────────────────────────────────────────────────────

  #settleCar(): void {
    const scene = this.#scene;
    const {map} = scene;
    const motion = mapMotion();
    const duration = motion.ms('land');
    if (!map || reduced() || !motion.allows('reveal') || !(duration > 0)) return;
    const settle = {start: performance.now(), duration, curve: motion.curve('land')};
    this.#settle = settle;
    this.#stopSettle?.();
    this.#stopSettle = frameLoop(() => {
      if (scene.destroyed || scene.map !== map || this.#settle !== settle) return false;
      if (performance.now() - settle.start >= duration) this.#settle = null;
      map.triggerRepaint();
      return this.#settle !== null;
    });
  }

  settleScale(now = performance.now()): number {
    if (!this.#settle) return 1;
    const {start, duration, curve} = this.#settle;
    return SMALL + (1 - SMALL) * curve(Math.min(1, Math.max(0, (now - start) / duration)));
  }
}

import {mapResourceBudget} from '../cost/map-resource-budget.ts';
import type {MapReplacement} from '../types.ts';
import {passengerLocale} from './map-marks.ts';
import type {MapScene} from './map-scene.ts';
import {announceCameraMotion} from './page-signals.ts';
import {startMap} from './start.ts';
import {tearDown} from './tear-down.ts';

/** How long a screen must stand before the detailed car is fetched for what comes next. */
const CAR_AHEAD: Record<string, number> = {'s-options': 600, 's-searching': 1300};
const DRAWN_WITHIN = 1000; // ms

/** The life of a map's screen: shown, covered, resized, built anew and ended. */
export class Lifecycle {
  readonly #scene: MapScene;
  /** Ends with the scene. */
  readonly #listening = new AbortController();
  #starting: AbortController | null = null;
  /** Lets those go on who have waited for a lost map. */
  #resume: ((next: MapScene | Promise<MapScene>) => void) | null = null;
  #sizes: ResizeObserver | null = null;
  #size = '';
  #resizeFrame = 0;

  constructor(scene: MapScene) {
    this.#scene = scene;
    const {signal} = this.#listening;
    document.addEventListener('themechange', event => scene.setTheme((event as CustomEvent).detail), {signal});
    if (passengerLocale()) {
      document.addEventListener('passenger-language-change', () => scene.applyLocale(), {signal});
    }
    document.addEventListener('visibilitychange', () => (document.hidden ? scene.suspend() : scene.resize()), {signal});
    if (scene.passenger && !scene.driver) {
      announceCameraMotion(scene, signal);
      document.addEventListener('screenchange', event => this.#fetchCarAhead((event as CustomEvent).detail), {signal});
    }
    this.#watchSize();
  }

  // ── Start, again and end ───────────────────────────────────────────────────────────────────────────────────────

  start(replacement: MapReplacement | null): Promise<MapScene> {
    this.#starting?.abort();
    this.#starting = new AbortController();
    this.#scene.generation++;
    return startMap(this.#scene, this.#starting.signal, replacement);
  }

  /** The graphics are gone until the map is built anew; what is asked of it meanwhile waits for that. */
  interrupt(): void {
    this.#scene.loaded = false;
    this.#scene.ready = new Promise(resolve => {
      this.#resume = resolve;
    });
  }

  retry(replacement: MapReplacement | null): void {
    const scene = this.#scene;
    if (scene.destroyed) return;
    scene.camera.keepView(replacement?.view);
    this.#leaveMap();
    scene.resourceBudget.destroy();
    scene.resourceBudget = mapResourceBudget({maxBytes: scene.resourceProfile.coldBytes});
    scene.ready = this.start(replacement);
    this.#resume?.(scene.ready);
    this.#resume = null;
  }

  destroy(): void {
    const scene = this.#scene;
    if (scene.destroyed) return;
    scene.destroyed = true;
    this.#listening.abort();
    cancelAnimationFrame(this.#resizeFrame);
    this.#sizes?.disconnect();
    this.#leaveMap();
    scene.resourceBudget.destroy();
    this.#resume?.(scene);
  }

  /**
   * Everything that belongs to the present map goes, in the order in which one part leans on another. What the scene
   * shows is kept for the next map.
   */
  #leaveMap(): void {
    const scene = this.#scene;
    this.#starting?.abort();
    scene.data.stop();
    scene.rendering.leaveMap();
    scene.suspend();
    tearDown(scene);
    scene.flatMap?.remove();
    scene.flatMap = null;
  }

  // ── Seen or not ────────────────────────────────────────────────────────────────────────────────────────────────

  /** Frames ask for it, so it reads no layout. */
  isVisible(): boolean {
    const {covered, element} = this.#scene;
    return !covered && !document.hidden && element !== null && !element.hidden && element.checkVisibility();
  }

  setCovered(value: boolean): void {
    const scene = this.#scene;
    const covered = Boolean(value);
    if (covered === scene.covered) return;
    scene.covered = covered;
    if (covered) scene.suspend();
    else scene.resize();
  }

  /** A map that nobody sees works on nothing; its car stands at its newest place. */
  suspend(): void {
    const {camera, gestures, car, rendering, route, look, frames, destroyed} = this.#scene;
    camera.cancelInsetEase();
    gestures.resetMapInput();
    rendering.cancelRasterRestore();
    if (destroyed || !this.#scene.isVisible()) {
      route.forgetPresentation();
      look.suspend();
    }
    frames.window.pause();
    car.suspend();
  }

  resize(): void {
    const scene = this.#scene;
    const {map, flatMap, camera, car, layers, data, passenger, driver, options} = scene;
    if (scene.destroyed) return;
    const visible = scene.isVisible();
    if (options.bookingMap && !visible) return;
    if (visible && scene.loaded && camera.follow && car.pose) {
      map?.stop(); // it aims at a frame of the old size
      camera.cameraTransitionUntil = 0;
    }
    map?.resize();
    flatMap?.invalidateSize();
    if (!visible) return;

    if (passenger && !driver) camera.measureContainer();
    data.wake();
    layers.refreshData();
    car.settle();
    if (!car.pose) return;
    scene.renderPose();
    scene.updateRoute();
  }

  /** The next drawn frame, or a second where none is drawn. */
  whenRendered(): Promise<void> {
    const {destroyed, loaded, map} = this.#scene;
    if (destroyed || !loaded || !map) return Promise.resolve();
    return new Promise(resolve => {
      const done = () => {
        clearTimeout(timer);
        map.off('render', done);
        resolve();
      };
      const timer = setTimeout(done, DRAWN_WITHIN);
      map.once('render', done);
      map.triggerRepaint();
    });
  }

  #watchSize(): void {
    const scene = this.#scene;
    const {element} = scene;
    if (!element || typeof ResizeObserver === 'undefined') return;
    this.#sizes = new ResizeObserver(reports => {
      const {width = 0, height = 0} = reports.findLast(({target}) => target === element)?.contentRect ?? {};
      const size = `${Math.round(width)}:${Math.round(height)}`;
      if (!(width > 0 && height > 0) || size === this.#size || scene.destroyed) return;
      this.#size = size;
      cancelAnimationFrame(this.#resizeFrame);
      this.#resizeFrame = requestAnimationFrame(() => scene.resize());
    });
    this.#sizes.observe(element);
  }

  // ── The car of the ride to come ────────────────────────────────────────────────────────────────────────────────

  #fetchCarAhead(screen: unknown): void {
    const scene = this.#scene;
    const wait = CAR_AHEAD[String(screen)];
    if (wait === undefined || scene.destroyed || !scene.rendering.rideCarExpected()) return;
    setTimeout(() => {
      const fetch = () => {
        if (!scene.destroyed) scene.model.load()?.catch(() => {}); // the ride's map tries again
      };
      if (typeof requestIdleCallback === 'function') requestIdleCallback(fetch, {timeout: 1500});
      else fetch();
    }, wait);
  }
}

/*
 * Keeps markers and maps in plain memory, so that scene logic runs without a graphics context and
 * a test can read or set what the renderer would hold. Camera moves do not change the map's zoom,
 * centre or pitch; they set `moving` and leave the end to `arrive`, which fires `moveend` to the
 * registered listeners. Spied methods record their calls for assertions, and the map goes out
 * under the renderer's own export name.
 */
import type {FeatureCollection} from 'geojson';
import {vi} from 'vitest';

/** As much of the renderer as the scene's logic talks to; tests use it with `vi.mock('maplibre-gl', …)`. */
export class Marker {
  readonly #element: HTMLElement;
  #at = {lng: 0, lat: 0};
  #rotation = 0;

  constructor({element}: {element: HTMLElement}) {
    this.#element = element;
  }
  getElement = () => this.#element;
  getLngLat = () => this.#at;
  getRotation = () => this.#rotation;
  setLngLat([lng = 0, lat = 0]: number[]) {
    this.#at = {lng, lat};
    return this;
  }
  setRotation(rotation: number) {
    this.#rotation = rotation;
    return this;
  }
  addTo() {
    document.body.append(this.#element);
    return this;
  }
  remove() {
    this.#element.remove();
    return this;
  }
}

type Listener = (event: object) => void;

/** A map whose moves last until the test ends them with `arrive`. */
export class FakeMap {
  zoom = 16;
  moving = false;
  padding = {top: 0, bottom: 0, left: 0, right: 0};
  center = {lng: 24.75, lat: 42.14};
  data: Record<string, FeatureCollection> = {};
  readonly canvas = document.createElement('canvas');
  readonly #listeners = new Map<string, Set<Listener>>();
  readonly layers = new Set(['journey-route-line', 'journey-completed-line']);

  on(name: string, ...rest: unknown[]) {
    const listener = rest.at(-1) as Listener;
    // A layer event brings a layer id before its listener, so two rest arguments, and is dropped
    // here; `fire` reaches what was registered for the whole map.
    if (rest.length === 1) this.#listeners.set(name, (this.#listeners.get(name) ?? new Set()).add(listener));
    return this;
  }
  once = (name: string, listener: Listener) => this.on(name, listener);
  off(name: string, listener: Listener) {
    this.#listeners.get(name)?.delete(listener);
    return this;
  }
  fire(name: string, event: object = {}) {
    // The copy fixes the round: a listener that is added while it runs waits for the next event.
    for (const listener of [...(this.#listeners.get(name) ?? [])]) listener(event);
  }

  readonly #move = (options: {duration?: number}) => {
    // A move without a duration counts as lasting; exactly 0 ends it inside the call, so `moveend`
    // fires before `easeTo` returns.
    this.moving = options.duration !== 0;
    if (!this.moving) this.fire('moveend');
  };
  easeTo = vi.fn(this.#move);
  flyTo = vi.fn(this.#move);
  jumpTo = vi.fn();
  fitBounds = vi.fn((_: unknown, options: {duration?: number}) => this.#move(options));
  stop = vi.fn(() => this.arrive());
  arrive() {
    this.moving = false;
    this.fire('moveend');
  }

  setMaxPitch = vi.fn();
  setPixelRatio = vi.fn();
  triggerRepaint = vi.fn();
  setPaintProperty = vi.fn();
  isMoving = () => this.moving;
  getZoom = () => this.zoom;
  getPitch = () => 0;
  getBearing = () => 0;
  getCenter = () => this.center;
  getPadding = () => this.padding;
  getCanvas = () => this.canvas;
  getLayersOrder = () => [];
  hasImage = () => true;
  addSource = vi.fn();
  addLayer = vi.fn();
  getLayer = (id: string) => (this.layers.has(id) ? {id} : undefined);
  getSource = (id: string) => ({
    setData: (data: FeatureCollection) => {
      this.data[id] = data;
    },
  });
  project = () => ({x: 0, y: 0});
  resize() {}
  remove() {
    this.fire('remove');
  }
}

export {FakeMap as Map};

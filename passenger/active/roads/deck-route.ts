import {gradeRouteMetresPerPixel} from '../layer/local-metre-frame.ts';
import {passengerRouteBlur, passengerRouteWidth, ROUTE_LAYERS} from '../route/route-materials.ts';
import type {LngLat, MapMode, RendererMap} from '../types.ts';
import type {DeckDrawing} from './deck-drawing.ts';
import {gradeRouteGeometry, gradeRoutePartition, type RoutePartition} from './grade-route-geometry.ts';
import type {StandingDecks} from './standing-decks.ts';

const ON_DECK = {first: 0.075, step: 0.002}; // metres of the route's strips above the deck

/** The route where it leaves the ground, as strips on the decks. */
export class DeckRoute {
  mode: MapMode = 'navigation';
  readonly #decks: StandingDecks;
  #route: readonly LngLat[] = [];
  #text = '[]';
  #partitions: {key: string; partition: RoutePartition}[] = [];
  /** What the strips were made of. */
  #key = '';

  constructor(decks: StandingDecks) {
    this.#decks = decks;
  }

  set(route: readonly LngLat[], mode: MapMode): void {
    this.#route = Array.isArray(route) ? route : [];
    this.#text = JSON.stringify(this.#route);
    this.mode = mode;
  }

  /** The last two answers are kept: the map asks for the road ahead, the one behind, and the one ahead again. */
  partitionOf(coordinates: readonly LngLat[]): RoutePartition {
    const text = coordinates === this.#route ? this.#text : JSON.stringify(coordinates);
    const key = `${this.#decks.ids}:${text}`;
    const known = this.#partitions.find(entry => entry.key === key);
    if (known) return known.partition;
    const partition = gradeRoutePartition(this.#decks.bridges, coordinates);
    this.#partitions = [{key, partition}, ...this.#partitions.slice(0, 1)];
    return partition;
  }

  /** Makes the strips as wide as this view wants them. False where they already are. */
  fillStrips(map: RendererMap, drawing: DeckDrawing): boolean {
    const {ids, bridges} = this.#decks;
    const {mode} = this;
    const zoom = Math.round(map.getZoom() * 32) / 32;
    const latitude = Math.round(map.getCenter().lat * 1000) / 1000;
    const ratio = map.getPixelRatio() || 1;
    const key = [ids, mode, zoom, latitude, ratio, this.#text].join(':');
    if (key === this.#key) return false;
    this.#key = key;

    const partition = this.partitionOf(this.#route);
    const metres = gradeRouteMetresPerPixel(zoom, latitude);
    for (const [i, name] of ROUTE_LAYERS.entries()) {
      const target = drawing.strips[name];
      const width = (passengerRouteWidth(mode, name, zoom) + 1 / ratio) * metres;
      const strip = gradeRouteGeometry(bridges, this.#route, width, ON_DECK.first + ON_DECK.step * i, partition);
      drawing.fill(target, strip.vertices);
      target.parts = strip.parts;
      target.feather = 1 + passengerRouteBlur(mode, name, zoom) * ratio;
    }
    return true;
  }
}

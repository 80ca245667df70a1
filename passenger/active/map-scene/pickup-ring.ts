import {Marker} from 'maplibre-gl';
import {validPosition} from '../../../shared/ground.ts';
import type {JourneyPoint, RendererMap} from '../types.ts';

/** The ring that goes out from the pickup while a driver is looked for. */
export class PickupRing {
  #marker: Marker | null = null;
  #map: RendererMap | null = null;

  /** Follows the first pickup of the list; the page's journey phase decides whether there is a ring at all. */
  sync(map: RendererMap, points: readonly JourneyPoint[]): void {
    const searching = document.documentElement.dataset['journeyPhase'] === 'searching';
    const pickup = searching ? points.find(point => point.kind === 'pickup' && validPosition(point)) : undefined;
    if (!pickup || this.#map !== map) this.remove();
    if (!pickup) return;

    const {lng, lat} = pickup;
    if (this.#marker) {
      const at = this.#marker.getLngLat();
      if (at.lng !== lng || at.lat !== lat) this.#marker.setLngLat([lng, lat]);
      return;
    }
    const element = document.createElement('div');
    element.className = 'mobility-pickup-ring';
    const ring = document.createElement('div');
    ring.className = 'mobility-ring';
    element.append(ring);
    const upright = {rotationAlignment: 'viewport', pitchAlignment: 'viewport'} as const;
    this.#marker = new Marker({element, ...upright}).setLngLat([lng, lat]).addTo(map);
    this.#map = map;
  }

  remove(): void {
    this.#marker?.remove();
    this.#marker = null;
    this.#map = null;
  }
}

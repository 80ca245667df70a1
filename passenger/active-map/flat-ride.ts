// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import type {Map as FlatMap, LatLngTuple, Marker, Polyline} from 'leaflet';
import {flatMapWidget} from '../../shared/lib/flat-map-widget.ts';
import {page} from '../../shared/page-scope.ts';
import type {LatLng, LngLat, VehiclePose} from '../active/types.ts';

const ZOOM = 15;
/**
 * Latitude first, as Leaflet expects.
 */
const HOME = [42.1354, 24.7453] as const;

/** The ride where the device cannot draw the city. */
export class FlatRide {
  readonly map: FlatMap;
  readonly #container: HTMLElement;
  #car: Marker | null = null;
  #pin: Marker | null = null;
  #line: Polyline | null = null;

  constructor(container: HTMLElement, createMap: NonNullable<typeof page.createMap>) {
    this.#container = container;
    this.map = createMap(container, HOME, ZOOM);
    container.classList.add('active-flat-fallback');
  }

  /**
   * The first call makes the pin, later ones move it.
   */
  showTarget({lat, lng}: LatLng): void {
    const icon = page.pinIcon?.('b');
    this.#pin ??= flatMapWidget()
      .marker([lat, lng], {...(icon && {icon})})
      .addTo(this.map);
    this.#pin.setLatLng([lat, lng]);
    // Leaflet remembers the size of its container; measured anew, the target lands in the middle
    // even if the container has changed.
    this.map.invalidateSize();
    this.map.setView([lat, lng], ZOOM);
  }

  showCar({lat, lng, heading}: VehiclePose, follow: boolean): void {
    // The icon is asked for only when the marker is about to be made; later poses just move it.
    const icon = this.#car ? undefined : page.carIcon?.(heading);
    this.#car ??= flatMapWidget()
      .marker([lat, lng], {...(icon && {icon})})
      .addTo(this.map);
    this.#car.setLatLng([lat, lng]);
    if (follow) this.map.panTo([lat, lng], {animate: false});
  }

  showRoute(route: readonly LngLat[]): void {
    // Routes come with longitude first and Leaflet wants latitude first, so [24.7453, 42.1354]
    // becomes [42.1354, 24.7453].
    const line = route.map(([lng, lat]): LatLngTuple => [lat, lng]);
    this.#line ??= flatMapWidget().polyline([], {color: '#3a93ff', weight: 4}).addTo(this.map);
    this.#line.setLatLngs(line);
  }

  forgetCar(): void {
    this.#car?.remove();
    // Forgetting the marker lets the next `showCar` make a new one; a removed marker kept here
    // would be moved without being seen.
    this.#car = null;
  }

  /**
   * The instance cannot be used after this, since its map is gone.
   */
  remove(): void {
    this.map.remove();
    this.#container.classList.remove('active-flat-fallback');
  }
}

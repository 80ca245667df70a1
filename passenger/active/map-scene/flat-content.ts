/*
 * Draws a scene's fleet, zones, journey pins, trace and demand on the Leaflet map. The draw
 * methods turn their data into Leaflet layers and hand them to one private method, which swaps
 * them for the group of the same name, so a repeated call never piles up layers. Clicks travel the
 * other way: markers and zones emit scene events that carry the original data. The scene's role,
 * mode and look are read while drawing, so a later change of these shows only after the next draw.
 */
import type {FeatureCollection} from 'geojson';
import type {Layer, LayerGroup, PathOptions} from 'leaflet';
import {validPosition} from '../../../shared/ground.ts';
import {flatMapWidget} from '../../../shared/lib/flat-map-widget.ts';
import {page} from '../../../shared/page-scope.ts';
import type {DemandPoint, FlatMap, FleetVehicle, JourneyPoint, LatLng} from '../types.ts';
import {PEER_COLORS} from './content-layers.ts';
import type {MapScene} from './map-scene.ts';

type Group = 'fleet' | 'zones' | 'points' | 'target' | 'trace' | 'demand';

/** What callers put on the map, as the flat map draws it. Each call replaces all that there was of its kind. */
export class FlatContent {
  readonly #scene: MapScene;
  readonly #map: FlatMap;
  readonly #groups = new Map<Group, LayerGroup>();

  constructor(scene: MapScene, map: FlatMap) {
    this.#scene = scene;
    this.#map = map;
  }

  drawFleet(vehicles: readonly FleetVehicle[]): void {
    const {driver} = this.#scene;
    this.#replace(
      'fleet',
      vehicles.flatMap(vehicle => {
        const {lat, lng, heading, state = '', label, selected} = vehicle;
        // A driver sees colleagues coloured by state, and a state without a colour takes that of
        // `unknown`. For the others the colour stays undefined and is left to `carIcon`.
        const color = driver ? (PEER_COLORS[state] ?? PEER_COLORS['unknown']) : undefined;
        const icon = page.carIcon?.(heading, color, label, selected === true, driver ? 'fleet-peer' : '');
        // Without an icon the vehicle is left out of the group, while the others are still drawn.
        if (!icon) return [];
        const marker = flatMapWidget().marker([lat, lng], {icon});
        return [marker.on('click', () => this.#scene.emit('vehicleclick', {vehicle}))];
      }),
    );
  }

  drawZones(zones: FeatureCollection | null): void {
    const {options, mode} = this.#scene;
    const booking = options.bookingMap === true;
    const style = (properties: Record<string, unknown> = {}): PathOptions => {
      // This comes before the selection, so a labelled zone stays invisible in dispatch mode even
      // while `editor_selected` is set.
      if (mode === 'dispatch' && properties['dispatch_label']) return {opacity: 0, fillOpacity: 0, weight: 0};
      if (properties['editor_selected']) {
        const color = typeof properties['color'] === 'string' ? properties['color'] : '#64e7ad';
        return {color, weight: 3, opacity: 1, fillOpacity: 0.18};
      }
      return {color: booking ? '#888888' : '#8d9ba6', weight: 1, fillOpacity: booking ? 0 : 0.05};
    };
    const layer =
      zones &&
      flatMapWidget().geoJSON(zones, {
        style: feature => style(feature?.properties ?? {}),
        onEachFeature: (feature, shape) =>
          shape.on('click', () => this.#scene.emit('zoneclick', {zone: feature.properties ?? {}})),
      });
    // Null zones give an empty list, which clears what was drawn before.
    this.#replace('zones', layer ? [layer] : []);
  }

  drawPoints(points: readonly JourneyPoint[]): void {
    this.#replace(
      'points',
      points.filter(validPosition).flatMap(point => {
        const pin = this.#pin(point, point.kind === 'pickup' ? 'a' : 'stop');
        return pin ? [pin.on('click', () => this.#scene.emit('pointclick', {point}))] : [];
      }),
    );
  }

  drawTarget(target: LatLng | null): void {
    // A null or invalid target also reaches `#replace`, so the old pin goes rather than staying at
    // a place that no longer holds.
    const pin = validPosition(target) ? this.#pin(target, 'b') : null;
    this.#replace('target', pin ? [pin] : []);
  }

  drawTrace(trace: FeatureCollection): void {
    // A hidden trace is still added, with opacity 0.
    const hidden = this.#scene.look.assistanceRouteActive;
    const layer = flatMapWidget().geoJSON(trace, {
      interactive: false,
      style: feature => ({
        color: String(feature?.properties?.['trace_color'] ?? '#a7b0ba'),
        weight: 2,
        dashArray: '4 4',
        opacity: hidden ? 0 : 1,
      }),
    });
    this.#replace('trace', trace.features.length > 0 ? [layer] : []);
  }

  /** `weights` goes from 0 to 1, one for each point. */
  drawDemand(points: readonly DemandPoint[], weights: readonly number[]): void {
    this.#replace(
      'demand',
      points.map(({lat, lng, count}, i) => {
        // Even a point of weight 0 stays faintly visible: 0 gives 0.15, 0.5 gives 0.45 and 1 gives
        // 0.75. A missing weight counts as 0.
        const fillOpacity = 0.15 + 0.6 * (weights[i] ?? 0);
        const circle = flatMapWidget().circle([lat, lng], {radius: 75, color: '#8eacbd', weight: 0, fillOpacity});
        const text = document.createElement('span'); // never markup: the number comes from the server
        text.textContent = `${count} поръчки`;
        return circle.bindTooltip(text);
      }),
    );
  }

  #pin({lat, lng}: LatLng, kind: 'a' | 'b' | 'stop') {
    const icon = kind === 'stop' && this.#scene.passenger ? stopDot() : page.pinIcon?.(kind);
    return icon ? flatMapWidget().marker([lat, lng], {icon, keyboard: false}) : null;
  }

  /**
   * The old group leaves the map before the new one is added. With no layers the name keeps no
   * entry, so an empty list is the way to clear a group.
   */
  #replace(name: Group, layers: Layer[]): void {
    this.#groups.get(name)?.remove();
    this.#groups.delete(name);
    if (layers.length > 0) this.#groups.set(name, flatMapWidget().layerGroup(layers).addTo(this.#map));
  }
}

/** On their own maps passengers tell a stop from the destination; the other clients' share one pin for both. */
const stopDot = () =>
  flatMapWidget().divIcon({className: '', html: '<div class="pin-stop"></div>', iconSize: [26, 26]});

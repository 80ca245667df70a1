import type {Feature, FeatureCollection, LineString, Position} from 'geojson';
import type {Layer} from 'leaflet';
import type {GeoJSONSource} from 'maplibre-gl';
import {flatMapWidget} from '../../../shared/lib/flat-map-widget.ts';
import {serviceNow} from '../../../shared/service-clock.ts';
import type {TrafficSurface as DrawnTraffic, TrafficLine} from '../map-scene/city-parts.ts';
import type {FlatMap, LngLat, RendererMap, TrafficSnapshot} from '../types.ts';

const ID = 'route-live-traffic';
const LINE = `${ID}-line`;

const COLORS = new Map([
  ['minor', '#e8bd62'],
  ['moderate', '#e99a58'],
  ['major', '#e66d61'],
  ['closed', '#e66d61'],
  ['unknown', '#d5b36a'],
]);
const VALID = {ahead: 30_000, behind: 120_000}; // ms round the moment of the calculation
const MOST = {sections: 1000, points: 20_000};

/** Whose credit stands on the map even where there is nothing to draw. */
const CREDITED = 'tomtom_orbis';
const CREDIT = '<a href="https://www.tomtom.com/legal/" target="_blank" rel="noopener noreferrer">© TomTom</a>';

type TrafficLines = FeatureCollection<LineString, {severity: string; color: string}>;

/** The congested stretches of a snapshot that is valid at `time`; whatever is malformed is left out. */
export function trafficFeatures(snapshot: TrafficSnapshot | null | undefined, time = serviceNow()): TrafficLines {
  const features: Feature<LineString, {severity: string; color: string}>[] = [];
  const collection: TrafficLines = {type: 'FeatureCollection', features};
  const age = time - Date.parse(snapshot?.calculated_at ?? '');
  const fresh = age >= -VALID.ahead && age <= VALID.behind;
  if (!snapshot?.available || snapshot.stale || !fresh || !Array.isArray(snapshot.sections)) return collection;

  let points = 0;
  for (const section of snapshot.sections.slice(0, MOST.sections)) {
    const coordinates = lineOf(section?.geometry);
    const {severity = ''} = section ?? {};
    const color = COLORS.get(severity);
    if (!coordinates || !color || points + coordinates.length > MOST.points) continue;
    points += coordinates.length;
    features.push({type: 'Feature', properties: {severity, color}, geometry: {type: 'LineString', coordinates}});
  }
  return collection;
}

function lineOf(geometry: unknown): Position[] | null {
  if (!Array.isArray(geometry) || geometry.length < 2) return null;
  const line: Position[] = [];
  for (const pair of geometry) {
    if (!Array.isArray(pair) || pair.length !== 2) return null;
    const [lat, lng]: unknown[] = pair;
    if (typeof lat !== 'number' || typeof lng !== 'number') return null;
    if (!(Math.abs(lat) <= 85 && Math.abs(lng) <= 180)) return null;
    line.push([lng, lat]);
  }
  return line;
}

/** Draws one snapshot at a time on either map, and takes it off when it expires, also when no other one comes. */
export class TrafficSurface implements DrawnTraffic {
  #map: RendererMap | null;
  #flatMap: FlatMap | null;
  /**
   * The route may show its jams itself: there houses hide them, and bridges carry them. Answers the lines that find no
   * place on it.
   */
  readonly #drawOnRoute: (lines: readonly TrafficLine[]) => readonly TrafficLine[];
  #drawn = '';
  #flatLayer: Layer | null = null;
  #expiry: ReturnType<typeof setTimeout> | undefined;
  #destroyed = false;

  constructor({
    map = null,
    flatMap = null,
    drawOnRoute = lines => lines,
  }: {
    map?: RendererMap | null;
    flatMap?: FlatMap | null;
    drawOnRoute?: (lines: readonly TrafficLine[]) => readonly TrafficLine[];
  }) {
    this.#drawOnRoute = drawOnRoute;
    this.#map = map;
    this.#flatMap = map ? null : flatMap;
  }

  set(snapshot: TrafficSnapshot | null): void {
    if (this.#destroyed) return;
    clearTimeout(this.#expiry);
    const now = serviceNow();
    const lines = trafficFeatures(snapshot, now);
    const credited = snapshot?.provider === CREDITED || lines.features.length > 0;
    const drawn = this.#map ? this.#besideRoute(lines) : lines;
    const signature = JSON.stringify([drawn, credited]);
    if (signature !== this.#drawn) {
      if (this.#map) drawOn(this.#map, drawn, credited);
      else if (this.#flatMap) this.#drawFlat(this.#flatMap, drawn);
      this.#drawn = signature;
    }
    if (lines.features.length === 0) return;
    const left = Date.parse(snapshot?.calculated_at ?? '') + VALID.behind - now + 1;
    this.#expiry = setTimeout(() => this.set(null), Math.max(1, left));
  }

  destroy(): void {
    this.#destroyed = true;
    clearTimeout(this.#expiry);
    if (this.#map) this.#drawOnRoute([]);
    this.#flatLayer?.remove();
    this.#flatLayer = null;
    if (this.#map?.getLayer(LINE)) this.#map.removeLayer(LINE);
    if (this.#map?.getSource(ID)) this.#map.removeSource(ID);
    this.#map = null;
    this.#flatMap = null;
  }

  /** What is left for the map's own lines once the route has taken its jams. */
  #besideRoute(lines: TrafficLines): TrafficLines {
    const jams = lines.features.map(onRibbon);
    const left = new Set(this.#drawOnRoute(jams));
    return {...lines, features: lines.features.filter((_, i) => left.has(jams[i] as TrafficLine))};
  }

  #drawFlat(map: FlatMap, lines: TrafficLines): void {
    this.#flatLayer?.remove();
    this.#flatLayer = flatMapWidget()
      .geoJSON(lines, {
        attribution: '© TomTom',
        interactive: false,
        style: feature => ({color: feature?.properties.color, weight: 5, opacity: 0.92}),
      })
      .addTo(map);
  }
}

const onRibbon = ({properties, geometry}: TrafficLines['features'][number]): TrafficLine => ({
  color: properties.color,
  line: geometry.coordinates as LngLat[],
});

function drawOn(map: RendererMap, lines: TrafficLines, credited: boolean): void {
  const source = map.getSource<GeoJSONSource>(ID);
  if (source) {
    source.setData(lines);
    return;
  }
  if (lines.features.length === 0 && !credited) return;
  map.addSource(ID, {type: 'geojson', data: lines, attribution: CREDIT});
  // Right above the route: a jam is no reason to cross out the car that stands in it, or a pin.
  const order = map.getLayersOrder();
  const above = order[order.indexOf('passenger-route-motion') + 1 || order.length];
  map.addLayer(
    {
      id: LINE,
      type: 'line',
      source: ID,
      layout: {'line-cap': 'round', 'line-join': 'round'},
      paint: {
        'line-color': ['get', 'color'],
        'line-width': ['interpolate', ['linear'], ['zoom'], 12, 3, 17, 5.5, 20, 9],
        'line-opacity': 0.92,
      },
    },
    above,
  );
}

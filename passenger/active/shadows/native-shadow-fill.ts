import type {Position} from 'geojson';
import type {GeoJSONSource} from 'maplibre-gl';
import type {RendererMap} from '../types.ts';
import type {ProjectedShadow} from './building-shadow-projection.ts';
import {PASSENGER_GROUND_SHADOW_OPACITY, passengerGroundShadowTheme} from './ground-shadow-tone.ts';

const ID = 'building-shadows';
const NOTHING: ProjectedShadow = {type: 'FeatureCollection', features: []};

/** The renderer's own fill of the shadows, for whenever there is no mask. The style is touched only by a change. */
export class NativeShadowFill {
  readonly #map: RendererMap;
  /** Not yet given to the renderer, which would cut it into tiles for nothing while the fill is hidden. */
  #unpublished: readonly ProjectedShadow[] | null = null;
  #paint = {opacity: PASSENGER_GROUND_SHADOW_OPACITY, color: '#030303'};
  visible = false;

  constructor(map: RendererMap) {
    this.#map = map;
    map.addSource(ID, {type: 'geojson', data: NOTHING, maxzoom: 18, buffer: 32});
    map.addLayer(
      {
        id: ID,
        type: 'fill',
        source: ID,
        minzoom: 15,
        layout: {visibility: 'none'},
        paint: {'fill-color': this.#paint.color, 'fill-opacity': this.#paint.opacity, 'fill-antialias': false},
      },
      belowBuildings(map),
    );
  }

  /** One group for each building. */
  replace(groups: readonly ProjectedShadow[]): void {
    this.#unpublished = groups;
  }

  paint(theme: number, weight: number): void {
    const tone = passengerGroundShadowTheme(theme);
    const opacity = tone.opacity * weight;
    const color = theme > 0 ? `rgb(${tone.color.map(value => Math.round(value * 255)).join(',')})` : '#030303';
    if (opacity !== this.#paint.opacity) this.#map.setPaintProperty(ID, 'fill-opacity', opacity);
    if (color !== this.#paint.color) this.#map.setPaintProperty(ID, 'fill-color', color);
    this.#paint = {opacity, color};
  }

  show(visible: boolean): void {
    if (visible && this.#unpublished) {
      const features = this.#unpublished.flatMap(withoutOverlap);
      this.#map.getSource<GeoJSONSource>(ID)?.setData({type: 'FeatureCollection', features});
      this.#unpublished = null;
    }
    if (visible === this.visible) return;
    this.visible = visible;
    this.#map.setLayoutProperty(ID, 'visibility', visible ? 'visible' : 'none');
  }
}

export function belowBuildings(map: RendererMap): string | undefined {
  return map.getLayer('building-flat') ? 'building-flat' : undefined;
}

/**
 * A fill darkens twice where its polygons overlap. The walls that face the light cover, with the roof, all of a shadow
 * side by side; those turned away would only lie over them. The former turn the same way as the roof's outline.
 */
function withoutOverlap({features}: ProjectedShadow): ProjectedShadow['features'] {
  const [roof] = features;
  if (!roof) return [];
  const turn = turnOf(roof.geometry.coordinates[0]);
  return features.filter(({geometry}) => turnOf(geometry.coordinates[0]) === turn);
}

/** 1 or −1; 0 for a ring without an area. */
function turnOf(ring: readonly Position[] = []): number {
  const [x0 = 0, y0 = 0] = ring[0] ?? [];
  let area = 0;
  for (let i = 1; i < ring.length; i++) {
    const [ax = 0, ay = 0] = ring[i - 1] ?? [];
    const [bx = 0, by = 0] = ring[i] ?? [];
    area += (ax - x0) * (by - y0) - (bx - x0) * (ay - y0);
  }
  return Math.sign(area);
}

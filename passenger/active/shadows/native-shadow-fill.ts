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
  #unpublished: ProjectedShadow | null = null;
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

  replace(projection: ProjectedShadow): void {
    this.#unpublished = projection;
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
      this.#map.getSource<GeoJSONSource>(ID)?.setData(this.#unpublished);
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

/*
 * Keeps up to three Leaflet polylines for a route and moves them in place instead of making new
 * ones with each update. The passenger's drawing splits the road into a part behind and a part
 * ahead, while the plain one uses only the line ahead. Both go through one private method, which
 * creates a line at its first usable points and afterwards changes its points and, if asked, its
 * style.
 */
import type {Polyline, PolylineOptions} from 'leaflet';
import {flatMapWidget} from '../../../shared/lib/flat-map-widget.ts';
import type {RouteSplit} from '../route/geometry.ts';
import type {FlatMap, LngLat, MapMode, Theme} from '../types.ts';

/**
 * Modes without an ink of their own fall back to `ride`.
 */
const INK: Record<Theme, Partial<Record<MapMode, string>> & {ride: string; edge: string}> = {
  light: {explore: '#28242e', approach: '#4c6070', ride: '#1b6432', edge: '#f1f7ef'},
  dark: {explore: '#e4dfda', approach: '#b3c0cb', ride: '#a1ff79', edge: '#102017'},
};

type Name = 'trail' | 'edge' | 'ahead';

interface RouteLook {
  theme: Theme;
  mode: MapMode;
  /** Another route is shown in its place. */
  hidden: boolean;
}

/** A journey's road on the flat map. The passenger's has a lighter edge and a faint trail behind the car. */
export class FlatRoute {
  readonly #map: FlatMap;
  readonly #lines = new Map<Name, Polyline>();
  #style = '';

  constructor(map: FlatMap) {
    this.#map = map;
  }

  drawPassenger({completed, remaining}: RouteSplit, look: RouteLook): void {
    const ink = INK[look.theme];
    const color = ink[look.mode] ?? ink.ride;
    // The look as one string, such as `dark,approach,false`. Lines that exist are restyled only
    // when it differs from the last one, so a moving car changes points alone.
    const style = Object.values(look).join();
    const restyled = style !== this.#style;
    this.#style = style;
    const draw = (name: Name, points: readonly LngLat[], options: PolylineOptions) =>
      this.#draw(name, points, {...options, ...(look.hidden && {opacity: 0})}, restyled);

    draw('trail', completed, {color, weight: 3, opacity: 0.27});
    // The edge is drawn before the line ahead and lies under it: 7 px below 4 px leaves 1.5 px
    // showing on either side.
    draw('edge', remaining, {color: ink.edge, weight: 7, opacity: 0.9});
    draw('ahead', remaining, {color, weight: 4, opacity: 1});
  }

  drawPlain(route: readonly LngLat[], hidden: boolean): void {
    this.#draw('ahead', route, {color: '#398fff', weight: 4, opacity: hidden ? 0 : 1}, true);
  }

  #draw(name: Name, points: readonly LngLat[], options: PolylineOptions, restyled: boolean): void {
    // Routes come as longitude, latitude; Leaflet wants latitude first.
    const places = points.map(([lng, lat]): [number, number] => [lat, lng]);
    const known = this.#lines.get(name);
    if (known) {
      // A known line takes even an empty list, which blanks it without removing it. A new line
      // waits for at least two points.
      known.setLatLngs(places);
      if (restyled) known.setStyle(options);
    } else if (places.length > 1) {
      const shape = {interactive: false, lineCap: 'round', lineJoin: 'round'} as const;
      const line = flatMapWidget()
        .polyline(places, {...options, ...shape})
        .addTo(this.#map);
      // The trail may get its first two points long after the other lines exist, and would
      // otherwise cover them.
      if (name === 'trail') line.bringToBack();
      this.#lines.set(name, line);
    }
  }
}

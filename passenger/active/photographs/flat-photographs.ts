/*
 * Puts a regional and a city picture into a Leaflet map at once and holds the view inside the
 * region, then adds two survey tile layers when the returned function is first called. Load and
 * error events report into the shared `tiles` object, whose picture flags decide what a later call
 * asks for again. Whatever is added or changed on the map registers its undoing through
 * `onRemoval`.
 */
import type {Map as FlatMap, LatLngBoundsExpression, TileEvent} from 'leaflet';
import {flatMapWidget} from '../../../shared/lib/flat-map-widget.ts';
import {
  CITY,
  CREDITS,
  DETAIL,
  pictureOf,
  REGION,
  type Rectangle,
  type Survey,
  TILE_TEMPLATE,
  WIDE,
} from './photo-areas.ts';
import {cityBlend, type PhotoTiles} from './photo-tiles.ts';
import type {Attachment} from './satellite.ts';

const CLASS = 'ostrel-photo-layer';
const MOST_ZOOM = 20;

/**
 * Leaflet wants latitude first, a `Rectangle` has longitude first: the city's 24.61, 42.055,
 * 24.89, 42.245 becomes [42.055, 24.61] and [42.245, 24.89].
 */
const corners = ([west, south, east, north]: Rectangle): LatLngBoundsExpression => [
  [south, west],
  [north, east],
];

/**
 * Lays the photographs into the flat map's tile pane, and keeps the view on photographed land. The answer asks for what
 * needs a connection and is not there.
 */
export function addToFlatMap(map: FlatMap, tiles: PhotoTiles, {tileOffset, onRemoval}: Attachment): () => void {
  const L = flatMapWidget();
  keepInside(map, onRemoval);

  const picture = (name: 'city' | 'region', {bounds}: {bounds: Rectangle}, zIndex: number, opacity: number) => {
    const layer = L.imageOverlay(pictureOf(name === 'city' ? CITY : REGION), corners(bounds), {
      pane: 'tilePane',
      zIndex,
      opacity,
      className: CLASS,
      attribution: CREDITS.scene,
    });
    const note = (there: boolean) => () => {
      tiles.pictures[name] = there;
      tiles.updateCoverage();
    };
    layer.on('load', note(true)).on('error', note(false)).addTo(map);
    onRemoval(() => void layer.remove());
    return layer;
  };
  const region = picture('region', REGION, 3, 1);
  const city = picture('city', CITY, 4, 0);

  const blend = () => {
    const bounds = map.getBounds();
    const opacity = cityBlend([bounds.getWest(), bounds.getSouth(), bounds.getEast(), bounds.getNorth()]);
    // `move` fires many times in a drag, so the overlay is touched only when its opacity changes.
    if (opacity === tiles.pictures.cityOpacity) return;
    tiles.pictures.cityOpacity = opacity;
    city.setOpacity(opacity);
  };
  map.on('move', blend);
  onRemoval(() => void map.off('move', blend));
  blend();

  const survey = ({minzoom, maxzoom, bounds}: Survey, zIndex: number) => {
    // The zooms here are the map's, not the survey's. With a `tileOffset` of 1, tiles are 128 px
    // wide and levels 13 to 18 serve map zooms 12 to 17; from there to 20 the last level is
    // magnified.
    const layer = L.tileLayer(TILE_TEMPLATE, {
      bounds: L.latLngBounds(corners(bounds) as [[number, number], [number, number]]),
      tileSize: 256 * 2 ** -tileOffset,
      zoomOffset: tileOffset,
      minZoom: minzoom - tileOffset,
      maxNativeZoom: maxzoom - tileOffset,
      maxZoom: MOST_ZOOM,
      keepBuffer: 2,
      updateWhenIdle: true,
      zIndex,
      className: CLASS,
      attribution: CREDITS.survey,
    });
    // Leaflet reports the map's zoom in `coords`, so the offset is added to get the level that was
    // requested.
    const addressOf = ({x, y, z}: TileEvent['coords']) => ({x, y, z: z + tileOffset});
    layer.on('tileload', ({coords}) => tiles.received(addressOf(coords)));
    layer.on('tileerror', ({coords, tile}) => {
      if (tile instanceof HTMLImageElement) tiles.failed({tile: addressOf(coords), from: tile});
    });
    layer.addTo(map);
    onRemoval(() => void layer.remove());
  };
  let surveyed = false;
  return () => {
    // `complete` is also true after a failed load, so a picture still on its way is not requested
    // twice.
    if (!tiles.pictures.region && region.getElement()?.complete) region.setUrl(pictureOf(REGION));
    if (!tiles.pictures.city && city.getElement()?.complete) city.setUrl(pictureOf(CITY));
    if (surveyed) return;
    surveyed = true;
    survey(WIDE, 6);
    survey(DETAIL, 7);
  };
}

function keepInside(map: FlatMap, onRemoval: Attachment['onRemoval']): void {
  const region = corners(REGION.bounds);
  // Copied before anything below changes the options, so that removal can put them back.
  const before = {...map.options};
  const least = map.getMinZoom();
  const cover = () => {
    map.options.minZoom = least; // else the answer could never become smaller again
    // The least zoom at which the view fits inside the region; a larger container needs a higher
    // one, hence the call on each resize.
    map.setMinZoom(Math.max(least, map.getBoundsZoom(region, true)));
  };
  onRemoval(() => {
    map.off('resize', cover);
    map.options.maxBoundsViscosity = before.maxBoundsViscosity ?? 0;
    if (before.minZoom === undefined) delete map.options.minZoom;
    else map.options.minZoom = before.minZoom;
    // Without bounds the widget takes its own guard off again.
    map.setMaxBounds(before.maxBounds as LatLngBoundsExpression);
  });
  map.options.maxBoundsViscosity = 1;
  map.setMaxBounds(region);
  cover();
  map.on('resize', cover);
}

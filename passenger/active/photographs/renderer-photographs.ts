/*
 * Builds the photographs as layers in the renderer's style and keeps them in step with camera,
 * theme and network. The pictures from space go in at once, while the function handed back adds
 * the tiled surveys and asks again for pictures that failed. Events of the map are passed on to
 * PhotoTiles, whose picture flags and opacity are shared with this code and decide both the label
 * and what is retried. Each addition registers its own removal through onRemoval, so the caller
 * can take everything off again.
 */
import type {ImageSource, ImageSourceSpecification, MapSourceDataEvent, RasterLayerSpecification} from 'maplibre-gl';
import type {RendererMap, Theme} from '../types.ts';
import {
  CITY,
  CREDITS,
  DETAIL,
  pictureOf,
  REGION,
  type Rectangle,
  type Survey,
  TILE_TEMPLATE,
  type TileAddress,
  WIDE,
} from './photo-areas.ts';
import {cityBlend, keep, type PhotoTiles} from './photo-tiles.ts';
import type {Attachment} from './satellite.ts';
import {addSatelliteOrientation, addSatelliteRegionalOrientation} from './satellite-orientation.ts';

type Grade = NonNullable<RasterLayerSpecification['paint']>;

/** Photographs are graded towards the map's own light, so that names and route stand out from them. */
export const satelliteGrades: Record<Theme, Grade> = {
  light: {
    'raster-saturation': -0.24,
    'raster-contrast': 0.1,
    'raster-brightness-min': 0.03,
    'raster-brightness-max': 0.96,
  },
  dark: {
    'raster-saturation': -0.34,
    'raster-contrast': 0.14,
    'raster-brightness-min': 0,
    'raster-brightness-max': 0.7,
  },
};
/** Pictures from space are hazier and more colourful than the survey. */
const OVERVIEW_GRADES: Record<Theme, Grade> = {
  light: {...satelliteGrades.light, 'raster-saturation': -0.62, 'raster-brightness-max': 0.86},
  dark: {...satelliteGrades.dark, 'raster-saturation': -0.66, 'raster-brightness-max': 0.58},
};
const BACKGROUND: Record<Theme, string> = {light: '#2a2d2f', dark: '#141617'};

/**
 * Each id names both the source and its layer, which lets events, removal and recolouring share
 * these lists.
 */
const PICTURES = ['satellite-region', 'satellite-overview'];
const SURVEYS = ['satellite-orthophoto-wide', 'satellite-orthophoto'];

/**
 * A tile that took longer than slow fades in for lasts; over is the quiet time after the last such
 * tile before fading is switched off.
 */
const FADE = {slow: 90, lasts: 140, over: 260}; // ms
const TIMED = 256; // tiles on their way

/** What stands over the photographs: the route, and every name of the flat map. */
const ABOVE = /^journey-|-names$/;

/** Lays the photographs into the renderer's style. The answer asks for what needs a connection and is not there. */
export function addToRenderer(
  map: RendererMap,
  tiles: PhotoTiles,
  {device, tileSize, onRemoval}: Attachment,
): () => void {
  // Every layer added before the same anchor lands directly beneath it, so later ones cover
  // earlier ones: background, region, city, then orientation. With no match the anchor is
  // undefined and layers go on top.
  const anchor = map.getLayersOrder().find(id => ABOVE.test(id));
  let theme = themeNow();

  const remove = (id: string) => () => {
    // The layer goes first, because the renderer refuses to remove a source that a layer still
    // uses. The checks let this run when the addition did not get that far.
    if (map.getLayer(id)) map.removeLayer(id);
    if (map.getSource(id)) map.removeSource(id);
  };
  const addRaster = (id: string, paint: Grade, before = anchor) => {
    // MapLibre fades raster tiles by default; zero shows them at once, and listen() raises it for
    // slow ones.
    map.addLayer({id, type: 'raster', source: id, paint: {'raster-fade-duration': 0, ...paint}}, before);
  };
  const addPicture = (id: string, {bounds, url}: {bounds: Rectangle; url: string}, paint: Grade = {}) => {
    // Registered before anything is added, so a failure halfway still leaves a way to clean up.
    onRemoval(remove(id));
    map.addSource(id, {type: 'image', url, coordinates: cornersOf(bounds)});
    // The renderer shows the credit of any source, but takes none in the description of a picture.
    Object.assign(map.getSource(id) ?? {}, {attribution: CREDITS.scene});
    addRaster(id, {...OVERVIEW_GRADES[theme], ...paint});
  };
  const addSurvey = (id: string, {minzoom, maxzoom, bounds}: Survey, before: RegExp) => {
    onRemoval(remove(id));
    map.addSource(id, {
      type: 'raster',
      tiles: [TILE_TEMPLATE],
      bounds: [...bounds],
      tileSize,
      minzoom,
      maxzoom,
      attribution: CREDITS.survey,
    });
    // The order is read again here, since the orientation layers have been added after anchor was
    // chosen.
    const order = map.getLayersOrder();
    const above = order.find(layer => before.test(layer)) ?? order.find(layer => ABOVE.test(layer));
    addRaster(id, satelliteGrades[theme], above);
  };

  onRemoval(remove('satellite-background'));
  map.addLayer(
    {id: 'satellite-background', type: 'background', paint: {'background-color': BACKGROUND[theme]}},
    anchor,
  );
  // Listening starts before the pictures are added, so that none of their events can be missed.
  listen(map, tiles, device.reduced, onRemoval);

  addPicture('satellite-region', {bounds: REGION.bounds, url: pictureOf(REGION)});
  addPicture(
    'satellite-overview',
    {bounds: CITY.bounds, url: pictureOf(CITY)},
    {
      'raster-opacity': 0,
      'raster-opacity-transition': {duration: 0, delay: 0},
    },
  );
  onRemoval(addSatelliteRegionalOrientation(map, anchor));
  onRemoval(addSatelliteOrientation(map, anchor));

  const blend = () => {
    // The city's picture starts at opacity 0 and is changed just when the rounded value differs,
    // which spares the style an update on most frames of a move.
    const bounds = map.getBounds();
    const opacity = cityBlend([bounds.getWest(), bounds.getSouth(), bounds.getEast(), bounds.getNorth()]);
    if (opacity === tiles.pictures.cityOpacity) return;
    tiles.pictures.cityOpacity = opacity;
    map.setPaintProperty('satellite-overview', 'raster-opacity', opacity);
  };
  map.on('move', blend);
  onRemoval(() => void map.off('move', blend));
  // No move has happened yet, so the first value must be worked out by hand.
  blend();

  const recolour = () => {
    if (themeNow() === theme) return;
    theme = themeNow();
    map.setPaintProperty('satellite-background', 'background-color', BACKGROUND[theme]);
    for (const id of [...PICTURES, ...SURVEYS]) {
      const grades = PICTURES.includes(id) ? OVERVIEW_GRADES : satelliteGrades;
      // The surveys may not be there yet; when they are added they take their grade from the
      // current theme.
      if (!map.getLayer(id)) continue;
      for (const [name, value] of Object.entries(grades[theme])) map.setPaintProperty(id, name as keyof Grade, value);
    }
  };
  document.addEventListener('themechange', recolour);
  onRemoval(() => document.removeEventListener('themechange', recolour));

  // Can be called repeatedly: pictures that have come are left alone, and surveys already present
  // are not added twice.
  return () => {
    for (const [id, name, scene] of [
      ['satellite-region', 'region', REGION],
      ['satellite-overview', 'city', CITY],
    ] as const) {
      const source = map.getSource<ImageSource>(id);
      // A picture still on its way is not loaded() and is left to finish; one that is done without
      // its flag set gets its address again.
      if (source?.loaded() && !tiles.pictures[name]) source.updateImage({url: pictureOf(scene)}); // it had failed
    }
    if (map.getSource('satellite-orthophoto')) return;
    // The wide survey goes beneath footprints and roads, the detailed one over them and just below
    // route and names.
    addSurvey('satellite-orthophoto-wide', WIDE, /^satellite-(footprints|road-)/);
    addSurvey('satellite-orthophoto', DETAIL, ABOVE);
  };
}

/**
 * The few fields read from the renderer's events; all are optional, because errors without a
 * source or tile arrive through the same channel.
 */
interface TileNotice {
  sourceId?: string;
  sourceDataType?: string;
  tile?: {state?: string; tileID?: {key: string; canonical: TileAddress}};
}

/** Hears which tiles and pictures come, and lets only those fade in that somebody has waited for. */
function listen(map: RendererMap, tiles: PhotoTiles, reduced: boolean, onRemoval: Attachment['onRemoval']): void {
  // Start times by the renderer's own tile key. Tiles that are cancelled do not arrive to clear
  // theirs, so keep() bounds the map.
  const started = new Map<string, number>();
  let fading: ReturnType<typeof setTimeout> | undefined;

  const fade = (ms: number) => {
    for (const id of SURVEYS) if (map.getLayer(id)) map.setPaintProperty(id, 'raster-fade-duration', ms);
  };
  const loading = ({sourceId = '', tile}: TileNotice) => {
    if (SURVEYS.includes(sourceId) && tile?.tileID) keep(started, tile.tileID.key, performance.now(), TIMED);
  };
  const arrived = ({sourceId = '', sourceDataType, tile}: TileNotice) => {
    // An image source sends 'metadata' once its picture has loaded, so this marks it as there.
    if (PICTURES.includes(sourceId) && sourceDataType === 'metadata') notePicture(sourceId, true);
    if (!SURVEYS.includes(sourceId) || tile?.state !== 'loaded' || !tile.tileID) return;
    // An unknown start gives minus infinity, which is not above FADE.slow, so such a tile appears
    // without fading.
    const waited = performance.now() - (started.get(tile.tileID.key) ?? Number.POSITIVE_INFINITY);
    started.delete(tile.tileID.key);
    if (waited > FADE.slow && !reduced) {
      // The fade duration belongs to the whole layer, so it is set once for a run of slow tiles;
      // each further one merely restarts the timer that sets it back to 0.
      if (fading === undefined) fade(FADE.lasts);
      clearTimeout(fading);
      fading = setTimeout(() => {
        fading = undefined;
        fade(0);
      }, FADE.over);
    }
    tiles.received(tile.tileID.canonical);
  };
  const erred = (event: object) => {
    const {sourceId = '', tile} = event as TileNotice;
    if (PICTURES.includes(sourceId)) notePicture(sourceId, false);
    if (!SURVEYS.includes(sourceId) || !tile?.tileID) return;
    const {z, x, y} = tile.tileID.canonical;
    // The address is copied into a plain object, and from names the source that has to ask for the
    // tile again.
    tiles.failed({tile: {z, x, y}, from: sourceId});
  };
  const notePicture = (id: string, there: boolean) => {
    // Besides the label, this flag tells the returned function which pictures to fetch again.
    tiles.pictures[id === 'satellite-region' ? 'region' : 'city'] = there;
    tiles.updateCoverage();
  };

  map.on('sourcedataloading', loading as (event: MapSourceDataEvent) => void);
  map.on('sourcedata', arrived as (event: MapSourceDataEvent) => void);
  map.on('error', erred);
  onRemoval(() => {
    // A timer left running would reach for the map after the photographs are gone.
    clearTimeout(fading);
    map.off('sourcedataloading', loading as (event: MapSourceDataEvent) => void);
    map.off('sourcedata', arrived as (event: MapSourceDataEvent) => void);
    map.off('error', erred);
  });
}

/**
 * Anything but 'light', a missing value included, counts as dark.
 */
const themeNow = (): Theme => (document.documentElement.dataset['theme'] === 'light' ? 'light' : 'dark');

/**
 * Image sources expect their corners clockwise from the top left; another order would turn or
 * mirror the picture.
 */
const cornersOf = ([west, south, east, north]: Rectangle): ImageSourceSpecification['coordinates'] => [
  [west, north],
  [east, north],
  [east, south],
  [west, south],
];

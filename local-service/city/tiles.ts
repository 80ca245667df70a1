/*
 * Turns map drawings, street blocks and landmarks into encoded vector tiles on request. Two grids
 * narrow down what lies near a tile, the features found are grouped by layer, geojson-vt cuts each
 * layer to the tile's square, and vt-pbf encodes what is left. Features of drawings and houses of
 * blocks are made at their first use and shared by later tiles, while finished tile bodies sit in
 * a store of limited size. The search area has the same margin as the cutting buffer, so whatever
 * reaches into the buffer is found.
 */
import {geoJSONToTile} from '@maplibre/geojson-vt';
import {fromGeojsonVt} from '@maplibre/vt-pbf';
import type {Feature, Geometry, Position} from 'geojson';
import {type Building, buildBlock} from './buildings.ts';
import type {Drawing, Properties} from './cartography.ts';
import {landBox} from './mesh.ts';
import {area, type Box, boxOf, Grid, overlap, positionOf, type Spot, spotAt} from './plane.ts';
import type {Block} from './streets.ts';

export type TileSet = 'basemap' | 'regional';

export const EXTENT = 8192;
const BUFFER = 160; // in tile units; lines are cut strictly outside the tile's square
const KEPT = 400; // tiles in memory

/**
 * GeoJSON wants a ring to end on its first position, so that one is repeated; an empty ring stays
 * empty.
 */
const closed = (ring: readonly Spot[]): Position[] => {
  const positions = ring.map(positionOf);
  const [first] = positions;
  return first ? [...positions, first] : positions;
};

/** Rings anticlockwise outside, clockwise for holes. */
export const areaOf = (rings: readonly (readonly Spot[])[]): Position[][] =>
  rings.map((ring, i) => closed(area(ring) > 0 === (i === 0) ? ring : [...ring].reverse()));

/**
 * Only an area uses all its lists of spots. A line takes the first list, a point the first spot of
 * that list.
 */
function geometryOf({shape, spots}: Drawing): Geometry {
  if (shape === 'area') return {type: 'Polygon', coordinates: areaOf(spots)};
  const [line = []] = spots.map(each => each.map(positionOf));
  const [position = []] = line;
  return shape === 'line' ? {type: 'LineString', coordinates: line} : {type: 'Point', coordinates: position};
}

interface TileOptions {
  drawings: readonly Drawing[];
  blocks: readonly Block[];
  landmarks: readonly Building[];
  /** True where something else stands than the generated houses. */
  cleared: (ring: readonly Spot[]) => boolean;
}

/** Vector tiles, made when somebody first asks for them. */
export function createTiles({drawings, blocks, landmarks, cleared}: TileOptions) {
  const drawn = new Grid<Drawing>(1500);
  const wide: Drawing[] = [];
  const order = new Map(drawings.map((drawing, place) => [drawing, place])); // later features lie on top
  for (const drawing of drawings) {
    const [west, south, east, north] = drawing.box;
    // What spans the country would fill thousands of cells.
    if (Math.max(east - west, north - south) > 12_000) wide.push(drawing);
    else drawn.put(drawing.box, drawing);
  }
  const land = new Grid<Block>(1000);
  for (const block of blocks) land.put(landBox(block.land), block);

  // Landmarks are converted up front and tested one by one; generated houses wait until their
  // block is needed.
  const known = landmarks.map(building => ({
    building,
    feature: buildingFeature(building),
    box: boxOf(building.parts.flat(2)),
  }));

  // One feature per drawing serves all zooms, both tile sets and both road layers, so nobody may
  // change it after it is made.
  const features = new WeakMap<Drawing, Feature>();
  const featureOf = (drawing: Drawing): Feature => {
    let feature = features.get(drawing);
    if (!feature) {
      const {properties, id} = drawing;
      feature = {type: 'Feature', geometry: geometryOf(drawing), properties, ...(id !== undefined && {id})};
      features.set(drawing, feature);
    }
    return feature;
  };

  const built = new Map<Block, {building: Building; feature: Feature}[]>();
  const buildingsOf = (block: Block) => {
    let list = built.get(block);
    if (!list) {
      // A house is dropped as a whole if the outer ring of even one of its parts lies on cleared
      // ground. The result is kept for the block, so a later change in what is cleared would not
      // show.
      const standing = buildBlock(block).filter(({parts}) => !parts.some(([ring = []]) => cleared(ring)));
      list = standing.map(building => ({building, feature: buildingFeature(building)}));
      built.set(block, list);
    }
    return list;
  };

  // The grid gives candidates only, hence the overlap test. Sorting restores the order of the
  // input, which is lost because the wide drawings come first.
  const drawingsIn = (z: number, box: Box) =>
    [...wide, ...drawn.near(box)]
      .filter(drawing => drawing.from <= z && overlap(drawing.box, box))
      .sort((a, b) => (order.get(a) ?? 0) - (order.get(b) ?? 0));

  // Landmarks are tested by their own box, generated houses only by that of their block, so some
  // houses may lie outside the box asked for.
  function* housesIn(box: Box) {
    for (const landmark of known) if (overlap(landmark.box, box)) yield landmark;
    for (const block of land.near(box)) if (overlap(landBox(block.land), box)) yield* buildingsOf(block);
  }

  function layers(set: TileSet, z: number, box: Box): Map<string, Feature[]> {
    const found = new Map<string, Feature[]>();
    const put = (layer: string, feature: Feature) => {
      const list = found.get(layer);
      if (list) list.push(feature);
      else found.set(layer, [feature]);
    };
    for (const drawing of drawingsIn(z, box)) {
      // Everything but roads goes into the basemap alone; a regional tile holds roads, their names
      // and buildings.
      if (drawing.layer !== 'transportation') {
        if (set === 'basemap') put(drawing.layer, featureOf(drawing));
        continue;
      }
      if (set === 'regional' && drawing.properties['class'] === 'rail') continue;
      // The coarse streets are drawn alike at every height: a tunnel among them would run through the houses above it.
      if (set === 'basemap' && drawing.properties['brunnel'] === 'tunnel') continue;
      put('transportation', featureOf(drawing));
      if (drawing.properties['name']) put('transportation_name', featureOf(drawing));
    }
    // No buildings below zoom 12, the conspicuous ones at 12, all of them at 13 and 14.
    if (z >= 12) for (const {feature} of housesIn(box)) if (z > 12 || showsFromAfar(feature)) put('building', feature);
    return found;
  }

  const kept = new Map<string, Uint8Array>();
  function tile(set: TileSet, z: number, x: number, y: number): Uint8Array | null {
    const count = 2 ** z;
    // Columns and rows run from 0 to 2 ** z - 1, at zoom 10 from 0 to 1023. Anything else gets
    // null, which differs from the empty body of a valid tile without content.
    if (z < 10 || z > 14 || ![x, y].every(value => Number.isInteger(value) && value >= 0 && value < count)) return null;
    const key = `${set}/${z}/${x}/${y}`;
    const ready = kept.get(key);
    // An empty Uint8Array is truthy, so empty tiles are served from memory too.
    if (ready) return ready;

    // Shapes are simplified up to zoom 12 and keep all their points at 13 and 14.
    const options = {extent: EXTENT, buffer: BUFFER, clip: true, tolerance: z > 12 ? 0 : 5, maxZoom: 14};
    const entries = [...layers(set, z, tileBox(z, x, y))].flatMap(([layer, list]) => {
      const cut = geoJSONToTile({type: 'FeatureCollection', features: list}, z, x, y, options);
      // A feature near the tile can still be cut away entirely; a layer left with nothing is
      // omitted.
      if (!cut.features.length) return [];
      if (layer === 'building') {
        const place = {geometry_tile_z: z, geometry_tile_x: x, geometry_tile_y: y, geometry_tile_extent: EXTENT};
        // The tags are replaced by a new object, because writing into the old one could mark a
        // shared feature with the place of one tile.
        for (const feature of cut.features) feature.tags = {...feature.tags, ...place};
      }
      return [[layer, cut] as const];
    });
    // No layer at all is an empty body, which readers take as a decoded tile.
    const body = entries.length
      ? fromGeojsonVt(Object.fromEntries(entries), {version: 2, extent: EXTENT})
      : new Uint8Array();
    // A Map lists its keys in order of insertion, so the tile made first goes first, however often
    // it was asked for since.
    const [oldest] = kept.keys();
    if (kept.size >= KEPT && oldest) kept.delete(oldest);
    kept.set(key, body);
    return body;
  }

  return {tile, drawingsIn, housesIn};
}

export type Tiles = ReturnType<typeof createTiles>;

/** Tall, or large and not flat: all halls of an industrial estate would make a quilt of it. */
const showsFromAfar = ({properties}: Feature) => properties?.['city_overview'] === true;

export function buildingFeature({id, source, part, parts, height, from}: Building): Feature {
  // Ground area of the outer rings, holes not deducted. With 500 square metres a height of 15 is
  // enough for the overview, a height of 9 is not; above 20 the area does not matter.
  const size = parts.reduce((sum, [ring = []]) => sum + Math.abs(area(ring)), 0);
  const properties: Properties = {
    feature_kind: 'building',
    render_height: height,
    render_min_height: from,
    hide_3d: false,
    city_overview: height > 20 || (size > 420 && height >= 11),
    source_feature_id: `way:${source}`,
    source_geometry_part: part,
  };
  const [only = []] = parts;
  const geometry: Geometry =
    parts.length > 1
      ? {type: 'MultiPolygon', coordinates: parts.map(areaOf)}
      : {type: 'Polygon', coordinates: areaOf(only)};
  return {type: 'Feature', id, properties, geometry};
}

/** What a tile covers on the plane, with a margin in shares of its side. */
export function tileBox(z: number, x: number, y: number, margin = BUFFER / EXTENT): Box {
  // Inverse Web Mercator, which also takes fractions of a tile: column 580 at zoom 10 is 580 /
  // 1024 * 360 - 180 = 23.90625 degrees. Rows count from the north, so the southern edge belongs
  // to row y + 1.
  const lng = (column: number) => (column / 2 ** z) * 360 - 180;
  const lat = (row: number) => (Math.atan(Math.sinh(Math.PI * (1 - (2 * row) / 2 ** z))) * 180) / Math.PI;
  const [west, south] = spotAt(lng(x - margin), lat(y + 1 + margin));
  const [east, north] = spotAt(lng(x + 1 + margin), lat(y - margin));
  return [west, south, east, north];
}

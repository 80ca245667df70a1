import type {Position} from 'geojson';
import {fromLocalMetres} from '../layer/local-metre-frame.ts';
import type {GroundPoint} from './building-body.ts';
import type {BuildingPart} from './building-parts.ts';
import {fromGrid, type GridPoint} from './owner-tile.ts';

/** A tile in the middle of the city. */
export const TILE = {z: 14, x: 9318, y: 6073, extent: 8192};

const closed = (ring: Position[]) => [...ring, ...ring.slice(0, 1)];

function part(properties: object, rings: Position[][]): BuildingPart {
  return {
    type: 'Feature',
    properties: {render_height: 10, ...properties},
    geometry: {type: 'Polygon', coordinates: rings.map(closed)},
  };
}

/** A house that belongs to no tile, so nothing is rounded or cut. In metres east and south of the city's centre. */
export function house(properties: object, ...rings: GroundPoint[][]): BuildingPart {
  return part(
    properties,
    rings.map(ring => ring.map(fromLocalMetres)),
  );
}

/** A house as a tile carries it, in units of the tile's grid. */
export function tileHouse(ring: GridPoint[], tile = TILE, properties: object = {}): BuildingPart {
  const {z, x, y, extent} = tile;
  const owner = {geometry_tile_z: z, geometry_tile_x: x, geometry_tile_y: y, geometry_tile_extent: extent};
  return part({...owner, ...properties}, [ring.map(point => fromGrid(tile, point))]);
}

export const box = (west: number, north: number, east: number, south: number): [number, number][] => [
  [west, north],
  [east, north],
  [east, south],
  [west, south],
];

import type {Position} from 'geojson';
import {BUILDING_MATERIAL_UNITS, BUILDING_MATERIAL_WORLD, mercator} from '../layer/local-metre-frame.ts';

/**
 * The vector tile that a copy of a building belongs to. A tile carries its buildings some way beyond its own square and
 * cuts them there, so one building can arrive in several copies.
 */
export interface OwnerTile {
  z: number;
  x: number;
  y: number;
  /** Units of the integer grid along a side. */
  extent: number;
}

export type GridPoint = [x: number, y: number];

/** In local metres; north is the smaller y. */
export interface TileSquare {
  west: number;
  east: number;
  north: number;
  south: number;
}

/** Null for buildings that belong to no tile, or state one that cannot be. */
export function ownerTile(properties: Readonly<Record<string, unknown>>): OwnerTile | null {
  const {geometry_tile_z: z, geometry_tile_x: x, geometry_tile_y: y, geometry_tile_extent: extent} = properties;
  if (!isWhole(z, 0, 24) || !isWhole(extent, 256, Number.MAX_SAFE_INTEGER)) return null;
  const last = 2 ** z - 1;
  return isWhole(x, 0, last) && isWhole(y, 0, last) ? {z, x, y, extent} : null;
}

function isWhole(value: unknown, least: number, most: number): value is number {
  return Number.isInteger(value) && (value as number) >= least && (value as number) <= most;
}

export function toGrid({z, x, y, extent}: OwnerTile, [lng = 0, lat = 0]: Position): GridPoint {
  const [worldX, worldY] = mercator([lng, lat]);
  return [Math.round((worldX * 2 ** z - x) * extent), Math.round((worldY * 2 ** z - y) * extent)];
}

export function fromGrid({z, x, y, extent}: OwnerTile, [gridX, gridY]: Readonly<GridPoint>): Position {
  const worldY = (y + gridY / extent) / 2 ** z;
  return [((x + gridX / extent) / 2 ** z) * 360 - 180, latitudeAt(worldY)];
}

/** In degrees, of a place in normalised Web Mercator. */
export function latitudeAt(worldY: number): number {
  return (Math.atan(Math.sinh(Math.PI * (1 - 2 * worldY))) * 180) / Math.PI;
}

/** The edge is no wall but the line along which the tile cut the building, outside its square. */
export function isCut({extent}: OwnerTile, [ax, ay]: Readonly<GridPoint>, [bx, by]: Readonly<GridPoint>): boolean {
  return (ax === bx && (ax < 0 || ax > extent)) || (ay === by && (ay < 0 || ay > extent));
}

/** Rounded as the vertices are, so that the edges of neighbouring tiles are the same numbers. */
export function tileSquare({z, x, y}: OwnerTile): TileSquare {
  const edge = (index: number, axis: 0 | 1) =>
    Math.fround((index / 2 ** z - BUILDING_MATERIAL_WORLD[axis]) / BUILDING_MATERIAL_UNITS);
  return {west: edge(x, 0), east: edge(x + 1, 0), north: edge(y, 1), south: edge(y + 1, 1)};
}

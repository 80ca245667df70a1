import type {Geometry, Position} from 'geojson';
import {toLocalMetres} from '../layer/local-metre-frame.ts';
import type {LngLat} from '../types.ts';
import type {SurfaceMesh} from './surface-mesh.ts';
import {isPosition, type SurfaceRecord} from './surface-records.ts';

/** Metres of the local frame. */
export type GroundPoint = readonly [x: number, y: number];

/** A surface in metres, with the meshes that were last made of it. */
export interface PreparedSurface {
  /** The rings of each polygon, or the lines of a line in one list. */
  readonly coordinates: readonly (readonly (readonly GroundPoint[])[])[];
  readonly minX: number;
  readonly maxX: number;
  readonly minY: number;
  readonly maxY: number;
  /** Of the positions alone. */
  readonly pointBytes: number;
  /** An estimate of what the coordinates keep in memory. */
  readonly baseBytes: number;
  /** The positions and all meshes. */
  byteLength: number;
  retainedBytes: number;
  /** The least recently used first. */
  readonly meshes: Map<string, SurfaceMesh>;
}

/** Null where a single position is unusable, or there is none. */
export function prepareSurface({feature}: Pick<SurfaceRecord, 'feature'>): PreparedSurface | null {
  const parts = partsOf(feature.geometry);
  const positions = parts.flat(2);
  if (!positions.length || !positions.every(isPosition)) return null;

  const coordinates = parts.map(lines => lines.map(line => line.map(at => toLocalMetres(at as LngLat))));
  let [minX, maxX, minY, maxY] = [Infinity, -Infinity, Infinity, -Infinity];
  for (const [x, y] of coordinates.flat(2)) {
    minX = Math.min(minX, x);
    maxX = Math.max(maxX, x);
    minY = Math.min(minY, y);
    maxY = Math.max(maxY, y);
  }
  const listBytes = (list: readonly unknown[]) => 48 + 8 * list.length;
  const lists = [coordinates, ...coordinates, ...coordinates.flat()];
  const baseBytes = 512 + 96 * positions.length + lists.reduce((sum, list) => sum + listBytes(list), 0);
  const pointBytes = 16 * positions.length;
  return {
    coordinates,
    minX,
    maxX,
    minY,
    maxY,
    pointBytes,
    baseBytes,
    byteLength: pointBytes,
    retainedBytes: baseBytes,
    meshes: new Map(),
  };
}

function partsOf(geometry: Geometry): Position[][][] {
  switch (geometry.type) {
    case 'LineString':
      return [[geometry.coordinates]];
    case 'MultiLineString':
    case 'Polygon':
      return [geometry.coordinates];
    case 'MultiPolygon':
      return geometry.coordinates;
    default:
      return [];
  }
}

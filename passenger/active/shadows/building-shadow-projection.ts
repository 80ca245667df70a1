import type {Feature, FeatureCollection, Polygon, Position} from 'geojson';
import {METRES_PER_DEGREE} from '../../../shared/ground.ts';
import {type BuildingSource, groundShadow, outerBox, polygonsOf, standingHeights} from '../buildings/building-parts.ts';
import {retainedGeometryBytes} from '../cost/retained-geometry-bytes.ts';
import type {MapResourceBudget} from '../types.ts';
import {casterKey} from './building-shadow-casters.ts';
import {type Kept, limitOf, RecentlyUsed} from './recently-used.ts';

/** The roof and each wall of buildings, laid on the ground along the light; their union is the shadow. */
export type ProjectedShadow = FeatureCollection<Polygon, Record<string, never>>;

/** Walls and roof share the position objects of their corners, so whoever reads them works each corner out once. */
export function buildingShadowGeometry(buildings: Iterable<BuildingSource>, bearing = 0): ProjectedShadow {
  const features: ProjectedShadow['features'] = [];
  const seen = new Set<string>();
  for (const {properties, geometry} of buildings) {
    const heights = standingHeights(properties);
    const polygons = polygonsOf(geometry);
    if (!heights || polygons.length === 0) continue;
    const identity = JSON.stringify([heights.height, heights.base, geometry?.coordinates]);
    if (seen.has(identity)) continue;
    seen.add(identity);

    const top = thrownFrom(heights.height, bearing);
    const base = thrownFrom(heights.base, bearing);
    for (const rings of polygons) {
      if (!outerBox(rings)) continue;
      features.push(polygon(rings.map(ring => ring.map(top))));
      for (const ring of rings) {
        ring.slice(1).forEach((end, i) => {
          const start = ring[i] ?? end;
          features.push(polygon([[base(start), base(end), top(end), top(start), base(start)]]));
        });
      }
    }
  }
  return {type: 'FeatureCollection', features};
}

/** One for all, as thousands of polygons are sent to the worker at a time. */
const NO_PROPERTIES: Record<string, never> = Object.freeze({});

function polygon(coordinates: Position[][]): Feature<Polygon, Record<string, never>> {
  return {type: 'Feature', properties: NO_PROPERTIES, geometry: {type: 'Polygon', coordinates}};
}

/** Where a point at this height throws its shadow. */
function thrownFrom(height: number, bearing: number): (position: Position) => Position {
  if (height === 0) return position => position;
  const {east, north} = groundShadow(bearing);
  const known = new Map<Position, Position>();
  return position => {
    let thrown = known.get(position);
    if (!thrown) {
      const [lng = 0, lat = 0] = position;
      const narrowing = Math.cos((lat * Math.PI) / 180);
      thrown = [lng + (east * height) / (METRES_PER_DEGREE * narrowing), lat + (north * height) / METRES_PER_DEGREE];
      known.set(position, thrown);
    }
    return thrown;
  };
}

const estimates = new WeakMap<object, number>();

/** Of a projected building; it never changes, so it is measured once. */
export function projectedBytes(collection: object): number {
  const bytes = estimates.get(collection) ?? retainedGeometryBytes(collection);
  estimates.set(collection, bytes);
  return bytes;
}

export interface ShadowProjectionCache {
  /** An unchanged building gets the very same collection again, so that later steps know it by identity. */
  project(building: BuildingSource, key?: string): ProjectedShadow;
  retainedBytes(groups: readonly ProjectedShadow[]): number;
  stats(): {entries: number; points: number; hits: number; builds: number};
  clear(): void;
  destroy(): void;
}

interface ProjectionOptions {
  maxEntries?: number;
  maxPoints?: number;
  resourceBudget?: Pick<MapResourceBudget, 'cacheOwner'> | undefined;
}

/** Views next to each other share most of their buildings. */
export function buildingShadowProjectionCache({
  maxEntries,
  maxPoints,
  resourceBudget,
}: ProjectionOptions = {}): ShadowProjectionCache {
  const known = new Map<string, Kept & {collection: ProjectedShadow}>();
  const store = new RecentlyUsed<Kept & {collection: ProjectedShadow}>(
    {entries: limitOf(maxEntries, 1200), weight: limitOf(maxPoints, 160_000)},
    resourceBudget?.cacheOwner('building-shadow-projection'),
  );
  let hits = 0;
  let builds = 0;

  return {
    project(building, key = casterKey(building)) {
      const entry = known.get(key);
      if (entry) {
        store.touch(entry);
        hits++;
        return entry.collection;
      }
      builds++;
      const collection = buildingShadowGeometry([building]);
      const fresh = {
        collection,
        weight: collection.features.reduce((sum, {geometry}) => sum + geometry.coordinates.flat().length, 0),
        bytes: () => projectedBytes(collection) + 2 * key.length,
        forget: () => known.delete(key),
      };
      if (store.admit(fresh)) known.set(key, fresh);
      return collection;
    },
    retainedBytes: groups => groups.reduce((sum, group) => sum + projectedBytes(group), 256),
    stats: () => ({entries: store.size, points: store.weight, hits, builds}),
    clear: () => store.clear(),
    destroy: () => store.destroy(),
  };
}

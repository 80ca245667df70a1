import {localMetres} from '../../../shared/ground.ts';
import type {LatLng} from '../../../shared/records.ts';
import type {RendererMap} from '../../active/types.ts';

const REACH = 34; // m to each side of the fix
const BESIDE = 18; // m; a street further away is not where the passenger stands
const MARGIN = 6; // m by which the next street must at least be further away

export type DrawnRoads = Pick<
  RendererMap,
  'getLayer' | 'getZoom' | 'isSourceLoaded' | 'project' | 'queryRenderedFeatures'
>;

/**
 * The named street beside a fix, from the roads that the map has already drawn. Null while there is any doubt: a wrong
 * street sends the driver around the block.
 */
export function renderedPickupStreet(map: DrawnRoads, fix: LatLng & {accuracy: number}): string | null {
  const layer = map.getLayer('roads');
  if (!layer || !(fix.accuracy <= 30) || map.getZoom() < 14) return null;
  if (layer.source && map.isSourceLoaded?.(layer.source) === false) return null;

  const metres = localMetres(fix);
  const distances = new Map<string, number>();
  for (const {properties, geometry} of map.queryRenderedFeatures(boxAround(map, fix), {layers: ['roads']})) {
    const name: unknown = properties['name:bg'] || properties['name'];
    const counts =
      typeof name === 'string' &&
      properties['geometry_source'] === 'openstreetmap-current' &&
      properties['routable'] !== false &&
      properties['construction'] !== true &&
      properties['brunnel'] !== 'tunnel';
    if (!counts) continue;

    const lines =
      geometry.type === 'LineString'
        ? [geometry.coordinates]
        : geometry.type === 'MultiLineString'
          ? geometry.coordinates
          : [];
    for (const line of lines) {
      const path = line.map(([lng = 0, lat = 0]) => metres({lat, lng}));
      const distance = distanceToPath(path);
      if (distance < (distances.get(name) ?? Number.POSITIVE_INFINITY)) distances.set(name, distance);
    }
  }

  const [nearest, next] = [...distances].sort(([, a], [, b]) => a - b);
  if (!nearest || nearest[1] > BESIDE) return null;
  const clear = !next || next[1] - nearest[1] >= Math.max(MARGIN, fix.accuracy);
  return clear ? nearest[0] : null;
}

/** The part of the screen that the square around the fix takes, however the map is turned. */
function boxAround(map: DrawnRoads, fix: LatLng): [[number, number], [number, number]] {
  const [east, north] = localMetres(fix)({lat: fix.lat + 1, lng: fix.lng + 1});
  const corners = [-1, 1].flatMap(x =>
    [-1, 1].map(y => map.project([fix.lng + (x * REACH) / east, fix.lat + (y * REACH) / north])),
  );
  const xs = corners.map(({x}) => x);
  const ys = corners.map(({y}) => y);
  return [
    [Math.min(...xs), Math.min(...ys)],
    [Math.max(...xs), Math.max(...ys)],
  ];
}

type Metres = [east: number, north: number];

/** From the origin to the nearest place on any of the path's segments. */
function distanceToPath(path: Metres[]): number {
  return path.slice(1).reduce((least, [x2, y2], at) => {
    const [x1, y1] = path[at] as Metres;
    const [dx, dy] = [x2 - x1, y2 - y1];
    const length = dx * dx + dy * dy;
    const along = length === 0 ? 0 : Math.min(1, Math.max(0, -(x1 * dx + y1 * dy) / length));
    return Math.min(least, Math.hypot(x1 + along * dx, y1 + along * dy));
  }, Number.POSITIVE_INFINITY);
}

/*
 * Builds a small rectangle at each open tunnel mouth, as wide as the tunnel and reaching inwards.
 * Ends are first counted by key over all tunnels; a key seen twice joins two pieces of tunnel and
 * gets no patch.
 */
import type {FeatureCollection, Polygon} from 'geojson';
import {fromLocalMetres} from '../layer/local-metre-frame.ts';
import {directionOf} from '../route/ribbon-side.ts';
import {endKeys, type GroundPoint, type RoadStructureIndex} from './grade-separated-geometry.ts';

const REACH = 7; // metres into the tunnel

/** A patch at each mouth of the tunnels; ends that go on in another tunnel have none. */
export function tunnelEntryContext({tunnels}: Pick<RoadStructureIndex, 'tunnels'>): FeatureCollection<Polygon> {
  const ends = new Map<string, number>();
  for (const key of tunnels.flatMap(endKeys)) ends.set(key, (ends.get(key) ?? 0) + 1);

  const features = tunnels.flatMap(tunnel => {
    const {id, width, points} = tunnel;
    const mouths = [
      [points[0], points[1]],
      [points.at(-1), points.at(-2)],
    ] as [GroundPoint, GroundPoint][];
    // Relies on `endKeys` naming the first end before the last, as `mouths` does.
    const open = mouths.filter((_, i) => ends.get(endKeys(tunnel)[i] ?? '') === 1);
    return open.map(([mouth, inner]): FeatureCollection<Polygon>['features'][number] => ({
      type: 'Feature',
      properties: {source_feature_id: id, geometry_source: 'osm-tunnel-way-endpoint', depth_known: false},
      geometry: {type: 'Polygon', coordinates: [entry(mouth, inner, width / 2)]},
    }));
  });
  return {type: 'FeatureCollection', features};
}

function entry(mouth: GroundPoint, inner: GroundPoint, half: number) {
  const [ux, uy] = directionOf(mouth, inner);
  // Stops at the next point, beyond which the tunnel may bend: 3 m away gives 3, 100 m gives 7.
  const reach = Math.min(REACH, Math.hypot(inner[0] - mouth[0], inner[1] - mouth[1]));
  const corner = (inward: number, side: number) =>
    fromLocalMetres([mouth[0] + ux * inward - uy * side, mouth[1] + uy * inward + ux * side]);
  // The first corner is repeated because a GeoJSON ring must be closed.
  return [corner(0, half), corner(reach, half), corner(reach, -half), corner(0, -half), corner(0, half)];
}

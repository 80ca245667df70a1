import type {Feature, Polygon, Position} from 'geojson';
import {BUILDING_MATERIAL_UNITS, BUILDING_MATERIAL_WORLD} from '../layer/local-metre-frame.ts';
import {type BuildingPartRecord, type BuildingSource, visibleBuildingMaterialRecords} from './building-parts.ts';
import type {LoadedBuildingFeature} from './building-source-admission.ts';

export {
  type BuildingSourceAdmission,
  type LoadedBuildingFeature,
  loadedBuildingSourceFeatures,
  renderedBuildingFeatures,
  sharedBuildingSourceAdmission,
} from './building-source-admission.ts';
export {buildingSourceRecordCache, type SourceRecordCache} from './building-source-records.ts';

/** Of a part, in local metres: two x, two y, foot and top. */
type VolumeBox = readonly [x0: number, x1: number, y0: number, y1: number, base: number, height: number];

export interface BuildingVolumeRecord extends BuildingPartRecord {
  volume: VolumeBox | null;
}

/** A matrix from local metres to clip space, column by column. */
type ClipMatrix = ArrayLike<number>;

/** Metres that cover what rounding makes of a place on its way through degrees. */
const SPARE = 0.1;

export const byKey = (a: {key: string}, b: {key: string}) => (a.key < b.key ? -1 : a.key > b.key ? 1 : 0);

export function buildingVolumeQuerySnapshot(features: Iterable<BuildingSource>): BuildingVolumeRecord[] {
  return visibleBuildingMaterialRecords(features, null, {meshOnly: true})
    .map(record => {
      const {properties, geometry} = record.feature;
      return {...record, volume: volumeBox(geometry.coordinates, properties)};
    })
    .sort(byKey);
}

/** Those that can reach the screen, even with nothing but a roof that rises into it from a foot far below. */
export function visibleBuildingVolumeRecords<Volume extends {volume: VolumeBox | null}>(
  snapshot: readonly Volume[],
  matrix: ClipMatrix,
): Volume[] {
  return matrix.length === 16 ? snapshot.filter(({volume}) => meetsClip(volume, matrix)) : [];
}

/** Leaves out what stands far from the screen before anybody prepares it. What remains still needs the exact test. */
export function nearbyBuildingFeatures(
  features: readonly LoadedBuildingFeature[],
  matrix: ClipMatrix,
): LoadedBuildingFeature[] {
  const x = (world: number) => (world - BUILDING_MATERIAL_WORLD[0]) / BUILDING_MATERIAL_UNITS;
  const y = (world: number) => (world - BUILDING_MATERIAL_WORLD[1]) / BUILDING_MATERIAL_UNITS;
  return features.filter(({worldBox, properties}) => {
    if (!worldBox) return true;
    const [west, north, east, south] = worldBox;
    const height = Number(properties['render_height'] ?? 0);
    return meetsClip([x(west) - SPARE, x(east) + SPARE, y(north) - SPARE, y(south) + SPARE, 0, height], matrix);
  });
}

export function buildingVolumeIntersectsClip(
  polygon: Position[][],
  properties: LoadedBuildingFeature['properties'],
  matrix: ClipMatrix,
): boolean {
  return matrix.length === 16 && meetsClip(volumeBox(polygon, properties), matrix);
}

/** One feature for each polygon that can reach the screen. */
export function visibleBuildingVolumeFeatures(
  features: Iterable<LoadedBuildingFeature>,
  matrix: ClipMatrix,
): Feature<Polygon>[] {
  const visible: Feature<Polygon>[] = [];
  for (const {properties, geometry, tile} of features) {
    const polygons = geometry.type === 'Polygon' ? [geometry.coordinates] : geometry.coordinates;
    for (const coordinates of polygons) {
      if (!buildingVolumeIntersectsClip(coordinates, properties, matrix)) continue;
      visible.push({type: 'Feature', properties, geometry: {type: 'Polygon', coordinates}, ...(tile && {tile})});
    }
  }
  return visible;
}

/** Null for what is no volume. */
function volumeBox(polygon: Position[][], properties: LoadedBuildingFeature['properties']): VolumeBox | null {
  const height = Number(properties['render_height'] ?? Number.NaN);
  const base = Number(properties['render_min_height'] ?? 0);
  const isVolume = properties['hide_3d'] !== true && base >= 0 && height > base && height <= 500;
  if (!isVolume || polygon.length === 0) return null;

  let [west, south, east, north] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const ring of polygon) {
    if (ring.length < 4) return null;
    for (const [lng = Number.NaN, lat = Number.NaN] of ring) {
      if (!Number.isFinite(lng) || !(Math.abs(lat) <= 85)) return null;
      west = Math.min(west, lng);
      east = Math.max(east, lng);
      south = Math.min(south, lat);
      north = Math.max(north, lat);
    }
  }
  return [localX(west), localX(east), localY(north), localY(south), base, height];
}

const localX = (lng: number) => ((lng + 180) / 360 - BUILDING_MATERIAL_WORLD[0]) / BUILDING_MATERIAL_UNITS;
const localY = (lat: number) => {
  const world = (1 - Math.asinh(Math.tan((lat * Math.PI) / 180)) / Math.PI) / 2;
  return (world - BUILDING_MATERIAL_WORLD[1]) / BUILDING_MATERIAL_UNITS;
};

/** False only for a box that lies wholly beyond one plane; boxes on a plane or across the near one stay. */
function meetsClip(box: VolumeBox | null, matrix: ClipMatrix): boolean {
  if (!box) return false;
  const m = (i: number) => matrix[i] as number;
  let outside = 0b111111; // the planes that all corners so far lie beyond
  for (let corner = 0; corner < 8; corner++) {
    const px = box[corner & 1] as number;
    const py = box[2 + ((corner >> 1) & 1)] as number;
    const pz = box[4 + (corner >> 2)] as number;
    const x = m(0) * px + m(4) * py + m(8) * pz + m(12);
    const y = m(1) * px + m(5) * py + m(9) * pz + m(13);
    const z = m(2) * px + m(6) * py + m(10) * pz + m(14);
    const w = m(3) * px + m(7) * py + m(11) * pz + m(15);
    if (!Number.isFinite(x + y + z + w)) return false;
    const edge = 1e-7 * Math.max(1, Math.abs(w));
    const beyond =
      (x < -w - edge ? 1 : 0) |
      (x > w + edge ? 2 : 0) |
      (y < -w - edge ? 4 : 0) |
      (y > w + edge ? 8 : 0) |
      (z < -w - edge ? 16 : 0) |
      (z > w + edge ? 32 : 0);
    outside &= beyond;
    if (outside === 0) return true;
  }
  return false;
}

import {METRES_PER_DEGREE} from '../../../shared/ground.ts';
import {PASSENGER_CITY_MESH_DETAIL_ZOOM} from '../appearance/scene-detail.ts';
import {BUILDING_MATERIAL_ORIGIN} from '../layer/local-metre-frame.ts';
import type {LatLng, LngLat} from '../types.ts';
import type {BuildingPart, GeographicBox} from './building-parts.ts';

/**
 * Which parts get shoulders, contact bands and shadows on their roofs: near the ground all of them, from further up
 * those within some metres of a place. Footprints, heights and walls are the same in every tier.
 */
export type MeshDetailTier = {tier: 'street'} | {tier: 'overview'; center: LngLat; radius: number};

/** A tier together with what the asking layer keeps beside it; the mesh depends on the tier alone. */
export type BuildingMeshOptions = MeshDetailTier & {viewportBounds?: GeographicBox; generation?: number};

/** From here on a camera sees so far that most roof details would be smaller than a pixel. */
const HORIZON_PITCH = 65;
/** The detailed place moves in such steps, so that small pans keep it. */
const STEP = 80; // m

/** Metres of roof detail around the place, by the least zoom. */
const RADII = [
  [PASSENGER_CITY_MESH_DETAIL_ZOOM, 320],
  [17, 180],
  [16.5, 140],
  [16, 110],
  [-Infinity, 80],
] as const;

const narrowing = (latitude: number) => Math.cos((latitude * Math.PI) / 180);
const METRES = {lng: METRES_PER_DEGREE * narrowing(BUILDING_MATERIAL_ORIGIN[1]), lat: METRES_PER_DEGREE};

export function buildingMaterialLOD(zoom: number, center?: Readonly<LatLng> | null, pitch = 0): MeshDetailTier {
  const toHorizon = Number.isFinite(pitch) && pitch >= HORIZON_PITCH;
  if (!Number.isFinite(zoom) || (zoom >= PASSENGER_CITY_MESH_DETAIL_ZOOM && !toHorizon)) return {tier: 'street'};

  const [lng, lat] = center ? [center.lng, center.lat] : BUILDING_MATERIAL_ORIGIN;
  const snapped = (degrees: number, metres: number) => (Math.round((degrees * metres) / STEP) * STEP) / metres;
  const [, radius] = RADII.find(([least]) => zoom >= least) ?? RADII[4];
  return {tier: 'overview', center: [snapped(lng, METRES.lng), snapped(lat, METRES.lat)], radius};
}

export function buildingPartHasRoofDetail(
  {geometry}: BuildingPart,
  options: MeshDetailTier = {tier: 'street'},
): boolean {
  if (options.tier !== 'overview') return true;
  const [outer = []] = geometry.coordinates;
  if (!outer.length) return false;

  const [lng, lat] = options.center;
  const beyond = (values: readonly number[], place: number) =>
    Math.max(Math.min(...values) - place, 0, place - Math.max(...values));
  const east = beyond(
    outer.map(([x = 0]) => x),
    lng,
  );
  const north = beyond(
    outer.map(([, y = 0]) => y),
    lat,
  );
  return METRES_PER_DEGREE * Math.hypot(east * narrowing(lat), north) < options.radius;
}

import {type BuildingBody, boxesMeet} from './building-body.ts';
import type {BuildingGeometryCache, RoofLighting} from './building-material-cache.ts';
import type {BatchRecord} from './building-material-geometry.ts';
import {roofDetailMesh} from './building-part-mesh.ts';
import {
  buildingRoofContact,
  buildingRoofWallIndexSteps,
  PASSENGER_ROOF_CONTACT_METRES,
} from './building-roof-contact.ts';
import {
  buildingRoofKeyShadowIndexSteps,
  buildingRoofKeyShadows,
  keyShadowDirection,
} from './building-roof-key-shadows.ts';
import type {RoofWall} from './building-roof-walls.ts';

interface LitRoof {
  identity: string;
  lighting: RoofLighting;
}

/**
 * What the higher parts around them leave of the light on all detailed roofs. Pauses after each roof. A roof's light is
 * kept under the walls that shape it, so parts that arrive elsewhere do not disturb it.
 */
export function* buildingRoofLightingSteps(
  records: readonly BatchRecord[],
  cache: BuildingGeometryCache | null,
): Generator<void, LitRoof[]> {
  const detailed: BatchRecord[] = [];
  for (const record of records) {
    if (record.detailed) detailed.push(record);
    yield;
  }
  if (!detailed.length) return [];

  const casters = yield* castersOn(detailed, records);
  const contacts = yield* buildingRoofWallIndexSteps(casters);
  const shadows = yield* buildingRoofKeyShadowIndexSteps(casters);
  const signature = wallSignatures();

  const lit: LitRoof[] = [];
  for (const {key, identity, part} of detailed) {
    const {building} = part;
    const contactWalls = signature.sorted(contacts.query(building));
    const walls = signature.sorted(shadows.query(building));
    const roofKey = JSON.stringify([key, contactWalls.map(signature.of), walls.map(signature.of)]);
    let lighting = cache?.getRoof(roofKey);
    if (!lighting) {
      const contact = buildingRoofContact(building, contacts, contactWalls).triangles;
      const shadow = buildingRoofKeyShadows(building, shadows, contacts, {walls, contactWalls}).triangles;
      lighting = {
        vertices: roofDetailMesh([...contact, ...shadow], part),
        roofContactTriangles: contact.length,
        roofKeyShadowTriangles: shadow.length,
      };
      cache?.putRoof(roofKey, lighting);
    }
    lit.push({identity, lighting});
    yield;
  }
  return lit;
}

/** The bodies near and high enough to change the light on a detailed roof. */
function* castersOn(
  detailed: readonly BatchRecord[],
  records: readonly BatchRecord[],
): Generator<void, BuildingBody[]> {
  const all = {west: Infinity, east: -Infinity, south: Infinity, north: -Infinity};
  let lowest = Infinity;
  for (const {building} of detailed.map(({part}) => part)) {
    all.west = Math.min(all.west, building.bounds.west);
    all.east = Math.max(all.east, building.bounds.east);
    all.south = Math.min(all.south, building.bounds.south);
    all.north = Math.max(all.north, building.bounds.north);
    lowest = Math.min(lowest, building.height);
    yield;
  }
  const {slope} = keyShadowDirection();
  const casters: BuildingBody[] = [];
  for (const {building} of records.map(({part}) => part)) {
    const reach = Math.max(PASSENGER_ROOF_CONTACT_METRES, (building.height - lowest) * slope + 2);
    if (detailed.length === records.length || boxesMeet(building.bounds, all, reach)) casters.push(building);
    yield;
  }
  return casters;
}

/**
 * Walls as texts. In their order the walls of a roof are the same list whichever parts were read first, and so are the
 * triangles made from them.
 */
function wallSignatures() {
  const texts = new WeakMap<RoofWall, string>();
  const of = (wall: RoofWall): string => {
    let text = texts.get(wall);
    if (text === undefined) {
      const {a, b, outwards, height, base} = wall;
      text = JSON.stringify([a, b, outwards, height, base]);
      texts.set(wall, text);
    }
    return text;
  };
  const sorted = <Wall extends RoofWall>(walls: Wall[]): Wall[] =>
    walls.sort((a, b) => (of(a) < of(b) ? -1 : of(a) > of(b) ? 1 : 0));
  return {of, sorted};
}

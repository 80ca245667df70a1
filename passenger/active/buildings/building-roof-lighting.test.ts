/*
 * Checks how higher parts and a roof's own edges change its light: the dark strip at the foot of a
 * wall, the cast shadow and the leaning normals of the soft edge. Fixture houses become bodies,
 * the index generators run to their end, and then single points are sampled or the triangles are
 * inspected. The last case tests by itself the cell walk that feeds the contact index.
 */
import {expect, test} from 'vitest';
import {type BuildingBody, cross, type GroundPoint} from './building-body.ts';
import {prepareBuildingMaterial} from './building-part-mesh.ts';
import type {BuildingPart} from './building-parts.ts';
import {buildingRoofContact, buildingRoofSurfaceAt, buildingRoofWallIndexSteps} from './building-roof-contact.ts';
import {
  buildingRoofKeyShadowIndexSteps,
  buildingRoofKeyShadows,
  buildingRoofKeyVisibilityAt,
} from './building-roof-key-shadows.ts';
import {standingWalls, wallCells} from './building-roof-walls.ts';
import {box, house, tileHouse} from './buildings.fixture.ts';

function bodyOf(part: BuildingPart): BuildingBody {
  const building = prepareBuildingMaterial(part)?.building;
  if (!building) throw new Error('The house does not stand');
  return building;
}

/**
 * The yielded values are empty pauses; the index arrives only with the step that is done, which a
 * for-of loop would drop.
 */
function finished<Result>(steps: Generator<void, Result>): Result {
  for (;;) {
    const step = steps.next();
    if (step.done) return step.value;
  }
}

/** A 10 m roof from 0 to 30 m east, with others around it. */
function roofAmong(...others: BuildingPart[]) {
  // This very object must also be in the list and in the queries, because an index leaves out the
  // receiver's own walls by identity.
  const roof = bodyOf(house({render_height: 10}, box(0, 0, 30, 30)));
  const bodies = [roof, ...others.map(bodyOf)];
  const contacts = finished(buildingRoofWallIndexSteps(bodies));
  const shadows = finished(buildingRoofKeyShadowIndexSteps(bodies));
  const occlusionAt = (point: GroundPoint) => buildingRoofSurfaceAt(roof, contacts.query(roof), point).occlusion;
  const visibilityAt = (point: GroundPoint) => buildingRoofKeyVisibilityAt(point, 10, shadows.query(roof));
  return {
    occlusionAt,
    visibilityAt,
    contactTriangles: buildingRoofContact(roof, contacts).triangles,
    shadowTriangles: buildingRoofKeyShadows(roof, shadows, contacts).triangles,
  };
}

/**
 * Shares the edge x = 0 with the roof, so a point's x is its distance from the wall.
 */
const westOf = (height: number, base = 0) =>
  house({render_height: height, render_min_height: base}, box(-20, 0, 0, 30));

// At 11 m the rise of 1 m gives half strength: 1 - 0.2 * 0.5 = 0.9. From 2 m of rise the strength
// stays at 1. At 0.72 m away, (1 - 0.45)² * 0.2 = 0.0605 is lost. A rise of 0.04 m is dropped by
// the query.
test.each([
  [10.04, 0, 1],
  [10.06, 0, 0.994],
  [11, 0, 0.9],
  [12, 0, 0.8],
  [40, 0, 0.8],
  [12, 0.72, 0.9395],
  [12, 1.6, 1],
])('beside a wall %d m high a 10 m roof keeps, %d m away, %d of the ambient light', (height, away, light) => {
  const {occlusionAt, contactTriangles} = roofAmong(westOf(height));
  expect(occlusionAt([away, 15])).toBeCloseTo(light, 3);
  expect(contactTriangles.length > 0).toBe(height > 10.05);
});

test('around the rounded corner of a higher house the strip has no gaps', () => {
  const tower = tileHouse(box(4000, 4000, 4100, 4100), undefined, {render_height: 20});
  const {west, south} = bodyOf(tower).bounds;
  const roof = bodyOf(house({render_height: 10}, box(west - 5, south - 5, west + 20, south + 20)));
  const {triangles} = buildingRoofContact(roof, finished(buildingRoofWallIndexSteps([roof, bodyOf(tower)])));
  const isCovered = ([x, y]: GroundPoint) =>
    triangles.some(([a, b, c]) => {
      // Either winding passes, and a zero counts as inside, so a point on the seam of two
      // triangles is no gap.
      const sides = [cross(a.point, b.point, [x, y]), cross(b.point, c.point, [x, y]), cross(c.point, a.point, [x, y])];
      return sides.every(side => side >= 0) || sides.every(side => side <= 0);
    });
  for (let degrees = 0; degrees <= 90; degrees += 3) {
    const angle = (degrees * Math.PI) / 180;
    // The arc runs from 1.3 m beyond the west bound to 1.3 m beyond the south bound, within the
    // strip's 1.6 m.
    const place = [west + 0.9 - 2.2 * Math.cos(angle), south + 0.9 - 2.2 * Math.sin(angle)] as const;
    expect([degrees, isCovered(place)]).toEqual([degrees, true]);
  }
});

test('a corner between two walls is as dark as the darker of them', () => {
  const {occlusionAt} = roofAmong(westOf(30), house({render_height: 11}, box(0, -20, 30, 0)));
  // The walls take 0.2 and 0.1 here; adding them would give 0.7.
  expect(occlusionAt([0, 0])).toBeCloseTo(0.8);
});

test('a shadow falls to the north-east, dark at its wall and soft at its far end', () => {
  const {visibilityAt, shadowTriangles} = roofAmong(westOf(20));
  // 45° to the wall it reaches 6.745 m along its way: 4.77 m from the wall. The last 0.7 m of them are soft.
  const lights = [0, 4, 4.42, 4.77, 6].map(away => visibilityAt([away, 15]));
  expect(lights).toEqual([0.45, 0.45, 0.725, 1, 1].map(light => expect.closeTo(light, 2)));
  expect(shadowTriangles.flat().some(({occlusion}) => occlusion < 1)).toBe(true);

  // The wall beside the roof faces the light here, so the index skips it however high it is.
  const eastern = house({render_height: 50}, box(30, 0, 50, 30));
  expect(roofAmong(eastern).shadowTriangles).toEqual([]);
  // Two full shadows overlap and the minimum counts, not the product.
  expect(roofAmong(westOf(20), westOf(40)).visibilityAt([1, 15])).toBeCloseTo(0.45);
});

test('a part that hangs above a roof leaves no contact strip, and a shadow that stands off', () => {
  const {contactTriangles, visibilityAt} = roofAmong(westOf(20, 15));
  expect(contactTriangles).toEqual([]);
  // The gap of 5 m under the part moves the shadow's start to about 2.4 m from the wall.
  expect([1, 3].map(away => visibilityAt([away, 15]))).toEqual([1, 0.45]);
});

test('the soft edge of a roof is 0.7 m wide, around rounded corners too, and leaves courtyards open', () => {
  const court = bodyOf(house({}, box(0, 0, 40, 30), box(10, 10, 30, 20)));
  const up = (building: BuildingBody, point: GroundPoint) => buildingRoofSurfaceAt(building, [], point).normal[2];
  const edge = Math.cos((32 * Math.PI) / 180);
  const half = Math.cos((16 * Math.PI) / 180);
  // The lean falls from 32° at the edge to 16° halfway in. At 10 m the courtyard begins, and 10.5
  // m lies under no shoulder, so the normal is upright.
  const heights = [0, 0.35, 0.7, 5, 9.3, 9.65, 10, 10.5].map(x => up(court, [x, 15]));
  expect(heights).toEqual([edge, half, 1, 1, 1, half, edge, 1].map(value => expect.closeTo(value, 5)));

  const rounded = bodyOf(tileHouse(box(4000, 4000, 4100, 4100)));
  const {west, east, south, north} = rounded.bounds;
  expect(up(rounded, [west + 0.35, (south + north) / 2])).toBeCloseTo(half, 2);
  const corner = standingWalls(rounded).find(({a: [x, y]}) => x > west + 0.1 && x < east - 0.1 && y < south + 1);
  const [x, y] = corner?.a ?? [0, 0];
  expect(up(rounded, [x, y + 0.1])).toBeLessThan(0.95);
});

test('a wall is found from every cell that it runs through', () => {
  const cells = (a: GroundPoint, b: GroundPoint) => {
    const visited: string[] = [];
    wallCells(a, b, key => visited.push(key));
    expect(new Set(visited).size).toBe(visited.length);
    return visited;
  };
  // Even this short wall is noted under nine keys, not just one.
  expect(cells([10, 10], [20, 30])).toHaveLength(9);
  expect(cells([10, 10], [630, 620])).toEqual(expect.arrayContaining(['0:0', '5:5', '9:9', '10:10']));
  // A long diagonal must not fill its whole bounding box with keys.
  expect(cells([10, 10], [630, 620])).not.toContain('0:9');
  expect(cells([70, 120], [64, 128])).toContain('1:2'); // ends on a cell's corner
});

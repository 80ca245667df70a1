/*
 * Checks the zoom and pitch limits of roof detail, and how the detailed place and its radius are
 * measured.
 */
import {expect, test} from 'vitest';
import {fromLocalMetres} from '../layer/local-metre-frame.ts';
import {buildingMaterialLOD, buildingPartHasRoofDetail} from './building-material-lod.ts';
import {box, house} from './buildings.fixture.ts';

test.each([
  [17.5, 64.9, null],
  [Number.NaN, 70, null],
  [17.5, 65, 320],
  [17.49, 70, 180],
  [17, 0, 180],
  [16.5, 0, 140],
  [16, 0, 110],
  [12, 0, 80],
])('at zoom %d and pitch %d roofs have detail within %d m', (zoom, pitch, radius) => {
  // A zoom that is not a number gives the street tier, whatever the pitch.
  const tier = buildingMaterialLOD(zoom, {lng: 24.75, lat: 42.14}, pitch);
  expect(tier).toMatchObject(radius === null ? {tier: 'street'} : {tier: 'overview', radius});
});

test('a small pan keeps the detailed place, and its radius counts to the nearest wall', () => {
  const at = (metres: number) => {
    const [lng, lat] = fromLocalMetres([metres, 0]);
    return buildingMaterialLOD(15, {lng, lat});
  };
  const overview = at(0);
  if (overview.tier !== 'overview') throw new Error('No overview');
  // The five places span just one step of 80 m, so rounding crosses one boundary wherever the grid
  // lies.
  const steps = new Set([0, 20, 40, 60, 80].map(metres => JSON.stringify(at(metres))));
  expect(steps.size).toBe(2);

  // The exact place replaces the snapped one, which may lie up to 40 m off and blur the limit of
  // 80 m.
  const tier = {...overview, center: fromLocalMetres([0, 0])};
  const detailed = [79, 82].map(west => buildingPartHasRoofDetail(house({}, box(west, -5, 200, 5)), tier));
  expect(detailed).toEqual([true, false]);
});

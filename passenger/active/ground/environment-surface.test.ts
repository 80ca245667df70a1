/*
 * Runs the surface against a fake map that knows one source, the furniture layers and a layer
 * called `3d`. Each test chooses the answer of the request, waits for `ready`, and then reads what
 * reached the source, the map and `onStats`. The last test needs no surface and checks the canopy
 * filter alone.
 */
import type {FeatureCollection} from 'geojson';
import {expect, test, vi} from 'vitest';
import type {RendererMap} from '../types.ts';
import {passengerCanopyDisplay, passengerEnvironmentDisplay} from './canopy-display.ts';
import {EnvironmentSurface, type EnvironmentSurfaceOptions} from './environment-surface.ts';
import {places, square} from './ground.fixture.ts';

const collection = (...features: object[]) => ({type: 'FeatureCollection', features}) as FeatureCollection;
const lawn = square('x', 9, {kind: 'grass'});
const tree = {type: 'Feature', properties: {kind: 'tree'}, geometry: {type: 'Point', coordinates: places([0, 0])[0]}};

function load(answer: unknown, options: EnvironmentSurfaceOptions = {}) {
  const setData = vi.fn();
  const onStats = vi.fn();
  const map = {
    getSource: (id: string) => (id === 'mapped-environment' ? {setData} : undefined),
    // `3d` is reported as present from the start, so `destroy` finds a layer to remove;
    // `vehicle-3d` is not.
    getLayer: (id: string) => (id.startsWith('environment-furniture') || id === '3d' ? {id} : undefined),
    setLayoutProperty: vi.fn(),
    addLayer: vi.fn(),
    removeLayer: vi.fn(),
  };
  // Being async, it turns an `Error` into a rejected promise, as a failed request would be.
  const request = async () => {
    if (answer instanceof Error) throw answer;
    return answer;
  };
  const surface = new EnvironmentSurface(map as unknown as RendererMap, request, '/environment', {onStats, ...options});
  return {surface, map, setData, onStats, states: () => onStats.mock.calls.map(([record]) => record.state)};
}

test('the mapped grounds fill their source once', async () => {
  const {surface, setData, onStats} = load(collection(lawn, tree), {prepareData: passengerEnvironmentDisplay});
  await surface.ready;
  expect(setData.mock.calls).toEqual([[collection(lawn)]]);
  // Without a renderer, applying the quality after the data reports `flat` as well.
  expect(onStats.mock.calls).toEqual([[{state: 'ready', sourceFeatures: 1}], [{state: 'flat', count: 0}]]);
});

test.each([
  ['no answer', new Error('offline')],
  ['a bare list', [lawn]],
  ['no list', {type: 'FeatureCollection'}],
])('with %s the map stays as it is', async (_, answer) => {
  const {surface, setData, states} = load(answer);
  await surface.ready;
  expect([setData.mock.calls.length, states()]).toEqual([0, ['unavailable']]);
});

test('an answer after the end changes nothing', async () => {
  for (const answer of [collection(lawn), new Error('offline')]) {
    const {surface, setData, onStats} = load(answer);
    // The request has not even been made here, as loading first yields once; its answer then meets
    // a destroyed surface.
    surface.destroy();
    await surface.ready;
    await surface.setQuality('ultra');
    expect([setData.mock.calls.length, onStats.mock.calls.length]).toEqual([0, 0]);
  }
});

test('volumes are loaded once, for a high tier only, and go with the surface', async () => {
  const layer = {id: '3d', setQuality: vi.fn(), refresh: vi.fn()};
  const environmentLayer = vi.fn(() => layer as never);
  const renderer = vi.fn(async () => ({environmentLayer}));
  const {surface, map} = load(collection(lawn, tree), {renderer, quality: 'medium'});
  await surface.ready;
  expect(renderer).not.toHaveBeenCalled();
  const high = surface.setQuality('ultra');
  // Falls back to low while the renderer is still loading. The load is not stopped, but its result
  // is dropped: one renderer call and no layer.
  await surface.setQuality('low');
  await high;
  expect([renderer.mock.calls.length, environmentLayer.mock.calls.length]).toEqual([1, 0]);
  // Both calls wait for the same load, so the renderer is asked only once more and one layer is
  // added.
  await Promise.all([surface.setQuality('high'), surface.setQuality('high')]);
  expect([renderer.mock.calls.length, map.addLayer.mock.calls.length]).toEqual([2, 1]);
  surface.refresh();
  expect(layer.refresh).toHaveBeenCalledOnce();
  surface.destroy();
  surface.destroy();
  expect(map.removeLayer.mock.calls).toEqual([['3d']]);
});

test('of a coarse observation only whole stands of trees are shown', () => {
  const stand = (resolution_m: unknown, source_area_m2?: unknown) =>
    square('x', 9, {kind: 'canopy_area', resolution_m, source_area_m2});
  // 1600 m² is just enough, and an area given as text counts. The text `'5'` is not the number 5,
  // so that stand is not held to the minimum area.
  const shown = [stand(5, 1600), stand(5, '1700'), stand(10), stand('5', 3)];
  const hidden = [stand(5, 1599), stand(5), lawn, {...tree, properties: {kind: 'canopy_area'}}];
  expect(passengerCanopyDisplay(collection(...shown, ...hidden)).features).toEqual(shown);
});

// @vitest-environment happy-dom
import {expect, test, vi} from 'vitest';
import type {MapMode} from '../types.ts';
import {MapScene} from './map-scene.ts';

// Vitest hoists this call above the imports, so MapScene already gets the fixture when it loads
// its renderer.
vi.mock('maplibre-gl', () => import('./renderer.fixture.ts'));

test('the map of a ride has its own fields before its start asks for anything', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  class RideMap extends MapScene {
    readonly heard: MapMode[] = [];
    /**
     * Subclass fields are set only after the base constructor returns; a start that called request
     * during construction would miss this override and the list it fills.
     */
    override readonly request = () => {
      this.heard.push(this.mode);
      return Promise.reject(new Error('No service'));
    };
  }
  const scene = new RideMap(document.createElement('div'), {mode: 'navigation'});
  await scene.ready;
  expect(scene.heard).toEqual(['navigation']);
});

test('a start whose configuration does not come says what was missing', async () => {
  vi.useFakeTimers();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Spying again on an already spied method returns the same mock, which may still hold the
  // earlier test's warnings.
  warn.mockClear();
  const scene = new MapScene(document.createElement('div'), {request: () => new Promise(() => {})});
  // The request never settles, so only a timer can end the start.
  await vi.advanceTimersByTimeAsync(10_000);
  await scene.ready;
  expect(warn.mock.calls).toEqual([['Mobility map:', new Error('Няма отговор за настройките на картата')]]);
  vi.useRealTimers();
});

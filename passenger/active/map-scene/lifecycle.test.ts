// @vitest-environment happy-dom
import {expect, test, vi} from 'vitest';
import type {MapMode} from '../types.ts';
import {MapScene} from './map-scene.ts';

vi.mock('maplibre-gl', () => import('./renderer.fixture.ts'));

test('the map of a ride has its own fields before its start asks for anything', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  class RideMap extends MapScene {
    readonly heard: MapMode[] = [];
    override readonly request = () => {
      this.heard.push(this.mode);
      return Promise.reject(new Error('No service'));
    };
  }
  const scene = new RideMap(document.createElement('div'), {mode: 'navigation'});
  await scene.ready;
  expect(scene.heard).toEqual(['navigation']);
});

import {vi} from 'vitest';
import type {MapSceneOptions, RendererMap} from '../types.ts';
import type {CityParts} from './city-parts.ts';
import {MapScene} from './map-scene.ts';
import {FakeMap} from './renderer.fixture.ts';

/** A scene that stands on such a map as if it had started there. */
export async function sceneOnFakeMap(options: MapSceneOptions = {}, parts: CityParts = {}) {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const container = document.createElement('div');
  container.checkVisibility = () => true; // the stand-in of a browser works out every style for it
  document.body.append(container);
  const scene = new MapScene(
    container,
    {
      appearance: 'passenger-ride',
      qualityLocked: false,
      qualityPreference: 'high',
      displayMode: '3d',
      request: () => Promise.reject(new Error('No service')),
      ...options,
    },
    parts,
  );
  await scene.ready;
  warn.mockRestore();

  const map = new FakeMap();
  const renderer = map as unknown as RendererMap;
  scene.map = renderer;
  scene.loaded = true;
  scene.car.addTo(renderer);
  scene.content.addTo(renderer);
  return {scene, map, container};
}

import type {RendererMap} from '../types.ts';
import type {MapScene} from './map-scene.ts';

/**
 * Takes the renderer's map down, also where a start failed half-way or the graphics context was lost. Surfaces go
 * first, while their layers are there; one failing step never stops the others.
 */
export function tearDown(scene: MapScene): void {
  const {map, photos, content, layers, car, model, regional} = scene;
  scene.loaded = false;
  scene.geography.geographyAvailable = false;
  const steps = [
    () => photos.leaveMap(),
    () => content.destroyTraffic(),
    () => layers.leaveMap(),
    () => content.leaveMap(),
    () => car.leaveMap(),
    () => model.leaveMap(),
    () => regional.stopRegionalCoverage(),
  ];
  for (const step of steps) {
    try {
      step();
    } catch (failure) {
      console.warn('Map removal:', failure);
    }
  }
  scene.map = null;
  removeMap(map);
}

function removeMap(map: RendererMap | null): void {
  if (!map) return;
  removeCustomLayers(map);
  try {
    map.remove();
  } catch (failure) {
    console.warn('Map removal:', failure);
  }
}

/**
 * The renderer does not tell custom layers that their map goes. Each is taken off before, or its workers and listeners
 * would keep the whole map.
 */
export function removeCustomLayers(map: RendererMap): void {
  for (const id of layerIds(map)) {
    try {
      if (map.getLayer(id)?.type === 'custom') map.removeLayer(id);
    } catch (failure) {
      console.warn('Map layer removal:', failure);
    }
  }
}

/** None where the style is gone or on its way back, as after a lost context. */
function layerIds(map: RendererMap): string[] {
  try {
    return [...(map.getLayersOrder?.() ?? [])];
  } catch {
    return [];
  }
}

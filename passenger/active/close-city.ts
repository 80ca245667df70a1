/*
 * Gathers the layers, surfaces and display settings of the close 3D city into one object, so that
 * a caller gets them all with a single import. Its static imports pull in every one of those
 * modules, which is why it has to stay out of the first map's path. The object itself builds no
 * surface until an entry is called.
 */
import {buildingMaterialLayer} from './buildings/building-materials.ts';
import {passengerCityCars} from './city-cars/passenger-city-cars.ts';
import {passengerCanopyDisplay, passengerEnvironmentDisplay} from './ground/canopy-display.ts';
import {EnvironmentSurface} from './ground/environment-surface.ts';
import {worldSurfaceMaterialLayer} from './ground/world-surface-materials.ts';
import type {CloseCity} from './map-scene/city-parts.ts';
import {GradeSeparatedSurface} from './roads/grade-separated-surface.ts';
import {buildingShadowMaterialLayer} from './shadows/building-shadow-materials.ts';
import {BuildingShadowSurface} from './shadows/building-shadow-surface.ts';

/** What this release draws of the close 3D city. Nothing that a first map needs may import this module. */
export const CLOSE_CITY: CloseCity = {
  surfaceCoat: worldSurfaceMaterialLayer,
  buildingMaterials: buildingMaterialLayer,
  // Classes need new, hence the wrappers. This one also supplies the shadow material layer, which
  // the caller does not pass.
  buildingShadows: (map, isVisible, onStats, options) =>
    new BuildingShadowSurface(map, isVisible, onStats, buildingShadowMaterialLayer, options),
  roadStructures: (map, request, url, options) => new GradeSeparatedSurface(map, request, url, options),
  environment: (map, request, url, options) => new EnvironmentSurface(map, request, url, options),
  canopyDisplay: passengerCanopyDisplay,
  environmentDisplay: passengerEnvironmentDisplay,
  cityCars: passengerCityCars,
};

import {buildingMaterialLayer} from './buildings/building-materials.ts';
import {passengerCityCars} from './city-cars/passenger-city-cars.ts';
import type {CloseCity} from './map-scene/city-parts.ts';
import {GradeSeparatedSurface} from './roads/grade-separated-surface.ts';
import {buildingShadowMaterialLayer} from './shadows/building-shadow-materials.ts';
import {BuildingShadowSurface} from './shadows/building-shadow-surface.ts';

/** What this release draws of the close 3D city. Nothing that a first map needs may import this module. */
export const CLOSE_CITY: CloseCity = {
  buildingMaterials: buildingMaterialLayer,
  buildingShadows: (map, isVisible, onStats, options) =>
    new BuildingShadowSurface(map, isVisible, onStats, buildingShadowMaterialLayer, options),
  roadStructures: (map, request, url, options) => new GradeSeparatedSurface(map, request, url, options),
  cityCars: passengerCityCars,
};

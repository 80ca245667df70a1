import {buildingMaterialLayer} from './buildings/building-materials.ts';
import {passengerCityCars} from './city-cars/passenger-city-cars.ts';
import type {CloseCity} from './map-scene/city-parts.ts';
import {GradeSeparatedSurface} from './roads/grade-separated-surface.ts';

/** What this release draws of the close 3D city. Nothing that a first map needs may import this module. */
export const CLOSE_CITY: CloseCity = {
  buildingMaterials: buildingMaterialLayer,
  roadStructures: (map, request, url, options) => new GradeSeparatedSurface(map, request, url, options),
  cityCars: passengerCityCars,
};

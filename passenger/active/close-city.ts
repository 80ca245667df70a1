import {passengerCityCars} from './city-cars/passenger-city-cars.ts';
import type {CloseCity} from './map-scene/city-parts.ts';

/** What this release draws of the close 3D city. Nothing that a first map needs may import this module. */
export const CLOSE_CITY: CloseCity = {
  cityCars: passengerCityCars,
};

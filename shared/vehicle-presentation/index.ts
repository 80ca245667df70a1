/*
 * Makes the page's one vehicle presentation and publishes it under its name.
 */
import {publish} from '../page-scope.ts';
import {createVehiclePresentation} from './vehicle-presentation.ts';

publish({VehiclePresentation: createVehiclePresentation()});

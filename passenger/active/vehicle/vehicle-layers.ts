/** The module that is loaded when a map first shows a car close up; both of its uses need the 3D library. */
export {fleetDetail, fullFleetIoniq} from '../city-cars/passenger-fleet-detail.ts';
export {vehicleLayer} from './vehicle.ts';

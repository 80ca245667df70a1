export {mountVehicleInspection} from '../../passenger/vehicle-inspection/vehicle-inspection.ts';

export {
  makeAsphalt,
  makeHeadlightWash,
  makeVehicleEnvironment,
  mountWelcomeScene,
} from '../../passenger/welcome-scene/welcome-scene.ts';

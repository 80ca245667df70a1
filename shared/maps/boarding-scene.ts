export {mountBoardingScene, warmBoardingScene} from '../../passenger/boarding-scene/boarding-scene.ts';

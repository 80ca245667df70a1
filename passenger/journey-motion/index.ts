/*
 * Creates the motion object and publishes it with its transition function.
 */
import {publish} from '../../shared/page-scope.ts';
import {create} from './journey-motion.ts';

const motion = create();
publish({PassengerJourneyMotion: motion, OstrelScreenTransition: motion.transition});

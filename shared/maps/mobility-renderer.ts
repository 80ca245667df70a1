import {getGlobalDispatcher, setWorkerUrl} from 'maplibre-gl';
import {hearOfSlowAnswers} from '../../passenger/active/map-data/slow-answers.ts';
import {page} from '../page-scope.ts';
import {startMapWorkers} from './map-workers.ts';

const WORKER = '/shared/maps/map-worker.js';
const address = page.ostrelAssetUrl?.(WORKER) ?? WORKER;
setWorkerUrl(address);
hearOfSlowAnswers(getGlobalDispatcher());

/** For the one engine that the page uses: another whose request hung may run as well once that is answered after all. */
export const startWorkers = () => void startMapWorkers(address);

export {MapScene} from '../../passenger/active/map-scene/map-scene.ts';
export {Scene} from '../../passenger/active/ride-scene/scene.ts';

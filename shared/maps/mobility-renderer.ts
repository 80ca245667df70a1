import {getGlobalDispatcher, setWorkerUrl} from 'maplibre-gl';
import {hearOfSlowAnswers} from '../../passenger/active/map-data/slow-answers.ts';
import {page} from '../page-scope.ts';
import {startMapWorkers} from './map-workers.ts';

const WORKER = '/shared/maps/map-worker.js';
const address = page.ostrelAssetUrl?.(WORKER) ?? WORKER;
setWorkerUrl(address);
hearOfSlowAnswers(getGlobalDispatcher());
void startMapWorkers(address); // they load while the page still waits for what its first map depends on

export {MapScene} from '../../passenger/active/map-scene/map-scene.ts';
export {Scene} from '../../passenger/active/ride-scene/scene.ts';

import {prewarm, setWorkerUrl} from 'maplibre-gl';
import {page} from '../page-scope.ts';

const WORKER = '/shared/maps/map-worker.js';
setWorkerUrl(page.ostrelAssetUrl?.(WORKER) ?? WORKER);
prewarm(); // the worker loads while the page still waits for what its first map depends on

export {MapScene} from '../../passenger/active/map-scene/map-scene.ts';
export {Scene} from '../../passenger/active/ride-scene/scene.ts';

import {setWorkerUrl} from 'maplibre-gl';
import {page} from '../page-scope.ts';

const WORKER = '/shared/maps/map-worker.js';
setWorkerUrl(page.ostrelAssetUrl?.(WORKER) ?? WORKER);

export {MapScene} from '../../passenger/active/map-scene/map-scene.ts';

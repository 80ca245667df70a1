// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import {setWorkerUrl} from 'maplibre-gl';
import {page, publish} from '../../shared/page-scope.ts';
import {StandaloneRideMap} from './standalone-ride-map.ts';

const WORKER = '/active-map-worker.js';
setWorkerUrl(page.ostrelAssetUrl?.(WORKER) ?? WORKER);

publish({StandaloneRideMap});

declare global {
  interface PageNames {
    StandaloneRideMap: typeof StandaloneRideMap;
  }
}

import {setImmediate as turn} from 'node:timers/promises';
import {parentPort} from 'node:worker_threads';
import {createCity} from './living-city.ts';
import type {MapAnswer} from './map-desk.ts';

const city = createCity();
const answer = (given: MapAnswer) => parentPort?.postMessage(given);

parentPort?.on('message', async ({id, address}: {id: number; address: string}) => {
  try {
    answer({id, file: await city.mapFile(address)});
  } catch (failure) {
    answer({id, failure});
  }
});

// The first map that somebody opens shows the middle of the city; whoever asks meanwhile comes between two tiles.
const [lng, lat] = city.mapRecord.center;
const north = Math.asinh(Math.tan((lat * Math.PI) / 180)) / Math.PI;
for (const z of [13, 14, 12]) {
  const [x, y] = [(lng + 180) / 360, (1 - north) / 2].map(share => Math.floor(share * 2 ** z));
  for (const set of ['regional', 'basemap'] as const) {
    await turn();
    city.tile(set, z, x ?? 0, y ?? 0);
  }
}

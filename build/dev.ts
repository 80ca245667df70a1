/*
 * Loads `start.ts`, then watches the client's sources and rebuilds after each burst of changes.
 */
import {watch} from 'node:fs';
import {join} from 'node:path';
import {buildClient} from './client.ts';
import {ROOT} from './page-scripts.ts';

await import('./start.ts');

let waiting: NodeJS.Timeout | undefined;
for (const folder of ['passenger', 'shared']) {
  watch(join(ROOT, folder), {recursive: true}, () => {
    // Each event puts the build off again, so it starts 120 ms after the last one.
    clearTimeout(waiting);
    waiting = setTimeout(rebuild, 120); // an editor saves in several steps
  });
}

async function rebuild() {
  const started = performance.now();
  try {
    const {version, built} = await buildClient();
    if (built) console.log(`Built ${version} in ${Math.round(performance.now() - started)} ms`);
  } catch (failure) {
    // Caught here, so a failed build leaves the watchers running.
    console.error(failure instanceof Error ? failure.message : failure);
  }
}

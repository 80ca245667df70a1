/*
 * Builds the client, then runs the Playwright tests with the arguments of this command.
 */
import {spawnSync} from 'node:child_process';
import {join} from 'node:path';
import {findChromium} from './chromium.ts';
import {buildClient} from './client.ts';
import {ROOT} from './page-scripts.ts';

await buildClient();
const {status} = spawnSync(join(ROOT, 'node_modules/.bin/playwright'), ['test', ...process.argv.slice(2)], {
  cwd: ROOT,
  stdio: 'inherit',
  env: {...process.env, CHROMIUM: findChromium()},
});
// The status is null when a signal ended the run or it could not start.
process.exit(status ?? 1);

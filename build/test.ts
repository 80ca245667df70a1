/*
 * Runs the checks one after another and exits with 1 if at least one failed. A failed check
 * doesn't stop the later ones: its result joins the shared list, from which the summary is printed
 * at the end.
 */
import {spawn} from 'node:child_process';
import {join} from 'node:path';
import {findChromium} from './chromium.ts';
import {ROOT} from './page-scripts.ts';

interface Check {
  name: string;
  passed: boolean;
  seconds: number;
}

const checks: Check[] = [];

async function check(name: string, command: string, args: string[], env: NodeJS.ProcessEnv = {}) {
  console.log(`\n── ${name}`);
  const started = performance.now();
  const code = await new Promise<number | null>(resolve => {
    const child = spawn(join(ROOT, 'node_modules/.bin', command), args, {
      cwd: ROOT,
      stdio: ['ignore', 'inherit', 'inherit'],
      env: {...process.env, ...env},
    });
    // A command that cannot be started counts as exit code 1.
    child.once('error', () => resolve(1));
    // A child killed by a signal closes with null, which fails the check as well.
    child.once('close', resolve);
  });
  checks.push({name, passed: code === 0, seconds: (performance.now() - started) / 1000});
}

await check('Types', 'tsc', ['--noEmit']);
await check('Lint', 'biome', ['ci', '.']);
await check('Unit tests', 'vitest', ['run']);
await check('Release build', 'tsx', ['build/build.ts']);
// `findChromium` runs before `check` is entered, so its error has to be recorded here or the
// summary would be lost.
try {
  await check('Browser journeys', 'playwright', ['test'], {CHROMIUM: findChromium()});
} catch (failure) {
  console.error(failure instanceof Error ? failure.message : failure);
  checks.push({name: 'Browser journeys', passed: false, seconds: 0});
}

console.log('');
for (const {name, passed, seconds} of checks) {
  console.log(`${passed ? 'passed' : 'FAILED'}  ${name} (${seconds.toFixed(0)} s)`);
}
const failed = checks.filter(({passed}) => !passed).length;
console.log(`${checks.length - failed} passed, ${failed} failed`);
process.exit(failed > 0 ? 1 : 0);

/**
 * The way into every command. It runs on a bare Node: packages are installed first when they are missing or
 * when the lock file has changed since, then the command itself starts from its TypeScript source.
 */
import {spawnSync} from 'node:child_process';
import {createHash} from 'node:crypto';
import {existsSync, readFileSync, writeFileSync} from 'node:fs';
import {dirname, join} from 'node:path';
import {fileURLToPath} from 'node:url';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const [command = 'start', ...rest] = process.argv.slice(2);

function installMissing() {
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  const mark = join(root, 'node_modules', '.installed-lock');
  if (existsSync(mark) && readFileSync(mark, 'utf8') === lock) return;

  console.log('Installing packages…');
  const install = spawnSync('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  if (install.status !== 0) {
    console.error('The packages could not be installed. Check the network and run the command again.');
    process.exit(install.status ?? 1);
  }
  writeFileSync(mark, lock);
}

installMissing();
const {register} = await import('tsx/esm/api');
register();
process.argv = [process.argv[0], process.argv[1], ...rest];
await import(new URL(`./${command}.ts`, import.meta.url).href);

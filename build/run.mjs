/**
 * The way into every command. It runs on a bare Node: packages are installed first when they are missing or
 * when the lock file has changed since, then the command itself starts from its TypeScript source.
 */
import {spawn} from 'node:child_process';
import {createHash} from 'node:crypto';
import {existsSync, readFileSync, rmSync, statSync, utimes, writeFileSync} from 'node:fs';
import {dirname, join} from 'node:path';
import {setTimeout as pause} from 'node:timers/promises';
import {fileURLToPath} from 'node:url';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const [command = 'start', ...rest] = process.argv.slice(2);

/** Lies in the project while a command installs, and is touched every second: an old one belongs to nobody. */
const TURN = join(root, '.installing');
const ABANDONED = 10_000; // ms

async function installMissing() {
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  const mark = join(root, 'node_modules', '.installed-lock');
  const installed = () => existsSync(mark) && readFileSync(mark, 'utf8') === lock;
  if (installed()) return;

  const release = await takeTurn();
  const failure = installed() ? 0 : await npmInstall(); // the command that we waited for may have done it
  if (!failure) writeFileSync(mark, lock);
  release();
  if (failure) {
    console.error('The packages could not be installed. Check the network and run the command again.');
    process.exit(failure);
  }
}

/** Two installations in one folder would delete each other's files, so the second command waits for the first. */
async function takeTurn() {
  for (let waited = false; ; waited = true) {
    try {
      writeFileSync(TURN, '', {flag: 'wx'});
      break;
    } catch (failure) {
      if (failure.code !== 'EEXIST') throw failure;
    }
    if (!waited) console.log('Another command is installing the packages…');
    const touched = statSync(TURN, {throwIfNoEntry: false})?.mtimeMs ?? Date.now();
    if (Date.now() - touched > ABANDONED) rmSync(TURN, {force: true});
    else await pause(300);
  }
  const touching = setInterval(() => utimes(TURN, new Date(), new Date(), () => {}), 1000);
  return () => {
    clearInterval(touching);
    rmSync(TURN, {force: true});
  };
}

/** Answers the exit code. */
function npmInstall() {
  console.log('Installing packages…');
  return new Promise(resolve => {
    const install = spawn('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
      cwd: root,
      stdio: 'inherit',
      shell: process.platform === 'win32',
    });
    install.once('error', () => resolve(1));
    install.once('close', code => resolve(code ?? 1));
  });
}

await installMissing();
const {register} = await import('tsx/esm/api');
register();
process.argv = [process.argv[0], process.argv[1], ...rest];
await import(new URL(`./${command}.ts`, import.meta.url).href);

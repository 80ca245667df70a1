import {cpSync, mkdtempSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync} from 'node:fs';
import {tmpdir} from 'node:os';
import {join, relative, sep} from 'node:path';
import {allowInlineScripts, OUTPUT} from '../../build/client.ts';
import {filesBelow} from '../../build/files.ts';
import {recordScript} from '../../build/offline-assets.ts';
import type {AssetRecord} from '../../shared/sw-runtime/app-assets.ts';

/** Scripts add the release that they come from to this set, so that a page of two releases shows. */
export const RELEASES = 'releasesOnPage';

export interface Releases {
  /** What the service is to serve; `put` changes what it leads to. */
  folder: string;
  put(release: string): void;
  remove(): void;
}

/** Releases of the built client for a browser, each with a version of one repeated digit, and put in place one by one. */
export function makeReleases(...digits: string[]): Releases {
  const home = mkdtempSync(join(tmpdir(), 'releases-'));
  const folder = join(home, 'present');
  for (const digit of digits) make(join(home, digit), digit.repeat(20));

  function put(digit: string) {
    symlinkSync(join(home, digit), `${folder}.new`);
    renameSync(`${folder}.new`, folder);
  }
  put(digits[0] ?? '');
  return {folder, put, remove: () => rmSync(home, {recursive: true, force: true})};
}

function make(target: string, version: string): void {
  cpSync(OUTPUT, target, {recursive: true, filter: source => !source.endsWith('.br')});
  const built: string = JSON.parse(readFileSync(join(OUTPUT, 'version.json'), 'utf8')).version;
  const files = new Map<string, Uint8Array>();
  for (const file of filesBelow(target)) {
    const path = `/${relative(target, file).split(sep).join('/')}`;
    if (/\.(html|css|js|json)$/.test(path)) {
      const text = readFileSync(file, 'utf8').replaceAll(built, version).replace(' data-installed-web ', ' ');
      const isPart = path.endsWith('.js') && !/worker|sw|pwa/.test(path);
      if (isPart) writeFileSync(file, `${text}\n(globalThis.${RELEASES}??=new Set).add('${version[0]}');`);
      else writeFileSync(file, path.endsWith('.html') ? allowInlineScripts(text) : text);
    }
    files.set(path, readFileSync(file));
  }
  const list = join(target, 'shared/pwa-assets.js');
  const record: AssetRecord = JSON.parse(/{.*}/s.exec(readFileSync(list, 'utf8'))?.[0] ?? '');
  writeFileSync(list, recordScript(record, files));
}

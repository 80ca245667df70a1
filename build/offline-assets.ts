import {createHash} from 'node:crypto';
import {type AssetRecord, BYTES, limitsOf} from '../shared/sw-runtime/app-assets.ts';
import {PAGE_SCRIPTS, PAGE_STYLES} from './page-scripts.ts';

type Files = Map<string, Uint8Array | string>;

/** What each module brings along, and what it fetches only when its code asks for it; all by address. */
export type ModuleImports = Map<string, {now: string[]; later: string[]}>;

const ICONS = [
  {path: '/icon.svg', sizes: 'any', type: 'image/svg+xml', purpose: 'any'},
  {path: '/icons/passenger-192.png', sizes: '192x192', type: 'image/png', purpose: 'any'},
  {path: '/icons/passenger-512.png', sizes: '512x512', type: 'image/png', purpose: 'any'},
  {path: '/icons/passenger-maskable-512.png', sizes: '512x512', type: 'image/png', purpose: 'maskable'},
];

/** Kept without being asked for: everything a start without a network needs beside the scripts and styles. */
const REQUIRED = [
  /^\/shared\/(icons\.svg|vehicle-plan\.webp)$/,
  /^\/(dropoff-access|passenger-english|ride-extras|account-pages|support-dialogs|ride-updates-dialog)\.js$/,
  /^\/vendor\/leaflet\.(js|css)$/,
  /^\/brand\//,
  /^\/google-g\.png$/,
  /^\/icon\.svg$/,
  /^\/icons\/passenger-192\.png$/, // stands on notifications
  /^\/shared\/maps\/(map-worker|mobility-renderer|building-\w+-worker)\.js$/,
  /^\/shared\/maps\/maplibre-gl\.css$/,
  /^\/shared\/maps\/chunks\/passenger-place-fallback-/,
];

/** Required too, as far as the list has room: the phone's own screen shows them. */
const ICON = /^\/icons\//;

/** Kept once the page has asked for them, as far as the list has room: first what helps most. */
const OPTIONAL = [
  /^\/shared\/aura\.js$/,
  /^\/models\/passenger-hyundai-preview\.png$/,
  /^\/shared\/maps\/chunks\//,
  /^\/models\/(vehicle|passenger-hyundai-ioniq)\.glb$/,
  /^\/shared\/maps\/boarding-scene\.js$/,
  /^\/models\/passenger-hyundai-boarding\.glb$/,
  /^\/environments\//,
  /^\/shared\/maps\/(vehicle-inspection|architectural-guide)\.js$/,
  ICON,
];

const revision = (content: Uint8Array | string) => createHash('sha256').update(content).digest('hex').slice(0, 20);

/** The install manifest, and each icon's own revision, which outlives releases that leave the icon alone. */
export function installManifest(files: Files) {
  const versions: Record<string, string> = {};
  const icons = ICONS.flatMap(({path, ...facts}) => {
    const content = files.get(path);
    if (!content) return [];
    const version = revision(content);
    versions[path] = version;
    return [{src: `${path.slice(1)}?v=${version}`, ...facts}];
  });
  const manifest = JSON.stringify({
    id: '/',
    name: 'Острел · Пътник',
    short_name: 'Острел',
    description: 'Поръчай и следи своя курс в Пловдив.',
    start_url: '/',
    scope: '/',
    display: 'standalone',
    display_override: ['standalone', 'minimal-ui'],
    background_color: '#000000',
    theme_color: '#080a09',
    lang: 'bg',
    icons,
  });
  return {manifest, versions};
}

/** What the worker is to keep for a start without a network. */
export function assetRecord(
  files: Files,
  imports: ModuleImports,
  iconVersions: Record<string, string>,
  version: string,
): AssetRecord {
  const paths = [...files.keys()].sort();
  const shown = namedBySheets(files); // fonts and pictures
  const first = withImports(
    paths.filter(path => shown.has(path) || REQUIRED.some(test => test.test(path))),
    imports,
  );
  const required = [
    '/',
    '/manifest.webmanifest',
    ...PAGE_STYLES.map(({path}) => path),
    ...PAGE_SCRIPTS.map(({path}) => path),
    ...first,
  ];
  const limits = limitsOf('passenger');
  for (const path of paths) {
    if (!ICON.test(path) || first.has(path) || required.length >= limits.required) continue;
    first.add(path);
    required.push(path);
  }
  const engineParts = new Set([...first].flatMap(path => imports.get(path)?.later ?? []));
  const later = OPTIONAL.flatMap(test =>
    paths.filter(path => test.test(path) && (!path.includes('/chunks/') || engineParts.has(path))),
  );
  const room = Math.min(limits.optional, limits.together - required.length);
  const optional: string[] = [];
  for (const path of later) {
    const missing = [...withImports([path], imports)].filter(part => !first.has(part) && !optional.includes(part));
    if (optional.length + missing.length <= room) optional.push(...missing); // part of a module is of no use
  }
  return {version, apps: {passenger: {shell: '/', required, optional, iconVersions}}};
}

/** By address; all sheets of the page lie at its root or name their files from there. */
function namedBySheets(files: Files): Set<string> {
  const sheets = PAGE_STYLES.map(({path}) => Buffer.from(files.get(path) ?? '').toString());
  return new Set(
    sheets.flatMap(sheet => [...sheet.matchAll(/url\(["']?\/?([^"')?#]+)/g)].map(([, name]) => `/${name}`)),
  );
}

/** The record as the worker loads it, with a digest of each file as it is served, by which the worker knows it again. */
export function recordScript(record: AssetRecord, files: Files): string {
  const digests: Record<string, string> = {};
  for (const path of listedFiles(record)) {
    const content = files.get(path);
    if (content !== undefined) digests[path] = revision(content);
  }
  return `self.OstrelPwaAssets=${JSON.stringify({...record, digests})};`;
}

const listedFiles = ({apps: {passenger}}: AssetRecord) => [
  ...(passenger?.required ?? []),
  ...(passenger?.optional ?? []),
];

/** Why the worker could not keep this release, or null. */
export function offlineProblem(record: AssetRecord, files: Files): string | null {
  const {required = [], optional = []} = record.apps['passenger'] ?? {};
  const limits = limitsOf('passenger');
  const counts = {required: required.length, optional: optional.length, together: required.length + optional.length};
  for (const list of ['required', 'optional', 'together'] as const) {
    if (counts[list] > limits[list]) {
      return `The offline list has ${counts[list]} ${list} files; the worker accepts ${limits[list]}.`;
    }
  }
  const size = (path: string) => Buffer.byteLength(files.get(path === '/' ? '/index.html' : path) ?? '');
  const lost = listedFiles(record).find(path => size(path) === 0);
  if (lost) return `The offline list names ${lost}, which the release does not have.`;
  const large = required.find(path => size(path) > BYTES.asset);
  if (large) return `${large} is larger than the worker accepts.`;
  if (required.reduce((sum, path) => sum + size(path), 0) > BYTES.together) {
    return 'The files for a start without a network are larger together than the worker accepts.';
  }
  return null;
}

/** These modules and everything without which they cannot start. */
export function withImports(paths: string[], imports: ModuleImports): Set<string> {
  const all = new Set(paths);
  for (const path of all) for (const needed of imports.get(path)?.now ?? []) all.add(needed); // the set grows as we go
  return all;
}

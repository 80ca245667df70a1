import {createHash} from 'node:crypto';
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

/** The largest lists that the passenger's worker accepts. */
const LIMITS = {required: 74, optional: 18, together: 91};

/** Kept without being asked for: everything a start without a network needs beside the scripts and styles. */
const REQUIRED = [
  /^\/shared\/(icons\.svg|vehicle-plan\.webp)$/,
  /^\/shared\/fonts\/manrope-(latin|cyrillic)-wght-normal\.woff2$/,
  /^\/(dropoff-access|passenger-english)\.js$/,
  /^\/vendor\/leaflet\.(js|css)$/,
  /^\/media\//,
  /^\/brand\//,
  /^\/google-g\.png$/,
  /^\/icon\.svg$/,
  /^\/icons\//,
  /^\/shared\/maps\/(map-worker|mobility-renderer|building-\w+-worker)\.js$/,
  /^\/shared\/maps\/maplibre-gl\.css$/,
  /^\/shared\/maps\/chunks\/passenger-place-fallback-/,
];

/** Kept once the page has asked for them, like every module that the engine loads later. */
const OPTIONAL = [
  /^\/shared\/maps\/(vehicle-inspection|boarding-scene|architectural-guide)\.js$/,
  /^\/(shared\/aura|ride-extras)\.js$/,
  /^\/models\/(vehicle|passenger-hyundai-ioniq|passenger-hyundai-boarding)\.glb$/,
  /^\/models\/passenger-hyundai-preview\.png$/,
  /^\/environments\//,
  /^\/shared\/fonts\/manrope-cyrillic-ext-wght-normal\.woff2$/,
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

/** The record from which the worker learns what to keep for a start without a network. */
export function assetRecord(
  files: Files,
  imports: ModuleImports,
  iconVersions: Record<string, string>,
  version: string,
): string {
  const paths = [...files.keys()].sort();
  const listed = (list: RegExp[]) => paths.filter(path => list.some(test => test.test(path)));
  const first = withImports(listed(REQUIRED), imports);
  const later = [...first].flatMap(path => imports.get(path)?.later ?? []);
  const required = [
    '/',
    '/manifest.webmanifest',
    ...PAGE_STYLES.map(({path}) => path),
    ...PAGE_SCRIPTS.map(({path}) => path),
    ...first,
  ];
  const optional = [...withImports([...listed(OPTIONAL), ...later], imports)].filter(path => !first.has(path));
  const counts = {required: required.length, optional: optional.length, together: required.length + optional.length};
  for (const list of Object.keys(LIMITS) as (keyof typeof LIMITS)[]) {
    if (counts[list] > LIMITS[list]) {
      throw new Error(`The offline list has ${counts[list]} ${list} files; the worker accepts ${LIMITS[list]}.`);
    }
  }
  const record = {version, apps: {passenger: {shell: '/', required, optional, iconVersions}}};
  return `self.OstrelPwaAssets=${JSON.stringify(record)};`;
}

/** These modules and everything without which they cannot start. */
export function withImports(paths: string[], imports: ModuleImports): Set<string> {
  const all = new Set(paths);
  for (const path of all) for (const needed of imports.get(path)?.now ?? []) all.add(needed); // the set grows as we go
  return all;
}

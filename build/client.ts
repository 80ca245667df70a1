import {createHash} from 'node:crypto';
import {existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync} from 'node:fs';
import {dirname, join, relative, resolve, sep} from 'node:path';
import {promisify} from 'node:util';
import {brotliCompress} from 'node:zlib';
import {type BuildOptions, build as bundle, type Metafile, type Plugin} from 'esbuild';
import {filesBelow} from './files.ts';
import {iconSprite} from './icons.ts';
import {importingWhole, moduleParts} from './module-parts.ts';
import {assetRecord, installManifest, type ModuleImports, offlineProblem, recordScript} from './offline-assets.ts';
import {pageDocument, pageSettings} from './page-document.ts';
import {
  EXTENDED_MODULES,
  IN_SEVERAL_OUTPUTS,
  LATE_SCRIPTS,
  MAP_MODULES,
  PAGE_SCRIPTS,
  PAGE_STYLES,
  ROOT,
  type ServedFile,
  SIBLING_SCRIPTS,
  STATIC_FILES,
  WHOLE_MODULES,
  WORKER_SCRIPTS,
} from './page-scripts.ts';
import {movesIntoModules, withoutSmallChunks} from './small-chunks.ts';

export const OUTPUT = resolve(ROOT, process.env['CLIENT_DIST'] ?? 'dist/client');
const INPUTS_MARK = `${OUTPUT}.inputs`;

/** Stands for the release version in the files until it is known; as long as the version itself. */
const VERSION_MARK = 'ostrelreleaseversion';

const OFFLINE_LIST = '/shared/pwa-assets.js';

/** Files that a release holds compressed as well, so that no server does it for each request. */
const COMPRESSED = /\.(html|js|css|svg|json|geojson|webmanifest|glb)$/;
const compress = promisify(brotliCompress);

/** An absolute address of one of the release's own static files, as it stands in markup and style sheets. */
const STATIC_ADDRESS =
  /(["'(])(\/(?!\/|api\/|map-tiles\/)[^"'()?#\s]+\.(?:js|css|glb|png|webp|svg|woff2|json|webmanifest))(?=["')#])/g;

const common: BuildOptions = {
  bundle: true,
  minify: true,
  target: 'es2022',
  charset: 'utf8',
  legalComments: 'none',
  metafile: true,
  write: false,
  absWorkingDir: ROOT,
  logLevel: 'warning',
  loader: {'.glsl': 'text'},
  define: {'process.env.LOCAL_REVIEW': JSON.stringify(process.env['LOCAL_REVIEW'] ?? '')},
  external: ['*.woff2', '*.svg', '*.png', '*.webp'],
};

/** The places that a map names without a network belong to its city; while developing, that one is invented. */
const examplePlaces: Plugin = {
  name: 'example places',
  setup: ({onLoad}) =>
    onLoad({filter: /passenger-place-fallback\.json$/}, ({path}) => ({
      contents: readFileSync(join(dirname(path), 'example-places.json')),
      loader: 'json',
    })),
};

/**
 * Builds the whole client into `dist/client`, unless nothing that it is made of has changed since the last time.
 * A release needs every output; while developing, one that does not compile is reported and left out.
 */
export async function buildClient({release = false} = {}): Promise<{version: string; built: boolean}> {
  const inputs = inputsKey(release);
  const versionFile = join(OUTPUT, 'version.json');
  if (!release && existsSync(versionFile) && existsSync(INPUTS_MARK) && readFileSync(INPUTS_MARK, 'utf8') === inputs) {
    return {version: JSON.parse(readFileSync(versionFile, 'utf8')).version, built: false};
  }

  const files = new Map<string, Uint8Array | string>();
  const bundles: Metafile[] = [];

  for (const {path, source} of STATIC_FILES) {
    const from = join(ROOT, source);
    for (const file of filesBelow(from)) {
      const below = relative(from, file).split(sep).join('/');
      files.set(below ? `${path}/${below}` : path, readFileSync(file));
    }
  }
  files.set('/shared/icons.svg', iconSprite());

  await Promise.all([
    ...[...SIBLING_SCRIPTS, ...WORKER_SCRIPTS].map(({path, source}) =>
      add({...common, entryPoints: [source], format: 'iife'}, () => path, {onPage: false}),
    ),
    ...EXTENDED_MODULES.map(({path, source, packaged}) =>
      add({...common, entryPoints: [source], format: 'iife', footer: {js: vendored(packaged)}}, () => path, {
        onPage: false,
      }),
    ),
    ...WHOLE_MODULES.map(({path, source}) =>
      add({...common, entryPoints: [source], format: 'esm'}, () => path, {onPage: false}),
    ),
    ...[...PAGE_SCRIPTS, ...LATE_SCRIPTS].map(async ({path, source}) => {
      if (source.startsWith('node_modules/')) files.set(path, vendored(source));
      else await add({...common, entryPoints: [source], format: 'iife'}, () => path);
    }),
    ...PAGE_STYLES.map(({path, source}) => add({...common, entryPoints: [source]}, () => path)),
    addModules(MAP_MODULES),
  ]);

  const copies = secondCopies(bundles) ?? (release ? staleEntries(bundles) : null);
  if (copies && release) throw new Error(copies);
  if (copies) console.error(copies);

  const imports = moduleImports(bundles, files);
  files.set('/index.html', await pageDocument({version: VERSION_MARK, release, moduleParts: moduleParts(imports)}));
  const icons = installManifest(files);
  files.set('/manifest.webmanifest', icons.manifest);
  const record = assetRecord(files, imports, icons.versions, VERSION_MARK);
  const unkept = offlineProblem(record, files);
  if (unkept && release) throw new Error(unkept);
  if (unkept) console.error(unkept);
  files.set(OFFLINE_LIST, recordScript(record, new Map()));
  const version = releaseVersion(files);
  for (const [path, content] of files) files.set(path, stamped(path, content, version));
  files.set(OFFLINE_LIST, recordScript({...record, version}, files));

  // Other commands may build at the same moment, and a running service reads the old files until the last one.
  const fresh = `${OUTPUT}.${process.pid}`;
  await Promise.all(
    [...files].map(async ([path, content]) => {
      const target = join(fresh, path);
      const served = Buffer.from(content);
      mkdirSync(dirname(target), {recursive: true});
      writeFileSync(target, served);
      if (release && COMPRESSED.test(path)) writeFileSync(`${target}.br`, await compress(served));
    }),
  );
  writeFileSync(join(fresh, 'version.json'), JSON.stringify({version}));
  const old = `${fresh}.old`;
  if (existsSync(OUTPUT)) renameSync(OUTPUT, old);
  renameSync(fresh, OUTPUT);
  rmSync(old, {recursive: true, force: true});
  writeFileSync(INPUTS_MARK, inputs);
  return {version, built: true};

  async function add(options: BuildOptions, served: (output: string) => string, {onPage = true} = {}) {
    const result = await bundle({...options, outdir: 'out'}).catch((failure: unknown) => {
      if (release) throw failure;
      return null; // the bundler has printed what is wrong
    });
    if (!result) return;
    for (const file of options.splitting ? await withoutSmallChunks(result) : (result.outputFiles ?? [])) {
      const content = options.splitting ? importingWhole(Buffer.from(file.contents).toString()) : file.contents;
      files.set(served(relative(join(ROOT, 'out'), file.path).split(sep).join('/')), content);
    }
    if (result.metafile && onPage) bundles.push(result.metafile);
  }

  function addModules(modules: ServedFile[]) {
    return add(
      {
        ...common,
        entryPoints: modules.map(({path, source}) => ({in: source, out: path.slice(1).replace(/\.js$/, '')})),
        format: 'esm',
        splitting: true,
        plugins: release ? [] : [examplePlaces],
        chunkNames: 'shared/maps/chunks/[name]-[hash]',
        external: [...(common.external ?? []), '/shared/*'],
      },
      output => `/${output}`,
    );
  }
}

function vendored(source: string): string {
  return readFileSync(join(ROOT, source), 'utf8').replace(/\n\/\/# sourceMappingURL=.*/, '');
}

/** Twenty hexadecimal digits that change with any served byte, those of the driver's client included. */
function releaseVersion(files: Map<string, Uint8Array | string>): string {
  const hash = createHash('sha256').update(process.env['DRIVER_RELEASE'] ?? '');
  for (const path of [...files.keys()].sort()) hash.update(`${path}\0`).update(files.get(path) ?? '');
  return hash.digest('hex').slice(0, 20);
}

function stamped(path: string, content: Uint8Array | string, version: string): Uint8Array | string {
  if (!/\.(html|css|js)$/.test(path)) return content;
  const text = typeof content === 'string' ? content : Buffer.from(content).toString('utf8');
  const versioned = text.replaceAll(VERSION_MARK, version);
  if (path.endsWith('.js')) return versioned;
  return allowInlineScripts(versioned.replace(STATIC_ADDRESS, `$1$2?v=${version}`));
}

/**
 * Names the page's own scripts in its security policy, so that the browser runs no others that stand in the markup.
 * Whoever changes a built page calls it again.
 */
export function allowInlineScripts(markup: string): string {
  const digest = (code: string) => createHash('sha256').update(code).digest('base64');
  const scripts = [...markup.matchAll(/<script(?: type="module")?>([\s\S]*?)<\/script>/g)];
  return markup.replace(
    /'inline-scripts'|'sha256-[^;]+/,
    scripts.map(([, code = '']) => `'sha256-${digest(code)}'`).join(' '),
  );
}

/** By address; the bundler names outputs by their place under the folder `out`. */
function moduleImports(bundles: Metafile[], files: Map<string, unknown>): ModuleImports {
  const address = (output: string) => output.replace(/^out/, '');
  const modules = bundles.flatMap(({outputs}) => Object.entries(outputs));
  return new Map(
    modules.map(([output, {imports}]) => {
      const own = imports.filter(({external, path}) => !external && files.has(address(path)));
      const of = (later: boolean) =>
        own.filter(({kind}) => (kind === 'dynamic-import') === later).map(({path}) => address(path));
      return [address(output), {now: of(false), later: of(true)}];
    }),
  );
}

/**
 * A module that keeps state must exist once on the page, and code that is there twice is loaded twice. So a source may
 * end up in two outputs only where `IN_SEVERAL_OUTPUTS` lists it.
 */
function secondCopies(bundles: Metafile[]): string | null {
  const copied = [...outputsBySource(bundles)].filter(
    ([input, outputs]) => outputs.length > 1 && !/\.css$/.test(input) && !IN_SEVERAL_OUTPUTS.has(input),
  );
  if (copied.length === 0) return null;
  const list = copied.map(([input, outputs]) => `  ${input}: ${outputs.join(', ')}`).join('\n');
  return `These sources would be on the page more than once. Read what you need of another script from the page scope, or
list a small source without any state in IN_SEVERAL_OUTPUTS (build/page-scripts.ts):\n${list}`;
}

/** Entries of that list whose source has no second copy. */
function staleEntries(bundles: Metafile[]): string | null {
  const outputs = Object.assign({}, ...bundles.map(bundle => bundle.outputs)) as Metafile['outputs'];
  const bySource = outputsBySource(bundles);
  const stale = [...IN_SEVERAL_OUTPUTS].filter(source => {
    const [first, second] = bySource.get(source) ?? [];
    return !second && !(first && outputs[first] && movesIntoModules(outputs[first]));
  });
  if (stale.length === 0) return null;
  return `These sources have one copy at most. Take them off IN_SEVERAL_OUTPUTS (build/page-scripts.ts):\n  ${stale.join('\n  ')}`;
}

function outputsBySource(bundles: Metafile[]): Map<string, string[]> {
  const found = new Map<string, string[]>();
  for (const [output, {inputs}] of bundles.flatMap(({outputs}) => Object.entries(outputs))) {
    for (const [source, {bytesInOutput}] of Object.entries(inputs)) {
      if (bytesInOutput > 0) found.set(source, [...(found.get(source) ?? []), output]);
    }
  }
  return found;
}

/** Changes whenever a source, a packaged file, a setting of the page or the build itself does. */
function inputsKey(release: boolean): string {
  const hash = createHash('sha256').update(JSON.stringify([release, pageSettings(release), common.define]));
  for (const folder of ['passenger', 'shared', 'build', 'package-lock.json']) {
    for (const file of filesBelow(join(ROOT, folder))) {
      const {mtimeMs, size} = statSync(file);
      hash.update(`${file}\0${mtimeMs}\0${size}\0`);
    }
  }
  return hash.digest('hex');
}

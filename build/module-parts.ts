import {basename} from 'node:path';
import {type ModuleImports, withImports} from './offline-assets.ts';
import {MAP_MODULES} from './page-scripts.ts';

/**
 * What each module cannot start without, as the page holds it for `shared/whole-files.ts`: `module chunk chunk, module
 * chunk`. All chunks lie in one folder.
 */
export function moduleParts(imports: ModuleImports): string {
  const later = [...imports.values()].flatMap(module => module.later);
  const onDemand = new Set([...MAP_MODULES.map(({path}) => path), ...later]);
  return [...onDemand]
    .map(path => [...withImports([path], imports)])
    .filter(files => files.length > 1)
    .map(files => files.map(path => basename(path, '.js')).join(' '))
    .join(', ');
}

/** Lets what a module imports later come whole, as the page's own scripts do with the module itself. */
export function importingWhole(code: string): string {
  return code.replace(
    /\bimport\("\.[^"]*\/([^/"]+\.js)"\)/g,
    (plain, chunk) => `(globalThis.importWhole?.("/shared/maps/chunks/${chunk}")??${plain})`,
  );
}

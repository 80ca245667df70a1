import {page} from './page-scope.ts';

/** A module that the page does without until somebody needs it. After a failure the next call tries again. */
export function importModule<Module>(path: string): Promise<Module> {
  const address = page.ostrelAssetUrl?.(path) ?? path;
  return page.importWhole?.<Module>(address) ?? import(address);
}

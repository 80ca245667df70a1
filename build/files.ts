import {readdirSync, statSync} from 'node:fs';
import {join} from 'node:path';

/** All files below a folder, or the file itself, in a fixed order. */
export function filesBelow(path: string): string[] {
  if (!statSync(path).isDirectory()) return [path];
  return readdirSync(path)
    .sort()
    .flatMap(name => filesBelow(join(path, name)));
}

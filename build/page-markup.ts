import {readFileSync} from 'node:fs';
import {join} from 'node:path';

/** The page's markup with each screen in its place; other names in double braces are still to be filled in. */
export function pageMarkup(root = '.'): string {
  const source = (path: string) => readFileSync(join(root, 'passenger', path), 'utf8').trim();
  return source('index.html').replace(/\{\{screen ([^}]+)\}\}/g, (_, path: string) => source(path));
}

import {existsSync, readdirSync, readFileSync} from 'node:fs';
import {join} from 'node:path';
import {ROOT} from './page-scripts.ts';

/** Icons taken from the open icon set: our name, and the set's name where it differs. */
const FROM_SET: Record<string, string> = {
  'chevron-right': 'chevron-right',
  'chevron-down': 'chevron-down',
  'arrow-left': 'arrow-left',
  'arrow-right': 'arrow-right',
  phone: 'phone',
  car: 'car-front',
  navigation: 'navigation',
  search: 'search',
  x: 'x',
  home: 'house',
  building: 'building-2',
  'map-pin': 'map-pin',
  check: 'check',
  'circle-check': 'circle-check',
};

const OWN = join(ROOT, 'shared/icons');

/** The sprite of all icons, one symbol each. Our own drawings in `shared/icons` win over the set's. */
export function iconSprite(): string {
  const icons = new Map<string, string>();
  for (const [name, original] of Object.entries(FROM_SET)) {
    icons.set(name, readFileSync(join(ROOT, `node_modules/lucide-static/icons/${original}.svg`), 'utf8'));
  }
  if (existsSync(OWN)) {
    for (const file of readdirSync(OWN)) icons.set(file.replace(/\.svg$/, ''), readFileSync(join(OWN, file), 'utf8'));
  }
  const symbols = [...icons].sort(([a], [b]) => a.localeCompare(b)).map(([name, svg]) => symbol(name, svg));
  return `<svg xmlns="http://www.w3.org/2000/svg">${symbols.join('')}</svg>`;
}

function symbol(name: string, svg: string): string {
  const box = /viewBox="([^"]+)"/.exec(svg)?.[1] ?? '0 0 24 24';
  const drawing = svg
    .replace(/<!--[\s\S]*?-->/g, '')
    .replace(/^[\s\S]*?<svg[^>]*>/, '')
    .replace(/<\/svg>\s*$/, '')
    .replace(/\s*\n\s*/g, '');
  return `<symbol id="${name}" viewBox="${box}">${drawing}</symbol>`;
}

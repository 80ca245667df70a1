/*
 * Gathers SVG files from the icon package and from the project's own folder into one sprite, whose
 * symbols carry the names that the client uses. The names lead to file texts in a map, and
 * `symbol` then turns each text into an element of the sprite.
 */
import {existsSync, readdirSync, readFileSync} from 'node:fs';
import {join} from 'node:path';
import {ROOT} from './page-scripts.ts';

/** Icons that keep the name which the open icon set gives them. */
const FROM_SET = `
  arrow-left arrow-right arrow-up-right bell bell-ring briefcase-business building-2 calendar-clock car check
  chevron-down chevron-left chevron-right chevron-up circle-alert circle-check circle-dot clock copy corner-up-right
  credit-card download ellipsis external-link eye eye-off focus footprints headphones history house id-card info key-round
  languages locate-fixed lock log-out mail map map-pin maximize message-circle minus monitor moon navigation pencil
  phone plus receipt-text refresh-cw route satellite search send share-2 star sun sun-moon tag ticket trash-2
  user wallet wifi-off x
`;

/** Icons that the client calls by the thing they stand for: our name, and the set's. */
const RENAMED: Record<string, string> = {
  arrows: 'arrow-up-down',
  bolt: 'zap',
  building: 'building-2',
  'car-garage': 'warehouse',
  'car-suv': 'car-front',
  card: 'credit-card',
  chat: 'message-circle',
  home: 'house',
  'navigation-up': 'navigation-2',
  person: 'user',
  'recent-address': 'history',
  refresh: 'refresh-cw',
  share: 'share-2',
  turn: 'corner-up-right',
  walk: 'footprints',
};

const OWN = join(ROOT, 'shared/icons');

/** The sprite of all icons, one symbol each. Our own drawings in `shared/icons` win over the set's. */
export function iconSprite(): string {
  // Later entries replace earlier ones of the same name, so the order of the three steps decides
  // which drawing wins. A name that the package lacks makes the read throw, which stops the build.
  const icons = new Map<string, string>();
  const fromSet = (name: string) => readFileSync(join(ROOT, `node_modules/lucide-static/icons/${name}.svg`), 'utf8');
  for (const name of FROM_SET.trim().split(/\s+/)) icons.set(name, fromSet(name));
  for (const [name, original] of Object.entries(RENAMED)) icons.set(name, fromSet(original));
  if (existsSync(OWN)) {
    // The file name without `.svg` becomes the symbol's id. Every entry of the folder is read, so
    // a subfolder would fail here.
    for (const file of readdirSync(OWN)) icons.set(file.replace(/\.svg$/, ''), readFileSync(join(OWN, file), 'utf8'));
  }
  // Sorted by name, so that the sprite does not depend on which step added an icon.
  const symbols = [...icons].sort(([a], [b]) => a.localeCompare(b)).map(([name, svg]) => symbol(name, svg));
  return `<svg xmlns="http://www.w3.org/2000/svg">${symbols.join('')}</svg>`;
}

function symbol(name: string, svg: string): string {
  const box = /viewBox="([^"]+)"/.exec(svg)?.[1] ?? '0 0 24 24';
  // Only the view box is carried over from the outer element. Its other attributes, such as stroke
  // or fill, are dropped with the tag, so they have to come from where the symbol is used.
  const drawing = svg
    .replace(/<!--[\s\S]*?-->/g, '')
    .replace(/^[\s\S]*?<svg[^>]*>/, '')
    .replace(/<\/svg>\s*$/, '')
    .replace(/\s*\n\s*/g, '');
  return `<symbol id="${name}" viewBox="${box}">${drawing}</symbol>`;
}

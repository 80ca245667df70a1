/**
 * Draws the small pictures that belong to the brand and the account drawer: the installed application's icons, the
 * round letter beside "Продължи с Google" and the drawer's glass textures. Run it again after changing a drawing;
 * the same drawing gives the same files.
 */
import {mkdirSync, readFileSync, writeFileSync} from 'node:fs';
import {join} from 'node:path';
import sharp from 'sharp';
import {ROOT} from '../build/page-scripts.ts';

const passenger = (path: string) => join(ROOT, 'passenger', path);
const ARROW = /<path[^>]*>/.exec(readFileSync(join(ROOT, 'shared/icons/mark.svg'), 'utf8'))?.[0] ?? '';

/** The application's icon; `size` is the arrow's share of the picture, `corner` the ground's radius of 512. */
const appIcon = (size: number, corner: number) => `
  <svg xmlns="http://www.w3.org/2000/svg" width="512" height="512" viewBox="0 0 512 512">
    <rect width="512" height="512" rx="${corner}" fill="#123d28"/>
    <g transform="translate(256 256) scale(${(512 * size) / 18}) translate(-17 -17)">${ARROW}</g>
  </svg>`;

const LETTER = `
  <svg xmlns="http://www.w3.org/2000/svg" width="72" height="72" viewBox="0 0 36 36">
    <circle cx="18" cy="18" r="17" fill="#fff" stroke="#c9cfca" stroke-width="1.5"/>
    <path d="M24.6 12.6a8.6 8.6 0 1 0 2 5.9H18.6" fill="none" stroke="#2f5f9e" stroke-width="3.4" stroke-linecap="round"
      stroke-linejoin="round"/>
  </svg>`;

async function icons() {
  mkdirSync(passenger('icons'), {recursive: true});
  writeFileSync(passenger('icon.svg'), `${appIcon(0.6, 116).replace(/\n\s*/g, '')}\n`);
  for (const size of [180, 192, 512]) {
    await png(appIcon(0.6, size === 180 ? 0 : 116), size, `icons/passenger-${size}.png`);
  }
  await png(appIcon(0.46, 0), 512, 'icons/passenger-maskable-512.png');
  await png(LETTER, 72, 'google-g.png');
}

const png = (svg: string, size: number, path: string) =>
  sharp(Buffer.from(svg), {density: 144})
    .resize(size, size)
    .png({compressionLevel: 9, palette: true})
    .toFile(passenger(path));

/** A generator of even numbers between 0 and 1 that always starts alike. */
function grain(seed: number) {
  let state = seed;
  return () => {
    state = (state * 1664525 + 1013904223) >>> 0;
    return state / 2 ** 32;
  };
}

const bell = (x: number, centre: number, width: number) => Math.exp(-(((x - centre) / width) ** 2));

/** One texture of white light or black shade; `light` gives its strength from -1 to 1 for a place from 0 to 1. */
async function texture(path: string, width: number, height: number, light: (x: number, y: number) => number) {
  const random = grain(width * height);
  const pixels = Buffer.alloc(width * height * 4);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const strength = light(x / (width - 1), y / (height - 1));
      const at = (y * width + x) * 4;
      pixels.fill(strength > 0 ? 255 : 0, at, at + 3);
      pixels[at + 3] = Math.round(Math.min(1, Math.abs(strength)) * 255 + random() - 0.5);
    }
  }
  await sharp(pixels, {raw: {width, height, channels: 4}})
    .webp({quality: 60, alphaQuality: 80, effort: 6})
    .toFile(passenger(path));
}

/** Two soft reflections that lean across the film, and the bevelled rim that shows while the drawer moves. */
async function menuGlass() {
  mkdirSync(passenger('media'), {recursive: true});
  for (const [tone, gain] of [
    ['night', 0.075],
    ['day', 0.11],
  ] as const) {
    await texture(`media/menu-film-${tone}.webp`, 224, 448, (x, y) => {
      const across = x + (y - 0.5) * 0.42;
      const fade = Math.min(1, x * 2.2) * (1 - 0.55 * y);
      return gain * fade * (bell(across, 0.86, 0.2) + 0.55 * bell(across, 0.42, 0.09));
    });
    await texture(`media/menu-edge-${tone}.webp`, 36, 288, (x, y) => {
      const rim = 0.5 * bell(x, 0.03, 0.05) + 0.2 * bell(x, 0.34, 0.16);
      return (rim - 0.22 * bell(x, 0.16, 0.07)) * (0.8 + 0.2 * Math.cos(y * Math.PI)) * (gain / 0.1);
    });
  }
}

await icons();
await menuGlass();

/*
 * Draws a simple face as SVG and turns it into a 192 pixel PNG. All choices follow from the
 * driver's name, so nothing has to be stored, and only colours from the lists below go into the
 * markup, not the name.
 */
import type {RideDriver} from '../../shared/records.ts';

const SKIN = ['#e8b996', '#d9a179', '#f0c8a8', '#c98f68'];
const HAIR = ['#2b211c', '#4a3324', '#6b6a68', '#7a4a25'];
const SHIRT = ['#2f5d50', '#31496b', '#6b3f4c', '#4d4d57'];
const WALL = ['#dfe6dc', '#e3e0d6', '#d8e0e6', '#e8ddd6'];

/** A drawn portrait as a PNG data address, the same for a driver every time. */
export async function drawPortrait({name = ''}: RideDriver): Promise<string> {
  const {default: sharp} = await import('sharp'); // its start costs more than the whole service's
  // Weighting each letter by its place tells apart names with the same letters: "аб" gives 1072 +
  // 2 * 1073 = 3218, "ба" gives 3217.
  const turn = [...name].reduce((sum, letter, place) => sum + letter.charCodeAt(0) * (place + 1), 0);
  // Different steps keep the colours from changing in unison: 3218 picks wall 2, skin 1, hair 0
  // and shirt 3. An empty name picks the first of each.
  const pick = (colours: string[], step: number) => colours[Math.floor(turn / step) % colours.length];
  const longHair = /а$/.test(name);
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 160 160">
  <rect width="160" height="160" fill="${pick(WALL, 1)}"/>
  ${longHair ? `<path d="M42 76c0-34 16-50 38-50s38 16 38 50v36H42z" fill="${pick(HAIR, 3)}"/>` : ''}
  <path d="M16 164c2-34 26-48 64-48s62 14 64 48z" fill="${pick(SHIRT, 5)}"/>
  <path d="M66 98h28v20c0 9-28 9-28 0z" fill="${pick(SKIN, 2)}" style="filter:brightness(.9)"/>
  <ellipse cx="80" cy="76" rx="27" ry="33" fill="${pick(SKIN, 2)}"/>
  <path d="M51 74c-3-28 10-44 30-44 19 0 32 15 28 43-4-14-9-20-15-24-13 6-28 5-36 3-4 6-6 12-7 22z" fill="${pick(HAIR, 3)}"/>
  <g fill="#33261f"><circle cx="70" cy="78" r="2.6"/><circle cx="90" cy="78" r="2.6"/></g>
  <path d="M71 93c5 4.5 13 4.5 18 0" fill="none" stroke="#8a4a3c" stroke-width="2.6" stroke-linecap="round"/>
</svg>`;
  const png = await sharp(Buffer.from(svg)).resize(192, 192).png({palette: true}).toBuffer();
  return `data:image/png;base64,${png.toString('base64')}`;
}

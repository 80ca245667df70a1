/**
 * Makes the two wide pictures that lie below the aerial photographs: `npx tsx art/overview-photographs.ts`. They show
 * the generated city and an invented country round it, and stand in for the satellite scenes that a deployment puts in
 * their place under the same names.
 */
import {join} from 'node:path';
import sharp, {type Sharp} from 'sharp';
import {ROOT} from '../build/page-scripts.ts';
import {chanceFrom} from '../local-service/city/chance.ts';
import {createCity} from '../local-service/city/city.ts';
import {CITY, eastward, REGION, type Rectangle, southward} from '../passenger/active/photographs/photo-areas.ts';

const TILE = 512;
const LEVEL = 13;
const CITY_WIDTH = 2310; // 10 m for each pixel
const REGION_WIDTH = 1290;

/** Height of a picture in the map's projection. */
function heightOf([west, south, east, north]: Rectangle, width: number): number {
  // The same scale holds both ways, measured in projected units and not in degrees, so a picture
  // keeps the map's proportions at any width.
  return Math.round((width * (southward(south) - southward(north))) / (eastward(east) - eastward(west)));
}

async function photographCity(): Promise<Buffer> {
  const city = createCity();
  const [west, south, east, north] = CITY.bounds;
  const count = 2 ** LEVEL;
  // The edges in tiles, with fractions: the box seldom starts where a tile does. The whole parts
  // become the sheet's origin, and the fractions decide later where it is cut.
  const [left, right] = [eastward(west) * count, eastward(east) * count];
  const [top, bottom] = [southward(north) * count, southward(south) * count];
  const [x0, y0] = [Math.floor(left), Math.floor(top)];
  const tiles = [];
  for (let x = x0; x < right; x++) {
    for (let y = y0; y < bottom; y++) {
      // A tile without a photograph is left out, and the sheet's plain green shows in its place.
      const photo = await city.mapFile(`/map-tiles/orthophoto/${LEVEL}/${x}/${y}.jpg`);
      if (photo) tiles.push({input: Buffer.from(photo.body), left: (x - x0) * TILE, top: (y - y0) * TILE});
    }
  }
  // Whole tiles, including those that the box covers only in part.
  const size = {width: Math.ceil(right - x0) * TILE, height: Math.ceil(bottom - y0) * TILE};
  const sheet = await sharp({create: {...size, channels: 3, background: '#7f8a55'}})
    .composite(tiles)
    .png()
    .toBuffer();
  // The sheet is finished as a picture of its own first, because sharp lays pictures over each
  // other only after cutting and resizing within one chain. Here the surplus round the box goes,
  // and the rest is brought to the final size.
  return sharp(sheet)
    .extract({
      left: Math.round((left - x0) * TILE),
      top: Math.round((top - y0) * TILE),
      width: Math.round((right - left) * TILE),
      height: Math.round((bottom - top) * TILE),
    })
    .resize(CITY_WIDTH, heightOf(CITY.bounds, CITY_WIDTH), {fit: 'fill'})
    .blur(0.8)
    .png()
    .toBuffer();
}

/** Smooth hills and hollows from 0 to 1, alike in every run. */
function createTerrain(seed: string) {
  const chance = chanceFrom(seed);
  const grid = Float64Array.from({length: 256 * 256}, () => chance.next());
  // The grid repeats every 256 cells, and the mask also brings negative places into it: -1 becomes
  // 255.
  const value = (x: number, y: number) => grid[(y & 255) * 256 + (x & 255)] ?? 0;
  // Flat at 0 and at 1, so that neighbouring cells meet without a crease.
  const ease = (t: number) => t * t * (3 - 2 * t);
  const layer = (x: number, y: number) => {
    const [column, row] = [Math.floor(x), Math.floor(y)];
    const [u, v] = [ease(x - column), ease(y - row)];
    const upper = value(column, row) * (1 - u) + value(column + 1, row) * u;
    const lower = value(column, row + 1) * (1 - u) + value(column + 1, row + 1) * u;
    return upper * (1 - v) + lower * v;
  };
  // Four layers, each finer and weaker than the one before. Their weights add up to 1, which keeps
  // the sum in the range of the grid's values.
  return (x: number, y: number) =>
    0.5 * layer(x, y) + 0.27 * layer(x * 2.1, y * 2.1) + 0.15 * layer(x * 4.3, y * 4.3) + 0.08 * layer(x * 9, y * 9);
}

type Colour = readonly [red: number, green: number, blue: number];
const FIELDS: Colour[] = [
  [140, 138, 92],
  [127, 138, 85],
  [163, 154, 107],
  [111, 127, 75],
  [176, 164, 118],
  [133, 122, 84],
];
const FOREST: Colour = [60, 80, 50];
const PLAIN: Colour = [136, 137, 90];
const MEADOW: Colour = [118, 126, 84];

/** The plain of the Maritsa between the Rhodopes in the south and two ranges in the north. */
function paintRegion(width: number, height: number): Buffer {
  const terrain = createTerrain('region');
  const pixels = Buffer.alloc(width * height * 3);
  const [west, south, east, north] = REGION.bounds;
  // Height of the land at a pixel, from 0 in the plain to about 1.4 on the highest ground. The
  // shading and the colours below both depend on it.
  const rise = (x: number, y: number) => {
    const lng = west + ((east - west) * x) / width;
    // Valleys and spurs: no range ends along a ruler.
    const lat = north - ((north - south) * y) / height + 0.34 * (terrain(x / 46, y / 46) - 0.5);
    // A ridge along a parallel: 1 at its middle, about 0.37 one `breadth` away from it.
    const range = (middle: number, breadth: number) => Math.exp(-(((lat - middle) / breadth) ** 2));
    // A smooth step instead of a ridge: near 1 everywhere south of the line, near 0 to the north.
    // Leaving the sine aside, a tenth of a degree north of it about 0.015 is left.
    const rhodopes = 1 / (1 + Math.exp((lat - 41.98 + 0.05 * Math.sin(lng * 6)) * 42));
    const sredna = (0.7 * range(42.5 + 0.03 * Math.sin(lng * 5), 0.07)) / (1 + Math.exp((lng - 25.2) * 14));
    const mountains = Math.max(rhodopes, sredna, range(42.76, 0.1));
    return mountains * (0.35 + 1.05 * terrain(x / 24, y / 24));
  };
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const high = rise(x, y);
      // Ground that rises towards the upper right gets lighter and ground that falls that way
      // darker, as if lit from the lower left. The last term adds a fine grain.
      const light = 1 + 5.5 * (rise(x + 1, y - 1) - high) + 0.16 * (terrain(x / 3, y / 3) - 0.5);
      // Fields of about 5 by 4 pixels; the noise frays their sides and the share of `x` slants
      // their rows.
      const [column, row] = [Math.floor((x + 3 * terrain(x / 9, y / 9)) / 5), Math.floor((y + x * 0.2) / 4)];
      // Multiplying by 997 before taking the remainder lets even small differences choose another
      // colour: 0.5 gives 498 and thus field 0.
      const field = FIELDS[Math.floor(terrain(column * 7.31, row * 5.77) * 997) % FIELDS.length] ?? MEADOW;
      // Woods begin at a height of 0.16 and are closed at about 0.3; above 0.98 they give way to
      // meadow, wholly so from about 1.15.
      const wooded = Math.min(1, Math.max(0, (high - 0.16) * 7));
      const bare = Math.min(1, Math.max(0, (high - 0.98) * 6));
      for (const channel of [0, 1, 2] as const) {
        const forest = FOREST[channel] * (1 - bare) + MEADOW[channel] * bare;
        const land = field[channel] * 0.5 + PLAIN[channel] * 0.5;
        const value = (land * (1 - wooded) + forest * wooded) * light;
        // A buffer keeps only the low eight bits, so light above 255 would turn dark without this
        // limit.
        pixels[(y * width + x) * 3 + channel] = Math.min(255, Math.max(0, value));
      }
    }
  }
  return pixels;
}

/** Without an edge round it. */
function feathered(picture: Buffer): Promise<Buffer> {
  // Only the opacity of this shape counts: full in the middle, fading to nothing towards the
  // sides. It is stretched to the picture's own size, and `dest-in` keeps the picture where the
  // shape is opaque.
  const mask = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100" preserveAspectRatio="none" width="100%" height="100%">
    <filter id="soft"><feGaussianBlur stdDeviation="5"/></filter>
    <rect x="12" y="12" width="76" height="76" rx="12" fill="#fff" filter="url(#soft)"/></svg>`;
  return sharp(picture)
    .metadata()
    .then(({width, height}) => sharp(Buffer.from(mask)).resize(width, height, {fit: 'fill'}).png().toBuffer())
    .then(shape =>
      sharp(picture)
        .composite([{input: shape, blend: 'dest-in'}])
        .png()
        .toBuffer(),
    );
}

const city = await photographCity();
/**
 * Pictures are named by the path under which the page asks for them; on disk they lie one folder
 * deeper, in `data`.
 */
const save = (picture: Sharp, path: string) =>
  picture.webp({quality: 62, effort: 6}).toFile(join(ROOT, path.replace('/shared/maps/', 'shared/maps/data/')));
console.log(CITY.picture, (await save(sharp(city), CITY.picture)).size);

const [west, , east, north] = REGION.bounds;
const size = {width: REGION_WIDTH, height: heightOf(REGION.bounds, REGION_WIDTH)};
/**
 * Pixels for each projected unit. The city's width and its place both use it, so the inset lies
 * exactly over its spot in the region.
 */
const scale = REGION_WIDTH / (eastward(east) - eastward(west));
const inset = Math.round((eastward(CITY.bounds[2]) - eastward(CITY.bounds[0])) * scale);
const region = sharp(paintRegion(size.width, size.height), {raw: {...size, channels: 3}}).composite([
  {
    input: await feathered(
      await sharp(city).resize(inset, heightOf(CITY.bounds, inset), {fit: 'fill'}).png().toBuffer(),
    ),
    left: Math.round((eastward(CITY.bounds[0]) - eastward(west)) * scale),
    top: Math.round((southward(CITY.bounds[3]) - southward(north)) * scale),
  },
]);
console.log(REGION.picture, (await save(region, REGION.picture)).size);

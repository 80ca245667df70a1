import sharp from 'sharp';
import {chanceFrom} from './chance.ts';
import {add, type Box, holds, type Spot, scale} from './plane.ts';
import {openSquares} from './sites.ts';
import {type Tiles, tileBox} from './tiles.ts';

const SIDE = 512;
const FIELDS = ['#8c8a5c', '#7f8a55', '#a39a6b', '#6f7f4b', '#94875f', '#857a54', '#768a58', '#b0a476', '#5f7446'];
const ROOFS = ['#a8674c', '#9c5b45', '#b3775a', '#8f5a48', '#a9816a', '#94705d'];
const FLAT_ROOFS = ['#a9a6a0', '#9a9994', '#b6b1a7', '#8d8c8a', '#c0bcb2'];
const COVER: Record<string, string> = {
  water: '#4c5f58',
  park: '#5f7546',
  wood: '#435a35',
  grass: '#71834f',
  residential: '#8a8673',
  commercial: '#98958a',
  industrial: '#9d988c',
};
const STONE: Record<string, string> = {
  amphitheatre: '#c9c0a8',
  pedestrian_area: '#b5aa98',
  ruins: '#bdb294',
  fountain: '#6f8f90',
};
const FIELD = 380; // m

/** A picture of the city from above, drawn from the same streets, roofs and trees as the map. */
export async function takePhoto(tiles: Tiles, z: number, x: number, y: number): Promise<Uint8Array | null> {
  if (z < 10 || z > 18 || Math.max(x, y) >= 2 ** z) return null;

  const frame = tileBox(z, x, y, 0);
  const box = tileBox(z, x, y, 0.06);
  const pixels = SIDE / (frame[2] - frame[0]);
  const place = ([east, north]: Spot) =>
    `${((east - frame[0]) * pixels).toFixed(1)} ${((frame[3] - north) * pixels).toFixed(1)}`;
  const ring = (spots: readonly Spot[]) => `M${spots.map(place).join('L')}Z`;
  const shape = (rings: readonly (readonly Spot[])[], colour: string) =>
    `<path d="${rings.map(ring).join('')}" fill="${colour}" fill-rule="evenodd"/>`;

  const ground: string[] = [];
  const water: string[] = [];
  const roads: string[] = [];
  const woods: Spot[][] = [];
  const yards: Spot[][] = [];
  for (const {layer, shape: form, spots, properties} of tiles.drawingsIn(Math.min(z, 14), box)) {
    const kind = String(properties['class']);
    const [line = []] = spots;
    if (layer === 'water') water.push(shape(spots, COVER['water'] ?? ''));
    else if (layer === 'waterway' && kind !== 'river') roads.push(stroke(line, 5, '#586a60'));
    else if (form === 'area') {
      ground.push(shape(spots, COVER[kind] ?? COVER['grass'] ?? ''));
      if (kind === 'wood' || kind === 'park') woods.push(line);
      if (kind === 'residential') yards.push(line);
    } else if (layer === 'transportation' && properties['brunnel'] !== 'tunnel') {
      const width = kind === 'rail' ? 9 : Number(properties['width_m'] ?? 8);
      roads.push(stroke(line, width, kind === 'rail' ? '#7d7468' : kind === 'path' ? '#b3a88c' : '#85868a'));
    }
  }

  function stroke(line: readonly Spot[], metres: number, colour: string) {
    const width = Math.max(0.5, metres * pixels).toFixed(1);
    return `<path d="M${line.map(place).join('L')}" fill="none" stroke="${colour}" stroke-width="${width}" stroke-linejoin="round"/>`;
  }

  const layers = [
    ...fieldsIn(box).map(({spots, colour}) => shape([spots], colour)),
    ...ground,
    ...(z > 14 ? crowns(yards, box, z, 0.3).map(crown) : []),
    ...water,
    ...roads,
    ...(z > 12 ? roofs() : []),
    ...(z > 14
      ? openSquares()
          .filter(({kind}) => STONE[kind])
          .map(({kind, ring: spots}) => shape([spots], STONE[kind] ?? ''))
      : []),
    ...(z > 14 ? crowns(woods, box, z, 0.72).map(crown) : []),
  ];

  function roofs(): string[] {
    const shadows: string[] = [];
    const tops: string[] = [];
    for (const {building} of tiles.housesIn(box)) {
      const {height, parts, id} = building;
      const [[outer = []] = []] = parts;
      const colours = height > 13 ? FLAT_ROOFS : ROOFS;
      if (z > 14) shadows.push(shape([outer.map(spot => add(spot, [height * 0.35, height * 0.55]))], '#20242b'));
      for (const part of parts) tops.push(shape(part, colours[(id * 7 + (id >> 3)) % colours.length] ?? ''));
    }
    return [`<g opacity=".42">${shadows.join('')}</g>`, ...tops];
  }

  function crown({spot, size, colour}: Crown) {
    const [left, top] = place(spot).split(' ');
    return `<circle cx="${left}" cy="${top}" r="${(size * pixels).toFixed(1)}" fill="${colour}"/>`;
  }

  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${SIDE}" height="${SIDE}"><rect width="100%" height="100%" fill="#7f8a55"/>${layers.join('')}</svg>`;
  return sharp(Buffer.from(svg)).jpeg({quality: 78}).toBuffer();
}

/** Crooked fields side by side; neighbours share their corners. */
function fieldsIn([west, south, east, north]: Box): {spots: Spot[]; colour: string}[] {
  const corner = (column: number, row: number): Spot => {
    const chance = chanceFrom(`${column} ${row}`);
    return [(column + chance.range(-0.34, 0.34)) * FIELD * 1.4, (row + chance.range(-0.3, 0.3)) * FIELD];
  };
  const fields: {spots: Spot[]; colour: string}[] = [];
  for (let column = Math.floor(west / FIELD / 1.4) - 1; column <= east / FIELD / 1.4 + 1; column++)
    for (let row = Math.floor(south / FIELD) - 1; row <= north / FIELD + 1; row++)
      fields.push({
        spots: [corner(column, row), corner(column + 1, row), corner(column + 1, row + 1), corner(column, row + 1)],
        colour: chanceFrom(`field ${column} ${row}`).pick(FIELDS),
      });
  return fields;
}

interface Crown {
  spot: Spot;
  size: number;
  colour: string;
}

/** Trees on a share of the places where one could stand. */
function crowns(land: readonly Spot[][], [west, south, east, north]: Box, z: number, share: number): Crown[] {
  const step = z > 16 ? 8 : 14;
  const found: Crown[] = [];
  for (let column = Math.floor(west / step); column <= east / step; column++)
    for (let row = Math.floor(south / step); row <= north / step; row++) {
      const chance = chanceFrom(`${step} ${column} ${row}`);
      const spot = scale([column + chance.next(), row + chance.next()], step);
      const size = step * chance.range(0.28, 0.62);
      const colour = chance.pick(['#3d5230', '#486038', '#35482b', '#526b3f', '#445a33']);
      if (chance.likely(share) && land.some(ring => holds(ring, spot))) found.push({spot, size, colour});
    }
  return found;
}

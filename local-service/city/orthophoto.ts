/*
 * Paints one map tile as a JPEG that looks like an aerial photograph. Each request becomes an SVG
 * text whose layers come from the tile drawings, houses, squares and planted trees, and sharp
 * turns that text into pixels and blends a shared grain over it. Whatever looks accidental, such
 * as field corners, crowns or parked cars, is drawn from a chance seeded by place and never by
 * tile, so neighbouring tiles agree where they meet. The zoom decides how much detail is added:
 * the thresholds lie between 12 and 16.
 */
import sharp from 'sharp';
import {half} from './buildings.ts';
import {chanceFrom} from './chance.ts';
import type {Planted} from './greenery.ts';
import {
  add,
  alongLine,
  around,
  at,
  type Box,
  boxOf,
  frameOf,
  Grid,
  holds,
  left,
  lineLength,
  overlap,
  type Spot,
  scale,
} from './plane.ts';
import {openSquares} from './sites.ts';
import {type Tiles, tileBox} from './tiles.ts';

/**
 * Pixels along a tile's edge. The grain is made in the same size because it is laid over the
 * picture unscaled.
 */
const SIDE = 512;
const FIELDS = ['#8c8a5c', '#7f8a55', '#a39a6b', '#6f7f4b', '#94875f', '#857a54', '#768a58', '#b0a476', '#5f7446'];
const TILED = ['#a8674c', '#9c5b45', '#b3775a', '#8f5a48', '#a9816a', '#94705d', '#a0604a'];
const FLAT = ['#a9a6a0', '#9a9994', '#b6b1a7', '#8d8c8a', '#c0bcb2'];
const SHEET = ['#a3a8ab', '#8f979c', '#b4b3ac', '#7f8f99'];
const CROWNS = ['#3d5230', '#486038', '#35482b', '#526b3f', '#445a33', '#58703f'];
const CARS = ['#e8e8e6', '#d5d6d6', '#2b2d30', '#8d9196', '#7a2a26', '#2f4563', '#c9c3b4'];
const COVER: Record<string, string> = {
  water: '#4c5f58',
  park: '#5f7546',
  wood: '#435a35',
  grass: '#71834f',
  residential: '#8a8673',
  commercial: '#98958a',
  industrial: '#9d988c',
  railway: '#847a6c',
};
/**
 * Also works as a filter: a square whose kind has no entry here is not drawn.
 */
const STONE: Record<string, string> = {
  amphitheatre: '#c9c0a8',
  pedestrian_area: '#b5aa98',
  ruins: '#bdb294',
  fountain: '#6f8f90',
  parking: '#8b8c8e',
};
const FIELD = 380; // m
/** The afternoon sun stands in the south-west: metres that a shadow falls for each metre of height. */
const SHADOW: Spot = [0.35, 0.55];

/** Takes pictures of the city from above, drawn from the same streets, roofs and trees as the map. */
export function createCamera(tiles: Tiles, planted: readonly Planted[]) {
  // The boxes are 6 m wider than the trees' own spots, so a tree standing just outside a tile is
  // still found when its crown reaches in.
  const trees = new Grid<Planted>(120);
  for (const object of planted)
    if (object.kind === 'tree' || object.kind === 'tree_row') trees.put(boxOf(object.spots, 6), object);
  // Started once and kept as a promise: the first pictures wait for it, later ones get the
  // finished buffer at once.
  const grain = takeGrain();

  return async (z: number, x: number, y: number): Promise<Uint8Array | null> => {
    if (z < 10 || z > 18 || Math.max(x, y) >= 2 ** z) return null;
    const picture = Buffer.from(drawFromAbove(tiles, trees, z, x, y));
    return sharp(picture)
      .composite([{input: await grain, blend: 'soft-light'}])
      .jpeg({quality: 80})
      .toBuffer();
  };
}

/** No roof and no lawn is of one even colour; the same grain on every tile leaves no seam. */
function takeGrain(): Promise<Buffer> {
  const chance = chanceFrom('grain');
  const pixels = Buffer.alloc(SIDE * SIDE * 3);
  // One value for all three channels changes brightness but not hue. The range is centred on 128,
  // the middle grey that soft light leaves almost unchanged, so the picture as a whole gets
  // neither lighter nor darker.
  for (let i = 0; i < pixels.length; i += 3) pixels.fill(Math.round(chance.range(108, 148)), i, i + 3);
  return sharp(pixels, {raw: {width: SIDE, height: SIDE, channels: 3}})
    .png()
    .toBuffer();
}

function drawFromAbove(tiles: Tiles, trees: Grid<Planted>, z: number, x: number, y: number): string {
  // The frame is the exact tile and fixes the scale; the box is somewhat larger and only selects
  // what to draw, so that things straddling the edge are not missing from one side.
  const frame = tileBox(z, x, y, 0);
  const box = tileBox(z, x, y, 0.06);
  const pixels = SIDE / (frame[2] - frame[0]);
  const [near, close] = [z > 14, z > 15];
  // North grows upwards but SVG counts downwards, hence the subtraction from the northern edge. At
  // 2 pixels per metre, a spot 10 m east and 30 m south of the north-west corner lands on "20.0
  // 60.0".
  const place = ([east, north]: Spot) =>
    `${((east - frame[0]) * pixels).toFixed(1)} ${((frame[3] - north) * pixels).toFixed(1)}`;
  const ring = (spots: readonly Spot[]) => `M${spots.map(place).join('L')}Z`;
  // With the even-odd rule the inner rings become holes, whichever way round they run.
  const shape = (rings: readonly (readonly Spot[])[], colour: string) =>
    `<path d="${rings.map(ring).join('')}" fill="${colour}" fill-rule="evenodd"/>`;
  const stroke = (line: readonly Spot[], metres: number, colour: string, more = '') => {
    const width = Math.max(0.5, metres * pixels).toFixed(1);
    return `<path d="M${line.map(place).join('L')}" fill="none" stroke="${colour}" stroke-width="${width}" stroke-linejoin="round" ${more}/>`;
  };

  const ground: string[] = [];
  const water: string[] = [];
  const pavements: string[] = [];
  const roads: string[] = [];
  const marks: string[] = [];
  const woods: Spot[][] = [];
  const yards: Spot[][] = [];
  // Zooms above 14 reuse the drawings of level 14, just enlarged. The order of the branches
  // matters: water must be taken out before the test for areas, or it would be painted as ground.
  for (const {layer, shape: form, spots, properties} of tiles.drawingsIn(Math.min(z, 14), box)) {
    const kind = String(properties['class']);
    const [line = []] = spots;
    if (layer === 'water') water.push(shape(spots, COVER['water'] ?? ''));
    else if (layer === 'waterway' && kind !== 'river') roads.push(stroke(line, 5, '#586a60'));
    else if (form === 'area') {
      ground.push(shape(spots, COVER[kind] ?? COVER['grass'] ?? ''));
      if (kind === 'wood' || kind === 'park') woods.push(line);
      if (kind === 'residential') yards.push(line);
    } else if (layer === 'transportation' && kind === 'rail') {
      roads.push(stroke(line, near ? 4 : 9, '#71685c'));
      // The narrower dark stroke must follow the pale one: it leaves 0.2 m of it on either side,
      // which are the two rails.
      if (close) marks.push(stroke(line, 1.7, '#a39c92'), stroke(line, 1.3, '#71685c'));
    } else if (layer === 'transportation' && properties['brunnel'] !== 'tunnel') {
      const width = Number(properties['width_m'] ?? 8);
      if (kind === 'path') roads.push(stroke(line, width, '#b3a88c'));
      else if (kind === 'pedestrian') roads.push(stroke(line, width, '#aca294'));
      else {
        // Leaves 2 m visible on each side of the road. Pavements have a list of their own so that
        // none is painted across another street's carriageway at a junction.
        if (near) pavements.push(stroke(line, width + 4, '#a5a199'));
        roads.push(stroke(line, width, properties['surface'] ? '#8f8a82' : '#7c7e83'));
        // Missing lanes become NaN, which fails the comparison, so such a road gets no centre
        // line. Dashes are measured in pixels, hence 3 m and 4 m times the scale.
        if (close && Number(properties['lanes']) > 1 && width > 8)
          marks.push(stroke(line, 0.25, '#d9d9d4', `stroke-dasharray="${3 * pixels} ${4 * pixels}"`));
        if (z > 16 && kind === 'minor' && !properties['brunnel']) marks.push(...parked(line, width));
      }
    }
  }

  function parked(line: readonly Spot[], width: number): string[] {
    if (width < 5 || !overlap(boxOf(line), box)) return [];
    const chance = chanceFrom(`cars ${at(line, 0).join()}`);
    const cars: string[] = [];
    // Keeps 12 m free at both ends, so a line of 24 m or less stays empty. On an 8 m street a
    // car's middle lies 3 m from the centre line, and its 1.8 m of width ends just inside the
    // edge.
    for (let along = 12; along < lineLength(line) - 12; along += chance.range(5.2, 16)) {
      const {spot, direction} = alongLine(line, along);
      const middle = add(spot, scale(left(direction), (chance.likely(0.5) ? 1 : -1) * (width / 2 - 1)));
      const colour = chance.pick(CARS);
      // Skipped only after side and colour have been drawn: leaving earlier would shift the
      // sequence, and the same street would carry other cars on the next tile.
      if (!holdsSpot(box, middle)) continue;
      const ends = [add(middle, scale(direction, -2.1)), add(middle, scale(direction, 2.1))];
      cars.push(
        stroke(
          ends.map(end => add(end, [0.4, 0.6])),
          1.9,
          '#2b2d31',
          'opacity=".5"',
        ),
        stroke(ends, 1.8, colour),
        stroke(
          [add(middle, scale(direction, -1.1)), add(middle, scale(direction, 0.9))],
          1.4,
          '#3a3f46',
          'opacity=".55"',
        ),
      );
    }
    return cars;
  }

  function roofs(): string[] {
    const shadows: string[] = [];
    const tops: string[] = [];
    for (const {building} of tiles.housesIn(box)) {
      const {height, parts, id} = building;
      const [[outer = []] = []] = parts;
      // The frame is measured only for close views. Further out the zeros rule out a hall, and
      // height alone chooses the colours.
      const {long, short, direction, middle} = close
        ? frameOf(outer)
        : {long: 0, short: 0, direction: NORTH, middle: NORTH};
      const hall = long > 45 && short > 24;
      const pitched = height <= 13 && !hall;
      const colours = hall ? SHEET : pitched ? TILED : FLAT;
      // Depends on the id alone, so a house keeps its colour across tiles. For id 20 the sum is
      // 140 + 2 = 142, and 142 % 7 = 2 picks the third tiled colour.
      const colour = colours[(id * 7 + (id >> 3)) % colours.length] ?? '';
      if (near) shadows.push(shape([outer.map(spot => add(spot, scale(SHADOW, height)))], '#20242b'));
      for (const part of parts) tops.push(shape(part, colour));
      if (!close || parts.length > 1) continue;
      if (pitched && outer.length === 4) {
        // The side that turns away from the sun is the darker one.
        const aside = left(direction);
        // A positive product means that the left side of the roof's direction leans the way
        // shadows fall. Otherwise the direction is reversed, so that its left side does.
        const away = aside[0] * SHADOW[0] + aside[1] * SHADOW[1] > 0 ? direction : scale(direction, -1);
        const turned = half(outer, middle, away);
        if (turned.length > 2) tops.push(`<g opacity=".24">${shape([turned], '#1d1714')}</g>`);
      } else if (!pitched) {
        tops.push(
          `<path d="${ring(outer)}" fill="none" stroke="#e3e0d8" stroke-opacity=".4" stroke-width="${(0.7 * pixels).toFixed(1)}"/>`,
        );
      }
    }
    // Opacity sits on the group, so overlapping shadows do not add up to a darker patch. All of
    // them lie beneath all roofs.
    return [`<g opacity=".42">${shadows.join('')}</g>`, ...tops];
  }

  function crown({spot, size, colour}: Crown): string {
    const circle = (off: Spot, share: number, fill: string, opacity = 1) => {
      const [cx, cy] = place(add(spot, scale(off, size))).split(' ');
      return `<circle cx="${cx}" cy="${cy}" r="${(size * share * pixels).toFixed(1)}" fill="${fill}" opacity="${opacity}"/>`;
    };
    if (!close) return circle([0, 0], 1, colour);
    return (
      circle([0.4, 0.6], 1, '#1b2216', 0.45) + circle([0, 0], 1, colour) + circle([-0.25, -0.3], 0.55, '#a9bd7c', 0.2)
    );
  }

  const stones = openSquares().filter(({kind}) => STONE[kind]);
  // Later layers cover earlier ones. Yard trees come before roads and roofs, which hide those that
  // happen to stand in their way; wood and planted trees come last and may overhang both.
  const layers = [
    ...fieldsIn(box).map(({spots, colour}) => shape([spots], colour)),
    ...ground,
    ...(near ? crowns(yards, box, z, 0.24).map(crown) : []),
    ...water,
    ...pavements,
    ...roads,
    ...marks,
    ...(z > 12 ? roofs() : []),
    ...(near ? stones.map(({kind, ring: spots}) => shape([spots], STONE[kind] ?? '')) : []),
    ...(near ? crowns(woods, box, z, 0.72).map(crown) : []),
    ...(near ? plantedIn(trees, box).map(crown) : []),
  ];
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${SIDE}" height="${SIDE}"><rect width="100%" height="100%" fill="#7f8a55"/>${layers.join('')}</svg>`;
}

const NORTH: Spot = [0, 1];
const holdsSpot = ([west, south, east, north]: Box, [x, y]: Spot) => x > west && x < east && y > south && y < north;

/** Crooked fields side by side; neighbours share their corners. */
function fieldsIn([west, south, east, north]: Box): {spots: Spot[]; colour: string}[] {
  const corner = (column: number, row: number): Spot => {
    const chance = chanceFrom(`${column} ${row}`);
    // Two neighbouring corners can approach each other by at most 0.68 of a column or 0.6 of a
    // row, so they never change places.
    return [(column + chance.range(-0.34, 0.34)) * FIELD * 1.4, (row + chance.range(-0.3, 0.3)) * FIELD];
  };
  const fields: {spots: Spot[]; colour: string}[] = [];
  // One field more on every side, because a shifted corner can reach into the box from the next
  // column or row.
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
  /** Metres from its middle. */
  size: number;
  colour: string;
}

/** Trees on a share of the places where one could stand. */
function crowns(land: readonly Spot[][], [west, south, east, north]: Box, z: number, share: number): Crown[] {
  // The step is part of the seed, so trees stand elsewhere from zoom 17 on: denser and smaller,
  // with radii of about 2.2 to 5 m instead of 3.9 to 8.7 m.
  const step = z > 16 ? 8 : 14;
  const found: Crown[] = [];
  for (let column = Math.floor(west / step); column <= east / step; column++)
    for (let row = Math.floor(south / step); row <= north / step; row++) {
      const chance = chanceFrom(`${step} ${column} ${row}`);
      const spot = scale([column + chance.next(), row + chance.next()], step);
      const size = step * chance.range(0.28, 0.62);
      const colour = chance.pick(CROWNS);
      // The cheap draw comes first and spares most places in thinly planted land the test against
      // every ring.
      if (chance.likely(share) && land.some(ring => holds(ring, spot))) found.push({spot, size, colour});
    }
  return found;
}

/** The trees that the map knows one by one, and those of its rows. */
function plantedIn(trees: Grid<Planted>, box: Box): Crown[] {
  return [...trees.near(box)].flatMap(({spots, crown_m = 4.5}) => {
    const chance = chanceFrom(at(spots, 0).join());
    const crownAt = (spot: Spot): Crown => ({
      spot,
      size: (crown_m / 2) * chance.range(0.85, 1.15),
      colour: chance.pick(CROWNS),
    });
    if (spots.length === 1) return [crownAt(at(spots, 0))];
    const row: Crown[] = [];
    for (let along = 0; along < lineLength(spots); along += crown_m * chance.range(1.1, 1.6))
      row.push(crownAt(alongLine(spots, along).spot));
    // Filtered only once the whole row has been drawn, so that each tree keeps its size, colour
    // and place on whichever tile shows it.
    return row.filter(({spot}) => overlap(around(spot, 8), box));
  });
}

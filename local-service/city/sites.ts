/*
 * Turns two text tables into landmark buildings and open squares, and offers a test that keeps
 * other things off their ground. A row is split into fields, its position and turn become a local
 * frame, and the shape helpers draw rings in that frame. The canal and the hilltops are drawn as
 * rings from the geography data. createClearing takes any such rings, widens them once and returns
 * a function that tells whether a given ring runs into one of them.
 */
import type {Building} from './buildings.ts';
import {path, ROWING_CANAL, TEPES} from './geography.ts';
import {
  add,
  at,
  type Box,
  boxOf,
  centreOf,
  Grid,
  holds,
  overlap,
  type Spot,
  scale,
  spotAt,
  strip,
  towards,
} from './plane.ts';

/**
 * Buildings that everybody knows, at their real places and of their real size: lng, lat, turn in degrees, length, width,
 * height, shape, name. Generated houses make room for them.
 */
const SITES = `
24.74140 42.13475 14 126 17 12 hall Централна гара
24.74500 42.13515 12 46 16 7 block Автогара Юг
24.71130 42.14640 8 260 200 12 bowl Стадион Пловдив
24.77150 42.13830 84 190 138 15 bowl Стадион Христо Ботев
24.76990 42.12870 40 185 130 11 bowl Стадион Локомотив
24.72190 42.14140 4 150 92 19 block Мол Пловдив
24.74030 42.13690 -14 118 84 22 block Мол Марково тепе
24.79700 42.13640 -4 170 88 9 block Търговски парк
24.72450 42.13790 10 118 92 21 drum Зала Колодрума
24.71860 42.13560 4 110 18 30 comb Болница Свети Георги
24.72150 42.13560 4 70 34 18 court Болница, старо крило
24.72700 42.13880 8 84 56 16 court Медицински университет
24.74985 42.14030 2 62 44 17 court Университет
24.74990 42.14262 -2 48 36 14 court Община
24.75108 42.14116 4 44 17 22 comb Хотел Тримонциум
24.75015 42.14145 -4 40 22 13 block Централна поща
24.74838 42.14830 8 30 25 13 mosque Джумая джамия
24.74700 42.15575 4 66 18 42 comb Хотел Марица
24.74455 42.14478 0 7 7 17 drum Часовникова кула
24.73755 42.14340 0 12 12 11 plinth Альоша
24.74935 42.14475 -10 46 27 17 block Драматичен театър
24.74630 42.15130 5 54 18 14 block Исторически музей
24.72950 42.15060 2 96 62 17 court Университет по хранителни технологии
24.84800 42.06980 24 128 38 13 hall Летище
24.75620 42.15640 4 96 60 16 pair Палата 1 и 2
24.75910 42.15650 2 84 46 14 block Палата 3
24.75520 42.15780 4 72 50 12 block Палата 6
24.75760 42.15790 3 112 44 17 court Палата 11
24.76020 42.15790 1 76 50 12 block Палата 13
24.75480 42.15920 5 82 42 11 block Палата 15
24.75740 42.15930 4 90 40 11 block Палата 17
24.76020 42.15930 2 84 44 13 block Палата 19`;

/** Open places: lng, lat, turn, length, width, kind of ground. Nothing is built on them. */
const SQUARES = `
24.74960 42.14195 -6 96 62 pedestrian_area
24.74960 42.14205 0 17 17 fountain
24.74815 42.14762 -4 74 30 pedestrian_area
24.74790 42.14745 -6 52 17 archaeological_site
24.75110 42.14690 -28 82 70 amphitheatre
24.75010 42.14118 0 46 38 ruins
24.74650 42.15085 6 66 44 pedestrian_area
24.74180 42.13512 14 92 34 pedestrian_area
24.74400 42.14105 8 62 40 fountain
24.74200 42.14120 8 24 24 fountain
24.71130 42.14640 8 108 70 grass
24.77150 42.13830 84 106 69 grass
24.76990 42.12870 40 106 69 grass
24.72190 42.14045 4 150 64 parking
24.79700 42.13560 -4 150 60 parking
24.71950 42.13470 4 130 40 parking
24.75700 42.16010 3 190 46 parking
24.75750 42.15710 3 150 30 pedestrian_area
24.75335 42.14432 80 30 30 grass
24.75374 42.15085 75 34 32 grass`;

/**
 * One landmark can have several buildings, because each volume with a height of its own becomes a
 * separate one.
 */
interface Site {
  name: string;
  buildings: Building[];
}

/**
 * Trimming comes first, since the tables begin with a line break that would otherwise give an
 * empty first row. Fields are parted by exactly one space; two in a row would shift the columns
 * after them.
 */
const rows = (text: string) =>
  text
    .trim()
    .split('\n')
    .map(row => row.split(' '));

/**
 * Returns a function that takes metres along the length (u) and across it (v), turns them and
 * moves them to the middle. With a turn of 90, u = 10 and v = 0 ends up 10 m along the second
 * axis.
 */
function frame([lng, lat, turn]: readonly string[]) {
  const middle = spotAt(Number(lng), Number(lat));
  const angle = (Number(turn) * Math.PI) / 180;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return (u: number, v: number): Spot => [middle[0] + u * cos - v * sin, middle[1] + u * sin + v * cos];
}

type Place = (u: number, v: number) => Spot;

/**
 * Goes round the four corners without repeating the first. u and v move the centre of the box
 * within the frame, which wings and paired blocks use.
 */
const box = (place: Place, long: number, wide: number, u = 0, v = 0): Spot[] => [
  place(u - long / 2, v - wide / 2),
  place(u + long / 2, v - wide / 2),
  place(u + long / 2, v + wide / 2),
  place(u - long / 2, v + wide / 2),
];

const oval = (place: Place, long: number, wide: number, corners = 28): Spot[] =>
  Array.from({length: corners}, (_, i) => {
    // The angle stops one step short of the full circle, so the first corner is not repeated. long
    // and wide are whole diameters, hence the halves below.
    const angle = (i / corners) * 2 * Math.PI;
    return place((Math.cos(angle) * long) / 2, (Math.sin(angle) * wide) / 2);
  });

/**
 * What a shape decides by itself; raiseSites adds the numbers afterwards.
 */
type Volume = Pick<Building, 'parts' | 'height' | 'from'>;

/**
 * In parts, each polygon starts with its outer ring and any further ring is a hole. from is the
 * height at which a volume begins, so volumes can stand on one another. An unknown kind becomes a
 * plain box.
 */
function shape(kind: string, place: Place, long: number, wide: number, height: number): Volume[] {
  const solid = (ring: Spot[], top = height, from = 0): Volume => ({parts: [[ring]], height: top, from});
  switch (kind) {
    case 'hall':
      // A hall of 126 by 17 and height 12 gets a body 8.4 m high and a middle part 27.72 m long
      // that rises to 12 m and stands out 3.5 m on both sides.
      return [solid(box(place, long, wide), height * 0.7), solid(box(place, long * 0.22, wide + 7), height)];
    case 'court':
      // Leaves wings 13 m deep round the yard. Length and width must both exceed 26 m, or the
      // inner ring would turn inside out.
      return [{parts: [[box(place, long, wide), box(place, long - 26, wide - 26)]], height, from: 0}];
    case 'bowl':
      // The stands are 31 m deep at the ends and 25 m at the sides, so a bowl must be longer than
      // 62 m and wider than 50 m.
      return [{parts: [[oval(place, long, wide), oval(place, long - 62, wide - 50)]], height, from: 0}];
    case 'drum':
      return [solid(oval(place, long, wide))];
    case 'comb':
      // The low wing is 20 m wide and its centre lies 10 m beyond the long side, so the two touch
      // without overlapping.
      return [solid(box(place, long, wide)), solid(box(place, long * 0.7, 20, 0, wide / 2 + 10), 7)];
    case 'pair':
      // Two blocks in one volume. Centres at 0.29 and lengths of 0.42 put the outer walls at half
      // the length: 96 m gives two blocks of 40.32 m with 15.36 m between them.
      return [
        {
          parts: [[box(place, long * 0.42, wide, -long * 0.29)], [box(place, long * 0.42, wide, long * 0.29)]],
          height,
          from: 0,
        },
      ];
    case 'mosque':
      // The second volume sits on the roof, from 10 to 15 m. The third is a slim tower moved 21 m
      // along the frame's diagonal, which sets it just outside the long wall of a body 30 by 25.
      return [
        solid(box(place, long, wide), 10),
        solid(oval(place, 14, 14, 16), 15, 10),
        solid(
          oval(place, 3, 3, 8).map(spot => add(spot, scale(towards(place(0, 0), place(1, 1)), 21))),
          26,
        ),
      ];
    case 'plinth':
      return [solid(box(place, long, wide), 5), solid(box(place, 4, 4), 17, 5)];
    default:
      return [solid(box(place, long, wide))];
  }
}

const FIRST_ID = 90_000_000;

export function raiseSites(): Site[] {
  return rows(SITES).map((row, i) => {
    const [long = 0, wide = 0, height = 0] = row.slice(3, 6).map(Number);
    const volumes = shape(row[6] ?? '', frame(row), long, wide, height);
    // Ten numbers per row leave room for the volumes of a landmark. Row 16 starts at 90000160 and
    // its three volumes end at 90000162. A row inserted higher up shifts the numbers of all that
    // follow.
    const source = FIRST_ID + i * 10;
    return {
      name: row.slice(7).join(' '),
      buildings: volumes.map((volume, part) => ({...volume, id: source + part, source, part})),
    };
  });
}

export const openSquares = (): {kind: string; ring: Spot[]}[] =>
  rows(SQUARES).map(row => {
    const [long = 0, wide = 0] = row.slice(3, 5).map(Number);
    const kind = row[5] ?? '';
    const place = frame(row);
    return {
      kind,
      ring: kind === 'fountain' || kind === 'amphitheatre' ? oval(place, long, wide, 22) : box(place, long, wide),
    };
  });

export const rowingCanal = (): Spot[] => strip(path(ROWING_CANAL.path), ROWING_CANAL.halfWidth);

const ROOM = 7; // m between a landmark and the houses next to it

/** The bare tops of the three hills under the Old Town. */
export const hilltops = (): Spot[][] =>
  TEPES.map(({at: [lng, lat], radius}) => oval(frame([String(lng), String(lat), '0']), radius * 2, radius * 1.7, 14));

/** Tells which generated buildings stand where a landmark or a square has its place. */
export function createClearing(rings: readonly Spot[][], room = ROOM) {
  const grid = new Grid<{ring: Spot[]; box: Box}>(200);
  for (const ring of rings) {
    const middle = centreOf(ring);
    // Moves each corner away from the middle, not each side outwards. For a square of 20 m and a
    // room of 7, the corner (10,10) goes to about (14.95,14.95), so the sides gain some 5 m.
    const wide = ring.map(spot => add(spot, scale(towards(middle, spot), room)));
    const area = boxOf(wide);
    grid.put(area, {ring: wide, box: area});
  }
  return (ring: readonly Spot[]): boolean => {
    const own = boxOf(ring);
    for (const {ring: kept, box: area} of grid.near(own)) {
      if (!overlap(area, own)) continue;
      // Corners are tested both ways, because a small ring may lie wholly inside a large one or
      // the other way round. A ring of a single spot works too, which is how streets are tested.
      if (ring.some(spot => holds(kept, spot)) || kept.some(spot => holds(ring, spot))) return true;
    }
    return false;
  };
}

/**
 * Takes the outer ring of each polygon, so a courtyard counts as part of its building and stays
 * free of houses.
 */
export const siteRings = (sites: readonly Site[]): Spot[][] =>
  sites.flatMap(({buildings}) => buildings.flatMap(({parts}) => parts.map(part => at(part, 0))));

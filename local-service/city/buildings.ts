/*
 * Fills a city block with simple building volumes, each a footprint on the plane with a height and
 * a starting level. buildBlock trims the land, raise picks a builder by the block's fabric, and
 * the volumes that come back are numbered in their order. Some builders cut the land into plots
 * with fill, others propose shapes that a placer accepts or turns down, and the perimeter builder
 * lays its houses along the sides itself. One Chance, seeded from the block's first corner, passes
 * through them, so an added or moved draw changes what follows it. The builders count on rings
 * whose inside lies to the left of each side.
 */
import {type Chance, chanceFrom} from './chance.ts';
import {inset} from './mesh.ts';
import {
  add,
  area,
  at,
  between,
  centreOf,
  collide,
  cross,
  distance,
  dot,
  frameOf,
  holds,
  left,
  minus,
  nearestOn,
  type Spot,
  scale,
  towards,
} from './plane.ts';
import type {Block} from './streets.ts';

export interface Building {
  /**
   * Counted up from 500 times the block's id, so blocks keep apart as long as none yields more
   * than 500 volumes.
   */
  id: number;
  /** The mapped building that this volume is a part of, and which one. */
  source: number;
  part: number;
  /** An outer ring and its courtyards, for each detached part. */
  parts: Spot[][][];
  height: number;
  /** Metres above the ground at which the volume begins. */
  from: number;
}

/**
 * What a builder returns, before buildBlock gives it an id and works out which house it belongs
 * to.
 */
interface Volume extends Pick<Building, 'parts' | 'height' | 'from'> {
  /** Stands on or under the volume before it, as one building. */
  joined?: boolean;
}

const FLOOR = 3;
/**
 * Three metres a storey and 0.8 on top, rounded to a tenth because the product may carry
 * floating-point dust: 2 storeys give 6.8 and 3 give 9.8.
 */
const storeys = (count: number) => Math.round((count * FLOOR + 0.8) * 10) / 10;

/** Everything that stands on a city block. Made when a tile first needs it; the same block is always built the same way. */
export function buildBlock(block: Block): Building[] {
  const chance = chanceFrom(`houses ${at(block.land, 0).at.join()}`);
  const land = plain(inset(block.land, 0.3));
  if (block.green || land.length < 3 || area(land) < 90) return [];

  const buildings: Building[] = [];
  for (const {joined, ...volume} of raise(block, land, chance)) {
    const id = block.id * 500 + buildings.length;
    // A joined volume takes its source from the one pushed just before it, so a builder must
    // return the parts of a house next to each other, the first one unmarked. In block 3 a house
    // in two parts gets ids 1500 and 1501, both with source 1500, as parts 0 and 1.
    const before = joined ? buildings.at(-1) : undefined;
    buildings.push({...volume, id, source: before?.source ?? id, part: before ? before.part + 1 : 0});
  }
  return buildings;
}

function raise(block: Block, land: Spot[], chance: Chance): Volume[] {
  const fabric = block.fabric;
  if (fabric === 'old') return buildOldTown(land, chance);
  if (fabric === 'lanes') return fill(land, 15, chance).map(plot => solid(plot, storeys(chance.pick([2, 2, 3, 3, 4]))));
  if (fabric === 'industry') return buildHalls(land, chance);
  if (fabric === 'panel') return buildEstate(land, chance);
  if (fabric === 'houses') return buildHouses(land, chance, block.village ? 1.6 : 2.2);
  // The draw is made only for blocks that are not 'centre', because the first test already settles
  // those. What reaches the last line is split between flats and houses.
  if (fabric === 'centre' || chance.likely(0.2)) return buildPerimeter(land, chance, fabric === 'centre' ? 4.2 : 3.6);
  return chance.likely(0.55) ? buildFlats(land, chance) : buildHouses(land, chance, 2.6);
}

const solid = (ring: Spot[], height: number, from = 0): Volume => ({parts: [[ring]], height, from});

/** The ring without corners that hardly bend it. */
export function plain(ring: readonly Spot[], tolerance = 0.9): Spot[] {
  // Works on a copy, since corners are spliced out in place. After a removal the index stays, so
  // the next corner is judged against its new neighbour. At three corners the loop stops, which
  // keeps the ring an area.
  const kept = [...ring];
  for (let i = 0; i < kept.length && kept.length > 3; ) {
    const [before, spot, after] = [at(kept, i - 1), at(kept, i), at(kept, i + 1)];
    // How far the corner lies from the straight line between its neighbours. With neighbours at
    // (0, 0) and (20, 0), a corner at (10, 0.5) is 0.5 off and goes under the default tolerance.
    const off = Math.abs(dot(minus(spot, before), left(towards(before, after))));
    if (off < tolerance || distance(before, spot) < 2.5) kept.splice(i, 1);
    else i++;
  }
  return kept;
}

/** What remains of a ring on the left of a line. */
export function half(ring: readonly Spot[], through: Spot, direction: Spot): Spot[] {
  // Positive on the left of the line, negative on the right, zero on it.
  const side = (spot: Spot) => cross(direction, minus(spot, through));
  const kept: Spot[] = [];
  ring.forEach((spot, i) => {
    const next = at(ring, i + 1);
    const [here, there] = [side(spot), side(next)];
    if (here >= 0) kept.push(spot);
    // Adds the point where a side crosses the line. Values of 6 and -2 put it 6 / 8, or 0.75, of
    // the way along. The product must be strictly negative: a corner exactly on the line has
    // already been kept and would otherwise appear twice.
    if (here * there < 0) kept.push(between(spot, next, here / (here - there)));
  });
  return kept;
}

/** Cuts land into plots that are about `size` metres wide. */
function fill(land: Spot[], size: number, chance: Chance): Spot[][] {
  const plots: Spot[][] = [];
  // A stack of pieces still to be judged. Each piece is dropped as too small, kept as a plot, or
  // cut in two with both halves put back, until the stack is empty.
  const open = [land];
  for (let plot = open.pop(); plot; plot = open.pop()) {
    if (plot.length < 3 || area(plot) < size * 2.2) continue;
    const frame = frameOf(plot);
    // The limit is drawn anew for each piece, so plots differ in width. For a size of 15 it falls
    // between 19.5 and 26.25 metres.
    if (frame.long < size * chance.range(1.3, 1.75)) {
      plots.push(plot);
      continue;
    }
    // The cut runs across the long direction, up to 13 % of the length away from the middle: at
    // most 5.2 metres on a piece 40 metres long. The two calls of half look along the same line in
    // opposite directions, so together they cover the piece.
    const through = add(frame.middle, scale(frame.direction, frame.long * chance.range(-0.13, 0.13)));
    const cut = left(frame.direction);
    open.push(half(plot, through, cut), half(plot, through, scale(cut, -1)));
  }
  return plots;
}

const shrink = (ring: readonly Spot[], by: number) => inset(ring.map(spot => ({at: spot, reach: by, street: false})));

/**
 * Corners run anticlockwise, starting behind and to the right of the middle as seen along the
 * direction, which gives the same turn as the land rings.
 */
function rectangle(middle: Spot, direction: Spot, long: number, wide: number): Spot[] {
  const ahead = scale(direction, long / 2);
  const aside = scale(left(direction), wide / 2);
  return [
    minus(minus(middle, ahead), aside),
    minus(add(middle, ahead), aside),
    add(add(middle, ahead), aside),
    add(minus(middle, ahead), aside),
  ];
}

/** Houses of the Revival: small, crooked, each with an upper floor that leans out over the lane. */
function buildOldTown(land: Spot[], chance: Chance): Volume[] {
  return fill(land, 17, chance).flatMap(plot => {
    if (chance.likely(0.16)) return [];
    const walls = shrink(plot, chance.range(0.9, 2.4));
    if (walls.length < 3 || area(walls) < 30) return [];
    const height = storeys(chance.pick([2, 2, 2, 3]));
    const floor = shrink(plot, 3);
    // The walls stand at most 2.4 metres inside the plot and the ground floor 3, so the upper
    // floor overhangs by 0.6 to 2.1 metres. A ground floor under 40 square metres gives a plain
    // house instead. In the pair the ground floor comes first, as the joined upper part refers
    // back to it.
    if (floor.length < 3 || area(floor) < 40 || !chance.likely(0.4)) return [solid(walls, height)];
    return [solid(floor, 3), {...solid(walls, height, 3), joined: true}];
  });
}

/** Houses wall to wall round a courtyard with low workshops in it. */
function buildPerimeter(land: Spot[], chance: Chance, floors: number): Volume[] {
  const depth = chance.range(11, 13.5);
  const frame = frameOf(land);
  const ring = plain(land, 2.5);
  const ways = ring.map((spot, i) => towards(spot, at(ring, i + 1)));
  /** 2 on a straight side, 1 at a right angle, towards 0 the sharper the corner. */
  const open = ways.map((way, i) => 1 + dot(at(ways, i - 1), way));
  // Moves each corner inwards so that both walls beside it end up exactly `depth` away. At a right
  // angle with a depth of 12 the corner shifts 12 along each side; on a straight side the two
  // normals add up to 2 and the division by 2 gives 12 again. Very sharp corners shoot far out,
  // which is why they are turned away below before the court is used.
  const court = ring.map((spot, i) =>
    add(spot, scale(add(left(at(ways, i - 1)), left(at(ways, i))), depth / at(open, i))),
  );
  const tall = () => storeys(Math.max(2, Math.round(floors + chance.range(-1.7, 1.9))));
  // For each side, the stretch left for ordinary houses, measured in metres from its first corner.
  // The corner houses take the rest: with right angles and a depth of 12 they use 17 metres at
  // each end, so a side of 80 keeps 17 to 63.
  const sides = ring.map((spot, i) => {
    const way = at(ways, i);
    return {
      from: spot,
      way,
      first: dot(minus(at(court, i), spot), way) + 5,
      last: dot(minus(at(court, i + 1), spot), way) - 5,
    };
  });
  const noCorner = open.some(share => share < 0.35); // too sharp for a house with two straight wings
  // Without room for corner houses or a courtyard, the land is cut into plots and those near the
  // edge are built on. nearestOn gets the first corner once more at the end, so that the closing
  // side counts too.
  if (noCorner || frame.short < depth * 2 + 9 || sides.some(side => side.first >= side.last))
    return fill(land, 18, chance)
      .filter(plot => nearestOn([...land, at(land, 0)], centreOf(plot)).distance < 15 && chance.likely(0.94))
      .map(plot => solid(plot, tall()));

  const spotOn = (side: (typeof sides)[number], along: number, deep = 0) =>
    add(side.from, add(scale(side.way, along), scale(left(side.way), deep)));
  // The boundaries between houses, both ends included. A stretch from 17 to 63 cut in two gives
  // 17, 40 and 63. They are worked out for all sides first, because a corner house needs the last
  // cut of the side before it.
  const cuts = sides.map(({first, last}) => {
    const count = Math.max(1, Math.round((last - first) / chance.range(15, 23)));
    return Array.from({length: count + 1}, (_, i) => first + ((last - first) * i) / count);
  });

  const volumes: Volume[] = [];
  sides.forEach((side, i) => {
    const own = at(cuts, i);
    const [before, corner] = [at(sides, i - 1), at(ring, i)];
    const [end, start] = [at(at(cuts, i - 1), -1), at(own, 0)];
    // The corner house is an L of six corners: along the street from the previous side's last cut,
    // round the corner to this side's first cut, then back by way of the courtyard corner.
    const angle = [
      spotOn(before, end),
      corner,
      spotOn(side, start),
      spotOn(side, start, depth),
      at(court, i),
      spotOn(before, end, depth),
    ];
    volumes.push(solid(angle, tall() + (chance.likely(0.3) ? FLOOR : 0)));
    for (let k = 1; k < own.length; k++) {
      if (chance.likely(0.07)) continue;
      const [a, b] = [at(own, k - 1), at(own, k)];
      volumes.push(solid([spotOn(side, a), spotOn(side, b), spotOn(side, b, depth), spotOn(side, a, depth)], tall()));
      if (b - a < 9 || !chance.likely(0.4)) continue;
      // A workshop leans on the back wall.
      const reach = depth + chance.range(4, 7);
      // The shed keeps a metre clear of both neighbours. The test above leaves at least 9 metres
      // here, so the upper limit of this draw is at least 8 and stays above the lower one.
      const [c, d] = [a + 1, a + chance.range(6, b - a - 1)];
      const shed = [spotOn(side, c, depth), spotOn(side, d, depth), spotOn(side, d, reach), spotOn(side, c, reach)];
      // Only the two far corners are tested, since the near two lie on the back wall and so on the
      // very edge of the court.
      if (shed.slice(2).every(spot => holds(court, spot))) volumes.push(solid(shed, 3.2));
    }
  });
  return volumes;
}

/** Places each shape that still finds room on the land. */
function placer(land: Spot[]) {
  // Shared by all calls of one placer and filled only on success, so a refused shape leaves no
  // trace and earlier shapes win over later ones.
  const placed: Spot[][] = [];
  const sides = land.map((spot, i) => [spot, at(land, i + 1)] as const);
  return (ring: Spot[], gap: number): boolean => {
    if (!ring.every(spot => holds(land, spot))) return false;
    const middle = centreOf(ring);
    // A bay of the border may reach into a shape whose corners are all inside.
    if (sides.some(([spot]) => distance(spot, middle) < 60 && holds(ring, spot))) return false;
    // Only the new shape grows, by moving its corners away from its middle. A negative gap shrinks
    // it, so that it may touch a neighbour. The distance test below spares the full comparison for
    // shapes far apart.
    const wide = ring.map((spot): Spot => add(spot, scale(towards(middle, spot), gap)));
    if (placed.some(other => distance(at(other, 0), middle) < 160 && collide(wide, other))) return false;
    placed.push(ring);
    return true;
  };
}

function buildHouses(land: Spot[], chance: Chance, floors: number): Volume[] {
  const place = placer(land);
  const volumes: Volume[] = [];
  land.forEach((from, i) => {
    const to = at(land, i + 1);
    const way = towards(from, to);
    const length = distance(from, to);
    for (let along = chance.range(7, 10); along < length - 5; ) {
      const plot = chance.range(14, 20);
      const [wide, deep] = [chance.range(8, 11.5), chance.range(8, 12.5)];
      const back = chance.range(1.5, 5) + deep / 2;
      const middle = add(from, add(scale(way, along), scale(left(way), back)));
      const house = rectangle(middle, way, wide, deep);
      // Moves on before any test, so a refused house leaves a gap in the row and the loop still
      // ends.
      along += plot;
      if (chance.likely(0.08) || !place(house, 1.2)) continue;
      volumes.push(solid(house, storeys(Math.max(1, Math.round(floors + chance.range(-1.1, 1.1))))));
      if (!chance.likely(0.35)) continue;
      // Half of its own depth of 4.4 is 2.2, which puts the front of the shed right on the back
      // wall of the house.
      const shed = rectangle(add(middle, scale(left(way), deep / 2 + 2.2)), way, wide * 0.6, 4.4);
      if (shed.every(spot => holds(land, spot))) volumes.push(solid(shed, 2.9));
    }
  });
  return volumes;
}

/** Free-standing houses of flats along the street, with gardens behind. */
function buildFlats(land: Spot[], chance: Chance): Volume[] {
  const place = placer(land);
  const volumes: Volume[] = [];
  land.forEach((from, i) => {
    const to = at(land, i + 1);
    const way = towards(from, to);
    const length = distance(from, to);
    for (let along = 3; along < length - 12; ) {
      // Here `along` is the near end of the house, not its middle. The width is cut to leave 3
      // metres before the next corner, and a remainder under 13 is skipped below.
      const wide = Math.min(chance.range(17, 44), length - along - 3);
      const deep = chance.range(12, 15);
      const middle = add(from, add(scale(way, along + wide / 2), scale(left(way), 3.2 + deep / 2)));
      along += wide + chance.range(5, 12);
      if (wide < 13 || !place(rectangle(middle, way, wide, deep), 4)) continue;
      const height = storeys(chance.pick([4, 5, 5, 6, 6, 7, 8]));
      volumes.push(solid(stepped(middle, way, wide, deep, chance), height));
    }
  });
  return volumes;
}

/** A long house in sections, each a step in front of or behind the last. */
function stepped(middle: Spot, way: Spot, long: number, deep: number, chance: Chance): Spot[] {
  const sections = Math.max(1, Math.round(long / 20));
  const step = chance.likely(0.5) ? chance.range(1, 2.2) : 0;
  if (sections === 1 || !step) return rectangle(middle, way, long, deep);
  const aside = left(way);
  const spot = (along: number, off: number) => add(middle, add(scale(way, along - long / 2), scale(aside, off)));
  const front: Spot[] = [];
  const back: Spot[] = [];
  for (let k = 0; k < sections; k++) {
    // Sections alternate between two lines, so the house never drifts away from its axis. With a
    // length of 60 and a step of 2, three sections shift by -1, 1 and -1.
    const shift = k % 2 ? step / 2 : -step / 2;
    const [a, b] = [(long * k) / sections, (long * (k + 1)) / sections];
    front.push(spot(a, shift - deep / 2), spot(b, shift - deep / 2));
    back.push(spot(a, shift + deep / 2), spot(b, shift + deep / 2));
  }
  // The back is collected in the same direction as the front and must be reversed to close one
  // ring without crossing itself.
  return [...front, ...back.reverse()];
}

/** Long panel blocks in rows or round a green court, a school or kindergarten in the middle, here and there a tower. */
function buildEstate(land: Spot[], chance: Chance): Volume[] {
  const place = placer(land);
  const frame = frameOf(land);
  const volumes: Volume[] = [];
  const put = (middle: Spot, way: Spot, long: number, deep: number, height: number, gap: number) => {
    // Tests a rectangle slightly larger than the block, to leave about the room that stepped
    // sections need. The outline itself is drawn only once the place is won.
    if (long < 16 || !place(rectangle(middle, way, long + 1, deep + 2), gap)) return false;
    volumes.push(solid(stepped(middle, way, long, deep, chance), height));
    return true;
  };

  const heart = centreOf(land);
  // Comes before the blocks, which would otherwise take the middle. Land up to 84 metres across
  // gets no school, and beyond 130 the odds rise.
  if (frame.short > 84 && holds(land, heart) && chance.likely(frame.short > 130 ? 0.75 : 0.16))
    volumes.push(...school(heart, frame.direction, place, chance));

  if (chance.likely(0.55)) {
    land.forEach((from, i) => {
      const to = at(land, i + 1);
      const way = towards(from, to);
      const length = distance(from, to);
      for (let along = 8; along < length - 24; ) {
        const long = Math.min(chance.pick([20, 40, 40, 60, 60, 80]), length - along - 6);
        const middle = add(from, add(scale(way, along + long / 2), scale(left(way), 15)));
        put(middle, way, long, 12.5, storeys(chance.pick([6, 8, 8, 8, 8, 9])), 9);
        along += long + chance.range(11, 20);
      }
    });
  }
  const way = chance.likely(0.6) ? frame.direction : left(frame.direction);
  const aside = left(way);
  // Half of the longer side in both directions, so the rows cover the frame whichever way they
  // run. Much of what they propose lies off the land or on blocks already standing, and the placer
  // turns it down.
  const reach = Math.max(frame.long, frame.short) / 2;
  for (let off = -reach; off < reach; off += chance.range(36, 44)) {
    for (let along = -reach + chance.range(0, 20); along < reach; ) {
      const long = chance.pick([20, 40, 60, 60, 80]);
      const middle = add(frame.middle, add(scale(way, along + long / 2), scale(aside, off)));
      if (chance.likely(0.06)) put(middle, way, 22, 22, storeys(chance.pick([14, 16, 18])), 14);
      else if (chance.likely(0.85)) put(middle, way, long, 12.5, storeys(chance.pick([4, 5, 8, 8, 8])), 11);
      along += long + chance.range(12, 24);
    }
  }
  return volumes;
}

function school(heart: Spot, way: Spot, place: ReturnType<typeof placer>, chance: Chance): Volume[] {
  const [long, deep, wing] = [chance.range(46, 64), 14, chance.range(26, 36)];
  // One rectangle stands for the whole school, so the hall and the gym are not placed one by one.
  if (!place(rectangle(heart, way, long + 4, deep + wing + 8), 12)) return [];
  const aside = left(way);
  const spot = (along: number, off: number) => add(heart, add(scale(way, along), scale(aside, off)));
  const [l, d, w] = [long / 2, deep / 2, wing];
  // An L: a bar 14 metres deep with a wing 13 wide at its far end. For a wing of 30 the bar spans
  // -15 to -1 across the axis and the wing reaches 15. The gym spans 2 to 16 at the other end, 3
  // metres behind the bar.
  const hall = [
    spot(-l, -d - 8),
    spot(l, -d - 8),
    spot(l, w - d - 8),
    spot(l - 13, w - d - 8),
    spot(l - 13, d - 8),
    spot(-l, d - 8),
  ];
  const gym = rectangle(spot(-l + 12, d + 2), way, 22, 14);
  return [solid(hall, storeys(3)), solid(gym, 7.5)];
}

function buildHalls(land: Spot[], chance: Chance): Volume[] {
  const place = placer(land);
  return fill(land, 74, chance).flatMap(plot => {
    const frame = frameOf(plot);
    const middle = centreOf(plot);
    // Tries the largest hall first and returns with the first that fits; a plot where none does
    // stays empty.
    for (const share of [0.74, 0.58, 0.42]) {
      const [long, wide] = [frame.long * share, Math.min(frame.short * share, 48)];
      const hall = rectangle(middle, frame.direction, long, wide);
      if (wide < 10 || !place(hall, 5)) continue;
      const volumes = [solid(hall, Math.round(chance.range(5.5, 11) * 10) / 10)];
      if (chance.likely(0.35)) {
        const office = rectangle(add(middle, scale(frame.direction, long / 2 + 6)), frame.direction, 12, wide * 0.6);
        // The office begins exactly where the hall ends. The negative gap draws its test shape in
        // a little, so that the shared wall does not count as a collision.
        if (place(office, -0.2)) volumes.push(solid(office, storeys(chance.pick([2, 3, 4]))));
      }
      return volumes;
    }
    return [];
  });
}

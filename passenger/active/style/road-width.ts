import {
  byGroundScale,
  byProperty,
  type Expression,
  expression,
  get,
  isOneOf,
  pixelsPerMetre,
  type StyleValue,
} from './style-expressions.ts';

const ROAD_CLASSES = 'motorway trunk primary secondary tertiary minor service';
export const isRoad = isOneOf('class', ROAD_CLASSES);

const METRES = byProperty(
  'class',
  {'motorway trunk': 8.5, primary: 7.4, secondary: 6.6, tertiary: 6, service: 3.4},
  5.2,
);

const LANE_METRES = 3.05;
const VERGE_METRES = 0.5;

/** What the feature says of its own width, where that is believable. */
const TAGGED_METRES = expression(
  'let',
  ...['width', ['to-number', ['coalesce', get('width_m'), get('width')], 0]],
  ...['lanes', ['to-number', get('lanes'), 0]],
  [
    'case',
    ['all', ['>=', ['var', 'width'], 1], ['<=', ['var', 'width'], 50]],
    ['var', 'width'],
    ['all', ['>=', ['var', 'lanes'], 1], ['<=', ['var', 'lanes'], 12]],
    ['+', ['*', ['var', 'lanes'], LANE_METRES], VERGE_METRES],
    METRES,
  ],
);

/** Pixels below which a distant road never narrows. */
const FLOORS = new Map([
  [8, byProperty('class', {'motorway trunk': 1.6, primary: 1.4, secondary: 1, tertiary: 0.7, service: 0.3}, 0.5)],
  [12, byProperty('class', {'motorway trunk': 2.2, primary: 2, secondary: 1.3, tertiary: 1, service: 0.5}, 0.75)],
]);

/**
 * Roads as wide as they are on the ground, at the same scale as the car on them. `casing` is a rim in pixels that
 * grows in toward street level.
 */
export function roadWidth(casing = 0, taggedWidth = false): Expression {
  const metres = taggedWidth ? expression('var', 'metres') : METRES;
  const width = (zoom: number): [number, StyleValue] => {
    const ground = expression('*', metres, pixelsPerMetre(zoom));
    const floor = FLOORS.get(zoom);
    const road = floor ? expression('max', floor, ground) : ground;
    const rim = casing * Math.min(1, Math.max(0, (zoom - 12) / 4.4));
    return [zoom, rim ? expression('+', rim, road) : road];
  };
  const pixels = byGroundScale(width(8), width(12), width(16), width(16.4), width(20));
  // Named once: written out at each zoom, it would keep the page busy for long whenever a map starts.
  return taggedWidth ? expression('let', 'metres', TAGGED_METRES, pixels) : pixels;
}

/*
 * Tries on small streets drawn in metres which stretches of a drive lie along a jam. A row names a
 * route, a jam and the expected pairs of metres, counted along the route from its start. One body
 * turns both point lists into motion paths and compares the pairs in order.
 */
import {expect, test} from 'vitest';
import {fromLocalMetres} from '../layer/local-metre-frame.ts';
import {routeMotionPath} from './route-motion-geometry.ts';
import {stretchesAlong} from './stretches-along.ts';

/**
 * Metres east and south of a common origin, so a negative y lies to the north.
 */
type Ground = [x: number, y: number];

const path = (points: Ground[]) => routeMotionPath(points.map(point => fromLocalMetres(point)));

const STREET: Ground[] = [
  [0, 0],
  [1000, 0],
];
/** To a stop at the end of a street, back, and off to the south. */
const DEAD_END: Ground[] = [
  [0, 0],
  [400, 0],
  [0, 0],
  [0, 300],
];
/** Round a block and over the first street again. */
const LOOP: Ground[] = [
  [0, 0],
  [300, 0],
  [300, -100],
  [150, -100],
  [150, 200],
];

// The route into the dead end passes the jam at 100 to 300 m, turns at 400 and passes it again at
// 500 to 700. Matches in the jam's own direction are listed first, which is why the row on the way
// out begins with 500.
test.each<[string, Ground[], Ground[], [number, number][]]>([
  [
    'within one segment of the route',
    STREET,
    [
      [200, 0],
      [260, 2],
      [500, 0],
    ],
    [[200, 500]],
  ],
  [
    'given against the drive',
    STREET,
    [
      [500, 0],
      [200, 0],
    ],
    [[200, 500]],
  ],
  [
    'in which the car stands',
    STREET,
    [
      [-300, 0],
      [40, 0],
    ],
    [[0, 40]],
  ],
  [
    'on the way into a dead end',
    DEAD_END,
    [
      [100, 0],
      [300, 0],
    ],
    [
      [100, 300],
      [500, 700],
    ],
  ],
  [
    'on the way out of it',
    DEAD_END,
    [
      [300, 0],
      [100, 0],
    ],
    [
      [500, 700],
      [100, 300],
    ],
  ],
  [
    'on a street that the route crosses later',
    LOOP,
    [
      [50, 0],
      [250, 0],
    ],
    [[50, 250]],
  ],
  [
    'round a corner',
    LOOP,
    [
      [200, 0],
      [300, 0],
      [300, -60],
    ],
    [[200, 360]],
  ],
  [
    'on a street that the route only crosses',
    LOOP,
    [
      [100, 100],
      [200, 100],
    ],
    [],
  ],
  [
    'that the route leaves midway',
    LOOP,
    [
      [200, 0],
      [500, 0],
    ],
    [],
  ],
  [
    'on the parallel street',
    STREET,
    [
      [200, 20],
      [500, 20],
    ],
    [],
  ],
])('a jam %s', (_, route, jam, stretches) => {
  expect(stretchesAlong(path(route), path(jam)).map(stretch => stretch.map(Math.round))).toEqual(stretches);
});

/*
 * Builds the street of one step: middle lines of the roads, route, pin, houses and widths. A step
 * becomes a context, which picks a row of houses and a function that makes the roads, and what
 * that function returns is laid over common defaults. Samples and houses are made anew on each
 * call, so changing one layout leaves the next as it was. A separate measure tells how much room a
 * house leaves to such roads.
 */
import {type GuideContext, guideContext} from './guide-pose.ts';
import {guideRoadSamples, type RoadSample} from './guide-road.ts';

interface GuideBuilding {
  x: number;
  z: number;
  width: number;
  depth: number;
  height: number;
}

interface Spot {
  x: number;
  z: number;
}

/** What stands in the street of one step; metres. */
export interface GuideLayout {
  context: GuideContext;
  /** From the middle of the road to its kerb. */
  halfWidth: number;
  sidewalkWidth: number;
  roads: RoadSample[][];
  /** Empty where none is shown. */
  route: RoadSample[];
  buildings: GuideBuilding[];
  pin: Spot | null;
  /** Pickup and destination, while the ride is being ordered. */
  requestPoints: Spot[];
}

type Footprint = readonly [x: number, z: number, width: number, depth: number, height: number];

/**
 * Here x and z are the middle of a house, not a corner.
 */
const BUILDINGS: Record<GuideContext, readonly Footprint[]> = {
  request: [
    [-9.5, -7, 4.2, 5.5, 2.6],
    [10.5, -7.5, 5, 4.5, 2],
    [-10, 11, 5, 4.2, 3.1],
    [10.5, 11, 4.2, 5, 2.7],
    [-9.5, -15, 4.2, 5, 2.1],
    [10.5, -15, 5, 4.3, 2.9],
    [-17, -7, 3.8, 5, 1.8],
    [18, -8, 4, 5, 2.3],
  ],
  arrival: [
    [-10.5, -7, 5, 7, 4.5],
    [10, -6, 4, 6, 5.6],
    [10, 8, 4, 6, 3.8],
  ],
  identify: [
    [10, -4, 5, 6, 4.5],
    [-10.5, -9, 4, 5, 3.7],
  ],
  journey: [
    [-13, -8, 4, 5, 3.4],
    [3, -10, 4, 4, 2.6],
    [-8, 5, 4, 5, 4.2],
    [13, 1, 4, 5, 3.8],
    [-2.5, 10, 3.5, 4, 3.2],
    [12.5, 10, 3.5, 4, 4.3],
    [-2.5, 17, 4, 4.3, 4.1],
    [12.5, 17, 4, 4.5, 3.4],
  ],
};

/**
 * Both ends are included, so `count` pieces give `count + 1` samples: -23 to 22 in 48 pieces is 49
 * samples, 0.9375 m apart.
 */
const line = (from: number, to: number, count: number, at: (value: number) => RoadSample) =>
  Array.from({length: count + 1}, (_, index) => at(from + ((to - from) * index) / count));
const along = (x: number, from: number, to: number, count = 48) => line(from, to, count, z => ({x, z, heading: 0}));
const across = (z: number, from: number, to: number, count = 48) =>
  line(from, to, count, x => ({x, z, heading: Math.PI / 2}));

/** Up the street and round the corner. */
function requestRoute(): RoadSample[] {
  const radius = 2.8;
  // Starts one step of π/48 after heading 0, because the straight piece already ends at (-1.8,
  // -0.8). It ends at (1, 2), where the next piece begins, hence the `slice(1)` there. A doubled
  // point would make a piece of no length.
  const corner = line(Math.PI / 48, Math.PI / 2, 23, heading => ({
    x: -1.8 + radius * (1 - Math.cos(heading)),
    z: -0.8 + radius * Math.sin(heading),
    heading,
  }));
  return [...along(-1.8, -7.7, -0.8, 32), ...corner, ...across(2, 1, 8.2, 32).slice(1)];
}

const STREETS: Record<GuideContext, () => Pick<GuideLayout, 'roads'> & Partial<GuideLayout>> = {
  request: () => ({
    roads: [along(0, -23, 22), across(2, -23, 23)],
    route: requestRoute(),
    requestPoints: [
      {x: -1.8, z: -7.7},
      {x: 8.2, z: 2},
    ],
  }),
  arrival: () => ({roads: [along(0, -16, 17)], route: along(-1.8, -12, 0, 64), pin: {x: -4.65, z: 0.35}}),
  identify: () => ({roads: [along(0, -16, 17)]}),
  journey: () => {
    // The drive runs from (-5, -10) to (5, 9); the points added around it carry the road on past
    // both ends.
    const drive = guideRoadSamples();
    return {
      halfWidth: 2.9,
      sidewalkWidth: 1.05,
      roads: [[{x: -5, z: -21, heading: 0}, ...drive, {x: 5, z: 25, heading: 0}]],
      route: [...drive, {x: 5, z: 17.8, heading: 0}],
      pin: {x: 5, z: 17.8},
    };
  },
};

/**
 * A step without an entry gets the street of `request`. The street is spread last, so the
 * journey's `halfWidth` of 2.9 replaces 3.5.
 */
export function architecturalGuideLayout(step = 0): GuideLayout {
  const context = guideContext(step);
  return {
    context,
    halfWidth: 3.5,
    sidewalkWidth: 1.35,
    route: [],
    pin: null,
    requestPoints: [],
    buildings: BUILDINGS[context].map(([x, z, width, depth, height]) => ({x, z, width, depth, height})),
    ...STREETS[context](),
  };
}

/** From a building's corners, whichever way it stands, to the middle of the nearest road. */
export function guideBuildingRoadClearance(
  {x, z, width, depth}: Omit<GuideBuilding, 'height'>,
  roads: readonly (readonly Spot[])[],
): number {
  let nearest = Number.POSITIVE_INFINITY;
  for (const road of roads) {
    for (const [index, to] of road.entries()) {
      const from = road[index - 1];
      if (!from) continue;
      const [dx, dz] = [to.x - from.x, to.z - from.z];
      const length = dx ** 2 + dz ** 2;
      // Where the house's middle falls on this piece, held between its ends; a piece of no length
      // counts as its starting point.
      const share = length ? Math.min(1, Math.max(0, ((x - from.x) * dx + (z - from.z) * dz) / length)) : 0;
      nearest = Math.min(nearest, Math.hypot(x - from.x - share * dx, z - from.z - share * dz));
    }
  }
  // Half the diagonal covers the corners at any rotation: a 4 by 6 house 10 m from the line leaves
  // 10 - 3.61 = 6.39 m. Without any piece of road the result is infinite.
  return nearest - Math.hypot(width, depth) / 2;
}

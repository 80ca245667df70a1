/*
 * Works out the rectangle of ground around the view's centre from the map's bounds and, when
 * padding is wanted, from screen points beyond the canvas that are turned into places. A request
 * first becomes a list of the values that the answer depends on; an equal list from the same task
 * returns the same frozen object. Otherwise the positions are collected, converted to local metres
 * and cut to a fixed distance from the centre. Maps whose view can't be compared skip the sharing
 * and are calculated each time.
 */
import type {LngLat, RendererMap} from '../types.ts';
import {fromLocalMetres, toLocalMetres} from './local-metre-frame.ts';
import {isMercator} from './renderer-reports.ts';

/** The ground that the camera can show. Metres of the local frame, so `north` is the smaller one. */
export interface GroundCoverage {
  readonly west: number;
  readonly east: number;
  readonly north: number;
  readonly south: number;
  /** The same rectangle in degrees. */
  readonly geographic: {readonly west: number; readonly east: number; readonly north: number; readonly south: number};
}

const FARTHEST = 12_000; // m from the centre of the view
const HIGH_PITCH = 65; // degrees
/**
 * Allows for rounding on the way from screen to ground and back.
 */
const SAME_POINT = 2; // px
/**
 * Twelve halvings narrow a column of 728 px (600 px of canvas and 64 px of margin on both sides)
 * to about 0.2 px.
 */
const HALVINGS = 12;
const REMEMBERED = 4; // results of a map in one task

interface Answer {
  view: readonly unknown[];
  coverage: GroundCoverage;
}
const answers = new WeakMap<RendererMap, Answer[]>();

/**
 * Layers that ask for the same view within one task share one answer. `padding` is how far beyond the canvas the ground
 * is wanted, in pixels.
 */
export function worldSurfaceQueryCoverage(map: RendererMap, padding = 0): GroundCoverage {
  const view = viewOf(map, padding);
  if (!view) return calculateWorldSurfaceQueryCoverage(map, padding);

  // Compared entry by entry, in the fixed order in which viewOf lists them; the two methods at its
  // end match by identity.
  const known = answers.get(map)?.find(answer => view.every((value, index) => Object.is(value, answer.view[index])));
  if (known) return known.coverage;

  let list = answers.get(map);
  if (!list) {
    const ofThisTask: Answer[] = [];
    list = ofThisTask;
    answers.set(map, list);
    // Runs once the current synchronous code has ended, so an answer can't outlive a later change
    // of the map that the compared values don't show.
    queueMicrotask(() => answers.get(map) === ofThisTask && answers.delete(map));
  }
  const coverage = calculateWorldSurfaceQueryCoverage(map, padding);
  // Callers receive the same object, so a change by one would reach the others. Freezing is
  // shallow, hence the inner rectangle is frozen separately.
  Object.freeze(coverage.geographic);
  list.push({view, coverage: Object.freeze(coverage)});
  // The oldest answer goes first: a fifth view in one task pushes out the first.
  if (list.length > REMEMBERED) list.shift();
  return coverage;
}

/** All that the answer depends on; null where that can't be told. */
function viewOf(map: RendererMap, padding: number): unknown[] | null {
  try {
    if (map.getTerrain?.() || !isMercator(map)) return null;
    const {lng, lat} = map.getCenter();
    const {clientWidth, clientHeight} = map.getCanvas();
    const bounds = map.getBounds();
    const insets = map.getPadding();
    const numbers = [
      ...[padding, lng, lat, map.getZoom(), map.getPitch(), map.getBearing(), map.getRoll(), clientWidth, clientHeight],
      ...[bounds.getWest(), bounds.getEast(), bounds.getSouth(), bounds.getNorth()],
      ...[insets.top ?? 0, insets.bottom ?? 0, insets.left ?? 0, insets.right ?? 0],
      ...[map.getVerticalFieldOfView(), map.getCenterElevation()],
    ];
    // One value that is missing or not finite rules out sharing, as the view is then not fully
    // known.
    return numbers.every(Number.isFinite) ? [...numbers, map.unproject, map.project] : null;
  } catch {
    // A map that lacks one of these methods throws above; it still gets an answer, only an
    // unshared one.
    return null;
  }
}

function calculateWorldSurfaceQueryCoverage(map: RendererMap, margin: number): GroundCoverage {
  const centre = map.getCenter();
  // A finite centre keeps the lists of coordinates from being empty, where Math.min and Math.max
  // would give infinities.
  const positions: LngLat[] = [[centre.lng, centre.lat]];
  const [originX, originY] = toLocalMetres([centre.lng, centre.lat]);
  // The larger of the two axis distances, so the limit is a square: 300 m east and 400 m north
  // count as 400.
  const away = ([x, y]: readonly [number, number]) => Math.max(Math.abs(x - originX), Math.abs(y - originY));

  const bounds = map.getBounds?.();
  if (bounds) positions.push([bounds.getWest(), bounds.getSouth()], [bounds.getEast(), bounds.getNorth()]);
  const {clientWidth: width = 0, clientHeight: height = 0} = map.getCanvas?.() ?? {};
  if (margin && width && height && typeof map.unproject === 'function') positions.push(...samples());

  // A single NaN would turn the whole minimum or maximum into NaN, so such points are dropped
  // first.
  const metres = positions.map(toLocalMetres).filter(point => point.every(Number.isFinite));
  const [xs, ys] = [metres.map(([x]) => x), metres.map(([, y]) => y)];
  const near = (value: number, origin: number) => Math.min(origin + FARTHEST, Math.max(origin - FARTHEST, value));
  const [west, east] = [near(Math.min(...xs), originX), near(Math.max(...xs), originX)];
  // y grows to the south, so the smallest y is the northern edge.
  const [north, south] = [near(Math.min(...ys), originY), near(Math.max(...ys), originY)];
  const [[westLng, northLat], [eastLng, southLat]] = [fromLocalMetres([west, north]), fromLocalMetres([east, south])];
  return {west, east, north, south, geographic: {west: westLng, east: eastLng, north: northLat, south: southLat}};

  /** The renderer finds a place for any point of the screen, also for one in the sky. So some are shown to it again. */
  function samples(): LngLat[] {
    const steep = (map.getPitch?.() ?? 0) >= HIGH_PITCH;
    const canCheck = typeof map.project === 'function';
    // Read before the samples are added, so it measures only the centre and the bounds: the
    // farthest distance a bounded sample may have, between 1 m and FARTHEST.
    const extent = Math.min(FARTHEST, Math.max(1, ...positions.map(toLocalMetres).map(away).filter(Number.isFinite)));

    const ground = (x: number, y: number, bounded: boolean): LngLat | null => {
      const {lng, lat} = map.unproject([x, y]);
      // Written as a negated comparison so that a NaN latitude is refused too.
      if (!Number.isFinite(lng) || !(Math.abs(lat) < 85)) return null;
      const point = toLocalMetres([lng, lat]);
      if (!point.every(Number.isFinite) || (bounded && away(point) > extent)) return null;
      // At a lower pitch only points above the canvas are projected back; the rest are taken as
      // they come.
      if (canCheck && (steep || y < 0)) {
        const back = map.project([lng, lat]);
        if (!(Math.abs(back.x - x) <= SAME_POINT && Math.abs(back.y - y) <= SAME_POINT)) return null;
      }
      return [lng, lat];
    };

    const found: (LngLat | null)[] = [];
    if (steep && canCheck) {
      for (const x of [-margin, width / 2, width + margin]) {
        const bottom = ground(x, height + margin, true);
        // The search for the horizon needs ground at its lower end, so a column without a bottom
        // point is left out. If the top point is sky, the highest ground in that column replaces
        // it.
        if (bottom) found.push(bottom, ground(x, -margin, true) ?? horizon(x));
      }
    } else {
      for (const x of [-margin, width + margin]) {
        // Tries the full margin, then at most a sixth of the height, then the canvas edge: with a
        // margin of 200 and a height of 600 that is y = -200, -100 and 0.
        const top = ground(x, -margin, false) ?? ground(x, -Math.min(margin, height / 6), false) ?? ground(x, 0, false);
        found.push(top, ground(x, height + margin, false));
      }
    }
    return found.filter(place => place !== null);

    function horizon(x: number): LngLat | null {
      // `land` is a point that passed as ground and `sky` one that did not; each halving keeps
      // that true and moves one of them to the middle.
      let [sky, land] = [-margin, height + margin];
      for (let step = 0; step < HALVINGS; step++) {
        const middle = (sky + land) / 2;
        if (ground(x, middle, true)) land = middle;
        else sky = middle;
      }
      return ground(x, land, true);
    }
  }
}

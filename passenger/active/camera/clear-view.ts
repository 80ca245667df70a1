import {clamp} from '../../../shared/clamp.ts';
import type {CameraFrame, Insets, LatLng, LatLngPair, ScreenPoint} from '../types.ts';
import {focalLength, groundOffset, metreScale, type PitchLimit, seenFrom} from './ground-fit.ts';

/*
 * Controls lie over the map, and not only along its edges. What the passenger looks for must be seen beside them. All in
 * pixels from the map's upper left corner.
 */

export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** A place, and how far what is drawn there reaches to each side. */
export interface Mark {
  place: LatLng;
  reach: Insets;
}

export interface ClearView {
  width: number;
  height: number;
  /** Where the map itself is seen, and what covers parts of it. */
  bounds: Box;
  covers: readonly Box[];
  pitchLimit: PitchLimit;
}

const WIDEST = 3; // zoom levels that a view may open for its marks
const HALVINGS = 5;

/** Where a frame shows a place. */
export function drawnAt(
  {center: [lng, lat], bearing, zoom, pitch, padding}: CameraFrame,
  place: LatLng,
  {width, height}: {width: number; height: number},
): ScreenPoint {
  const scale = metreScale(zoom, lat);
  const {right, forward} = seenFrom(bearing, groundOffset({lng, lat}, place));
  const [focal, tilt] = [focalLength(height), (pitch * Math.PI) / 180];
  const depth = focal + forward * scale * Math.sin(tilt);
  const near = depth > 1 ? focal / depth : Number.NaN; // behind the camera
  return {
    x: (padding.left + width - padding.right) / 2 + right * scale * near,
    y: (padding.top + height - padding.bottom) / 2 - forward * scale * Math.cos(tilt) * near,
  };
}

function boxesOf(frame: CameraFrame, marks: readonly Mark[], view: ClearView): Box[] {
  return marks.map(({place, reach}) => {
    const {x, y} = drawnAt(frame, place, view);
    return {left: x - reach.left, top: y - reach.top, right: x + reach.right, bottom: y + reach.bottom};
  });
}

/** The frame from further up, where the map lies as flat as it has to. */
export function openedFrame(frame: CameraFrame, out: number, pitchLimit: PitchLimit): CameraFrame {
  const zoom = frame.zoom - out;
  return {...frame, zoom, pitch: Math.min(frame.pitch, pitchLimit(zoom))};
}

const NOTHING = 0.01;

const isClear = (boxes: readonly Box[], {covers}: ClearView, x = 0, y = 0): boolean =>
  boxes.every(
    ({left, top, right, bottom}) =>
      !covers.some(
        cover =>
          left + x < cover.right - NOTHING &&
          right + x > cover.left + NOTHING &&
          top + y < cover.bottom - NOTHING &&
          bottom + y > cover.top + NOTHING,
      ),
  );

/** The shortest way that the whole picture moves until all is in sight; null where none leads there. */
function shortestWay(boxes: readonly Box[], view: ClearView): ScreenPoint | null {
  const {bounds, covers} = view;
  // How far it may move at all, each way.
  const room = {
    left: Math.max(...boxes.map(({left}) => bounds.left - left)) - NOTHING,
    right: Math.min(...boxes.map(({right}) => bounds.right - right)) + NOTHING,
    top: Math.max(...boxes.map(({top}) => bounds.top - top)) - NOTHING,
    bottom: Math.min(...boxes.map(({bottom}) => bounds.bottom - bottom)) + NOTHING,
  };
  if (!(room.left <= room.right && room.top <= room.bottom)) return null;
  const across = [clamp(0, room.left + NOTHING, room.right - NOTHING)];
  const along = [clamp(0, room.top + NOTHING, room.bottom - NOTHING)];
  for (const {left, top, right, bottom} of boxes) {
    for (const cover of covers) {
      for (const x of [cover.right - left, cover.left - right]) if (x >= room.left && x <= room.right) across.push(x);
      for (const y of [cover.bottom - top, cover.top - bottom]) if (y >= room.top && y <= room.bottom) along.push(y);
    }
  }
  let way: ScreenPoint | null = null;
  let shortest = Number.POSITIVE_INFINITY;
  for (const x of across) {
    for (const y of along) {
      const length = x * x + y * y;
      if (length >= shortest || !isClear(boxes, view, x, y)) continue;
      way = {x, y};
      shortest = length;
    }
  }
  return way;
}

/** How a frame comes to show all marks: opened by so many zoom levels, then moved. Null where the view is too small. */
export function wayIntoView(
  frame: CameraFrame,
  marks: readonly Mark[],
  view: ClearView,
): (ScreenPoint & {out: number}) | null {
  const wayAt = (out: number) => {
    const way = shortestWay(boxesOf(openedFrame(frame, out, view.pitchLimit), marks, view), view);
    return way && {...way, out};
  };
  const unopened = wayAt(0);
  if (unopened) return unopened;
  let found = wayAt(WIDEST);
  let [least, most] = [0, WIDEST];
  for (let halving = 0; found && halving < HALVINGS; halving++) {
    const middle = (least + most) / 2;
    const way = wayAt(middle);
    if (way) [found, most] = [way, middle];
    else least = middle;
  }
  return found;
}

/** Moves the whole picture; nothing in it changes. */
export function movedPicture(frame: CameraFrame, {x, y}: ScreenPoint): CameraFrame {
  if (x === 0 && y === 0) return frame;
  const {top, bottom, left, right} = frame.padding;
  const padding = {
    top: top + Math.max(0, 2 * y),
    bottom: bottom + Math.max(0, -2 * y),
    left: left + Math.max(0, 2 * x),
    right: right + Math.max(0, -2 * x),
  };
  return {...frame, padding};
}

/**
 * The frame in which the renderer fits places, without regard to the tilt. `standing` is the padding that the map keeps from
 * before, which counts towards the fit's own. Null where the padding leaves no room.
 */
export function fittedFrame(
  places: readonly LatLngPair[],
  {padding, pitch, maxZoom}: {padding: Insets; pitch: number; maxZoom: number},
  {width, height}: {width: number; height: number},
  standing?: Partial<Insets> | null,
): CameraFrame | null {
  const [lats, lngs] = [places.map(([lat]) => mercator(lat)), places.map(([, lng]) => lng)];
  const [west, east, south, north] = [Math.min(...lngs), Math.max(...lngs), Math.min(...lats), Math.max(...lats)];
  const [across, along] = [width - padding.left - padding.right, height - padding.top - padding.bottom];
  if (!(across > 0 && along > 0)) return null;
  const perDegree = Math.min(across / (east - west), along / (north - south), (512 * 2 ** maxZoom) / 360);
  const {top = 0, bottom = 0, left = 0, right = 0} = standing ?? {};
  const x = (padding.left - left - (padding.right - right)) / 2;
  const y = (padding.top - top - (padding.bottom - bottom)) / 2;
  const lat = (south + north) / 2 + y / perDegree;
  return {
    center: [(west + east) / 2 - x / perDegree, latitude(lat)],
    bearing: 0,
    zoom: Math.log2((perDegree * 360) / 512),
    pitch,
    padding: {top, bottom, left, right},
  };
}

/** Degrees of a map on which the north is as far as the east. */
const mercator = (lat: number) => (Math.asinh(Math.tan((lat * Math.PI) / 180)) * 180) / Math.PI;
const latitude = (height: number) => (Math.atan(Math.sinh((height * Math.PI) / 180)) * 180) / Math.PI;

/** The three resting heights, from the lowest up. */
export const SHEET_STATES = ['collapsed', 'medium', 'expanded'] as const;
export type SheetState = (typeof SHEET_STATES)[number];

export function isSheetState(value: unknown): value is SheetState {
  return SHEET_STATES.includes(value as SheetState);
}

export type Direction = 1 | -1;

/** One step up or down. With `direct` the passenger's steps pass the middle height by. */
export function nextState(from: SheetState, direction: Direction, direct: boolean): SheetState {
  if (direction > 0) return from === 'collapsed' && !direct ? 'medium' : 'expanded';
  return from === 'expanded' && !direct ? 'medium' : 'collapsed';
}

export const GESTURE = {
  hold: 280, // ms without a move until the height can be chosen freely
  slop: 6, // px that a finger trembles
  tap: 24, // px; a press that travelled less and was not followed is a tap
  step: 28, // px of a slow swipe that count as a step
  flick: 0.32, // px/ms
  samples: 90, // ms of the finger's way that tell its speed
  far: 0.42, // of the window's height: a swipe this long goes all the way
  snapLow: 12, // px above the lowest height within which a free size falls to it
  snapHigh: 8, // px below the content's full height within which a free size joins it
  fastest: 4, // px/ms that a glide takes over from the finger
};

export interface Sample {
  time: number;
  y: number;
}

/** Adds a sample and forgets those that are too old to tell the present speed. */
export function addSample(samples: Sample[], sample: Sample): void {
  samples.push(sample);
  while (samples.length > 2 && samples[0] && sample.time - samples[0].time > GESTURE.samples) samples.shift();
}

/** px/ms, positive downwards; 0 when the finger had paused before it was lifted. */
export function releaseSpeed(samples: Sample[], releasedAt: number): number {
  const first = samples[0];
  const last = samples.at(-1);
  if (!first || !last || last.time <= first.time || releasedAt - last.time > GESTURE.samples) return 0;
  return (last.y - first.y) / (last.time - first.time);
}

/** Where a swipe that began at `from` leads: a flick wins over the way travelled, even against it. */
export function swipeTarget({
  from,
  dy,
  speed,
  windowHeight,
  direct,
}: {
  from: SheetState;
  dy: number;
  speed: number;
  windowHeight: number;
  direct: boolean;
}): SheetState {
  let step: Direction | 0 = 0;
  if (Math.abs(speed) >= GESTURE.flick) step = speed < 0 ? 1 : -1;
  else if (Math.abs(dy) >= GESTURE.step) step = dy < 0 ? 1 : -1;
  if (step === 0) return from;
  if (Math.abs(dy) > GESTURE.far * windowHeight) return step > 0 ? 'expanded' : 'collapsed';
  return nextState(from, step, direct);
}

const RUBBER = 38; // px that a pull past the end gives way at most

/** The height shown for a finger that pulls past the highest or lowest one. */
export function rubberBand(height: number, min: number, max: number): number {
  const give = (over: number) => RUBBER * Math.tanh(over ** 0.7 / RUBBER);
  if (height > max) return max + give(height - max);
  if (height < min) return min - give(min - height);
  return height;
}

/** Distance left after `t` ms of a critically damped glide that begins `distance` away at `speed` px/ms. */
export function glideDistance(t: number, distance: number, speed: number, omega: number): number {
  return (distance + (speed + omega * distance) * t) * Math.exp(-omega * t);
}

/** Whether a moving edge has reached or crossed one of the marks. */
export function crosses(marks: number[], from: number, to: number): boolean {
  return marks.some(mark => (from < mark && to >= mark) || (from > mark && to <= mark));
}

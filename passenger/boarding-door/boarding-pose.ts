/** ms of the departure, and of the part of it in which the car still stands and closes its door. */
export const DEPARTURE_DURATION = 2450;
export const DOOR_CLOSING = 750;

/** The car rolls so many metres up to the kerb in so many ms. */
export const ARRIVAL_DURATION = 1750;
export const ARRIVAL_DISTANCE = 8.5;

export type StagePhase = 'approach' | 'arriving' | 'boarding' | 'departing';

/** What the stage shows of its car at one moment. All but `travel` and `done` run from 0 to 1. */
export interface BoardingPose {
  /** How far the right rear door is open; while departing, how much is left of what it was. */
  door: number;
  /** The cabin's light, like `door`. */
  light: number;
  /** Metres ahead of the stop at the kerb. */
  travel: number;
  /** How far the camera is on its way from where the phase found it. */
  view: number;
  /** How far the camera has risen after the leaving car. */
  lift: number;
  done: boolean;
}

/** Nothing moves before the picture of the parked car has faded. */
const BOARDING = {
  light: {from: 450, to: 900}, // comes on as the latch opens
  door: {from: 500, to: 1700},
  view: {from: 400, to: 1950},
};
const DEPARTING = {
  door: {from: 0, to: 560},
  light: {from: 380, to: DOOR_CLOSING}, // goes out when the door has shut
  view: {from: DOOR_CLOSING, to: 2250},
  lift: {from: DOOR_CLOSING, to: DEPARTURE_DURATION},
  distance: 6, // metres
};

interface Span {
  from: number;
  to: number;
}

const through = (elapsed: number, {from, to}: Span) => Math.min(1, Math.max(0, (elapsed - from) / (to - from)));
const eased = (t: number) => t * t * (3 - 2 * t);
/** Starts and ends without a jerk; for whatever carries weight. */
const gentle = (t: number) => t * t * t * (10 + t * (6 * t - 15));

/** The car and the camera `elapsed` ms into a phase. */
export function boardingPose(phase: StagePhase, elapsed: number): BoardingPose {
  const still = {door: 0, light: 0, travel: 0, view: 0, lift: 0, done: true};
  switch (phase) {
    case 'approach':
      return still;

    case 'arriving': {
      const left = 1 - through(elapsed, {from: 0, to: ARRIVAL_DURATION});
      const travel = left ? -ARRIVAL_DISTANCE * left * left : 0; // the same braking all the way
      return {...still, travel, view: eased(1 - left), done: left === 0};
    }

    case 'boarding': {
      const [door, view] = [through(elapsed, BOARDING.door), through(elapsed, BOARDING.view)];
      return {
        ...still,
        door: gentle(door),
        light: eased(through(elapsed, BOARDING.light)),
        view: gentle(view),
        done: door === 1 && view === 1,
      };
    }

    case 'departing': {
      const closed = through(elapsed, DEPARTING.door);
      return {
        door: 1 - closed * closed * (2 - closed), // a push, and it falls shut
        light: 1 - eased(through(elapsed, DEPARTING.light)),
        travel: DEPARTING.distance * gentle(through(elapsed, DEPARTING.lift)),
        view: gentle(through(elapsed, DEPARTING.view)),
        lift: eased(through(elapsed, DEPARTING.lift)),
        done: elapsed >= DEPARTURE_DURATION,
      };
    }
  }
}

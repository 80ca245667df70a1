// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
/** ms from the dark street to the car at rest. */
export const WELCOME_OPENING_DURATION = 3200;

const DISTANCE = 1.8; // metres that the car rolls
const ROLLING_RADIUS = 0.3169; // metres

export interface OpeningSample {
  /** Metres along z that the car still has to roll, never above 0. */
  travel: number;
  /** Radians about the axle. */
  wheelAngle: number;
  /** How much further away than in its final place the camera stands. */
  dolly: number;
  /** Headlamps and key light, from 0 to 1. */
  beam: number;
  key: number;
  done: boolean;
}

/** From 0 to 1 without a jolt at either end. */
function film(value: number): number {
  const t = Math.min(1, Math.max(0, value));
  return t ** 3 * (6 * t * t - 15 * t + 10);
}

/** The car rolls to its place while its lamps come up and the camera closes in. */
export function welcomeOpening(elapsed: number): OpeningSample {
  const time = Number.isFinite(elapsed) ? Math.max(0, elapsed) : 0;
  const rolled = film((time - 200) / 2500);
  const travel = rolled < 1 ? -DISTANCE * (1 - rolled) : 0;
  return {
    travel,
    wheelAngle: travel / ROLLING_RADIUS,
    dolly: 1 + 0.12 * (1 - film(time / WELCOME_OPENING_DURATION)),
    beam: 0.1 + 0.9 * film((time - 120) / 1550),
    key: 0.28 + 0.72 * film((time - 180) / 2000),
    done: time >= WELCOME_OPENING_DURATION,
  };
}

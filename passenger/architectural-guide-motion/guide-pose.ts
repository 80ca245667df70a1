import {smoothUnit, unit} from '../../shared/clamp.ts';
import {GUIDE_REAR_AXLE_OFFSET, GUIDE_ROUTE_LENGTH, guideRoadPose} from './guide-road.ts';

export type GuideContext = 'request' | 'arrival' | 'identify' | 'journey';
export type Point3 = readonly [x: number, y: number, z: number];

interface GuideCamera {
  position: Point3;
  target: Point3;
  /** Degrees from bottom to top. */
  fov: number;
}

/** Where everything stands at one moment of a step; metres and radians. */
export interface GuidePose {
  context: GuideContext;
  /** Middle of the car. */
  x: number;
  z: number;
  heading: number;
  /** Travelled in this step. */
  distance: number;
  progress: number;
  /** How far the rear door stands open. */
  door: number;
  done: boolean;
  /** Share of the route that is drawn. */
  routeReveal: number;
  camera: GuideCamera;
}

type Moment = Omit<GuidePose, 'context' | 'progress' | 'done'>;

export const GUIDE_DRIVE_DURATION = 7900; // ms

/** The lane in which the car comes and waits. */
const LANE = -1.8;
const STEPS: readonly {context: GuideContext; duration: number; at(progress: number): Moment}[] = [
  {context: 'request', duration: 1350, at: request},
  {context: 'arrival', duration: 3200, at: arrival},
  {context: 'identify', duration: 1350, at: identify},
  {context: 'journey', duration: GUIDE_DRIVE_DURATION, at: journey},
];

export const guideContext = (step: number): GuideContext => STEPS[step]?.context ?? 'request';

function request(progress: number): Moment {
  const a = smoothUnit(progress);
  return {
    x: LANE,
    z: -7,
    heading: 0,
    distance: 0,
    door: 0,
    routeReveal: a,
    camera: {position: [1.6 - 0.4 * a, 23 - a, 6.2 - 0.4 * a], target: [1.1, 0.12, -0.2], fov: 48},
  };
}

function arrival(progress: number): Moment {
  const a = smoothUnit(progress);
  const z = -7 + 7 * a;
  return {
    x: LANE,
    z,
    heading: 0,
    distance: 7 * a,
    door: 0,
    routeReveal: 1,
    camera: {
      position: [-7.4 + 0.55 * a, 3.8 - 0.35 * a, z + 8.7 - 1.15 * a],
      target: [-1.9, 0.72, z + 0.55],
      fov: 37,
    },
  };
}

function identify(progress: number): Moment {
  const door = smoothUnit((progress - 0.22) / 0.78) * 0.92;
  const settled = smoothUnit(2.5 * progress);
  return {
    x: LANE,
    z: 0,
    heading: 0,
    distance: 0,
    door,
    routeReveal: 0,
    camera: {
      position: [-7.8 + 0.6 * settled, 6.15 - 0.5 * settled, 7.15 - 0.6 * settled],
      target: [-1.85, 0.74, 0.25 - 0.18 * door],
      fov: 36,
    },
  };
}

/** The camera begins low beside the car and rises to a view in which its way can be seen. */
function journey(progress: number): Moment {
  const distance = GUIDE_ROUTE_LENGTH * smoothUnit(progress);
  const axle = guideRoadPose(distance);
  const [sin, cos] = [Math.sin(axle.heading), Math.cos(axle.heading)];
  const x = axle.x + GUIDE_REAR_AXLE_OFFSET * sin;
  const z = axle.z + GUIDE_REAR_AXLE_OFFSET * cos;
  const rise = smoothUnit((progress - 0.12) / 0.62);
  const [behind, beside, ahead] = [7.4 - 2.4 * rise, 4 - 2.8 * rise, 0.25 + 0.65 * rise];
  return {
    x,
    z,
    heading: axle.heading,
    distance,
    door: 0,
    routeReveal: 1,
    camera: {
      position: [x + beside * cos - behind * sin, 4.25 + 9.55 * rise, z - beside * sin - behind * cos],
      target: [x + ahead * sin, 0.52, z + ahead * cos],
      fov: 40 + 4 * rise,
    },
  };
}

/** With `limited` motion a step shows its end at once. */
export function architecturalGuidePose({elapsedMs = 0, step = 0, limited = false} = {}): GuidePose {
  const {context, duration, at} = STEPS[step] ?? (STEPS[0] as (typeof STEPS)[number]);
  const progress = limited ? 1 : unit((Number.isFinite(elapsedMs) ? elapsedMs : 0) / duration);
  return {context, progress, done: progress >= 1, ...at(progress)};
}

/** Steps back from what the camera looks at until a narrow picture holds it as well. */
export function guideCameraForAspect(
  {context, camera}: Pick<GuidePose, 'context' | 'camera'>,
  aspect = 1,
): GuideCamera {
  const least = context === 'identify' ? 1.24 : context === 'journey' ? 1.08 : 1.04;
  const floor = context === 'identify' ? 1.1 : 1;
  const shape = Number.isFinite(aspect) && aspect > 0 ? aspect : 1;
  const retreat = Math.max(floor, least / Math.max(0.45, shape));
  const [x, y, z] = camera.target;
  const [px, py, pz] = camera.position;
  return {...camera, position: [x + (px - x) * retreat, y + (py - y) * retreat, z + (pz - z) * retreat]};
}

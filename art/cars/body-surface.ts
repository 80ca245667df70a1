import {type Curve, clamp, smoothMax, smoothMin, smoothstep} from './curves.ts';
import type {Field} from './mesh.ts';

/** The lines from which a body's outer surface is drawn. Metres; z runs to the nose, y up from the road. */
export interface BodyLines {
  /** Centre line of bonnet and boot, and between them the height at which the windows stand on the body. */
  deck: Curve;
  /** Centre line of windscreen, roof and rear window. */
  roof: Curve;
  /** Half width at the shoulder, by z. */
  plan: Curve;
  /** Height of the shoulder's edge, by z. */
  shoulder: Curve;
  /** Half width of the cabin where it stands on the body, by z. */
  cabin: Curve;
  /** How far the front reaches, by height, and falls back towards the side. */
  nose: Curve;
  noseBow: Curve;
  tail: Curve;
  tailBow: Curve;
  axles: {front: number; rear: number};
  wheelRadius: number;
  /** How much the cabin's sides lean inwards, per metre of height. */
  lean: number;
}

const slope = (line: Curve, at: number) => (line(at + 0.004) - line(at - 0.004)) / 0.008;

/** The distance to a surface given as a height over the other two directions. */
const steep = (rise: number, ...slopes: number[]) => rise / Math.sqrt(1 + slopes.reduce((sum, s) => sum + s * s, 0));

/** 0 below, rising by 1 per metre above, rounded over about `width`. */
const bend = (value: number, width: number) => 0.5 * (value + Math.sqrt(value * value + width * width));

/**
 * The closed outer skin without wheel openings, gaps or anything that is put on it, and the surfaces from which it is
 * put together; where one of those is 0, the skin follows it.
 */
export interface BodySurface {
  skin: Field;
  /** Body below the windows. */
  body: Field;
  /** Everything above them. */
  cabin: Field;
  /** Windscreen, roof and rear window without the cabin's sides. */
  roof: Field;
  /** The cabin's sides alone. */
  wall: Field;
}

export function bodySurface(lines: BodyLines): BodySurface {
  const {deck, plan, shoulder, nose, noseBow, tail, tailBow, axles, wheelRadius, lean} = lines;

  /** Doors and wings: an edge at the shoulder, a hollow under it, and a lower edge that comes out into the light. */
  function side(a: number, y: number, z: number) {
    const above = y - shoulder(z);
    const tuck = bend(0.36 - y, 0.1);
    const wheel = Math.min(Math.hypot(y - wheelRadius, z - axles.front), Math.hypot(y - wheelRadius, z - axles.rear));
    const flare = 0.03 * (1 - smoothstep(wheel, wheelRadius + 0.03, wheelRadius + 0.36));
    const lip = 0.008 * (1 - smoothstep(wheel, wheelRadius + 0.03, wheelRadius + 0.085));
    const doors =
      smoothstep(z, axles.rear + 0.2, axles.rear + 0.8) * (1 - smoothstep(z, axles.front - 0.8, axles.front - 0.2));
    const rise = 0.05 * clamp((axles.front - z) / (axles.front - axles.rear), 0, 1);
    const hollow = 0.034 * doors * Math.exp(-(((y - 0.49 - rise) / 0.095) ** 2));
    const under = 0.011 * Math.exp(-(((above + 0.055) / 0.045) ** 2));
    const shelf = 0.4 * bend(above, 0.034) + 0.9 * bend(above - 0.05, 0.1) ** 2;
    const swell = (flare + lip) * Math.exp(-((Math.max(0, above) * 8) ** 2));
    const width = plan(z) + 0.05 * Math.min(0, above) - shelf - 0.42 * tuck * tuck - hollow - under + swell;
    return steep(a - width, slope(plan, z), 0.05 + 0.35 * smoothstep(above, -0.04, 0.04));
  }

  const back = (a: number, y: number, z: number) => steep(-z - tail(y) + tailBow(a), slope(tail, y), slope(tailBow, a));

  function body(x: number, y: number, z: number) {
    const a = Math.abs(x);
    const ridge = 0.5 - 0.14 * (z - 1);
    const raised = 0.007 * smoothstep(z, 0.95, 1.2) * (1 - smoothstep(a, ridge - 0.035, ridge + 0.035));
    const top = steep(y - deck(z) - raised + 0.075 * a * a + 0.06 * a ** 6, slope(deck, z), 0.15 * a);
    const front = steep(z - nose(y) + noseBow(a), slope(nose, y), slope(noseBow, a));
    const around = smoothMax(smoothMax(side(a, y, z), front, 0.16), back(a, y, z), 0.14);
    return smoothMax(around, top, 0.09 + 0.05 * smoothstep(z, 0.7, 1.7));
  }

  function roof(x: number, y: number, z: number) {
    const a = Math.abs(x);
    const along = z + 0.3 * a * a * smoothstep(z, -0.6, 0.7) - 0.16 * a * a * smoothstep(-z, 0.6, 1.6);
    return steep(y - lines.roof(along) + 0.1 * a * a, slope(lines.roof, along), 0.2 * a);
  }

  function wall(x: number, y: number, z: number) {
    const rise = y - 0.95;
    const width = lines.cabin(z) - lean * rise - 0.22 * rise * Math.abs(rise);
    return steep(Math.abs(x) - width, lean + 0.44 * Math.max(0, rise), slope(lines.cabin, z));
  }

  function cabin(x: number, y: number, z: number) {
    const closed = Math.max(0.87 - y, back(Math.abs(x), y, z) + 0.025);
    return smoothMax(smoothMax(roof(x, y, z), wall(x, y, z), 0.11), closed, 0.03);
  }

  return {skin: (x, y, z) => smoothMin(body(x, y, z), cabin(x, y, z), 0.03), body, cabin, roof, wall};
}

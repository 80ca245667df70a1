import type {LatLng} from '../../shared/records.ts';

const EARTH = 6_371_008.8; // m

const radians = (degrees: number) => (degrees * Math.PI) / 180;
const degrees = (radians: number) => (radians * 180) / Math.PI;

/** Into 0 up to but excluding 360. */
export const wholeTurn = (angle: number) => ((angle % 360) + 360) % 360;

/** The shorter way round from one direction to another, from -180 up to but excluding 180. */
export const turnBetween = (from: number, to: number) => wholeTurn(to - from + 180) - 180;

/** How far it is from `a` to `b`, and in which direction, clockwise from north. */
export function vector(a: LatLng, b: LatLng): {distance: number; bearing: number} {
  const [from, to] = [radians(a.lat), radians(b.lat)];
  const [north, east] = [to - from, radians(b.lng - a.lng)];
  const h = Math.sin(north / 2) ** 2 + Math.cos(from) * Math.cos(to) * Math.sin(east / 2) ** 2;
  return {
    distance: EARTH * 2 * Math.atan2(Math.sqrt(Math.min(1, h)), Math.sqrt(Math.max(0, 1 - h))),
    bearing: wholeTurn(
      degrees(
        Math.atan2(
          Math.sin(east) * Math.cos(to),
          Math.cos(from) * Math.sin(to) - Math.sin(from) * Math.cos(to) * Math.cos(east),
        ),
      ),
    ),
  };
}

const SIDES = ['север', 'североизток', 'изток', 'югоизток', 'юг', 'югозапад', 'запад', 'северозапад'];

export const compassLabel = (bearing: number) => `Автомобилът е на ${SIDES[Math.round(bearing / 45) % 8]}`;

export function relativeLabel(bearing: number): string {
  const side = turnBetween(0, bearing);
  if (Math.abs(side) < 25) return 'Автомобилът е пред теб.';
  if (Math.abs(side) > 155) return 'Автомобилът е зад теб.';
  return side > 0 ? 'Автомобилът е вдясно.' : 'Автомобилът е вляво.';
}

/** What a platform tells of the phone's attitude; one family of phones has its own reading of the compass. */
export type OrientationReading = Partial<Pick<DeviceOrientationEvent, 'alpha' | 'beta' | 'gamma' | 'absolute'>> & {
  webkitCompassHeading?: number;
  /** ± degrees; negative while the compass is not calibrated. */
  webkitCompassAccuracy?: number;
};

/**
 * Where the top edge of the screen points, clockwise from north; NaN without a compass. `screenAngle` is how far the
 * screen's content is turned against the phone.
 */
export function compassHeading(reading: OrientationReading, screenAngle: number): number {
  const {webkitCompassHeading: compass, webkitCompassAccuracy: accuracy = 0, alpha, beta, gamma} = reading;
  if (typeof compass === 'number' && Number.isFinite(compass)) {
    return accuracy < 0 ? Number.NaN : wholeTurn(compass + screenAngle);
  }
  if (typeof alpha !== 'number' || typeof beta !== 'number' || typeof gamma !== 'number') return Number.NaN;

  const [sinA, cosA] = [Math.sin(radians(alpha)), Math.cos(radians(alpha))];
  const [sinB, cosB] = [Math.sin(radians(beta)), Math.cos(radians(beta))];
  const [sinG, cosG] = [Math.sin(radians(gamma)), Math.cos(radians(gamma))];
  const [right, top] = [Math.sin(radians(screenAngle)), Math.cos(radians(screenAngle))];
  // the displayed top edge, towards east, north and the sky
  const east = (cosA * cosG - sinA * sinB * sinG) * right - cosB * sinA * top;
  const north = (sinA * cosG + cosA * sinB * sinG) * right + cosB * cosA * top;
  const up = -cosB * sinG * right + sinB * top;
  // An upright phone's top points at the sky, and soon behind its holder: then the way that its back faces counts.
  const upright = Math.min(1, Math.max(0, (up - 0.7) / 0.2));
  const backEast = -(cosA * sinG + sinA * sinB * cosG);
  const backNorth = -(sinA * sinG - cosA * sinB * cosG);
  return wholeTurn(degrees(Math.atan2(east + backEast * upright, north + backNorth * upright)));
}

import type {Matrix4, Vector3} from 'three';
import {GRAPHITE_LIGHT} from '../style/graphite-materials.ts';
import type {WorldLight} from './scene-theme.ts';

export {GRAPHITE_LIGHT};

/** A weak light on the cars from the side opposite the key light. */
export const PASSENGER_RIM_LIGHT = Object.freeze({
  azimuth: (GRAPHITE_LIGHT.azimuth + 180) % 360,
  polar: 60,
  intensity: 0.2,
});

/**
 * Points `position` toward a world light as seen from a turned or tilted object, so that a car is lit from the same
 * side as the city whatever its heading. Runs in every frame of the vehicle layer and allocates nothing.
 */
export function passengerLocalLightDirection(
  position: Vector3,
  inverseLocal: Matrix4,
  light: Pick<WorldLight, 'azimuth' | 'polar'> = GRAPHITE_LIGHT,
): Vector3 {
  const azimuth = (light.azimuth * Math.PI) / 180;
  const polar = (light.polar * Math.PI) / 180;
  const level = Math.sin(polar);
  return position
    .set(Math.sin(azimuth) * level, -Math.cos(azimuth) * level, Math.cos(polar))
    .transformDirection(inverseLocal);
}

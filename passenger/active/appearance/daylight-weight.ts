import {smoothUnit, unit} from '../../../shared/clamp.ts';

export const PLOVDIV_SOLAR_LATITUDE = 42.1354;
export const PLOVDIV_SOLAR_LONGITUDE = 24.7453;

/** The most that daylight adds to the dark scene; the vehicle lamps measure their daylight against it. */
export const PASSENGER_DAYLIGHT_VISIBILITY_MAX = 0.065;

const DAY = 86_400_000;
const RADIANS = Math.PI / 180;

type Moment = number | Date;

/**
 * Altitude of the sun's centre over the city in degrees, from the clock alone (NOAA's fractional-year equations in
 * UTC, no refraction). Null for a time that is no date.
 */
export function plovdivSolarAltitude(timestamp: Moment = Date.now()): number | null {
  const time = Number(timestamp);
  const year = new Date(time).getUTCFullYear();
  if (!Number.isFinite(year)) return null;

  const start = Date.UTC(year, 0, 1);
  const days = year % 4 === 0 && (year % 100 !== 0 || year % 400 === 0) ? 366 : 365;
  const gamma = ((2 * Math.PI) / days) * ((time - start) / DAY - 0.5);
  const {sin, cos} = Math;

  const equationOfTime =
    229.18 *
    (0.000075 + 0.001868 * cos(gamma) - 0.032077 * sin(gamma) - 0.014615 * cos(2 * gamma) - 0.040849 * sin(2 * gamma));
  const declination =
    0.006918 -
    0.399912 * cos(gamma) +
    0.070257 * sin(gamma) -
    0.006758 * cos(2 * gamma) +
    0.000907 * sin(2 * gamma) -
    0.002697 * cos(3 * gamma) +
    0.00148 * sin(3 * gamma);

  const minutes = (((time % DAY) + DAY) % DAY) / 60_000;
  const hourAngle = ((minutes + equationOfTime + 4 * PLOVDIV_SOLAR_LONGITUDE) / 4 - 180) * RADIANS;
  const latitude = PLOVDIV_SOLAR_LATITUDE * RADIANS;
  const sine = sin(latitude) * sin(declination) + cos(latitude) * cos(declination) * cos(hourAngle);
  return Math.asin(Math.min(1, Math.max(-1, sine))) / RADIANS;
}

/** 0 from the end of civil twilight (−6°) down, 1 from 12° up. */
export function plovdivDaylightWeight(timestamp: Moment = Date.now()): number {
  const altitude = plovdivSolarAltitude(timestamp);
  return altitude === null ? 0 : smoothUnit((altitude + 6) / 18);
}

export function plovdivDaylightVisibilityWeight(timestamp: Moment = Date.now()): number {
  return PASSENGER_DAYLIGHT_VISIBILITY_MAX * plovdivDaylightWeight(timestamp);
}

/** The theme's weight with the little that daylight adds to a dark one. */
export function sceneAppearanceWeight(themeWeight = 0, daylightWeight = 0): number {
  const theme = unit(finite(themeWeight));
  return theme + (1 - theme) * PASSENGER_DAYLIGHT_VISIBILITY_MAX * unit(finite(daylightWeight));
}

function finite(value: number): number {
  return Number.isFinite(value) ? value : 0;
}

import type {LatLng} from '../../shared/records.ts';

export interface Course {
  /** Where the car is when it accepts. */
  from: LatLng;
  pickup: LatLng;
  dropoff: LatLng;
  /** The share of the ride that is over when one joins it. */
  joined: number;
}

const at = (lat: number, lng: number): LatLng => ({lat, lng});

/** Rides that show what a ride map must master, each on the same streets every time. */
export const COURSES = {
  /** Corners and side streets of the middle of the town, then an avenue with lights. */
  streets: {from: at(42.1475, 24.7445), pickup: at(42.1437, 24.7496), dropoff: at(42.1395, 24.761), joined: 0},
  /** Below the Old Town: more than half a minute without the sky. */
  tunnel: {from: at(42.1372, 24.7475), pickup: at(42.14, 24.7535), dropoff: at(42.1525, 24.756), joined: 0.1},
  /** Under the railway, between lights. */
  underpass: {from: at(42.1437, 24.759), pickup: at(42.145, 24.766), dropoff: at(42.1268, 24.76), joined: 0.3},
  /** Along the motorway, on a bridge over the road to the north half a minute later. */
  motorway: {from: at(42.1826, 24.6925), pickup: at(42.1865, 24.687), dropoff: at(42.19, 24.839), joined: 0.56},
} satisfies Record<string, Course>;

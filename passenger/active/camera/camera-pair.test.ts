/*
 * Takes an assigned car from far off to its pickup and checks that overview, pair and following
 * view show the right places and pass into one another without a jump. Distances around the car
 * are turned into coordinates, and the resulting frames are projected back to pixels of a phone
 * screen, partly covered by insets, to see what is really in view. The last test is about the size
 * at which the car is drawn.
 */
import {describe, expect, test} from 'vitest';
import type {CameraFrame, LatLng} from '../types.ts';
import {wrappedDifference} from './camera.ts';
import {
  keepApproachCarVisible,
  passengerApproachCamera,
  passengerApproachOverview,
  passengerOverviewVehicleScale,
  passengerPairFraming,
  passengerPickupCamera,
} from './camera-pair.ts';
import {focalLength, groundOffset, metreScale, seenFrom} from './ground-fit.ts';

const CAR = {lat: 42.14, lng: 24.75};
const PHONE = {width: 390, height: 844, insets: {top: 90, bottom: 330, left: 0, right: 0}};

function away(metres: number, heading = 0): LatLng {
  const angle = (heading * Math.PI) / 180;
  // A degree of longitude is shorter than one of latitude by the cosine of the latitude.
  const east = (Math.sin(angle) * metres) / (111_320 * Math.cos((CAR.lat * Math.PI) / 180));
  return {lat: CAR.lat + (Math.cos(angle) * metres) / 111_320, lng: CAR.lng + east};
}

const FOLLOW: CameraFrame = {
  center: [CAR.lng, CAR.lat],
  bearing: -8,
  zoom: 18.95,
  pitch: 48,
  padding: PHONE.insets,
};

/** Where a frame draws a place, px from the middle of the clear view; up and right are positive. */
function drawn(frame: CameraFrame, place: LatLng) {
  const scale = metreScale(frame.zoom, CAR.lat);
  const [lng, lat] = frame.center;
  const {right, forward} = seenFrom(frame.bearing, groundOffset({lng, lat}, place));
  const tilt = (frame.pitch * Math.PI) / 180;
  const focal = focalLength(PHONE.height);
  // Depth along the camera's axis, px: ground further forward lies deeper and is drawn smaller.
  const distance = focal + forward * scale * Math.sin(tilt);
  return {x: (right * scale * focal) / distance, y: (forward * scale * Math.cos(tilt) * focal) / distance};
}

/**
 * Half of the clear view: 195 px across, and (844 − 90 − 330) / 2 = 212 px upwards.
 */
const clear = {x: PHONE.width / 2, y: (PHONE.height - PHONE.insets.top - PHONE.insets.bottom) / 2};

function expectInView(frame: CameraFrame | null | undefined, ...places: LatLng[]) {
  for (const place of places) {
    // A missing frame gives NaN, which fails both comparisons.
    const {x, y} = frame ? drawn(frame, place) : {x: Number.NaN, y: Number.NaN};
    expect(Math.abs(x)).toBeLessThan(clear.x);
    expect(Math.abs(y)).toBeLessThan(clear.y);
  }
}

describe('car and pickup as a pair', () => {
  test('need a little distance, and then come as close as the view allows', () => {
    expect(passengerPairFraming({pose: CAR, target: away(7.9), ...PHONE})).toBeNull();
    expect(passengerPairFraming({pose: CAR, target: away(8.01), ...PHONE})?.zoom).toBe(18.3);
  });

  test('a flatter view may step back further', () => {
    const target = away(420);
    // Tilted by 58° the 389 m along the view shrink to 206 m, which would still need a zoom below
    // the floor of 16.4; without tilt the floor gives way.
    expect(passengerPairFraming({pose: CAR, target, ...PHONE})?.zoom).toBe(16.4);
    const flat = passengerPairFraming({pose: CAR, target, ...PHONE, pitch: 0});
    expect(flat?.pitch).toBe(0);
    expect(flat?.zoom).toBeLessThan(16.4);
  });

  test('stay in the view that follows the car, unless the pickup lies behind it', () => {
    const camera = (target: LatLng) => passengerPickupCamera({follow: FOLLOW, pose: CAR, target, ...PHONE});
    // Too near, behind the car and too far: each brings another factor of the weight to 0.
    expect(camera(away(11.9))).toBeNull();
    expect(camera(away(150, 180))).toBeNull();
    expect(camera(away(721))).toBeNull();
    // 40° to turn, past the pickup by 22°
    const target = away(150, FOLLOW.bearing + 40 + 22);
    // The pair looks 22° to the left of the pickup, at −8 + 62 − 22 = 32°, and a turn of less than
    // 55° at 150 m has full weight.
    expect(camera(target)?.bearing).toBeCloseTo(FOLLOW.bearing + 40, 6);
    expectInView(camera(target), CAR, target);
  });
});

describe('the approach', () => {
  const approach = (target: LatLng, more = {}) =>
    passengerApproachCamera({follow: FOLLOW, pose: CAR, target, ...PHONE, ...more});

  test.each([
    [429, 'pair', 0],
    [575, 'overview', 0.5],
    [721, 'overview', 1],
  ])('at %d m it is a %s with an overview share of %d', (metres, framing, far) => {
    expect(approach(away(metres))).toMatchObject({framing, far: expect.closeTo(far, 3)});
  });

  test('shows car, pickup and the bends of the road, however far', () => {
    for (const metres of [800, 1500, 4000]) {
      const [target, bend] = [away(metres, 70), away(metres * 0.8, 20)];
      // Counting it would stretch the frame to longitude 0, latitude 0.
      const route = [bend.lng, bend.lat, 0, 0]; // the second is not counted
      expectInView(approach(target, {route, routeCount: 1})?.options, CAR, target, bend);
    }
  });

  test('grows flatter with the distance, and never beyond what the map shows', () => {
    const pitch = (metres: number, more = {}) =>
      passengerApproachOverview({pose: CAR, target: away(metres), ...PHONE, ...more})?.pitch;
    // The share runs smoothly from 430 to 1500 m: at 1000 m it is 0.549, so the pitch is 58 − 18 ×
    // 0.549 = 48.1.
    expect([430, 575, 1000, 1500, 3000].map(metres => Math.round((pitch(metres) ?? 0) * 10) / 10)).toEqual([
      58, 57.1, 48.1, 40, 40,
    ]);
    expect(pitch(1000, {maxPitch: 0})).toBe(0);
    expect(pitch(1000, {pitchLimit: () => 30})).toBe(30);
  });

  test('a pickup too far for the widest view leaves the car in it', () => {
    expectInView(approach(away(40_000), {minZoom: 14})?.options, CAR);
  });

  test('the whole way in is one movement', () => {
    let last: CameraFrame | null = null;
    for (let metres = 1200; metres > 5; metres--) {
      // Where no approach view applies the following camera stands in, so the last handover is
      // measured too.
      const frame: CameraFrame = approach(away(metres, 20))?.options ?? FOLLOW;
      if (last) {
        expect(Math.abs(frame.zoom - last.zoom)).toBeLessThan(0.06);
        expect(Math.abs(wrappedDifference(frame.bearing, last.bearing))).toBeLessThan(1.5);
        expect(
          Math.hypot(drawn(frame, CAR).x - drawn(last, CAR).x, drawn(frame, CAR).y - drawn(last, CAR).y),
        ).toBeLessThan(12);
      }
      last = frame;
    }
  });

  test('a frame that has lost the car is moved back until it shows it again', () => {
    const aside = away(400, 90);
    // At zoom 17 the car is some 900 px left of the middle, far past the 195 px of half the width.
    // The call changes the centre of this copy in place.
    const frame = {...FOLLOW, zoom: 17, center: [aside.lng, aside.lat] as [number, number]};
    keepApproachCarVisible(frame, CAR, PHONE.width, PHONE.height);
    expectInView(frame, CAR);
  });
});

test('only a far car is drawn larger, by the share of the overview', () => {
  const scale = (zoom: number, weight: number) => passengerOverviewVehicleScale(1.65, {zoom, latitude: 42.14, weight});
  expect(scale(14, 0)).toBe(1.65);
  // Zoom 14 shows about 0.2827 px per metre, and 4.5 / 0.2827 = 15.92. At zoom 18, 16 times
  // larger, the quotient is below 1.65 and the given scale stays.
  expect(scale(14, 1)).toBeCloseTo(15.92, 1);
  expect(scale(14, 0.5)).toBeCloseTo((1.65 + 15.92) / 2, 1);
  expect(scale(18, 1)).toBe(1.65);
});

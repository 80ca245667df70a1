/*
 * Checks the frame that shows a driver the car and the pickup together, the share of it that is
 * left after driving off, and the tilted fit beneath. In the frame tests the pickup lies due north
 * of a camera looking north, so the distance does most of the deciding. Options such as an offer
 * or a tilt limit are laid over one base call.
 */
import {expect, test} from 'vitest';
import type {CameraFrame} from '../types.ts';
import {driverFrameShare, driverPickupFrame} from './camera-driver.ts';
import {fitGroundBox} from './ground-fit.ts';

const CAR = {lat: 42.14, lng: 24.75};
const ahead = (metres: number) => ({lat: CAR.lat + metres / 111_320, lng: CAR.lng});
const FOLLOW: CameraFrame = {
  center: [CAR.lng, CAR.lat],
  bearing: 0,
  zoom: 18.15,
  pitch: 60,
  padding: {top: 60, bottom: 0, left: 0, right: 0},
};
const frame = (metres: number, more = {}) =>
  driverPickupFrame({follow: FOLLOW, pose: CAR, target: ahead(metres), width: 800, height: 600, ...more});

test('the frame gives way to the following camera close to the pickup', () => {
  expect(frame(139.9)).toBeNull();
  expect(frame(139, {offer: true})).not.toBeNull();
  expect(frame(7, {offer: true})).toBeNull();
  const whole = frame(220);
  expect(whole?.zoom).toBeLessThanOrEqual(17);
  // At 180 m the weight is smoothUnit(40 / 80) = 0.5. The blend goes half the way in 2^−zoom, the
  // ground per pixel, and not in the zoom itself.
  const half = frame(180);
  const full = frame(180, {offer: true});
  const spread = (zoom = 0) => 2 ** -zoom;
  expect(spread(half?.zoom)).toBeCloseTo((spread(full?.zoom) + spread(FOLLOW.zoom)) / 2, 12);
  expect(frame(300, {width: 0})).toBeNull();
});

test('a pickup beyond the widest view leaves the car at its lower edge', () => {
  const wide = frame(60_000, {offer: true});
  expect(wide?.zoom).toBeCloseTo(12.5, 9);
  expect(wide?.center[1]).toBeGreaterThan(CAR.lat);
});

test('a wide view is fitted with the tilt that the map will show', () => {
  expect(frame(3000, {offer: true, pitchLimit: () => 20})?.pitch).toBe(20);
});

test('the frame fades within 0.9 s of driving off', () => {
  // With 550 the release was 450 ms ago, half of 900; a release time later than now leaves the
  // frame whole.
  expect([undefined, 2000, 1000, 550, 100].map(at => driverFrameShare(at, 1000))).toEqual([1, 1, 1, 0.5, 0]);
});

test('fitted ground has equal room above and below', () => {
  const view = {pitch: 50, focal: 824, halfWidth: 300, top: 200, bottom: 200, scaleCap: 1};
  const {scale, centreForward, centreRight} = fitGroundBox(
    {minRight: -20, maxRight: 60, minForward: 0, maxForward: 100},
    view,
  );
  const tilt = (50 * Math.PI) / 180;
  // Far ground shrinks and near ground grows in a tilted view, so the centre has to lie at about
  // 47.7 m, not 50, for both edges to be equally far from it.
  const y = (metres: number) => {
    const u = (metres - centreForward) * scale;
    return (u * Math.cos(tilt) * 824) / (824 + u * Math.sin(tilt));
  };
  expect(scale).toBe(1);
  expect(centreRight).toBe(20);
  expect(y(100)).toBeCloseTo(-y(0), 4);
});

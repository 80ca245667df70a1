/*
 * Checks the simulated drive and the simulated receiver against each other on one small route. The
 * first test samples the true motion every half second, then compares the readings with the true
 * place at the same moments. The second shows that the readings do not depend on how often
 * somebody asks. Drives start at clock second 0, so clock seconds and seconds of the drive are the
 * same number here.
 */
import {expect, test} from 'vitest';
import type {CityRoute} from '../city/city.ts';
import {type Drive, lasting, metres, onRoad} from './drive.ts';
import {paceOf} from './pace.ts';
import {type Reading, Receiver} from './receiver.ts';

/** Three kilometres north with two lights, a tunnel, and a right turn into a side street at the end. */
const route: CityRoute = {
  geometry: [
    [42.14, 24.75],
    [42.149, 24.75],
    [42.158, 24.75],
    [42.167, 24.75],
    [42.167, 24.755],
  ],
  times_s: [0, 110, 220, 320, 380],
  distance_m: 3412,
  duration_s: 380,
  signals: [
    {lat: 42.149, lng: 24.75},
    {lat: 42.158, lng: 24.75},
  ],
  tunnels: [[230, 290]],
};

function listen(drive: Drive, seed: number, step = 0.1): Reading[] {
  const receiver = new Receiver(drive, seed);
  const readings: Reading[] = [];
  // Goes on for a minute after the arrival, so readings of the standing car are included.
  for (let seconds = 0; seconds < lasting(drive) + 60; seconds += step) {
    const reading = receiver.read(seconds);
    if (reading) readings.push(reading);
  }
  return readings;
}

test.each([1, 2, 3, 4, 5])('the car of drive %i moves as cars do and is read as phones read', seed => {
  const drive: Drive = {route, since: 0, pace: paceOf(route, seed)};
  let speed = 0;
  let before = onRoad(drive, 0);
  for (let seconds = 0.5; seconds < lasting(drive); seconds += 0.5) {
    const car = onRoad(drive, seconds);
    expect(Math.abs(car.speed - speed)).toBeLessThan(2); // nobody is thrown through the windscreen
    // 7.5 m in half a second is 15 m/s, or 54 km/h.
    expect(metres([before.lat, before.lng], [car.lat, car.lng])).toBeLessThan(7.5);
    expect(car.left_s).toBeLessThanOrEqual(before.left_s);
    speed = car.speed;
    before = car;
  }

  const readings = listen(drive, seed);
  expect(listen(drive, seed)).toEqual(readings);
  // `slice(1)` shifts the index by one, so `readings[i]` is the reading before the one whose `at`
  // is taken.
  const waits = readings.slice(1).map(({at}, i) => at - (readings[i]?.at ?? 0));
  expect(Math.min(...waits)).toBeGreaterThanOrEqual(2);
  expect(waits.filter(wait => wait <= 5).length).toBeGreaterThan(waits.length * 0.8);
  expect(Math.max(...waits)).toBeGreaterThan(40); // the tunnel
  const off = readings.map(({at, lat, lng}) => {
    const car = onRoad(drive, at);
    return metres([car.lat, car.lng], [lat, lng]);
  });
  // The receiver cuts its error off at 30 m; the half metre leaves room for the conversion to
  // degrees and back.
  expect(Math.max(...off)).toBeLessThan(30.5);
  expect(Math.max(...off)).toBeGreaterThan(8);
});

test('one who asks seldom hears the same newest reading', () => {
  const drive: Drive = {route, since: 0, pace: paceOf(route, 1)};
  const all = listen(drive, 1);
  expect(new Receiver(drive, 1).read(200)).toEqual(all.findLast(({at}) => at <= 200));
});

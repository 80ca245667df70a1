/*
 * Drives the car's phases by hand, without a camera or a clock. Each step passes some ms and then
 * reads the pose, and that reading matters: a departure takes the door and light it starts from
 * out of the pose shown last.
 */
import {expect, test, vi} from 'vitest';
import {Choreography} from './choreography.ts';

function play(arrive = false) {
  const begun = vi.fn();
  const car = new Choreography(arrive, begun);
  const after = (ms: number) => {
    car.pass(ms);
    return car.show();
  };
  return {car, begun, after};
}

test('a car that rolls in opens its door when it has come, whatever was asked for meanwhile', () => {
  const {car, after} = play(true);
  after(400);
  car.ask('approach');
  car.ask('boarding');
  expect(car.phase).toBe('arriving');
  expect(after(1350).done).toBe(true);
  car.endArrival();
  expect(car.phase).toBe('boarding');
  expect(after(5000).door).toBe(1);
});

test('a departure interrupts everything, and closes the door from where it is', () => {
  const {car, begun, after} = play();
  car.ask('boarding');
  // 1100 ms is the middle of the door's span from 500 to 1700, where the easing gives 0.5.
  const {door} = after(1100);
  expect(door).toBeGreaterThan(0.2);
  expect(door).toBeLessThan(0.8);
  car.ask('departing');
  expect(after(0).door).toBeCloseTo(door);
  car.ask('departing');
  car.ask('nonsense');
  // One for boarding and one for departing; the repeated and the unknown wish begin nothing.
  expect(begun).toHaveBeenCalledTimes(2);

  const rolling = play(true);
  rolling.after(500);
  rolling.car.ask('departing');
  expect(rolling.car.phase).toBe('departing');
  expect(rolling.after(0)).toMatchObject({door: 0, light: 0});
});

test('a held departure rests with its door shut until it is let go', () => {
  const {car, after} = play();
  car.ask('departing');
  car.held = true;
  expect(after(60_000)).toMatchObject({door: 0, travel: 0, lift: 0, done: false});
  car.held = false;
  expect(after(1700).done).toBe(true);
});

import {expect, test} from 'vitest';
import {PassengerRidePresentation} from './ride-presentation.ts';

const driver = {id: 'd_1'};

function shown(...steps: [status: string, version: number, id?: unknown][]) {
  const presentation = new PassengerRidePresentation();
  let now = 0;
  for (const [status, version, id = 7] of steps) {
    now += 100;
    presentation.setRide({id: id as string, driver, status, version}, now);
  }
  return {presentation, kind: presentation.sample(now + 10).kind};
}

test.each([
  [
    'an arrival',
    [
      ['assigned', 1],
      ['waiting', 2],
    ],
    'arrival',
  ],
  [
    'a departure',
    [
      ['waiting', 1],
      ['in_progress', 2],
    ],
    'boarding',
  ],
  ['a ride that was waiting when it was opened', [['waiting', 1]], null],
  [
    'the same record again',
    [
      ['assigned', 1],
      ['waiting', 2],
      ['waiting', 2],
    ],
    'arrival',
  ],
  [
    'a late older record',
    [
      ['assigned', 1],
      ['waiting', 3],
      ['assigned', 2],
    ],
    'arrival',
  ],
  [
    'an id as number and as text',
    [
      ['assigned', 1, 7],
      ['waiting', 2, '7'],
    ],
    'arrival',
  ],
  [
    'another ride',
    [
      ['assigned', 1, 7],
      ['waiting', 2, 8],
    ],
    null,
  ],
] as [string, [string, number, unknown?][], string | null][])('%s', (_, steps, kind) => {
  expect(shown(...steps).kind).toBe(kind);
});

test('runs once through its time, and nobody boards a car that drives', () => {
  const arrival = shown(['assigned', 1], ['waiting', 2]).presentation;
  expect(arrival.sample(800).progress).toBeCloseTo(0.5);
  expect(arrival.sample(500).progress).toBeCloseTo(0.5); // a late frame
  expect(arrival.sample(1400)).toEqual({kind: null, progress: 0, active: false});

  const boarding = shown(['waiting', 1], ['in_progress', 2]).presentation;
  expect(boarding.sample(300, {speed: 3}).active).toBe(false);
  expect(boarding.sample(300).active).toBe(false);
});

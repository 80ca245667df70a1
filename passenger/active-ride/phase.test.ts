/*
 * Checks which moments a series of records brings out of `acceptPhase`. `moments` plays the steps
 * in order and carries the accepted phase from one to the next, as the panel does; the table pairs
 * each series with one expected answer per step, null where nothing happened.
 */
import {expect, test} from 'vitest';
import type {RideRecord, RideStatus} from '../../shared/records.ts';
import {acceptPhase, type PresentationRide} from './phase.ts';

type Step = [status: RideStatus, version?: number, driver?: string];

function moments(steps: Step[]): (string | null)[] {
  let presented: PresentationRide | null = null;
  return steps.map(([status, version, driver = 'd1']) => {
    // The cast admits a record with just the fields that `acceptPhase` reads, and a version that
    // may be undefined.
    const record = {id: 'r1', status, version, driver: {id: driver}} as RideRecord;
    const step = acceptPhase(presented, record);
    presented = step.presented;
    return step.moment;
  });
}

// In the case that keeps the last known version, 4 survives the record without one, so `waiting`
// at 4 is a repeat and 5 brings the arrival.
test.each<[string, Step[], (string | null)[]]>([
  [
    'each moment comes once',
    [
      ['assigned', 3],
      ['waiting', 4],
      ['waiting', 4],
      ['waiting', 5],
      ['in_progress', 6],
    ],
    [null, 'arrival', null, null, 'boarding'],
  ],
  [
    'a late record brings no moment back, and none after it',
    [
      ['waiting', 5],
      ['assigned', 4],
      ['waiting', 6],
    ],
    [null, null, null],
  ],
  [
    'a newer record with an earlier phase counts as little',
    [
      ['waiting', 5],
      ['assigned', 6],
      ['waiting', 7],
    ],
    [null, null, null],
  ],
  [
    'without versions the order of the phases decides',
    [['assigned'], ['waiting'], ['assigned'], ['waiting'], ['in_progress']],
    [null, 'arrival', null, null, 'boarding'],
  ],
  [
    'a record without a version keeps the last one known',
    [['assigned', 4], ['assigned'], ['waiting', 4], ['waiting', 5]],
    [null, null, null, 'arrival'],
  ],
  [
    'another driver begins anew',
    [
      ['assigned', 4],
      ['waiting', 5, 'd2'],
      ['in_progress', 6, 'd2'],
    ],
    [null, null, 'boarding'],
  ],
])('%s', (_, steps, expected) => {
  expect(moments(steps)).toEqual(expected);
});

/*
 * Runs the two waits, soon() and inTime(), to their limit of 50 ms on fake timers and compares
 * what they come to.
 */
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {inTime, LOST, soon} from './in-time.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const never = new Promise<string>(() => {});
const failed = () => Promise.reject(new Error('refused'));

test.each([
  ['an answer', () => soon(Promise.resolve('here'), 50), 'here'],
  ['no answer, for whoever goes on without it', () => soon(never, 50), null],
  ['no answer, for whoever needs it', () => inTime(never, 50), new Error(LOST)],
  ['a failure, for whoever goes on without it', () => soon(failed(), 50), new Error('refused')],
  ['a failure, for whoever needs the answer', () => inTime(failed(), 50), new Error('refused')],
])('%s is told by the deadline, and no timer stays', async (_, wait, outcome) => {
  // The catch is attached before the clock moves, so a rejection does not go unhandled and errors
  // can be compared like answers.
  const told = wait().catch((failure: Error) => failure);
  await vi.advanceTimersByTimeAsync(50);
  expect(await told).toEqual(outcome);
  expect(vi.getTimerCount()).toBe(0);
});

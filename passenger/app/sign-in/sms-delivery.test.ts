/*
 * Runs the follower of an SMS code on fake timers, with a fake `post` and `paint`, and reads the
 * outcome from `snapshot`. The tests start a code, move the clock and look at the countdown, the
 * status or the number of checks asked. No clock is passed in, so the module's default has to
 * follow the fake timers.
 */
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {createPassengerOtpDelivery, type OtpAnswer} from './sms-delivery.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const QUEUED: OtpAnswer = {challenge_id: 'c', delivery_status: 'queued', expires_in_s: 300, resend_after_s: 30};

function setUp(status: () => Promise<unknown> = async () => ({})) {
  const device = {visible: true};
  const post = vi.fn((_path: string, _body: object, _options: {signal: AbortSignal}) => status());
  const paint = vi.fn();
  return {delivery: createPassengerOtpDelivery({post, paint, visible: () => device.visible}), device, post, paint};
}

test('a code without times of its own lives 300 s and can be replaced after 90 s', async () => {
  const {delivery} = setUp();
  delivery.start('0888', {});
  expect(delivery.snapshot()?.resend_after_s).toBe(90);
  // The tick at 299 s still finds the code alive; the one at 300 s expires it and, with both
  // countdowns over, arms no further timer.
  await vi.advanceTimersByTimeAsync(299_000);
  expect(delivery.snapshot()?.delivery_status).toBe('submitted');
  await vi.advanceTimersByTimeAsync(1000);
  expect(delivery.snapshot()?.delivery_status).toBe('expired');
  expect(vi.getTimerCount()).toBe(0);
});

test('a status is asked for every 2 s while the passenger looks, until the SMS has gone out', async () => {
  let status = 'queued';
  const {delivery, device, post} = setUp(async () => ({delivery_status: status}));
  delivery.start('0888', QUEUED);
  await vi.advanceTimersByTimeAsync(4000);
  expect(post).toHaveBeenCalledTimes(2);
  device.visible = false;
  await vi.advanceTimersByTimeAsync(4000);
  expect(post).toHaveBeenCalledTimes(2);
  device.visible = true;
  status = 'submitted';
  // Checks ran at 2 s and 4 s, and none while hidden. The tick at 9 s asks the third, whose answer
  // `submitted` ends the asking.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(post).toHaveBeenCalledTimes(3);
});

test('a check can shorten the life of a code and never lengthen it', async () => {
  let expires_in_s = 900;
  const {delivery} = setUp(async () => ({delivery_status: 'queued', expires_in_s}));
  delivery.start('0888', QUEUED);
  // The check at 2 s would move the end to 902 s, so the earlier 300 s stands; the one at 4 s
  // brings it down to 14 s.
  await vi.advanceTimersByTimeAsync(3000);
  const before = delivery.snapshot()?.expiresAt;
  expires_in_s = 10;
  await vi.advanceTimersByTimeAsync(2000);
  expect(delivery.snapshot()?.expiresAt).toBeLessThan(before ?? 0);
});

test('a check that hangs is given up after 6 s; one of an earlier code changes nothing', async () => {
  const answers: ((answer: object) => void)[] = [];
  const {delivery, post} = setUp(() => new Promise(answer => answers.push(answer)));
  delivery.start('0888', QUEUED);
  // The check begins at 2 s, so the tick at 8 s finds its 6 s used up.
  await vi.advanceTimersByTimeAsync(8000);
  expect(post.mock.calls[0]?.[2].signal.aborted).toBe(true);
  expect(delivery.snapshot()?.network).toBe(true);

  delivery.start('0888', QUEUED);
  // The first code's answer arrives while the second is followed, and is dropped because the
  // challenge is another object by now.
  answers[0]?.({delivery_status: 'failed'});
  await vi.advanceTimersByTimeAsync(0);
  expect(delivery.snapshot()).toMatchObject({delivery_status: 'queued', network: false});
});

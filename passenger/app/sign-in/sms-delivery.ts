/*
 * Keeps at most one SMS code and turns the server's answers about it into snapshots for painting.
 * `start` replaces the code and `arm` keeps a single one-second timer going; a `tick` expires the
 * code, gives up a slow check, paints, and may ask for the status again. An answer counts only
 * while its challenge object is still the current one. Times are milliseconds on the scale of
 * `now`, and the server's seconds are converted on arrival.
 */
import type {DeliveryStatus} from '../../../shared/records.ts';
import {steadyNow} from '../../../shared/steady-clock.ts';

export interface OtpAnswer {
  challenge_id?: string;
  delivery_status?: DeliveryStatus;
  dev_code?: string | null;
  expires_in_s?: number;
  resend_after_s?: number;
}

interface Challenge {
  phone: string;
  challenge_id: string | undefined;
  delivery_status: string;
  dev_code: string | null;
  expiresAt: number;
  resendAt: number;
  nextCheck: number;
  /** The last status check failed or is taking too long. */
  network: boolean;
}

export type OtpSnapshot = Challenge & {resend_after_s: number};

interface OtpDeliveryOptions {
  post(path: string, body: object, options: {signal: AbortSignal}): Promise<unknown>;
  paint(snapshot: OtpSnapshot): void;
  visible(): boolean;
  now?(): number;
  schedule?(work: () => void, ms: number): unknown;
  cancel?(handle: unknown): void;
}

const CHECK = {every: 2000, limit: 6000}; // ms
const REPORTED: ReadonlySet<unknown> = new Set(['queued', 'submitted', 'failed', 'expired', 'unknown']);

/** Follows one SMS code: its countdowns, and whether it has gone out, which is asked only while the passenger looks. */
export function createPassengerOtpDelivery({
  post,
  paint,
  visible,
  now = steadyNow,
  schedule = (work, ms) => setTimeout(work, ms),
  cancel = handle => clearTimeout(handle as ReturnType<typeof setTimeout>),
}: OtpDeliveryOptions) {
  let challenge: Challenge | null = null;
  let timer: unknown = null;
  let check: {abort: AbortController; began: number} | null = null;

  function snapshot(): OtpSnapshot | null {
    // Rounded up, so 200 ms left still reads 1, and 0 means that a new code may be asked for now.
    return challenge && {...challenge, resend_after_s: Math.max(0, Math.ceil((challenge.resendAt - now()) / 1000))};
  }

  function report() {
    const present = snapshot();
    if (present && visible()) paint(present);
  }

  function arm() {
    if (timer !== null) cancel(timer);
    timer = null;
    if (!challenge) return;
    const {delivery_status, expiresAt, resendAt} = challenge;
    // Ticks go on while a status is awaited or a countdown runs: a submitted code with 300 s of
    // life and 90 s to the next one ticks until 300 s.
    if (delivery_status === 'queued' || Math.max(expiresAt, resendAt) > now()) timer = schedule(tick, 1000);
  }

  function tick() {
    timer = null;
    if (!challenge) return;
    if (now() >= challenge.expiresAt) challenge.delivery_status = 'expired';
    if (check && now() - check.began >= CHECK.limit) {
      // Marked here as well as in the catch of `ask`, so the report of this very tick shows it.
      challenge.network = true;
      check.abort.abort();
    }
    report();
    if (challenge.delivery_status === 'queued' && visible() && !check && now() >= challenge.nextCheck) {
      void ask(challenge);
    }
    arm();
  }

  async function ask(asked: Challenge) {
    const mine = {abort: new AbortController(), began: now()};
    check = mine;
    try {
      const {phone, challenge_id} = asked;
      const answer = await post('/api/auth/otp-status', {phone, challenge_id}, {signal: mine.abort.signal});
      // An answer can still come in after the abort or the expiry. Taking it would let a late
      // `queued` revive an expired code.
      const late = now() - mine.began >= CHECK.limit || now() >= asked.expiresAt;
      if (challenge !== asked || late) return;
      take(asked, (answer ?? {}) as OtpAnswer);
      report();
    } catch {
      if (challenge !== asked) return;
      asked.network = true;
      report();
    } finally {
      // A `stop` and a new `start` may have let another check take this place, and that one must
      // stay.
      if (check === mine) check = null;
      if (challenge === asked) {
        // Counted from the end of the check: asked at 2 s and answered at 5 s, the next is due at
        // 7 s.
        asked.nextCheck = now() + CHECK.every;
        arm();
      }
    }
  }

  function take(asked: Challenge, {delivery_status, expires_in_s, resend_after_s}: OtpAnswer) {
    asked.network = false;
    if (delivery_status && REPORTED.has(delivery_status)) asked.delivery_status = delivery_status;
    // The end can only move closer: with 300 s left, an answer of 900 changes nothing. The time
    // for a new code, below, may move either way.
    if (Number.isFinite(expires_in_s)) asked.expiresAt = Math.min(asked.expiresAt, after(expires_in_s, 0));
    if (Number.isFinite(resend_after_s)) asked.resendAt = after(resend_after_s, 0);
  }

  // Negative seconds count as zero, and `usual` steps in just for a missing value.
  const after = (seconds: number | undefined, usual: number) => now() + Math.max(0, seconds ?? usual) * 1000;

  function stop() {
    // Cleared first, so the request aborted next finds its challenge gone and paints nothing.
    challenge = null;
    check?.abort.abort();
    check = null;
    arm();
  }

  return {
    start(phone: string, answer: OtpAnswer | null) {
      stop();
      challenge = {
        phone,
        challenge_id: answer?.challenge_id,
        delivery_status: answer?.delivery_status ?? 'submitted',
        dev_code: answer?.dev_code ?? null,
        expiresAt: after(answer?.expires_in_s, 300),
        resendAt: after(answer?.resend_after_s, 90),
        nextCheck: now() + CHECK.every,
        network: false,
      };
      report();
      arm();
    },
    stop,
    snapshot,
    refresh() {
      report();
      // A running timer is left alone, or frequent refreshes would keep pushing the next tick
      // away.
      if (timer === null) arm();
    },
    fail(status: 'failed' | 'expired' | 'unknown') {
      if (!challenge) return;
      challenge.delivery_status = status;
      report();
    },
  };
}

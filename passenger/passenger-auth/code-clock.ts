import {type Attempts, createAttempts, type Timers} from './attempts.ts';
import {isVerification} from './flow-state.ts';
import type {Progress} from './progress.ts';
import {SAY} from './refusals.ts';
import {type Answer, deliveryIn} from './server-answer.ts';

const POLL = {every: 3000, limit: 6000}; // ms

interface CodeClockOptions extends Timers {
  progress: Progress;
  /** The passenger's own requests, which come first. */
  steps: Attempts;
  /** Asks the server how the SMS is doing. */
  askDelivery(flowToken: string | null, signal: AbortSignal): Promise<Answer | null>;
  getSessionIdentity(): string | null;
  visible(): boolean;
  now(): number;
  report(reason?: 'clock'): void;
  /** The flow's time is over. */
  giveUp(message: string): void;
}

/** Counts each second while a code is on its way or may be used, and follows the delivery of an SMS. */
export function createCodeClock({
  progress: {state, held, hearOfDelivery},
  steps,
  askDelivery,
  getSessionIdentity,
  visible,
  now,
  report,
  giveUp,
  schedule,
  cancel,
}: CodeClockOptions) {
  let clock: unknown = null;
  let nextPoll = 0;
  const polls = createAttempts({
    schedule,
    cancel,
    limit: POLL.limit,
    owner: () => [steps.turn, getSessionIdentity(), held.flowToken].join(' '),
  });

  function arm() {
    disarm();
    const counting = state.resendAt > now() || state.codeExpiresAt > now() || state.deliveryStatus === 'queued';
    if (held.flowToken && isVerification(state.step) && counting) clock = schedule(tick, 1000);
  }

  function disarm() {
    if (clock !== null) cancel(clock);
    clock = null;
  }

  function tick() {
    clock = null;
    if (!held.flowToken) return;
    if (now() >= state.flowExpiresAt && state.purpose !== 'email_signin') {
      giveUp(SAY.startOver);
      return;
    }
    if (now() >= state.codeExpiresAt) hearOfDelivery('expired', null);
    report('clock');
    void poll();
    arm();
  }

  async function poll() {
    const due = state.step === 'phone_verification' && state.deliveryStatus === 'queued' && now() >= nextPoll;
    if (!due || polls.running || steps.running || steps.settling || !visible()) return;
    if (!held.flowToken || now() >= state.flowExpiresAt) {
      giveUp(SAY.startOver);
      return;
    }

    nextPoll = now() + POLL.every;
    const attempt = polls.begin();
    try {
      const answer = await attempt.wait(() => askDelivery(held.flowToken, attempt.signal));
      if (!attempt.stands() || state.step !== 'phone_verification') return;
      hearOfDelivery(...deliveryIn(answer, now()));
      report();
    } catch {
      // the next poll asks again
    } finally {
      attempt.end();
    }
  }

  return {
    arm,
    disarm,
    /** The form is seen again. */
    wake() {
      void poll();
      arm();
    },
    stop() {
      disarm();
      polls.stop();
    },
  };
}

/*
 * Turns the unchecked members of a server's answer into typed values. The readers of steps, flows,
 * sessions and profiles throw words for the passenger when something essential is wrong, while
 * those of codes and deliveries fall back to 'unknown' or null. Lives given in seconds become
 * points in time in milliseconds, counted from the caller's now.
 */
import type {DeliveryStatus, ServerStep, SessionGrant, StepAnswer} from '../../shared/records.ts';
import {type GoogleProfile, isOpaqueToken} from './flow-state.ts';
import {text} from './input.ts';
import {SAY} from './refusals.ts';

/** Any answer of the sign-in paths. Its members are checked by the readers below. */
export type Answer = {[member in keyof (Omit<StepAnswer, 'step'> & SessionGrant)]?: unknown} & {step?: unknown};

/** The server's flow goes on for whoever holds its token, until then. */
export interface FlowTicket {
  token: string;
  expiresAt: number;
}

export interface CodeSent {
  deliveryStatus: DeliveryStatus;
  deliveryMessage: string;
  devCode: string | null;
  /** Left out where the answer doesn't say. */
  resendAt?: number;
  codeExpiresAt?: number;
}

const SERVER_STEPS: ReadonlySet<unknown> = new Set<ServerStep>([
  'password',
  'registration',
  'phone_verification',
  'email_verification',
  'reset_password',
  'google_registration',
  'google_redirect',
  'guest',
  'local_login',
  'local_register',
  'email_login',
  'email_registration',
]);

const DELIVERIES: ReadonlySet<unknown> = new Set<DeliveryStatus>([
  'queued',
  'submitted',
  'failed',
  'expired',
  'unknown',
  'requested',
]);

const FLOW_LIFE = 1800; // s, at most

/**
 * Null means that no usable number was given, which the readers keep apart from zero.
 */
const milliseconds = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value * 1000 : null);

export function stepIn({step}: Answer): ServerStep {
  if (!SERVER_STEPS.has(step)) throw new Error(SAY.stuck);
  return step as ServerStep;
}

export function flowIn(answer: Answer, now: number): FlowTicket {
  // The flow's own life goes first, and the general one counts only where it is missing. With 900,
  // the flow ends at now + 900000; exactly 1800 still passes, 1801 is refused.
  const life = milliseconds(answer.flow_expires_in_s ?? answer.expires_in_s);
  if (!isOpaqueToken(answer.flow_token) || life === null || life <= 0 || life > FLOW_LIFE * 1000) {
    throw new Error(SAY.unconfirmed);
  }
  return {token: answer.flow_token, expiresAt: now + life};
}

export function sessionIn(answer: Answer): SessionGrant {
  const {access_token, refresh_token} = answer;
  const user = answer.user as Partial<SessionGrant['user']> | undefined;
  // Tokens and user id must all be strings with something in them, and the role must fit. The
  // answer itself is then returned, not a copy.
  const whole = [access_token, refresh_token, user?.id].every(part => typeof part === 'string' && part !== '');
  if (!whole || user?.role !== 'passenger') throw new Error(SAY.unconfirmed);
  return answer as unknown as SessionGrant;
}

export function profileIn(answer: Answer): GoogleProfile {
  const {email, email_proof} = answer;
  if (typeof email !== 'string' || email.length > 254 || (email_proof !== 'google' && email_proof !== 'email_code')) {
    throw new Error('Google профилът не е потвърден. Опитай отново.');
  }
  return {
    email,
    email_proof,
    first_name: text(answer.first_name).slice(0, 100),
    last_name: text(answer.last_name).slice(0, 100),
    registration_available: answer.registration_available === true,
    registration_unavailable_reason: text(answer.registration_unavailable_reason),
  };
}

/**
 * At now = 1000, a resend_after_s of 30 gives resendAt 31000, and a negative one gives 1000. A
 * missing time is left out altogether, so that sendCode keeps the one it has.
 */
export function codeIn(answer: Answer, now: number, status: unknown = answer.delivery_status): CodeSent {
  const resend = milliseconds(answer.resend_after_s);
  const life = milliseconds(answer.expires_in_s);
  return {
    deliveryStatus: DELIVERIES.has(status) ? (status as DeliveryStatus) : 'unknown',
    deliveryMessage: (text(answer.delivery_message) || text(answer.message)).slice(0, 300),
    devCode: typeof answer.dev_code === 'string' ? answer.dev_code : null,
    ...(resend !== null && {resendAt: now + Math.max(0, resend)}),
    ...(life !== null && {codeExpiresAt: now + Math.max(0, life)}),
  };
}

/** What the server says of an SMS under way; null for what it leaves out. */
export function deliveryIn(
  answer: Answer | null,
  now: number,
): [status: DeliveryStatus | null, expiresAt: number | null] {
  const {delivery_status: status, expires_in_s} = answer ?? {};
  const life = milliseconds(expires_in_s);
  // Here 'requested' counts as no news, so it can't replace a status that has come further.
  const told = DELIVERIES.has(status) && status !== 'requested';
  // A negative life isn't raised to zero here: it gives a time already past, which hearOfDelivery
  // takes as the earlier end.
  return [told ? (status as DeliveryStatus) : null, life === null ? null : now + life];
}

/*
 * Lets a session begin only when its grant fits the expected mode, and throws the caller's refusal
 * otherwise. The comparisons are strict, so a grant that leaves out a flag or the phone is turned
 * away too.
 */
import type {SessionGrant} from '../../../shared/records.ts';
import type {FlowCore} from '../flow-core.ts';
import type {Answer} from '../server-answer.ts';

/** Accounts without a confirmed phone or e-mail: the grant must not claim more than that. */
export function enterUnverified(
  enter: FlowCore['enter'],
  answer: Answer | null,
  mode: 'guest' | 'local_password',
  refusal: string,
) {
  const {auth_mode, user, verification} = (answer ?? {}) as Partial<SessionGrant>;
  const asExpected =
    auth_mode === mode &&
    user?.is_guest === true &&
    user.phone === null &&
    (mode === 'guest' || (user.local_account === true && user.role === 'passenger')) &&
    verification?.phone_verified === false &&
    verification.email_verified === false;
  if (!answer || !asExpected) throw new Error(refusal);
  enter(answer);
}

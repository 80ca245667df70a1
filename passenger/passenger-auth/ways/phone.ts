/*
 * Takes a passenger from a phone number to a session. submitPhone tries a direct login and
 * otherwise starts a flow, whose answer names the next step; the other methods serve the steps
 * that follow with a password, a code or a new password. The step and purpose in the shared state
 * choose the endpoint, and codes of an e-mail sign-in go to the e-mail way, which checks their
 * expiry and adds the address.
 */
import {BASE, type FlowCore} from '../flow-core.ts';
import {guestsInstead, isVerification} from '../flow-state.ts';
import {knownPassword, newPassword, normalizePhone, sixDigits} from '../input.ts';
import {flowIn} from '../server-answer.ts';
import type {EmailCodeWay} from './email-code.ts';

/** With a phone number: the password of an account that has one, the codes that prove a new one, and a new password. */
export function createPhoneWay(core: FlowCore, emailCode: EmailCodeWay) {
  const {progress, now, refuse, checked, ask, proceed, apply, enter} = core;
  const {state} = progress;

  async function submitPhone(value: unknown): Promise<boolean> {
    const phone = checked(() => normalizePhone(value));
    if (!phone || state.busy) return false;
    progress.beginWithPhone(phone);

    return ask<(() => void) | undefined>(
      async (post, stands) => {
        // A 401 only means that this number gets no direct login, so it becomes null and the
        // ordinary flow is tried next. Other failures end the attempt.
        const direct = await post('/api/auth/pilot-login', {phone, app_role: 'passenger'}).catch(failure => {
          if ((failure as {status?: unknown}).status === 401) return null;
          throw failure;
        });
        // When the attempt no longer stands after the first request, the second is not sent.
        if (!stands()) return undefined;
        // the server may know this number well enough to ask for nothing more
        if ((direct as {available?: unknown} | null)?.available === true && direct?.access_token)
          return () => enter(direct);
        const answer = await post(`${BASE}/start`, {phone});
        // The changes of state are handed to ask as a function and not made here; goOn runs them.
        return () => {
          progress.holdFlow(flowIn(answer ?? {}, now()));
          // Where guests are let in instead of new accounts, a registration answer turns into the
          // guest step and keeps its other fields.
          apply(answer?.step === 'registration' && guestsInstead(state) ? {...answer, step: 'guest'} : answer);
        };
      },
      goOn => goOn(),
    );
  }

  function signIn(value: unknown): Promise<boolean> | false {
    if (state.signInMethods) return refuse('Продължи с Google за този акаунт.');
    const password = checked(() => knownPassword(value));
    return password !== null && proceed('/login', {password});
  }

  function verify(value: unknown): Promise<boolean> | false {
    const code = checked(() => sixDigits(value));
    if (!code || !isVerification(state.step)) return false;
    if (state.step === 'phone_verification') return proceed('/phone/verify', {code});
    if (state.purpose !== 'email_signin') return proceed('/email/verify', {code});
    return emailCode.verifyEmailCode(code);
  }

  function resend(): Promise<boolean> | false {
    const {step} = state;
    if (state.busy || now() < state.resendAt || !isVerification(step)) return false;
    if (step === 'email_verification' && state.purpose === 'email_signin') return emailCode.resendEmailCode();
    const path = step === 'phone_verification' ? '/phone/resend' : '/email/resend';
    // The present step is written first, so an answer without a step keeps it, while one that
    // names a step replaces it.
    return proceed(path, {}, answer => apply({step, ...answer}));
  }

  function recover(): Promise<boolean> | false {
    return state.step === 'password' && !state.signInMethods && proceed('/recovery');
  }

  function resetPassword(value: unknown): Promise<boolean> | false {
    if (state.step !== 'reset_password') return false;
    const password = checked(() => newPassword(value));
    return password !== null && proceed('/reset-password', {password});
  }

  return {submitPhone, signIn, verify, resend, recover, resetPassword};
}

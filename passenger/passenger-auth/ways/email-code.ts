/*
 * Signs in by e-mail in two requests: the first asks for a code, the second sends it back with the
 * address held in the progress. Resending is the first request again with that held address.
 */
import {BASE, type FlowCore} from '../flow-core.ts';
import {emailAddress} from '../input.ts';
import {SAY} from '../refusals.ts';

export type EmailCodeWay = ReturnType<typeof createEmailCodeWay>;

/** With a code that goes to an e-mail address. */
export function createEmailCodeWay({progress, now, refuse, checked, ask, proceed, apply, open}: FlowCore) {
  const {state, held} = progress;

  function openEmailLogin(): boolean {
    return !state.busy && open('email_login');
  }

  function requestEmailLogin(value: unknown): Promise<boolean> | false {
    // A resend comes when the step is no longer email_login, so the purpose email_signin lets it
    // through too.
    if (state.busy || (state.step !== 'email_login' && state.purpose !== 'email_signin')) return false;
    const email = checked(() => emailAddress(value));
    if (!email) return false;
    return ask(
      post => post(`${BASE}/email/sign-in/start`, {email}),
      answer => {
        if (answer?.step !== 'email_verification' || answer.purpose !== 'email_signin') {
          throw new Error(SAY.unconfirmed);
        }
        // The throw above comes first, so an answer with another step or purpose does not touch
        // the progress.
        progress.beginWithEmail(email);
        apply(answer, 'requested');
      },
    );
  }

  function verifyEmailCode(code: string): Promise<boolean> | false {
    if (now() >= state.flowExpiresAt) return refuse(SAY.codeExpired, 'code');
    return proceed('/email/sign-in/verify', {code, email: held.signInEmail});
  }

  return {
    openEmailLogin,
    requestEmailLogin,
    verifyEmailCode,
    resendEmailCode: () => requestEmailLogin(held.signInEmail),
  };
}

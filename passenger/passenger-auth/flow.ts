import {createFlowCore, type FlowCoreOptions} from './flow-core.ts';
import {createAccountWay} from './ways/account.ts';
import {createEmailCodeWay} from './ways/email-code.ts';
import {createGoogleWay, type OpenGoogle} from './ways/google.ts';
import {createGuestWay} from './ways/guest.ts';
import {createPhoneWay} from './ways/phone.ts';
import {createRegistration} from './ways/registration.ts';

export interface IdentityFlowOptions extends FlowCoreOptions {
  openGoogle?: OpenGoogle;
}

export type IdentityFlow = ReturnType<typeof create>;

/**
 * The way of one passenger through sign-in or registration, without a screen. The server names every next step; the
 * flow checks the answer, moves there and reports.
 */
export function create({openGoogle, ...options}: IdentityFlowOptions) {
  const core = createFlowCore(options);
  const emailCode = createEmailCodeWay(core);
  const phone = createPhoneWay(core, emailCode);
  const {register} = createRegistration(core);
  const guest = createGuestWay(core);
  const account = createAccountWay(core);
  const google = createGoogleWay(core, openGoogle);

  /** A refusal is an answer too, so every operation can be awaited. */
  const settled =
    <Args extends unknown[]>(operation: (...args: Args) => Promise<boolean> | boolean) =>
    async (...args: Args) =>
      operation(...args);

  return {
    snapshot: core.snapshot,
    loadConfig: core.loadConfig,
    submitPhone: phone.submitPhone,
    signIn: settled(phone.signIn),
    verify: settled(phone.verify),
    resend: settled(phone.resend),
    recover: settled(phone.recover),
    resetPassword: settled(phone.resetPassword),
    register: settled(register),
    openEmailLogin: emailCode.openEmailLogin,
    requestEmailLogin: settled(emailCode.requestEmailLogin),
    openGuest: settled(guest.openGuest),
    startGuest: settled(guest.startGuest),
    openLocal: account.openLocal,
    localLogin: settled(account.localLogin),
    localRegister: settled(account.localRegister),
    startGoogle: settled(google.startGoogle),
    completeGoogle: settled(google.completeGoogle),
    googleHandoffError: google.googleHandoffError,
    refresh: () => core.refresh(google.resumeGoogle),
    back: core.back,
    invalidate: core.invalidate,
    destroy: core.destroy,
  };
}

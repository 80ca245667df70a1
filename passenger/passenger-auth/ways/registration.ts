/*
 * Turns the registration form into one request body and picks the endpoint by the current step.
 * The body is built inside checked, so the first field or consent that fails ends the attempt
 * before anything is sent.
 */
import type {Fields, FlowCore} from '../flow-core.ts';
import {registrationOpen} from '../flow-state.ts';
import {emailAddress, fullName, newPassword, normalizePhone, WrongInput} from '../input.ts';

const REGISTRATION_CLOSED = 'Регистрацията временно не е достъпна. Опитай по-късно.';

/** A new account, for whoever came with a phone number, a proven e-mail address or Google. */
export function createRegistration({progress, checked, proceed}: FlowCore) {
  const {state} = progress;

  function register(fields: Fields): Promise<boolean> | false {
    const {step, config, verifiedEmail, googleProfile} = state;
    const withGoogle = step === 'google_registration';
    const withEmail = step === 'email_registration';
    const legal = config?.legal ?? {};

    const body = checked(() => {
      // A value that the current way does not take is false here, and its spread below then adds
      // nothing: with Google the body has neither email nor password.
      const phone = withGoogle && normalizePhone(fields['phone']);
      const names = fullName(fields);
      const email = !withGoogle && emailAddress(withEmail ? verifiedEmail : fields['email']);
      if (fields['accepted_terms'] !== true || fields['acknowledged_privacy'] !== true) {
        throw new WrongInput('consents', 'Прегледай и потвърди условията и поверителността.');
      }
      const password = !withGoogle && newPassword(fields['password']);
      // Without both legal versions the consents would have nothing to refer to, so registration
      // counts as closed.
      if (!registrationOpen(state) || !legal.terms_version || !legal.privacy_version) {
        const reasons = withGoogle
          ? [googleProfile?.registration_unavailable_reason, config?.google?.registration_unavailable_reason]
          : [config?.registration_unavailable_reason];
        // With Google the reason given for this profile goes before the general one; missing or
        // empty reasons are passed over.
        throw new Error(reasons.find(Boolean) ?? REGISTRATION_CLOSED);
      }
      // In the plain way `phone` is false, so the body carries no number; with e-mail the number
      // is read only now, after the other checks.
      const number = withEmail ? normalizePhone(fields['phone']) : phone;
      return {
        ...names,
        ...(number && {phone: number}),
        ...(email && {email}),
        ...(password && {password}),
        accepted_terms: true,
        acknowledged_privacy: true,
        terms_version: legal.terms_version,
        privacy_version: legal.privacy_version,
      };
    });
    if (!body || state.busy) return false;

    if (body.phone) progress.keepPhone(body.phone);
    return proceed(withGoogle ? '/google/register' : withEmail ? '/email/register' : '/register', body);
  }

  return {register};
}

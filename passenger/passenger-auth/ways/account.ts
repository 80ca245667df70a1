/*
 * Opens and submits two forms, sign-in and registration, that work with a login name and a
 * password. Each submission checks its fields, posts them and hands the answer to one shared gate,
 * which enters only with a local_password grant that claims nothing verified. The step in the
 * shared state decides which submission may run.
 */
import {BASE, type Fields, type FlowCore} from '../flow-core.ts';
import {fullName, knownPassword, loginName, newPassword, normalizePhone} from '../input.ts';
import type {Answer} from '../server-answer.ts';
import {enterUnverified} from './unverified.ts';

/** With a user name and a password, which nobody has confirmed by phone or e-mail. */
export function createAccountWay({progress: {state}, refuse, checked, ask, enter, open}: FlowCore) {
  function openLocal(kind: 'local_login' | 'local_register'): boolean {
    if (state.busy || !['local_login', 'local_register'].includes(kind)) return false;
    const {available, registration_available} = state.config?.local ?? {};
    // Signing in needs only `available`, registering needs both flags. Only a literal true counts,
    // so a config that is still absent refuses as well.
    if (available !== true || (kind === 'local_register' && registration_available !== true)) {
      return refuse('Създаването на акаунт временно не е достъпно.');
    }
    return open(kind);
  }

  const enterLocal = (answer: Answer | null) =>
    enterUnverified(enter, answer, 'local_password', 'Входът не беше потвърден. Опитай отново.');

  function localLogin(fields: Fields): Promise<boolean> | false {
    if (state.step !== 'local_login') return false;
    const body = checked(() => ({
      login_name: loginName(fields['login_name'], 'Въведи потребителското си име.'),
      password: knownPassword(fields['password']),
    }));
    // A null body means that checked has turned the input down, and then nothing is posted.
    return body !== null && ask(post => post(`${BASE}/local/login`, body), enterLocal);
  }

  function localRegister(fields: Fields): Promise<boolean> | false {
    if (state.step !== 'local_register' || state.config?.local?.registration_available !== true) return false;
    const body = checked(() => ({
      contact_phone: normalizePhone(fields['contact_phone']),
      ...fullName(fields, 60),
      login_name: loginName(fields['login_name'], 'Потребителското име започва с латинска буква и има 4–32 знака.'),
      password: newPassword(fields['password']),
    }));
    return body !== null && ask(post => post(`${BASE}/local/register`, body), enterLocal);
  }

  return {openLocal, localLogin, localRegister};
}

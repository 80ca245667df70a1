/*
 * Lets someone in as a guest, either by resuming an earlier guest or by sending a name and a phone
 * number. Opening asks the server to resume only where the config offers it; otherwise, or when
 * the server answers 401, the guest step follows. Both ways in pass the same check of the grant.
 */
import {BASE, type Fields, type FlowCore} from '../flow-core.ts';
import {guestName, normalizePhone} from '../input.ts';
import type {Answer} from '../server-answer.ts';
import {enterUnverified} from './unverified.ts';

const CLOSED = 'Временният достъп не е включен. Опитай по-късно.';

/** Without an account, for as long as this device remembers the guest. */
export function createGuestWay({progress, refuse, checked, ask, apply, enter, open}: FlowCore) {
  const {state, leaveFlow} = progress;

  const enterGuest = (answer: Answer | null) =>
    enterUnverified(enter, answer, 'guest', 'Временният достъп не е потвърден. Опитай отново.');

  function openGuest(): Promise<boolean> | boolean {
    if (state.busy) return false;
    if (state.config?.guest?.available !== true) return refuse(CLOSED);
    if (state.config.guest.resume_available !== true) {
      leaveFlow();
      return open('guest');
    }

    return ask<Answer | null>(
      post =>
        post(`${BASE}/guest/resume`, {}).catch(failure => {
          // Having no guest to resume is an ordinary case, so 401 becomes an answer that leads to
          // the form. Other failures still reject.
          if ((failure as {status?: unknown}).status === 401) return {step: 'guest'};
          throw failure;
        }),
      answer => {
        // What was begun ends with a good answer and not before: without one, the password can still be entered.
        if (answer?.step !== 'guest') enterGuest(answer);
        // enterGuest throws on a grant it does not accept, so this line is reached only after an
        // accepted one or with the guest step.
        leaveFlow();
        if (answer?.step === 'guest') apply(answer);
      },
    );
  }

  function startGuest(fields: Fields): Promise<boolean> | false {
    if (state.step !== 'guest' || state.config?.guest?.available !== true) return refuse(CLOSED);
    const body = checked(() => {
      const contact_phone = normalizePhone(fields['contact_phone']);
      return {...guestName(fields), contact_phone};
    });
    return body !== null && ask(post => post(`${BASE}/guest/start`, body), enterGuest);
  }

  return {openGuest, startGuest};
}

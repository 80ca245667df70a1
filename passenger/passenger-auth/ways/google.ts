/*
 * Starts a Google sign-in through the server and finishes it with the token that comes back.
 * Starting posts the mode, checks the ticket and the URL in the answer, resets the progress and
 * calls the opener. Finishing posts the token at once, or keeps it while offline so that
 * resumeGoogle can send it later.
 */
import type {BrowserSignInStart} from '../../../shared/records.ts';
import {BASE, type FlowCore} from '../flow-core.ts';
import {isOpaqueToken} from '../flow-state.ts';

export type GoogleMode = 'web' | 'native';
export type OpenGoogle = (start: BrowserSignInStart & {mode: GoogleMode}) => void;

const NOT_OPENED = 'Google не се отвори. Опитай отново.';

/**
 * With no opener from the caller, a start ends in this error and not in silence.
 */
function openNothing() {
  throw new Error(NOT_OPENED);
}

/** With Google, in a browser that comes back with a token. */
export function createGoogleWay(
  {progress, online, clearSecrets, report, refuse, ask}: FlowCore,
  openGoogle: OpenGoogle = openNothing,
) {
  const {state, held} = progress;

  function startGoogle(mode: GoogleMode = 'web'): Promise<boolean> | false {
    const {available, reason} = state.config?.google ?? {};
    if (available !== true) return refuse(reason || 'Входът с Google временно не е достъпен.');
    if (mode !== 'web' && mode !== 'native') return false;
    return ask(
      post => post(`${BASE}/google/start`, {mode}),
      answer => {
        const start = (answer ?? {}) as Partial<BrowserSignInStart>;
        if (!isOpaqueToken(start.browser_ticket) || typeof start.authorization_url !== 'string') {
          throw new Error(NOT_OPENED);
        }
        // The earlier attempt is given up only here, after the answer has passed its checks.
        clearSecrets();
        progress.beginWithGoogle();
        report();
        openGoogle({...(start as BrowserSignInStart), mode});
      },
    );
  }

  function completeGoogle(token: unknown): Promise<boolean> | false {
    if (!isOpaqueToken(token)) return refuse('Връзката за Google е невалидна. Започни входа отново.');
    if (!online()) {
      progress.keepCompletion(token);
      return refuse('Няма интернет. Свържи се, за да завършиш входа с Google.');
    }
    // Dropped before sending, so that resumeGoogle does not send the same token again.
    progress.keepCompletion(null);
    return ask(post => post(`${BASE}/google/complete`, {completion_token: token}));
  }

  function googleHandoffError(message: string) {
    // A late error from the browser is ignored once the passenger has moved on to another step.
    if (state.step === 'phone' || state.step === 'google_redirect') refuse(message);
  }

  function resumeGoogle() {
    if (held.waitingCompletion) void completeGoogle(held.waitingCompletion);
  }

  return {startGoogle, completeGoogle, resumeGoogle, googleHandoffError};
}

import {type StoredSession, sameSession} from './stored-session.ts';

/**
 * Covers the page and logs it out once another tab has signed out or signed in as someone else. The stored session
 * stays as it is: it may be the other tab's new login.
 */
export function guardTab(session: StoredSession, logout: () => void) {
  let bound = session.moment();
  let ended = false;

  session.heed(() => {
    const now = session.moment();
    const signedOut = bound.identity !== null && !(now.access && now.refresh);
    if (ended || (sameSession(bound, now) && !signedOut)) return;

    ended = true;
    for (const dialog of document.querySelectorAll<HTMLDialogElement>('dialog[open]')) dialog.close();
    document.body.hidden = true;
    document.body.inert = true;
    logout();
  });

  return {
    /** What this page just stored is its own session. */
    bind() {
      bound = session.moment();
    },
  };
}

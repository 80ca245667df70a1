/*
 * Saves a guest's name and number, and shows the service's legal texts in a dialog over the page.
 * Both tasks check what comes back: a contact is stored only if the session and the guest are
 * still those that asked, and a text is shown only from an address of the service's own and in the
 * kind and version that the configuration names. The link that opened the dialog gets the focus
 * back when it closes.
 */
import {LOST} from '../../shared/in-time.ts';
import type {ApiClient} from '../../shared/lib/api-client.ts';
import type {LegalDocument, PassengerAuthConfig, UserRecord} from '../../shared/records.ts';
import {motion} from '../page/neighbours.ts';
import {createAttempts} from './attempts.ts';
import {guestName, normalizePhone} from './input.ts';

interface GuestContact {
  first_name: string;
  last_name: string;
  contact_phone: string;
}

/** Changes the name and the number that a guest's driver sees. The stored session keeps its tokens. */
export async function saveGuestContact(api: ApiClient, fields: GuestContact): Promise<UserRecord> {
  // Taken before the request, because another tab or a new sign-in can replace the session while
  // it runs.
  const {user: guest, sessionIdentity} = api;
  if (!api.accessToken || guest?.role !== 'passenger' || !guest.is_guest) throw new Error('Отвори отново профила си.');
  const contact_phone = normalizePhone(fields.contact_phone);
  const contact = {...guestName(fields), contact_phone};

  const answer = await api.request<{user?: UserRecord}>('PUT', '/api/auth/passenger/guest/contact', contact);

  // The tokens are read after the wait and not before it, so that a pair renewed meanwhile is the
  // one stored.
  const {accessToken, refreshToken} = api;
  const user = answer?.user;
  const same = api.user?.id === guest.id && api.sessionIdentity === sessionIdentity && accessToken && refreshToken;
  if (same && !user?.id) throw new Error(LOST); // the answer broke off, or is not the service's
  if (!same || user?.id !== guest.id || user.role !== 'passenger' || user.is_guest !== true) {
    throw new Error('Сесията е променена. Отвори профила отново.');
  }
  api.saveSession({access_token: accessToken, refresh_token: refreshToken, user}, {refresh: true});
  return user;
}

type LegalKind = LegalDocument['kind'];

const LEGAL_PATH = /^\/api\/public\/auth\/legal\/(terms|privacy)\/[0-9a-f-]{36}$/i;

/** The full address of one of the service's own legal texts, or null for any other address. */
export function safeLegal(address: unknown, origin: string): string | null {
  if (typeof address !== 'string' || !address) return null;
  try {
    const {href, origin: its, protocol, username, password, pathname} = new URL(address, origin);
    // The question mark and hash are sought in `href`, since a bare `?` leaves `search` empty but
    // stays in the address.
    const own = its === origin && /^https?:$/.test(protocol) && !username && !password && !/[?#]/.test(href);
    return own && LEGAL_PATH.test(pathname) ? href : null;
  } catch {
    return null;
  }
}

/** Shows the terms or the privacy notice over the form, which keeps what was typed. */
export function createLegalDialog(config: () => PassengerAuthConfig | null) {
  let current: HTMLDialogElement | null = null;

  function close() {
    current?.close();
  }

  function open(event: Event, link: HTMLAnchorElement) {
    const kind: LegalKind = link.dataset['identityLegal'] === 'terms' ? 'terms' : 'privacy';
    const address = safeLegal(config()?.legal?.[`${kind}_url`], location.origin);
    const version = config()?.legal?.[`${kind}_version`];
    // Without modal dialogs the link keeps its ordinary action, so this return must come before
    // `preventDefault`.
    if (address && version && typeof HTMLDialogElement.prototype.showModal !== 'function') return;
    event.preventDefault();
    if (!address || !version) return;

    close();
    const dialog = document.createElement('dialog');
    const title = document.createElement('h2');
    const content = document.createElement('p');
    const back = document.createElement('button');
    dialog.className = 'legal-text';
    dialog.setAttribute('aria-labelledby', 'identity-policy-title');
    title.id = 'identity-policy-title';
    title.textContent = kind === 'terms' ? 'Общи условия' : 'Поверителност';
    content.role = 'status';
    content.textContent = 'Зареждаме документа…';
    back.type = 'button';
    back.className = 'btn btn-main';
    back.textContent = 'Към приложението';
    back.addEventListener('click', () => dialog.close());
    dialog.append(title, content, back);
    document.body.append(dialog);
    current = dialog;

    const attempts = createAttempts({limit: 15_000, late: 'Връзката се забави. Затвори и опитай отново.'});
    dialog.addEventListener('close', () => {
      attempts.stop();
      // The close event comes in a later task, when `current` may already be the dialog that
      // replaced this one.
      if (current === dialog) current = null;
      dialog.remove();
      link.focus();
    });
    motion()?.prepareDialog?.(dialog);
    dialog.showModal();

    const attempt = attempts.begin();
    attempt
      .wait(() => readDocument({address, kind, version, signal: attempt.signal}))
      .catch((failure: unknown) => (failure instanceof Error ? failure.message : String(failure)))
      .then(shown => {
        // A failure has become its message by now, so text and failure fill the same paragraph,
        // and neither does once the attempt has been overtaken.
        if (attempt.stands()) content.textContent = shown;
        attempt.end();
      });
  }

  return {open, close};
}

interface DocumentRequest {
  address: string;
  kind: LegalKind;
  version: string;
  signal: AbortSignal;
}

async function readDocument({address, kind, version, signal}: DocumentRequest): Promise<string> {
  const unread = new Error('Не успяхме да заредим документа. Затвори и опитай отново.');
  // A redirect, a lost network and an aborted request all reject, and become null here so that
  // they share one message with a bad status.
  const answer = await fetch(address, {
    headers: {Accept: 'application/json'},
    credentials: 'same-origin',
    cache: 'no-store',
    redirect: 'error',
    signal,
  }).catch(() => null);
  if (!answer?.ok) throw unread;

  const document: Partial<LegalDocument> | null = await answer.json().catch(() => null);
  const text = document?.text;
  // The version must equal the configured one: with '1' configured and '2' answered the text is
  // refused, so that nobody reads '2' and agrees to '1'.
  if (typeof text !== 'string' || text.length > 100_000 || document?.kind !== kind || document.version !== version) {
    throw new Error('Документът не е потвърден. Затвори и опитай отново.');
  }
  return text;
}

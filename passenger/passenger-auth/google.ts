/*
 * Carries a passenger out to Google and takes the result back in. On the way out, `start` picks
 * the web or the native way and tells the flow, and `open` checks the server's answer, writes the
 * login marker and leaves through the shell or by navigation. On the way back, `receiveReturn`
 * empties the fragment and finishes a link if the API holds an access token, or a sign-in if not.
 * The two ends meet only through the marker in localStorage, so it has to be written before the
 * page is left.
 */
import type {ApiClient} from '../../shared/lib/api-client.ts';
import type {AccountLinked, BrowserSignInStart} from '../../shared/records.ts';
import {createAttempts} from './attempts.ts';
import type {IdentityFlow} from './flow.ts';
import {isOpaqueToken} from './flow-state.ts';
import {createNativeLaunch, inIosShell, inNativeShell, nativeBridge, type Surroundings} from './native-shell.ts';
import type {GoogleMode} from './ways/google.ts';

/*
 * Google opens in a browser and comes back as a new start of the page, with the result in the address's fragment.
 * A marker on the device remembers which session started the journey; a return without it is refused, so that nobody
 * can be signed in, or linked, by following somebody else's address.
 */

const LOGIN_MARKER = 'kx_passenger_google_login123';
const LINK_MARKER = 'kx_passenger_google_link123';
const MARKER_LIFE = 600; // s, at most

const BROWSER_PATH = '/api/auth/passenger/google/browser';

type Session = Pick<ApiClient, 'user' | 'sessionIdentity' | 'accessToken'>;

/** One session, or the state of being signed out, as a text to compare. */
export const linkScope = ({user, sessionIdentity}: Session) =>
  JSON.stringify([user?.id ?? null, sessionIdentity ?? null]);

/**
 * `life` is in seconds and is held between 1 and 600: 300 stays 300, 5000 becomes 600 and -5
 * becomes 1. Zero, a missing value and text that is no number all give 600, since `||` passes over
 * both 0 and NaN.
 */
const markerEnd = (life: unknown) =>
  Date.now() + Math.min(Math.max(Number(life) || MARKER_LIFE, 1), MARKER_LIFE) * 1000;

function remember({localStorage}: Surroundings, key: string, marker: object) {
  try {
    localStorage.setItem(key, JSON.stringify(marker));
  } catch {
    throw new Error('Телефонът не запази потвърждението. Опитай отново.');
  }
}

/**
 * An absent, unreadable or expired marker comes back as an empty object, so callers compare its
 * fields without a null check.
 */
function recall({localStorage}: Surroundings, key: string): Record<string, unknown> {
  try {
    const marker = JSON.parse(localStorage.getItem(key) ?? '{}') ?? {};
    return typeof marker.expiresAt === 'number' && marker.expiresAt > Date.now() ? marker : {};
  } catch {
    return {};
  }
}

function forget(global: Surroundings, key: string) {
  try {
    global.localStorage.removeItem(key);
  } catch {
    // a marker that stays ends by itself
  }
}

export const clearGoogleLogin = (global: Surroundings) => forget(global, LOGIN_MARKER);
export const clearGoogleLink = (global: Surroundings) => forget(global, LINK_MARKER);

/**
 * An undefined `sessionIdentity` is dropped by JSON.stringify and reads back as undefined, so the
 * strict comparison in `finishLink` still holds.
 */
export const rememberLink = (global: Surroundings, {user, sessionIdentity}: Session, life: unknown) =>
  remember(global, LINK_MARKER, {userId: user?.id ?? null, sessionIdentity, expiresAt: markerEnd(life)});

/** The only address that the page ever opens for Google: the server's own entry, with the ticket it has just given. */
export function googleBrowser({browser_ticket, authorization_url}: BrowserSignInStart, page: {location: Location}) {
  const {origin} = page.location;
  // The page's origin as base lets the server answer with a bare path; a full address keeps its
  // own origin and has to match below.
  const address = parsed(authorization_url, origin);
  // The joined parameter names demand exactly one `ticket`: `?ticket=a&ticket=b` gives
  // 'ticket,ticket' and is refused. Searching `href` for '#' also finds an empty fragment, which
  // `hash` reports as ''.
  const accepted =
    isOpaqueToken(browser_ticket) &&
    address !== null &&
    address.origin === origin &&
    /^https?:$/.test(address.protocol) &&
    !address.username &&
    !address.password &&
    address.pathname === BROWSER_PATH &&
    !address.href.includes('#') &&
    [...address.searchParams.keys()].join() === 'ticket' &&
    address.searchParams.get('ticket') === browser_ticket;
  if (!accepted) throw new Error('Връзката с Google не е потвърдена. Опитай отново.');
  return address.href;
}

function parsed(address: string, base: string): URL | null {
  try {
    return new URL(address, base);
  } catch {
    return null;
  }
}

interface GoogleSignInOptions {
  api: ApiClient;
  global: Surroundings;
  /**
   * Asked for at each use and not during creation, so the flow may be made after this object.
   */
  flow(): IdentityFlow;
  /** Shown while the passenger is in the browser. */
  say(status: string): void;
  onLinked(result: {ok: boolean; message?: string}): void;
}

/** The browser's side of signing in with Google, from the button to the return. */
export function createGoogleSignIn({api, global, flow, say, onLinked}: GoogleSignInOptions) {
  const launch = createNativeLaunch({
    global,
    prefix: 'google-',
    opened: () => say('Избери Google акаунт, за да продължиш.'),
    refused: () => flow().googleHandoffError('Браузърът не се отвори. Върни се и опитай отново.'),
    unconfirmed: () => flow().googleHandoffError('Браузърът не потвърди отварянето. Върни се и опитай отново.'),
  });

  function start() {
    if (inIosShell()) return;
    // A shell whose bridge doesn't answer is not sent the web way; its passenger is told to
    // update.
    const native = nativeBridge(global) !== null;
    if (!native && inNativeShell(global)) {
      flow().googleHandoffError('Обнови приложението, за да влезеш с Google.');
      return;
    }
    void flow().startGoogle(native ? 'native' : 'web');
  }

  function open(answer: BrowserSignInStart & {mode: GoogleMode}) {
    try {
      const address = googleBrowser(answer, global);
      // Stored before either way out, because navigation ends this page and the return has nothing
      // else to compare with.
      remember(global, LOGIN_MARKER, {scope: linkScope(api), expiresAt: markerEnd(answer.expires_in_s)});
      if (answer.mode === 'native') {
        if (!nativeBridge(global)) throw new Error('Не е открит браузър. Отвори приложението отново.');
        say('Отваряме избора на Google акаунт…');
        launch.open(answer.browser_ticket);
        return;
      }
      if (inNativeShell(global)) throw new Error('Обнови приложението, за да влезеш с Google.');
      global.location.assign(address);
    } catch (failure) {
      // A journey that didn't begin leaves no marker for a later return to match; the caller still
      // gets the failure.
      clearGoogleLogin(global);
      throw failure;
    }
  }

  /** Takes the result out of the address, so that it counts once. */
  function receiveReturn() {
    const {hash, pathname, search} = global.location;
    if (inIosShell() || !/^#google_(complete|error)=/.test(hash)) return;
    try {
      // The fragment goes before the token is read, so a reload finds nothing to repeat even if
      // the rest fails.
      global.history.replaceState(global.history.state, '', pathname + search);
      const token = /^#google_complete=([A-Za-z0-9_-]{43})$/.exec(hash)?.[1] ?? null;
      const reason = /^#google_error=(cancelled|failed)$/.exec(hash)?.[1] ?? null;
      if (api.accessToken) finishLink(token, reason);
      else finishSignIn(token, reason);
    } catch {
      flow().googleHandoffError('Връзката за Google не може да се отвори. Започни отново.');
    }
  }

  function finishSignIn(token: string | null, reason: string | null) {
    // Read first, then cleared whatever the outcome, so one marker serves one return. An empty
    // marker has no `scope` and can't equal the text from `linkScope`.
    const live = recall(global, LOGIN_MARKER)['scope'] === linkScope(api);
    clearGoogleLogin(global);
    if (token && live) void flow().completeGoogle(token);
    else if (token) flow().googleHandoffError('Този вход с Google вече не е активен. Започни отново.');
    else if (reason === 'cancelled') flow().googleHandoffError('Входът с Google е отменен. Опитай отново.');
    else flow().googleHandoffError('Входът с Google не завърши. Опитай отново.');
  }

  function finishLink(token: string | null, reason: string | null) {
    const marker = recall(global, LINK_MARKER);
    // Signed out, the right side is null while an empty marker gives undefined, so a missing
    // marker doesn't match even then.
    const live = marker['userId'] === (api.user?.id ?? null) && marker['sessionIdentity'] === api.sessionIdentity;
    clearGoogleLink(global);
    if (!live) return;
    if (token) void completeLink(token);
    else if (reason === 'cancelled') onLinked({ok: false, message: 'Свързването с Google е отменено.'});
    else if (reason) onLinked({ok: false, message: 'Google не се свърза. Опитай отново.'});
  }

  async function completeLink(token: string) {
    const owner = api.user?.id;
    const attempt = createAttempts({
      // The access token's presence is part of the text, so losing it changes the owner even if
      // user and identity stay the same.
      owner: () => linkScope(api) + Boolean(api.accessToken),
      late: 'Връзката се забави. Свържи Google отново.',
    }).begin();
    try {
      const answer = await attempt.wait(() =>
        api.post<Partial<AccountLinked>>(
          '/api/auth/passenger/google/complete',
          {completion_token: token},
          {signal: attempt.signal},
        ),
      );
      if (!attempt.stands()) return;
      // The first check also rules out a null answer, which `in` would throw on. The user must be
      // the one from before the request, and an answer that carries tokens is not taken for a
      // link.
      const linked =
        answer?.google_linked === true &&
        answer.user_id === owner &&
        Number.isSafeInteger(answer.session_version) &&
        !('access_token' in answer || 'refresh_token' in answer);
      if (!linked) throw new Error('Свързването с Google не е потвърдено.');
      onLinked({ok: true});
    } catch (failure) {
      const message = (failure instanceof Error && failure.message) || 'Google не се свърза. Опитай отново.';
      if (attempt.stands()) onLinked({ok: false, message});
    } finally {
      attempt.end();
    }
  }

  return {start, open, receiveReturn, heard: launch.heard, drop: launch.drop};
}

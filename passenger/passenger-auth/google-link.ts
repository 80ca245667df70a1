import type {ApiClient} from '../../shared/lib/api-client.ts';
import type {AccountLinkStatus, BrowserSignInStart, PassengerAuthConfig} from '../../shared/records.ts';
import {type Attempt, createAttempts} from './attempts.ts';
import {clearGoogleLink, googleBrowser, linkScope, rememberLink} from './google.ts';
import {knownPassword} from './input.ts';
import {createNativeLaunch, inIosShell, inNativeShell, nativeBridge, type Surroundings} from './native-shell.ts';
import type {GoogleMode} from './ways/google.ts';

const BASE = '/api/auth/passenger';

interface LinkState {
  loading: boolean;
  busy: boolean;
  /** Null until the server has said. */
  linked: boolean | null;
  canLink: boolean;
  formOpen: boolean;
  /** The passenger is in the browser. */
  launched: boolean;
  error: string;
  online: boolean;
}

interface GoogleLinkOptions {
  api: ApiClient;
  global?: Surroundings;
  onState?(state: LinkState): void;
  clearPassword?(): void;
  openGoogle(start: BrowserSignInStart & {mode: GoogleMode}): void;
  visible?(): boolean;
}

/** Links Google to the signed-in passenger's account, so that it can sign in too. The session itself stays as it is. */
export function createGoogleLink({
  api,
  global = globalThis,
  onState = () => {},
  clearPassword = () => {},
  openGoogle,
  visible = () => true,
}: GoogleLinkOptions) {
  const state = {
    loading: false,
    busy: false,
    linked: null as boolean | null,
    canLink: false,
    formOpen: false,
    launched: false,
    error: '',
  };
  const passenger = () => Boolean(api.accessToken) && api.user?.role === 'passenger';
  const attempts = createAttempts({owner: () => linkScope(api) + passenger()});
  let owner = linkScope(api);
  let closed = false;

  const snapshot = (): LinkState => ({...state, online: global.navigator.onLine !== false});

  function change(next: Partial<typeof state>) {
    Object.assign(state, next);
    if (!closed && visible()) onState(snapshot());
  }

  function stop({keepMarker = false} = {}) {
    attempts.stop();
    clearPassword();
    if (!keepMarker) clearGoogleLink(global);
    change({busy: false, loading: false, formOpen: false, launched: false, error: ''});
  }

  function followSession() {
    const present = linkScope(api);
    if (present === owner) return;
    stop();
    owner = present;
  }

  async function attempt(work: (attempt: Attempt) => Promise<void>): Promise<boolean> {
    if (closed || state.busy) return false;
    if (!passenger()) {
      stop();
      return false;
    }
    if (!snapshot().online) {
      change({error: 'Няма интернет. Свържи се и опитай отново.'});
      return false;
    }
    const mine = attempts.begin();
    change({busy: true, error: ''});
    try {
      await mine.wait(() => work(mine));
      return mine.stands();
    } catch (failure) {
      const message = (failure instanceof Error && failure.message) || 'Google не се свърза. Опитай отново.';
      if (mine.stands()) change({error: message});
      return false;
    } finally {
      if (mine.end()) change({busy: false});
    }
  }

  async function refresh(): Promise<boolean> {
    followSession();
    if (closed || state.busy || !visible()) return false;
    if (api.user?.is_guest) {
      change({linked: false, canLink: false, loading: false, busy: false});
      return false;
    }
    change({loading: true});
    const done = await attempt(async ({signal, stands}) => {
      const [status, config] = await Promise.all([
        api.get<Partial<AccountLinkStatus>>(`${BASE}/google/link/status`, {signal}),
        api.get<PassengerAuthConfig>(`${BASE}/config`, {signal}),
      ]);
      if (!stands()) return;
      if (typeof status?.linked !== 'boolean' || typeof status.can_link !== 'boolean') {
        throw new Error('Статусът на Google не е потвърден. Опитай отново.');
      }
      const browser = !inNativeShell(global) || nativeBridge(global) !== null;
      change({linked: status.linked, canLink: status.can_link && config?.google?.available === true && browser});
    });
    if (!state.busy) change({loading: false});
    return done;
  }

  async function submit(value: unknown): Promise<boolean> {
    if (!state.canLink || !state.formOpen || state.busy) return false;
    let password: string;
    try {
      password = knownPassword(value, 'Въведи текущата си парола.');
    } catch (failure) {
      change({error: (failure as Error).message});
      return false;
    }
    clearPassword();

    return attempt(async ({signal, stands}) => {
      const mode: GoogleMode = nativeBridge(global) ? 'native' : 'web';
      if (mode === 'web' && inNativeShell(global)) {
        throw new Error('Обнови приложението, за да свържеш Google.');
      }
      const start = await api.post<BrowserSignInStart>(`${BASE}/google/link/start`, {mode, password}, {signal});
      if (!stands()) return;
      if (start) googleBrowser(start, global);
      if (start?.intent !== 'link') throw new Error('Свързването с Google не е потвърдено. Опитай отново.');

      rememberLink(global, api, start.expires_in_s);
      change({formOpen: false, launched: true});
      try {
        openGoogle({...start, mode});
      } catch (failure) {
        clearGoogleLink(global);
        change({launched: false});
        throw failure;
      }
    });
  }

  return {
    snapshot,
    refresh,
    begin(): boolean {
      if (!state.canLink || state.busy) return false;
      change({formOpen: true, error: ''});
      return true;
    },
    submit,
    cancel: () => stop(),
    clear: () => stop(),
    launchError(message: string) {
      clearGoogleLink(global);
      change({launched: false, error: message});
    },
    check() {
      followSession();
      change({});
    },
    destroy() {
      stop({keepMarker: true});
      closed = true;
    },
  };
}

interface MountLinkOptions {
  root: HTMLElement | null;
  api: ApiClient | null;
  global?: Surroundings;
}

/** The Google section of the profile screen. */
export function mountLink({root, api, global = globalThis}: MountLinkOptions) {
  if (!root || !api || inIosShell()) return null;
  const element = <E extends HTMLElement = HTMLButtonElement>(part: string) =>
    root.querySelector<E>(`#profile-google-${part}`);
  const form = element<HTMLFormElement>('form');
  if (!form) return null;

  const password = element<HTMLInputElement>('password');
  const visible = () => root.classList.contains('visible') && !document.hidden;
  const launch = createNativeLaunch({
    global,
    prefix: 'google-link-',
    opened: () => {},
    refused: () => link.launchError('Браузърът не се отвори. Опитай отново.'),
    unconfirmed: () => link.launchError('Браузърът не потвърди отварянето. Опитай отново.'),
  });

  const link = createGoogleLink({
    api,
    global,
    visible,
    clearPassword() {
      if (password) password.value = '';
    },
    openGoogle(start) {
      const address = googleBrowser(start, global);
      if (start.mode === 'native') launch.open(start.browser_ticket);
      else global.location.assign(address);
    },
    onState({loading, busy, linked, canLink, formOpen, launched, error, online}) {
      const set = (part: string, shown: boolean, able = true) => {
        const found = element(part);
        if (!found) return;
        found.hidden = !shown;
        found.disabled = !able;
      };
      const able = !busy && online;
      const status = element('status');
      if (status) {
        status.textContent = loading
          ? 'Проверяваме връзката…'
          : linked
            ? 'Google е свързан.'
            : launched
              ? 'Завърши свързването в Google и се върни тук.'
              : canLink
                ? 'Влизай и с Google, без да променяш профила си.'
                : 'Свързването с Google временно не е достъпно.';
      }
      set('begin', canLink && !formOpen && !launched, able);
      form.hidden = !formOpen;
      set('submit', true, able);
      element('submit')?.setAttribute('aria-busy', String(busy && formOpen));
      set('cancel', formOpen || launched);
      set('retry', Boolean(error) && !formOpen, able);
      const feedback = element('feedback');
      if (feedback) {
        feedback.textContent = error;
        feedback.hidden = !error;
      }
    },
  });

  const leave = () => {
    launch.drop();
    link.cancel();
  };
  element('begin')?.addEventListener('click', () => {
    if (link.begin()) password?.focus();
  });
  form.addEventListener('submit', event => {
    event.preventDefault();
    void link.submit(password?.value);
  });
  element('cancel')?.addEventListener('click', leave);
  element('retry')?.addEventListener('click', () => void link.refresh());

  document.addEventListener('screenchange', () => {
    if (visible()) void link.refresh();
    else leave();
  });
  global.addEventListener('ostrel:native-identity', launch.heard);
  for (const event of ['online', 'ostrel:native-identity-ready']) {
    global.addEventListener(event, () => {
      link.check();
      if (visible()) void link.refresh();
    });
  }
  return link;
}

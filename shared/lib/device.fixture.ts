import type {UserRecord} from '../records.ts';
import type {SessionPlatform} from './stored-session.ts';

export const MARIA: UserRecord = {id: 'maria', role: 'passenger', first_name: 'Мария'};
export const PETAR: UserRecord = {id: 'petar', role: 'passenger', first_name: 'Петър'};

export const json = (body: unknown, status = 200) => new Response(JSON.stringify(body), {status});

export interface Asked {
  method: string | undefined;
  path: string;
  access: string | undefined;
  body: string | undefined;
  signal: AbortSignal | null | undefined;
}

interface DeviceOptions {
  /** Old devices have no lock that tabs share. */
  locks?: boolean;
  role?: string;
  /** ms until the other tabs see what one of them stored. */
  lag?: number;
}

/** A device whose tabs share one storage, one lock and one server. */
export function createDevice({locks = true, role = 'passenger', lag = 0}: DeviceOptions = {}) {
  const tabs: {notices: EventTarget; storage: Storage; view: Map<string, string>}[] = [];
  const written = new Map<string, string>();
  const asked: Asked[] = [];
  let turn: Promise<unknown> = Promise.resolve();

  const device = {
    asked,
    /** What the server answers; to throw is to lose the connection. */
    answer: (_asked: Asked): Response | Promise<Response> => json(null),
    refreshes: () => asked.filter(({path}) => path === '/api/auth/refresh'),
    /** Writes an item of the session as an older client may have left it. */
    store(item: string, value: string) {
      for (const view of [written, ...tabs.map(({view}) => view)]) view.set(`kx_${role}_${item}`, value);
    },
    /** Somebody clears the site's data; the notice of it names no key. */
    wipe() {
      written.clear();
      for (const {view} of tabs) view.clear();
      for (const {notices, storage} of tabs) {
        notices.dispatchEvent(Object.assign(new Event('storage'), {key: null, storageArea: storage}));
      }
    },
    tab,
  };

  function tab(): SessionPlatform {
    const notices = new EventTarget();
    const view = new Map(written);
    const storage = {
      getItem: (key: string) => view.get(key) ?? null,
      setItem: (key: string, value: string) => write(key, own => own.set(key, value)),
      removeItem: (key: string) => write(key, own => own.delete(key)),
    } as Storage;
    tabs.push({notices, storage, view});

    function write(key: string, change: (view: Map<string, string>) => void) {
      change(written);
      change(view);
      for (const other of tabs) {
        if (other.view === view) continue;
        const arrive = () => {
          change(other.view);
          other.notices.dispatchEvent(Object.assign(new Event('storage'), {key, storageArea: other.storage}));
        };
        if (lag) setTimeout(arrive, lag);
        else arrive();
      }
    }

    return {
      storage,
      notices,
      async fetch(path, {method, headers, body, signal}) {
        const access = new Headers(headers).get('Authorization')?.replace('Bearer ', '');
        const request = {method, path, access, body: body?.toString(), signal};
        asked.push(request);
        return device.answer(request);
      },
      locks: locks ? {request: inTurn as LockManager['request']} : undefined,
    };
  }

  function inTurn(_name: string, work: () => Promise<unknown>) {
    const mine = turn.then(work);
    turn = mine.catch(() => {});
    return mine;
  }

  return device;
}

/** A server for which the first access token has run out, and which takes each refresh token once. */
export function rotatingServer() {
  let round = 1;
  return ({path, access, body}: Asked): Response => {
    if (path !== '/api/auth/refresh') {
      const accepted = round > 1 && access === `access-${round}`;
      return accepted ? json({ride: 'r1'}) : json({error: 'Изтекъл достъп.'}, 401);
    }
    if (JSON.parse(body ?? '').refresh_token !== `refresh-${round}`) return json({error: 'Използван.'}, 401);
    round++;
    return json({access_token: `access-${round}`, refresh_token: `refresh-${round}`});
  };
}

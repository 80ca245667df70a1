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

/** A device whose tabs share one storage, one lock (unless it is an old one) and one server. */
export function createDevice({locks = true, role = 'passenger'} = {}) {
  const values = new Map<string, string>();
  const tabs: {notices: EventTarget; storage: Storage}[] = [];
  const asked: Asked[] = [];
  let turn: Promise<unknown> = Promise.resolve();

  const device = {
    asked,
    /** What the server answers; to throw is to lose the connection. */
    answer: (_asked: Asked): Response | Promise<Response> => json(null),
    refreshes: () => asked.filter(({path}) => path === '/api/auth/refresh'),
    stored: (item: string) => values.get(`kx_${role}_${item}`),
    store: (item: string, value: string) => values.set(`kx_${role}_${item}`, value),
    tab,
  };

  function tab(): SessionPlatform {
    const notices = new EventTarget();
    const storage = {
      getItem: (key: string) => values.get(key) ?? null,
      setItem: (key: string, value: string) => noticed(key, () => values.set(key, value)),
      removeItem: (key: string) => noticed(key, () => values.delete(key)),
    } as Storage;
    tabs.push({notices, storage});

    function noticed(key: string, change: () => void) {
      change();
      for (const other of tabs) {
        if (other.notices === notices) continue;
        other.notices.dispatchEvent(Object.assign(new Event('storage'), {key, storageArea: other.storage}));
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

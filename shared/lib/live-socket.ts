import type {LiveEvent} from '../records.ts';
import {steadyNow} from '../steady-clock.ts';
import type {ApiClient} from './api-client.ts';
import {isRefusal} from './token-refresh.ts';

const SOCKET = {
  handshake: 15_000, // ms; a network that swallows the handshake never reports a close
  longestWait: 30_000, // ms between two attempts
  settled: 1_000, // ms in which a wake-up leaves a young connection alone and repeats no report
  remembered: 256, // event ids
  refreshEvery: 3, // failures in a row
  tokenRefused: 4001, // close code
};

/** Answers to the driver's own positions can repeat an event id on purpose. */
const ALWAYS_DELIVERED = ['position_ack', 'position_rejected'];

const WAKE_UPS = ['online', 'pageshow', 'ostrel-native-resume'];

/** Narrows by its `type`. */
export type SocketMessage = LiveEvent;

export interface LiveSocket {
  connect(): void;
  close(): void;
  /** False when nothing was sent; nothing is kept for later. */
  send(message: object): boolean;
  /** Follows the ride on this and every later connection. */
  subscribeRide(rideId: string): void;
  unsubscribeRide(rideId: string): void;
  readonly connected: boolean;
}

export interface SocketPlatform {
  /** Opens a socket for the access token. The address holds that token, so it is never logged or reported. */
  open(token: string): WebSocket;
  window: EventTarget;
  document: EventTarget & {readonly hidden: boolean};
  online(): boolean;
}

/**
 * Keeps the line for live events open for one signed-in session. It comes back after every loss with the rides it
 * followed, and closes for good once that session is gone.
 */
export function createWs(
  api: ApiClient,
  onMessage: (message: SocketMessage) => void,
  onStateChange: (connected: boolean) => void = () => {},
  platform: SocketPlatform = pagePlatform(),
): LiveSocket {
  const identity = api.sessionIdentity;
  const userId = api.user?.id ?? null;
  const rides = new Set<string>();
  const seen = new Set<string>();
  let socket: WebSocket | null = null;
  let generation = 0; // tells the events of replaced sockets apart
  let failures = 0;
  let closed = false;
  let reconnecting: ReturnType<typeof setTimeout> | undefined;
  let handshake: ReturnType<typeof setTimeout> | undefined;
  let startedAt = 0;
  let reportedAt = 0;

  const sessionStands = () =>
    api.sessionIdentity === identity && (api.user?.id ?? null) === userId && api.accessToken !== null;
  const isOpen = () => socket !== null && socket.readyState === socket.OPEN;
  const isConnecting = () => socket !== null && socket.readyState === socket.CONNECTING;

  function open() {
    if (!sessionStands()) return endForGood();
    const token = api.accessToken;
    if (closed || !token || isConnecting() || isOpen()) return;

    clearTimeout(reconnecting);
    clearTimeout(handshake);
    const mine = ++generation;
    const opened = platform.open(token);
    socket = opened;
    startedAt = steadyNow();
    handshake = setTimeout(() => {
      if (closed || mine !== generation || !isConnecting()) return;
      retire();
      failures++;
      reconnectLater();
    }, SOCKET.handshake);

    opened.onopen = () => {
      if (closed || mine !== generation || !sessionStands()) return opened.close();
      clearTimeout(handshake);
      failures = 0;
      report();
      for (const ride of rides) send({type: 'subscribe_ride', ride_id: ride});
    };
    opened.onmessage = ({data}) => {
      if (closed || mine !== generation) return;
      if (sessionStands()) return deliver(data);
      endForGood();
      opened.close();
      onStateChange(false);
    };
    opened.onclose = ({code}) => {
      if (mine === generation) void lost(code, token);
    };
    opened.onerror = () => {
      if (!closed && mine === generation) opened.close();
    };
  }

  /** Neither a garbled frame nor a handler that fails may cost the connection. */
  function deliver(frame: unknown) {
    const message = parsed(frame);
    if (!message || isRepeated(message)) return;
    try {
      onMessage(message);
    } catch (failure) {
      console.warn(`A live event of the type ${message.type} was not handled`, failure);
    }
  }

  function isRepeated({type, event_id: id}: SocketMessage): boolean {
    if (!id || ALWAYS_DELIVERED.includes(type)) return false;
    if (seen.has(id)) return true;
    seen.add(id);
    const [oldest] = seen;
    if (seen.size > SOCKET.remembered && oldest) seen.delete(oldest);
    return false;
  }

  async function lost(code: number, token: string) {
    const mine = generation;
    clearTimeout(handshake);
    onStateChange(false);
    if (closed) return;
    if (!sessionStands()) return endForGood();

    failures++;
    const doubtful = code === SOCKET.tokenRefused || failures % SOCKET.refreshEvery === 0;
    if (doubtful && api.accessToken === token) {
      const spent = api.refreshToken;
      const renewed = await api.tryRefresh();
      if (closed || mine !== generation) return;
      if (!sessionStands()) return endForGood();
      if (!renewed && api.refreshToken === spent && isRefusal(api.lastRefreshFailure)) {
        endForGood();
        api.clearSession();
        api.onLogout();
        return;
      }
    }
    reconnectLater();
  }

  function reconnectLater() {
    if (closed || !sessionStands() || isConnecting() || isOpen()) return;
    clearTimeout(reconnecting);
    reconnecting = setTimeout(open, Math.min(SOCKET.longestWait, 1000 * 2 ** Math.min(failures, 5)));
  }

  /** Forgets a socket that hangs in its handshake; whatever it still reports is nobody's business. */
  function retire() {
    abandon();
    onStateChange(false);
  }

  function abandon() {
    const old = socket;
    generation++;
    socket = null;
    clearTimeout(handshake);
    old?.close();
  }

  function wake(event: Event) {
    // The first showing ends the page's own loading; a connection that is being made then is no sleeper.
    if ('persisted' in event && !event.persisted) return;
    if (closed || platform.document.hidden || !platform.online()) return;
    if (!sessionStands()) {
      endForGood();
      abandon();
      return;
    }
    if (isOpen()) {
      if (steadyNow() - reportedAt >= SOCKET.settled) report();
      return;
    }
    if (isConnecting()) {
      if (steadyNow() - startedAt < SOCKET.settled) return;
      retire();
    }
    clearTimeout(reconnecting);
    open();
  }

  function report() {
    reportedAt = steadyNow();
    onStateChange(true);
  }

  function endForGood() {
    closed = true;
    clearTimeout(reconnecting);
    clearTimeout(handshake);
    listen('removeEventListener');
  }

  function listen(change: 'addEventListener' | 'removeEventListener') {
    for (const name of WAKE_UPS) platform.window[change](name, wake);
    platform.document[change]('visibilitychange', wake);
  }

  function send(message: object): boolean {
    if (!socket || !isOpen() || !sessionStands()) return false;
    socket.send(JSON.stringify(message));
    return true;
  }

  return {
    connect() {
      closed = false;
      listen('addEventListener');
      clearTimeout(reconnecting);
      open();
    },
    close() {
      endForGood();
      retire();
    },
    send,
    subscribeRide(rideId) {
      if (rides.has(rideId)) return;
      rides.add(rideId);
      send({type: 'subscribe_ride', ride_id: rideId});
    },
    unsubscribeRide(rideId) {
      if (rides.delete(rideId)) send({type: 'unsubscribe_ride', ride_id: rideId});
    },
    get connected() {
      return isOpen();
    },
  };
}

function parsed(frame: unknown): SocketMessage | null {
  try {
    const message = JSON.parse(String(frame));
    return message && typeof message === 'object' ? message : null;
  } catch {
    return null;
  }
}

function pagePlatform(): SocketPlatform {
  return {
    open(token) {
      const scheme = location.protocol === 'https:' ? 'wss' : 'ws';
      return new WebSocket(`${scheme}://${location.host}/ws?token=${encodeURIComponent(token)}`);
    },
    window,
    document,
    online: () => navigator.onLine,
  };
}

declare global {
  interface PageNames {
    createWs: typeof createWs;
  }
}

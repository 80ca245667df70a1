/* What the runtime uses of a service worker's global scope. The compiler knows pages only. */

interface LifeEvent {
  /**
   * A promise that rejects during install makes the installation fail, which is how a missing file
   * stops a release.
   */
  waitUntil(work: Promise<unknown>): void;
}

export interface RequestEvent extends LifeEvent {
  readonly request: Request;
  /** The page that asks; empty for a navigation. */
  readonly clientId: string;
  /**
   * Has to be called before the listener returns, so the handler decides at once and hands over a
   * promise; without a call the browser fetches by itself.
   */
  respondWith(answer: Promise<Response>): void;
}

export interface PushEvent extends LifeEvent {
  /**
   * Null when a push carries no payload.
   */
  readonly data: {text(): string} | null;
}

export interface ClickEvent extends LifeEvent {
  readonly notification: Pick<Notification, 'close' | 'data'>;
}

export interface AppWindow {
  readonly url: string;
  postMessage(message: unknown): void;
  focus(): Promise<unknown>;
}

export interface NotificationLook extends NotificationOptions {
  renotify?: boolean;
  timestamp?: number;
  vibrate?: number[];
}

interface WorkerEvents {
  install: LifeEvent;
  activate: LifeEvent;
  fetch: RequestEvent;
  push: PushEvent;
  notificationclick: ClickEvent;
}

export interface WorkerScope {
  readonly location: {readonly origin: string};
  readonly caches: CacheStorage;
  readonly clients: {
    claim(): Promise<void>;
    /**
     * Undefined when the page has gone, so a message to it needs a check first.
     */
    get(id: string): Promise<Pick<AppWindow, 'postMessage'> | undefined>;
    matchAll(options: {type: 'window'; includeUncontrolled: boolean}): Promise<readonly AppWindow[]>;
    openWindow(address: string): Promise<unknown>;
  };
  readonly registration: {
    readonly scope: string;
    /**
     * Optional, so a caller has to do without the list where it is absent.
     */
    getNotifications?(filter: {tag: string}): Promise<readonly Pick<Notification, 'data'>[]>;
    showNotification(title: string, look: NotificationLook): Promise<void>;
  };
  fetch(address: string | Request, options?: RequestInit): Promise<Response>;
  /**
   * The name fixes the event's type: a listener for push gets a PushEvent.
   */
  addEventListener<Name extends keyof WorkerEvents>(name: Name, listener: (event: WorkerEvents[Name]) => void): void;
}

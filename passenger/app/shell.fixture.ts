/*
 * Builds a passenger page for tests out of the real markup, fresh state and a server whose answers
 * the test gives by hand. openShell resets the state shared between modules, puts a fake api into
 * `shell`, adopts its session and shows a screen. Calls to that api wait in `requests` until the
 * test answers or refuses them, and `settled` then lets the code that waited run on. The other
 * helpers supply a fake map, positions, session changes and a reading of shown text.
 */
import {vi} from 'vitest';
import {pageMarkup} from '../../build/page-markup.ts';
import {observation} from '../../shared/mobility-map/rider-gps.ts';
import {page} from '../../shared/page-scope.ts';
import {closePage} from '../../tests/page-end.ts';
import type {MobilitySceneProxy} from '../active/types.ts';
import {forgetEndings} from './ride/endings.ts';
import {forgetRides} from './ride/known-rides.ts';
import {adoptPassengerSession, booking, shell, TRIP} from './state.ts';
import {openWays} from './ways.ts';

/**
 * Without script and link elements the test page runs and loads nothing from them. The lazy match
 * ends at the first closing tag, so markup between two scripts stays.
 */
const MARKUP = pageMarkup().replace(/<script[\s\S]*?<\/script>|<link[^>]*>/g, '');

export interface HeldRequest {
  method: string;
  path: string;
  body: unknown;
  signal: AbortSignal | undefined;
  /** Both settle what waits for the answer before they return. */
  answer(value: unknown): Promise<void>;
  refuse(failure?: Error): Promise<void>;
}

/** The page as it is served, a signed-in passenger, and a server that answers when the test lets it. */
export function openShell(screen = 's-home') {
  closePage();
  document.body.innerHTML = MARKUP;
  openWays();
  // This object itself becomes shell.api below, so a test that changes `session` changes what the
  // code under test reads.
  const session = {accessToken: 'a', refreshToken: 'r', sessionIdentity: 'one', user: {id: 'maria', role: 'passenger'}};
  const requests: HeldRequest[] = [];
  const toasts: string[] = [];

  function held(method: string, path: string, body?: unknown, signal?: AbortSignal) {
    return new Promise((resolve, reject) => {
      // As with fetch, an abort rejects the call; an answer given afterwards has no effect,
      // because a promise settles once.
      signal?.addEventListener('abort', () => reject(signal.reason));
      requests.push({
        method,
        path,
        body,
        signal,
        answer(value) {
          resolve(value);
          return settled();
        },
        refuse(failure = new Error('Няма връзка.')) {
          reject(failure);
          return settled();
        },
      });
    });
  }
  shell.api = Object.assign(session, {
    request: (method: string, path: string, body: unknown, _: boolean, {signal}: {signal?: AbortSignal} = {}) =>
      held(method, path, body, signal),
    get: (path: string, {signal}: {signal?: AbortSignal} = {}) => held('GET', path, undefined, signal),
    post: (path: string, body: unknown, {signal}: {signal?: AbortSignal} = {}) => held('POST', path, body, signal),
  }) as unknown as typeof shell.api;
  adoptPassengerSession();
  shell.bootGeneration++;

  // Module state outlives a single test, so what an earlier one left in `shell` is put back here.
  Object.assign(shell, {
    sessionInvalidated: false,
    passengerBootReady: true,
    historyCache: [],
    ws: {subscribeRide: vi.fn(), unsubscribeRide: vi.fn(), close: vi.fn()},
    passengerMap: null,
    passengerMapIsBootPreview: false,
    passengerMapDisplayMode: '2d',
    displayBeforeQuote: null,
    pickupGpsFix: null,
    passengerGpsEnabled: false,
    passengerGpsPaused: false,
  });
  forgetRides();
  forgetEndings();
  Object.assign(booking, {
    pickup: null,
    dropoff: null,
    pickupConfirmed: false,
    purpose: TRIP,
    savedPlaces: [],
    passengerOrderPending: false,
    lostOrder: null,
    pickupLocationOperation: null,
    initialPickupRequested: false,
    lastAutomaticPickup: null,
  });

  function show(id: string) {
    for (const one of document.querySelectorAll('.screen')) one.classList.toggle('visible', one.id === id);
    document.dispatchEvent(new CustomEvent('screenchange', {detail: id}));
  }
  page.show = show;
  page.toast = message => void toasts.push(message);
  delete page.PassengerJourneyMotion;
  Object.assign(page, {RiderGpsLayer: {observation, create: () => null}});
  // Comes last, since listeners of `screenchange` run during the dispatch and must find the state
  // and page functions ready.
  show(screen);

  return {
    requests,
    toasts,
    session,
    show,
    /** The newest request to a path that still stands. */
    request(path: string, method = 'GET'): HeldRequest {
      // Answered requests stay in the list, so the search runs from the end: after two verify
      // calls it gives the second. A prefix is enough, so '/api/rides' also finds '/api/rides/r1'.
      const found = requests.findLast(one => one.method === method && one.path.startsWith(path));
      if (!found) throw new Error(`${method} ${path} was not asked for, only ${requests.map(one => one.path)}`);
      return found;
    },
  };
}

/** Lets everything run that only waits for answers which are there. */
export async function settled(): Promise<void> {
  // Twenty turns of the microtask queue and no timer, so fake clocks stand still meanwhile.
  for (let step = 0; step < 20; step++) await null;
}

/** A map that only remembers what was asked of it. */
export function fakeMap(members: Partial<MobilitySceneProxy> = {}) {
  const {ready = new Promise<undefined>(() => {})} = members;
  const operations = new Map<PropertyKey, unknown>(
    Object.entries({
      ready,
      whenStarted: () => ready.catch(() => new Promise(() => {})),
      whenFirstIdle: () => new Promise(() => {}),
      getMap: () => null,
      getCenter: () => ({lat: 42.14, lng: 24.75}),
      setCenter: vi.fn(async () => {}),
      ...members,
    }),
  );
  return new Proxy({} as MobilitySceneProxy, {
    get(_, name) {
      // A name read for the first time gets a mock that is kept, so a test later finds the calls
      // on the same one. lookupPickupStreet stays undefined, as on a map without it.
      if (!operations.has(name)) operations.set(name, name === 'lookupPickupStreet' ? undefined : vi.fn());
      return operations.get(name);
    },
  });
}

/** After any of these, nothing of what was under way may show. */
export const SESSION_CHANGES: [string, (session: ReturnType<typeof openShell>['session']) => object][] = [
  ['another passenger signed in', session => Object.assign(session, {user: {id: 'kalin', role: 'passenger'}})],
  ['the same passenger signed in anew', session => Object.assign(session, {sessionIdentity: 'two'})],
  ['another tab ended the session', () => Object.assign(shell, {sessionInvalidated: true})],
];

export function text(id: string): string | null {
  const found = document.getElementById(id);
  // Null means missing or hidden by its own attribute; a hidden parent is not noticed. An empty
  // element gives an empty string.
  return found && !found.hidden ? (found.textContent?.trim() ?? '') : null;
}

/**
 * `age` is in milliseconds: 5000 gives a fix taken five seconds ago.
 */
export const position = (accuracy: number, {lat = 42.1437, lng = 24.7496, age = 0} = {}) =>
  ({coords: {latitude: lat, longitude: lng, accuracy}, timestamp: Date.now() - age}) as GeolocationPosition;

/*
 * Sets up the ride screen for tests with the page's real markup and modules, replacing the map,
 * the requests and the animations by recorders. show() makes a record the global ride and hands it
 * to the page's own render; the map that the page then builds is kept in `scenes`. Tests report
 * back through that map's options and read the result with said(). The modules load once and keep
 * their state, so openRideScreen() has to clear it before each test.
 */
import {vi} from 'vitest';
import {pageMarkup} from '../../build/page-markup.ts';
import {page} from '../../shared/page-scope.ts';
import type {RideRecord} from '../../shared/records.ts';
import type {RideSceneOptions, RideSceneProxy} from '../active/types.ts';

// Scripts and links are cut out so that nothing is loaded through them. The modules come by
// dynamic import because static ones would run before this markup stands.
document.body.innerHTML = pageMarkup().replace(/<script[\s\S]*?<\/script>|<link[^>]*>/g, '');
await import('../../shared/ride-bottom-sheet/index.ts');
await import('../../shared/vehicle-presentation/index.ts');
await import('./index.ts');

/** Surfaces stand still; `lifts` holds what they would have done. */
export const lifts = vi.fn((..._motion: Parameters<Element['animate']>) => ({cancel() {}}) as unknown as Animation);
Element.prototype.animate = lifts;

export const ASSIGNED_AT = '2026-06-01T09:01:00.000Z';

/**
 * A change replaces whole fields: with {driver: {id: 'd2'}} the name, phone and vehicle are gone
 * too.
 */
export const ride = (change: Partial<RideRecord> = {}): RideRecord => ({
  id: 'r1',
  ride_number: 48213,
  status: 'assigned',
  version: 3,
  address_version: 1,
  pickup: {lat: 42.1437, lng: 24.7496, address: 'Пловдив, ул. „Железарска“ 12'},
  dropoff: {lat: 42.1414, lng: 24.7219, address: 'бул. „Перущица“ 8', name: 'Мол Пловдив'},
  driver: {
    id: 'd1',
    name: 'Георги Димитров',
    phone: '+359888123456',
    rating: 4.9,
    rating_count: 212,
    vehicle: {make: 'Hyundai', model: 'Ioniq', plate: 'РВ 0252 ТХ', fleet_number: 252},
  },
  times: {requested_at: '2026-06-01T09:00:00.000Z', assigned_at: ASSIGNED_AT},
  payment_method: 'cash',
  ...change,
});

/** Every call to a ride's map, and what the map may report. */
interface FakeScene {
  options: RideSceneOptions;
  calls: [name: string, ...args: unknown[]][];
  /** What calls answer; everything else answers nothing. */
  answers: Partial<Record<keyof RideSceneProxy, unknown>>;
}

/** A signed-in passenger on the ride screen, whose maps only remember what was asked of them. */
export function openRideScreen() {
  // Takes down the previous test's view and map while the old globals are still in place.
  page.suspendActiveRideView?.();
  page.retireActiveRideMap?.();
  const scenes: FakeScene[] = [];
  const toasts: string[] = [];
  const request = vi.fn(async () => ({}));

  // A plain function, as an arrow could not be called with `new`; the proxy it returns takes the
  // place of the new object.
  function Scene(options: RideSceneOptions) {
    const scene: FakeScene = {options, calls: [], answers: {vehicleScreenPoint: null}};
    scenes.push(scene);
    return new Proxy({} as RideSceneProxy, {
      // Whatever name is read gives a function that records its call, so even a misspelt method
      // would pass silently.
      get(_, name: keyof RideSceneProxy) {
        return (...args: unknown[]) => {
          scene.calls.push([name, ...args]);
          // An answer that is a function runs at each call and may change during a test; any other
          // value is returned as it is.
          const answer = scene.answers[name];
          return typeof answer === 'function' ? answer(...args) : answer;
        };
      },
    });
  }

  Object.assign(globalThis, {
    api: {sessionIdentity: 'one'},
    currentRide: null,
    OstrelActiveMap: {Scene},
    toast: (message: string) => void toasts.push(message),
  });
  for (const screen of document.querySelectorAll('.screen'))
    screen.classList.toggle('visible', screen.id === 's-active');

  return {
    scenes,
    toasts,
    request,
    /** The newest map. */
    get scene(): FakeScene {
      // Looked up at each access, so it follows a newly made map and throws before the first one.
      const newest = scenes.at(-1);
      if (!newest) throw new Error('No map was made.');
      return newest;
    },
    /** As the shell does with every live record. */
    show(record: RideRecord): RideRecord {
      // The global comes first, because syncActiveScene() drops work for a ride that is not the
      // current one.
      Object.assign(globalThis, {currentRide: record});
      page.renderActiveRideView?.(record, request);
      return record;
    },
    // Gives one list of arguments for each call of that name, in order, and an empty list when no
    // map was made.
    called: (name: keyof RideSceneProxy) =>
      scenes.at(-1)?.calls.flatMap(([called, ...args]) => (called === name ? [args] : [])) ?? [],
  };
}

/** What a visible element says; null for a hidden one. */
export function said(id: string): string | null {
  // A hidden ancestor hides the element as well, and a missing element counts as hidden; a visible
  // one without text gives ''.
  const element = document.getElementById(id);
  return !element || element.closest('[hidden]') ? null : (element.textContent ?? '');
}

export function announce(name: string, covered: boolean): void {
  document.dispatchEvent(new CustomEvent(name, {detail: {covered}}));
}

/*
 * Checks the theme controller against a fake clock, page, timer host and storage. `phone` builds
 * them and records the controller's callbacks in order; a test moves the clock by hand and then
 * runs a timer or changes the page's visibility. Nothing fires by itself, so each wake-up can be
 * inspected first.
 */
import {expect, test} from 'vitest';
import {createAppearance} from './appearance-controller.ts';

const NOON = Date.UTC(2025, 0, 15, 12);

function phone(stored: Record<string, string> = {}, time = NOON) {
  const calls: string[] = [];
  const timers = new Map<number, {run: () => void; delay: number}>();
  let ids = 0;
  const clock = {time};
  const page = Object.assign(new EventTarget(), {visibilityState: 'visible' as DocumentVisibilityState});
  const host = Object.assign(new EventTarget(), {
    setTimeout: (run: () => void, delay: number) => {
      timers.set(++ids, {run, delay});
      return ids;
    },
    clearTimeout: (id: number) => void timers.delete(id),
  }) as unknown as EventTarget & Pick<Window, 'setTimeout' | 'clearTimeout'>;
  const appearance = createAppearance({
    storage: {getItem: key => stored[key] ?? null, setItem: (key, value) => void Object.assign(stored, {[key]: value})},
    apply: theme => calls.push(`apply ${theme}`),
    applyBackdrop: value => calls.push(`backdrop ${value}`),
    onChange: state => calls.push(`change ${state.preference} ${state.theme}`),
    now: () => clock.time,
    page,
    host,
  });
  return {
    appearance,
    stored,
    clock,
    // Empties the record as it returns it, so a bare `calls()` discards what opening the
    // controller reported.
    calls: () => calls.splice(0),
    wakeUps: () => [...timers.values()],
    show(visibilityState: DocumentVisibilityState) {
      page.visibilityState = visibilityState;
      page.dispatchEvent(new Event('visibilitychange'));
    },
  };
}

// An unknown own value falls back to the shared key, which counts only when it is light or dark;
// "auto" there merely matches the default.
test.each([
  [{kx_passenger_theme: 'dark', kx_theme: 'light'}, 'dark'],
  [{kx_passenger_theme: 'sepia', kx_theme: 'light'}, 'light'],
  [{kx_theme: 'auto'}, 'auto'],
  [{}, 'auto'],
])('what is stored as %j opens as %s', (stored, preference) => {
  expect(phone(stored).appearance.state().preference).toBe(preference);
});

test('the automatic theme wakes once, at the next sunset, and then at the next sunrise', () => {
  const {wakeUps, clock, calls} = phone();
  expect(calls()).toEqual(['apply light', 'change auto light', 'backdrop off']);
  // 3 h 12 min 26 s after noon UTC, so sunset is at about 15:12.
  expect(wakeUps().map(({delay}) => delay)).toEqual([11_546_190]);

  clock.time += 11_546_190;
  // The fake host keeps a timer that has run; the controller clears the old id before it sets the
  // next, which leaves one.
  wakeUps()[0]?.run();
  expect(calls()).toEqual(['apply dark', 'change auto dark']);
  expect(wakeUps()).toHaveLength(1);
  const sunrise = new Date(clock.time + (wakeUps()[0]?.delay ?? 0));
  expect(sunrise.toISOString()).toMatch(/^2025-01-16T05:4/);
});

test('a choice is kept, and reported only where something changed', () => {
  const {appearance, stored, calls, wakeUps} = phone();
  calls();
  expect(appearance.select('light')).toBe(true);
  // It is already light at noon, so only the preference changes and the theme is not applied
  // again.
  expect(calls()).toEqual(['change light light']);
  // A fixed theme needs no wake-up.
  expect(wakeUps()).toEqual([]);
  expect(stored).toEqual({kx_passenger_theme: 'light', kx_theme: 'light'});

  appearance.select('light');
  expect(calls()).toEqual([]);
  appearance.select('auto');
  expect(calls()).toEqual(['change auto light']);
  // "auto" is kept under the passenger's own key only; the shared key still holds the last
  // explicit theme.
  expect(stored).toEqual({kx_passenger_theme: 'auto', kx_theme: 'light'});
  expect(appearance.select('sepia')).toBe(false);
  expect(stored).toEqual({kx_passenger_theme: 'auto', kx_theme: 'light'});
});

test('a hidden page sleeps and catches up with the sun when it is shown again', () => {
  const {show, wakeUps, clock, calls} = phone();
  calls();
  show('hidden');
  expect(wakeUps()).toEqual([]);
  // Noon plus 8 hours is 20:00 UTC, well after sunset.
  clock.time += 8 * 3_600_000;
  show('visible');
  expect(calls()).toEqual(['apply dark', 'change auto dark']);
  expect(wakeUps()).toHaveLength(1);
});

test('after its end it neither listens nor accepts', () => {
  const {appearance, show, wakeUps, calls, clock} = phone();
  calls();
  appearance.destroy();
  clock.time += 8 * 3_600_000;
  show('visible');
  // The visibility change brings no callback and no timer, because the listeners are gone and
  // `select` and `sync` refuse once closed.
  expect([appearance.select('dark'), appearance.sync(), calls(), wakeUps()]).toEqual([false, undefined, [], []]);
});

test('a device that refuses storage still takes the choice for this page', () => {
  const refuse = () => {
    throw new Error('denied');
  };
  const appearance = createAppearance({
    storage: {getItem: refuse, setItem: refuse},
    page: Object.assign(new EventTarget(), {visibilityState: 'visible' as const}),
    host: new EventTarget(),
  });
  expect(appearance.select('dark')).toBe(true);
  expect(appearance.state()).toEqual({preference: 'dark', theme: 'dark'});
});

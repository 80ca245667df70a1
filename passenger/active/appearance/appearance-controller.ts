/*
 * Decides between the light and dark theme from a stored choice or the height of the sun, and
 * reports changes through callbacks. Creation reads the stored preference, attaches its listeners
 * and runs `sync` once, so `apply` and `onChange` are called before the caller has the returned
 * object. After that a choice, a page shown again and the timer all lead to `sync`, which compares
 * the state with what was last reported and sets at most one timer. `destroy` is final.
 */
import type {Theme} from '../types.ts';
import {plovdivSolarAltitude} from './daylight-weight.ts';

type ThemePreference = Theme | 'auto';

interface AppearanceState {
  preference: ThemePreference;
  theme: Theme;
}

interface AppearanceOptions {
  storage?: Pick<Storage, 'getItem' | 'setItem'> | null;
  apply?: (theme: Theme) => void;
  applyBackdrop?: (value: 'off') => void;
  onChange?: (state: AppearanceState) => void;
  now?: () => number;
  page?: Pick<Document, 'visibilityState' | 'addEventListener' | 'removeEventListener'>;
  host?: EventTarget & Partial<Pick<Window, 'setTimeout' | 'clearTimeout'>>;
}

export interface Appearance {
  state(): AppearanceState;
  select(value: unknown): boolean;
  sync(): AppearanceState | undefined;
  destroy(): void;
}

const PREFERENCE = 'kx_passenger_theme';
/** The last explicit theme; the shared `setTheme` writes it as well. */
const EXPLICIT_THEME = 'kx_theme';
const SUNRISE = -0.833; // degrees
const STEP = 4 * 3_600_000; // ms, shorter than any night here

/**
 * Holds the passenger's choice of theme. "auto" follows the sun over the city, whatever the device's place or time
 * zone, and wakes once at the next sunrise or sunset while the page is seen.
 */
export function createAppearance({
  storage = null,
  apply = () => {},
  applyBackdrop = () => {},
  onChange = () => {},
  now = Date.now,
  page = document,
  host = window,
}: AppearanceOptions = {}): Appearance {
  let preference = storedPreference();
  let closed = false;
  let wakeUp: number | undefined;
  let applied: Theme | undefined;
  let reported: ThemePreference | undefined;

  page.addEventListener('visibilitychange', visibilityChanged);
  host.addEventListener('pageshow', sync);
  sync();
  applyBackdrop('off');
  return {state: () => stateAt(now()), select, sync, destroy};

  function select(value: unknown): boolean {
    // Unknown values are refused before anything is changed or stored.
    if (closed || !isPreference(value)) return false;
    // Set before storage is tried, so a failed write cannot lose the choice.
    preference = value;
    try {
      storage?.setItem(PREFERENCE, value);
      if (value !== 'auto') storage?.setItem(EXPLICIT_THEME, value);
    } catch {
      // The choice then lasts as long as the page.
    }
    sync();
    return true;
  }

  function sync(): AppearanceState | undefined {
    if (closed) return undefined;
    sleep();
    const time = now();
    const state = stateAt(time);
    const themeChanged = state.theme !== applied;
    const preferenceChanged = state.preference !== reported;
    // Recorded before the callbacks run, so a callback that calls `select` or `sync` does not get
    // the same state reported again.
    applied = state.theme;
    reported = state.preference;
    if (themeChanged) apply(state.theme);
    if (themeChanged || preferenceChanged) onChange(state);

    // A callback may have called `destroy`, so `closed` is checked once more.
    if (state.preference === 'auto' && page.visibilityState === 'visible' && !closed) {
      // A callback may also have set a timer through a nested `sync`; it is cleared so that only
      // one remains.
      sleep();
      wakeUp = host.setTimeout?.(sync, untilNextChange(time));
    }
    return state;
  }

  function destroy() {
    closed = true;
    sleep();
    page.removeEventListener('visibilitychange', visibilityChanged);
    host.removeEventListener('pageshow', sync);
  }

  function visibilityChanged() {
    if (page.visibilityState === 'visible') sync();
    else sleep();
  }

  function sleep() {
    if (wakeUp !== undefined) host.clearTimeout?.(wakeUp);
    wakeUp = undefined;
  }

  function stateAt(time: number): AppearanceState {
    return {preference, theme: preference === 'auto' ? sunTheme(time) : preference};
  }

  function storedPreference(): ThemePreference {
    const chosen = read(PREFERENCE);
    if (isPreference(chosen)) return chosen;
    const explicit = read(EXPLICIT_THEME);
    // Only an explicit theme is taken from the shared key; anything else, or nothing, means
    // "auto".
    return explicit === 'light' || explicit === 'dark' ? explicit : 'auto';
  }

  function read(key: string): string | null {
    try {
      return storage?.getItem(key) ?? null;
    } catch {
      return null;
    }
  }
}

function isPreference(value: unknown): value is ThemePreference {
  return value === 'auto' || value === 'light' || value === 'dark';
}

function sunTheme(time: number): Theme {
  // An altitude that cannot be computed counts as -90 degrees, hence dark.
  return (plovdivSolarAltitude(time) ?? -90) >= SUNRISE ? 'light' : 'dark';
}

/** Milliseconds to the next sunrise or sunset, at most one second late and never early. */
function untilNextChange(time: number): number {
  const current = sunTheme(time);
  let start = time;
  let end = time + STEP;
  // Steps ahead until the theme differs. The change then lies between `start`, still the current
  // theme, and `end`, already the next one.
  while (sunTheme(end) === current) {
    start = end;
    end += STEP;
  }
  // Halves that span down to a second: 4 hours take about 14 rounds. Returning `end` ensures the
  // new theme holds when the timer fires; returning `start` could wake too soon.
  while (end - start > 1000) {
    const middle = Math.floor((start + end) / 2);
    if (sunTheme(middle) === current) start = middle;
    else end = middle;
  }
  return end - time;
}

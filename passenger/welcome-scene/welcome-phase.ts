// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
/** How a view shows the car. */
export interface ViewPose {
  /** Degrees around the car: 0 is ahead of it, 90 on its left and -90 on its kerb side. */
  azimuth: number;
  /** Degrees above the horizon. */
  elevation: number;
  /** Metres by which the camera looks past the car's middle, towards its nose. */
  lookZ: number;
  /** Shares of the window that the car may fill. */
  width: number;
  height: number;
  /** Where the car's middle is, from -1 at the window's lower edge to 1 at its upper one. */
  biasY: number;
  /** From 0 to 1, like all that follow. */
  beam: number;
  key: number;
  door: number;
  pin: number;
  route: number;
}

const FIELDS = [
  'azimuth',
  'elevation',
  'lookZ',
  'width',
  'height',
  'biasY',
  'beam',
  'key',
  'door',
  'pin',
  'route',
] as const satisfies (keyof ViewPose)[];

type Row = readonly [number, number, number, number, number, number, number, number, number, number, number];

const view = (...values: Row): Readonly<ViewPose> =>
  Object.freeze(Object.fromEntries(FIELDS.map((field, index) => [field, values[index]])) as unknown as ViewPose);

/** The tour's four steps, and the two of the sign-in form, which look down on the car. */
export const VIEWS = Object.freeze({
  //             azimuth  elev.  lookZ  width height  biasY   beam   key  door pin route
  intro: view(38, 12, 0.7, 0.88, 0.68, -0.06, 1, 0.94, 0, 0, 0),
  arrival: view(-38, 26, 0.1, 0.76, 0.65, -0.02, 0.8, 0.95, 0, 1, 0),
  cabin: view(-65, 22, -0.2, 0.76, 0.7, 0, 0.6, 1, 1, 0, 0),
  journey: view(180, 58, 1.2, 0.56, 0.6, -0.06, 0.9, 0.95, 0, 0, 1),
  phone: view(180, 76, 0, 0.85, 0.7, 0, 0.85, 0.9, 0, 0, 0),
  code: view(180, 80, 0, 0.85, 0.74, 0, 0.82, 0.95, 0, 0, 0),
});

export type ViewName = keyof typeof VIEWS;

export const isView = (name: string): name is ViewName => Object.hasOwn(VIEWS, name);

interface PhaseState {
  name: ViewName;
  pose: ViewPose;
  transitioning: boolean;
}

interface WelcomePhase {
  state(): PhaseState;
  /** Turns to another view, from whatever is shown at this moment. Answers whether there is anything to turn to. */
  set(name: string, options?: {immediate?: boolean}): boolean;
  /** Moves on by so many milliseconds. */
  step(delta: number): PhaseState;
  finish(): PhaseState;
}

export function createWelcomePhase({duration = 800} = {}): WelcomePhase {
  let name: ViewName = 'intro';
  let pose: ViewPose = {...VIEWS.intro};
  let start: ViewPose = pose;
  let elapsed = duration;

  const state = (): PhaseState => ({name, pose: {...pose}, transitioning: elapsed < duration});

  function finish(): PhaseState {
    pose = {...VIEWS[name]};
    elapsed = duration;
    return state();
  }

  return {
    state,

    set(next, {immediate = false} = {}) {
      if (!isView(next) || (next === name && !immediate)) return false;
      name = next;
      start = {...pose};
      elapsed = 0;
      if (immediate) finish();
      return true;
    },

    step(delta) {
      if (elapsed >= duration) return state();
      elapsed = Math.min(duration, elapsed + (Number.isFinite(delta) ? Math.max(0, delta) : 0));
      if (elapsed === duration) return finish();
      const p = elapsed / duration;
      const eased = p < 0.5 ? 4 * p ** 3 : 1 - (2 - 2 * p) ** 3 / 2;
      const target = VIEWS[name];
      const next = {...start};
      for (const field of FIELDS) next[field] += (target[field] - start[field]) * eased;
      pose = next;
      return state();
    },

    finish,
  };
}

import type {Frames, Motion, RunningTransition, TransitionOptions} from './contract.ts';
import type {ElementMotion} from './element-motion.ts';
import type {Timing} from './springs.ts';

type Names = Record<string, Element | null | undefined>;

interface Running {
  transition: ViewTransition;
  animations: {selector: string; animation: Animation}[];
  removeNames(): void;
}

const NUMBER = /(-?[\d.]+)([a-z%]*)/gi;
const NOT_STYLE = new Set(['offset', 'computedOffset', 'easing', 'composite']);

/** The value between two texts of the same form: their numbers are mixed in order. */
function mixValues(first: string, last: string, progress: number): string {
  const starts = [...first.matchAll(NUMBER)];
  let i = 0;
  return last.replace(NUMBER, (_, number: string, unit: string) => {
    const start = starts[i++];
    const from = Number(start?.[1] ?? number);
    const mixed = from + (Number(number) - from) * progress;
    return `${Number(mixed.toFixed(3))}${unit || (start?.[2] ?? '')}`;
  });
}

/** What the pseudo-elements of a running transition show at this moment, by selector. */
function displayed({animations}: Running): Record<string, Keyframe> {
  const shown: Record<string, Keyframe> = {};
  for (const {selector, animation} of animations) {
    try {
      const effect = animation.effect as KeyframeEffect;
      const progress = effect.getComputedTiming().progress;
      const keyframes = effect.getKeyframes();
      const first = keyframes[0];
      const last = keyframes.at(-1);
      if (typeof progress !== 'number' || !Number.isFinite(progress) || !first || !last || first === last) continue;
      const values: Keyframe = {};
      for (const [property, value] of Object.entries(last)) {
        if (!NOT_STYLE.has(property)) {
          values[property] = mixValues(String(first[property] ?? ''), String(value), progress);
        }
      }
      shown[selector] = values;
    } catch {
      // what can't be read starts afresh
    }
  }
  return shown;
}

function writeNames(names: Names): () => void {
  let written = Object.entries(names).flatMap(([name, element]) =>
    element instanceof HTMLElement ? [{name, element}] : [],
  );
  for (const {name, element} of written) element.style.viewTransitionName = name;
  return () => {
    for (const {name, element} of written) {
      if (element.style.viewTransitionName === name) element.style.viewTransitionName = '';
    }
    written = []; // a later transition may have given an element the same name
  };
}

/** An exception of the update reaches the console, never the transition or its caller. */
function guarded(update: () => void): void {
  try {
    update();
  } catch (failure) {
    setTimeout(() => {
      throw failure;
    }, 0);
  }
}

const nothing = (): RunningTransition => ({
  viewTransition: null,
  ready: Promise.resolve(),
  finished: Promise.resolve(),
});

interface ViewTransitionOptions {
  allows: ElementMotion['allows'];
  timing: Pick<Timing, 'ms' | 'easing'>;
}

/**
 * Changes the page between two captured states with keyframes of the caller's own. A transition that is caught in
 * the middle hands the place where it stands over to the next one.
 */
export function createViewTransition({allows, timing}: ViewTransitionOptions): Motion['transition'] {
  let running: Running | null = null;
  let latest = 0;

  return (update, {direction = 'forward', names = {}, frames = {}, from}: TransitionOptions = {}) => {
    if (typeof update !== 'function') return nothing();
    if (!allows('vt')) {
      guarded(update);
      return nothing();
    }

    const shown = running ? displayed(running) : {};
    let start: Record<string, Keyframe> = {};
    for (const [selector, values] of Object.entries(shown)) {
      start[selector.replace('-new(j-new-', '-old(j-old-')] = values;
    }
    if (running) {
      try {
        running.transition.skipTransition();
      } catch {
        // it has just ended by itself
      }
      running.removeNames();
    }
    start = {...start, ...(typeof from === 'function' ? from(shown) : from)};

    const root = document.documentElement;
    const mine = ++latest;
    root.dataset['kvVt'] = direction;
    let removeNames = writeNames(names.old ?? {});
    void getComputedStyle(root).viewTransitionName; // the capture must see the names

    let transition: ViewTransition;
    try {
      transition = document.startViewTransition(() => {
        removeNames();
        guarded(update);
        if (mine === latest) removeNames = writeNames(names.new ?? {});
      });
    } catch {
      running = null;
      delete root.dataset['kvVt'];
      removeNames();
      guarded(update);
      return nothing();
    }

    const record: Running = {transition, animations: [], removeNames: () => removeNames()};
    running = record;
    transition.updateCallbackDone.catch(() => {});

    const ready = transition.ready.then(
      () => play(record, typeof frames === 'function' ? frames(start) : frames, start),
      () => {},
    );

    const finished = new Promise<void>(resolve => {
      const end = () => (document.hidden ? clear() : void requestAnimationFrame(clear));
      const clear = () => {
        removeNames();
        if (mine === latest) {
          running = null;
          delete root.dataset['kvVt'];
        }
        resolve();
      };
      transition.finished.then(end, end);
    });
    return {viewTransition: transition, ready, finished};
  };

  function play(record: Running, frames: Frames, start: Record<string, Keyframe>): void {
    for (const [selector, keyframes] of Object.entries(frames)) {
      if (keyframes.length === 0) continue;
      try {
        const [first, ...rest] = keyframes;
        const animation = document.documentElement.animate([{...first, ...start[selector]}, ...rest], {
          pseudoElement: selector,
          duration: timing.ms('surface'),
          easing: timing.easing('surface'),
          fill: 'both',
        });
        record.animations.push({selector, animation});
      } catch {
        // this part of the page changes without motion
      }
    }
  }
}

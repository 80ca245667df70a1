export type Cancel = () => void;
type Work = () => void;
type Timing = KeyframeAnimationOptions;

/** Runs somebody else's work: what it throws reaches the console and stops nothing here. */
export function guarded(work: Work | null | undefined): void {
  try {
    work?.();
  } catch (failure) {
    reportError(failure);
  }
}

/** Takes the works out of a list and runs them in order. */
export function drain(works: Work[]): void {
  for (const work of works.splice(0)) guarded(work);
}

export function after(delay: number, work: Work): Cancel {
  const timer = setTimeout(work, delay);
  return () => clearTimeout(timer);
}

/** Before the next frame; a hidden page has none, so a timer stands in. */
export function nextFrame(work: Work): Cancel {
  if (document.hidden) return after(16, work);
  const frame = requestAnimationFrame(work);
  return () => cancelAnimationFrame(frame);
}

const running = new Set<Animation>();

/** Starts an animation; null where the platform refuses it. */
export function play(element: Element | null, keyframes: Keyframe[], timing: Timing): Animation | null {
  try {
    const animation = element?.animate(keyframes, timing);
    if (!animation) return null;
    const forget = () => void running.delete(animation);
    running.add(animation);
    animation.finished.then(forget, forget);
    return animation;
  } catch {
    return null;
  }
}

/** Ends an animation, and leaves the element as it is seen when `keep` is true. */
export function stop(animation: Animation | null | undefined, keep = false): void {
  try {
    if (keep) animation?.commitStyles();
  } catch {
    // an element that is not displayed shows nothing that could be kept
  }
  animation?.cancel();
}

export function stopAll(): void {
  for (const animation of running) stop(animation);
}

const LEAD = 1000 / 60; // ms; the first frame already shows movement
const LATE = 100; // ms to the first frame, after which the machine is too busy for fades

/** One motion under way. Its animations, frames and timers end together, and it ends once. */
export interface Run {
  readonly over: boolean;
  readonly animations: Animation[];
  play(element: Element | null, keyframes: Keyframe[], timing: Timing): Animation | null;
  /** Fades an element, or puts it at the end of its fade where frames are late: nobody looks at a bare surface. */
  fade(element: Element | null, from: string | number, to: number, timing: Timing): Animation | null;
  /** Slides an element vertically; both places are px from where it rests. */
  slide(element: Element | null, from: number, to: number, timing: Timing): Animation | null;
  /** Takes everything that has been started one frame on. */
  lead(): void;
  frame(work: Work): void;
  after(delay: number, work: Work): void;
  /** The latest moment of its end; a newer one replaces it. */
  deadline(delay: number, end: Work): void;
  /** False when it has ended before. */
  end(keep?: boolean): boolean;
}

export function createRun(): Run {
  const animations: Animation[] = [];
  const pending: Cancel[] = [];
  const began = performance.now();
  let late = false;
  let withdraw: Cancel = () => {};
  let over = false;

  const run: Run = {
    get over() {
      return over;
    },
    animations,
    play(element, keyframes, timing) {
      const animation = play(element, keyframes, timing);
      if (animation) animations.push(animation);
      return animation;
    },
    fade: (element, from, to, timing) =>
      run.play(element, [{opacity: from}, {opacity: to}], late ? {...timing, delay: 0, duration: 0} : timing),
    slide: (element, from, to, timing) =>
      run.play(element, [{translate: `0 ${from}px`}, {translate: `0 ${to}px`}], timing),
    lead() {
      for (const animation of animations) animation.currentTime = LEAD;
    },
    frame(work) {
      const draw = () => {
        late = performance.now() - began > LATE;
        work();
      };
      pending.push(nextFrame(draw));
    },
    after: (delay, work) => void pending.push(after(delay, work)),
    deadline(delay, end) {
      withdraw();
      withdraw = after(delay, end);
    },
    end(keep = false) {
      if (over) return false;
      over = true;
      withdraw();
      for (const cancel of pending) cancel();
      for (const animation of animations) stop(animation, keep);
      return true;
    },
  };
  return run;
}

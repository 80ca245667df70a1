/*
 * Slides an element from an offset to its place and keeps the running animation by element, so
 * that a second call can take over from the first. An entrance leaves the map when its animation
 * settles, its deadline passes or it is cancelled.
 */
import type {EntranceOptions} from './contract.ts';
import {after, type Cancel, play} from './run.ts';
import {ms, prefersStill, profile, scaled, timing} from './runtime.ts';

const TRAVEL = 24; // px on the strongest devices
const LONGEST = 800; // ms
const GRACE = 80; // ms

/** Lets single elements enter. One that is entering already goes on from the frame that it shows. */
export function createEntrances() {
  const running = new Map<HTMLElement, {animation: Animation; withdraw: Cancel}>();

  function end(element: HTMLElement): void {
    const entrance = running.get(element);
    running.delete(element);
    entrance?.withdraw();
    entrance?.animation.cancel();
  }

  function animate(
    element: HTMLElement | null | undefined,
    {axis = 'y', offset = scaled(TRAVEL), duration = ms('surface'), allowHidden = false}: EntranceOptions = {},
  ): Animation | null {
    if (!element) return null;
    let start: Keyframe | null = null;
    if (running.has(element)) {
      // Read before `end`, which cancels the animation and with it the frame on show.
      const {opacity, translate} = getComputedStyle(element);
      start = {opacity, translate: translate === 'none' ? '0 0' : translate};
      end(element);
    }
    if ((element.hidden && !allowHidden) || document.hidden || prefersStill() || !profile().screenMotion) return null;

    const way = typeof offset === 'string' ? offset : `${Math.round(offset)}px`;
    const time = Math.min(LONGEST, Math.max(0, duration));
    // Without an offset there is nothing to move, unless an interrupted entrance still has its way
    // to finish. The negated test also turns away a NaN duration.
    if ((way === '0px' && !start) || !(time > 0)) return null;

    start ??= {opacity: 1, translate: axis === 'x' ? `${way} 0` : `0 ${way}`};
    const move = {...timing('surface', 'response'), duration: time};
    const animation = play(element, [start, {opacity: 1, translate: '0 0'}], move);
    if (!animation) return null;
    const entrance = {animation, withdraw: after(time + GRACE, () => end(element))};
    running.set(element, entrance);
    // Cancelling rejects `finished`, and that arrives later, when a newer entrance may already
    // hold the element; the comparison leaves that one running.
    const over = () => {
      if (running.get(element) === entrance) end(element);
    };
    animation.finished.then(over, over);
    return animation;
  }

  return {
    animate,
    cancel(): void {
      for (const element of [...running.keys()]) end(element);
    },
  };
}

export type Entrances = ReturnType<typeof createEntrances>;

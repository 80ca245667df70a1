import {unit} from '../clamp.ts';
import {type Box, createField} from './field.ts';
import type {Theme} from './palette.ts';

const FRAME = 1 / 30; // s; at most so many frames are drawn
const LONGEST_STEP = 0.1; // s that the light ages at most after a pause
const DARK = 0.004; // energy below which nothing is seen

interface AuraOptions {
  /** Light that orbits the middle, or that rises from the lower edge. */
  shape?: 'halo' | 'horizon';
  theme?: Theme;
  /** px between neighbouring dots */
  spacing?: number;
  /** How lively the light is, 0 to 1. */
  level?: number;
  /** Highest pixel ratio that is drawn. */
  maxDpr?: number;
  /** The light has faded out and stopped. */
  onIdle?(): void;
}

/**
 * A soft light that breaks up into dots, on a canvas that its caller sizes and places. It draws 30 frames a second at
 * most, makes no object while it draws, and rests while it is dark or the page is hidden. Where motion is reduced it
 * shows single still frames.
 */
export function mount(
  canvas: HTMLCanvasElement,
  {shape = 'horizon', theme = 'night', spacing = 9, level: startLevel = 0.32, maxDpr = 2, onIdle}: AuraOptions = {},
) {
  const context = canvas.getContext('2d', {alpha: true});
  if (!context) return null;

  const field = createField(canvas, context, {halo: shape === 'halo', spacing, maxDpr});
  const stillness = matchMedia('(prefers-reduced-motion: reduce)');
  let colours: Theme = theme === 'day' ? 'day' : 'night';
  let level = unit(startLevel);
  let target = level;
  let surge = 0;
  let energy = 0;
  let energyTarget = 0;
  let wanted = false;
  let frame = 0; // the requested one; 0 while nothing runs
  let last = 0;
  let gatherEnds = 0; // s of the field's time

  const draw = () => field.draw(level, surge, energy);

  function halt(): void {
    cancelAnimationFrame(frame);
    frame = 0;
  }

  function drawStill(): void {
    level = target;
    surge = 0;
    energy = energyTarget;
    field.calm();
    draw();
  }

  function resume(): void {
    if (life.signal.aborted || frame !== 0 || document.hidden) return;
    if (stillness.matches) {
      drawStill();
      return;
    }
    last = 0;
    frame = requestAnimationFrame(tick);
  }

  function tick(now: number): void {
    const elapsed = last === 0 ? FRAME : (now - last) / 1000;
    if (elapsed >= 0.97 * FRAME) {
      last = now;
      step(Math.min(LONGEST_STEP, elapsed));
      draw();
      if (energyTarget === 0 && energy < DARK) {
        halt();
        field.clear();
        onIdle?.();
        return;
      }
    }
    frame = requestAnimationFrame(tick);
  }

  function step(seconds: number): void {
    level += (target - level) * Math.min(1, 6 * seconds);
    surge *= 0.12 ** seconds;
    if (surge < 0.002) surge = 0;
    energy += (energyTarget - energy) * Math.min(1, 4.5 * seconds);
    field.age(seconds);
    if (field.gathering && field.time >= gatherEnds) {
      field.holdGather();
      stop();
    }
  }

  function stop(): void {
    if (life.signal.aborted) return;
    wanted = false;
    energyTarget = 0;
    if (frame !== 0 && !stillness.matches) return; // fades out by itself
    halt();
    energy = 0;
    draw();
    onIdle?.();
  }

  /** What changes while nothing runs still shows. */
  function redraw(): void {
    if (frame === 0) draw();
  }

  const life = new AbortController();
  const {signal} = life;
  document.addEventListener(
    'visibilitychange',
    () => {
      if (document.hidden) halt();
      else if (wanted || energy > DARK) resume();
    },
    {signal},
  );
  stillness.addEventListener(
    'change',
    () => {
      halt();
      if (stillness.matches) drawStill();
      else if (wanted) resume();
    },
    {signal},
  );
  field.measure();
  field.paint(colours);
  const sizes =
    typeof ResizeObserver === 'function'
      ? new ResizeObserver(() => {
          if (field.measure()) draw(); // a canvas loses its picture with its size
        })
      : null;
  sizes?.observe(canvas);

  return {
    start(): void {
      if (signal.aborted) return;
      field.freeGather();
      wanted = true;
      energyTarget = 1;
      resume();
    },
    stop,

    setLevel(value: number): void {
      target = unit(value);
      if (stillness.matches || frame === 0) drawStill();
    },

    /** One ring that grows from a point given in parts of the canvas. */
    pulse(x = 0.5, y = shape === 'halo' ? 0.5 : 1, gain = 0.55): void {
      if (!stillness.matches) field.ring(x, y, gain);
    },

    /** The light draws together at `x`, a part of the width, and goes out. */
    gather(x = 0.5, {durationMs = 450}: {durationMs?: number} = {}): void {
      if (signal.aborted) return;
      const still = stillness.matches || document.hidden;
      const seconds = Math.max(0.05, (durationMs || 450) / 1000);
      field.gather(unit(x), seconds, still);
      if (still) {
        halt();
        stop();
        return;
      }
      gatherEnds = field.time + seconds;
      energyTarget = Math.max(1, energyTarget);
      resume();
    },

    /** The light rises for a moment. */
    swell(): void {
      if (signal.aborted) return;
      surge = 1;
      energyTarget = Math.max(1, energyTarget);
      if (!stillness.matches) field.ring(0.5, 1, 0.7);
      resume();
    },

    /** Keeps a box of the canvas free of dots. */
    keepClear(box: Box | null): void {
      field.keepClear(box);
      redraw();
    },

    setTheme(next: Theme): void {
      const now = next === 'day' ? 'day' : 'night';
      if (now === colours) return;
      colours = now;
      field.paint(now);
      redraw();
    },

    stats: () => ({...field.stats(), running: frame !== 0}),

    destroy(): void {
      halt();
      life.abort();
      sizes?.disconnect();
      field.clear();
    },
  };
}

export type Aura = NonNullable<ReturnType<typeof mount>>;

declare global {
  interface PageNames {
    OstrelAura: {mount: typeof mount};
  }
}

import type {Theme} from '../../shared/lib/page.ts';

interface HeroTheme {
  /** `weight` runs from 0, dark, to 1, light. */
  state(): {name: Theme; weight: number; transitioning: boolean};
  /** Answers whether the request changes anything. Without `immediate` the scene eases over to it. */
  set(next: string, options?: {immediate?: boolean}): boolean;
  /** Moves on by so many milliseconds and answers the weight. */
  step(delta: number): number;
  finish(): number;
}

/** How light a scene is drawn. It eases with the frames of the scene that owns it and keeps no clock of its own. */
export function createHeroTheme(initial = 'dark', {duration = 420} = {}): HeroTheme {
  let name: Theme = initial === 'light' ? 'light' : 'dark';
  const target = () => (name === 'light' ? 1 : 0);
  let weight = target();
  let start = weight;
  let elapsed = duration;

  function finish(): number {
    weight = target();
    elapsed = duration;
    return weight;
  }

  return {
    state: () => ({name, weight, transitioning: elapsed < duration}),

    set(next, {immediate = false} = {}) {
      if (next !== 'light' && next !== 'dark') return false;
      if (next === name && !immediate) return false;
      name = next;
      start = weight;
      elapsed = 0;
      if (immediate) finish();
      return true;
    },

    step(delta) {
      if (Number.isFinite(delta)) elapsed = Math.min(duration, elapsed + Math.max(0, delta));
      const t = elapsed / duration;
      weight = start + (target() - start) * t * t * (3 - 2 * t);
      return weight;
    },

    finish,
  };
}

import {smoothUnit, unit} from '../smooth-unit.ts';

/** A clock from one appearance weight to another. It runs only when its owner asks it, once a frame. */
export interface ThemeTransition {
  weight: number;
  target: number;
  from: number;
  started: number | null;
  moving: boolean;
  set(theme: unknown, now?: number, immediate?: boolean): void;
  update(now?: number): number;
}

export function passengerThemeTransition(theme: unknown = 'dark', {durationMs = 360} = {}): ThemeTransition {
  const start = endpoint(theme);
  return {
    weight: start,
    target: start,
    from: start,
    started: null,
    moving: false,

    set(next, now = 0, immediate = false) {
      this.update(now);
      const target = endpoint(next);
      if (target === this.target) return;

      this.target = target;
      this.from = this.weight;
      this.started = now;
      this.moving = !immediate && this.weight !== target;
      if (!this.moving) this.weight = target;
    },

    update(now = 0) {
      if (!this.moving) return this.weight;
      const passed = unit((now - (this.started ?? now)) / Math.max(1, durationMs));
      this.weight = passed === 1 ? this.target : this.from + (this.target - this.from) * smoothUnit(passed);
      this.moving = passed < 1;
      return this.weight;
    },
  };
}

/** A theme by name, or a weight of its own. */
function endpoint(theme: unknown): number {
  if (typeof theme === 'number' && Number.isFinite(theme)) return unit(theme);
  return theme === 'light' ? 1 : 0;
}

import {smoothUnit, unit} from '../../../shared/clamp.ts';

/** Eases the daylight on the city from one weight to another. It runs only when its owner asks it, once a frame. */
export interface DaylightClock {
  /** 0 to 1. */
  readonly weight: number;
  readonly moving: boolean;
  set(weight: number, now: number, immediate?: boolean): void;
  update(now: number): void;
}

export function daylightClock(start: number, durationMs: number): DaylightClock {
  let weight = unit(start);
  let target = weight;
  let from = weight;
  let started = 0;
  let moving = false;

  return {
    get weight() {
      return weight;
    },
    get moving() {
      return moving;
    },
    set(next, now, immediate = false) {
      update(now);
      if (unit(next) === target) return;
      target = unit(next);
      from = weight;
      started = now;
      moving = !immediate && weight !== target;
      if (!moving) weight = target;
    },
    update,
  };

  function update(now: number): void {
    if (!moving) return;
    const passed = unit((now - started) / durationMs);
    weight = passed === 1 ? target : from + (target - from) * smoothUnit(passed);
    moving = passed < 1;
  }
}

import {byId, isVisible} from './places.ts';
import type {Cancel} from './run.ts';
import {beat, ms} from './runtime.ts';

const DRAG = 6; // px
const LANDS = 132 / 290; // of the landing's duration, when the pin touches the ground

/** The map's pin is lifted for as long as the map is held, and lands when it is let go. */
export function createPinLift() {
  const held = new Set<number>();
  let press: {x: number; y: number; touch: boolean; moved: boolean} | null = null;
  let cancelBeat: Cancel = () => {};

  const lift = (lifted: boolean) => byId('pin-overlay')?.toggleAttribute('data-lifted', lifted);

  return {
    down({target, pointerId, pointerType, clientX: x, clientY: y}: PointerEvent): void {
      if (!(target instanceof Element) || !target.closest('#mobility-map-root') || !isVisible('s-pin')) return;
      held.add(pointerId);
      if (!press) {
        press = {x, y, touch: false, moved: false};
        cancelBeat();
        lift(true);
      }
      press.touch ||= pointerType === 'touch';
    },

    up({type, pointerId, clientX, clientY}: PointerEvent): void {
      if (!held.delete(pointerId) || !press) return;
      press.moved ||= Math.hypot(clientX - press.x, clientY - press.y) > DRAG;
      if (held.size > 0) return;
      const {touch, moved} = press;
      press = null;
      lift(false);
      if (touch && moved && type === 'pointerup') cancelBeat = beat('pinLanded', Math.round(ms('land') * LANDS));
    },

    reset(): void {
      if (!press) return;
      press = null;
      held.clear();
      lift(false);
    },
  };
}

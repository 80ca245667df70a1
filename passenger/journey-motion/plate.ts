import {byId, shiftOf} from './places.ts';
import type {Run} from './run.ts';

type Owner = 'hop' | 'found' | 'arrival' | 'hold';

/** The surface whose ground the plate shows. A change while it is in sight is a cross-fade. */
type Look = 'booking' | 'ride' | 'window' | 'page';

/** px of the plate's round corners, which a surface that fills the window leaves above it. */
export const CORNERS = 30;

/**
 * The opaque ground on which surfaces travel. What rides on it gives up its own ground meanwhile, so content can fade
 * without the map showing through. One motion owns it at a time, and only that one can put it away.
 */
export function createPlate() {
  let owner: Owner | null = null;
  let home: {parent: Node | null; next: Node | null} | null = null;

  const element = () => byId('journey-plate');

  function place(plate: HTMLElement, host: HTMLElement | null) {
    home ??= {parent: plate.parentNode, next: plate.nextSibling};
    if (host && plate.parentNode !== host) host.append(plate);
    if (!host && plate.parentNode !== home.parent) home.parent?.insertBefore(plate, home.next);
  }

  return {
    element,

    /** Puts the plate's top edge at `top`, inside a host or in the page itself. */
    show(by: Owner, top: number, look: Look, host: HTMLElement | null = null): void {
      const plate = element();
      if (!plate) return;
      for (const animation of plate.getAnimations?.() ?? []) animation.cancel(); // of an owner before
      place(plate, host);
      plate.dataset['look'] = look;
      plate.style.translate = `0 ${top.toFixed(1)}px`;
      plate.hidden = false;
      owner = by;
    },

    /** Lets the plate travel with what rides on it; it then stands at `to`. */
    travel(run: Run, from: number, to: number, timing: KeyframeAnimationOptions): Animation | null {
      const plate = element();
      if (!plate) return null;
      plate.style.translate = `0 ${to}px`;
      return Math.abs(to - from) < 1 ? null : run.slide(plate, from, to, timing);
    },

    turn(look: Look): void {
      const plate = element();
      if (plate) plate.dataset['look'] = look;
    },

    hide(by: Owner): void {
      const plate = element();
      if (owner !== by || !plate) return;
      owner = null;
      plate.hidden = true;
      place(plate, null);
    },

    /** Where its top edge is seen; null while it is put away. */
    top(): number | null {
      const plate = element();
      return plate && !plate.hidden ? shiftOf(plate) : null;
    },
  };
}

export type Plate = ReturnType<typeof createPlate>;

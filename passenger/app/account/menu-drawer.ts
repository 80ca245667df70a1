import {element, isVisible} from '../../page/library.ts';
import {motion} from '../../page/neighbours.ts';

const RESTING_DEPTH = 0.965; // scale of home and the map while the drawer lies over them
const EASING = 'cubic-bezier(.22,.78,.26,1)';
const WHOLE_WAY = {out: 235, back: 260}; // ms
const ENTRANCE = 215; // ms, where the page's own motion is missing

/** Nothing may slide: the device asks for it, or the iOS shell does. */
export const standsStill = () =>
  matchMedia('(prefers-reduced-motion: reduce)').matches ||
  document.documentElement.dataset['iosReducedMotion'] === 'true';

function play(layer: HTMLElement, from: Keyframe, to: Keyframe, timing: KeyframeAnimationOptions): Animation[] {
  return typeof layer.animate === 'function' ? [layer.animate([from, to], timing)] : [];
}

/**
 * Where the drawer is, in px to the right of its place, and how it comes to rest. The glass moves with the panel, and the
 * picture of the map in it moves against it, so that the city stands still behind a lens that travels. Every motion plays
 * over the end state, which is written first.
 */
export function createMenuDrawer(screen: HTMLElement, panel: HTMLElement, gone: () => void) {
  const glass = element('menu-map-glass');
  const pictures = [...glass.querySelectorAll('canvas')];
  let closing = false;
  let slides: Animation[] = [];
  let depths: Animation[] = [];

  const shift = (x: number) => `translateX(${x}px)`;
  const depthAt = (x: number, width: number) =>
    RESTING_DEPTH + (1 - RESTING_DEPTH) * Math.min(1, x / Math.max(1, width));

  function place(x: number): void {
    for (const part of [panel, glass]) part.style.transform = x ? shift(x) : '';
    for (const picture of pictures) picture.style.translate = x ? `${-x}px 0` : '';
  }

  function sink(from: number, to: number, duration = 0, easing = EASING): void {
    for (const depth of depths) depth.cancel();
    const still = standsStill();
    const layers = ['mobility-map-root', 's-home'].flatMap(id => document.getElementById(id) ?? []);
    for (const layer of layers) layer.style.scale = still || to === 1 ? '' : String(to);
    depths =
      still || duration === 0 || from === to
        ? []
        : layers.flatMap(layer => play(layer, {scale: from}, {scale: to}, {duration, easing}));
  }

  function stopSlides(): void {
    const stopped = slides;
    slides = [];
    for (const slide of stopped) slide.cancel();
  }

  /** Takes hold of the drawer where it is seen. */
  function take(width: number): number {
    const x = Math.min(width, Math.max(0, panel.getBoundingClientRect().left));
    motion()?.interruptMenuOpen?.();
    stopSlides();
    closing = false;
    place(x);
    const depth = depthAt(x, width);
    sink(depth, depth);
    return x;
  }

  function settle(dismiss: boolean): void {
    if (closing) return;
    const width = panel.offsetWidth;
    const from = take(width);
    const end = dismiss ? width : 0;
    closing = dismiss;
    const share = Math.abs(end - from) / Math.max(1, width);
    const duration = standsStill() ? 0 : Math.round((dismiss ? WHOLE_WAY.out : WHOLE_WAY.back) * Math.sqrt(share));
    screen.toggleAttribute('data-glass-moving', duration > 0);
    place(end);
    sink(depthAt(from, width), dismiss ? 1 : RESTING_DEPTH, duration);

    const timing = {duration, easing: EASING};
    if (duration > 0) {
      slides = [
        ...[panel, glass].flatMap(part => play(part, {transform: shift(from)}, {transform: shift(end)}, timing)),
        ...pictures.flatMap(one => play(one, {translate: `${-from}px 0`}, {translate: `${-end}px 0`}, timing)),
      ];
    }
    const [lead] = slides;
    const rested = () => {
      if (slides[0] !== lead) return; // somebody has taken hold of it meanwhile
      slides = [];
      screen.removeAttribute('data-glass-moving');
      if (closing && isVisible('s-menu')) gone();
    };
    if (lead) lead.finished.then(rested, () => {});
    else rested();
  }

  function reset(): void {
    closing = false;
    stopSlides();
    screen.removeAttribute('data-glass-moving');
    place(0);
  }

  return {
    take,
    settle,
    isClosing: () => closing,
    /** On its way, whoever moves it. */
    isMoving: () => closing || screen.hasAttribute('data-glass-entering') || screen.hasAttribute('data-glass-moving'),
    /** A finger moves it. */
    drag(x: number, width: number): void {
      place(x);
      if (standsStill()) return;
      screen.setAttribute('data-glass-moving', '');
      const depth = depthAt(x, width);
      sink(depth, depth);
    },
    /** The page's motion slides it in; home and the map sink back in the same time. */
    enter(): void {
      reset();
      const {duration, easing} = motion()?.menuEnterTiming?.() ?? {duration: ENTRANCE, easing: EASING};
      sink(1, RESTING_DEPTH, duration, easing);
    },
    leave(): void {
      reset();
      sink(1, 1);
    },
    /** Motion is no longer wanted: what moves is at its end at once. */
    finish(): void {
      motion()?.interruptMenuOpen?.();
      for (const slide of slides) slide.finish();
      sink(1, 1);
      screen.removeAttribute('data-glass-moving');
    },
  };
}

export type MenuDrawer = ReturnType<typeof createMenuDrawer>;

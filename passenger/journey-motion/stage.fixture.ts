/*
 * Sets up a document in which the choreographer can run and be measured without a rendering
 * engine. `openPage` writes the markup, replaces the platform's animation and measuring calls, and
 * creates the choreographer on top. What it then animates lands in one shared list, from which
 * `seen` works out the current place or opacity. The replaced `getComputedStyle` and
 * `getBoundingClientRect` read through `seen` too, so the choreographer and the test get the same
 * picture. That list and the open choreographer are module state, so one page exists at a time and
 * `openPage` has to come first.
 */
import {vi} from 'vitest';
import {page} from '../../shared/page-scope.ts';
import type {JourneyMotion} from './contract.ts';
import {create} from './journey-motion.ts';

/**
 * A page with the passenger's screens whose animations follow the test's clock. They run evenly, so that a test can
 * say where things are seen at any moment. Use it with fake timers.
 */

export const WINDOW = {width: 390, height: 800};

/**
 * No screen is visible in the markup; `openPage` marks the first one. The plate starts hidden,
 * which `leftovers` takes as its state of rest.
 */
const SCREENS = `
<div id="mobility-map-root" data-first-light></div>
<div id="passenger-map-display"></div>
<div id="journey-plate" class="journey-plate" hidden></div>
<section class="screen" id="s-home"><header class="home-header"></header><div id="passenger-booking-dock"><h1>Накъде?</h1></div></section>
<section class="screen" id="s-dest"><div class="destination-sheet"></div></section>
<section class="screen" id="s-pin"><div id="pin-overlay"></div><div class="pin-sheet"><h1>Тук</h1></div></section>
<section class="screen" id="s-options"><header></header><div class="options-sheet"><button id="btn-order"></button></div></section>
<section class="screen" id="s-searching"><div class="searching-sheet"></div></section>
<section class="screen" id="s-active"><header class="active-top"></header><div class="active-map-actions"></div>
  <div class="active-arrival" id="active-arrival-panel"><p class="active-phase-heading"></p><b class="active-eta-duration">4 мин</b></div>
  <section id="boarding-experience"></section></section>
<section class="screen account-screen" id="s-rate"><div class="rating-wrap"><span class="finish-check"><svg><path/></svg></span>
  <section class="finish-trip"><div class="finish-fare"></div><p></p></section><section class="finish-review"></section></div></section>
<section class="screen account-screen" id="s-menu"><div class="account-wrap"></div></section>
<section class="screen account-screen" id="s-wallet"><div class="account-wrap"></div></section>`;

/** Where the sheets rest: viewport y of their tops. */
const TOPS: Record<string, number> = {
  'passenger-booking-dock': 500,
  'searching-sheet': 460,
  'options-sheet': 300,
  'active-arrival-panel': 400,
  'finish-fare': 100,
};

/**
 * The class name is compared as a whole, so an element with two classes needs an entry by id.
 * Without an entry the top is 0, and a shift is then the viewport place itself, as for the plate.
 */
const named = (element: Element) => TOPS[element.id] ?? TOPS[element.className] ?? 0;

/**
 * An animation that computes its state when asked, from the time since it began. Nothing ticks;
 * the one timer it sets settles `finished`.
 */
class TimedAnimation {
  cancelled = false;
  readonly finished: Promise<unknown>;
  #begun = performance.now();
  /**
   * Replaced by the promise's `reject` in the constructor, so that `cancel` can settle `finished`
   * from outside.
   */
  #cancel = (_reason: Error) => {};

  constructor(
    readonly element: HTMLElement,
    readonly keyframes: Keyframe[],
    readonly timing: KeyframeAnimationOptions,
  ) {
    this.finished = new Promise((resolve, reject) => {
      this.#cancel = reject;
      setTimeout(resolve, this.#length);
    });
    // A cancelled animation rejects `finished`. This handler keeps that from counting as an
    // unhandled rejection when nobody else listens.
    this.finished.catch(() => {});
  }

  get #length() {
    return Number(this.timing.duration) + (this.timing.delay ?? 0);
  }
  get currentTime() {
    return performance.now() - this.#begun;
  }
  /**
   * Moves the beginning instead of storing a time: at clock 1000, setting 16 makes it 984, and the
   * animation runs on from there. `lead` in `run.ts` relies on this.
   */
  set currentTime(time: number) {
    this.#begun = performance.now() - time;
  }
  /**
   * This is about running, not about being seen: with a forwards fill, `value` goes on answering
   * after the animation is over.
   */
  get over() {
    return this.cancelled || this.currentTime >= this.#length;
  }
  /**
   * After a natural end the rejection has no effect, but the flag still takes away what a fill was
   * holding.
   */
  cancel() {
    if (this.cancelled) return;
    this.cancelled = true;
    this.#cancel(new Error('cancelled'));
  }
  /**
   * Has to come before `cancel`, after which `value` answers null and there is nothing left to
   * keep. `stop` in `run.ts` keeps that order.
   */
  commitStyles() {
    for (const property of ['translate', 'opacity'] as const) {
      const value = this.value(property);
      if (value !== null) this.element.style.setProperty(property, value);
    }
  }

  /** What it shows of a property at this moment; null when it leaves the property alone. */
  value(property: 'translate' | 'opacity'): string | null {
    // Outside its active time an animation shows something only if its fill covers that side. A
    // fade from 0 to 1 over 200 ms with a delay of 100 gives null at 50 ms, or 0 with a backwards
    // fill, and 0.5 at 200 ms.
    const {fill = 'none', delay = 0, duration} = this.timing;
    // The first and last keyframes alone count; those between them are passed over.
    const [first, last] = [this.keyframes[0]?.[property], this.keyframes.at(-1)?.[property]];
    const time = this.currentTime - delay;
    const before = time < 0 && fill !== 'backwards' && fill !== 'both';
    const after = time >= Number(duration) && fill !== 'forwards' && fill !== 'both';
    if (this.cancelled || first == null || last == null || before || after) return null;
    // A duration of 0 would divide by zero, so it counts as finished. The clamp serves the filled
    // times before and after the movement.
    const progress = duration === 0 ? 1 : Math.min(1, Math.max(0, time / Number(duration)));
    const numbers = (value: unknown) => String(value).split(' ').map(Number.parseFloat);
    const starts = numbers(first);
    // Each part is mixed on its own and units are dropped: halfway from `0 460px` to `0 0px` the
    // answer is `0px 230px`.
    const mixed = numbers(last).map((end, i) => (starts[i] ?? 0) + (end - (starts[i] ?? 0)) * progress);
    return property === 'opacity' ? String(mixed[0]) : mixed.map(part => `${part}px`).join(' ');
  }
}

/** What is seen of an element: the newest animation, else its own style. */
export function seen(element: Element, property: 'translate' | 'opacity'): string {
  // Later animations win, as on the platform. One that answers null, such as a cancelled one, lets
  // an older one or the element's own style show through.
  for (const animation of animations.toReversed()) {
    const value = animation.element === element ? animation.value(property) : null;
    if (value !== null) return value;
  }
  return (element as HTMLElement).style.getPropertyValue(property) || (property === 'opacity' ? '1' : 'none');
}

/**
 * Reads the vertical part: `0 90px` gives 90. `none` has no second part, and the NaN that follows
 * becomes 0.
 */
export const shift = (element: Element) => Number.parseFloat(seen(element, 'translate').split(' ')[1] ?? '') || 0;

export const topOf = (element: Element) => named(element) + shift(element);

let animations: TimedAnimation[] = [];
let opened: JourneyMotion | null = null;

export const moving = (element: Element) => animations.some(one => one.element === element && !one.over);

/**
 * Throws instead of returning null, so a wrong selector fails where it is used.
 */
export const $ = (selector: string): HTMLElement => {
  const found = document.querySelector<HTMLElement>(selector);
  if (!found) throw new Error(`The page has no ${selector}`);
  return found;
};

/** px from the top at which the plate is seen; null while it is put away. */
export const plateTop = () => ($('#journey-plate').hidden ? null : shift($('#journey-plate')));

/**
 * The replaced calls read this object each time they are asked, so a test can change it after
 * `openPage`. `floating` answers each media query that does not mention `reduced`.
 */
export interface Device {
  reduced?: boolean;
  floating?: boolean;
  hidden?: boolean;
  tier?: 'low' | 'balanced' | 'high';
}

export function openPage(screen: string, device: Device = {}): {motion: JourneyMotion; device: Device; show: Show} {
  // The previous choreographer is destroyed while its own elements are still in the document,
  // before the markup is replaced.
  opened?.destroy();
  animations = [];
  document.body.innerHTML = SCREENS;
  $(`#${screen}`).classList.add('visible');
  Object.assign(globalThis, {innerWidth: WINDOW.width, innerHeight: WINDOW.height});
  vi.spyOn(document, 'hidden', 'get').mockImplementation(() => device.hidden === true);
  vi.stubGlobal('matchMedia', (query: string) => ({
    matches: query.includes('reduced') ? device.reduced === true : device.floating === true,
    addEventListener() {},
  }));
  // The work handed over is never run, so idle tasks stay out of the tests.
  vi.stubGlobal('requestIdleCallback', () => 0);
  vi.stubGlobal('getComputedStyle', (element: HTMLElement) => ({
    translate: seen(element, 'translate'),
    opacity: seen(element, 'opacity'),
    top: 'auto',
    right: '0px',
    bottom: '0px',
    left: '0px',
  }));
  // `play` in `run.ts` ends up here. The list keeps the order of starting, which `seen` needs to
  // find the newest.
  HTMLElement.prototype.animate = function (this: HTMLElement, keyframes, timing) {
    const animation = new TimedAnimation(this, keyframes as Keyframe[], timing as KeyframeAnimationOptions);
    animations.push(animation);
    return animation as unknown as Animation;
  };
  HTMLElement.prototype.getAnimations = function (this: HTMLElement) {
    return animations.filter(one => one.element === this && !one.over) as unknown as Animation[];
  };
  HTMLElement.prototype.getBoundingClientRect = function (this: HTMLElement) {
    const top = topOf(this);
    // The height comes from the resting top, so a shifted sheet keeps its size and sinks below the
    // window: 460 shifted by 30 gives a top of 490 and a bottom of 830.
    return new DOMRect(0, top, WINDOW.width, WINDOW.height - named(this));
  };
  // Without this object `runtime.ts` falls back to its own durations, curves and permissions. A
  // test that needs a member sets it after opening the page.
  delete page.OstrelMotion;
  page.OstrelUiMotion = {
    current: () => ({
      tier: device.tier ?? 'high',
      reduced: device.reduced === true,
      screenMotion: true,
      durationFactor: 1,
      blurPx: 0,
      gloss: 0,
    }),
  };
  // Created last, so that whatever it reads or measures at the beginning already comes from the
  // calls and markup above.
  const motion = create();
  opened = motion;

  /** What the client library's `show` does. */
  const show: Show = id => {
    const previous = document.querySelector('.screen.visible')?.id ?? '';
    // A mock, so that a test can see when and how often the change was applied. The classes are
    // switched before the event, and listeners find the new screen in place.
    const apply = vi.fn(() => {
      for (const one of document.querySelectorAll('.screen')) one.classList.toggle('visible', one.id === id);
      document.dispatchEvent(new CustomEvent('screenchange', {detail: id}));
    });
    // False means that the choreographer did not take the change over, so it is applied here at
    // once. Otherwise the choreographer calls `apply` itself.
    if (!motion.transition(id, apply, previous)) apply();
    return apply;
  };
  return {motion, device, show};
}

export type Show = (screen: string) => ReturnType<typeof vi.fn>;

/** Hides or shows the page. */
export function look(device: Device, away: boolean): void {
  // Set before the event, because listeners read `document.hidden` when it reaches them.
  device.hidden = away;
  document.dispatchEvent(new Event('visibilitychange'));
}

/** Gives the window its other shape. */
export function turn(): void {
  // Flips `innerWidth` between 390 and 800; `innerHeight` stays as it was.
  globalThis.innerWidth = globalThis.innerWidth === WINDOW.width ? WINDOW.height : WINDOW.width;
  dispatchEvent(new Event('resize'));
}

/** Marks, styles and locks that a motion may only lend; nothing of them may stay. */
export function leftovers(): string[] {
  return [...document.querySelectorAll<HTMLElement>('*')].flatMap(element => {
    // Three marks may stay: `edge`, `instant` and `staggered`. `data-kv-stagger` is still
    // reported, since the pattern excludes the longer word only.
    const marks = element.getAttributeNames().filter(name => /^data-kv-(?!edge|instant|staggered)/.test(name));
    const styles = ['translate', 'opacity', 'visibility'].filter(name => element.style.getPropertyValue(name));
    const name = element.id || element.className;
    // The plate is judged by `hidden` alone: once it is put away, styles left on it do not count.
    if (element.id === 'journey-plate') return element.hidden ? [] : ['the plate is shown'];
    return [...marks, ...styles, ...(element.inert ? ['inert'] : [])].map(what => `${name}: ${what}`);
  });
}

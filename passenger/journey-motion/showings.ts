import {page} from '../../shared/page-scope.ts';
import {isShown, isVisible} from './places.ts';
import {after, guarded, play} from './run.ts';
import {allows, ms, still, tier, timing} from './runtime.ts';

/* Small motions of things that appear or change where they stand. */

const POP_STEP = 30; // ms between two stars
const ROWS_RISE = 500; // ms

export function reveal(element: HTMLElement | null | undefined): Animation | null {
  if (!element || !isShown(element) || still()) return null;
  return play(element, [{opacity: 0}, {opacity: 1}], timing('effect'));
}

/** The booking map fades in whole; the mark that hides it until then goes for good. */
export function firstLight(root: HTMLElement): boolean {
  if (!root.hasAttribute('data-first-light')) return false;
  root.removeAttribute('data-first-light');
  const duration = 2 * ms('effect');
  if (duration === 0 || document.hidden || root.hidden) return false;
  return play(root, [{opacity: 0}, {opacity: 1}], {...timing('effect'), duration}) !== null;
}

export function stars(buttons: Iterable<HTMLButtonElement>, score: number): Animation[] {
  if (still()) return [];
  const step = tier() === 'low' ? 0 : POP_STEP;
  return [...buttons]
    .filter(({value}) => Number(value) <= score)
    .flatMap((star, i) => {
      const move = {...timing('pop'), delay: i * step, fill: 'backwards'} as const;
      return play(star, [{scale: 0.8}, {scale: 1}], move) ?? [];
    });
}

export function firstRender(list: HTMLElement | null, rows: Iterable<Element> = list?.children ?? []): boolean {
  if (!list || list.hasAttribute('data-kv-staggered')) return false;
  list.setAttribute('data-kv-staggered', '');
  const stagger = page.OstrelMotion?.stagger;
  const shown = [...rows].filter(row => row instanceof HTMLElement && !row.hidden);
  if (!stagger || still() || document.documentElement.hasAttribute('data-kv-vt') || shown.length === 0) return false;

  list.setAttribute('data-kv-stagger', '');
  after(ROWS_RISE, () => list.removeAttribute('data-kv-stagger'));
  stagger(shown, {y: 8});
  return true;
}

const FADE = {
  '::view-transition-old(root)': [{opacity: 1}, {opacity: 0}],
  '::view-transition-new(root)': [{opacity: 0}, {opacity: 1}],
};

/** Colours change in a cross-fade of the whole page, unless something moves or the live ride is on the screen. */
export function themeChange(update: () => void): boolean {
  const transition = page.OstrelMotion?.transition;
  const webkit = CSS.supports('-webkit-touch-callout: none');
  if (typeof update !== 'function' || !transition || !allows('vt') || webkit || isVisible('s-active')) return false;
  let taken = false;
  guarded(() => {
    transition(update, {direction: 'theme', frames: FADE});
    taken = true;
  });
  return taken;
}

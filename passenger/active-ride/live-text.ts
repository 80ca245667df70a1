import type {LiveTextOptions} from '../../shared/lib/ui-motion/contract.ts';
import {page} from '../../shared/page-scope.ts';
import type {RideStatus} from '../../shared/records.ts';

/** What each element was last given, in Bulgarian, and in which phase; the page may show it translated. */
const written = new WeakMap<Element, {text: string; status: RideStatus | undefined}>();

/**
 * The one writer of the panel's changing texts. A text that stays the same is left alone, with its translation; numbers
 * roll, phrases are exchanged, and when a ride starts everything takes its new value at once. Answers whether there was
 * something to write.
 */
export function activeText(
  element: HTMLElement,
  text: string,
  kind: 'roll' | 'swap' = 'roll',
  {instant = false, ...options}: LiveTextOptions = {},
): boolean {
  const known = written.get(element);
  const status = page.currentRide?.status;
  const before = known?.text ?? element.textContent ?? '';
  written.set(element, {text, status});
  if (text === before) return false;

  const starts = status === 'in_progress' && known?.status !== status;
  const motion = page.OstrelMotion;
  if (motion && (known || (before && text))) {
    try {
      motion[kind](element, text, {...options, instant: instant || starts || !before || !text});
      return true;
    } catch {
      // the words matter, not how they come
    }
  }
  element.textContent = text;
  return true;
}

/** Text that is never watched while it changes, or too long to move: names, addresses, plates. */
export const activeFact = (element: HTMLElement, text: string) => activeText(element, text, 'swap', {instant: true});

/** An attribute that is read out or shown; one that stands there already, be it in English, is not written again. */
export function activeLabel(element: Element, name: 'aria-label' | 'title', text: string): void {
  const shown = element.getAttribute(name);
  if (shown !== text && shown !== page.OstrelPassengerLocale?.t(text)) element.setAttribute(name, text);
}

export function activeVisible(element: HTMLElement, visible: boolean): void {
  if (element.hidden === visible) element.hidden = !visible;
}

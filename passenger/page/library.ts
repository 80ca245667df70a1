import {page} from '../../shared/page-scope.ts';
import {motion} from './neighbours.ts';

/*
 * The client library's helpers that keep state of their own and therefore exist once on the page. Pure ones (`$`,
 * `esc`, `icon`, `debounce`) come straight from `shared/lib/page.ts`.
 */

export function show(screen: ScreenId): void {
  page.show?.(screen);
}

export function toast(message: string, type: '' | 'error' | 'success' = '', ms?: number): void {
  page.toast?.(message, type, ms);
}

export type ScreenId =
  | 's-login'
  | 's-home'
  | 's-dest'
  | 's-pin'
  | 's-options'
  | 's-searching'
  | 's-active'
  | 's-rate'
  | 's-menu'
  | 's-wallet'
  | 's-history'
  | 's-profile';

/** The screen that the passenger sees. During a completion hold the ride screen stays visible under the receipt. */
export function visibleScreen(): ScreenId | null {
  const shown = document.querySelector('.screen.visible')?.id;
  return (shown as ScreenId | undefined) ?? null;
}

export function isVisible(screen: ScreenId): boolean {
  return document.getElementById(screen)?.classList.contains('visible') === true;
}

/** An element that the page document is known to hold; a missing one is a fault of the page and not of the moment. */
export function element<E extends HTMLElement = HTMLElement>(id: string): E {
  const found = document.getElementById(id);
  if (!found) throw new Error(`The page has no element ${id}.`);
  return found as E;
}

/** What to tell the passenger about a failure. */
export function messageOf(failure: unknown): string {
  return failure instanceof Error ? failure.message : String(failure);
}

/** Runs work that measures the layout or moves a map, once the change of screen has landed. */
export function afterHop(work: () => void): void {
  const journey = motion();
  if (journey?.afterHop) journey.afterHop(work);
  else work();
}

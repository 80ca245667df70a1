/* Where things are seen and where they rest. Every motion reads this before it writes anything in the same frame. */

/** px that an element is shown below the place where it rests, animations counted in. */
export function shiftOf(element: Element): number {
  return Number.parseFloat(getComputedStyle(element).translate?.split(' ')[1] ?? '') || 0;
}

/** Viewport y of an element's top as it is seen; null when it has none. */
export function topOf(element: Element | null | undefined): number | null {
  const top = element?.getBoundingClientRect().top;
  return Number.isFinite(top) ? (top as number) : null;
}

export function restingTop(element: Element | null | undefined): number | null {
  const top = topOf(element);
  return element && top !== null ? top - shiftOf(element) : null;
}

export const isShown = (element: HTMLElement) => !element.closest('[hidden]');

export const byId = (id: string) => document.getElementById(id);

export const isVisible = (screen: string) => byId(screen)?.classList.contains('visible') === true;

/** Layouts in which the sheets are cards that float free of the lower edge. */
export const floating = () => matchMedia('(orientation: landscape), (min-width: 760px)').matches;

/** The sheet of each booking screen. */
const SHEETS: Record<string, string> = {
  's-home': '#passenger-booking-dock',
  's-dest': '.destination-sheet',
  's-pin': '.pin-sheet',
  's-searching': '.searching-sheet',
  's-options': '.options-sheet',
};

export const hasSheet = (screen: string) => screen in SHEETS;

export function sheetOf(screen: string): HTMLElement | null {
  const sheet = SHEETS[screen];
  return (sheet && byId(screen)?.querySelector<HTMLElement>(sheet)) || null;
}

/** What a screen shows beside its map. */
export function contentOf(screen: HTMLElement, except?: Element | null): HTMLElement[] {
  return [...screen.children].filter(
    (child): child is HTMLElement =>
      child instanceof HTMLElement &&
      child !== except &&
      !child.hidden &&
      !child.matches('.map-full, .journey-plate, .journey-aura'),
  );
}

export function setOpacity(elements: Iterable<HTMLElement | null>, value: string): void {
  for (const element of elements) if (element) element.style.opacity = value;
}

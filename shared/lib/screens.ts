import {page} from '../page-scope.ts';

const FAIL_OPEN = 600; // ms; a screen hop that has not swapped the screens by then is overruled

let newest = 0;

/**
 * Makes one screen the visible one and announces it with `screenchange`. The journey's motion may take the swap
 * over to place it in its first frame; it never keeps the passenger from the new screen.
 */
export function show(screenId: string): void {
  const previous = document.querySelector('.screen.visible')?.id ?? '';
  const mine = ++newest;
  let applied = false;

  function apply() {
    if (applied) return;
    applied = true;
    for (const screen of document.querySelectorAll('.screen.visible')) screen.classList.remove('visible');
    document.getElementById(screenId)?.classList.add('visible');
    document.dispatchEvent(new CustomEvent('screenchange', {detail: screenId}));
  }

  let taken = false;
  try {
    taken = page.OstrelScreenTransition?.(screenId, apply, previous) === true;
  } catch {
    // a swap without motion is still a swap
  }
  if (!taken) {
    apply();
    return;
  }
  if (applied) return;
  setTimeout(() => {
    if (mine === newest) apply();
  }, FAIL_OPEN);
}

/** Answers true when it will call `apply` itself, at once or in its first frame. */
type ScreenTransition = (screenId: string, apply: () => void, previousScreenId: string) => boolean;

declare global {
  interface PageNames {
    show: typeof show;
    OstrelScreenTransition: ScreenTransition;
  }
}

import {wantsPlain} from './menu-glass.ts';

const LATEST = 400; // ms, where the platform does not tell when it is idle

const savesData = () => (navigator as {connection?: {saveData?: boolean}}).connection?.saveData === true;

/**
 * Has the reflections on the drawer's glass ready before it is opened. The addresses are those of the style sheet, which
 * are relative to its place, so `base` is the address of a script that lies beside it.
 */
export function warmMenuPictures(base: string): void {
  const warmed = new Set<string>();
  let waiting = false;
  const atHome = () => !document.hidden && document.getElementById('s-home')?.classList.contains('visible') === true;

  function warm(): void {
    waiting = false;
    if (!atHome() || wantsPlain() || savesData()) return;
    const tone = document.documentElement.dataset['theme'] === 'light' ? 'day' : 'night';
    for (const kind of ['film', 'edge']) {
      const {href} = new URL(`media/menu-${kind}-${tone}.webp`, base);
      if (warmed.has(href)) continue;
      warmed.add(href);
      const picture = new Image();
      picture.decoding = 'async';
      picture.fetchPriority = 'low';
      picture.src = href;
      picture.decode().catch(() => warmed.delete(href));
    }
  }

  function soon(): void {
    if (waiting || !atHome()) return;
    waiting = true;
    void (globalThis.requestIdleCallback?.(warm) ?? setTimeout(warm, LATEST));
  }
  document.addEventListener('screenchange', soon);
  document.addEventListener('themechange', soon);
}

import {ostrelAssetUrl} from './release.ts';

/** The first element that matches, or null. */
export function $<E extends Element = HTMLElement>(selector: string): E | null {
  return document.querySelector<E>(selector);
}

export function $$<E extends Element = HTMLElement>(selector: string): E[] {
  return [...document.querySelectorAll<E>(selector)];
}

const ENTITIES: Record<string, string> = {'&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;'};

/** The value as text that is safe inside markup and attribute values. */
export function esc(value: unknown): string {
  return String(value ?? '').replace(/[&<>"']/g, character => ENTITIES[character] ?? character);
}

/** Markup of an icon from the sprite; assistive technology does not see it. */
export function icon(name: string, className = ''): string {
  const sprite = ostrelAssetUrl('/shared/icons.svg');
  return `<svg class="${esc(`icon ${className}`.trim())}" aria-hidden="true"><use href="${sprite}#${esc(name)}"></use></svg>`;
}

/** Fills every element that names an icon in `data-icon`. */
export function drawIcons(root: ParentNode): void {
  for (const element of root.querySelectorAll<HTMLElement>('[data-icon]')) {
    element.innerHTML = icon(element.dataset['icon'] ?? '');
  }
}

/** Runs `fn` once the calls have paused for `ms`, with the arguments of the last one. */
export function debounce<Args extends unknown[]>(fn: (...args: Args) => void, ms: number): (...args: Args) => void {
  let pending: ReturnType<typeof setTimeout> | undefined;
  return (...args) => {
    clearTimeout(pending);
    pending = setTimeout(() => fn(...args), ms);
  };
}

export type Theme = 'light' | 'dark';

/** Switches the page's colours. The choice is remembered for the next visit unless `persist` is false. */
export function setTheme(theme: string, {persist = true} = {}): void {
  const applied: Theme = theme === 'dark' ? 'dark' : 'light';
  document.documentElement.dataset['theme'] = applied;
  if (persist) {
    try {
      localStorage.setItem('kx_theme', applied);
    } catch {
      // a full or forbidden storage costs the memory, not the colours
    }
  }
  document.dispatchEvent(new CustomEvent('themechange', {detail: applied}));
}

declare global {
  interface PageNames {
    $: typeof $;
    $$: typeof $$;
    esc: typeof esc;
    icon: typeof icon;
    debounce: typeof debounce;
    setTheme: typeof setTheme;
  }
}

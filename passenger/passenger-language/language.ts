import type {ApiClient} from '../../shared/lib/api-client.ts';
import {createAccountLanguage, type Language} from './account-language.ts';
import {createLiveTranslation} from './live-translation.ts';
import {createTranslator, type Dictionary} from './translator.ts';

const CHOICE = 'kx-passenger-language';
const PENDING = 'kx-passenger-language-pending';

export type PassengerLocale = ReturnType<typeof createPassengerLocale>['locale'];

/** The page in Bulgarian, as it is written, or in English, rendered in place. `start` applies the stored choice. */
export function createPassengerLocale(dictionary: Dictionary, api: () => ApiClient | undefined) {
  let language: Language = read(CHOICE) === 'en' ? 'en' : 'bg';
  let applied: Language | null = null;

  const translate = createTranslator(dictionary);
  function t(value: string): string;
  function t<Value>(value: Value): Value;
  function t(value: unknown) {
    return language === 'en' && typeof value === 'string' ? translate(value) : value;
  }
  const live = createLiveTranslation(t, () => language === 'en');
  const sync = createAccountLanguage({
    api,
    language: () => language,
    pending: {get: () => read(PENDING) === '1', clear: () => localStorage.removeItem(PENDING)},
    adopt(next) {
      store(CHOICE, next);
      apply(next);
    },
  });

  function apply(next: Language): void {
    if (next === applied) return;
    const restoring = applied === 'en';
    language = applied = next;
    document.documentElement.lang = next;
    if (next === 'en' || restoring) translatePage();
    for (const toggle of document.querySelectorAll('[data-language-toggle]')) {
      toggle.textContent = next.toUpperCase();
      toggle.setAttribute('aria-label', t('BG · Смени на английски'));
    }
    if (next === 'en') live.watch(document.body);
    else live.unwatch();
    document.dispatchEvent(new Event('passenger-language-change'));
  }

  function translatePage(): void {
    live.translateTree(document.body);
    const title = document.querySelector('head title')?.firstChild;
    if (title instanceof Text) live.translateSlot(title, 'text');
  }

  function start(): void {
    apply(language);
    document.addEventListener('click', ({target}) => {
      if (!(target instanceof Element) || !target.closest('[data-language-toggle]')) return;
      const next = language === 'bg' ? 'en' : 'bg';
      store(CHOICE, next);
      store(PENDING, '1');
      apply(next);
      void sync(true);
    });
  }

  const locale = {
    /** English for texts that never reach the page's elements; the same value while Bulgarian is chosen. */
    t,
    sync,
    get language() {
      return language;
    },
  };
  return {locale, start};
}

/** Device storage that is blocked counts as empty, and the choice then lasts as long as the page. */
function read(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

function store(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // as above
  }
}

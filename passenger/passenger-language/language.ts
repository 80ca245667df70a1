import type {ApiClient} from '../../shared/lib/api-client.ts';
import {page} from '../../shared/page-scope.ts';
import {whenNeeded} from '../../shared/when-needed.ts';
import {createAccountLanguage, type Language} from './account-language.ts';
import {createLiveTranslation} from './live-translation.ts';
import {createTranslator, type Dictionary} from './translator.ts';

const CHOICE = 'kx-passenger-language';
const PENDING = 'kx-passenger-language-pending';

export type PassengerLocale = ReturnType<typeof createPassengerLocale>['locale'];

export interface LocaleOptions {
  /** The English texts, which a start in Bulgarian does without. */
  dictionary(): Dictionary | undefined;
  fetchDictionary(): Promise<unknown>;
  api(): ApiClient | undefined;
}

/** The page in Bulgarian, as it is written, or in English, rendered in place. `start` applies the stored choice. */
export function createPassengerLocale({dictionary, fetchDictionary, api}: LocaleOptions) {
  /** What the passenger wants, which is not what the page speaks while the English texts are missing. */
  let chosen: Language = read(CHOICE) === 'en' ? 'en' : 'bg';
  let language: Language = dictionary() ? chosen : 'bg';
  let applied: Language | null = null;

  const translator = whenNeeded(() => createTranslator(dictionary() ?? {}));
  function t(value: string): string;
  function t<Value>(value: Value): Value;
  function t(value: unknown) {
    return language === 'en' && typeof value === 'string' ? translator()(value) : value;
  }
  const live = createLiveTranslation(t, () => language === 'en');
  const sync = createAccountLanguage({
    api,
    language: () => chosen,
    pending: {get: () => read(PENDING) === '1', clear: () => localStorage.removeItem(PENDING)},
    adopt(next) {
      choose(next);
      void whenReadable(next, () => apply(next)).catch(() => {}); // else the next start brings it
    },
  });

  function choose(next: Language): void {
    chosen = next;
    store(CHOICE, next);
  }

  /** Does the work at once where it can; English waits for its texts, and a newer choice for nobody. */
  let newest = 0;
  async function whenReadable(next: Language, work: () => void): Promise<void> {
    const mine = ++newest;
    if (next === 'en' && !dictionary()) await fetchDictionary();
    if (mine === newest) work();
  }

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
    if (language !== chosen) void whenReadable(chosen, () => apply(chosen)).catch(() => {});
    document.addEventListener('click', ({target}) => {
      if (!(target instanceof Element) || !target.closest('[data-language-toggle]')) return;
      const next = language === 'bg' ? 'en' : 'bg';
      whenReadable(next, () => {
        choose(next);
        store(PENDING, '1');
        apply(next);
        void sync(true);
      }).catch(failure => page.toast?.(failure.message, 'error'));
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

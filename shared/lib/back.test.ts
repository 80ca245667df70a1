// @vitest-environment happy-dom
import {beforeEach, expect, test, vi} from 'vitest';
import {page} from '../page-scope.ts';
import {installAppBack} from './back.ts';

const clicked: string[] = [];

/** The page with these parts, every element displayed. */
function stage(markup: string, {path = '/', userAgent = 'Browser', state = null as unknown} = {}) {
  document.body.innerHTML = markup;
  clicked.length = 0;
  for (const element of document.querySelectorAll<HTMLElement>('[id]')) {
    element.getClientRects = () => [{}] as unknown as DOMRectList;
    element.addEventListener('click', event => event.target === element && clicked.push(element.id));
  }
  const entries: unknown[] = [state];
  const history = {
    get state() {
      return entries.at(-1);
    },
    pushState: (state: unknown) => entries.push(state),
    back: vi.fn(),
  };
  const view = Object.assign(new EventTarget(), {location: {pathname: path}, navigator: {userAgent}, history});
  const root = new Proxy(document, {
    get(target, name) {
      if (name === 'addEventListener') return (_type: string, listener: typeof press) => (press = listener);
      const value = Reflect.get(target, name);
      return typeof value === 'function' ? value.bind(target) : value;
    },
  });
  let press = (_event: {isTrusted: boolean; target: Element | null}) => {};
  installAppBack(view as unknown as Window, root);
  const arrive = () => view.dispatchEvent(Object.assign(new Event('popstate'), {state: entries.at(-1) ?? null}));
  return {
    history,
    entries,
    tap: (target: Element | null = document.body) => press({isTrusted: true, target}),
    browserBack() {
      entries.pop();
      arrive();
    },
    forward(state: unknown) {
      entries.push(state);
      arrive();
    },
  };
}

beforeEach(() => {
  delete page.OstrelAppBack;
});

const screen = (id: string, control: string, attributes = '') =>
  `<div class="screen visible" id="${id}"><button id="${control}" ${attributes}></button></div>`;

test.each([
  [screen('s-pin', 'btn-pin-back'), true, ['btn-pin-back']],
  [screen('s-rate', 'btn-skip-rating'), true, ['btn-skip-rating']],
  [screen('s-rate', 'btn-send-rating'), true, ['btn-send-rating']], // rated: there is nothing to skip
  [screen('s-options', 'btn-opt-back', 'disabled'), false, []],
  [screen('s-options', 'btn-opt-back', 'hidden'), false, []],
  [screen('s-active', 'boarding-map'), true, ['boarding-map']],
  [screen('s-login', 'welcome-guide-signin'), true, ['welcome-guide-signin']],
  [screen('s-home', 'btn-where'), false, []],
  ['<button id="register-back"></button>', true, ['register-back']],
  [
    '<p id="operation-panel" data-sheet-state="expanded"></p><i id="driver-sheet-grip"></i>',
    true,
    ['driver-sheet-grip'],
  ],
  ['<p id="operation-panel" data-sheet-state="medium"></p><i id="driver-sheet-grip"></i>', false, []],
])('%s: Back answers %s', (markup, handled, clicks) => {
  stage(markup);
  expect(page.OstrelAppBack?.()).toBe(handled);
  expect(clicked).toEqual(clicks);
});

test('an open dialog takes the Back, also when it refuses to close', () => {
  stage(`${screen('s-pin', 'btn-pin-back')}<dialog id="first"></dialog><dialog id="second"></dialog>`);
  const [first, second] = document.querySelectorAll('dialog');
  first?.showModal();
  second?.showModal();
  expect(page.OstrelAppBack?.()).toBe(true);
  expect([first?.open, second?.open]).toEqual([true, false]);

  first?.addEventListener('cancel', event => event.preventDefault());
  expect(page.OstrelAppBack?.()).toBe(true);
  expect(first?.open).toBe(true);
  expect(clicked).toEqual([]);
});

test('the dialog in use comes first, by its own way back if it has one', () => {
  stage('<dialog id="list"><button id="support-back"></button></dialog><dialog id="hint"></dialog>');
  const [list, hint] = document.querySelectorAll('dialog');
  list?.show();
  hint?.show();
  list?.querySelector('button')?.focus();
  expect(page.OstrelAppBack?.()).toBe(true);
  expect([clicked, list?.open, hint?.open]).toEqual([['support-back'], true, true]);
});

test('a dialog that the account opened leads back to its place there', () => {
  stage('<button id="account-toggle"></button><button id="mi-fares"></button><dialog data-return-account="mi-fares">');
  document.querySelector('dialog')?.showModal();
  expect(page.OstrelAppBack?.()).toBe(true);
  expect([clicked, document.activeElement?.id]).toEqual([['account-toggle'], 'mi-fares']);
});

test('the browser keeps one extra entry however many steps are undone, and leaves when none is left', () => {
  const {tap, browserBack, entries, history} = stage(screen('s-pin', 'btn-pin-back'));
  tap();
  tap();
  for (let i = 0; i < 10; i++) browserBack();
  expect(clicked).toHaveLength(10);
  expect(entries).toHaveLength(2);
  expect(history.back).not.toHaveBeenCalled();

  document.querySelector('.screen')?.setAttribute('id', 's-home');
  browserBack();
  expect(entries).toHaveLength(1);
  expect(history.back).toHaveBeenCalledOnce();
});

test('a reload on the extra entry, or the way forward to it, needs no other one', () => {
  const {tap, browserBack, entries, forward} = stage(screen('s-home', 'btn-where'), {state: {ostrelTaxiBack: '/'}});
  tap();
  expect(entries).toHaveLength(1);
  browserBack();
  forward({ostrelTaxiBack: '/'});
  tap();
  expect(entries).toHaveLength(1);
});

test('a link arms nothing, nor does the Android shell, and other pages have no handler', () => {
  const {tap, entries} = stage('<a href="/install/"><span></span></a>');
  tap(document.querySelector('span'));
  expect(entries).toHaveLength(1);

  const shell = stage(screen('s-pin', 'btn-pin-back'), {userAgent: 'Browser OstrelTaxi/3'});
  shell.tap();
  expect(shell.entries).toHaveLength(1);
  expect(page.OstrelAppBack?.()).toBe(true);

  delete page.OstrelAppBack;
  stage('', {path: '/admin/'});
  expect(page.OstrelAppBack).toBeUndefined();
});

// @vitest-environment happy-dom
import {beforeEach, expect, test} from 'vitest';
import {page} from '../page-scope.ts';
import {installAppBack} from './back.ts';

/**
 * Emptied in place by each stage, because the click listeners keep writing to this same array.
 */
const clicked: string[] = [];

interface Entry {
  state: unknown;
  /** Made by a tap or by the passenger's own navigation, not by the page alone. */
  tapped: boolean;
}

/** A tab in which the page came after another one. Like the strictest browsers it passes over entries without a tap. */
function createTab(state: unknown) {
  const entries: Entry[] = [
    {state: null, tapped: true},
    {state, tapped: true},
  ];
  let at = 1;
  let tapping = false;
  let asked = 0; // steps that the page has asked for and that are not made yet
  const view = new EventTarget();

  // A step outside the list does nothing. At index 0 no popstate is sent, since the page that
  // would hear it has been left.
  function go(by: number) {
    if (!entries[at + by]) return;
    at += by;
    if (at > 0) view.dispatchEvent(Object.assign(new Event('popstate'), {state: entries[at]?.state}));
  }
  const untapped = (from: number) => {
    let i = from;
    while (entries[i]?.tapped === false) i--;
    return i;
  };

  const history = {
    get state() {
      return entries[at]?.state;
    },
    // The index moves first and everything from there on is replaced, so a push drops the entries
    // ahead, as in a browser.
    pushState: (pushed: unknown) => void entries.splice(++at, Infinity, {state: pushed, tapped: tapping}),
    back: () => void asked--,
    forward: () => void asked++,
  };
  return {
    view,
    history,
    entries,
    left: () => at === 0,
    tap(press: () => void) {
      tapping = true;
      press();
      tapping = false;
    },
    /** The browser makes the steps that the page has asked for. */
    settle() {
      // The count is cleared before the move, because the popstate listener may ask for another
      // step while it runs.
      const by = asked;
      asked = 0;
      go(by);
    },
    // From an entry without a tap, Back goes to the one before the nearest tapped entry. With
    // index 2 untapped and 1 tapped that is 1 - 1 - 2 = -2, which leaves the page; from a tapped
    // index 2 it stops at 1.
    back: () => go(entries[at]?.tapped ? -1 : untapped(at) - 1 - at),
    forward: () => go(1),
  };
}

/** The page with these parts, every element displayed. */
function stage(markup: string, {path = '/', userAgent = 'Browser', state = null as unknown} = {}) {
  document.body.innerHTML = markup;
  clicked.length = 0;
  for (const element of document.querySelectorAll<HTMLElement>('[id]')) {
    // A control without client rects counts as not displayed. One rect for each element with an id
    // leaves it to the hidden and disabled attributes to decide.
    element.getClientRects = () => [{}] as unknown as DOMRectList;
    element.addEventListener('click', event => event.target === element && clicked.push(element.id));
  }
  const tab = createTab(state);
  const view = Object.assign(tab.view, {location: {pathname: path}, navigator: {userAgent}, history: tab.history});
  // Catches the page's click listener, so that a test can call it with isTrusted set, which a
  // scripted event cannot have. Other methods are bound to the real document, because they do not
  // work on a proxy.
  const root = new Proxy(document, {
    get(target, name) {
      if (name === 'addEventListener') return (_type: string, listener: typeof press) => (press = listener);
      const value = Reflect.get(target, name);
      return typeof value === 'function' ? value.bind(target) : value;
    },
  });
  let press = (_event: {isTrusted: boolean; target: Element | null}) => {};
  installAppBack(view as unknown as Window, root);
  return {
    ...tab,
    tap: (target: Element | null = document.body) => tab.tap(() => press({isTrusted: true, target})),
    /** The browser's Back, and what the page makes of it. */
    goBack() {
      tab.back();
      tab.settle();
    },
  };
}

beforeEach(() => {
  delete page.OstrelAppBack;
});

const screen = (id: string, control: string, attributes = '') =>
  `<div class="screen visible" id="${id}"><button id="${control}" ${attributes}></button></div>`;

// A screen with a back control of its own ends the search even if that control is disabled or
// hidden, hence false for s-options. Without a visible screen the search goes on to register-back,
// then to the grip of the driver's sheet, which counts only while the sheet is expanded.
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

// Without focus in a dialog the last open one in document order is taken, here the second. A
// prevented cancel keeps the first open, yet the screen below gets no click.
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

// By document order the hint would be taken; the focus inside the list decides instead. Its button
// is clicked in place of a cancel, so both dialogs stay open.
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

// The click leaves the markup as it is, so s-pin has a step to undo each time. The first tap
// pushed the entry at index 2; the later taps find the page armed and push nothing, so the count
// stays 3.
test('however many steps are undone, one extra entry stays, and Back leaves when none is left', () => {
  const {tap, goBack, entries, left} = stage(screen('s-pin', 'btn-pin-back'));
  tap();
  tap();
  for (let i = 1; i <= 5; i++) {
    goBack();
    expect([clicked.length, entries.length, left()]).toEqual([i, 3, false]);
    if (i === 3) tap();
  }

  document.querySelector('.screen')?.setAttribute('id', 's-home');
  goBack();
  expect([clicked.length, left()]).toEqual([5, true]);
});

test('a tap while the page returns to its extra entry finds the step undone, once', () => {
  const {tap, back, settle, entries} = stage(screen('s-pin', 'btn-pin-back'));
  tap();
  // Not settled yet: the page is on index 1 and has asked for the step forward. The next tap
  // undoes the owed step itself, and the popstate that follows finds nothing owed.
  back();
  tap();
  expect(clicked).toHaveLength(1);
  settle();
  expect([clicked.length, entries.length]).toEqual([1, 3]);
});

test('a step that was owed when the page was left is not undone after the return to it', () => {
  const {tap, back, view} = stage(screen('s-pin', 'btn-pin-back'));
  tap();
  back();
  view.dispatchEvent(new Event('pagehide'));
  // Nothing is owed after pagehide, so this tap arms a new entry instead of clicking the control.
  tap();
  expect(clicked).toEqual([]);
});

test('a reload on the extra entry, or the way forward to it, needs no other one', () => {
  // The marker holds the page's own path, so the page counts as armed from the start.
  const reloaded = stage(screen('s-pin', 'btn-pin-back'), {state: {ostrelTaxiBack: '/'}});
  reloaded.tap();
  expect(reloaded.entries).toHaveLength(2);

  const {tap, forward, goBack, entries, left} = stage(screen('s-home', 'btn-where'));
  tap();
  goBack();
  expect(left()).toBe(true);
  forward();
  forward();
  tap();
  expect(entries).toHaveLength(3);
  goBack();
  expect(left()).toBe(true);
});

test('a link arms nothing, nor does the Android shell, and other pages have no handler', () => {
  const {tap, entries} = stage('<a href="/install/"><span></span></a>');
  tap(document.querySelector('span'));
  expect(entries).toHaveLength(2);

  // With this user agent no click listener is installed and the tap does nothing; the published
  // handler still answers.
  const shell = stage(screen('s-pin', 'btn-pin-back'), {userAgent: 'Browser OstrelTaxi/3'});
  shell.tap();
  expect(shell.entries).toHaveLength(2);
  expect(page.OstrelAppBack?.()).toBe(true);

  delete page.OstrelAppBack;
  stage('', {path: '/admin/'});
  expect(page.OstrelAppBack).toBeUndefined();
});

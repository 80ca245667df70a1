/*
 * Puts the real page into a described state without running its scripts, and measures whether that
 * state can be read and used. `withoutScripts` has to come before the page is loaded;
 * `showExample` then loads the remaining style sheets, rebuilds the body for the example and, if
 * asked, translates it. `layoutFaults` examines whatever is shown at that moment and answers with
 * sentences, an empty list meaning that nothing was found.
 */
import type {BrowserContext, Page} from '@playwright/test';
import {ENGLISH} from '../passenger/passenger-english/english.ts';
import {createTranslator} from '../passenger/passenger-language/translator.ts';
import type {Example} from './gallery-examples.ts';

/*
 * The page standing still: its markup and styles without its scripts, in the state that an example describes. Layouts
 * can be looked at and held this way without a journey to each of them.
 */

const translate = createTranslator(ENGLISH);

/**
 * Scripts are answered with an empty body instead of being refused, so their tags load without an
 * error.
 */
export async function withoutScripts(browser: BrowserContext): Promise<void> {
  await browser.route('**/*.js*', route => route.fulfill({contentType: 'text/javascript', body: ''}));

  // The runners of these files wrap named functions, also those that go to the browser.
  await browser.addInitScript('globalThis.__name = value => value');
}

/**
 * The sheets come first, because `stage` measures heights that depend on them. The translation
 * comes last, as it works on the texts that the example has put in.
 */
export async function showExample(
  page: Page,
  example: Example,
  {theme = 'dark', english = false}: {theme?: 'dark' | 'light'; english?: boolean} = {},
): Promise<void> {
  await bringLaterSheets(page);
  await stage(page, example, theme);
  if (english) await speakEnglish(page);
}

/** Without its scripts nobody brings the sheets that the first screen does without. */
async function bringLaterSheets(page: Page) {
  await page.evaluate(() =>
    Promise.all(
      [...document.querySelectorAll<HTMLLinkElement>('link[rel="soon-stylesheet"]')].map(
        link =>
          new Promise(resolve => {
            // The handler is set before `rel` changes, since that change starts the loading. A
            // sheet that has been switched no longer fits the selector, so a later call doesn't
            // wait for it.
            link.onload = resolve;
            link.rel = 'stylesheet';
          }),
      ),
    ),
  );
}

/** Puts the page, as it was loaded, into an example's state, as its scripts would. */
async function stage(page: Page, example: Example, theme: string) {
  await page.evaluate(
    ({example, theme}) => {
      const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
      const still = window as {loaded?: Node};
      // The first call keeps a copy of the untouched body, and every call shows a fresh copy of
      // that one. Examples therefore don't add up when several are shown on the same page.
      still.loaded ??= document.body.cloneNode(true);
      document.body.replaceWith(still.loaded.cloneNode(true));
      // The root element is not replaced with the body, so the theme has to be set each time.
      document.documentElement.dataset['theme'] = theme;
      document.querySelector('#passenger-launch')?.remove();
      document.querySelector('#mobility-map-root')?.removeAttribute('data-first-light');
      document.body.insertAdjacentHTML('beforeend', '<div id="toasts"></div>');
      for (const place of all('[data-icon]')) {
        place.innerHTML = `<svg class="icon" aria-hidden="true"><use href="/shared/icons.svg#${place.dataset['icon']}"/></svg>`;
      }
      for (const [selector, markup] of Object.entries(example.fill ?? {})) {
        for (const place of all(selector)) place.innerHTML = markup;
      }
      // A null takes the attribute away and any other value sets it: `{disabled: null}` enables a
      // button, `{disabled: ''}` disables it.
      for (const [selector, attributes] of Object.entries(example.set ?? {})) {
        for (const [name, value] of Object.entries(attributes)) {
          for (const element of all(selector)) {
            if (value === null) element.removeAttribute(name);
            else element.setAttribute(name, value);
          }
        }
      }
      // The selectors are joined with commas. An empty list would give an empty selector, which
      // `querySelectorAll` rejects with an error, so the tag name `none`, which fits nothing,
      // steps in.
      for (const element of all((example.show ?? []).join() || 'none')) element.hidden = false;
      for (const element of all((example.hide ?? []).join() || 'none')) element.hidden = true;
      const screen = document.getElementById(example.screen);
      screen?.classList.add('visible');

      // Measured only now, after the contents are filled in and the screen is visible; a hidden
      // sheet would have no height. Without a sheet the height is 0px.
      const sheet = screen?.querySelector<HTMLElement>(':scope > .sheet');
      const height = `${sheet?.offsetHeight ?? 0}px`;
      for (const name of ['home', 'pin', 'quote', 'searching']) {
        document.body.style.setProperty(`--${name}-dock-height`, height);
      }
      screen?.style.setProperty('--ride-sheet-height', height);

      // The map's buttons go where the sheet leaves them no room.
      const foot = document.querySelector('#map-foot')?.getBoundingClientRect();
      document.body.dataset['mapFoot'] = foot && foot.top < innerHeight ? 'seen' : 'hidden';
      // If the top of the screen has no parts, the maximum is -Infinity and the map's buttons keep
      // their room. With a header that ends at 120, buttons that start at 96 lose it.
      const header = Math.max(...all('.active-top > *').map(part => part.getBoundingClientRect().bottom));
      const tools = document.querySelector('.active-map-actions')?.getBoundingClientRect();
      if (tools && tools.top < header) screen?.setAttribute('data-map-room', 'false');
      // Opened as a modal, it also gets the `open` attribute by which `layoutFaults` finds it.
      if (example.dialog) document.querySelector<HTMLDialogElement>(example.dialog)?.showModal();
    },
    {example, theme},
  );
  // A font that arrives late would change the width of words after they were measured.
  await page.evaluate(() => document.fonts.ready.then(() => undefined));
  // The timer is set within a frame and so runs after it, when the last changes have been laid
  // out.
  await page.evaluate(() => new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve))));
}

/** Puts the texts of the page into English, as its language switch would. */
async function speakEnglish(page: Page) {
  // Nodes can't leave the browser, so a handle to the list stays there and only strings travel:
  // out to be translated, and back in the same order. Placeholders are collected as attribute
  // nodes, which have a `nodeValue` just as texts do.
  const nodes = await page.evaluateHandle(() => {
    const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    const texts: Text[] = [];
    while (walker.nextNode()) texts.push(walker.currentNode as Text);
    const hints = [...document.querySelectorAll('[placeholder]')].map(field => field.getAttributeNode('placeholder'));
    return [...texts, ...hints.filter(hint => hint !== null)];
  });
  const written = await nodes.evaluate(all => all.map(node => node.nodeValue ?? ''));
  await nodes.evaluate((all, english) => {
    // The translation at a position belongs to the node at the same position, so the list must not
    // change between the two trips.
    for (const [at, node] of all.entries()) node.nodeValue = english[at] ?? '';
  }, written.map(translate));
}

/** What nobody may have to put up with: words that are cut or broken, and controls that are out of reach. */
export function layoutFaults(page: Page): Promise<string[]> {
  return page.evaluate(() => {
    // A set, because a word that is split over several boxes could report the same fault more than
    // once.
    const faults = new Set<string>();
    // An open dialog goes first, as it lies over the screen.
    const root = document.querySelector('dialog[open]') ?? document.querySelector('.screen.visible');
    if (!root) return ['nothing is shown'];
    // Leaves out what can't be seen, and also icons, parts hidden from assistive technology and a
    // few classes that are not to be judged.
    const shown = (element: Element) =>
      element.checkVisibility({visibilityProperty: true, opacityProperty: true}) &&
      !element.closest('svg, [aria-hidden="true"], .spoken, .kv-live, .ride-updates-stages');
    // Names an element by the nearest id: a span of class `price` within `#quote` becomes `#quote
    // price`, and the element with the id itself just `#quote`.
    const name = (element: Element) => {
      const named = element.closest('[id]');
      return `#${named?.id ?? ''}${named === element ? '' : ` ${element.className || element.localName}`}`;
    };

    // Where a box ends that can't be scrolled, whatever lies beyond is lost.
    const scrolls = (overflow: string) => overflow === 'auto' || overflow === 'scroll';
    // Climbs from the word's holder to the root and answers with the first box that cuts it off.
    // Once an ancestor scrolls in one direction, boxes further out no longer count in that
    // direction, because the word can be brought into view. Sideways 1 pixel is forgiven and
    // vertically 3: with an edge at 10, a word starting at 9.5 passes and one at 8.5 is cut.
    const cutBy = ({left, right, top, bottom}: DOMRect, from: Element) => {
      let [across, along] = [true, true];
      for (let element: Element | null = from; element && (across || along); element = element.parentElement) {
        const {overflowX, overflowY, position} = getComputedStyle(element);
        const edge = element.getBoundingClientRect();
        if (scrolls(overflowX)) across = false;
        else if (across && overflowX !== 'visible' && (left < edge.left - 1 || right > edge.right + 1))
          return name(element);
        if (scrolls(overflowY)) along = false;
        else if (along && overflowY !== 'visible' && (top < edge.top - 3 || bottom > edge.bottom + 3))
          return name(element);
        // A fixed box is placed against the window, so the boxes around it are not asked.
        if (position === 'fixed') break;
      }
      // Only the sides of the window count, since a page may well go on below.
      return across && (left < -1 || right > innerWidth + 1) ? 'the window' : null;
    };

    const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
    const range = document.createRange();
    while (walker.nextNode()) {
      const text = walker.currentNode as Text;
      const holder = text.parentElement;
      if (!holder || !text.data.trim() || !shown(holder)) continue;
      for (const {0: word, index} of text.data.matchAll(/\S+/g)) {
        range.setStart(text, index);
        range.setEnd(text, index + word.length);
        // A word that wraps has one box per line, and each is checked.
        for (const box of range.getClientRects()) {
          const edge = cutBy(box, holder);
          if (edge) faults.add(`“${word}” is cut by ${edge}`);
          const control = holder.closest('button, a, .btn, .chip')?.getBoundingClientRect();
          // Catches words that leave their button sideways even where nothing cuts them off.
          const out = control && (box.left < control.left - 1 || box.right > control.right + 1);
          if (out) faults.add(`“${word}” sticks out of ${name(holder)}`);
        }
        if (word.includes('@')) continue; // an address breaks where it must
        // Only runs of letters and digits must stay whole. A word with a hyphen may wrap after it,
        // but neither of its halves may be split.
        for (const {0: part, index: at} of word.matchAll(/[\p{L}\p{N}]+/gu)) {
          range.setStart(text, index + at);
          range.setEnd(text, index + at + part.length);
          // Tops are rounded, so boxes at 99.8 and 100.2 count as one line. Empty boxes are left
          // out, because they could look like a second line.
          const lines = new Set(
            [...range.getClientRects()].filter(({width}) => width > 0).map(({top}) => Math.round(top)),
          );
          if (lines.size > 1) faults.add(`“${part}” is broken in ${name(holder)}`);
        }
      }
    }

    // Comes after the texts, because scrolling to the controls may move what was measured there.
    for (const control of root.querySelectorAll<HTMLElement>('button, a[href], input, textarea, select, summary')) {
      if (!shown(control) || control.matches('[tabindex="-1"]')) continue;
      // A control further down a scrolling sheet is within reach, so it is brought into view
      // first. The jump is instant, so that the position read next is already the final one.
      control.scrollIntoView({block: 'center', inline: 'nearest', behavior: 'instant'});
      const {left, top, width, height} = control.getBoundingClientRect();
      if (width === 0) continue;
      // Asks what a finger would hit in the middle: a control at (100, 40) of 200 by 48 is tested
      // at (200, 64). Outside the window the answer is null.
      const hit = document.elementFromPoint(left + width / 2, top + height / 2);
      // A part of the control counts as a hit, and so does an element around it or a label that
      // holds it. Anything else lies on top and is named in the fault.
      const felt = hit && (control.contains(hit) || hit.contains(control) || hit.closest('label')?.contains(control));
      if (!felt) faults.add(`${name(control)} is ${hit ? `under ${name(hit)}` : 'off the screen'}`);
    }
    return [...faults];
  });
}

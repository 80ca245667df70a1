/*
 * Builds the page with pageDocument, parses it in a happy-dom window and checks the markup alone,
 * without running its scripts. One document that is not a release is made before the tests and
 * shared by them; they only read it, so their order does not matter. Most expectations compare a
 * list of offenders with an empty one, so a failure names them.
 */
import {Window} from 'happy-dom';
import {beforeAll, expect, test} from 'vitest';
import {iconSprite} from '../build/icons.ts';
import {pageDocument} from '../build/page-document.ts';

let page: Window['document'];

beforeAll(async () => {
  page = await written({release: false});
});

/** Scripts and style sheets are addresses here, not part of what is looked at. */
async function written({release}: {release: boolean}) {
  const markup = await pageDocument({version: '0123456789abcdef0123', release});
  const {document} = new Window();
  document.write(markup.replace(/<script[\s\S]*?<\/script>|<link[^>]*>/g, ''));
  return document;
}

const all = (selector: string) => [...page.querySelectorAll(selector)];

test('every id stands once, and every reference to one finds it', () => {
  const ids = all('[id]').map(({id}) => id);
  // indexOf finds the first place, so in a, b, a only the last a differs from its own position and
  // is reported.
  expect(ids.filter((id, at) => ids.indexOf(id) !== at)).toEqual([]);

  const references = ['for', 'aria-labelledby', 'aria-describedby', 'aria-controls', 'data-identity-password-toggle'];
  // One attribute may name several ids with spaces between them, and each has to exist.
  const missing = references.flatMap(name =>
    all(`[${name}]`)
      .flatMap(element => (element.getAttribute(name) ?? '').split(' '))
      .filter(id => !ids.includes(id)),
  );
  expect(missing).toEqual([]);
});

test('every icon that the page names is in the sprite', () => {
  const drawn = new Set([...iconSprite().matchAll(/<symbol id="([^"]+)"/g)].map(([, name]) => name));
  const named = [
    ...all('use').map(use => use.getAttribute('href')?.split('#')[1]),
    ...all('[data-icon]').map(element => element.getAttribute('data-icon')),
  ];
  expect([...new Set(named)].filter(name => name && !drawn.has(name))).toEqual([]);
});

test('every control and field has a name to be called by', () => {
  const nameless = all('button, a, input:not([type=hidden]), textarea').filter(element => {
    // Left out is what lies in a part both hidden and inert, or is hidden from assistive
    // technology.
    if (element.closest('[hidden][inert], [aria-hidden=true]') || element.getAttribute('aria-hidden')) return false;
    const labelled = element.id ? page.querySelector(`label[for="${element.id}"]`) : null;
    const text = (labelled ?? element.closest('label') ?? element).textContent?.trim();
    return !text && !element.getAttribute('aria-label');
  });
  expect(nameless.map(({id, outerHTML}) => id || outerHTML)).toEqual([]);
});

test('no screen shows before a script has chosen one', () => {
  // The comparison covers the order too: a screen added, removed or moved in the markup has to
  // change here as well.
  expect(all('.screen').map(({id}) => id)).toEqual(
    'login home dest pin options searching active rate menu wallet history profile'.split(' ').map(name => `s-${name}`),
  );
  expect(all('.screen.visible')).toEqual([]);
});

test('a release without the number of the dispatcher hides the line that would dial it', async () => {
  expect(page.querySelector('#mi-call')?.hasAttribute('hidden')).toBe(false);
  expect((await written({release: true})).querySelector('#mi-call')?.hasAttribute('hidden')).toBe(true);
});

/*
 * Checks that small screens and large text leave everything readable and reachable. One group
 * draws the gallery examples at three sizes in two languages and gathers layout faults; the other
 * walks the live page by keyboard and gathers what had the focus unseen. Both compare a list with
 * an empty one, so a failure names what was found instead of stopping at the first fault.
 */
import type {Page} from '@playwright/test';
import {EXAMPLES} from '../gallery-examples.ts';
import {layoutFaults, showExample, withoutScripts} from '../still-page.ts';
import {expect, test} from './service.ts';

/** The reader's own text size, as the browser's settings have it. */
async function readLarge(page: Page) {
  // CDP sessions exist only in Chromium browsers, so tests that call this cannot run in others.
  const browser = await page.context().newCDPSession(page);
  await browser.send('Page.enable');
  // Twice the usual browser defaults of 16 and 13.
  await browser.send('Page.setFontSizes', {fontSizes: {standard: 32, fixed: 26}});
}

for (const [width, height] of [
  [390, 844],
  [320, 568],
  [667, 375],
] as const) {
  for (const language of ['Bulgarian', 'English']) {
    test(`at ${width} × ${height} text of twice the size is whole on every screen, in ${language}`, async ({
      page,
      context,
    }) => {
      // One test goes through all the examples, hence the three minutes.
      test.setTimeout(180_000);
      await page.setViewportSize({width, height});
      await readLarge(page);
      await withoutScripts(context);
      await page.goto('/');
      const faults: string[] = [];
      for (const [name, example] of Object.entries(EXAMPLES)) {
        await showExample(page, example, {english: language === 'English'});
        faults.push(...(await layoutFaults(page)).map(fault => `${name}: ${fault}`));
      }
      expect(faults).toEqual([]);
    });
  }
}

/** Goes through the whole screen by keys, there and back, and names what had the focus without being seen. */
async function walk(page: Page): Promise<string[]> {
  const lost = new Set<string>();
  for (const key of ['Tab', 'Shift+Tab']) {
    let first = '';
    for (let step = 0; step < 60; step++) {
      await page.keyboard.press(key);
      const {name, seen} = await page.evaluate(() => {
        const focused = document.activeElement ?? document.body;
        const {left, top, width, height} = focused.getBoundingClientRect();
        // Outside the viewport this is null, and `contains(null)` is false, so an element whose
        // middle is off screen or covered counts as unseen.
        const hit = document.elementFromPoint(left + width / 2, top + height / 2);
        // Focus can scroll the page or push the screen upwards; either makes the step count as
        // unseen, even if the element itself shows.
        const whole = scrollY === 0 && document.querySelector('.screen.visible')?.getBoundingClientRect().top === 0;
        return {
          name: focused.id || focused.className,
          seen: whole && (focused === document.body || focused.contains(hit)),
        };
      });
      if (!seen) lost.add(name);
      // The walk ends when the first name comes round again; 60 steps bound it if that never
      // happens.
      if (step > 0 && name === first) break;
      first ||= name;
    }
  }
  return [...lost];
}

test('whatever has the focus at home is in sight, and no focus carries the screen away', async ({page, signIn}) => {
  await page.route('**/shared/maps/mobility-renderer.js*', route => route.abort());
  await page.setViewportSize({width: 320, height: 568});
  await signIn(page, '+359888000001');
  await page.goto('/');
  await page.locator('#recent-list').getByText('Последни адреси').click();
  // `walk` does not wait for anything to settle, so this state must be reached first.
  await expect(page.locator('body')).toHaveAttribute('data-map-foot', 'hidden');
  expect(await walk(page)).toEqual([]);
});

test('the same holds in large text while a driver is looked for', async ({page, phone, control, signIn}) => {
  await page.route('**/shared/maps/mobility-renderer.js*', route => route.abort());
  await page.setViewportSize({width: 320, height: 568});
  await readLarge(page);
  await signIn(page);
  // Ordered before the page opens, so it starts on the searching screen.
  control.order({phone, hold: true});
  await page.goto('/');
  await expect(page.locator('#s-searching')).toBeVisible();
  await expect(page.locator('body')).toHaveAttribute('data-map-foot', 'hidden');
  expect(await walk(page)).toEqual([]);
});

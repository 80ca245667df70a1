/*
 * Drives the app's own `show` and motion functions through quick changes of screen, then looks for
 * anything the cut motions left behind. The whole loop runs inside the page, so the short pauses
 * are not stretched by round trips to the browser. What it finds comes back as plain data and is
 * asserted at the end.
 */
import type {Page} from '@playwright/test';
import type {page as names} from '../../shared/page-scope.ts';
import {expect, test} from './service.ts';

type Scope = typeof names;

/** A device that plays every motion. */
async function openHome(page: Page) {
  // Runs before the page's own scripts, so they read 8 for both values however small the test
  // machine is.
  await page.addInitScript(() => {
    Object.defineProperty(navigator, 'deviceMemory', {value: 8});
    Object.defineProperty(navigator, 'hardwareConcurrency', {value: 8});
  });
  await page.goto('/');
  await expect(page.locator('#btn-where')).toBeEnabled();
}

test('screens that cut each other short leave the last one whole, and nothing of the others', async ({
  page,
  signIn,
  consoleProblems,
}) => {
  test.slow();
  await signIn(page);
  await openHome(page);

  const seen = await page.evaluate(async () => {
    const {show, PassengerJourneyMotion: motion} = globalThis as unknown as Scope;
    const wait = (ms: number) => new Promise(done => setTimeout(done, ms));
    const screens = ['s-searching', 's-home', 's-options', 's-searching', 's-wallet', 's-home', 's-pin', 's-searching'];
    const sheets = '.sheet, .screen, .screen > *, #passenger-map-display';
    const counts: number[] = [];
    const stuck: string[] = [];

    // every pause between none and a whole motion, so that each moment of each change is cut once
    for (const pause of [0, 17, 60, 160, 260]) {
      for (const screen of screens) {
        // `push` returns the new length, so minus one gives this change its own slot. Five pauses
        // times eight screens make 40 slots. Each must end at 1: a 0 is a callback that was lost,
        // a 2 one that ran twice.
        const mine = counts.push(0) - 1;
        const ran = () => {
          counts[mine] = (counts[mine] ?? 0) + 1;
        };
        show?.(screen);
        motion?.afterHop?.(ran);
        await wait(pause);
      }
      // Waits at least 100 ms, then goes on until neither kind of motion is running.
      do await wait(100);
      while (motion?.hopping?.() || motion?.pushing?.());
      const visible = [...document.querySelectorAll('.screen.visible')].map(({id}) => id);
      const left = [...document.querySelectorAll<HTMLElement>(sheets)].flatMap(element => [
        ...element.getAttributeNames().filter(name => /^data-kv-(leaving|carry|window|hold)$/.test(name)),
        ...(element.style.translate || element.style.opacity
          ? [`${element.id || element.className} is off its place`]
          : []),
      ]);
      // Compared with false, so a missing plate counts as not shown.
      const plate = document.querySelector<HTMLElement>('#journey-plate')?.hidden === false;
      const locked = document.querySelector<HTMLElement>('#s-searching')?.inert === true;
      // The last entry of `screens` must be the only one visible.
      if (visible.join() !== 's-searching' || left.length > 0 || plate || locked) {
        stuck.push(
          `after pauses of ${pause} ms: ${[visible, plate && 'plate', locked && 'inert', ...left].join(', ')}`,
        );
      }
    }
    return {stuck, counts: [...new Set(counts)], root: document.documentElement.getAttributeNames()};
  });
  expect(seen.stuck).toEqual([]);
  expect(seen.counts).toEqual([1]);
  expect(seen.root).not.toContain('data-kv-hop');
  expect(seen.root).not.toContain('data-kv-vt');
  expect(consoleProblems).toEqual([]);
});

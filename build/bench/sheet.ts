/*
 * Drags the sheet by its grip, back and forth, and counts the layouts this causes. The layout
 * counter only grows, so each figure is a difference between two readings, and the worst drag is
 * the one reported. Counting starts once the page has stopped laying itself out, as its own
 * loading would otherwise be blamed on the finger.
 */
import type {Page} from '@playwright/test';
import {layoutCounter, nextFrame, putFinger} from '../../tests/journeys/finger.ts';
import type {Bench, Figure} from '../bench.ts';
import {longestTask} from '../trace.ts';

export const title = 'Drag of the booking sheet over the map';

const DRAGS = 6;
const FRAMES = 40;

export async function measure({browser, openPage}: Bench): Promise<Figure[]> {
  const page = await openPage({phone: '+359888000001'});
  await page.route('**/api/nearby*', route => route.fulfill({json: {count: 3}})); // its line changes the layout now and then
  await page.goto('/');
  const dock = page.locator('#passenger-booking-dock');
  const grip = page.locator('#home-sheet-grip');
  await dock.waitFor();

  const finger = await putFinger(page);
  const layouts = await layoutCounter(page);
  await comeToRest(page, layouts);
  let moving = 0;
  let whole = 0;
  let longest = 0;
  for (let i = 0; i < DRAGS; i++) {
    // Read anew for each drag, because the one before may have left the grip elsewhere.
    const box = await grip.boundingBox();
    if (!box) throw new Error('the grip is not on the screen');
    const way = i % 2 === 0 ? -1 : 1;
    const start = await layouts();
    const task = await longestTask(browser, page, async () => {
      await finger.down({x: box.x + box.width / 2, y: box.y + 16});
      // This short move comes before the second reading, so layouts from the start of a drag count
      // towards the whole but not towards the moving. Readings of 100, 103 and 103 give 0 while
      // moving and at least 3 in all.
      await finger.move(way * 20, {frames: 2});
      const followed = await layouts();
      await finger.move(way * 180, {frames: FRAMES});
      moving = Math.max(moving, (await layouts()) - followed);
      await finger.up();
      await page.waitForFunction(() => !document.querySelector('[data-sheet-resizing]'));
      await nextFrame(page);
    });
    whole = Math.max(whole, (await layouts()) - start);
    longest = Math.max(longest, task);
  }
  await page.context().close();
  return [
    {what: `layouts while the finger moves (${FRAMES} frames)`, value: moving, unit: 'layouts', limit: 0},
    {what: 'layouts from the touch to the landing', value: whole, unit: 'layouts'},
    {what: 'longest task of a drag', value: longest, unit: 'ms'},
  ];
}

/** The rest of the page and the map bring their content for some time after the dock. */
async function comeToRest(page: Page, layouts: () => Promise<number>): Promise<void> {
  // No count equals -1, so at least two readings are taken. Counts of 12, 15 and 15 end the wait
  // after nine seconds; a page that never rests is measured anyway after thirty.
  let before = -1;
  for (let more = 10; more > 0; more--) {
    await page.waitForTimeout(3000);
    const now = await layouts();
    if (now === before) return;
    before = now;
  }
}

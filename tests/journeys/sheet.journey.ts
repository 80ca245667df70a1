/*
 * Drives the home sheet with a finger, keys, the wheel and a mouse, and measures where it really
 * is on the screen. The tests start from openHome, which waits until the dock is at rest in its
 * medium state and hands out the measuring helpers and the finger. From there a test pulls or
 * steps the sheet, compares positions during the movement with those taken before it, and waits
 * with settled for the state in which it ends. Finger distances are relative, and negative ones go
 * up.
 */
import type {Page} from '@playwright/test';
import {layoutCounter, nextFrame, putFinger} from './finger.ts';
import {expect, test} from './service.ts';

const MARIA = '+359888000001'; // has saved places and past rides, so the dock is full

/** Home at rest: nothing is about to change in the dock. */
async function openHome(page: Page) {
  // Without a graphics processor the city takes seconds to draw, and a finger can't wait: the flat map stands in.
  await page.route('**/shared/maps/mobility-renderer.js*', route => route.abort());
  // The route above has to be in place first, because the page asks for its scripts while it
  // loads.
  await page.goto('/');
  const dock = page.locator('#passenger-booking-dock');
  await expect(dock).toBeVisible();
  await expect(page.locator('#recent-list button').first()).toBeAttached();
  await expect(page.locator('#home-cars-chip')).not.toHaveAttribute('data-state', 'wait');
  // A font that arrives late could change the height of the rows, and with it the positions that
  // the tests remember.
  await page.evaluate(() => document.fonts.ready);

  // A missing element gives NaN, which satisfies no comparison, so the expectation fails instead
  // of passing by chance.
  const top = (selector = '#passenger-booking-dock') =>
    page.evaluate(chosen => document.querySelector(chosen)?.getBoundingClientRect().top ?? Number.NaN, selector);
  // Measured anew at each call, because the grip moves along with the sheet.
  const grip = async () => {
    const box = await page.locator('#home-sheet-grip').boundingBox();
    if (!box) throw new Error('the grip is not on the screen');
    return {x: box.x + box.width / 2, y: box.y + 16};
  };
  /** At one moment both: a moving sheet has another layout than the one that it is heading for. */
  const settled = (state: string) =>
    expect.poll(() => dock.evaluate(({dataset}) => dataset['sheetResizing'] ?? dataset['sheetState'])).toBe(state);
  // The tests count on this start: one step up leads to expanded, one step down to collapsed.
  await settled('medium');
  await expect.poll(async () => (await top()) - (await top('#btn-home-locate'))).toBeGreaterThan(30); // above the dock
  return {dock, top, grip, settled, finger: await putFinger(page)};
}

test.beforeEach(async ({page, signIn}) => {
  await signIn(page, MARIA);
});

test('the sheet follows the finger without a layout, and its riders and button come along', async ({page}) => {
  const {top, grip, finger, settled} = await openHome(page);
  // Counting is set up before the finger comes down, but the count is first read after the first
  // 20 px, so the work of starting a pull is not held against the movement.
  const layouts = await layoutCounter(page);
  const start = await top();
  // Distances from the sheet's top edge. If they stay the same during the pull, the button and the
  // rider move with the sheet.
  const button = (await top('#btn-where')) - start;
  const rider = (await top('#btn-home-locate')) - start;

  await finger.down(await grip());
  await finger.move(-20, {frames: 2});
  expect(await top()).toBeCloseTo(start - 20, 0);
  expect((await top('#btn-where')) - (await top())).toBeCloseTo(button, 0);

  const before = await layouts();
  await finger.move(-120, {frames: 30});
  expect((await layouts()) - before).toBe(0);
  // The two moves add up: 20 + 120 = 140 px above the start. With 0 digits, toBeCloseTo allows a
  // difference of less than half a pixel.
  expect(await top()).toBeCloseTo(start - 140, 0);
  expect((await top('#btn-home-locate')) - (await top())).toBeCloseTo(rider, 0);

  await finger.up();
  await settled('expanded');
  const rested = (await top('#btn-home-locate')) - (await top());
  expect(Math.abs(rested - rider)).toBeLessThan(1); // at rest it stands on a whole pixel
});

test('out of its lowest state the sheet keeps its button in place, and the other rows come up with the pull', async ({
  page,
}) => {
  const {dock, top, grip, finger, settled} = await openHome(page);
  const offset = async () => (await top('#btn-where')) - (await top());
  const head = () => dock.locator('.dock-head').evaluate(row => Number(getComputedStyle(row).opacity));
  // Both ends are visited by key first, to learn the resting positions that the pull is then
  // compared with.
  await dock.locator('[data-sheet-grip]').press('End');
  await settled('expanded');
  const highest = {top: await top(), offset: await offset()};
  await dock.locator('[data-sheet-grip]').press('Home');
  await settled('collapsed');
  const lowest = {top: await top(), offset: await offset()};
  expect(highest.offset - lowest.offset).toBeGreaterThan(20); // there is something to hold still

  await finger.down(await grip());
  await finger.move(-10, {frames: 2});
  expect(Math.abs((await offset()) - lowest.offset)).toBeLessThan(5);
  // Half of the whole way, on top of the 10 px already gone. With tops of 200 and 500 this is
  // -150, so the sheet stands at 340, a little above the middle, and the rows must be partly faded
  // in.
  await finger.move((highest.top - lowest.top) / 2, {frames: 6});
  expect(await head()).toBeGreaterThan(0.3);
  expect(await head()).toBeLessThan(0.8);
  // The way that is left, from the place where the sheet is now: in the same example 200 - 340 =
  // -140.
  await finger.move(highest.top - (await top()), {frames: 6});
  expect(Math.abs((await offset()) - highest.offset)).toBeLessThan(2);
  await finger.up();
  await settled('expanded');
  expect(await head()).toBe(1);
});

test('a short flick or a long pull carries the sheet on, a short pull does not', async ({page}) => {
  const {grip, finger, settled} = await openHome(page);
  await finger.swipe(await grip(), -40);
  await settled('expanded');
  // From expanded a single flick goes down to collapsed, without a stop at the medium state.
  await finger.swipe(await grip(), 60);
  await settled('collapsed');
  await finger.swipe(await grip(), -40, 1000); // slowly is enough when the way is long
  await settled('expanded');
  // Too short for a slow pull, so the sheet goes back to where it came from.
  await finger.swipe(await grip(), 20, 1000);
  await settled('expanded');
});

test('past its ends the sheet gives way like rubber and shows nothing beneath it', async ({page}) => {
  const {dock, top, grip, finger, settled} = await openHome(page);
  await dock.locator('[data-sheet-grip]').press('End');
  await settled('expanded');
  const highest = await top();

  await finger.down(await grip());
  // Of these 180 px the sheet may follow by 10 to 38: it has to give way visibly, but must not
  // come off.
  await finger.move(-180, {frames: 10});
  expect(await top()).toBeLessThan(highest - 10);
  expect(await top()).toBeGreaterThanOrEqual(highest - 38);
  // Zero or more means that the lower edge is still at or below the edge of the window, so no gap
  // opens under the lifted sheet.
  const bottom = await dock.evaluate(sheet => sheet.getBoundingClientRect().bottom - innerHeight);
  expect(bottom).toBeGreaterThanOrEqual(0);
  await finger.up();
  await settled('expanded');
  expect(await top()).toBeCloseTo(highest, 0);
});

test('a gliding sheet can be caught where it is seen, and taken along', async ({page}) => {
  const {dock, top, grip, finger, settled} = await openHome(page);
  const start = await top();

  // The finger comes down in the very frame in which the glide is on its way, which no event from outside could.
  const catching = dock.evaluate(async (sheet, from) => {
    const grip = sheet.querySelector('[data-sheet-grip]');
    const frame = () => new Promise(requestAnimationFrame);
    const now = () => sheet.getBoundingClientRect().top;
    const touch = (type: string, clientY: number) =>
      grip?.dispatchEvent(new PointerEvent(type, {pointerId: 7, isPrimary: true, clientY, bubbles: true}));

    // The attribute alone is not enough. Five pixels of way make sure that the sheet is caught
    // between two resting places.
    while (!sheet.hasAttribute('data-sheet-gliding') || Math.abs(now() - from) < 5) await frame();
    const seen = now();
    touch('pointerdown', seen);
    // Read in the same task as the touch, so no frame lies between: the sheet must not jump when
    // it is caught.
    const caught = now();
    // Long enough for a glide that was not stopped to show itself in the next measurement.
    await new Promise(done => setTimeout(done, 100));
    const held = now();
    touch('pointermove', seen + 30);
    await frame();
    await frame();
    const moved = now();
    touch('pointercancel', seen);
    return {seen, caught, held, moved};
  }, start);
  await finger.swipe(await grip(), -40);

  const {seen, caught, held, moved} = await catching;
  expect(seen).toBeLessThan(start);
  expect(caught).toBeCloseTo(seen, 0);
  // Exactly equal, since a held sheet must not creep at all.
  expect(held).toBe(caught);
  expect(moved).toBeCloseTo(caught + 30, 0);
  await settled('expanded');
});

test('held still, then moved, the sheet rests where the finger leaves it', async ({page}) => {
  const {dock, top, grip, finger, settled} = await openHome(page);
  // A handle keeps the array itself in the page, so pulses that are added later can still be read
  // through it.
  const pulses = await page.evaluateHandle(() => {
    const felt: string[] = [];
    Object.assign(window, {OstrelHaptic: (kind: string) => felt.push(kind)});
    return felt;
  });
  const start = await top();
  await finger.down(await grip());
  // The hold must be recognised before the finger moves. Without it the pull would be an ordinary
  // one that ends in one of the fixed states.
  await expect(dock).toHaveAttribute('data-sheet-holding');
  await finger.move(-70, {frames: 8});
  await finger.up();
  // Compares the first and the last pulse only; others may come in between.
  await expect.poll(() => pulses.evaluate(felt => [felt[0], felt.at(-1)])).toEqual(['grab', 'settle']);
  await expect(dock).not.toHaveAttribute('data-sheet-resizing');
  expect(await top()).toBeCloseTo(start - 70, 0);

  await finger.down(await grip());
  await finger.move(-50, {frames: 4});
  // A cancelled pull is no decision: the sheet returns to the place chosen before, 70 px above the
  // start, and not to a fixed state.
  await finger.cancel();
  await nextFrame(page);
  expect(await top()).toBeCloseTo(start - 70, 0);

  // Empties the same array in place, because the page's function goes on writing to it.
  await pulses.evaluate(felt => felt.splice(0));
  await finger.swipe(await grip(), 60);
  await settled('collapsed');
  // The whole list this time: a quick swipe is no hold, so there must be no 'grab'.
  await expect.poll(() => pulses.evaluate(felt => [...felt])).toEqual(['settle']);
});

test('taps, keys and the wheel step the sheet; a swipe sideways does not', async ({page}) => {
  const {dock, grip, finger, settled} = await openHome(page);
  const handle = dock.locator('[data-sheet-grip]');
  await handle.tap();
  await settled('expanded');
  await expect(handle).toHaveAttribute('aria-label', 'Свий информацията за пътуването');
  await handle.press('ArrowDown');
  await settled('collapsed');
  await expect(handle).toHaveAttribute('aria-expanded', 'false');

  await finger.down(await grip());
  // 50 px sideways against 4 px down: the direction decides, and the sheet stays collapsed.
  await finger.move(4, {dx: 50, frames: 4});
  await finger.up();
  await settled('collapsed');

  await dock.evaluate(sheet =>
    sheet.dispatchEvent(new WheelEvent('wheel', {deltaY: 40, bubbles: true, cancelable: true})),
  );
  await settled('expanded');
  await handle.press('Enter');
  await settled('collapsed');

  const {x, y} = await grip();
  await page.mouse.move(x, y);
  await page.mouse.down();
  await expect(dock).toHaveAttribute('data-sheet-holding');
  await page.mouse.up(); // the click that follows belongs to the held press and is no step
  // Tells whether the click was ignored. Had it counted as a step, the sheet would already be
  // expanded and Enter would fold it up again.
  await handle.press('Enter');
  await settled('expanded');
});

test('a card that floats above the edge follows and steps too', async ({page}) => {
  // Set before the page opens, so that the dock is laid out as a card from the beginning.
  await page.setViewportSize({width: 820, height: 1180});
  const {top, grip, finger, settled} = await openHome(page);
  const start = await top();
  await finger.down(await grip());
  await finger.move(-60, {frames: 6});
  expect(await top()).toBeCloseTo(start - 60, 0);
  await finger.up();
  await settled('expanded');
  await finger.swipe(await grip(), 60);
  await settled('collapsed');
});

test('with reduced motion the sheet still follows, and is at rest the moment it is let go', async ({page}) => {
  await page.emulateMedia({reducedMotion: 'reduce'});
  const {dock, top, grip, finger} = await openHome(page);
  const start = await top();
  await finger.down(await grip());
  await finger.move(-60, {frames: 6});
  expect(await top()).toBeCloseTo(start - 60, 0);
  await finger.up();
  await nextFrame(page);
  // Read once and without polling: after a single frame the final state must already be there.
  expect(await dock.evaluate(({dataset}) => ({...dataset}))).toMatchObject({sheetState: 'expanded'});
  expect(await dock.evaluate(sheet => sheet.getAnimations().length)).toBe(0);
  await expect(dock).not.toHaveAttribute('data-sheet-resizing');
});

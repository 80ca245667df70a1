/*
 * Checks the page's motion functions in a real browser. Most tests have stage lay an element of
 * their own over the start page, call OstrelMotion on it inside the page, and compare the DOM
 * during the movement with the DOM after it. States that last only for a moment are read in the
 * same evaluate call that starts them, since another trip from the runner could come too late. The
 * last tests need no element: they compare the pace that scripts and stylesheet give before and
 * after the map reports slow frames.
 */
import type {Page} from '@playwright/test';
import type {page as names} from '../../shared/page-scope.ts';
import {expect, test} from './service.ts';
import '../../shared/lib/ui-motion/contract.ts';

/** The page with one element of its own to move. */
async function stage(page: Page, markup = '<p id="subject">12 мин</p>') {
  await page.goto('/');
  // The global may appear later than the end of the navigation, and the tests call it through ?.
  // and would silently do nothing without it.
  await page.waitForFunction(() => 'OstrelMotion' in globalThis);
  await page.evaluate(html => {
    const room = document.createElement('div');
    // Covers the whole page, so that nothing of it lies over the element.
    room.style.cssText = 'position:fixed;inset:0;z-index:2000;background:#000;color:#fff';
    room.innerHTML = html;
    document.body.append(room);
  }, markup);
  // Markup passed by a test must contain an element with this id, or the locator finds nothing.
  return page.locator('#subject');
}

type Scope = typeof names;

test('a changed digit rolls in its own box and leaves plain text behind', async ({page}) => {
  const subject = await stage(page);
  const rolling = await subject.evaluate(element => {
    // From 12 to 11 only the second digit differs. So one box is expected, with the old 2 in it,
    // while the first digit and the word stay plain text.
    (globalThis as unknown as Scope).OstrelMotion?.roll(element, '11 мин');
    const texts = (selector: string) => [...element.querySelectorAll(selector)].map(({textContent}) => textContent);
    return {boxes: texts('.kv-roll-box').length, below: texts('.kv-below')};
  });
  expect(rolling).toEqual({boxes: 1, below: ['2']});
  // Retries until the roll is over and its boxes are gone.
  await expect(subject.locator('> *')).toHaveCount(0);
  await expect(subject).toHaveText('11 мин');
});

test('a live region hears each new value once, from a text that stays in place', async ({page}) => {
  const subject = await stage(page, '<p id="subject" role="status">Търсим</p>');
  const writes = await subject.evaluate(async element => {
    const motion = (globalThis as unknown as Scope).OstrelMotion;
    motion?.swap(element, 'Колата идва');
    // Held as a node, so that the comparison after the change notices a replacement even if the
    // text is equal. A live region may be read out again when its text node is exchanged.
    const live = element.querySelector('.kv-live');
    let written = 0;
    new MutationObserver(records => {
      written += records.length;
    }).observe(element, {childList: true, characterData: true, subtree: true});
    // Long enough for the visible text to finish its change. Whatever this writes is counted too
    // and then taken off through before.
    await new Promise(done => setTimeout(done, 600));
    const kept = element.querySelector('.kv-live') === live;
    const texts = [...element.children].map(({className, textContent}) => `${className}: ${textContent}`);
    const before = written;
    // The same value once more: it may not touch the element at all, or it would be announced
    // twice.
    motion?.swap(element, 'Колата идва');
    // Observers are called after the running code, so the count is read only after a pause.
    await new Promise(done => setTimeout(done, 50));
    return {kept, texts, again: written - before};
  });
  expect(writes).toEqual({kept: true, texts: ['kv-live: Колата идва', 'kv-text: Колата идва'], again: 0});
});

test('an element that has entered carries no animation on', async ({page}) => {
  const subject = await stage(page);
  const seen = await subject.evaluate(async element => {
    const motion = (globalThis as unknown as Scope).OstrelMotion;
    const move = motion?.enter(element, {y: 12, spring: 'pop'});
    // Two animations are expected, one as long as the spring and one as long as the effect, in the
    // order of the tokens below.
    const running = element.getAnimations().map(animation => animation.effect?.getTiming().duration);
    const tokens = [motion?.ms('pop'), motion?.ms('effect')];
    await move?.finished;
    // Leaves time for what is cleared up after the movement has finished.
    await new Promise(done => setTimeout(done, 30));
    return {running, tokens, left: element.getAnimations().length};
  });
  expect(seen.running).toEqual(seen.tokens);
  expect(seen.left).toBe(0);
});

test('reduced motion applies every change at once', async ({page}) => {
  // Set before the page opens, so that its scripts find the preference when they start.
  await page.emulateMedia({reducedMotion: 'reduce'});
  const subject = await stage(page);
  const seen = await subject.evaluate(async element => {
    const motion = (globalThis as unknown as Scope).OstrelMotion;
    motion?.roll(element, '11 мин');
    let updated = false;
    // No await follows before updated is read, so the change has to be made within the call
    // itself.
    motion?.transition(() => {
      updated = true;
    });
    const rows = motion?.stagger([element]).length;
    return {html: element.innerHTML, updated, rows, enter: motion?.enter(element), ms: motion?.ms('surface')};
  });
  expect(seen).toEqual({html: '11 мин', updated: true, rows: 0, enter: null, ms: 0});
  await expect(page.locator('html')).toHaveAttribute('data-ui-motion', 'reduced');
});

test('a view transition that is overtaken hands its place on and leaves no mark', async ({page}) => {
  const subject = await stage(page);
  const seen = await subject.evaluate(async element => {
    const motion = (globalThis as unknown as Scope).OstrelMotion;
    // A null fails the comparison below, so a missing function can't pass unnoticed.
    if (!(element instanceof HTMLElement) || !motion) return null;
    const shift = [{translate: '100px 0px'}, {translate: '0px 0px'}];
    const order: string[] = [];
    const first = motion.transition(() => order.push('first'), {
      names: {old: {'j-old-a': element}, new: {'j-new-a': element}},
      frames: {'::view-transition-new(j-new-a)': shift},
    });
    // The pseudo-elements and their animations exist only once the transition is ready.
    await first.ready;
    // Held halfway, so that a busy machine can't end it before it is overtaken.
    for (const animation of document.getAnimations()) {
      animation.pause();
      // Half of its own duration for each, which leaves the element somewhere between 100px and
      // 0px.
      animation.currentTime = Number(animation.effect?.getComputedTiming().duration) / 2;
    }
    let caught: Record<string, Keyframe> = {};
    const second = motion.transition(() => order.push('second'), {
      names: {old: {'j-old-a': element}},
      // As a function, frames is given what was on the screen when the second transition took
      // over. The empty answer adds no frames of its own.
      frames(shown) {
        caught = shown;
        return {};
      },
    });
    await Promise.all([first.finished, second.finished]);
    // A translate such as "50px 0px" is read as 50. A missing one becomes NaN, which lies in no
    // range, so midway would be false.
    const handed = Number.parseFloat(String(caught['::view-transition-old(j-old-a)']?.['translate']));
    const mark = document.documentElement.hasAttribute('data-kv-vt') || element.style.viewTransitionName !== '';
    return {order, midway: handed > 0 && handed < 100, mark};
  });
  expect(seen).toEqual({order: ['first', 'second'], midway: true, mark: false});
});

// Each list holds the tier, the milliseconds that scripts use, and those in the stylesheet. The
// two numbers must agree. The strong device goes down one step, and the modest one stays where it
// is.
for (const {device, memory, cores, before, after} of [
  {device: 'strong', memory: 8, cores: 8, before: ['high', 330, 330], after: ['balanced', 290, 290]},
  {device: 'modest', memory: 4, cores: 8, before: ['low', 240, 240], after: ['low', 240, 240]},
]) {
  test(`a ${device} device moves on the ${before[0]} tier, and on ${after[0]} once its map can’t keep up`, async ({
    page,
  }) => {
    // Runs before any script of the page, which therefore sees these values from its first
    // reading.
    await page.addInitScript(
      ({memory, cores}) => {
        Object.defineProperty(navigator, 'deviceMemory', {value: memory});
        Object.defineProperty(navigator, 'hardwareConcurrency', {value: cores});
      },
      {memory, cores},
    );
    // Installed before the page opens, so that its timers and its time follow the clock of the
    // test.
    await page.clock.install();
    await page.goto('/');
    const moves = () =>
      page.evaluate(() => {
        // The browser may give the value as "0.33s" or as "330ms". Only an s without an m before
        // it is multiplied by 1000, so both come out as 330.
        const sheet = getComputedStyle(document.documentElement).getPropertyValue('--ui-motion-surface');
        return [
          document.documentElement.dataset['uiPerformance'],
          (globalThis as unknown as Scope).OstrelMotion?.ms('surface'),
          Number.parseFloat(sheet) * (/[^m]s$/.test(sheet) ? 1000 : 1),
        ];
      });
    expect(await moves()).toEqual(before);

    // Moves the page's clock on by 11 s without anybody waiting for them.
    await page.clock.runFor(11_000);
    await page.evaluate(() => {
      const detail = {fps: 20, p95Ms: 60, slowRatio: 0.6, lowestQuality: true, source: 'map'};
      for (let i = 0; i < 2; i++) dispatchEvent(new CustomEvent('ostrel:frame-sample', {detail}));
    });
    expect(await moves()).toEqual(after);
  });
}

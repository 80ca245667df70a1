import type {CDPSession, Page} from '@playwright/test';

interface Place {
  x: number;
  y: number;
}

/** A finger on the glass: real touch events, one move per drawn frame. */
export async function putFinger(page: Page) {
  const browser = await page.context().newCDPSession(page);
  let at: Place = {x: 0, y: 0};

  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd' | 'touchCancel', points: Place[], timestamp?: number) =>
    browser.send('Input.dispatchTouchEvent', {type, touchPoints: points, ...(timestamp && {timestamp})});

  return {
    async down(place: Place) {
      at = place;
      await send('touchStart', [at]);
    },
    /** Moves by `dy` px in this many frames; `each` runs after every one. */
    async move(dy: number, {frames = 12, dx = 0, each = async () => {}}: MoveOptions = {}) {
      const from = at;
      for (let i = 1; i <= frames; i++) {
        at = {x: from.x + (dx * i) / frames, y: from.y + (dy * i) / frames};
        await send('touchMove', [at]);
        await nextFrame(page);
        await each(i);
      }
    },
    /** A whole swipe that takes this long by its own clock, however slow the machine is. */
    async swipe({x, y}: Place, dy: number, ms = 80) {
      const now = Date.now() / 1000;
      const steps = [0.25, 0.5, 0.75, 1];
      const time = (part: number) => now + (part * ms) / 1000;
      await Promise.all([
        send('touchStart', [{x, y}], now),
        ...steps.map(part => send('touchMove', [{x, y: y + dy * part}], time(part))),
        send('touchEnd', [], time(1) + 0.005),
      ]);
    },
    up: () => send('touchEnd', []),
    cancel: () => send('touchCancel', []),
  };
}

interface MoveOptions {
  frames?: number;
  dx?: number;
  each?: (frame: number) => Promise<void>;
}

export const nextFrame = (page: Page) =>
  page.evaluate(() => new Promise<void>(done => requestAnimationFrame(() => requestAnimationFrame(() => done()))));

/** Reads how many layouts the page has made so far. */
export async function layoutCounter(page: Page): Promise<() => Promise<number>> {
  const browser: CDPSession = await page.context().newCDPSession(page);
  await browser.send('Performance.enable');
  return async () => {
    const {metrics} = await browser.send('Performance.getMetrics');
    return metrics.find(({name}) => name === 'LayoutCount')?.value ?? 0;
  };
}

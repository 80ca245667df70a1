import type {CDPSession, Page} from '@playwright/test';

interface Place {
  x: number;
  y: number;
}

/** A finger on the glass: real touch events, one move per drawn frame. */
export async function putFinger(page: Page) {
  const browser = await page.context().newCDPSession(page);
  let at: Place = {x: 0, y: 0};

  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd' | 'touchCancel', points: Place[]) =>
    browser.send('Input.dispatchTouchEvent', {type, touchPoints: points});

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

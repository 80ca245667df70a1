import type {Page} from '@playwright/test';
import {startService} from '../../local-service/main.ts';
import {makeReleases, RELEASES, type Releases} from './releases.ts';
import {test as base, expect} from './service.ts';

/** The page as a browser gets it that is to keep it: without the mark of the installed client. */
const test = base.extend<object, {releases: Releases}>({
  releases: [
    // biome-ignore lint/correctness/noEmptyPattern: the runner reads the names of what a fixture needs from here
    async ({}, use) => {
      const releases = makeReleases('a', 'b');
      await use(releases);
      releases.remove();
    },
    {scope: 'worker'},
  ],
  service: [
    async ({releases}, use) => {
      const service = await startService({
        client: releases.folder,
        port: 0,
        speed: 1,
        control: true,
        directSignIn: true,
        print: () => {},
      });
      await use(service);
      await service.close();
    },
    {scope: 'worker'},
  ],
});

test.beforeEach(({releases}) => releases.put('a'));

const notice = (page: Page) => page.locator('#offline-shell-status');
const onPage = (page: Page): Promise<string[]> => page.evaluate(`[...${RELEASES}]`);
const cacheOf = (digit: string) => `ostrel-passenger-shell-v3-${digit.repeat(20)}`;

/** Settles once the worker has the whole release and answers for this page. */
async function installed(page: Page): Promise<void> {
  await page.evaluate(async () => {
    await navigator.serviceWorker.ready;
    if (navigator.serviceWorker.controller) return;
    await new Promise(resolve => navigator.serviceWorker.addEventListener('controllerchange', resolve, {once: true}));
  });
}

test('in a lift the page opens, says that it is offline, and is back in the ride by itself', async ({
  page,
  context,
  control,
  phone,
  signIn,
}) => {
  await signIn(page);
  await page.goto('/');
  await expect(page.locator('#btn-where')).toBeEnabled();
  await installed(page);
  control.order({phone, status: 'assigned', hold: true});

  await context.setOffline(true);
  await expect(notice(page)).toContainText('Няма връзка с централата.');
  await page.reload();
  await expect(notice(page)).toBeVisible();
  await expect(page.locator('#boot-retry')).toBeVisible();
  expect(await onPage(page)).toEqual(['a']);
  const kept = await page.evaluate(async name => {
    const requests = await (await globalThis.caches.open(name)).keys();
    return requests.map(({url}) => new URL(url).pathname).filter(path => path.startsWith('/api'));
  }, cacheOf('a'));
  expect(kept).toEqual([]);

  await context.setOffline(false);
  await expect(page.locator('#s-active')).toBeVisible();
  await expect(notice(page)).toHaveCount(0);
});

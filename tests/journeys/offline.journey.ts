/*
 * Checks that the page opens without a network and never mixes two releases. A service is started
 * on a folder in which releases.put decides which release is being served, a or b. A page tells
 * through onPage whose files it has loaded, and the names of the browser's caches tell what its
 * worker keeps. The usual path is to open the page, wait for installed, change the release or the
 * network, and then look at both. Folder and service are shared by the tests of a worker process,
 * so each test begins by putting release a back.
 */
import type {Page} from '@playwright/test';
import type {Control} from '../../local-service/control.ts';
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
      // Depends on the releases, so the folder exists before the service starts and is removed
      // only after it has closed. Port 0 lets the system choose a free one, so that several can
      // run side by side.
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

// The folder outlives a test, and some of them leave b in it.
test.beforeEach(({releases}) => releases.put('a'));

const notice = (page: Page) => page.locator('#offline-shell-status');
/**
 * One entry means that all files which made themselves known come from the same release. Two would
 * be a mixture.
 */
const onPage = (page: Page): Promise<string[]> => page.evaluate(`[...${RELEASES}]`);
/**
 * The digit a stands for a version of twenty times a, and the worker's cache is expected under
 * that version.
 */
const cacheOf = (digit: string) => `ostrel-passenger-shell-v3-${digit.repeat(20)}`;

/** Settles once the worker has the whole release and answers for this page. */
async function installed(page: Page): Promise<void> {
  await page.evaluate(async () => {
    await navigator.serviceWorker.ready;
    // An active worker doesn't yet control a page that was opened before it. The check and the
    // listener follow each other without an await, so the change can't slip between them.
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
  // Without this the network might go before the worker has its files, and the reload below would
  // find no page.
  await installed(page);
  control.order({phone, status: 'assigned', hold: true});

  await context.setOffline(true);
  await expect(notice(page)).toContainText('Няма връзка с централата.');
  // Now the page itself has to come out of the cache, not only the notice.
  await page.reload();
  await expect(notice(page)).toBeVisible();
  await expect(page.locator('#boot-retry')).toBeVisible();
  expect(await onPage(page)).toEqual(['a']);
  // Looks through the addresses that are kept: answers of the API belong to a passenger and a
  // moment, and none may be in there.
  const kept = await page.evaluate(async name => {
    const requests = await (await globalThis.caches.open(name)).keys();
    return requests.map(({url}) => new URL(url).pathname).filter(path => path.startsWith('/api'));
  }, cacheOf('a'));
  expect(kept).toEqual([]);

  // No reload follows. The page has to notice the network, find the ride and draw its map by
  // itself.
  await context.setOffline(false);
  await expect(page.locator('#s-active')).toBeVisible();
  await expect(page.locator('#s-active .maplibregl-canvas')).toBeVisible();
  await expect(notice(page)).toHaveCount(0);
});

/** Has the browser fetch a release's worker, and answers with what became of it. */
const fetchRelease = (page: Page, digit: string): Promise<string> =>
  page.evaluate(
    async address => {
      // The version is part of the address, so another release is another worker for the browser.
      // The HTTP cache is left out, because an old copy would hide the new files.
      const {installing, waiting} = await navigator.serviceWorker.register(address, {updateViaCache: 'none'});
      const worker = installing ?? waiting;
      // A worker that has already left the installing state may send no further event, so its
      // state is given at once.
      if (worker?.state !== 'installing') return worker?.state ?? 'none';
      // The first change after installing tells the outcome: installed if all went well, redundant
      // if the installation failed.
      return new Promise<string>(resolve => worker.addEventListener('statechange', () => resolve(worker.state)));
    },
    `/sw.js?v=${digit.repeat(20)}`,
  );

test('releases that replace each other never mix on a page, and the new one takes over when all pages are closed', async ({
  page,
  context,
  releases,
}) => {
  await page.goto('/');
  await installed(page);

  releases.put('b');
  // Retried, because a navigation of the page's own can interrupt this one.
  await expect(() => page.goto('/')).toPass(); // the page may be on its way there by itself
  expect(await onPage(page)).toEqual(['b']);
  // Installed but not active: the worker of release a still controls the open page.
  expect(await fetchRelease(page, 'b')).toBe('installed');
  releases.put('a');
  await page.goto('/');
  expect(await onPage(page)).toEqual(['a']);
  // The server has b, but the network goes before the page can get it, so what opens next comes
  // from the worker of a.
  releases.put('b');
  await context.setOffline(true);
  await page.goto('/');
  expect(await onPage(page)).toEqual(['a']); // its worker waits as long as this page is open

  await page.close();
  let next = page;
  // The browser may need a moment after the last page has closed before the waiting worker takes
  // over, hence the repeated attempts.
  await expect(async () => {
    if (!next.isClosed()) await next.close(); // opened too soon, it holds the old worker
    next = await context.newPage();
    await next.goto('/');
    expect(await onPage(next)).toEqual(['b']);
  }).toPass();
  // The new worker has also removed the cache of the old release.
  expect(await next.evaluate(() => caches.keys())).toEqual([cacheOf('b')]);
  await expect(notice(next)).toBeVisible();
});

const LATE = '/support-dialogs.js'; // no page asks for it by itself

/**
 * What goes wrong while a release is installed. The first function sets the trouble up before the
 * installation begins, and the optional second one runs once the cache of the new release exists.
 */
interface Trouble {
  before(parts: {control: Control; disk(bytes: number): Promise<unknown>}): unknown;
  halfWay?(parts: {control: Control; releases: Releases}): void;
}

const TROUBLES: Record<string, Trouble> = {
  'a file is broken': {before: ({control}) => control.fault({path: LATE, kind: 'cut'})},
  'a file does not come': {before: ({control}) => control.fault({path: LATE, kind: 'hold'})},
  'the disk has no room': {before: ({disk}) => disk(100_000)},
  'the server goes back to the old one half-way': {
    // The held file keeps the installation open, so that the server can change in the middle of
    // it.
    before: ({control}) => control.fault({path: LATE, kind: 'hold'}),
    halfWay({control, releases}) {
      // The order matters: the old release must be in place before the held file is let go, so
      // that its answer comes when the server has already gone back.
      releases.put('a');
      control.clearFaults();
    },
  },
};

for (const [trouble, {before, halfWay}] of Object.entries(TROUBLES)) {
  test(`a release for which ${trouble} leaves the earlier one whole`, async ({page, context, control, releases}) => {
    await page.goto('/');
    await installed(page);
    control.releaseVersion({version: 'a'.repeat(20)}); // the page stays where it is
    releases.put('b');
    const session = await context.newCDPSession(page);
    const {origin} = new URL(page.url());
    await before({
      control,
      disk: quotaSize => session.send('Storage.overrideQuotaForOrigin', {origin, quotaSize}),
    });
    // Not awaited yet: with a held file it settles only after halfWay has run.
    const outcome = fetchRelease(page, 'b');
    if (halfWay) {
      // The cache exists as soon as the installation has begun, and the held file keeps it from
      // ending.
      await expect.poll(() => page.evaluate(name => caches.has(name), cacheOf('b'))).toBe(true);
      halfWay({control, releases});
    }
    expect(await outcome).toBe('redundant');
    // The half-filled cache must be gone, and the one of the earlier release must still be there.
    expect(await page.evaluate(() => caches.keys())).toEqual([cacheOf('a')]);

    await context.setOffline(true);
    await page.goto('/');
    expect(await onPage(page)).toEqual(['a']);
    // Shows that the kept page runs as well as opens. Nobody has signed in here, so it comes to
    // the sign-in.
    await expect(page.locator('#s-login')).toBeVisible();
  });
}

test('a push about the ride shows one notification, and a tap on it has the open page look after the ride', async ({
  page,
  context,
  control,
  phone,
  signIn,
}) => {
  await context.grantPermissions(['notifications']);
  // this browser has no maker's service that would deliver pushes
  await page.addInitScript(() => {
    // Without an earlier subscription the page makes a new one, and gets an object with nothing
    // but an address in it.
    PushManager.prototype.getSubscription = async () => null;
    PushManager.prototype.subscribe = async () => ({endpoint: 'https://push.example/1'}) as PushSubscription;
  });
  await signIn(page);
  await page.goto('/');
  await expect(page.locator('#btn-where')).toBeEnabled();
  await installed(page);
  // Begun before the click, or a quick answer could be missed.
  const enrolled = page.waitForResponse('**/api/notifications/push/subscribe');
  await page.locator('#btn-home-locate').click();
  expect(await (await enrolled).json()).toEqual({ok: true});

  const session = await context.newCDPSession(page);
  // Listens before the domain is enabled, because enabling it is what reports the registrations
  // that exist.
  const registered = new Promise<string>(resolve =>
    session.on(
      'ServiceWorker.workerRegistrationUpdated',
      ({registrations: [one]}) => one && resolve(one.registrationId),
    ),
  );
  await session.send('ServiceWorker.enable');
  const push = async (revision: number, title: string) =>
    session.send('ServiceWorker.deliverPushMessage', {
      origin: new URL(page.url()).origin,
      registrationId: await registered,
      data: JSON.stringify({
        type: 'ride_phase',
        title,
        body: 'Такси 127',
        payload: {role: 'passenger', ride_id: 'r1', revision, phase: 'assigned', created_at: new Date().toISOString()},
      }),
    });
  // Both are about the same ride, the second with a higher revision, so it has to replace the
  // first and not stand beside it.
  await push(1, 'Шофьорът идва');
  await push(2, 'Таксито е пред теб');
  const shown = () =>
    page.evaluate(async () => {
      const registration = await navigator.serviceWorker.ready;
      return (await registration.getNotifications()).map(({title}) => title);
    });
  await expect.poll(shown).toEqual(['Таксито е пред теб']);

  // Closes the live connection and keeps a new one from opening before the ride is assigned. Only
  // the tap can then bring the page to look.
  control.closeSockets({code: 1001});
  control.hangHandshakes({hang: true}); // the page hears of nothing by itself
  control.order({phone, status: 'assigned', hold: true});
  // Runs in the service worker itself. A notification of the system can't be clicked from a test,
  // so the event is made there by hand with the notification that is showing.
  await context.serviceWorkers()[0]?.evaluate(async () => {
    const worker = globalThis as unknown as {registration: ServiceWorkerRegistration; NotificationEvent: typeof Event};
    const [notification] = await worker.registration.getNotifications();
    const tap = new worker.NotificationEvent('notificationclick', {notification} as EventInit);
    dispatchEvent(tap);
  });
  await expect(page.locator('#s-active')).toBeVisible();
  // The tap has to close the notification too.
  expect(await shown()).toEqual([]);
});

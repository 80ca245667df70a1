/*
 * These browser journeys cover how the passenger page starts when something is unusual: a ride
 * under way, a silent service, broken or disabled scripts, refused storage or an outdated copy of
 * the page. Apart from the sign-out in a second tab, the trouble is arranged before the page
 * opens, because routes, init scripts and faults have no effect on what has already loaded. The
 * first two tests also replace the page's clock and move it by hand.
 */
import {expect, test} from './service.ts';
import {enterCode, enterPhone, feedback} from './sign-in-form.ts';

test('a passenger under way opens the app into the ride, and home never shows on the way', async ({
  page,
  control,
  phone,
  signIn,
}) => {
  await signIn(page);
  control.order({phone, status: 'assigned', hold: true});
  control.fault({path: '/api/rides/active', kind: 'delay', ms: 350});
  await page.addInitScript(() => {
    const seen: string[] = [];
    Object.assign(window, {seen});
    // Looks once per animation frame, so that a home screen that shows only briefly still leaves
    // an entry. A single check at the end would miss it.
    (function look() {
      const question = document.querySelector('.dock-head');
      if (question?.checkVisibility({visibilityProperty: true})) seen.push('home');
      requestAnimationFrame(look);
    })();
  });

  // the page's time stands still until the ride is known, however slow this machine is
  await page.clock.install({time: '2026-06-01T09:00:00Z'});
  await page.clock.pauseAt('2026-06-01T09:00:01Z');
  // The wait starts before the page is opened, since an answer that came earlier would go
  // unnoticed.
  const known = page.waitForResponse('**/api/rides/active');
  await page.goto('/');
  await page.clock.runFor(350);
  // A response is reported once its headers are there; `finished` also waits for the body.
  await (await known).finished();

  // The clock is paused, so the page gets no frames by itself. Each try gives it 16 ms, about one
  // frame, and then looks for at most 50 ms of real time.
  await expect(async () => {
    await page.clock.runFor(16);
    await expect(page.locator('#s-active')).toBeVisible({timeout: 50});
  }).toPass();
  expect(await page.evaluate('seen')).toEqual([]);
});

test('a start that the service keeps waiting shows the city, says so after 8 s and tries again', async ({
  page,
  control,
  signIn,
}) => {
  await signIn(page);
  control.fault({path: '/api/rides/active', kind: 'hold'});
  await page.clock.install();
  await page.goto('/');

  await page.clock.runFor(2000);
  await expect(page.getByRole('heading', {name: 'Накъде?'})).toBeVisible();
  await expect(page.getByRole('button', {name: 'Избери дестинация'})).toBeDisabled();

  // With the 2000 ms from above this makes the 8 s after which the page speaks up.
  await page.clock.runFor(6000);
  await expect(page.getByRole('alert')).toContainText('Проверката на поръчката отнема повече време.');

  // The fault has to go before the click, or the second attempt would be held as well.
  control.clearFaults();
  await page.getByRole('button', {name: 'Опитай отново'}).click();
  await expect(page.getByRole('button', {name: 'Избери дестинация'})).toBeEnabled();
  await expect(page.locator('#boot-retry')).toHaveCount(0);
});

test('when another tab signs out, nothing of the old session stays on this one', async ({page, context, signIn}) => {
  await signIn(page);
  await page.goto('/');
  await expect(page.getByRole('button', {name: 'Избери дестинация'})).toBeEnabled();
  // As a string this runs in the page's global scope, where `modal` is found. It leaves something
  // of the old session on the screen that has to vanish.
  await page.evaluate('modal("<h2>Курс №48213</h2>")');

  const other = await context.newPage();
  await other.goto('/');
  // Clearing the storage raises an event only in the other pages of the same origin, so this tab
  // has to learn of it that way.
  await Promise.all([page.waitForEvent('domcontentloaded'), other.evaluate(() => localStorage.clear())]); // it reloads

  await expect(page.locator('#s-login')).toBeVisible();
  await expect(page.getByText('Курс №48213')).toHaveCount(0);
  expect(await page.evaluate('[api.user, currentRide, ws]')).toEqual([null, null, null]);
});

test('scripts that fail while they start take only their own part away', async ({page, signIn}) => {
  await page.route(/\/(passenger-auth|journey-motion|appearance|shared\/mobility-map)\.js/, route =>
    route.fulfill({contentType: 'text/javascript', body: 'throw new Error("broken")'}),
  );
  await signIn(page);
  await page.goto('/');
  await expect(page.getByRole('button', {name: 'Избери дестинация'})).toBeEnabled();
});

test('with scripts off the page says what to do', async ({browser, baseURL}) => {
  // A context made by hand knows nothing of the test's settings, so it is given the base address
  // and is closed at the end.
  const context = await browser.newContext({javaScriptEnabled: false, baseURL: baseURL ?? ''});
  const page = await context.newPage();
  await page.goto('/');
  // text and roles are not looked for inside <noscript>
  await expect(page.locator('.launch-noscript p')).toBeVisible();
  await expect(page.locator('.launch-noscript a[href="/install/"]')).toBeVisible();
  await expect(page.locator('.launch-progress')).toBeHidden();
  await context.close();
});

test('where the browser keeps nothing for the page, signing in says so', async ({
  page,
  control,
  phone,
  consoleProblems,
}) => {
  await page.addInitScript(() => {
    // The getter itself throws, so merely touching `localStorage` fails, before any `getItem`.
    const refuse = () => {
      throw new DOMException('The operation is insecure.', 'SecurityError');
    };
    for (const storage of ['localStorage', 'sessionStorage']) Object.defineProperty(window, storage, {get: refuse});
  });
  control.signIn({phone}); // somebody who has an account and no password
  await page.goto('/');
  await enterPhone(page, phone);
  await enterCode(page, control, phone);
  await expect(feedback(page)).toHaveText('Входът не можа да се запази на това устройство.');
  expect(consoleProblems).toEqual([]);
});

test('a page that was kept from an earlier release opens and moves to the present one by itself', async ({page}) => {
  const {version} = await (await page.request.get('/api/public/client-version')).json();
  // The pattern fits only addresses that end in a slash. The one with `?__app_version=` passes
  // unchanged, so the page that arrives there carries the real version.
  await page.route(/\/$/, async route => {
    const response = await route.fetch();
    await route.fulfill({response, body: (await response.text()).replaceAll(version, '0'.repeat(20))});
  });
  await page.goto('/');
  await page.waitForURL(`/?__app_version=${version}`);
  await expect(page.locator('#s-login')).toBeVisible();
});

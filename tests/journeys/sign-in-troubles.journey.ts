/*
 * Tries the sign-in form when something goes wrong: bad codes, expired flows, slow, broken or
 * absent networks and scripts that don't load. Most tests bring the form to a certain step, cause
 * the trouble through control, a route or the browser context, and check the message and what the
 * form has kept. Many then go on to show that the passenger isn't stuck. A fault has to be set
 * before the click or page load whose request it should hit. The last two tests cover the terms
 * and the guide, which must lead back to the form.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './service.ts';
import {feedback, field, home, press, typePhone} from './sign-in-form.ts';

/**
 * A locator and not a click, because some tests ask whether the button is enabled or visible.
 */
const send = (page: Page) => page.getByRole('button', {name: 'Продължи', exact: true});

const typeKnownPhone = (page: Page) => typePhone(page, '0888 000 001');

/** To the code that an e-mail sign-in asks for. */
async function askForCode(page: Page, email: string) {
  await press(page, 'Вход с имейл код');
  await field(page, 'Имейл').fill(email);
  await press(page, 'Поискай код');
  // Focus tells that the code step has really arrived; before that there may be no field to fill.
  await expect(page.locator('#identity-code')).toBeFocused();
}

async function tryCode(page: Page, code: string) {
  await page.locator('#identity-code').fill(code);
  await press(page, 'Потвърди');
}

test('wrong, repeated and expired codes each say what to do next', async ({page, control, phone}) => {
  const email = `codes${phone.slice(-4)}@example.com`;
  // Installed before the page loads, so that the form's own timers run on the clock that the test
  // moves.
  await page.clock.install();
  await page.goto('/');
  await askForCode(page, email);

  // Five digits, one too few: the form asks for six and doesn't call the code wrong.
  await tryCode(page, '12345');
  await expect(feedback(page)).toHaveText('Въведи шестцифрения код.');
  const right = control.lastCode({to: email}) ?? '';
  // Makes sure that the code is wrong even if the service happened to send 000000.
  await tryCode(page, right === '000000' ? '000001' : '000000');
  await expect(feedback(page)).toHaveText('Кодът не е верен. Опитай отново.');
  await expect(page.locator('#identity-code')).toBeFocused();

  // Moves the clock of the page, so the form finds the code expired without the test waiting five
  // minutes.
  await page.clock.runFor(5 * 60_000);
  await expect(page.getByText('Кодът изтече. Поискай нов код.')).toBeVisible();
  await expect(page.getByRole('button', {name: 'Изпрати отново'})).toBeEnabled();

  // Even the right code is of no use after its time: the form goes back to the address, which is
  // still filled in.
  await tryCode(page, right);
  await expect(field(page, 'Имейл')).toHaveValue(email);
  await press(page, 'Назад');
  await askForCode(page, email);
  // Still the first code, although a new one has been asked for since, so it must be turned down
  // with some message.
  await tryCode(page, right);
  await expect(feedback(page)).not.toBeEmpty();
});

test('a flow that the server has forgotten starts again with the number still there', async ({page, control}) => {
  await page.goto('/');
  await typeKnownPhone(page);
  await send(page).click();
  await field(page, 'Парола').fill('sedem-tepeta');
  // Refuses one login only, so the form can start a new flow right afterwards.
  control.fault({path: '/api/auth/passenger/login', kind: 'refuse', status: 410, code: 'AUTH_FLOW_EXPIRED', times: 1});
  await press(page, 'Влез');

  await expect(feedback(page)).toHaveText('Времето за вход изтече. Въведи номера отново.');
  // Nothing is typed before this click, so it works only if the number was kept. The password must
  // not be kept, as the next line checks.
  await send(page).click();
  await expect(field(page, 'Парола')).toHaveValue('');
});

test('a slow network is given up after 20 s, and its late answer changes nothing', async ({page, control}) => {
  await page.clock.install();
  await page.goto('/');
  await typeKnownPhone(page);
  control.fault({path: '/api/auth/passenger/start', kind: 'hold'});
  await send(page).click();
  await expect(page.locator('#btn-send-otp')).toHaveAttribute('aria-busy', 'true');
  // The request may have left before this line began to listen. Then the wait ends after 2 s with
  // null, which is fine: it only gives the request time to go out before the clock jumps.
  await page.waitForRequest('**/start', {timeout: 2000}).catch(() => null);
  await page.clock.runFor(20_000);
  await expect(feedback(page)).toHaveText('Връзката се забави. Опитай отново.');

  control.clearFaults();
  // Gives a late answer time to do harm; the form must still be at the phone number afterwards.
  await page.clock.runFor(1000);
  await expect(field(page, 'Телефонен номер')).toBeVisible();
  await send(page).click();
  await expect(page.getByRole('heading', {name: 'Здравей!'})).toBeVisible();
});

test('without a network the form says so, keeps what was typed and goes on by itself', async ({page, context}) => {
  await page.goto('/');
  await typeKnownPhone(page);
  await context.setOffline(true);
  await expect(page.getByText(/Няма (интернет|връзка)/).first()).toBeVisible();
  await expect(send(page)).toBeDisabled();

  await context.setOffline(false);
  // No reload and no click in between: the form has to notice by itself that the network is back.
  await expect(send(page)).toBeEnabled();
  await send(page).click();
  await expect(page.getByRole('heading', {name: 'Здравей!'})).toBeVisible();
});

test('a network that dies in the middle of an answer is no answer', async ({page, control}) => {
  await page.goto('/');
  await typeKnownPhone(page);
  // One answer breaks off and one arrives unreadable. Each fault lasts for one request, so the
  // third click gets a proper answer.
  for (const kind of ['cut', 'garble'] as const) {
    control.fault({path: '/api/auth/passenger/start', kind, times: 1});
    await send(page).click();
    await expect(feedback(page)).toHaveText(/Опитай(те)? отново\./);
  }
  await send(page).click();
  await expect(page.getByRole('heading', {name: 'Здравей!'})).toBeVisible();
});

test('going back while the server thinks drops its answer', async ({page, control}) => {
  await page.goto('/');
  await typeKnownPhone(page);
  await send(page).click();
  await field(page, 'Парола').fill('sedem-tepeta');
  control.fault({path: '/api/auth/passenger/login', kind: 'hold'});
  // Listens before the click, so the request can't be missed. Going back makes sense only once the
  // login is on its way.
  const asked = page.waitForRequest('**/login');
  await press(page, 'Влез');
  await asked;
  await press(page, 'Назад');
  control.clearFaults();

  // That nothing happens can't be waited for as an event, so a fixed pause gives the dropped
  // answer its chance.
  await page.waitForTimeout(300);
  await expect(send(page)).toBeVisible();
  // The form alone could look right while the answer had signed the passenger in behind it, so the
  // stored access is checked too.
  expect(await page.evaluate(() => localStorage.getItem('kx_passenger_access'))).toBeNull();
});

test('with a service that cannot tell its ways in, a phone number still works', async ({page, control}) => {
  // Without a number of times, as the fault should last for the whole test, and before goto,
  // because the page asks for its ways in while loading.
  control.fault({path: '/api/auth/passenger/config', kind: 'refuse', status: 503});
  await page.goto('/');
  await expect(page.getByText('Входът с Google и имейл временно е недостъпен.')).toBeVisible();
  // Fills the field without unfolding the form first: when the other ways in are missing, it must
  // already be open.
  await field(page, 'Телефонен номер').fill('0888 000 001');
  await send(page).click();
  await expect(page.getByRole('heading', {name: 'Здравей!'})).toBeVisible();
});

test('where the identity script is missing, a code by SMS still opens the door', async ({page, control, phone}) => {
  // Stops the script before the page can load it, so what follows is the simpler form with its own
  // code field.
  await page.route('**/passenger-auth.js*', route => route.abort());
  await page.goto('/');
  await field(page, 'Телефонен номер').fill(phone);
  await send(page).click();
  await expect(field(page, 'Код от SMS')).toBeFocused();
  await field(page, 'Код от SMS').fill(control.lastCode({to: phone}) ?? '');
  await page.keyboard.press('Enter');
  await home(page);
});

test('terms are read over the form and close back to it', async ({page}) => {
  await page.goto('/');
  const terms = page.getByRole('link', {name: 'Общи условия'});
  await terms.click();
  await expect(page.getByRole('dialog', {name: 'Общи условия'})).toContainText('Поръчката се приема');
  await press(page, 'Към приложението');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  // Focus returns to the link that opened the dialog, so someone using a keyboard goes on from the
  // same place.
  await expect(terms).toBeFocused();
});

test('the guide explains the ride in four steps and leads back to the form', async ({page}) => {
  await page.goto('/');
  await press(page, 'Как работи');
  await expect(page.getByRole('heading', {name: 'Посочи входа'})).toBeFocused();
  await page.setViewportSize({width: 844, height: 390}); // the phone is turned
  // A ratio of 1 asks for the whole button to be in view, also on a low, wide screen.
  await expect(page.getByRole('button', {name: 'Напред'})).toBeInViewport({ratio: 1});
  // Two steps on from the first heading lead to the third, which is where the 3D street is
  // offered.
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('ArrowRight');
  await expect(page.getByRole('heading', {name: 'Открий своята кола'})).toBeVisible();

  // the 3D street can't be had: its poster stays in view
  await page.route('**/architectural-guide.js*', route => route.abort());
  await press(page, 'Разгледай таксито в 3D');
  await expect(page.locator('#welcome-architectural-stage')).toHaveAttribute('data-state', 'failed');
  await expect(page.locator('#welcome-guide-poster')).toBeVisible();

  await press(page, 'Напред');
  await page.getByRole('button', {name: 'Към входа', exact: true}).last().click();
  await expect(page.getByRole('button', {name: 'Как работи'})).toBeFocused();

  // The focus is back on the button that opens the guide, so Enter alone opens it again, this time
  // to leave it by Escape.
  await page.keyboard.press('Enter');
  await expect(page.getByRole('heading', {name: 'Посочи входа'})).toBeFocused();
  await page.keyboard.press('Escape');
  await expect(page.getByRole('button', {name: 'Как работи'})).toBeFocused();
});

/*
 * Walks a signed-in passenger through the account drawer, its trips, personal data, fares and
 * theme, and out again, almost wholly by key presses. The helpers move the focus with Tab and
 * press Enter, so each step starts from where the step before left the focus. That is why the
 * checks of focus between the steps matter: they prove that a closed view hands the focus back,
 * and they hold the next key until it has. The order of the steps cannot be changed freely.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './service.ts';

/** Goes on with Tab until the control has the focus, as somebody without a mouse does. */
async function tabTo(page: Page, name: string | RegExp, key = 'Tab') {
  // A button of the same name may also exist in a screen that is not shown; the second locator
  // leaves only those in a visible screen or an open dialog.
  const control = page.getByRole('button', {name}).and(page.locator('.visible *, dialog[open] *'));
  await expect(control).toBeVisible();
  // The focus is looked at before each key, so a control that already has it costs no key press.
  for (let steps = 0; steps < 40; steps++) {
    if (await control.evaluate(element => element === document.activeElement)) return;
    await page.keyboard.press(key);
  }
  // Reached after 40 presses: it passes if the last one landed on the control, and otherwise fails
  // with a message that names it.
  await expect(control).toBeFocused();
}

async function press(page: Page, name: string | RegExp) {
  await tabTo(page, name);
  await page.keyboard.press('Enter');
}

test('the whole account can be walked through with the keyboard', async ({
  page,
  signIn,
  phone,
  control,
  consoleProblems,
}) => {
  test.slow();
  await signIn(page);
  // The trip is ordered before the page opens, so that the list of trips has a completed one to
  // show.
  control.order({phone, status: 'completed'});
  await page.goto('/');
  await expect(page.locator('#btn-where')).toBeEnabled({timeout: 15_000});
  await expect(page.locator('#mobility-map-root')).not.toHaveAttribute('data-first-light', {timeout: 30_000});
  const drawer = page.getByRole('dialog', {name: 'Акаунт'});
  // The way back lies before the content, hence Shift+Tab. Waiting for the focus on the next
  // button gives the following press a settled start.
  const back = async () => {
    await tabTo(page, 'Към профила', 'Shift+Tab');
    await page.keyboard.press('Enter');
    await expect(page.getByRole('button', {name: 'Към картата'})).toBeFocused();
  };

  await press(page, 'Твоят акаунт');
  await expect(page.getByRole('button', {name: 'Към картата'})).toBeFocused();

  await press(page, 'Моите пътувания');
  await expect(page.getByRole('heading', {name: 'Моите пътувания'})).toBeFocused();
  const trip = page.locator('.past-trip summary');
  await expect(trip).toContainText('Приключен');
  // One plain Tab instead of the helper: the trip must be the very next stop after the heading.
  await page.keyboard.press('Tab');
  await expect(trip).toBeFocused();
  await page.keyboard.press('Enter');
  await press(page, 'Разписка');
  await expect(page.getByRole('dialog').getByRole('heading', {name: 'Разписка'})).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(page.locator('dialog[open]')).toHaveCount(0);
  await back();

  await press(page, 'Лични данни и адреси');
  await expect(page.getByRole('button', {name: 'Запази промените'})).toBeEnabled();
  await page.getByRole('textbox', {name: 'Име', exact: true}).focus();
  // Selects the old name, so that typing replaces it instead of adding to it.
  await page.keyboard.press('ControlOrMeta+A');
  await page.keyboard.type('Надежда');
  await page.keyboard.press('Enter');
  await expect(page.getByText('Профилът е запазен.')).toBeVisible();
  await back();
  // The drawer has to show the new name without a reload.
  await expect(drawer.getByRole('heading')).toHaveText(/^Надежда/);

  await press(page, 'Цени и такси');
  await expect(page.locator('dialog[open]')).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(page.locator('dialog[open]')).toHaveCount(0);

  // The name of this button ends with the current choice, as the check after the change shows, so
  // only its beginning is matched.
  await press(page, /^Изглед/);
  await press(page, 'Светла');
  await expect(page.locator('html')).toHaveAttribute('data-theme', 'light');
  await expect(page.getByRole('button', {name: 'Изглед Светла'})).toBeFocused();

  await page.keyboard.press('Escape');
  await expect(page.getByRole('button', {name: 'Твоят акаунт'})).toBeFocused();
  await press(page, 'Твоят акаунт');
  await press(page, 'Изход от профила');
  await expect(page.locator('#s-login')).toBeVisible({timeout: 15_000});
  expect(consoleProblems).toEqual([]);
});

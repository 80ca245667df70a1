/*
 * Changes a passenger's saved home address and name through the profile, and checks that the page
 * shows the result. Both tests go through the menu drawer, and the second reloads to see that the
 * name was stored and not just held in memory.
 */
import {expect, test} from './service.ts';

test('the home address is set from the profile and taken away again', async ({page, signIn}) => {
  await signIn(page);
  await page.goto('/');
  await expect(page.locator('#btn-where')).toBeEnabled({timeout: 15_000});
  await page.locator('#btn-menu').click();
  await page.getByRole('button', {name: 'Лични данни и адреси'}).click();
  await page.getByRole('button', {name: /^Дом/}).click();

  await page.getByPlaceholder('Адрес на дома').fill('Гладстон 12');
  await page.locator('#dest-suggestions .address-result').first().click();
  const confirm = page.getByRole('button', {name: 'Потвърди адреса'});
  const saved = page.locator('#profile-saved-places').getByText('Гладстон');
  // The address may be saved directly or ask for its point to be confirmed first. Waiting for
  // either one matters, since isVisible below answers at once without waiting.
  await expect(confirm.or(saved)).toBeVisible({timeout: 15_000});
  if (await confirm.isVisible()) await confirm.click({timeout: 20_000});
  await expect(saved).toBeVisible();

  await page.getByRole('button', {name: 'Премахни адреса Дом'}).click();
  // Two offers to add an address mean that both saved places are empty again.
  await expect(page.locator('#profile-saved-places').getByText('Добави адрес')).toHaveCount(2);
});

test('a new name is in the drawer at once and after a reload', async ({page, signIn}) => {
  await signIn(page);
  await page.goto('/');
  await page.locator('#btn-menu').click();
  await page.getByRole('button', {name: 'Лични данни и адреси'}).click();
  await expect(page.getByRole('button', {name: 'Запази промените'})).toBeEnabled();
  await page.getByRole('textbox', {name: 'Име', exact: true}).fill('Надежда');
  await page.getByRole('button', {name: 'Запази промените'}).click();
  await expect(page.getByText('Профилът е запазен.')).toBeVisible();
  await page.getByRole('button', {name: 'Към профила'}).click();
  await expect(page.locator('#menu-name')).toHaveText(/Надежда/);
  await page.reload();
  await page.locator('#btn-menu').click();
  await expect(page.locator('#menu-name')).toHaveText(/Надежда/);
});

/*
 * Plays both sides of a ride's conversation and then shares the ride by link. The driver's words
 * come in through `control`, while the passenger's go through the chat in the page, once with the
 * answer lost on the way. The link is read back from the clipboard and opened without the page,
 * before and after sharing is stopped.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './service.ts';

const toast = (page: Page, text: string) => page.locator('.toast').filter({hasText: text});

test('passenger and driver talk, a lost answer repeats nothing, and others follow the ride until they no longer may', async ({
  page,
  context,
  control,
  phone,
  signIn,
}) => {
  test.slow(); // the ride's map is drawn by the processor
  await signIn(page);
  const {id} = control.order({phone, status: 'assigned', hold: true});
  await page.goto('/');
  await expect(page.getByRole('region', {name: 'Информация за текущото пътуване'})).toContainText('Шофьорът идва');

  control.say({id, body: 'На светофара съм.'});
  await expect(toast(page, 'Шофьорът: На светофара съм.')).toBeVisible();
  await page.getByRole('button', {name: 'Ново съобщение от шофьора'}).click();
  const chat = page.getByRole('dialog', {name: 'Чат с шофьора'});
  const said = chat.locator('.chat-said');
  // A list of one pattern also fixes the number of messages: a second copy of the driver's line
  // would fail here.
  await expect(said).toHaveText([/На светофара съм\./]);

  const field = chat.getByRole('textbox', {name: 'Съобщение до шофьора'});
  await field.fill('Чакам до аптеката.');
  await page.route(
    '**/messages',
    async route => {
      // The request reaches the service and only its answer is dropped, so the message is already
      // stored when the page sees a failure. The route works once, which lets a second attempt
      // through; the text must still stand in the chat a single time.
      await route.fetch(); // the browser itself would send it again after a connection that breaks
      await route.abort();
    },
    {times: 1},
  );
  await field.press('Enter');
  await expect(field).toHaveValue('');
  await expect(field).toBeFocused();
  await expect(said.filter({hasText: 'Чакам до аптеката.'})).toHaveCount(1);
  control.say({id, body: 'Виждам те.'});
  await expect(said.filter({hasText: 'Виждам те.'})).toBeVisible();
  await chat.getByRole('button', {name: 'Затвори чата'}).click();

  await page.getByRole('button', {name: 'Детайли и настройки на пътуването'}).click();
  await page.getByRole('button', {name: 'Сподели', exact: true}).click();
  const share = page.getByRole('dialog', {name: 'Сподели пътуването'});
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  // Without a system share sheet the page falls back to copying, the only way the journey can get
  // hold of the link. The property set on `navigator` itself hides the browser's own.
  await page.evaluate(() => Object.defineProperty(navigator, 'share', {value: undefined}));
  await share.getByRole('button', {name: 'Изпрати линка'}).click();
  await expect(toast(page, 'Линкът е копиран')).toBeVisible();
  const link = await page.evaluate(() => navigator.clipboard.readText());

  // This request carries the context's cookies but nothing from localStorage, where the session's
  // tokens are kept, so the link has to work without them.
  const friend = await context.request.get(link);
  expect(await friend.text()).toContain('Таксито идва');
  await share.getByRole('button', {name: 'Спри споделянето'}).click();
  await expect(toast(page, 'Старият линк вече не работи.')).toBeVisible();
  await expect(share).toHaveCount(0);
  expect((await context.request.get(link)).status()).toBe(404);
});

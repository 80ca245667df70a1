/*
 * Tries out three pages that stand beside the passenger app: the choice of a reason for
 * cancelling, the payment of an order and the starter for local reviews. The first two are used
 * like forms, and their `output` element shows what would be sent. The third is opened twice,
 * first without a starter and then with one that the test puts on `window`.
 */
import {expect, test} from './service.ts';

test('a dispatcher takes a reason from the catalogue of the service', async ({page}) => {
  await page.goto('/tools/operation-reasons.html');
  const answer = page.locator('output');
  await page.getByLabel('Причина от каталога').selectOption('Друго');
  await page.getByRole('button', {name: 'Откажи курса'}).click();
  await expect(answer).toHaveText('Добавете уточнение към избраната причина.');
  await page.getByLabel('Уточнение').fill('Пътникът се обади.');
  await page.getByRole('button', {name: 'Откажи курса'}).click();
  await expect(answer).toContainText('"reason_note": "Пътникът се обади."');
  await page.getByRole('button', {name: 'Следващи причини'}).click();
  await expect(page.getByRole('button', {name: 'Предишни причини'})).toBeVisible();
});

test('a dispatcher has an employer pay, keeps the order for later and takes it up again', async ({page}) => {
  await page.goto('/tools/order-payment.html');
  await page.getByLabel('Пътник').selectOption('Калин');
  await page.getByLabel('Плащане').selectOption('corporate');
  // Options are counted from zero, so this is the second one.
  await page.getByLabel('Отдел или център на разход').selectOption({index: 1});
  await page.getByRole('button', {name: 'Запази за после'}).click();
  // The form has to be gone first; otherwise the values found below could be the old ones that
  // were never taken away.
  await expect(page.getByLabel('Плащане')).toHaveCount(0);
  await page.getByRole('button', {name: 'Върни запазеното'}).click();
  await expect(page.getByLabel('Отдел или център на разход')).not.toHaveValue('');
  await page.getByRole('button', {name: 'Поръчай'}).click();
  await expect(page.locator('output')).toContainText('"payment_method": "corporate"');
  await expect(page.locator('output')).toContainText('corporate_cost_center');
});

test('the review starter signs in and opens the client; without it the page does nothing', async ({
  page,
  control,
  phone,
  consoleProblems,
}) => {
  const asked: string[] = [];
  // Listens before the page is opened, so that its very first requests are recorded too.
  page.on('request', request => asked.push(new URL(request.url()).pathname));
  await page.goto('/shared/local-review.html');
  await expect(page.getByRole('status')).toContainText('от локалния стартер');
  expect(asked.filter(path => path.startsWith('/api'))).toEqual([]);

  // as if built for a starter at this address
  await page.route('**/shared/local-review.js', async route => {
    const response = await route.fetch();
    const body = (await response.text()).replace(/location\.href===""/, 'true');
    await route.fulfill({response, body});
  });
  const grant = control.signIn({phone});
  // Only plain data can be handed to the page, so the grant travels as an argument and the
  // functions are made over there.
  await page.addInitScript(given => {
    const context = () => ({scope: 'passenger', id: given.user.id});
    Object.assign(window, {ostrelLocalReview: {context, login: () => given, complete() {}}});
  }, grant);
  // The changed script and the starter take effect only with a new load.
  await page.reload();
  await expect(page.locator('#btn-where')).toBeEnabled();
  expect(consoleProblems).toEqual([]);
});

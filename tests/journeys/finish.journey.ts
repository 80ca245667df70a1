/*
 * Takes a ride from its last stretch to a stored rating, changing the service's record through
 * control and watching the page follow. The sum is worked out once from the completed ride and
 * then expected on the rating screen and in the downloaded receipt.
 */
import {readFile} from 'node:fs/promises';
import {expect, test} from './service.ts';

test('a ride ends in its sum, a receipt to keep and one rating, though its answer is lost', async ({
  page,
  control,
  phone,
  signIn,
}) => {
  await signIn(page);
  const {id} = control.order({phone, status: 'in_progress', hold: true});
  await page.goto('/');
  await expect(page.locator('#s-active')).toBeVisible();
  const done = control.ride({id, status: 'completed'});
  // Bulgarian style with a decimal comma: 12.5 becomes "12,50 €".
  const sum = `${done.price?.final?.toFixed(2).replace('.', ',')} €`;
  await expect(page.locator('#rate-total')).toHaveText(sum);

  await page.getByRole('button', {name: 'Разписка'}).click();
  const receipt = page.getByRole('dialog', {name: 'Разписка'});
  await expect(receipt).toContainText('Няма запис за плащане');
  // The payment is recorded while the receipt is open, so the dialog has to update in place.
  control.payment({id, status: 'captured'});
  await expect(receipt).toContainText('Отчетено за курса');
  await expect(receipt.locator('.receipt-sum')).toContainText('Отчетено');
  // The wait begins together with the click; started afterwards, it could miss the download.
  const [file] = await Promise.all([
    page.waitForEvent('download'),
    receipt.getByRole('button', {name: 'Свали разписката'}).click(),
  ]);
  expect(file.suggestedFilename()).toBe(`ostrel-receipt-${done.ride_number}.txt`);
  expect(await readFile(await file.path(), 'utf8')).toContain(`Сума: ${sum}\nСтатус: Отчетено\n`);
  await receipt.getByRole('button', {name: 'Затвори'}).click();

  await page.getByRole('button', {name: '4 звезди'}).click();
  await page.getByText('Добави коментар').click();
  await page.getByRole('button', {name: 'Чист автомобил'}).click();
  // One fault only, so a second sending of the rating can get its answer.
  control.fault({path: '/api/rides/*/rate', kind: 'lose', times: 1});
  await page.getByRole('button', {name: 'Изпрати оценката'}).click();
  await expect(page.getByText('Оценката е запазена.')).toBeVisible();
  // Called with the id alone, this changes nothing and returns the ride as stored.
  const {passenger_rating} = control.ride({id});
  expect(passenger_rating).toEqual({score: 4, tags: ['Чиста кола'], comment: 'Автомобилът беше чист.'});
  await page.getByRole('button', {name: 'Готово'}).click();
  await expect(page.getByRole('heading', {name: 'Накъде?'})).toBeVisible();
});

/*
 * Follows one passenger through a report about a past ride, a talk with the support team and a
 * request to delete the account. Both requests lose their first answer, although the service has
 * already stored them, and are then sent again by hand. The tickets are read straight from the
 * service with the passenger's token, so the counts show what was stored and not what the page
 * displays.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './service.ts';

/** The server stores the next request, and its answer is lost on the way. */
async function loseAnswer(page: Page, path: string): Promise<void> {
  await page.route(
    path,
    async route => {
      await route.fetch(); // the browser itself would send it again after a connection that breaks
      // The page sees a broken connection, while the service has already done its work.
      await route.abort();
    },
    {times: 1},
  );
}

test('a lost answer stores no report and no deletion request twice, and the team’s words arrive by themselves', async ({
  page,
  control,
  phone,
  signIn,
}) => {
  test.slow();
  const {access_token} = await signIn(page);
  control.order({phone, status: 'completed'});
  const tickets = async () => {
    const headers = {Authorization: `Bearer ${access_token}`};
    // Requests made through `page.request` do not pass the page's routes, so reading the tickets
    // can't use up the answer that is to be lost.
    const answer = await page.request.get('/api/support/tickets', {headers});
    return (await answer.json()).items as {id: string; message: string}[];
  };
  await page.goto('/');
  const button = (name: string | RegExp) => page.getByRole('button', {name});

  await page.locator('#btn-menu').click();
  await button('Моите пътувания').click();
  await page.locator('.past-trip').click();
  await button('Сигнал').click();
  const report = page.getByRole('dialog', {name: /^Сигнал за курс №\d+/});
  await report.getByRole('textbox', {name: 'Съобщение'}).fill('Забравих чадър на задната седалка.');
  // Set up only now, because the next request to this path is the one that loses its answer,
  // whichever it is.
  await loseAnswer(page, '**/api/support/tickets');
  await button('Изпрати сигнала').click();
  await expect(report.getByRole('alert')).toHaveText('Връзката е прекъсната. Опитайте отново.');
  await button('Изпрати сигнала').click();

  const talk = page.getByRole('dialog', {name: 'Разговор с поддръжката'});
  await expect(talk.getByRole('log')).toContainText('Забравих чадър');
  // Anything beyond the first ticket lands in `others`, so a report stored twice would show there.
  const [ticket, ...others] = await tickets();
  expect(others).toEqual([]);
  control.answerTicket({id: ticket?.id ?? '', message: 'Намерихме го.', status: 'waiting_info'});
  await expect(talk.getByRole('log')).toContainText('Намерихме го.');
  await talk.getByRole('textbox', {name: 'Допълнителна информация'}).fill('Идвам утре.');
  await button('Изпрати отговор').click();
  await expect(talk.getByRole('log')).toContainText('Идвам утре.');
  await button('Затвори поддръжката').click();

  await button('Към профила').click();
  await button('Лични данни и адреси').click();
  await button('Изтриване на акаунта').click();
  await loseAnswer(page, '**/api/support/tickets');
  await button('Заяви изтриване').click();
  await expect(page.getByRole('alert').filter({visible: true})).toHaveText('Връзката е прекъсната. Опитайте отново.');
  await button('Заяви изтриване').click();
  await expect(talk.getByRole('log')).toContainText('Заявявам изтриване');
  // One report and one deletion request; the passenger's reply has not become a ticket of its own.
  expect(await tickets()).toHaveLength(2);
});

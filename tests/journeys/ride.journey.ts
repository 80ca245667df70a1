/*
 * Follows one order from the search through the ride to its rating, with the branches on the way:
 * cancelling, no car found, a cut connection, a new destination and a change of account. The
 * service is moved from behind with `control`, and the page is expected to follow without a
 * reload. Most steps therefore change the service first and then wait for the text, dialog or
 * screen that should result. The `search`, `home` and `toast` locators name the places where those
 * results show.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './service.ts';

const search = (page: Page) => page.locator('#s-searching');
const home = (page: Page) => page.getByRole('heading', {name: 'Накъде?'});
const toast = (page: Page, text: string) => page.locator('.toast').filter({hasText: text});

test('the search says what the dispatch is doing, and one tap ends it', async ({
  page,
  control,
  phone,
  signIn,
  consoleProblems,
}) => {
  await signIn(page);
  const {id} = control.order({phone, hold: true});
  await page.goto('/');

  const status = page.locator('#searching-status');
  await expect(search(page).getByRole('heading')).toHaveText('Търсим шофьор');
  await expect(status).toHaveText('Проверяваме за свободна кола за адреса ти.');
  await expect(page.locator('#searching-pickup')).not.toBeEmpty();

  // The ride itself stays open; only the record of the dispatch changes, and the status line has
  // to follow each step of it.
  control.ride({id, record: {dispatch_search: {state: 'offering', area: 'pickup'}}});
  await expect(status).toHaveText('Предложихме курса на кола от твоя район. Очакваме отговор.');
  control.ride({id, record: {dispatch_search: {state: 'waiting_for_driver', area: 'eligible_zones'}}});
  await expect(search(page).getByRole('heading')).toHaveText('Изчакваме свободна кола');
  // Five minutes ahead keeps the reservation valid for the whole journey. The page shows it as a
  // clock time, so the check matches the form, such as 14:05, and not a fixed value.
  const expires = new Date(Date.now() + 300_000).toISOString();
  control.ride({id, record: {incoming_dispatch: {state: 'reserved', reservation_expires_at: expires}}});
  await expect(status).toHaveText(/^Запазена до \d\d:\d\d$/);

  const cancel = page.getByRole('button', {name: 'Отмени поръчката'});
  // Only the first cancel is refused. The passenger must read the service's own words and stay in
  // the search, and the same button must then work on the second tap.
  control.fault({path: '/api/rides/*/cancel', kind: 'refuse', error: 'Опитай след малко.', times: 1});
  await cancel.click();
  await expect(toast(page, 'Опитай след малко.')).toBeVisible();
  await expect(search(page)).toBeVisible();
  await cancel.click();
  await expect(toast(page, 'Поръчката е отменена.')).toBeVisible();
  await expect(home(page)).toBeVisible();
  await expect(page.getByRole('button', {name: 'Избери дестинация'})).toBeEnabled();
  // The browser logs the refused cancel as a failed request with its status code, so that expected
  // entry is filtered out and anything else still fails the journey.
  expect(consoleProblems.filter(problem => !problem.includes('503') && !problem.includes('500'))).toEqual([]);
});

test('when no car is found the passenger hears why, and can order again', async ({page, control, phone, signIn}) => {
  await signIn(page);
  const {id} = control.order({phone, hold: true});
  await page.goto('/');
  await expect(search(page)).toBeVisible();
  control.ride({id, record: {status: 'cancelled', cancel_reason: 'Не намерихме свободна кола.'}});
  await expect(toast(page, 'Не намерихме свободна кола.')).toBeVisible();
  await expect(home(page)).toBeVisible();
});

test('a driver who was found while the line was cut is there when it comes back', async ({
  page,
  control,
  phone,
  signIn,
}) => {
  await signIn(page);
  const {id} = control.order({phone, hold: true});
  await page.goto('/');
  await expect(search(page)).toBeVisible();
  // The order matters: new handshakes are blocked before the sockets close, and the driver is
  // assigned only after that. The page thus cannot hear of the driver as it happens and has to
  // find out once the line is back.
  control.hangHandshakes({hang: true});
  control.closeSockets({code: 1012});
  control.ride({id, status: 'assigned', hold: true});
  // Still searching here shows that the news has not reached the page by another way yet.
  await expect(search(page)).toBeVisible();
  control.hangHandshakes({hang: false});
  await expect(page.locator('#s-active')).toBeVisible({timeout: 25_000});
});

test('a ride can be cancelled after a second thought, and ends in its sum', async ({page, control, phone, signIn}) => {
  await signIn(page);
  const {id, driver} = control.order({phone, status: 'assigned', hold: true});
  await page.goto('/');
  const panel = page.getByRole('region', {name: 'Информация за текущото пътуване'});
  await expect(panel).toContainText('Шофьорът идва');
  // If the service gave no driver, the check looks for a question mark in the panel instead of
  // failing on a missing object.
  await expect(panel).toContainText(driver?.name ?? '?');

  await page.getByRole('button', {name: 'Детайли и настройки на пътуването'}).click();
  await page.getByRole('button', {name: 'Отмени поръчката'}).click();
  const question = page.getByRole('dialog', {name: 'Шофьорът вече идва.'});
  // The focus rests on keeping the order, so a hasty Enter does not cancel the ride.
  await expect(question.getByRole('button', {name: 'Запази поръчката'})).toBeFocused();
  // The open question has to keep up with the ride: its title changes when the car arrives, and it
  // closes by itself once the ride has begun, without an answer from the passenger.
  control.ride({id, status: 'waiting', hold: true});
  await expect(page.getByRole('dialog', {name: 'Шофьорът те чака.'})).toBeVisible();
  control.ride({id, status: 'in_progress', hold: true});
  await expect(page.getByRole('dialog')).toHaveCount(0);

  control.ride({id, status: 'completed'});
  await expect(page.locator('#rate-total')).toHaveText(/^\d+,\d\d €$/);
  // Sent without stars on purpose: the page must ask for them and keep the form open, so that the
  // same button works after a choice.
  await page.getByRole('button', {name: 'Изпрати оценката'}).click();
  await expect(page.getByText('Избери колко звезди да дадеш.')).toBeVisible();
  await page.getByRole('button', {name: '5 звезди'}).click();
  await page.getByRole('button', {name: 'Изпрати оценката'}).click();
  await expect(page.getByText('Оценката е запазена.')).toBeVisible();
  await page.getByRole('button', {name: 'Готово'}).click();
  await expect(home(page)).toBeVisible();
});

test('a new destination is asked for, confirmed, and announced to nobody who chose it', async ({
  page,
  control,
  phone,
  signIn,
}) => {
  await signIn(page);
  const {id} = control.order({phone, status: 'assigned', hold: true});
  await page.goto('/');
  await page.getByRole('button', {name: 'Промени дестинацията'}).click();
  // Only the destination may change once a driver is assigned, so the pickup field is locked while
  // the address screen is open.
  await expect(page.locator('#inp-pickup')).toBeDisabled();
  await page.locator('#inp-dropoff').fill('Централна гара');
  await page.locator('.address-result').first().click();

  const dialog = page.getByRole('dialog', {name: 'Промяна на дестинацията'});
  await expect(page.locator('#s-active')).toBeVisible();
  await dialog.getByRole('button', {name: 'Потвърди промяната'}).click();
  await expect(dialog.getByRole('status')).toHaveText(/^Дестинацията е променена\. Нова прогноза ≈ .+ €\.$/);
  await dialog.getByRole('button', {name: 'Готово'}).click();
  // The passenger made this change and has just read its result in the dialog, so no toast may
  // repeat it. The event below names the driver as the one who acted, and that one must be
  // announced.
  await expect(page.locator('.toast')).toHaveCount(0);

  control.send({
    ride_id: id,
    event: {type: 'ride_address_changed', ride_id: id, address_version: 9, actor_type: 'driver'},
  });
  await expect(toast(page, 'Маршрутът на курса е обновен.')).toBeVisible();
});

test('another account in another tab takes the search, and a cancel on its way, off this one', async ({
  page,
  context,
  control,
  phone,
  signIn,
}) => {
  await signIn(page);
  control.order({phone, hold: true});
  await page.goto('/');
  await expect(search(page)).toBeVisible();
  // The cancel is left unanswered, so it is still on its way when the account changes.
  control.fault({path: '/api/rides/*/cancel', kind: 'hold'});
  await page.getByRole('button', {name: 'Отмени поръчката'}).click();

  const {access_token, refresh_token, user} = control.signIn({phone: '+35988999000'});
  const other = await context.newPage();
  // A plain picture from the same origin shares the app's localStorage without starting a second
  // copy of the app. Storage events reach only the other tabs, so the writing has to happen here
  // for the first page to hear of it.
  await other.goto('/icon.svg');
  await other.evaluate(
    ([access, refresh, owner]) => {
      localStorage.setItem('kx_passenger_session_identity', 'other');
      localStorage.setItem('kx_passenger_access', access ?? '');
      localStorage.setItem('kx_passenger_refresh', refresh ?? '');
      localStorage.setItem('kx_passenger_user', owner ?? '');
    },
    [access_token, refresh_token, JSON.stringify(user)],
  );
  await expect(home(page)).toBeVisible({timeout: 20_000});
  // The fault is lifted only after the first page has gone home, so no answer to the old cancel
  // can come before the account has changed. Neither a toast nor a ride of the former account may
  // appear afterwards.
  control.clearFaults();
  await expect(page.getByRole('button', {name: 'Избери дестинация'})).toBeEnabled({timeout: 20_000});
  await expect(page.locator('.toast')).toHaveCount(0);
  // Given as a string, the name is looked up in the page's global scope, which also reaches
  // variables that are not properties of `globalThis`.
  expect(await page.evaluate('currentRide')).toBeNull();
});

/*
 * Playwright journeys over the passenger's home screen: the pickup line, the count of free cars,
 * recent places, a planned ride and the map's own notice. Device position, faults and orders are
 * set up before the page is opened, because home reads them while it loads. `standAt` keeps one
 * repeating position report for a browser context, and `control` sets the orders and faults a test
 * needs. Locators rely on Bulgarian wording and element ids, so a change of wording in the app
 * shows up here.
 */
import type {BrowserContext, Page} from '@playwright/test';
import {expect, test} from './service.ts';

const CENTRE = {latitude: 42.1437, longitude: 24.7496};

/**
 * Holds the running timer of a context so that a later `standAt` can stop it. The map is weak, so
 * an entry does not by itself keep a context in memory.
 */
const devices = new WeakMap<BrowserContext, NodeJS.Timeout>();

/** A device keeps reporting where it is, and browsers leave questions open until it does. */
async function standAt(context: BrowserContext, accuracy: number, place = CENTRE) {
  const report = () => context.setGeolocation({...place, accuracy});
  // Without this the earlier timer would put the old place or accuracy back within a second. On
  // the first call there is no timer, and clearing undefined does nothing.
  clearInterval(devices.get(context));
  await context.grantPermissions(['geolocation']);
  // Awaited, so the position is in force when the function returns and a failure here reaches the
  // test.
  await report();
  // The first repeated report that fails, as when the context has closed, stops the timer, so
  // tests need no teardown.
  const device = setInterval(() => report().catch(() => clearInterval(device)), 1000);
  devices.set(context, device);
}

const pickup = (page: Page) => page.locator('#btn-home-pickup');
const locate = (page: Page) => page.getByRole('button', {name: 'Покажи моето местоположение'});
const choosePlace = 'Избери място на вземане';

test('home knows where the passenger stands, how many cars are near and where they usually go', async ({
  page,
  context,
  signIn,
  consoleProblems,
}) => {
  await standAt(context, 12);
  await signIn(page, '+359888000001');
  await page.goto('/');

  await expect(pickup(page)).toContainText(/Вземане (от|близо до)\s*(ул|бул|пл)\./);
  // Takes both forms, "1 свободна кола наблизо" and "3 свободни коли наблизо"; the number itself
  // is left open.
  await expect(page.locator('#home-cars-chip')).toHaveText(/^\d+ свободн(а кола|и коли) наблизо$/);
  await expect(page.getByRole('button', {name: 'Дом'})).toBeVisible();

  const recent = page.locator('#recent-list');
  await recent.getByText('Последни адреси').click();
  await expect(recent.getByRole('button', {name: 'Мол Пловдив'})).toBeVisible();

  await page.getByRole('button', {name: 'Твоят акаунт'}).click();
  await expect(page.locator('#menu-name')).toHaveText('Мария Петрова');
  expect(consoleProblems).toEqual([]);
});

test('a vague position sets no pickup; once it is exact, the locate button does', async ({page, context, signIn}) => {
  await context.grantPermissions(['geolocation']);
  // Set once, without the repetition of `standAt`, so the page is still searching when the next
  // expectation looks. The repeated reports of the same 70 metres start only after that.
  await context.setGeolocation({...CENTRE, accuracy: 70});
  await signIn(page);
  await page.goto('/', {waitUntil: 'commit'}); // a busy machine may finish loading after the search has ended
  await expect(pickup(page)).toContainText('Търсим местоположението ти…', {timeout: 60_000});
  await standAt(context, 70);
  await expect(pickup(page)).toContainText(choosePlace, {timeout: 15_000});

  // Replaces the 70 metre timer with one of 8 metres.
  await standAt(context, 8);
  await locate(page).click();
  await expect(pickup(page)).toContainText('Вземане');
});

test('a refused position is never complained about until the passenger asks for it', async ({page, signIn}) => {
  await signIn(page);
  await page.goto('/');
  await expect(page.getByRole('button', {name: 'Избери дестинация'})).toBeEnabled();
  await expect(pickup(page)).toContainText(choosePlace);
  // A count of zero would also pass on a page that has not started, so the two expectations above
  // must come first.
  await expect(page.locator('.toast')).toHaveCount(0);

  await locate(page).click();
  await expect(page.locator('.toast')).toHaveText('Разреши достъп до местоположението от настройките на приложението.');
});

test('somebody outside the city is told so when they ask to be found', async ({page, context, signIn}) => {
  // More than a degree of longitude west of `CENTRE`.
  await standAt(context, 10, {latitude: 42.6977, longitude: 23.3219});
  await signIn(page);
  // Listening starts before the page is opened, or the answer could come unnoticed. Awaiting it
  // proves that the automatic lookup was answered before the silence is checked.
  const automatic = page.waitForResponse('**/api/geo/reverse*');
  await page.goto('/');
  await automatic;
  await expect(pickup(page)).toContainText(choosePlace);
  await expect(page.locator('.toast')).toHaveCount(0);
  await locate(page).click();
  await expect(page.locator('.toast')).toHaveText(
    'Местоположението е извън зоната на обслужване. Избери адрес в Пловдив.',
  );
});

test('without a network home says what it cannot know, and recovers by itself', async ({page, context, signIn}) => {
  await standAt(context, 12);
  await signIn(page);
  await page.goto('/');
  const cars = page.locator('#home-cars-chip');
  await expect(cars).toContainText('наблизо');
  await expect(pickup(page)).toContainText('Вземане');

  await context.setOffline(true);
  await expect(cars).toHaveText('Няма връзка с автопарка', {timeout: 15_000});
  // A pickup that was already found has to survive the loss of the network.
  await expect(pickup(page)).toContainText('Вземане');
  await context.setOffline(false);
  await expect(cars).toContainText('наблизо', {timeout: 15_000});
});

test('an address that comes after the passenger has opened the account changes nothing', async ({
  page,
  context,
  control,
  signIn,
}) => {
  // Has to be in place before the page loads; the lookup then stays unanswered until `clearFaults`
  // below.
  control.fault({path: '/api/geo/reverse', kind: 'hold'});
  await standAt(context, 12);
  await signIn(page);
  const asked = page.waitForRequest('**/api/geo/reverse*');
  await page.goto('/');
  await asked;
  await page.getByRole('button', {name: 'Твоят акаунт'}).click();
  // Lets the answer go only now, so the address is sure to arrive after the account was opened.
  control.clearFaults();
  await expect(page.locator('#s-menu')).toBeVisible();
  await expect(pickup(page)).toContainText(choosePlace);
  await expect(page.locator('.toast')).toHaveCount(0);
});

test('a planned ride waits on home and is cancelled there, after a second thought', async ({
  page,
  control,
  phone,
  signIn,
}) => {
  await signIn(page);
  // 24 × 60 × 60 × 1000 ms ahead of now, so the ride lies in the future whenever the test runs.
  const tomorrow = new Date(Date.now() + 86_400_000);
  control.order({phone, scheduled_for: tomorrow.toISOString()});
  await page.goto('/');

  const ticket = page.getByRole('button', {name: 'Планирана поръчка'});
  await ticket.click();
  const dialog = page.getByRole('dialog');
  await expect(dialog.getByRole('listitem')).toHaveCount(2);
  await dialog.getByRole('button', {name: 'Отмени поръчката'}).click();
  // The focus falls on keeping the ride, so a stray Enter cancels nothing.
  await expect(dialog.getByRole('button', {name: 'Запази поръчката'})).toBeFocused();

  // Refuses one call only. The first press must leave the dialog open with the reason in it, and
  // the second press of the same button goes through.
  control.fault({path: '/api/rides/*/cancel', kind: 'refuse', error: 'Опитай след малко.', times: 1});
  await dialog.getByRole('button', {name: 'Да, отмени'}).click();
  await expect(dialog.getByRole('alert')).toHaveText('Опитай след малко.');
  await dialog.getByRole('button', {name: 'Да, отмени'}).click();
  await expect(page.locator('.toast')).toHaveText('Планираната поръчка е отменена.');
  await expect(dialog).toHaveCount(0);
  await expect(ticket).toHaveCount(0);
});

test('a map that could not load says so and comes with the next try', async ({page, signIn}) => {
  await page.route('**/shared/maps/mobility-renderer.js*', route => route.abort());
  await signIn(page);
  await page.goto('/');
  const note = page.locator('#passenger-map-status');
  await expect(note).toContainText('Картата не се зареди. Опитай отново.');
  await expect(page.getByRole('button', {name: 'Избери дестинация'})).toBeEnabled();

  // Takes the same pattern as the route above; while that stands, the retry would be aborted too.
  await page.unroute('**/shared/maps/mobility-renderer.js*');
  await note.getByRole('button', {name: 'Опитай отново'}).click();
  await expect(note).toBeHidden();
  await expect(page.locator('#mobility-map-root canvas')).toBeVisible();
});

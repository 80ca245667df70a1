/*
 * Takes a passenger in the browser from a found pickup to a quote and an order, and compares what
 * the page shows with what the service has stored. The tests share one path: sign in, open home at
 * a given position, choose a destination, wait for a price. Some then hold requests, drop an
 * answer or change the stored session from a second tab. Signing in comes before opening home, and
 * listeners or faults are set before the tap they are to catch.
 */
import type {BrowserContext, Page} from '@playwright/test';
import type {OrderRequest, RideRecord} from '../../shared/records.ts';
import {expect, test} from './service.ts';

const CORPORATE = '+359888000002';

/** At home, in a house on a street: a car can stop right here. */
const IN_HOUSE = {latitude: 42.1437, longitude: 24.7496};
const EAST_OF_HOTEL = {latitude: 42.141756, longitude: 24.758613};
const IN_PARK = {latitude: 42.1402, longitude: 24.7462};

/** Home, with the pickup found where the passenger stands. */
async function openHome(page: Page, context: BrowserContext, place = IN_HOUSE) {
  // Permission and position have to be in place before the page loads, as it may ask for them at
  // once. The text awaited below marks the pickup as found.
  await context.grantPermissions(['geolocation']);
  await context.setGeolocation({...place, accuracy: 8});
  await page.goto('/');
  await expect(page.locator('#btn-home-pickup')).toContainText('Вземане', {timeout: 15_000});
}

/**
 * The click waits for a result to appear and takes the top one, so the address has to be specific
 * enough to come first.
 */
async function find(page: Page, address: string) {
  await page.locator('#inp-dropoff').fill(address);
  await page.locator('.address-result').first().click();
}

/**
 * Starts from home, so openHome has to come first. It returns once a full price range is shown,
 * and an order can follow directly.
 */
async function quoteTo(page: Page, address: string) {
  await page.getByRole('button', {name: 'Избери дестинация'}).click();
  await find(page, address);
  await expect(price(page)).toHaveText(PRICE, {timeout: 15_000});
}

/**
 * Matches the whole text, such as "≈ 6,50–8,00 €": two amounts with exactly two decimals each,
 * joined by an en dash. An empty or half-filled price fails.
 */
const PRICE = /^≈ \d+,\d\d–\d+,\d\d €$/;
const price = (page: Page) => page.locator('#quote-price-value');
const order = (page: Page) => page.locator('#btn-order');

/**
 * The array is returned empty and fills as requests leave, so call this before the tap that
 * orders. The pathname is compared whole, so a POST to /api/rides/estimate is not counted.
 */
function ordersOf(page: Page) {
  const orders: OrderRequest[] = [];
  page.on('request', request => {
    if (request.method() === 'POST' && new URL(request.url()).pathname === '/api/rides')
      orders.push(request.postDataJSON());
  });
  return orders;
}

/**
 * Asks the service from inside the page, where the passenger's token is stored. The answer is
 * therefore for whichever account is signed in at that moment, whatever the screen shows.
 */
async function ridesOf(page: Page): Promise<RideRecord[]> {
  return page.evaluate(async () => {
    const token = localStorage.getItem('kx_passenger_access');
    return (await fetch('/api/rides', {headers: {Authorization: `Bearer ${token}`}})).json();
  });
}

test('from home to a taxi in three taps and a few letters, at a price seen before', async ({
  page,
  context,
  signIn,
  consoleProblems,
}) => {
  await signIn(page);
  await openHome(page, context);
  await quoteTo(page, 'Централна гара');
  await expect(page.locator('#quote-pickup-time')).toHaveText(/^≈ \d\d:\d\d$/);
  await order(page).click();
  await expect(page.locator('#s-searching')).toBeVisible();
  // An array pattern also has to match in length, so a second ride would fail here.
  expect(await ridesOf(page)).toMatchObject([{status: 'searching', payment_method: 'cash'}]);
  expect(consoleProblems).toEqual([]);
});

test('a ride for tomorrow 7:30 with a stop, a note, a voucher and a department waits on home', async ({
  page,
  context,
  signIn,
}) => {
  test.slow();
  await signIn(page, CORPORATE);
  await openHome(page, context, IN_PARK);
  await page.getByRole('button', {name: 'Избери дестинация'}).click();
  await find(page, 'Централна гара');
  await page.getByRole('button', {name: 'Вземи ме оттук'}).click();
  await expect(price(page)).toHaveText(PRICE, {timeout: 15_000});

  await page.getByRole('button', {name: 'Добави спирка'}).click();
  await find(page, 'Хотел Тримонциум');
  await expect(page.getByRole('group', {name: 'Междинни спирки'})).toContainText('1');
  await expect(price(page)).toHaveText(PRICE, {timeout: 15_000});

  await page.getByRole('button', {name: 'Насрочи'}).click();
  const dialog = page.getByRole('dialog');
  // The Swedish format gives year-month-day, the form that data-day is matched against. The zone
  // is named because the machine's day can differ: at 22:30 UTC it is already tomorrow in Sofia,
  // and the day to pick is one later.
  const tomorrow = new Intl.DateTimeFormat('sv-SE', {timeZone: 'Europe/Sofia'}).format(Date.now() + 86_400_000);
  // isHidden answers at once and is also true when no such day exists in the dialog, so the next
  // days are opened just when they are needed.
  if (await dialog.locator(`[data-day="${tomorrow}"]`).isHidden()) {
    await dialog.getByRole('button', {name: 'Следващи дни'}).click();
  }
  await dialog.locator(`[data-day="${tomorrow}"]`).click();
  // Three digits without a colon are enough: 730 has to come out as 07:30 on the quote.
  await dialog.getByLabel('Час на вземане').fill('730');
  await dialog.getByRole('button', {name: 'Потвърди часа'}).click();
  await expect(page.locator('#quote-pickup-time')).toHaveText('07:30');

  await page.getByRole('button', {name: 'Бележка към шофьора'}).click();
  await dialog.getByLabel('Бележка към шофьора', {exact: true}).last().fill('Чакам на задния вход');
  await dialog.getByRole('button', {name: 'Запази бележката'}).click();

  const payment = page.locator('#choose-payment');
  await payment.click();
  await dialog.getByRole('button', {name: 'Въведи служебен ваучер'}).click();
  // A wrong code has to leave the dialog open with its message, so that the right one can be typed
  // over it.
  await dialog.getByLabel('Код на ваучера').fill('грешен');
  await dialog.getByRole('button', {name: 'Приложи ваучера'}).click();
  await expect(dialog.getByRole('alert')).toHaveText('Ваучерът не е валиден или вече е използван.');
  // Typed in lower case, but expected in the order as TQ-PLOVDIV-1. The payment button shows just
  // its last four characters, IV-1.
  await dialog.getByLabel('Код на ваучера').fill('tq-plovdiv-1');
  await dialog.getByRole('button', {name: 'Приложи ваучера'}).click();
  await expect(payment).toContainText('Тепе Софтуер · ваучер …IV-1');

  await payment.click();
  const centers = dialog.getByLabel('Отдел или център на разход');
  // Index 1 is the second option. Its value is read back so that the order can be compared with it
  // without fixing an id here.
  await centers.selectOption({index: 1});
  const center = await centers.inputValue();
  await dialog.getByRole('button', {name: 'Затвори'}).click();

  // Listening starts right before the tap, and the list is compared after home has come back. It
  // must then hold exactly one order.
  const orders = ordersOf(page);
  await page.getByRole('button', {name: 'Планирай пътуването'}).click();
  await expect(page.getByRole('button', {name: 'Планирана поръчка'})).toContainText('07:30');
  // The same place with another accuracy gives the page a fresh position, from which home has to
  // find its pickup again.
  await context.setGeolocation({...IN_PARK, accuracy: 7});
  await expect(page.locator('#btn-home-pickup')).toContainText('Вземане', {timeout: 15_000});
  expect(orders).toMatchObject([
    {
      stops: [{address: expect.any(String)}],
      note: 'Чакам на задния вход',
      payment_method: 'corporate',
      corporate_voucher_code: 'TQ-PLOVDIV-1',
      corporate_cost_center: {id: center},
    },
  ]);
  await expect(page.locator('#s-home')).toBeVisible();
});

test('an order whose answer is lost is placed once, and its ride is shown all the same', async ({
  page,
  context,
  control,
  signIn,
}) => {
  control.speed({speed: 0}); // no driver answers yet
  await signIn(page);
  await openHome(page, context);
  await quoteTo(page, 'Централна гара');
  // Set after the quote, and for this exact path, so the estimate is untouched. Reads pass
  // through; a POST reaches the service, but the page sees a failed connection.
  await page.route('**/api/rides', async route => {
    if (route.request().method() !== 'POST') return route.continue();
    await route.fetch(); // the taxi is ordered, and nobody here hears of it
    await route.abort();
  });
  // Two quick presses and a lost answer are both chances for a second ride. The service must still
  // list one, and the page must show no error.
  await order(page).dblclick();
  await expect(page.locator('#s-searching')).toBeVisible();
  await expect(page.locator('.toast.error')).toHaveCount(0);
  expect(await ridesOf(page)).toHaveLength(1);
});

test('a slow price has its place, and moves nothing when it comes', async ({page, context, control, signIn}) => {
  await page.setViewportSize({width: 320, height: 640});
  // Held from before the page loads, so the price is certain to be still missing when the sheet is
  // measured.
  control.fault({path: '/api/rides/estimate', kind: 'hold'});
  await signIn(page);
  await openHome(page, context);
  await page.getByRole('button', {name: 'Избери дестинация'}).click();
  await find(page, 'Централна гара');
  await expect(page.locator('#quote-price')).toHaveAttribute('data-loading', '');
  const sheet = page.locator('#options-sheet');
  // Position and size while loading; the same four numbers are expected once the price is there.
  const waiting = await sheet.boundingBox();
  control.clearFaults();
  await expect(price(page)).toHaveText(PRICE, {timeout: 15_000});
  expect(await sheet.boundingBox()).toEqual(waiting);
});

test('a price that comes after the passenger went back stays away', async ({page, context, control, signIn}) => {
  await signIn(page);
  await openHome(page, context);
  control.fault({path: '/api/rides/estimate', kind: 'hold'});
  // Waiting begins before the tap, or the request could be missed. It is awaited before going
  // back, so the answer is truly outstanding when the passenger leaves the quote.
  const asked = page.waitForRequest('**/api/rides/estimate');
  await page.getByRole('button', {name: 'Избери дестинация'}).click();
  await find(page, 'Централна гара');
  await asked;
  await expect(page.locator('#quote-price')).toHaveAttribute('data-loading', '');
  await page.getByRole('button', {name: 'Редактирай маршрута'}).click();
  control.clearFaults();
  // Nothing visible marks an answer that is ignored, so the released price gets half a second in
  // which it could wrongly appear.
  await page.waitForTimeout(500);
  await expect(page.locator('#s-dest')).toBeVisible();
  await expect(price(page)).toHaveText('');
});

test('the taxi rank on the way to a hotel is offered, and can be given up again', async ({page, context, signIn}) => {
  await signIn(page);
  await openHome(page, context, EAST_OF_HOTEL);
  await quoteTo(page, 'Хотел Тримонциум');
  const destination = page.locator('#btn-quote-dropoff');
  const hotel = await destination.innerText();

  await page.getByRole('button', {name: 'Около 260 м пеша до входа'}).click();
  const undo = page.getByRole('button', {name: 'Върни първоначалната дестинация'});
  await expect(undo).toBeVisible();
  await expect(destination).toContainText('Капитан Райчо');
  await expect(price(page)).toHaveText(PRICE, {timeout: 15_000});
  await undo.click();
  // The second line of the button's text, read before the rank was chosen, has to be back.
  await expect(destination).toContainText(hotel.split('\n')[1] ?? '');
  await expect(price(page)).toHaveText(PRICE, {timeout: 15_000});
});

test('a sign-out in another tab takes quote and dialog away', async ({page, context, signIn}) => {
  await signIn(page);
  await openHome(page, context);
  await quoteTo(page, 'Централна гара');
  await page.getByRole('button', {name: 'Бележка към шофьора'}).click();
  await expect(page.getByRole('dialog')).toBeVisible();

  const other = await context.newPage();
  // An image of the same origin shares localStorage but runs none of the page's scripts, so this
  // tab changes nothing by itself. Storage events reach the other tabs, not the one that writes.
  await other.goto('/icon.svg');
  await Promise.all([page.waitForEvent('domcontentloaded'), other.evaluate(() => localStorage.clear())]); // it reloads
  await expect(page.locator('#s-login')).toBeVisible();
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await expect(page.locator('#s-options')).toBeHidden();
});

test('another account in another tab takes over from an order on its way', async ({page, context, control, signIn}) => {
  control.speed({speed: 0});
  await signIn(page);
  await openHome(page, context);
  await quoteTo(page, 'Централна гара');
  control.fault({path: '/api/rides', kind: 'hold', times: 1});
  // Reads go to the same path, so the method is checked too.
  const ordered = page.waitForRequest(request => request.method() === 'POST' && request.url().endsWith('/api/rides'));
  await order(page).click();
  await ordered;

  const {access_token, refresh_token, user} = control.signIn({phone: '+35988999001'});
  const other = await context.newPage();
  await other.goto('/icon.svg');
  // Object.entries keeps this order, so the identity is written first and the tokens and user
  // follow.
  const session = {
    kx_passenger_session_identity: 'other',
    kx_passenger_access: access_token,
    kx_passenger_refresh: refresh_token,
    kx_passenger_user: JSON.stringify(user),
  };
  await Promise.all([
    page.waitForEvent('domcontentloaded'),
    other.evaluate(stored => {
      for (const [name, value] of Object.entries(stored)) localStorage.setItem(name, value);
    }, session),
  ]);
  // Let go after the reload, so that the answer to the first account's order meets a page that
  // already belongs to the second.
  control.clearFaults();
  await expect(page.getByRole('button', {name: 'Избери дестинация'})).toBeEnabled({timeout: 20_000});
  // Passed as a string because currentRide is a name in the page, unknown to the types here.
  expect(await page.evaluate('currentRide')).toBeNull();
  // The stored token is now the second account's, so an empty list means the order did not land
  // there.
  expect(await ridesOf(page)).toEqual([]);
});

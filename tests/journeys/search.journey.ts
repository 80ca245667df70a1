/*
 * Exercises the address search from the first tap to the ride options, on a good network and a
 * dead one, and with the keyboard taking up the screen. Each journey has a fixed position granted
 * beforehand, so the pickup and the distances need no prompt. Requests are watched, dropped or
 * held back to show how the list treats answers that are many, missing or late.
 */
import {expect, test} from './service.ts';

test.beforeEach(async ({context}) => {
  await context.grantPermissions(['geolocation']);
  await context.setGeolocation({latitude: 42.1437, longitude: 24.7496, accuracy: 12});
});

test('from "Накъде?" to the options in one tap, a few letters and one more tap', async ({
  page,
  signIn,
  consoleProblems,
}) => {
  // Collects what the page really asks. Four letters typed 40 ms apart must give the single
  // question 'гара', not one for each letter.
  const asked: string[] = [];
  page.on('request', request => {
    const {pathname, searchParams} = new URL(request.url());
    if (pathname === '/api/geo/search') asked.push(searchParams.get('q') ?? '');
  });
  await signIn(page);
  await page.goto('/');
  await expect(page.getByText('Вземане от')).toBeVisible({timeout: 15_000});

  await page.getByRole('button', {name: 'Избери дестинация'}).tap();
  await expect(page.getByLabel('До', {exact: true})).toBeFocused();
  await page.keyboard.type('гара', {delay: 40});
  const station = page.getByRole('button', {name: /Централна гара/});
  await expect(station).toContainText(/км с кола/);
  await expect(station).toContainText('пеша до входа');
  expect(asked).toEqual(['гара']);

  await station.tap();
  await expect(page.locator('#s-options')).toBeVisible();
  await expect(page.locator('#quote-dropoff-label')).not.toHaveText('Избери дестинация');
  expect(consoleProblems).toEqual([]);
});

test('on a dead network the search says so and goes on when it is pressed, and a late answer shows nothing', async ({
  page,
  control,
  signIn,
}) => {
  await signIn(page);
  await page.goto('/');
  await page.getByRole('button', {name: 'Избери дестинация'}).tap();
  const list = page.locator('#dest-suggestions');
  const field = page.getByLabel('До', {exact: true});

  await page.route('**/api/geo/search*', route => route.abort());
  await field.fill('мол');
  const retry = list.getByRole('button', {name: 'Опитай отново'});
  await expect(retry).toBeVisible();
  // The network is back before the button is pressed, so the same text must now find its result
  // without being typed again.
  await page.unroute('**/api/geo/search*');
  await retry.tap();
  await expect(list.getByRole('button', {name: /Мол Пловдив/})).toBeVisible();

  control.fault({path: '/api/geo/search', kind: 'hold', times: 1});
  // The wait begins before the text is filled in, or a quick request could be missed. Only when
  // the request is out does the field change, which makes its answer a late one.
  const held = page.waitForRequest('**/api/geo/search*');
  await field.fill('гара');
  await held;
  // Two characters are below the minimum of three, so the list should show the hint alone.
  await field.fill('ха');
  control.clearFaults();
  // The hint may be there already, so checking at once would prove nothing; the pause gives the
  // old answer time to arrive and do harm.
  await page.waitForTimeout(500);
  await expect(list).toHaveText('Въведи поне 3 знака.');
});

// The last number is the height left above the keyboard: on the first phone 844 - 510 = 334 px are
// covered.
for (const [name, width, height, keyboard] of [
  ['a phone', 390, 844, 510],
  ['a small phone', 320, 568, 318],
  ['a phone on its side', 844, 390, 210],
] as const) {
  test(`above the keyboard of ${name} field and first result stay in sight`, async ({page, signIn}) => {
    await page.setViewportSize({width, height});
    await signIn(page);
    await page.goto('/');
    await page.getByRole('button', {name: 'Избери дестинация'}).tap();
    // Shrinking the viewport plays the part of the keyboard, and the attribute shows that the page
    // has recognised it.
    await page.setViewportSize({width, height: keyboard});
    await expect(page.locator('#s-dest')).toHaveAttribute('data-keyboard', 'true');

    const field = page.getByLabel('До', {exact: true});
    await field.fill('хотел');
    const first = page.locator('.address-result b').first();
    // A ratio of 1 asks for the whole element, so a result cut off by the edge fails.
    await expect(first).toBeInViewport({ratio: 1});
    await expect(field).toBeInViewport({ratio: 1});

    await first.tap();
    await expect(page.locator('#s-dest')).toBeHidden();
  });
}

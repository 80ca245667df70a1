/*
 * Checks how the page's scripts depend on one another and on the shell around the page. The first
 * journey compares the globals found in the page with the table of what each script publishes. The
 * rounds then block changing sets of optional scripts and take a passenger through sign-in and an
 * order each time. The last two call the page's Back function and add a haptics bridge late, as a
 * native shell would.
 */
import {basename} from 'node:path';
import type {Page} from '@playwright/test';
import {PAGE_SCRIPTS} from '../../build/page-scripts.ts';
import type {Control} from '../../local-service/control.ts';
import {expect, test} from './service.ts';
import {home, openPhone, press} from './sign-in-form.ts';

/** What each script gives the others. */
const PUBLISHED: Record<string, Record<string, string>> = {
  '/shared/native-ride-updates.js': {NativeRideUpdatesClient: 'object'},
  '/shared/lib.js': {
    ...all('function', 'createApi createWs show toast dismissToast setTheme $ $$ esc icon debounce'),
    ...all('function', 'fmtKm fmtMin fmtLv fmtTime ostrelAssetUrl watchClientVersion'),
    ...all('function', 'enablePush rideNotificationPermission detachRidePush urlBase64ToUint8Array'),
    ...all('function', 'createMap loadPublicMapConfig carIcon pinIcon smoothMove'),
    ...all('function', 'OstrelAppBack OstrelHaptic createHaptics'),
    ...all('object', 'serviceTimestamp STATUS_BG STATUS_BADGE CATEGORY_BG PLOVDIV OstrelMotion OstrelUiMotion'),
    ostrelActiveRequests: 'number',
  },
  '/shared/ride-bottom-sheet.js': {RideBottomSheet: 'function'},
  '/shared/mobility-map.js': {
    ...all('function', 'createMobilityScene warmMobilityMap'),
    ...all('object', 'OstrelActiveMap RiderGpsLayer'),
  },
  '/appearance.js': {OstrelAppearance: 'object'},
  '/welcome-photo.js': {OstrelPhotoWelcome: 'object'},
  '/ride-updates.js': {OstrelRideUpdates: 'object'},
  '/shared/vehicle-presentation.js': {VehiclePresentation: 'object'},
  '/find-vehicle.js': {OstrelFindVehicle: 'object'},
  '/boarding.js': {OstrelBoarding: 'object'},
  '/driver-portrait.js': {PassengerDriverPortrait: 'object'},
  '/support.js': {PassengerSupport: 'object'},
  '/shared/corporate-center-picker.js': {mountCorporateCenterPicker: 'function'},
  '/booking-fee.js': {OstrelBookingFee: 'object'},
  '/tariff-details.js': {TariffDetails: 'object'},
  '/journey-motion.js': {PassengerJourneyMotion: 'object', OstrelScreenTransition: 'function'},
  '/passenger-language.js': {OstrelPassengerLocale: 'object'},
  '/passenger-auth.js': {PassengerIdentity: 'object'},
  '/menu-glass.js': {OstrelPassengerMenuGlass: 'object'},
  '/app.js': {...all('object', 'api scheduledRides'), ...all('function', 'modal closeModal renderRide boot goHome')},
};

/**
 * Gives one type to a list of names: `all('object', 'api scheduledRides')` becomes `{api:
 * 'object', scheduledRides: 'object'}`. The names are split at single spaces, so a double space
 * would add an empty name. It has to stay a function declaration, because the table above calls it
 * before this line is reached.
 */
function all(type: string, names: string): Record<string, string> {
  return Object.fromEntries(names.split(' ').map(name => [name, type]));
}

/** The floor of the page; everything else may be missing. */
const NEEDED = ['/shared/lib.js', '/app.js'];

/**
 * Signs in through the form itself and not through stored tokens, because the rounds must prove
 * that the form works with scripts away.
 */
async function enter(page: Page, control: Control, phone: string) {
  control.signIn({phone}); // somebody who has an account and no password
  await openPhone(page);
  await page.locator('#login-phone').fill(phone);
  await press(page, 'Продължи');
  // The code field has one of two ids, so the visible one is taken.
  const code = page.locator('#identity-code, #login-code').filter({visible: true});
  await expect(code).toBeFocused();
  await code.fill(control.lastCode({to: phone}) ?? '');
  await press(page, 'Потвърди');
  await home(page);
}

/**
 * Takes the first suggestion whatever it says, so the address must be one that the service knows.
 */
async function find(page: Page, field: 'pickup' | 'dropoff', address: string) {
  await page.locator(`#inp-${field}`).fill(address);
  await page.locator('.address-result').first().click();
}

/**
 * Expects the home screen of a signed-in passenger and ends with the search on screen. The price
 * has to be there before the order button is pressed, as the quote comes from the service and
 * takes its time.
 */
async function orderTaxi(page: Page) {
  await press(page, 'Избери дестинация');
  await find(page, 'pickup', 'Хотел Тримонциум');
  await press(page, 'Потвърди адреса');
  await find(page, 'dropoff', 'Централна гара');
  await press(page, 'Вземи ме оттук');
  await expect(page.locator('#quote-price-value')).toContainText('€', {timeout: 15_000});
  await page.locator('#btn-order').click();
  await expect(page.locator('#s-searching')).toBeVisible({timeout: 15_000});
}

test('every script gives the others what they look for', async ({page, consoleProblems}) => {
  await page.goto('/');
  // Merges the table's entries for the scripts the page really loads; a script without an entry
  // adds nothing to the expectation.
  const expected = Object.assign({}, ...PAGE_SCRIPTS.map(({path}) => PUBLISHED[path]));
  // Reads the type of each expected name as a property of `globalThis`. A name nobody published
  // comes back as 'undefined' and fails the comparison, and so does a top-level `const` or `let`,
  // which never becomes such a property.
  const found = () =>
    page.evaluate(
      names => Object.fromEntries(names.map(name => [name, typeof (globalThis as Record<string, unknown>)[name]])),
      Object.keys(expected),
    );
  await expect.poll(found).toEqual(expected);
  expect(consoleProblems).toEqual([]);
});

/*
 * Each round leaves half of the scripts away, and no two scripts are away in the same rounds: so every script runs at least
 * once without each of the others.
 */
const ROUNDS = 6;
/**
 * The position in this list decides in which rounds a script is away, so adding or moving a script
 * reshuffles the rounds.
 */
const OPTIONAL = PAGE_SCRIPTS.map(({path}) => path).filter(path => !NEEDED.includes(path));
/**
 * Lists the ways to pick 3 rounds out of 6, which are 20. Each number below 64 is read as six
 * bits: 7 is 000111 and gives rounds 0, 1 and 2, while 11 is 001011 and gives rounds 0, 1 and 3.
 * As all picks have the same size and differ, none contains another, which is what gives each pair
 * a round with one script present and the other away.
 */
const halves = Array.from({length: 2 ** ROUNDS}, (_, rounds) =>
  [...Array(ROUNDS).keys()].filter(round => (rounds >> round) & 1),
).filter(({length}) => length === ROUNDS / 2);

for (let round = 0; round < ROUNDS; round++) {
  // A script beyond the twentieth would have no pick and would never be missing; the check inside
  // the journey fails in that case.
  const missing = OPTIONAL.filter((_, script) => halves[script]?.includes(round));
  test(`without ${missing.map(path => basename(path, '.js')).join(', ')} a passenger still signs in and orders a taxi`, async ({
    page,
    control,
    phone,
  }) => {
    test.slow();
    expect(halves.length).toBeGreaterThanOrEqual(OPTIONAL.length); // else there are too few rounds
    control.speed({speed: 0}); // no driver answers
    // The trailing star also catches an address with a version query. The routes must stand before
    // the page is opened, or the scripts would already be loaded.
    for (const path of missing) await page.route(`**${path}*`, route => route.abort());
    await page.goto('/');
    await enter(page, control, phone);
    await orderTaxi(page);
  });
}

test('the shell’s Back hears a plain yes or no', async ({page, signIn}) => {
  await signIn(page);
  await page.goto('/');
  await home(page);
  const back = () => page.evaluate('OstrelAppBack()');
  // At home there is nothing to go back from. The comparison is strict, so undefined or a promise
  // left unresolved by the page would not do for the shell's yes or no.
  expect(await back()).toBe(false);
  await press(page, 'Избери дестинация');
  await expect(page.locator('#s-dest')).toBeVisible();
  expect(await back()).toBe(true);
  await expect(page.locator('#s-home')).toBeVisible();
});

test('a bridge that the shell adds after the page has loaded is used', async ({page, signIn}) => {
  await signIn(page);
  await page.goto('/');
  await home(page);
  await page.evaluate(() => {
    const performed: string[] = [];
    const capability = () => JSON.stringify({supported: true, protocol_version: 1});
    Object.assign(window, {performed, OstrelHaptics: {capability, perform: (name: string) => performed.push(name)}});
  });
  const performed = () => page.evaluate('performed');

  await press(page, 'Избери дестинация');
  expect(await performed()).toEqual(['selection']);
  const address = page.locator('#inp-dropoff');
  // Two letters with Enter must leave the count at 1, and four letters raise it to 2.
  await address.fill('га');
  await address.press('Enter');
  expect(await performed()).toHaveLength(1);
  await address.fill('гара');
  await address.press('Enter');
  expect(await performed()).toHaveLength(2);

  // From here on the same presses that gave an effect before must give none, so the count stays at
  // 2.
  await page.emulateMedia({reducedMotion: 'reduce'});
  await page.locator('#btn-dest-back').click();
  await press(page, 'Избери дестинация');
  expect(await performed()).toHaveLength(2);
});

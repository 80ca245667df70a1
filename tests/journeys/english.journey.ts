/*
 * Walks the passenger page in English and collects whatever Bulgarian is left on it. Two nets are
 * used together: an inspector reads the texts and labels of each screen when a test asks, while a
 * loop inside the page looks at every animation frame for text that could have been translated.
 * Names of people and places may stay Bulgarian, so they are gathered from the service's answers
 * and taken out of the findings at the end. The last test compares the page's markup before and
 * after a switch of language and back.
 */
import {mkdirSync} from 'node:fs';
import type {Page} from '@playwright/test';
import {expect, test} from './service.ts';
import {openPhone} from './sign-in-form.ts';

/** The texts and spoken labels of the page that are still in Bulgarian, where they are not marked to stay as written. */
const bulgarianTexts = (page: Page) =>
  page.evaluate(() => {
    const asWritten =
      '[data-i18n-skip], script, style, noscript, .maplibregl-marker, .leaflet-pane, [id^="passenger-places-"]';
    const texts: string[] = [];
    const walker = document.createTreeWalker(document.documentElement, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      const element = node instanceof Element ? node : node.parentElement;
      // A text inside a textarea is what somebody typed, so it is passed over; the textarea
      // element itself goes on, because its placeholder and label are the page's own words.
      if (element?.closest(asWritten) || (element?.localName === 'textarea' && element !== node)) continue;
      if (node instanceof Element) {
        for (const name of ['aria-label', 'placeholder', 'title', 'alt']) texts.push(node.getAttribute(name) ?? '');
      } else {
        texts.push(node.textContent ?? '');
      }
    }
    return texts.filter(text => /[А-я]/.test(text)).map(text => text.trim());
  });

/** Everything that the service says of people and places; it stays as they are called. */
function hearNames(page: Page): Set<string> {
  const names = new Set<string>();
  const hear = (value: unknown): void => {
    // An address is shown whole or in pieces, so both are kept: "Централна гара, Пловдив" adds the
    // full string, "Централна гара" and "Пловдив".
    if (typeof value === 'string') for (const part of [value, ...value.split(', ')]) names.add(part);
    else if (value && typeof value === 'object') {
      // Arrays come through here too, with their indexes as keys. A key in OURS drops its whole
      // value, so a Bulgarian error message is not mistaken for a name and forgiven.
      for (const [key, member] of Object.entries(value)) if (!OURS.has(key)) hear(member);
    }
  };
  page.on('response', async response => {
    // An answer that is not JSON becomes null, which hear ignores.
    if (new URL(response.url()).pathname.startsWith('/api/')) hear(await response.json().catch(() => null));
  });
  page.on('websocket', socket => socket.on('framereceived', ({payload}) => hear(JSON.parse(String(payload)))));
  return names;
}

/** Members whose text the service writes for the passenger. */
const OURS = new Set(['error', 'title', 'message', 'reason', 'cancel_reason', 'notice']);

/** Watches every frame for a text that has an English form and is drawn without it. */
const watchFrames = (page: Page) =>
  page.addInitScript(() => {
    const late: string[] = [];
    // The tests read this list by its global name. Every new document starts with an empty one.
    Object.assign(window, {late});
    const look = () => {
      const {OstrelPassengerLocale: locale} = window as unknown as {OstrelPassengerLocale?: {t(text: string): string}};
      const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
      for (let node = walker.nextNode(); locale && node; node = walker.nextNode()) {
        const {data} = node as Text;
        // A text that t gives back unchanged has no English form and is not counted; one that
        // would come back different was drawn too early or never translated.
        if (!/[А-я]/.test(data) || locale.t(data) === data) continue;
        if (!node.parentElement?.closest('[data-i18n-skip], textarea, .maplibregl-marker, .leaflet-pane'))
          late.push(data);
      }
      requestAnimationFrame(look);
    };
    // The init script runs before there is a body to walk, so the first look waits for the parsed
    // document.
    document.addEventListener('DOMContentLoaded', () => requestAnimationFrame(look));
  });

/**
 * Stores the choice before the page's scripts run, so the ride starts in English without a press
 * of the language button.
 */
const speakEnglish = (page: Page) =>
  page.addInitScript(() => {
    localStorage.setItem('kx-passenger-language', 'en');
    localStorage.setItem('kx-passenger-language-pending', '1');
  });

/** Looks a screen over; `PICTURES=folder` keeps a picture of each. */
function inspector(page: Page, names: Set<string>) {
  const seen: [screen: string, text: string][] = [];
  const pictures = process.env['PICTURES'];
  let count = 0;
  // Both functions work on the variables above and not on `this`, so the tests may take them out
  // of the object and call them bare.
  return {
    /** What is ours and was Bulgarian. The page may show a name before this test has heard it, so ask at the end. */
    left(): string[] {
      // Longest names go first. If "гара" were removed before "Централна гара", the remaining
      // "Централна" would be reported as ours.
      const known = [...names].filter(name => /[А-я]/.test(name)).sort((one, other) => other.length - one.length);
      const ours = (text: string) => known.reduce((rest, name) => rest.replaceAll(name, ''), text);
      // Two Cyrillic letters in a row are needed, so a lone one left over after the names are
      // removed, as in "12 А", is not reported. The set folds a text seen twice on one screen into
      // one line.
      return [...new Set(seen.filter(([, text]) => /[А-я]{2}/.test(ours(text))).map(all => all.join(': ')))];
    },
    async see(screen: string) {
      // The page gets a moment to finish its changes, and a longer one when a picture is to be
      // taken.
      await page.waitForTimeout(pictures ? 900 : 100);
      for (const text of await bulgarianTexts(page)) seen.push([screen, text]);
      if (!pictures) return;
      mkdirSync(pictures, {recursive: true});
      // Numbered in order of visit, so the folder sorts as the journey ran: 01-home.png,
      // 02-search.png.
      await page.screenshot({path: `${pictures}/${String(++count).padStart(2, '0')}-${screen}.png`});
    },
  };
}

test('the sign-in speaks English on every step, with no Bulgarian frame between', async ({page}) => {
  await watchFrames(page);
  // hearNames must be listening before goto, or the names in the first answers would be unknown
  // and reported as Bulgarian left behind.
  const {see, left} = inspector(page, hearNames(page));
  await page.goto('/');
  await page.getByRole('button', {name: 'BG · Смени на английски'}).click();
  await see('sign-in');
  await openPhone(page);
  await page.getByRole('textbox', {name: 'Phone number'}).fill('12');
  await page.getByRole('button', {name: 'Continue', exact: true}).click();
  await expect(page.getByText('Enter a valid phone number.')).toBeVisible();
  await see('sign-in-refused');
  await page.getByText('Terms', {exact: true}).filter({visible: true}).click();
  await expect(page.getByRole('dialog', {name: 'Terms'})).toBeVisible();
  await see('terms');
  await page.keyboard.press('Escape');
  await page.getByRole('button', {name: 'Sign in with an email code'}).click();
  await see('email-code');
  await page.getByRole('button', {name: 'Back'}).click();
  await page.getByRole('button', {name: 'How it works'}).click();
  for (const step of ['Pickup', 'Booking', 'Car', 'Fare']) {
    await page.getByRole('button', {name: step, exact: true}).click();
    await see(`guide-${step}`);
  }
  expect(left()).toEqual([]);
  expect(await page.evaluate('late')).toEqual([]);
});

test('a ride is booked, found and paid for without a Bulgarian word of ours', async ({
  page,
  context,
  control,
  signIn,
}) => {
  test.setTimeout(150_000);
  await speakEnglish(page);
  await watchFrames(page);
  await context.grantPermissions(['geolocation']);
  await context.setGeolocation({latitude: 42.14354, longitude: 24.74965, accuracy: 8});
  await signIn(page, '+359888000002');
  const {see, left} = inspector(page, hearNames(page));
  const button = (name: string | RegExp) => page.getByRole('button', {name}).filter({visible: true});
  const dialog = page.getByRole('dialog');
  const close = () => dialog.getByRole('button', {name: 'Close', exact: true}).click();

  await page.goto('/');
  await expect(page.locator('#btn-home-pickup')).toContainText('Pickup', {timeout: 20_000});
  await see('home');
  await button('Choose a destination').click();
  await see('search');
  await page.locator('#inp-dropoff').fill('Централна гара');
  await page.locator('.address-result').first().waitFor();
  await see('search-results');
  await page.locator('.address-result').first().click();
  // English prices use a decimal point and show a range, such as "≈ 5.20–6.40 €".
  await expect(page.locator('#quote-price-value')).toHaveText(/^≈ \d+\.\d\d–\d+\.\d\d €$/, {timeout: 20_000});
  await see('quote');
  await button('Schedule').click();
  await see('schedule');
  await close();
  await button('Note to the driver').click();
  await see('note');
  await close();
  await page.locator('#choose-payment').click();
  await see('payment');
  await dialog.getByRole('button', {name: 'Enter a business voucher'}).click();
  await dialog.getByLabel('Voucher code').fill('wrong');
  await dialog.getByRole('button', {name: 'Apply voucher'}).click();
  await expect(dialog.getByRole('alert')).toHaveText('The voucher isn’t valid or has already been used.');
  await see('voucher');
  await close();
  await button('Fares and fees').click();
  await see('prices');
  await page.keyboard.press('Escape');

  const {id} = control.order({phone: '+359888000002', hold: true});
  await page.goto('/');
  await expect(page.getByRole('heading', {name: 'Finding a driver'})).toBeVisible({timeout: 15_000});
  await see('searching');
  // Five minutes ahead, so the reservation is still running when the status line is read.
  const expires = new Date(Date.now() + 300_000).toISOString();
  control.ride({id, record: {incoming_dispatch: {state: 'reserved', reservation_expires_at: expires}}});
  await expect(page.locator('#searching-status')).toHaveText(/^Held until \d\d:\d\d$/);
  await see('reserved');
  for (const status of ['assigned', 'waiting', 'in_progress', 'completed'] as const) {
    control.ride({id, status, hold: true});
    await page.waitForTimeout(1200);
    await see(status);
    // Details and cancelling are looked at once, while the driver is assigned. "Keep ride" backs
    // out of the cancelling, so the same ride can go on to the remaining states.
    if (status !== 'assigned') continue;
    await button('Ride details and settings').click();
    await see('details');
    await button('Cancel ride').click();
    await see('cancel');
    await button('Keep ride').click();
  }
  await button('Skip').click();
  await button('Your account').click();
  await expect(page.getByRole('dialog', {name: 'Account'})).toBeVisible();
  await see('account');
  // Asked last, when the names from all the answers and socket messages so far have been heard.
  expect(left()).toEqual([]);
  expect(await page.evaluate('late')).toEqual([]);
});

test('switching there and back leaves every text of the page as it was', async ({page, signIn}) => {
  await signIn(page, '+359888000001');
  await page.goto('/');
  // Waits for the cars to be known, since a chip that changed later would make the two snapshots
  // differ.
  await expect(page.locator('#home-cars-chip')).toHaveAttribute('data-state', 'available', {timeout: 15_000});
  await page.evaluate('document.querySelector("[data-language-toggle]").click()'); // the English texts come now
  await expect(page.getByRole('heading', {name: 'Where to?'})).toBeVisible();
  await page.evaluate('document.querySelector("[data-language-toggle]").click()');
  // The three snapshots are Bulgarian, English and Bulgarian again. They hold the full markup, so
  // a changed attribute or space fails the comparison as much as a changed word.
  const [before, between, after] = await page.evaluate(() => {
    const content = () => document.documentElement.outerHTML;
    const toggle = document.querySelector<HTMLElement>('[data-language-toggle]');
    const pages = [content()];
    // Runs without an await, so no timer or network answer can alter the page between the
    // snapshots.
    for (let i = 0; i < 2; i++) {
      toggle?.click();
      pages.push(content());
    }
    return pages;
  });
  expect(between).toContain('Where to?');
  expect(after).toBe(before);
});

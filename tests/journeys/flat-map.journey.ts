/*
 * Lays a Leaflet map over the page and feeds it settings and tiles from routes the tests control.
 * With good tiles the streets appear; with each kind of failure the map falls back to a coordinate
 * canvas and a notice that gives the reason. Counters on the routes show whether tiles were asked
 * for at all and how often the configuration was fetched.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './service.ts';

const TILES = 'https://tiles.example/{z}/{x}/{y}.png';
const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==',
  'base64',
);
/**
 * Follows every failure reason in the notice, so the table below holds just the part that differs.
 */
const TAIL = ' Показваме координати и реалните оперативни позиции.';

interface Provider {
  map: Record<string, unknown>;
  status?: number;
  body?: Buffer | string;
  hangs?: boolean;
  /** The service never answers for the configuration. */
  unknown?: boolean;
}

/** The page with a flat map over it, drawn from a provider of the journey's own. */
async function openFlatMap(page: Page, {map, status = 200, body = PICTURE, hangs = false, unknown = false}: Provider) {
  // The routes go on counting in this object after it is returned, so a test reads the current
  // numbers from it.
  const asked = {tiles: 0, configurations: 0};
  await page.route('https://tiles.example/**', route => {
    asked.tiles++;
    // Returning without an answer leaves the request pending, which is how a silent provider is
    // played.
    if (hangs) return;
    return route.fulfill({status, body, contentType: 'image/png', headers: {'Access-Control-Allow-Origin': '*'}});
  });
  await page.goto('/');
  // Set after goto, so the counter begins with the flat map's own request and not with one the
  // page made while loading.
  await page.route('**/api/public/config', route => {
    asked.configurations++;
    if (unknown) return;
    return route.fulfill({json: {map}});
  });
  await addMap(page);
  return asked;
}

const addMap = (page: Page) =>
  page.evaluate(async () => {
    const {createMap, fetchFlatMapWidget, carIcon, pinIcon} = globalThis as unknown as PageNames;
    await fetchFlatMapWidget();
    // L is read only now, because the widget fetched on the line above has to be there first.
    const {L} = globalThis as unknown as PageNames;
    // Allows a second call: the earlier dialog goes, and the id stays unique.
    document.getElementById('flat')?.remove();
    const host = document.createElement('dialog');
    host.id = 'flat';
    host.style.cssText = 'inset:0;width:100vw;height:100vh;max-width:none;max-height:none;padding:0;margin:0;border:0';
    document.body.append(host);
    host.showModal();
    const map = createMap(host);
    // Values that would break out of the markup if pasted in as they are. The test expects the
    // angle rounded to 94, the colour replaced by #197a52 and "<b>12" shown as plain text.
    L.marker([42.1354, 24.7453], {icon: carIcon(93.6, 'red;background:url(//x)', '<b>12', true)}).addTo(map);
    L.marker([42.139, 24.749], {icon: pinIcon('a')}).addTo(map);
    L.marker([42.131, 24.741], {icon: pinIcon('b')}).addTo(map);
  });

const notice = (page: Page) => page.locator('#flat .map-provider-status');

test('streets are drawn from tiles that loaded, and what data says stays text', async ({page}) => {
  await openFlatMap(page, {
    map: {tile_url: TILES, attribution: '<img src=x>', attribution_url: 'https://x.example/"onclick="alert(1)'},
  });
  await expect(page.locator('#flat')).toHaveAttribute('data-map-state', 'available');
  await expect(notice(page)).toBeHidden();

  await page.locator('.mobile-map-credits > summary').click();
  const credit = page.locator('.mobile-map-credits a');
  await expect(credit).toHaveText('<img src=x>');
  // The quote in the address must not end the href and add an onclick, so the exact list of
  // attributes is checked.
  expect(await credit.evaluate(link => link.getAttributeNames())).toEqual(['href', 'target', 'rel']);

  const marker = page.locator('.mobility-marker');
  await expect(marker).toHaveAttribute('style', '--marker:#197a52');
  await expect(marker.locator('> :first-child')).toHaveAttribute('style', 'transform:rotate(94deg)');
  await expect(marker.locator('.marker-label')).toHaveText('<b>12');
});

// `tiles` tells whether the failure comes after tiles were requested. The first three cases stop
// at the configuration, so the provider must not be asked at all.
for (const {provider, reason, tiles} of [
  {provider: {map: {}, unknown: true}, reason: 'Не успяхме да заредим настройките на картата.', tiles: false},
  {
    provider: {map: {unavailable_reason: 'Картата е в профилактика.'}},
    reason: 'Картата е в профилактика.',
    tiles: false,
  },
  {
    provider: {map: {tile_url: TILES.replace('https', 'http')}},
    reason: 'Невалидна настройка на картата.',
    tiles: false,
  },
  {
    provider: {map: {tile_url: TILES}, status: 403},
    reason: 'Картовият доставчик отказа заявка (403).',
    tiles: true,
  },
  {
    provider: {map: {tile_url: TILES}, body: 'не е картина'},
    reason: 'Невалидно изображение на картата.',
    tiles: true,
  },
  {
    provider: {map: {tile_url: TILES}, hangs: true},
    reason: 'Картовият доставчик не отговори за 8 секунди.',
    tiles: true,
  },
]) {
  test(`without streets the coordinates stay: ${reason}`, async ({page}) => {
    const asked = await openFlatMap(page, provider);
    // Allows 12 seconds, since the silent provider is given up only after 8.
    await expect(notice(page).locator('span')).toHaveText(reason + TAIL, {timeout: 12_000});
    await expect(page.locator('#flat')).toHaveAttribute('data-map-state', 'coordinates');
    await expect(page.locator('#flat canvas').first()).toBeVisible();
    await expect(page.locator('#flat .leaflet-tile-pane img')).toHaveCount(0);
    expect(asked.tiles > 0).toBe(tiles);

    // Trying again fetches the settings a second time. A map added after that makes no third
    // request, so the count stays at 2.
    await notice(page).getByRole('button', {name: 'Опитай отново'}).click();
    await expect.poll(() => asked.configurations).toBe(2);
    await addMap(page);
    expect(asked.configurations).toBe(2);
  });
}

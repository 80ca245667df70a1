/*
 * Checks that the place under the pin is the place that gets booked, on the city map and on the
 * flat one. A script put in before loading supplies a fixed position and keeps hold of the booking
 * map, so a test can turn the pin's screen position into coordinates. These are compared with the
 * device's position and, after a drag, with the pickup sent to the service. A last test watches
 * that address lookups come to an end.
 */
import type {Page} from '@playwright/test';
import type {MobilitySceneProxy} from '../../shared/mobility-map/contract.ts';
import type {LatLng, PickupAccessRequest} from '../../shared/records.ts';
import {putFinger} from './finger.ts';
import {expect, test} from './service.ts';

declare global {
  var createMobilityScene: (...options: unknown[]) => MobilitySceneProxy;
  /** The page's booking map. */
  var bookingMap: MobilitySceneProxy;
}

/** Where the device is, and a hold on the booking map, to ask it where a place is drawn. */
async function prepare(page: Page, {flat}: {flat: boolean}) {
  // Runs before the page's own scripts, so they find the replaced geolocation and canvas from
  // their first call on.
  await page.addInitScript(withoutGpu => {
    const here = () => ({coords: {latitude: 42.1437, longitude: 24.7496, accuracy: 9}, timestamp: Date.now()});
    const answer = (found: (position: object) => void) => void setTimeout(() => found(here()), 50);
    const geolocation = {getCurrentPosition: answer, watchPosition: answer, clearWatch() {}};
    Object.defineProperty(navigator, 'geolocation', {value: geolocation});

    // By this event the page's deferred scripts have run and createMobilityScene exists to be
    // wrapped. Wrapping later could miss the scene being made.
    document.addEventListener('DOMContentLoaded', () => {
      const create = createMobilityScene;
      globalThis.createMobilityScene = (...options) => {
        globalThis.bookingMap = create(...options);
        return bookingMap;
      };
    });
    if (withoutGpu) {
      const getContext = HTMLCanvasElement.prototype.getContext;
      HTMLCanvasElement.prototype.getContext = function (this: HTMLCanvasElement, kind: string, ...more: []) {
        // Refusing webgl and webgl2 alike leaves the page without a GPU map, while 2d canvases
        // still work.
        return kind.startsWith('webgl') ? null : getContext.call(this, kind as '2d', ...more);
      } as typeof getContext;
    }
  }, flat);
}

/** What the map draws where the pin's foot is seen. */
const underFoot = (page: Page) =>
  page.evaluate(() => {
    const {x = 0, y = 0} = document.getElementById('pin-overlay')?.getBoundingClientRect() ?? {};
    // The city map is asked first and the flat one when there is none. Both count pixels from
    // their own corner, so the map has to begin at the window's top left.
    const place = bookingMap.getMap()?.unproject([x, y]) ?? bookingMap.getFlatMap()?.containerPointToLatLng([x, y]);
    return {lat: place?.lat ?? 0, lng: place?.lng ?? 0};
  });

/** Within a pixel: a hundred thousandth of a degree is about one there. */
const near = ({lat, lng}: LatLng) => ({lat: expect.closeTo(lat, 5), lng: expect.closeTo(lng, 5)});

for (const flat of [false, true]) {
  for (const [sheet, width, height] of [
    ['below', 390, 844],
    ['beside', 844, 390],
  ] as const) {
    test(`on the ${flat ? 'flat' : 'city'} map with the sheet ${sheet} it, the pickup is the point under the pin`, async ({
      page,
      signIn,
    }) => {
      test.slow(!flat, 'a city drawn in software');
      await page.setViewportSize({width, height});
      await prepare(page, {flat});
      await signIn(page);
      await page.goto('/');
      await page.getByRole('button', {name: /Вземане/}).tap();
      await page.getByRole('button', {name: 'Моето местоположение'}).tap();

      const confirm = page.getByRole('button', {name: 'Потвърди адреса'});
      // A trial tap waits until the button could be tapped, but does not tap it.
      await confirm.tap({trial: true}); // waits as long as the city takes
      expect(await underFoot(page)).toEqual(near({lat: 42.1437, lng: 24.7496}));

      const finger = await putFinger(page);
      // Pulling the map to the left brings a place further east under the pin, hence the larger
      // longitude expected below. On the 390 by 844 screen the finger starts at 330, 548.6.
      await finger.down({x: width - 60, y: height * 0.65});
      await finger.move(50, {dx: -70, frames: 3}); // drawing a city in software takes its time
      await expect(confirm).toBeDisabled();
      await finger.up();
      await confirm.tap({trial: true});
      const chosen = await underFoot(page);
      // At this latitude 0.0003 degrees of longitude is about 25 metres, far more than the
      // tolerance of near.
      expect(chosen.lng - 24.7496).toBeGreaterThan(0.0003);
      await confirm.tap();

      await page.getByLabel('До', {exact: true}).fill('гара');
      const booked = page.waitForRequest('**/api/rides/pickup-access/preview');
      await page.getByRole('button', {name: /Централна гара/}).tap();
      const {pickup}: PickupAccessRequest = (await booked).postDataJSON();
      expect(pickup).toEqual(near(chosen));
    });
  }
}

test('a long address lets the sheet grow once, and the pin comes to rest', async ({page, signIn}) => {
  await page.setViewportSize({width: 320, height: 568});
  await prepare(page, {flat: false});
  await signIn(page);
  const address = 'Многопрофилна болница за активно лечение „Свети Георги“, вход откъм улица „Васил Априлов“ 15а';
  let lookups = 0;
  await page.route('**/api/geo/reverse*', route => {
    lookups++;
    return route.fulfill({json: {address, in_service_area: true}});
  });
  await page.goto('/');
  await page.getByRole('button', {name: 'Избери дестинация'}).tap();
  await page.getByRole('button', {name: 'Посочи на картата'}).tap();
  await expect(page.locator('#pin-addr')).toHaveText(address);
  // Repeats until 1.5 seconds pass without a new lookup. If the count goes from 2 to 3 meanwhile,
  // the round fails and the next starts from 3.
  await expect(async () => {
    const settled = lookups;
    await page.waitForTimeout(1500);
    expect(lookups).toBe(settled);
  }).toPass({timeout: 10_000});
  await expect(page.getByRole('button', {name: 'Потвърди адреса'})).toBeEnabled();
});

/*
 * Leads a passenger to a waiting taxi through the finder dialog, taking away one aid after
 * another: first permission for the location, then accuracy, the compass and the socket. The car's
 * place is read from the navigation endpoint, and the simulated passenger is set at measured
 * distances south of it, so each expected distance and direction is known beforehand.
 */
import type {NavigationSnapshot} from '../../shared/records.ts';
import {expect, test} from './service.ts';

/**
 * Turns metres into degrees: 80 m is about 0.00072° of latitude.
 */
const METRE = 1 / 111_195; // of latitude

test('a passenger on foot is led to the waiting car, with and without a place, a compass or a line', async ({
  page,
  context,
  control,
  phone,
  signIn,
  consoleProblems,
}) => {
  await page.route('**/shared/maps/mobility-renderer.js*', route => route.abort()); // nothing here needs the map
  // push returns the new length, so openDialer answers true, and the dialled number stays in the
  // page for the check below.
  await page.addInitScript({
    content: 'globalThis.dialled = []; globalThis.OstrelNativeDial = {openDialer: phone => dialled.push(phone) > 0}',
  });
  const {access_token} = await signIn(page);
  const {id, driver} = control.order({phone, status: 'waiting', hold: true});
  await page.goto('/');
  const answer = await page.request.get(`/api/rides/${id}/navigation`, {
    headers: {Authorization: `Bearer ${access_token}`},
  });
  const {position: car} = (await answer.json()) as NavigationSnapshot;
  if (!car) throw new Error('The car has no place.');
  // Keeps the car's longitude, so the car is due north of the passenger at any distance.
  const stand = (south: number, accuracy = 5) =>
    context.setGeolocation({latitude: car.lat - south * METRE, longitude: car.lng, accuracy});

  const opener = page.getByRole('button', {name: 'Намери таксито'});
  const finder = page.getByRole('dialog', {name: 'Намери таксито'});
  const status = finder.locator('#find-vehicle-status');
  const again = finder.getByRole('button', {name: 'Обнови'});
  await opener.click();
  await expect(status).toHaveText('Местоположението не е разрешено. Можеш да се обадиш на шофьора.');
  await expect(finder).toContainText(driver?.name ?? '?');
  await finder.getByRole('button', {name: 'Обади се на шофьора'}).click();
  expect(await page.evaluate('dialled')).toEqual([driver?.phone]);

  await context.grantPermissions(['geolocation', 'accelerometer', 'gyroscope', 'magnetometer']);
  // The same 80 m, but with an error of 90 m the place is refused and no direction is given.
  await stand(80, 90);
  await again.click();
  await expect(status).toHaveText('GPS сигналът е неточен. Изчакай на открито или се обади на шофьора.');
  await stand(80);
  await expect(finder).toContainText('≈ 80 м');
  await expect(status).toHaveText('Автомобилът е на север');
  await expect(again).toBeHidden();
  await page.evaluate(() => {
    // alpha counts anticlockwise from north, so 270 means the phone faces east, at 90° on a
    // compass; a car to the north is then on the left.
    const turned = {absolute: true, alpha: 270, beta: 40, gamma: 0};
    dispatchEvent(new DeviceOrientationEvent('deviceorientationabsolute', turned));
  });
  await expect(status).toHaveText('Автомобилът е вляво.');
  await expect(status).toHaveText('Автомобилът е на север'); // the compass is silent

  control.closeSockets({code: 1012});
  await stand(6);
  await expect(status).toHaveText('Автомобилът е наблизо.');
  await expect(finder).toContainText(`Потърси №${driver?.vehicle?.fleet_number} върху таксито.`);

  await page.keyboard.press('Escape');
  await expect(finder).toBeHidden();
  await expect(opener).toBeFocused();
  await page.keyboard.press('Enter');
  await expect(finder).toBeVisible();
  // The socket is cut just before the ride moves on, so the finder has to close without a pushed
  // message.
  control.closeSockets({code: 1012});
  control.ride({id, status: 'in_progress', hold: true}); // nobody hears of it
  await expect(finder).toBeHidden();
  await expect(page.locator('#act-eta-label')).toHaveText('Дестинация');
  // The renderer aborted at the start leaves its own load errors in the console; anything else
  // still fails the test.
  expect(consoleProblems.filter(problem => !/ERR_FAILED|renderer/.test(problem))).toEqual([]);
});

/*
 * Takes one ride from the driver's approach to the final price and checks when the boarding window
 * is open. The test moves the ride on through the service and waits for the page to follow, so
 * each step builds on the status set before it. In between, the passenger closes the window, opens
 * it again, reloads and puts the phone away, and old messages are sent once more. The requests and
 * console problems gathered on the way are judged at the end.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './service.ts';

/** As when the phone is put into a pocket, and taken out again. */
const look = (page: Page, away: boolean) =>
  page.evaluate(hidden => {
    // Configurable, because the second call has to define the same property again.
    Object.defineProperty(document, 'hidden', {configurable: true, get: () => hidden});
    document.dispatchEvent(new Event('visibilitychange'));
  }, away);

test('the taxi that arrives has a window, which the passenger may leave and take up again until the ride starts', async ({
  page,
  control,
  phone,
  signIn,
  consoleProblems,
}) => {
  test.slow(); // the ride's map is drawn by the processor
  // The low memory makes this a weak phone. The dialer notes each number instead of calling it and
  // answers true, since push returns the new length.
  await page.addInitScript({
    content: `Object.defineProperty(navigator, 'deviceMemory', {value: 2});
      globalThis.dialled = []; globalThis.OstrelNativeDial = {openDialer: phone => dialled.push(phone) > 0}`,
  });
  // Listens before the page is opened, so the requests of its first load are counted too.
  const fetched: string[] = [];
  page.on('request', request => fetched.push(request.url()));
  await signIn(page);
  // The ride starts as assigned, so the arrival reaches a page that is already open.
  const {id} = control.order({phone, status: 'assigned', hold: true, progress: 0.9, record: {pickup_pin: '4186'}});
  await page.goto('/');
  const panel = page.getByRole('region', {name: 'Информация за текущото пътуване'});
  const boarding = page.getByRole('region', {name: 'Колата пристигна'});
  const map = boarding.getByRole('button', {name: 'Карта', exact: true});
  await expect(panel).toContainText('Шофьорът идва');

  // The answer is kept, so that the same message can be repeated after the ride has started.
  const waits = control.ride({id, status: 'waiting', hold: true});
  const {driver} = waits;
  await expect(boarding).toContainText(`№${driver?.vehicle?.fleet_number}`);
  await expect(boarding).toContainText('4186');
  await expect(panel).toBeHidden();
  await boarding.getByRole('button', {name: 'Намери таксито'}).click();
  const finder = page.getByRole('dialog', {name: 'Намери таксито'});
  await finder.getByRole('button', {name: 'Обади се на шофьора'}).click();
  // The whole list is compared: one tap gives one call, to the driver's number.
  await expect.poll(() => page.evaluate('dialled')).toEqual([driver?.phone]);
  // Back closes the finder alone and leaves the window beneath it open.
  await page.goBack();
  await expect(finder).toBeHidden();
  await expect(boarding).toBeVisible();
  await map.click();
  await expect(boarding).toBeHidden();

  // late and repeated news opens nothing
  control.send({ride_id: id, event: {type: 'ride_update', ride: {...waits, status: 'assigned', version: 1}}});
  control.ride({id, record: {note: 'again'}});
  // A window that stays shut gives no sign of its own. Once the note has arrived, the page has
  // taken in the update, and the check after it means something.
  await expect.poll(() => page.evaluate('currentRide.note')).toBe('again');
  await expect(boarding).toBeHidden();

  await panel.getByRole('button', {name: 'Качване', exact: true}).click();
  await expect(boarding).toBeVisible();
  await page.goBack();
  await expect(panel).toBeVisible();
  await expect(boarding).toBeHidden();

  // A reload forgets that the window was closed: while the taxi waits, it opens by itself.
  await page.reload();
  await expect(boarding).toBeVisible();
  await look(page, true);
  await look(page, false);
  await expect(boarding).toBeVisible();

  control.ride({id, status: 'in_progress', hold: true, progress: 0.1});
  await expect(page.locator('#boarding-experience')).toBeHidden();
  await expect(panel).toContainText('Дестинация');
  // News of the waiting taxi, now out of date, followed at once by the end of the ride; the window
  // must stay shut through both.
  control.send({ride_id: id, event: {type: 'ride_update', ride: waits}});
  control.ride({id, status: 'completed'});
  await expect(page.locator('#rate-total')).toHaveText(/^\d+,\d\d €$/);
  await expect(page.locator('#boarding-experience')).toBeHidden();

  // a weak phone keeps to the picture
  expect(fetched.filter(address => /boarding-scene|boarding\.glb/.test(address))).toEqual([]);
  // the map may ask for the way of a ride that has just ended
  expect(consoleProblems.filter(problem => !problem.includes('409'))).toEqual([]);
});

import type {Page} from '@playwright/test';
import {expect, test} from './service.ts';

const panel = (page: Page) => page.getByRole('region', {name: 'Информация за текущото пътуване'});
const heading = (page: Page) => page.locator('#active-phase-heading');

/** Notes what a screen reader hears of the phase, and which elements of the panel are replaced. */
async function listen(page: Page) {
  await page.evaluate(() => {
    const said: string[] = [];
    const lost: string[] = [];
    Object.assign(globalThis, {heard: {said, lost}});
    const spoken = () => {
      const region = document.querySelector('#active-phase-heading');
      return (region?.querySelector('.kv-live') ?? region)?.textContent ?? '';
    };
    new MutationObserver(records => {
      const text = spoken();
      if (said.at(-1) !== text) said.push(text);
      for (const {removedNodes} of records) {
        for (const node of removedNodes) if (node instanceof Element && node.id) lost.push(node.id);
      }
    }).observe(document.querySelector('#active-arrival-panel') ?? document, {
      subtree: true,
      childList: true,
      characterData: true,
    });
  });
}

const heard = (page: Page) => page.evaluate<{said: string[]; lost: string[]}>('heard');

test('a ride is followed from the order to its end by live events alone', async ({
  page,
  control,
  phone,
  signIn,
  consoleProblems,
}) => {
  test.slow(); // the ride's map is drawn by the processor
  const reads: string[] = [];
  let followed = false;
  let told = 0;
  page.on('websocket', socket =>
    socket.on('framereceived', ({payload}) => {
      if (payload.includes('"ride_update"')) told = Date.now();
    }),
  );
  page.on('request', request => {
    if (!/\/api\/rides\/r_[^/]+$/.test(request.url())) return;
    followed = true;
    const quiet = Date.now() - told > 25_000; // after half a minute without news the page asks, as it should
    if (!quiet) reads.push(request.url());
  });
  await signIn(page);
  const {id} = control.order({phone, hold: true, record: {pickup_pin: '4186'}});
  await page.goto('/');
  await expect(page.locator('#s-searching')).toBeVisible();
  await listen(page);

  const {driver} = control.ride({id, status: 'assigned', hold: true, progress: 0.5});
  await expect(heading(page)).toContainText('Шофьорът идва');
  await expect(panel(page)).toContainText(driver?.name ?? '?');
  await expect.poll(() => followed).toBe(true); // once, for what nobody told before the line was up
  const asked = reads.length; // while news come, nothing more is asked for
  await expect(page.locator('#active-arrive-line')).toHaveText(/\d мин/);

  const help = page.getByRole('button', {name: 'Помощ'});
  await help.focus();
  for (let update = 0; update < 200; update++) control.ride({id, record: {note: `${update}`}});
  await expect.poll(() => page.evaluate('currentRide.note')).toBe('199');
  await expect(help).toBeFocused();

  const waits = control.ride({id, status: 'waiting', hold: true});
  await expect(heading(page)).toContainText('Колата е тук');
  await page.getByRole('button', {name: 'Карта', exact: true}).click();
  await expect(page.locator('#active-wait-timer')).toHaveText(/^Чака те от \d:\d\d$/);
  await page.getByRole('button', {name: 'ПИН при качване 4186'}).click();
  await expect(page.locator('#active-visible-pin')).toBeVisible();
  expect(await heard(page)).toEqual({said: ['Шофьорът идва', 'Колата е тук'], lost: []});

  const details = page.getByRole('dialog', {name: /Пътуване №/});
  await page.getByRole('button', {name: 'Детайли и настройки на пътуването'}).click();
  await expect(details.getByText('4186')).toBeVisible();
  control.send({ride_id: id, event: {type: 'ride_update', ride: waits}}); // once more
  control.ride({id, status: 'in_progress', hold: true, progress: 0.1});
  await expect(page.locator('#act-eta-label')).toHaveText('Дестинация');
  await page.keyboard.press('Escape');
  await expect(details).toBeHidden();
  await expect(page.locator('#act-eta')).toHaveText(/\d мин/);

  control.ride({id, status: 'completed'});
  await expect(page.locator('#rate-total')).toHaveText(/^\d+,\d\d €$/);
  control.send({ride_id: id, event: {type: 'ride_update', ride: waits}}); // out of a tunnel
  control.send({ride_id: id, event: {type: 'ride_update', ride: {...waits, status: 'in_progress'}}});
  await expect(page.locator('#rate-total')).toBeVisible();
  await expect.poll(() => page.evaluate('[currentRide.status, activeScene === null]')).toEqual(['completed', true]);
  expect(reads.length).toBe(asked);
  // The map may ask where the car is in the very moment in which the ride ends; the browser notes the refusal.
  expect(consoleProblems.filter(text => !text.includes('409'))).toEqual([]);
});

test('with the line cut at every stage, and no map, the screen is right as soon as the line is back', async ({
  page,
  control,
  phone,
  signIn,
}) => {
  test.slow(); // each stage waits for its connection
  // Neither the city nor the street at the kerb: the processor would draw them while the page should listen.
  await page.route(/\/shared\/maps\/(mobility-renderer|boarding-scene)\.js/, route => route.abort());
  await signIn(page);
  const {id} = control.order({phone, hold: true});
  await page.goto('/');
  await expect(page.locator('#s-searching')).toBeVisible();

  for (const [status, shown] of [
    ['assigned', 'Шофьорът идва'],
    ['waiting', 'Колата пристигна'],
    ['in_progress', 'Дестинация'],
    ['completed', 'Завършен курс'],
  ] as const) {
    control.closeSockets({code: 1012});
    control.ride({id, status, hold: true}); // nobody hears of it
    await expect(page.getByText(shown).filter({visible: true}).first()).toBeVisible();
  }
});

/*
 * Times the way from a loaded home page to the search for a driver. One page serves all rounds,
 * and each round loads the home page again, taps a saved place, orders and then cancels the ride
 * through the service, so that the next round does not meet an active one. The rounds' numbers are
 * reduced to their medians at the end.
 */
import type {Page} from '@playwright/test';
import type {Bench, Figure} from '../bench.ts';

export const title = 'From home to an ordered taxi, with a saved place';

const ROUNDS = 5;
const WORK = '#home-saved-places button:nth-of-type(2)';
const ORDERABLE = '#btn-order:enabled';
const STOPPING_PLACE = '#btn-road-confirm:not([hidden])';
const STREET = {latitude: 42.14354, longitude: 24.74965, accuracy: 8};

export async function measure({openPage}: Bench): Promise<Figure[]> {
  const page = await openPage({phone: '+359888000001'});
  await page.context().grantPermissions(['geolocation']);
  await page.context().setGeolocation(STREET);

  const rounds: {taps: number; price: number; order: number}[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    await page.goto('/');
    await page.locator('#home-pickup-caption').waitFor();
    await page.waitForTimeout(2000); // the city has come to rest
    rounds.push(await orderWork(page));
    await cancelRide(page);
  }
  await page.context().close();

  // Of five sorted values index 2 is taken, so one or two slow rounds cannot move the figure far.
  // The comparison has to be numeric: by default 1000 would sort before 200.
  const middle = (name: 'taps' | 'price' | 'order') =>
    rounds.map(round => round[name]).sort((one, other) => one - other)[Math.floor(ROUNDS / 2)] ?? Number.NaN;
  return [
    {what: 'taps', value: middle('taps'), unit: 'taps', limit: 2},
    {what: 'from the first tap to the price', value: middle('price'), unit: 'ms'},
    {what: 'from the order to the search for a driver', value: middle('order'), unit: 'ms'},
  ];
}

async function orderWork(page: Page) {
  let taps = 2;
  // Either the order button or the question about the stopping place ends this wait. In the second
  // case a third tap follows, and its time is added to the price: 300 ms and 120 ms give 420.
  let price = await tapUntil(page, WORK, `${ORDERABLE}, ${STOPPING_PLACE}`);
  if (await page.locator(STOPPING_PLACE).isVisible()) {
    taps++;
    price += await tapUntil(page, STOPPING_PLACE, ORDERABLE);
  }
  return {taps, price, order: await tapUntil(page, ORDERABLE, '#s-searching.visible')};
}

/** Milliseconds from a tap to what it leads to, taken within the page so that the measuring program costs nothing. */
function tapUntil(page: Page, button: string, shown: string): Promise<number> {
  return page.evaluate(
    ([target = '', awaited = '']) =>
      new Promise<number>((done, fail) => {
        // Read before the click, so that work done within the click handlers counts too.
        const tapped = performance.now();
        const found = document.querySelector<HTMLElement>(target);
        if (!found) fail(new Error(`there is no ${target} to tap`));
        found?.click();
        const watch = setInterval(() => {
          if (!document.querySelector(awaited)) return;
          clearInterval(watch);
          done(performance.now() - tapped);
        }, 2);
      }),
    [button, shown],
  );
}

async function cancelRide(page: Page): Promise<void> {
  await page.evaluate(async () => {
    const headers = {
      Authorization: `Bearer ${localStorage.getItem('kx_passenger_access')}`,
      'Content-Type': 'application/json',
    };
    const {id} = await (await fetch('/api/rides/active', {headers})).json();
    await fetch(`/api/rides/${id}/cancel`, {method: 'POST', headers, body: '{}'});
  });
}

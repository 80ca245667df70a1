/*
 * Measures how long the page's thread works when the language changes in the middle of an order. A
 * signed-in page is led to a quoted price and an open calendar, each step waiting for what the
 * next one needs. Then the toggle is clicked ten times under one trace, while `costs` keeps the
 * time of each click in order.
 */
import type {Bench, Figure} from '../bench.ts';
import {threadTime} from '../pace.ts';
import {longestTask} from '../trace.ts';

export const title = 'Switching the language of the order with its calendar open';

const SWITCHES = 10;

export async function measure({browser, openPage}: Bench): Promise<Figure[]> {
  const page = await openPage({phone: '+359888000001'});
  await page.context().grantPermissions(['geolocation']);
  await page.context().setGeolocation({latitude: 42.14354, longitude: 24.74965, accuracy: 8});
  await page.goto('/');
  await page.locator('#btn-home-pickup').filter({hasText: 'Вземане'}).waitFor();
  await page.locator('#btn-where').click();
  await page.locator('#inp-dropoff').fill('Централна гара');
  await page.locator('.address-result').first().click();
  await page.locator('#quote-price').waitFor();
  await page.locator('#btn-toggle-sched').click();
  await page.locator('#schedule-days').waitFor();

  // The buttons stand on other screens; what a tap on one does is the same wherever the page is.
  const switchOnce = () =>
    threadTime(page, () => page.evaluate(() => document.querySelector<HTMLElement>('[data-language-toggle]')?.click()));
  // The page starts in Bulgarian, so positions 0, 2, 4 … hold the switches to English and the odd
  // ones the way back: five of each.
  const costs: number[] = [];
  const switchThereAndBack = async () => {
    for (let i = 0; i < SWITCHES; i++) {
      costs.push(await switchOnce());
      // Gives late work of one switch time to end before the next is measured.
      await page.waitForTimeout(100);
    }
  };
  const task = await longestTask(browser, page, switchThereAndBack, {own: true});
  const nodes = await page.evaluate(() => document.body.querySelectorAll('*').length);
  await page.context().close();

  // Sorts in place, which is harmless for the filtered copies it is given. Of five values it takes
  // the third.
  const median = (values: number[]) => values.sort((one, other) => one - other)[Math.floor(values.length / 2)] ?? 0;
  return [
    {what: 'elements on the page', value: nodes, unit: 'elements'},
    {what: 'to English', value: median(costs.filter((_, at) => at % 2 === 0)), unit: 'ms', limit: 50},
    {what: 'back to Bulgarian', value: median(costs.filter((_, at) => at % 2 === 1)), unit: 'ms', limit: 50},
    {what: 'longest task, with style and layout', value: task, unit: 'ms'},
  ];
}

import {expect, test} from './service.ts';

test('the page opens with its title and without a complaint', async ({page, consoleProblems}) => {
  await page.goto('/');
  await expect(page).toHaveTitle('Острел такси · Пловдив');
  expect(consoleProblems).toEqual([]);
});

/*
 * Loads the start page and looks for console problems, then for signs that injected markup ran its
 * code.
 */
import {expect, test} from './service.ts';

test('the page opens with its title and without a complaint', async ({page, consoleProblems}) => {
  await page.goto('/');
  await expect(page).toHaveTitle('Острел такси · Пловдив');
  expect(consoleProblems).toEqual([]);
});

test('code that gets into the markup from outside does not run', async ({page}) => {
  await page.goto('/');
  await page.evaluate(async () => {
    document.body.append(Object.assign(document.createElement('script'), {textContent: "document.title = 'taken'"}));
    const place = document.createElement('div');
    place.innerHTML = `<img src="data:," onerror="document.title = 'taken'">`;
    // The inline handler was registered first, so by the time this listener resolves it has had
    // its turn to change the title.
    await new Promise(resolve => place.querySelector('img')?.addEventListener('error', resolve));
  });
  await expect(page).toHaveTitle('Острел такси · Пловдив');
});

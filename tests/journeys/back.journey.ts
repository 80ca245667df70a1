/*
 * Follows the browser's Back through a search, a dialog inside the account and a reload, and
 * counts what is left in the history. A first tap makes an entry, and its list of entries is kept;
 * after more steps forward and back the list must be the same. At the end a single Back has to
 * leave the page for the one opened before it.
 */
import {expect, test} from './service.ts';

test('the browser’s Back undoes one step after the other on the entry that a tap made, and then leaves', async ({
  page,
  signIn,
}) => {
  test.slow(); // three loads of the whole page
  // An init script runs in each new document before the page's own scripts, so it also holds after
  // the reload.
  await page.addInitScript(() => {
    // the flat map will do, and takes far less time to draw here
    const {getContext} = HTMLCanvasElement.prototype;
    HTMLCanvasElement.prototype.getContext = function (this: HTMLCanvasElement, kind: string, ...rest: unknown[]) {
      return kind.startsWith('webgl') ? null : getContext.call(this, kind as '2d', ...(rest as []));
    } as typeof getContext;
  });
  await signIn(page);
  // Something to go back to: the last Back must arrive here.
  await page.goto('/version.json');
  await page.goto('/');
  // The DevTools protocol gives the id of each entry; history.length would show only how many
  // there are.
  const browser = await page.context().newCDPSession(page);
  const entries = async () => {
    const {entries, currentIndex} = await browser.send('Page.getNavigationHistory');
    return {current: entries[currentIndex]?.id, all: entries.map(({id}) => id)};
  };
  const screen = (id: string) => page.locator(`#${id}.visible`);
  const account = page.getByRole('button', {name: 'Твоят акаунт'});
  const search = page.getByRole('button', {name: 'Избери дестинация'});

  await search.tap();
  await expect(screen('s-dest')).toBeVisible();
  const before = await entries();
  // The current entry is the last one, so nothing lies ahead of it.
  expect(before.current).toBe(before.all.at(-1));

  await page.goBack();
  await expect(screen('s-home')).toBeVisible();
  await account.tap();
  await page.getByRole('button', {name: 'Цени и такси'}).tap();
  const fares = page.getByRole('dialog', {name: 'Цени и такси'});
  await expect(fares).toBeVisible();
  await page.goBack();
  await expect(fares).toBeHidden();
  await page.goBack(); // without a tap since
  await expect(screen('s-home')).toBeVisible();
  // Equal ids mean that the account and the dialog used the entry of the first tap again and added
  // none.
  expect(await entries()).toEqual(before);

  await search.tap();
  await page.reload();
  await expect(screen('s-home')).toBeVisible();
  // The reloaded page shows the home screen on the entry of the tap, and Back must not stop at
  // home a second time.
  await page.goBack();
  await expect(page).toHaveURL(/version\.json$/);
});

/*
 * Leads the welcome page's drawn car through a lost graphics context, the tour, the sign-in form
 * and the end of the screen. What the page does is read from the number of canvases, the stage's
 * attributes and the field that has the focus.
 */
import {expect, test} from '@playwright/test';
import {openWelcomePage} from '../welcome/open.ts';

test('the live car follows the tour into the form, rests, and leaves nothing behind', async ({browser}) => {
  test.slow(); // the processor draws
  const {page, problems, rest, close} = await openWelcomePage({browser, viewport: {width: 320, height: 480}});
  const stage = page.locator('#welcome-stage');
  const drawing = stage.locator('canvas');

  // The extension takes the graphics context away on purpose, as a browser may do at any time.
  await drawing.evaluate((canvas: HTMLCanvasElement) =>
    canvas.getContext('webgl2')?.getExtension('WEBGL_lose_context')?.loseContext(),
  );
  await expect(drawing).toHaveCount(0);
  await expect(stage).toHaveAttribute('data-ready', 'false');

  await page.getByRole('tab', {name: 'Качване'}).click(); // brings a new car, shown from there
  await expect(page.getByRole('heading', {name: 'Настани се удобно'})).toBeVisible();
  await expect(stage).toHaveAttribute('data-ready', 'true', {timeout: 90_000});
  await rest();

  await page.getByRole('tab', {name: 'Пътуване'}).click();
  await page.getByRole('button', {name: 'Вход'}).click(); // while the camera is still on its way
  await expect(page.getByRole('textbox', {name: 'Телефонен номер'})).toBeFocused();
  await expect(stage).toHaveAttribute('aria-label', 'Илюстрация на автомобила. Вход с телефонен номер.');
  await page.getByRole('button', {name: 'Назад'}).click();
  await expect(page.getByRole('heading', {name: 'Следи пътуването'})).toBeVisible();

  // Turns over which steps of the form are hidden, so that the next opening has to focus the code
  // instead of the phone number.
  await page.evaluate(() => {
    for (const step of document.querySelectorAll<HTMLElement>('[id$="-step"]')) step.hidden = !step.hidden;
  });
  await page.getByRole('button', {name: 'Вход'}).click();
  await expect(page.getByRole('textbox', {name: 'Код'})).toBeFocused();

  // Hides the screen and announces it by hand, since the canvas has to go when the form is left.
  await page.evaluate(() => {
    document.getElementById('s-login')?.classList.remove('visible');
    document.dispatchEvent(new CustomEvent('screenchange'));
  });
  await expect(drawing).toHaveCount(0);
  await rest();
  expect(problems).toEqual([]);
  await close();
});

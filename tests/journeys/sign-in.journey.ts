/*
 * Walks through the ways to sign in that should succeed: phone with code or password, e-mail code,
 * guest access and Google, and checks that a foreign Google return is turned away. The steps come
 * from the shared form helpers, codes are read from the service through control, and home marks
 * the end of a successful sign-in. Where a test needs a second sign-in on the same device, it
 * clears localStorage and loads the page again.
 */
import type {Page} from '@playwright/test';
import {expect, test} from './service.ts';
import {enterCode, enterPhone, feedback, field, home, press} from './sign-in-form.ts';

const PASSWORD = 'sedem-tepeta';
const MARIA = {typed: '0888 000 001', phone: '+359888000001', email: 'maria.petrova@example.com'};

/**
 * Expects the registration step to be in view and leaves it by sending the form. Both consents are
 * ticked, and their labels are matched by a part of the text.
 */
async function register(page: Page, email: string) {
  await field(page, 'Име').fill('Ивана');
  await field(page, 'Фамилия').fill('Стоянова');
  await field(page, 'Имейл').fill(email);
  await field(page, 'Парола').fill('lyulyak-2026');
  await page.getByRole('checkbox', {name: /Приемам/}).check();
  await page.getByRole('checkbox', {name: /Запознах се/}).check();
  await press(page, 'Продължи');
}

test('a newcomer registers by phone code, and is still signed in after a reload', async ({
  page,
  control,
  phone,
  consoleProblems,
}) => {
  const email = `ivana${phone.slice(-4)}@example.com`;
  await page.goto('/');
  await enterPhone(page, phone);
  await register(page, email);
  await expect(page.getByRole('heading', {name: 'Потвърди номера'})).toBeVisible();
  // A code is valid for five minutes, so a fresh one shows 5:00 or 4:59; a counter that starts at
  // 3:59 would not match.
  await expect(page.getByText(/Кодът е валиден още [45]:\d\d мин/)).toBeVisible();
  await enterCode(page, control, phone);
  // The steps for phone and e-mail use the same code field. Without waiting for the new heading,
  // the second code could be typed into the first step.
  await expect(page.getByRole('heading', {name: 'Потвърди имейла'})).toBeVisible();
  await enterCode(page, control, email);
  await home(page);
  expect(consoleProblems).toEqual([]);

  // A reload throws away everything in memory, so the passenger must be found again from what the
  // browser has kept.
  await page.reload();
  await home(page);
});

test('a passenger signs in by password; a wrong one can be typed again', async ({page}) => {
  await page.goto('/');
  await enterPhone(page, MARIA.typed);
  // The password step stays open after the mistake: the second attempt needs no new phone number.
  await field(page, 'Парола').fill('not-this-one');
  await press(page, 'Влез');
  await expect(feedback(page)).toHaveText('Паролата не е вярна. Опитай отново.');

  await field(page, 'Парола').fill(PASSWORD);
  await page.keyboard.press('Enter');
  await home(page);
});

test('a forgotten password is replaced after phone and e-mail are proven', async ({page, control, phone}) => {
  const email = `reset${phone.slice(-4)}@example.com`;
  await page.goto('/');
  await enterPhone(page, phone);
  // Registers a passenger of its own, so the changed password can't disturb tests that sign in
  // with the shared one.
  await register(page, email);
  await enterCode(page, control, phone);
  await expect(page.getByRole('heading', {name: 'Потвърди имейла'})).toBeVisible();
  await enterCode(page, control, email);
  await home(page);
  await page.evaluate(() => localStorage.clear());
  await page.goto('/');

  await enterPhone(page, phone);
  await press(page, 'Забравена парола');
  await enterCode(page, control, phone);
  await expect(page.getByRole('heading', {name: 'Потвърди имейла'})).toBeVisible();
  await enterCode(page, control, email);
  // Six characters, below the limit of 10. The message must leave the step usable, as the next
  // password, with 13, goes through there.
  await field(page, 'Нова парола').fill('kratka');
  await press(page, 'Запази паролата');
  await expect(feedback(page)).toHaveText('Паролата трябва да е между 10 и 128 знака.');
  await field(page, 'Нова парола').fill('nova-parola-7');
  await press(page, 'Запази паролата');
  await home(page);
});

test('an e-mail code lets a known passenger in and lets an unknown one register', async ({page, control, phone}) => {
  await page.goto('/');
  await press(page, 'Вход с имейл код');
  await field(page, 'Имейл').fill(MARIA.email);
  await press(page, 'Поискай код');
  await expect(page.getByRole('heading', {name: 'Код за вход'})).toBeVisible();
  await enterCode(page, control, MARIA.email);
  await home(page);

  await page.evaluate(() => localStorage.clear());
  await page.goto('/');
  const email = `new${phone.slice(-4)}@example.com`;
  await press(page, 'Вход с имейл код');
  await field(page, 'Имейл').fill(email);
  await press(page, 'Поискай код');
  await enterCode(page, control, email);
  await expect(field(page, 'Имейл')).toHaveValue(email);
  // The code has proven this address, so registration takes it over and doesn't let it be changed.
  await expect(field(page, 'Имейл')).not.toBeEditable();
});

test('a guest rides without an account and finds the access again on the same device', async ({page}) => {
  await page.goto('/');
  await press(page, 'Продължи без регистрация');
  await field(page, 'Име').fill('Гост');
  await field(page, 'Телефон за връзка').fill('0888 123 456');
  await press(page, 'Продължи');
  await home(page);

  await page.evaluate(() => localStorage.clear());
  await page.goto('/');
  await press(page, 'Продължи без регистрация');
  // No name or phone is typed this time. As localStorage was emptied, the guest's access must have
  // been found by other means.
  await home(page);
});

test('the consent page leads back into the app, and one return counts once', async ({page}) => {
  await page.goto('/');
  await press(page, 'Продължи с Google');
  // Refuses on the consent page first: the form must come back with a message and offer the same
  // way again.
  await page.getByText('Отказ').click();
  await expect(feedback(page)).toHaveText('Входът с Google е отменен. Опитай отново.');

  await press(page, 'Продължи с Google');
  await page.getByText('Елена Колева').click();
  await expect(field(page, 'Име')).toHaveValue('Елена');
  // The return has to vanish from the address, or the reload below would present it a second time.
  expect(new URL(page.url()).hash).toBe('');
  await page.reload();
  // After the reload the form begins afresh instead of resuming the registration that was left.
  await expect(page.getByRole('button', {name: 'Продължи с Google'})).toBeEnabled();

  // Another account this time, one that leads straight home without registration.
  await press(page, 'Продължи с Google');
  await page.getByText('Иван Георгиев').click();
  await home(page);
});

test('a return that this device did not begin signs nobody in', async ({page}) => {
  const completions: string[] = [];
  // Listens before the page opens, so even a request sent while loading would be noted.
  page.on('request', request => {
    if (request.url().endsWith('/google/complete')) completions.push(request.url());
  });
  await page.goto(`/#google_complete=${'a'.repeat(43)}`);
  await expect(feedback(page)).toHaveText('Този вход с Google вече не е активен. Започни отново.');
  // Checked after the message has appeared, when the page has made its decision: it must refuse by
  // itself, without asking the server.
  expect(completions).toEqual([]);
});

test('a number that the server knows well enough needs no code', async ({page}) => {
  await page.goto('/');
  // Nothing is typed after the number, neither a code nor a password.
  await enterPhone(page, '0888 000 003');
  await home(page);
});

test('a passenger links Google from the profile and can sign in with it afterwards', async ({page, signIn}) => {
  await signIn(page, '+359888000002');
  await page.goto('/');
  await home(page);
  // Passed as a string, because show exists in the page and is unknown to TypeScript here.
  await page.evaluate("show('s-profile')");
  await press(page, 'Свържи Google');
  // Linking asks for the password once more, although the passenger is already signed in.
  await page.locator('#profile-google-password').fill('sedem-tepeta');
  await page.locator('#profile-google-submit').click();
  await page.getByText('Мария Петрова').click();
  await expect(page.getByText('Google е свързан.')).toBeVisible();
  await home(page);

  await page.evaluate(() => localStorage.clear());
  await page.goto('/');
  await press(page, 'Продължи с Google');
  await page.getByText('Мария Петрова').click();
  await home(page);
  // The Google account bears another name than the passenger, so this name proves that the link
  // led to the existing passenger and no new one was made.
  expect(await page.evaluate('api.user.first_name')).toBe('Калин');
});

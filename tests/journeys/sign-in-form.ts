import type {Page} from '@playwright/test';
import type {Control} from '../../local-service/control.ts';
import {expect} from './service.ts';

/** The field of the step in view; several steps have one of the same name. */
export const field = (page: Page, label: string) =>
  page.locator('#s-login').getByLabel(label, {exact: true}).filter({visible: true});

export const press = (page: Page, name: string) => page.getByRole('button', {name, exact: true}).click();

export const feedback = (page: Page) => page.locator('#identity-feedback');

export const home = (page: Page) => expect(page.getByRole('button', {name: 'Избери дестинация'})).toBeEnabled();

/** The phone's form is folded up, unless the ways in became known too late for that. */
export async function openPhone(page: Page): Promise<void> {
  await page.locator('#s-login:not([data-auth-arriving])').waitFor();
  if (!(await page.locator('#login-phone').isVisible())) await page.locator('#identity-phone-entry > summary').click();
}

export async function typePhone(page: Page, phone: string): Promise<void> {
  await openPhone(page);
  await field(page, 'Телефонен номер').fill(phone);
}

export async function enterPhone(page: Page, phone: string): Promise<void> {
  await typePhone(page, phone);
  await press(page, 'Продължи');
}

/** Types the code that the service has sent to a phone number or an e-mail address. */
export async function enterCode(page: Page, control: Control, to: string): Promise<void> {
  await expect.poll(() => control.lastCode({to})).not.toBeNull();
  await page.locator('#identity-code').fill(control.lastCode({to}) ?? '');
  await press(page, 'Потвърди');
}

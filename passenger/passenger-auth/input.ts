/*
 * What the sign-in forms accept. Each rule answers the value in the form that the server gets, or throws an error
 * with the text for the passenger. Values come from fields and from native shells, so anything may arrive.
 */

/** What a passenger can get wrong. A field says in `data-input` which of them it takes. */
export type Input = 'phone' | 'first_name' | 'last_name' | 'email' | 'login_name' | 'password' | 'code' | 'consents';

export class WrongInput extends Error {
  readonly input: Input;

  constructor(input: Input, message: string) {
    super(message);
    this.input = input;
  }
}

export const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

/** The one form of a phone number: "0888 000 001" and "00359 888-000-001" are both +359888000001. */
export function normalizePhone(value: unknown): string {
  const number = text(value)
    .replace(/[ ()-]/g, '')
    .replace(/^00/, '+')
    .replace(/^0/, '+359');
  if (!/^\+[1-9]\d{8,14}$/.test(number)) throw new WrongInput('phone', 'Въведи валиден телефонен номер.');
  return number;
}

/** Outside a name: control characters and what could pass for markup. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
const FOREIGN = /[\u0000-\u001f\u007f<>]/;

export const isName = (name: string, limit: number) =>
  name.length <= limit && /\p{L}/u.test(name) && !FOREIGN.test(name);

interface Names {
  first_name?: unknown;
  last_name?: unknown;
}

export function fullName({first_name, last_name}: Names, limit = 100) {
  const names = {first_name: text(first_name), last_name: text(last_name)};
  for (const input of ['first_name', 'last_name'] as const) {
    if (!isName(names[input], limit)) throw new WrongInput(input, 'Въведи име и фамилия.');
  }
  return names;
}

/** A guest may leave out the family name. */
export function guestName({first_name, last_name}: Names): {first_name: string; last_name?: string} {
  const first = text(first_name);
  const last = text(last_name);
  if (!isName(first, 100) || last.length > 100 || FOREIGN.test(last))
    throw new WrongInput('first_name', 'Въведи името си.');
  return {first_name: first, ...(last && {last_name: last})};
}

export function emailAddress(value: unknown): string {
  const address = text(value).toLowerCase();
  if (address.length > 254 || !/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(address)) {
    throw new WrongInput('email', 'Въведи валиден имейл адрес.');
  }
  return address;
}

export function loginName(value: unknown, refusal: string): string {
  const name = text(value).toLowerCase();
  if (!/^[a-z][a-z0-9._-]{3,31}$/.test(name)) throw new WrongInput('login_name', refusal);
  return name;
}

/** Passwords are taken as typed, spaces included. */
export function newPassword(value: unknown): string {
  if (typeof value !== 'string' || value.length < 10 || value.length > 128) {
    throw new WrongInput('password', 'Паролата трябва да е между 10 и 128 знака.');
  }
  return value;
}

export function knownPassword(value: unknown, refusal = 'Въведи паролата си.'): string {
  if (typeof value !== 'string' || value === '' || value.length > 128) throw new WrongInput('password', refusal);
  return value;
}

export function sixDigits(value: unknown): string {
  const code = text(value).replace(/\s/g, '');
  if (!/^[0-9]{6}$/.test(code)) throw new WrongInput('code', 'Въведи шестцифрения код.');
  return code;
}

/*
 * Holds passenger accounts in memory and turns typed phones, addresses, passwords and names into
 * the forms stored there. Lookups compare exactly, so input has to pass through the matching
 * function before it is searched for or added. Accounts are handed out as the stored objects
 * themselves, not copies: a change made by a caller takes effect everywhere at once, and two
 * lookups of one account can be compared by identity.
 */
import {randomBytes, randomUUID, scryptSync, timingSafeEqual} from 'node:crypto';
import type {AppRole, Card, Language, SavedPlace, UserRecord} from '../../shared/records.ts';
import type {Employer} from '../employer.ts';
import {Refusal} from '../refusal.ts';

/** `guest` gave a name and a contact phone only; `local` signs in with a user name that nothing proves. */
type AccountKind = 'full' | 'guest' | 'local';

export interface PassengerAccount {
  id: string;
  kind: AccountKind;
  role: AppRole;
  first_name: string;
  last_name: string | null;
  /** Proven; guests and user-name accounts have none. */
  phone: string | null;
  /**
   * Not checked for uniqueness, unlike the proven phone.
   */
  contact_phone: string | null;
  email: string | null;
  login_name: string | null;
  /**
   * Salt and hash as hashPassword joins them, or null when the account cannot sign in with a
   * password.
   */
  password: string | null;
  /** Address of the browser identity that may sign in too. */
  linked_identity: string | null;
  /** Signs in without a code or a password. */
  direct: boolean;
  employer: Employer | null;
  favorites: SavedPlace[];
  cards: Card[];
  language: Language;
  session_version: number;
}

export class Accounts {
  readonly #accounts = new Map<string, PassengerAccount>();

  add(details: Partial<PassengerAccount> & {first_name: string}): PassengerAccount {
    for (const [member, taken] of [
      ['phone', 'Този номер вече има акаунт.'],
      ['email', 'Този имейл вече се използва.'],
      ['login_name', 'Това потребителско име е заето.'],
    ] as const) {
      // Absent members are skipped, so many accounts can lack a phone or an e-mail.
      if (details[member] && this.find(member, details[member])) throw new Refusal(409, taken);
    }
    // Details come last and override the defaults; a member passed explicitly as undefined would
    // also replace its default. The arrays are created per call, so accounts do not share them.
    const account: PassengerAccount = {
      id: `p_${randomUUID()}`,
      kind: 'full',
      role: 'passenger',
      last_name: null,
      phone: null,
      contact_phone: null,
      email: null,
      login_name: null,
      password: null,
      linked_identity: null,
      direct: false,
      employer: null,
      favorites: [],
      cards: [],
      language: 'bg',
      session_version: 1,
      ...details,
    };
    this.#accounts.set(account.id, account);
    return account;
  }

  get(id: string): PassengerAccount | undefined {
    return this.#accounts.get(id);
  }

  remove(account: PassengerAccount): void {
    this.#accounts.delete(account.id);
  }

  find(
    member: 'phone' | 'email' | 'login_name' | 'linked_identity',
    value: string | null | undefined,
  ): PassengerAccount | undefined {
    // Without this, a null value would match the first account whose member is null.
    if (!value) return undefined;
    return [...this.#accounts.values()].find(account => account[member] === value);
  }

  forgetLanguages(): void {
    for (const account of this.#accounts.values()) account.language = 'bg';
  }
}

/**
 * Copies chosen members, which keeps the password hash out of answers. Accounts of kind local
 * count as guests here too and are told apart by the extra flag.
 */
export function userRecord(account: PassengerAccount): UserRecord {
  return {
    id: account.id,
    role: account.role,
    first_name: account.first_name,
    last_name: account.last_name,
    email: account.email,
    phone: account.phone,
    is_guest: account.kind !== 'full',
    ...(account.kind === 'local' && {local_account: true}),
    contact_phone: account.contact_phone,
  };
}

// Passwords live as long as the process, so a light cost keeps start-up and tests quick.
const COST = {N: 1024};

export function hashPassword(password: string): string {
  // A new salt for each call makes equal passwords hash differently. The result is 32 hex digits,
  // a colon and 64 hex digits.
  const salt = randomBytes(16);
  return `${salt.toString('hex')}:${scryptSync(password, salt, 32, COST).toString('hex')}`;
}

export function passwordMatches(account: PassengerAccount | undefined, password: string): boolean {
  // A missing account or a null password yields no parts and so no match. Key length and cost must
  // equal those in hashPassword: another cost gives another hash, and timingSafeEqual throws when
  // the lengths differ.
  const [salt, hash] = account?.password?.split(':') ?? [];
  if (!salt || !hash) return false;
  return timingSafeEqual(Buffer.from(hash, 'hex'), scryptSync(password, Buffer.from(salt, 'hex'), 32, COST));
}

// The rules of what is typed.

export function phoneNumber(typed: string): string {
  const digits = typed.replace(/[\s()-]/g, '');
  // The 00 prefix has to be tested first, or 00359… would have its first zero replaced by +359. A
  // number with neither a leading zero nor a plus is refused, and 9 to 15 digits must follow the
  // plus.
  const phone = digits.startsWith('00') ? `+${digits.slice(2)}` : digits.replace(/^0/, '+359');
  if (!/^\+[1-9]\d{8,14}$/.test(phone)) throw new Refusal(422, 'Въведи валиден телефонен номер.');
  return phone;
}

export function emailAddress(typed: string): string {
  const email = typed.toLowerCase();
  if (email.length > 254 || !/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email)) {
    throw new Refusal(422, 'Въведи валиден имейл адрес.');
  }
  return email;
}

export function newPassword(typed: string): string {
  // The upper bound comes from Fields.secret, which returns an empty text for anything over 128
  // characters; that then fails here.
  if (typed.length < 10) throw new Refusal(422, 'Паролата трябва да е между 10 и 128 знака.');
  return hashPassword(typed);
}

export function personName(typed: string, {required = true} = {}): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what is refused
  const allowed = typed.length <= 100 && !/[\u0000-\u001f\u007f<>]/.test(typed);
  // An empty name passes only when it is not required. Otherwise one letter of any script is
  // needed, so 123 is refused.
  if (!allowed || (typed === '' ? required : !/\p{L}/u.test(typed))) throw new Refusal(422, 'Въведи име и фамилия.');
  return typed;
}

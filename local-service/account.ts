/*
 * Registers the routes by which passengers renew or end a session, change their account and manage
 * their cards. Except for the renewal, each handler first gets the account from
 * `sessions.require`. Changes go straight into that object, so later requests that get the same
 * account see them without a separate save. Input that breaks a rule ends the request with a
 * `Refusal`.
 */
import {randomUUID} from 'node:crypto';
import type {FastifyInstance} from 'fastify';
import type {Account, Card, LanguagePreference, SavedPlace} from '../shared/records.ts';
import {Fields, pointFrom} from './fields.ts';
import {type Accounts, emailAddress, type PassengerAccount, personName, userRecord} from './identity/accounts.ts';
import type {Sessions} from './identity/sessions.ts';
import type {PushDevices} from './notifications.ts';
import {Refusal} from './refusal.ts';

export function registerAccount(
  server: FastifyInstance,
  accounts: Accounts,
  sessions: Sessions,
  devices: PushDevices,
): void {
  server.post('/api/auth/refresh', async request => sessions.renew(new Fields(request.body).text('refresh_token')));

  server.post('/api/auth/logout', async request => {
    const account = sessions.require(request);
    const body = new Fields(request.body);
    const endpoint = body.text('push_endpoint', 2000);
    // The endpoint is forgotten only while it belongs to this account; one registered to another
    // passenger stays.
    if (devices.get(endpoint) === account.id) devices.delete(endpoint);
    sessions.end(body.text('refresh_token'), account.id);
    return {ok: true};
  });

  server.get(
    '/api/auth/passenger/preferences/language',
    async (request): Promise<LanguagePreference> => ({
      language: sessions.require(request).language,
    }),
  );

  server.put('/api/auth/passenger/preferences/language', async (request): Promise<LanguagePreference> => {
    const account = sessions.require(request);
    const language = new Fields(request.body).text('language');
    if (language !== 'bg' && language !== 'en') throw new Refusal(422, 'Езикът не се поддържа.');
    account.language = language;
    return {language};
  });

  server.get('/api/me', async (request): Promise<Account> => accountRecord(sessions.require(request)));

  server.patch('/api/me', async (request): Promise<Account> => {
    const account = sessions.require(request);
    const body = new Fields(request.body);
    const email = body.text('email') && emailAddress(body.text('email'));
    // An empty address skips the search. Passengers who send their own address again are found as
    // its owner and pass the next check, which comes before the first assignment so that a taken
    // address changes nothing.
    const owner = email && accounts.find('email', email);
    if (owner && owner !== account) throw new Refusal(409, 'Този имейл вече се използва.');
    if (body.has('first_name')) account.first_name = personName(body.text('first_name'));
    if (body.has('last_name')) account.last_name = personName(body.text('last_name'), {required: false}) || null;
    // An empty address is stored as null; accounts of another kind keep theirs without a refusal.
    if (body.has('email') && account.kind === 'full') account.email = email || null;
    // The list replaces the old one whole, and entries after the twentieth are dropped.
    if (body.has('favorites')) account.favorites = body.list('favorites').slice(0, 20).map(savedPlace);
    return accountRecord(account);
  });

  server.get('/api/cards', async (request): Promise<Card[]> => sessions.require(request).cards);

  server.post('/api/cards', async (request): Promise<Card> => {
    const account = sessions.require(request);
    const body = new Fields(request.body);
    const number = body.text('number').replace(/[\s-]/g, '');
    // `Date` counts months from 0, so the month as given means the first day of the following one:
    // 5 and 2030 (or 30) give 1 June 2030, and the card stays valid through May.
    const expires = new Date((body.number('exp_year') % 100) + 2000, body.number('exp_month'), 1);
    if (!passesCheckDigit(number)) throw new Refusal(422, 'Номерът на картата не е верен.');
    if (expires.getTime() < Date.now()) throw new Refusal(422, 'Картата е изтекла.');
    if (!/^\d{3,4}$/.test(body.text('cvc'))) throw new Refusal(422, 'Провери кода CVC.');
    // Only what is shown of a card is kept.
    const card = {id: `c_${randomUUID()}`, brand: cardBrand(number), last4: number.slice(-4)};
    account.cards.push(card);
    return card;
  });

  server.delete('/api/cards/:id', async request => {
    const account = sessions.require(request);
    // An unknown id removes nothing and is still answered with ok.
    account.cards = account.cards.filter(({id}) => id !== new Fields(request.params).text('id'));
    return {ok: true};
  });
}

const accountRecord = (account: PassengerAccount): Account => ({
  ...userRecord(account),
  favorites: account.favorites,
  corporate: account.employer && {name: account.employer.name},
});

function savedPlace(value: unknown): SavedPlace {
  const fields = new Fields(value);
  return {...pointFrom(value), type: fields.text('type'), label: fields.text('label')};
}

/**
 * The Luhn check: from the right, every second digit is doubled, and a result above 9 loses 9, as
 * 7 becomes 14 and then 5. For 4242 4242 4242 4242 each 4 becomes 8, the sum is 80, and the number
 * passes.
 */
function passesCheckDigit(number: string): boolean {
  if (!/^\d{13,19}$/.test(number)) return false;
  const sum = [...number].reverse().reduce((total, digit, index) => {
    const value = Number(digit) * (index % 2 === 1 ? 2 : 1);
    return total + (value > 9 ? value - 9 : value);
  }, 0);
  return sum % 10 === 0;
}

const cardBrand = (number: string) =>
  number.startsWith('4') ? 'Visa' : /^(5[1-5]|2[2-7])/.test(number) ? 'Mastercard' : 'Карта';

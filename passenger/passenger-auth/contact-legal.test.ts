/*
 * Checks which addresses pass as the service's own legal texts, and what a guest's contact change
 * sends, stores and refuses. `client` builds a mock API client whose one answer is fixed in
 * advance, and whose session a test can change while the request is under way.
 */
import {expect, test, vi} from 'vitest';
import type {ApiClient} from '../../shared/lib/api-client.ts';
import {safeLegal, saveGuestContact} from './contact-legal.ts';

const ORIGIN = 'https://taxi.example';
const ID = '3b0f6c1e-52f4-4c6a-9a57-6f1d0c2b7e41';
const PATH = `/api/public/auth/legal/terms/${ID}`;

test.each([PATH, `${ORIGIN}${PATH}`])('%s is one of our texts', address => {
  expect(safeLegal(address, ORIGIN)).toBe(`${ORIGIN}${PATH}`);
});

// A query, a fragment, another host, an id of 37 characters instead of 36 and another kind of text
// each suffice for a refusal.
test.each([
  `${PATH}?x=1`,
  `${PATH}#top`,
  `https://other.example${PATH}`,
  `${PATH}a`,
  PATH.replace('terms', 'fares'),
  'javascript:alert(1)',
  '',
  null,
])('%s is not', address => expect(safeLegal(address, ORIGIN)).toBeNull());

const guest = {id: 'g', role: 'passenger', is_guest: true};
const fields = {first_name: ' Ива ', last_name: '', contact_phone: '0888 123 456'};

function client(answer: unknown, meanwhile = () => {}) {
  const session = {accessToken: 'a', refreshToken: 'r', sessionIdentity: 'one', user: guest};
  const request = vi.fn(async () => {
    // Runs after the request was made and before its answer, the moment at which the session can
    // change.
    meanwhile();
    return answer;
  });
  const saveSession = vi.fn();
  return {api: Object.assign(session, {request, saveSession}) as unknown as ApiClient, session, request, saveSession};
}

test('a guest’s new contact renews the session without ending it', async () => {
  const renamed = {...guest, first_name: 'Ива'};
  const {api, request, saveSession} = client({user: renamed});
  expect(await saveGuestContact(api, fields)).toEqual(renamed);
  // The name is trimmed, the empty last name is not sent, and 0888 123 456 becomes +359888123456.
  expect(request).toHaveBeenCalledWith('PUT', '/api/auth/passenger/guest/contact', {
    first_name: 'Ива',
    contact_phone: '+359888123456',
  });
  expect(saveSession).toHaveBeenCalledWith(expect.objectContaining({user: renamed}), {refresh: true});
});

test('a session that changed while the contact was saved is left alone', async () => {
  const {api, session, saveSession} = client({user: guest}, () => {
    session.sessionIdentity = 'two';
  });
  await expect(saveGuestContact(api, fields)).rejects.toThrow('Сесията е променена. Отвори профила отново.');
  expect(saveSession).not.toHaveBeenCalled();
});

// The session is unchanged in these cases, so the answer itself is at fault and the message speaks
// of the connection.
test.each([null, {}, {user: 'x'}])('the answer %o is a lost connection', async answer => {
  const {api, saveSession} = client(answer);
  await expect(saveGuestContact(api, fields)).rejects.toThrow('Връзката е прекъсната. Опитайте отново.');
  expect(saveSession).not.toHaveBeenCalled();
});

test('a guest without a name is not sent', async () => {
  const {api, request} = client(null);
  await expect(saveGuestContact(api, {...fields, first_name: ' '})).rejects.toThrow('Въведи името си.');
  expect(request).not.toHaveBeenCalled();
});

// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import type {ApiClient} from '../../shared/lib/api-client.ts';
import {googleBrowser} from './google.ts';
import {createGoogleLink} from './google-link.ts';

const TICKET = 't'.repeat(43);
const BROWSER = '/api/auth/passenger/google/browser';
const page = {location: {origin: 'https://taxi.example'} as Location};
const start = (authorization_url: string, browser_ticket = TICKET) => ({
  authorization_url,
  browser_ticket,
  expires_in_s: 600,
});

test('the browser opens at the server’s own entry', () => {
  expect(googleBrowser(start(`${BROWSER}?ticket=${TICKET}`), page)).toBe(
    `https://taxi.example${BROWSER}?ticket=${TICKET}`,
  );
});

test.each([
  `https://other.example${BROWSER}?ticket=${TICKET}`,
  `https://me:secret@taxi.example${BROWSER}?ticket=${TICKET}`,
  `${BROWSER}?ticket=${TICKET}&next=/`,
  `${BROWSER}?ticket=${TICKET}#`,
  `${BROWSER}?ticket=${'u'.repeat(43)}`,
  `${BROWSER}/more?ticket=${TICKET}`,
  'javascript:alert(1)',
  'https://',
])('and never at %s', address => {
  expect(() => googleBrowser(start(address), page)).toThrow('Връзката с Google не е потвърдена. Опитай отново.');
});

const MARKER = 'kx_passenger_google_link123';

function linking(answers: Record<string, unknown>) {
  const session = {
    accessToken: 'a' as string | null,
    sessionIdentity: 'one',
    user: {id: 'maria', role: 'passenger', is_guest: false},
  };
  const ask = vi.fn((path: string) => {
    const answer = answers[path.replace('/api/auth/passenger', '')];
    return answer instanceof Error ? Promise.reject(answer) : Promise.resolve(answer);
  });
  const openGoogle = vi.fn();
  const api = Object.assign(session, {get: ask, post: ask}) as unknown as ApiClient;
  return {link: createGoogleLink({api, openGoogle}), session, ask, openGoogle};
}

const READY = {'/google/link/status': {linked: false, can_link: true}, '/config': {google: {available: true}}};

beforeEach(() => localStorage.clear());
afterEach(() => void vi.restoreAllMocks());

test('a passenger proves the password, and the journey is remembered until it comes back', async () => {
  const address = `${location.origin}${BROWSER}?ticket=${TICKET}`;
  const {link, openGoogle} = linking({...READY, '/google/link/start': {...start(address), intent: 'link'}});
  await link.refresh();
  link.begin();
  expect(await link.submit('sedem-tepeta')).toBe(true);
  expect(openGoogle).toHaveBeenCalledWith(expect.objectContaining({mode: 'web'}));
  expect(JSON.parse(localStorage.getItem(MARKER) ?? '')).toMatchObject({userId: 'maria', sessionIdentity: 'one'});

  link.cancel();
  expect(localStorage.getItem(MARKER)).toBeNull();
});

test('a start that is not for linking opens nothing and leaves nothing behind', async () => {
  const address = `${location.origin}${BROWSER}?ticket=${TICKET}`;
  const {link, openGoogle} = linking({...READY, '/google/link/start': start(address)});
  await link.refresh();
  link.begin();
  await link.submit('sedem-tepeta');
  expect(link.snapshot().error).toBe('Свързването с Google не е потвърдено. Опитай отново.');
  expect(openGoogle).not.toHaveBeenCalled();
  expect(localStorage.getItem(MARKER)).toBeNull();
});

test('a guest is never asked about', async () => {
  const {link, session, ask} = linking(READY);
  session.user.is_guest = true;
  await link.refresh();
  expect(link.snapshot()).toMatchObject({linked: false, canLink: false});
  expect(ask).not.toHaveBeenCalled();
});

test('another session drops what the former one was told', async () => {
  const {link, session} = linking(READY);
  const asked = link.refresh();
  session.sessionIdentity = 'two';
  expect(await asked).toBe(false);
  expect(link.snapshot().linked).toBeNull();
});

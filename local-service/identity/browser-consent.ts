/*
 * Simulates signing in through an external identity provider, and linking such an identity to a
 * signed-in account. Control passes through two one-time tokens: start issues a ticket, the
 * consent page carries it to the choice, and the choice exchanges it for a completion token that
 * the client finally redeems. Both remember the account to be linked, or null for a plain sign-in,
 * so the purpose set at the start cannot change on the way. The two maps live in the closure of
 * the registration and are gone when the process ends.
 */
import type {FastifyInstance} from 'fastify';
import type {AccountLinked, AccountLinkStatus, BrowserSignInStart, SignInAnswer} from '../../shared/records.ts';
import {Fields} from '../fields.ts';
import {Refusal} from '../refusal.ts';
import {type PassengerAccount, passwordMatches} from './accounts.ts';
import {token} from './sessions.ts';
import {type SignInFlows, type SignInParts, step} from './sign-in.ts';

/**
 * Counted separately for the ticket and for the completion token, so a whole journey may take up
 * to 20 minutes.
 */
const LIFE = 600; // s

interface Identity {
  email: string;
  first_name: string;
  last_name: string;
  /** What choosing this one shows. */
  note: string;
}

/** The people whom the simulated consent page offers. */
const IDENTITIES: Identity[] = [
  {email: 'ivan.georgiev@example.com', first_name: 'Иван', last_name: 'Георгиев', note: 'има профил и влиза веднага'},
  {email: 'elena.koleva@example.com', first_name: 'Елена', last_name: 'Колева', note: 'още няма профил'},
  {
    email: 'maria.petrova@example.com',
    first_name: 'Мария',
    last_name: 'Петрова',
    note: 'има профил, който не е свързан',
  },
];

/** The browser's journey to the identity provider and back, with a page of our own in the provider's place. */
export function registerBrowserConsent(server: FastifyInstance, parts: SignInParts & {flows: SignInFlows}): void {
  const {accounts, sessions, flows} = parts;
  const base = '/api/auth/passenger/google';
  /** By ticket; `link` is the signed-in account that the identity will be linked to. */
  const tickets = new Map<string, {expiresAt: number; link: PassengerAccount | null}>();
  /** By completion token; each works once. */
  const completions = new Map<string, {expiresAt: number; link: PassengerAccount | null; identity: Identity}>();

  function begin(link: PassengerAccount | null): BrowserSignInStart {
    const ticket = token();
    tickets.set(ticket, {expiresAt: Date.now() + LIFE * 1000, link});
    return {browser_ticket: ticket, authorization_url: `${base}/browser?ticket=${ticket}`, expires_in_s: LIFE};
  }

  server.post(`${base}/start`, async () => begin(null));

  server.get(`${base}/browser`, async (request, reply) => {
    const ticket = new Fields(request.query).text('ticket');
    // Only looks the ticket up, so the page can be reloaded; expiry is tested when a choice is
    // made.
    if (!tickets.has(ticket)) return reply.redirect('/#google_error=failed');
    return reply.type('text/html; charset=utf-8').header('Cache-Control', 'no-store').send(consentPage(ticket));
  });

  server.get(`${base}/choice`, async (request, reply) => {
    const query = new Fields(request.query);
    const ticket = tickets.get(query.text('ticket'));
    // Removed before any test, so a ticket is used up even when the choice is cancelled or comes
    // too late.
    tickets.delete(query.text('ticket'));
    if (!ticket || ticket.expiresAt < Date.now()) return reply.redirect('/#google_error=failed');
    const identity = IDENTITIES.find(({email}) => email === query.text('email'));
    // An address that is not in IDENTITIES counts as cancelling.
    if (!identity) return reply.redirect('/#google_error=cancelled');
    const completion = token();
    completions.set(completion, {expiresAt: Date.now() + LIFE * 1000, link: ticket.link, identity});
    // The token travels in the fragment, which browsers do not send to the server; the client has
    // to read it and post it to complete.
    return reply.redirect(`/#google_complete=${completion}`);
  });

  server.post(`${base}/complete`, async (request): Promise<SignInAnswer | AccountLinked> => {
    // Comes before the completion is taken: an expired bearer token throws 401 here and leaves the
    // completion token usable for another try.
    const account = sessions.account(request);
    const key = new Fields(request.body).text('completion_token');
    const completion = completions.get(key);
    completions.delete(key);
    // Compares account objects, which works because Accounts returns the stored one. A plain
    // sign-in needs null on both sides, and a link must be completed by the account that began it.
    if (!completion || completion.expiresAt < Date.now() || completion.link !== account) {
      throw new Refusal(410, 'Входът с Google изтече. Продължи с Google отново.', 'GOOGLE_FLOW_EXPIRED');
    }
    const {identity, link} = completion;
    const known = accounts.find('linked_identity', identity.email);
    if (link) {
      // Linking the same identity to the same account again is allowed; only a different holder is
      // a conflict.
      if (known && known !== link) throw new Refusal(409, 'Този Google акаунт е свързан с друг профил.');
      link.linked_identity = identity.email;
      // The prefix increment returns the raised number: an account at version 1 answers 2.
      return {google_linked: true, user_id: link.id, session_version: ++link.session_version};
    }
    if (known) return sessions.begin(known);
    // A matching e-mail alone does not sign in. The seeded Мария has the address but no linked
    // identity, so she gets this step instead of a session.
    if (accounts.find('email', identity.email)) return {step: 'google_existing_account'};
    // Nobody has this identity or address yet, as with Елена, so a registration flow opens with
    // the e-mail already marked as proven.
    const flow = flows.open({email: identity.email, emailProven: true, linkedIdentity: identity.email});
    return step(flow, 'google_registration', {
      email: identity.email,
      first_name: identity.first_name,
      last_name: identity.last_name,
      email_proof: 'google',
      registration_available: true,
    });
  });

  server.get(`${base}/link/status`, async (request): Promise<AccountLinkStatus> => {
    const account = sessions.require(request);
    const linked = account.linked_identity !== null;
    // A password is required because link/start asks for it; an account without one could not get
    // past that check.
    return {linked, can_link: !linked && account.password !== null && account.kind === 'full'};
  });

  server.post(`${base}/link/start`, async (request): Promise<BrowserSignInStart> => {
    const account = sessions.require(request);
    // A missing password reads as empty text, and an account without a stored hash never matches,
    // so both end in the same 422.
    if (!passwordMatches(account, new Fields(request.body).secret('password'))) {
      throw new Refusal(422, 'Паролата не е вярна. Опитай отново.');
    }
    return {...begin(account), intent: 'link'};
  });
}

function consentPage(ticket: string): string {
  // Relative, so it resolves from the browser route to the choice route beside it. The ticket is
  // inserted unescaped; the caller has already found it among those issued by token, which uses
  // letters, digits, hyphen and underscore.
  const choice = (email: string) => `choice?ticket=${ticket}&email=${encodeURIComponent(email)}`;
  const people = IDENTITIES.map(
    ({email, first_name, last_name, note}) =>
      `<a href="${choice(email)}"><b>${first_name} ${last_name}</b><span>${email}</span><small>${note}</small></a>`,
  );
  return `<!doctype html>
<html lang="bg">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Избор на акаунт (симулация)</title>
<style>
  :root { color-scheme: light dark; font: 16px/1.45 system-ui, sans-serif }
  body { max-width: 26rem; margin: 12vh auto; padding: 0 1.25rem }
  h1 { font-size: 1.4rem; margin: 0 0 .25rem }
  p { opacity: .7; margin: 0 0 1.5rem }
  a { display: grid; gap: .1rem; padding: .9rem 1rem; margin-bottom: .6rem; border: 1px solid #8886; border-radius: .9rem;
    color: inherit; text-decoration: none }
  a:hover, a:focus-visible { border-color: currentColor }
  span, small { opacity: .7 }
</style>
<h1>Избери акаунт</h1>
<p>Местната услуга показва тази страница на мястото на истинската.</p>
${people.join('\n')}
<a href="${choice('')}">Отказ</a>
</html>
`;
}

/*
 * Issues and checks the tokens that keep passengers signed in. Each sign-in is one Session object,
 * which both token maps point to: an access token finds it for 15 minutes, and a refresh token
 * finds it once, to be exchanged for a new pair. Renewal keeps the same object, so ending a
 * session can find all its access tokens by identity. Accounts are looked up again at each use, so
 * tokens of a removed account stop working.
 */
import {randomBytes} from 'node:crypto';
import type {FastifyRequest} from 'fastify';
import type {SessionGrant} from '../../shared/records.ts';
import {Refusal} from '../refusal.ts';
import {type Accounts, type PassengerAccount, userRecord} from './accounts.ts';

const ACCESS_LIFE = 15 * 60_000; // ms

export interface Session {
  accountId: string;
  refreshToken: string;
}

/** 32 random bytes in the 43 characters that every opaque token of the interface has. */
export const token = () => randomBytes(32).toString('base64url');

/** Signed-in sessions: short access tokens, and refresh tokens that work once. */
export class Sessions {
  readonly #accounts: Accounts;
  readonly #onEnd: (session: Session) => void;
  readonly #access = new Map<string, {session: Session; expiresAt: number}>();
  readonly #refresh = new Map<string, Session>();

  constructor(accounts: Accounts, onEnd: (session: Session) => void) {
    this.#accounts = accounts;
    this.#onEnd = onEnd;
  }

  begin(account: PassengerAccount): SessionGrant {
    // The empty refresh token is a placeholder that #issue overwrites before the session is
    // stored.
    const grant = this.#issue({accountId: account.id, refreshToken: ''}, account);
    if (account.kind === 'full') return grant;
    return {
      ...grant,
      auth_mode: account.kind === 'guest' ? 'guest' : 'local_password',
      verification: {phone_verified: false, email_verified: false},
    };
  }

  renew(refreshToken: string): SessionGrant {
    const session = this.#refresh.get(refreshToken);
    const account = session && this.#accounts.get(session.accountId);
    if (!session || !account) throw new Refusal(401, 'Сесията е изтекла.');
    // Used up before the new pair is issued, so a repeated renewal gets 401. Earlier access tokens
    // stay valid until they expire.
    this.#refresh.delete(refreshToken);
    return this.#issue(session, account);
  }

  end(refreshToken: string, accountId: string): void {
    const session = this.#refresh.get(refreshToken);
    // An unknown token, or one of another account, is ignored without an error.
    if (session?.accountId !== accountId) return;
    this.#refresh.delete(refreshToken);
    // After renewals several access tokens may lead to one session, so the whole map is searched.
    // Deleting from a Map while iterating over it is allowed.
    for (const [access, held] of this.#access) if (held.session === session) this.#access.delete(access);
    this.#onEnd(session);
  }

  /** Signs the account out everywhere. */
  endAll(accountId: string): void {
    for (const [refreshToken, session] of this.#refresh)
      if (session.accountId === accountId) this.end(refreshToken, accountId);
  }

  find(accessToken: string): Session | null {
    const held = this.#access.get(accessToken);
    if (!held) return null;
    if (held.expiresAt > Date.now()) return held.session;
    this.#access.delete(accessToken);
    return null;
  }

  /** The signed-in passenger of a request, or none when it carries no bearer token. */
  account(request: FastifyRequest): PassengerAccount | null {
    const bearer = /^Bearer (\S+)$/.exec(request.headers.authorization ?? '')?.[1];
    if (!bearer) return null;
    const session = this.find(bearer);
    const account = session && this.#accounts.get(session.accountId);
    // A token that is present but invalid is refused rather than treated as signed out, which
    // tells the client to renew.
    if (!account) throw new Refusal(401, 'Влез отново.');
    return account;
  }

  require(request: FastifyRequest): PassengerAccount {
    const account = this.account(request);
    if (!account) throw new Refusal(401, 'Влез, за да продължиш.');
    return account;
  }

  expireAccess(): void {
    // Refresh tokens stay, so clients can still obtain a new pair.
    this.#access.clear();
  }

  #issue(session: Session, account: PassengerAccount): SessionGrant {
    const grant = {access_token: token(), refresh_token: token(), user: userRecord(account)};
    // Keeps the session's own token equal to its key in #refresh, which end needs to find it.
    session.refreshToken = grant.refresh_token;
    this.#refresh.set(grant.refresh_token, session);
    this.#access.set(grant.access_token, {session, expiresAt: Date.now() + ACCESS_LIFE});
    return grant;
  }
}

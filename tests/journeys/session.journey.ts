/*
 * Tests the session and the live connection beneath the screens, by running a second API client
 * and socket inside the page. The helpers keep these on the page's global object, so later calls
 * into the page can find them, and a reload loses them. Tokens are made to expire and refreshes to
 * fail through `control`; the journeys then compare stored tokens, logouts and refresh requests.
 * The last one drives the socket through several kinds of loss on a clock of its own.
 */
import type {BrowserContext, Page} from '@playwright/test';
import type {ApiClient} from '../../shared/lib/api-client.ts';
import type {LiveSocket} from '../../shared/lib/live-socket.ts';
import {expect, test} from './service.ts';

/** What the journey keeps on its pages: a client and a live line beside the shell's own. */
interface Kept extends PageNames {
  journeyApi: ApiClient;
  journeyLine: LiveSocket;
  /**
   * Counts how often the client declared the session over; it should reach 1 at most, however many
   * requests fail.
   */
  journeyLogouts: number;
  journeyHeard: string[];
}

/**
 * Must be called after the page has been opened, since a navigation clears the globals. The client
 * shares the app's stored session but has its own logout handler, so a logout is counted here.
 */
async function withClient(page: Page) {
  await page.evaluate(() => {
    const kept = globalThis as unknown as Kept;
    kept.journeyLogouts = 0;
    kept.journeyApi = kept.createApi('passenger');
    kept.journeyApi.onLogout = () => kept.journeyLogouts++;
  });
  return page;
}

/** Five requests at once; answers what each came to. */
const burst = (page: Page) =>
  page.evaluate(async () => {
    const {journeyApi} = globalThis as unknown as Kept;
    const asks = Array.from({length: 5}, () => journeyApi.get('/api/me'));
    // Waits for all five, so a rejected request shows up as its own entry and does not hide the
    // rest.
    return (await Promise.allSettled(asks)).map(({status}) => status);
  });

const session = (page: Page) =>
  page.evaluate(() => {
    const {journeyApi, journeyLogouts} = globalThis as unknown as Kept;
    return {identity: journeyApi.sessionIdentity, refresh: journeyApi.refreshToken, logouts: journeyLogouts};
  });

/**
 * Listens on the context and so covers all its tabs, but only from this call on. The caller gets
 * the object and not the number, because the count goes on growing afterwards.
 */
function countRefreshes(context: BrowserContext) {
  const seen = {refreshes: 0};
  context.on('request', request => {
    if (request.url().endsWith('/api/auth/refresh')) seen.refreshes++;
  });
  return seen;
}

test('two tabs whose tokens run out at once refresh them once, and nobody is signed out', async ({
  page,
  context,
  signIn,
  control,
}) => {
  const {refresh_token: first} = await signIn(page);
  await page.goto('/');
  // The stored session was prepared for the first page only. The second tab finds it in the shared
  // localStorage, so it has to be opened after the first has loaded.
  const other = await context.newPage();
  await other.goto('/');
  const tabs = [await withClient(page), await withClient(other)];

  const seen = countRefreshes(context);
  control.expireAccess();
  // Two tabs with five requests each make ten, all meeting an expired token at once. All must
  // succeed on a single refresh, so the tabs have to wait for each other too.
  expect((await Promise.all(tabs.map(burst))).flat()).toEqual(Array(10).fill('fulfilled'));
  expect(seen.refreshes).toBe(1);

  const [mine, theirs] = await Promise.all(tabs.map(session));
  expect(mine).toEqual(theirs);
  expect(mine).toMatchObject({identity: 'journey', logouts: 0});
  // A changed refresh token shows that the session was really renewed and that both tabs hold the
  // new one.
  expect(mine?.refresh).not.toBe(first);
});

test('a refresh that fails keeps the session, one that is refused ends it', async ({page, signIn, control}) => {
  await signIn(page);
  await page.route('**/app.js*', route => route.abort()); // its requests would meet the refusal first
  await page.goto('/');
  await withClient(page);
  // Turns a rejection into its message, so the journey can compare the words the passenger would
  // be given.
  const ask = () =>
    page.evaluate(() => (globalThis as unknown as Kept).journeyApi.get('/api/me').catch(({message}) => message));

  control.expireAccess();
  // Status 500 says nothing about the session, so it counts as a broken connection and the tokens
  // stay. Status 403 further down is a refusal, and that clears them and reports one logout.
  control.fault({path: '/api/auth/refresh', kind: 'refuse', status: 500});
  expect(await ask()).toBe('Връзката е прекъсната. Опитайте отново.');
  expect(await session(page)).toMatchObject({identity: 'journey', logouts: 0});

  control.clearFaults();
  control.fault({path: '/api/auth/refresh', kind: 'refuse', status: 403});
  expect(await ask()).toBe('Сесията е изтекла.');
  expect(await session(page)).toEqual({identity: null, refresh: null, logouts: 1});
});

test('a session that the server has ended is over in every tab, and no ride of it is remembered', async ({
  page,
  context,
  signIn,
  control,
}) => {
  await signIn(page);
  await page.goto('/');
  const other = await context.newPage();
  await other.goto('/');
  for (const tab of [page, other]) await expect(tab.locator('#s-home')).toBeVisible();
  // Leaves a trace of a ride under way, so that the last check has something to find if the
  // clean-up forgets it.
  await other.evaluate(() => localStorage.setItem('kx_passenger_under_way', String(Date.now())));

  control.fault({path: '/api/auth/refresh', kind: 'refuse', status: 401});
  control.expireAccess();
  // Both waits are set up before the request that causes the reloads, or a fast one would be
  // missed.
  const reloads = [page, other].map(tab => tab.waitForEvent('domcontentloaded'));
  // This goes through the app's own client, because its logout is what reloads the page. `void`
  // keeps the call from waiting for an answer that the reload would cut off.
  await page.evaluate(() => void (globalThis as unknown as Kept).api?.get('/api/me').catch(() => {}));
  await Promise.all(reloads);
  for (const tab of [page, other]) await expect(tab.locator('#s-login')).toBeVisible();
  const left = await other.evaluate(() => Object.keys(localStorage));
  expect(left.filter(key => /refresh|under_way/.test(key))).toEqual([]);
});

test('an answer that breaks off half-way is not taken for an empty one', async ({page, signIn, control}) => {
  await signIn(page);
  await page.goto('/');
  await withClient(page);
  // The body stops before its end. Read as empty, it would tell the passenger that there is no
  // ride, so the client must reject it.
  control.fault({path: '/api/rides/active', kind: 'cut'});
  const answer = page.evaluate(() => (globalThis as unknown as Kept).journeyApi.get('/api/rides/active'));
  await expect(answer).rejects.toThrow('Връзката е прекъсната. Опитайте отново.');
});

test('the live line comes back after every loss and follows its ride again', async ({page, signIn, control, phone}) => {
  await signIn(page);
  const ride = control.order({phone, hold: true});
  await page.route('**/app.js*', route => route.abort()); // its screens would draw every frame of the clock below
  // Installed before the page opens, so the socket's timers run on this clock and waits for a new
  // attempt can be skipped.
  await page.clock.install();
  await page.goto('/');
  await withClient(page);
  const seen = countRefreshes(page.context());
  await page.evaluate(id => {
    const kept = globalThis as unknown as Kept;
    kept.journeyHeard = [];
    kept.journeyLine = kept.createWs(kept.journeyApi, event => {
      // The ticket id serves as the word sent, which makes each message recognisable in the list.
      if (event.type === 'support_update') kept.journeyHeard.push(event.ticket_id);
    });
    // The ride is named before there is a connection, so the client has to remember it and ask
    // again after each reconnect.
    kept.journeyLine.subscribeRide(id);
    kept.journeyLine.connect();
  }, ride.id);

  /** Says something to whoever follows the ride until the page has heard it, while the page's clock runs ahead. */
  const hears = (word: string, seconds: number) =>
    expect
      .poll(
        async () => {
          // Each attempt moves the page's clock first and then sends the word again, since a word
          // sent while the line is down is lost. One word may therefore be heard more than once.
          await page.clock.runFor(seconds * 1000);
          control.send({ride_id: ride.id, event: {type: 'support_update', ticket_id: word}});
          return page.evaluate(() => (globalThis as unknown as Kept).journeyHeard);
        },
        {message: word, timeout: 15_000},
      )
      .toContain(word);
  const connected = () => page.evaluate(() => (globalThis as unknown as Kept).journeyLine.connected);

  await hears('first', 0);

  control.expireAccess();
  control.closeSockets({code: 4001});
  // The loss has to be seen before the next word is sent; otherwise the old line could still carry
  // it and prove nothing.
  await expect.poll(connected).toBe(false);
  await hears('after a refused token', 1);
  // One refresh must be enough for the line to return with a new token.
  expect(seen.refreshes).toBe(1);

  control.closeSockets({code: 1012});
  await expect.poll(connected).toBe(false);
  await hears('after a restart of the server', 1);

  control.hangHandshakes({hang: true});
  control.closeSockets({code: 1012});
  await expect.poll(connected).toBe(false);
  // Three seconds on the page's clock with handshakes hanging must not count as connected. After
  // they are freed, each try runs the clock on by five, so the client gets past the attempt that
  // hung.
  await page.clock.runFor(3_000);
  expect(await connected()).toBe(false);
  control.hangHandshakes({hang: false});
  await hears('after a handshake that hung', 5);

  // Words heard so far are left out of the comparison. The repeated event comes before 'last', so
  // once 'last' is heard, a repeat that was let through would stand among the new words and fail
  // the check.
  const before = await page.evaluate(() => (globalThis as unknown as Kept).journeyHeard.length);
  control.repeatEvent();
  await hears('last', 0);
  const heard = await page.evaluate(() => (globalThis as unknown as Kept).journeyHeard);
  expect(heard.slice(before).filter(word => word !== 'last')).toEqual([]);
});

/*
 * Runs the whole service on a real port and talks to it as clients do, over HTTP and WebSocket.
 * Each test gets a new service and a new client directory, so rides, sessions and faults do not
 * leak from one test to the next. `call` and `identity` send requests, `follow` collects live
 * events, and `service.control` puts the service into a wanted state or changes its pace. Codes
 * that a person would get by message are read from the printed lines. What happens with a delay is
 * polled for, not expected at once.
 */
import {mkdtempSync, rmSync, writeFileSync} from 'node:fs';
import {tmpdir} from 'node:os';
import {join} from 'node:path';
import {afterEach, beforeEach, expect, test} from 'vitest';
import {WebSocket} from 'ws';
import type {
  CostCenterOptions,
  Estimate,
  LiveEvent,
  NavigationSnapshot,
  RideRecord,
  SessionGrant,
  StepAnswer,
} from '../shared/records.ts';
import {createCity} from './city/living-city.ts';
import {PASSENGERS, PASSWORD} from './demonstration.ts';
import type {Fault} from './faults.ts';
import {type RunningService, startService} from './main.ts';

/**
 * The city is made once and handed to the service of each test; everything else is made anew.
 */
const city = createCity();
let service: RunningService;
let printed: string[];
let client: string;

// The directory holds just enough of a client to be served, and the version in it is the one that
// the test of static files asks for. Port 0 lets the system pick a free port, so runs do not
// collide.
beforeEach(async () => {
  client = mkdtempSync(join(tmpdir(), 'client-'));
  writeFileSync(join(client, 'index.html'), '<!doctype html><title>client</title>');
  writeFileSync(join(client, 'app.js'), '');
  writeFileSync(join(client, 'version.json'), '{"version":"0123456789abcdef0123"}');
  printed = [];
  service = await startService({client, port: 0, city, speed: 1, control: true, print: line => printed.push(line)});
});

afterEach(async () => {
  // The service is closed first, so that it no longer serves from the directory when that is
  // removed.
  await service.close();
  rmSync(client, {recursive: true});
});

async function call<T>(method: string, path: string, body?: unknown, token?: string) {
  const answer = await fetch(service.address + path, {
    method,
    headers: {'Content-Type': 'application/json', ...(token && {Authorization: `Bearer ${token}`})},
    ...(body !== undefined && {body: JSON.stringify(body)}),
  });
  // An empty body becomes null, and any other text has to be JSON. Pages and deliberately broken
  // answers would make this throw, so the tests that expect those use `fetch` themselves.
  const text = await answer.text();
  return {status: answer.status, headers: answer.headers, body: (text ? JSON.parse(text) : null) as T};
}

const identity = <T = StepAnswer & SessionGrant>(path: string, body: unknown) =>
  call<T>('POST', `/api/auth/passenger${path}`, body);
/**
 * Takes the newest code, as one address can get several. The space after the address keeps a
 * longer one with the same beginning from matching. The line has the form `code <address>
 * <digits>`, so the code is the third word.
 */
const codeFor = (to: string) => printed.findLast(line => line.startsWith(`code ${to} `))?.split(' ')[2];

const TRIP = {
  pickup: {lat: 42.1437, lng: 24.7496, address: 'площад „Централен“ 1'},
  dropoff: {lat: 42.1346, lng: 24.7413, address: 'Централна гара'},
  stops: [],
  category: 'standard',
  scheduled_for: null,
};
/**
 * The fixed request id makes repeated orders count as the same one. A test that wants a second,
 * separate order has to set another id.
 */
const ORDER = {...TRIP, note: '', payment_method: 'cash', client_request_id: 'one-order'};

test('a refresh token works once, and what it gives goes on working', async () => {
  const first = service.control.signIn({});
  service.control.expireAccess();
  expect((await call('GET', '/api/me', undefined, first.access_token)).status).toBe(401);

  // This always sends the first refresh token, so the second call is a repeat of a token that is
  // already spent, not the next link in the chain.
  const refresh = () => call<SessionGrant>('POST', '/api/auth/refresh', {refresh_token: first.refresh_token});
  const second = await refresh();
  expect(second.body.user.id).toBe(first.user.id);
  expect((await call('GET', '/api/me', undefined, second.body.access_token)).status).toBe(200);
  expect((await refresh()).status).toBe(401);
});

test('signing out ends the session and its sockets', async () => {
  const {access_token, refresh_token} = service.control.signIn({});
  // The socket has to be open before the sign-out, otherwise there would be nothing for it to
  // close.
  const {closed} = await follow(access_token);
  await call('POST', '/api/auth/logout', {refresh_token, push_endpoint: null}, access_token);
  expect(await closed).toBe(4001);
  expect((await call('GET', '/api/me', undefined, access_token)).status).toBe(401);
  expect((await call('POST', '/api/auth/refresh', {refresh_token})).status).toBe(401);
});

test('a new number registers through both codes and signs in with its password afterwards', async () => {
  const phone = '+359888123456';
  // The number is typed in its national form with spaces. The code is later looked up under the
  // international form, which shows that the service brings both to one.
  const start = await identity('/start', {phone: '0888 123 456'});
  expect(start.body).toMatchObject({step: 'registration', flow_token: expect.stringMatching(/^[\w-]{43}$/)});
  const {flow_token} = start.body;

  const {legal} = (await call<{legal: Record<string, string>}>('GET', '/api/auth/passenger/config')).body;
  const form = {
    flow_token,
    first_name: 'Нела',
    last_name: 'Ганева',
    email: 'nela@example.com',
    password: 'dalga parola',
    accepted_terms: true,
    acknowledged_privacy: true,
    terms_version: legal['terms_version'],
    privacy_version: legal['privacy_version'],
  };
  // The refused attempt must not end the flow, because the next call registers with the same
  // `flow_token`.
  expect((await identity('/register', {...form, terms_version: 'old'})).body).toMatchObject({
    code: 'AUTH_LEGAL_CHANGED',
  });
  const sms = await identity('/register', form);
  expect(sms.body).toMatchObject({step: 'phone_verification', delivery_status: 'queued'});
  // The code must not be in the answer itself; it is found only among the printed lines.
  expect(sms.body.dev_code).toBeUndefined();
  // A badly formed code is refused without using up the flow, so the right code still works on the
  // next line.
  expect((await identity('/phone/verify', {flow_token, code: '12345x'})).status).toBe(422);
  expect((await identity('/phone/verify', {flow_token, code: codeFor(phone)})).body.step).toBe('email_verification');
  const grant = await identity('/email/verify', {flow_token, code: codeFor('nela@example.com')});
  expect(grant.body.user).toMatchObject({role: 'passenger', first_name: 'Нела', phone});
  // The flow ends with the grant. What counts here is the spent flow, not the wrong code.
  expect((await identity('/email/verify', {flow_token, code: '000000'})).body).toMatchObject({
    code: 'AUTH_FLOW_EXPIRED',
  });

  // The same number now leads to the password, since the account exists.
  const again = await identity('/start', {phone});
  expect(again.body.step).toBe('password');
  const login = {flow_token: again.body.flow_token, password: 'dalga parola'};
  expect((await identity('/login', login)).body.user.id).toBe(grant.body.user.id);
});

test('a forgotten password is replaced after both codes', async () => {
  // One `flow_token` carries the whole recovery: first the code sent to the phone, then the one
  // sent to the email address, then the new password. The last step signs the passenger in at
  // once.
  const {flow_token} = (await identity('/start', {phone: PASSENGERS.private})).body;
  await identity('/recovery', {flow_token});
  await identity('/phone/verify', {flow_token, code: codeFor(PASSENGERS.private)});
  const reset = await identity('/email/verify', {flow_token, code: codeFor('maria.petrova@example.com')});
  expect(reset.body.step).toBe('reset_password');
  expect((await identity('/reset-password', {flow_token, password: 'nova parola'})).body.access_token).toBeTruthy();

  // The finished flow cannot be used for a sign-in, so a new one is started. It outlives the
  // refused old password and then accepts the new one.
  const next = (await identity('/start', {phone: PASSENGERS.private})).body.flow_token;
  expect((await identity('/login', {flow_token: next, password: PASSWORD})).status).toBe(422);
  expect((await identity('/login', {flow_token: next, password: 'nova parola'})).status).toBe(200);
});

// Three outcomes of the same sign-in: the first address gets a session at once, the second belongs
// to an account that needs another step, and the third has to register, with its email address
// already proven.
test.each([
  ['ivan.georgiev@example.com', {user: {first_name: 'Иван'}}],
  ['maria.petrova@example.com', {step: 'google_existing_account'}],
  ['elena.koleva@example.com', {step: 'google_registration', email_proof: 'google'}],
])('the browser sign-in as %s comes back with the right answer', async (email, expected) => {
  const start = await identity<{authorization_url: string; browser_ticket: string}>('/google/start', {mode: 'web'});
  const page = await (await fetch(service.address + start.body.authorization_url)).text();
  // The page has one link for each account. `encodeURIComponent` is needed because the address
  // stands in the link in that form, with `%40` for the at sign. The link is relative, so the next
  // line puts the path before it.
  const choice = page.match(new RegExp(`href="(choice[^"]*${encodeURIComponent(email)})"`))?.[1];
  // With `manual`, fetch does not follow the redirect, and the `location` header with the token
  // can be read.
  const back = await fetch(`${service.address}/api/auth/passenger/google/${choice}`, {redirect: 'manual'});
  // The token comes after the `#`, a part of the address that browsers do not send to a server.
  const completion_token = back.headers.get('location')?.match(/^\/#google_complete=([\w-]{43})$/)?.[1];
  expect((await identity('/google/complete', {completion_token})).body).toMatchObject(expected);
  // The completion token works once; the same one is refused the second time.
  expect((await identity('/google/complete', {completion_token})).body).toMatchObject({code: 'GOOGLE_FLOW_EXPIRED'});
});

test('an order sent again after its answer was lost makes one ride', async () => {
  const {access_token} = service.control.signIn({});
  service.control.fault({path: '/api/rides', method: 'POST', kind: 'lose', times: 1});
  // The service takes the order, but the connection ends without an answer, so `fetch` rejects as
  // it would on a bad network.
  await expect(call('POST', '/api/rides', ORDER, access_token)).rejects.toThrow();
  const again = await call<RideRecord>('POST', '/api/rides', ORDER, access_token);
  const once = await call<RideRecord>('POST', '/api/rides', ORDER, access_token);
  expect(once.body.id).toBe(again.body.id);
  const rides = (await call<RideRecord[]>('GET', '/api/rides', undefined, access_token)).body;
  // Only searching rides are counted, so finished ones in the passenger's list do not matter.
  expect(rides.filter(({status}) => status === 'searching')).toHaveLength(1);
  // A new request id makes it a different order, which is refused while the first ride is still
  // searching.
  const other = {...ORDER, client_request_id: 'another'};
  expect((await call('POST', '/api/rides', other, access_token)).status).toBe(409);
});

test('a ride goes from its search to its receipt, and its followers hear of every phase', async () => {
  const {access_token} = service.control.signIn({});
  const estimate = (await call<Estimate>('POST', '/api/rides/estimate', TRIP, access_token)).body;
  const ride = (await call<RideRecord>('POST', '/api/rides', ORDER, access_token)).body;
  // The ride is followed before the clock is sped up; otherwise the first phases could pass
  // unheard.
  const {events, socket} = await follow(access_token, ride.id);
  service.control.speed({speed: 400});
  await expect.poll(() => statuses(events), {timeout: 9000}).toContain('completed');
  socket.close();

  expect(statuses(events)).toEqual(['assigned', 'waiting', 'in_progress', 'completed']);
  const versions = events.flatMap(event => (event.type === 'ride_update' ? [event.ride.version ?? 0] : []));
  // The right side has no duplicates and is sorted, so the two are equal only if each update has a
  // higher version than the one before.
  expect(versions).toEqual([...new Set(versions)].sort((one, other) => one - other));
  const done = (await call<RideRecord>('GET', `/api/rides/${ride.id}`, undefined, access_token)).body;
  // The final price may lie a fifth outside the estimate on either side: for an estimate of 5 to 6
  // it has to be between 4 and 7.2.
  expect(done.price?.final).toBeGreaterThan((estimate.price_min ?? 0) * 0.8);
  expect(done.price?.final).toBeLessThan((estimate.price_max ?? 0) * 1.2);
  const receipt = await call('GET', `/api/rides/${ride.id}/receipt`, undefined, access_token);
  expect(receipt.body).toMatchObject({ride_number: ride.ride_number, net_charged: done.price?.final});
  expect((await call('GET', '/api/rides/active', undefined, access_token)).body).toBeNull();
});

// The two words are names of methods of `service.control`, called as `service.control[way]`, so
// both ways of making a ride go through the same checks.
test.each(['order', 'drive'] as const)(
  'the phone of a stopped car (%s) tells so, and one without a speed tells none',
  async way => {
    const {access_token} = service.control.signIn({});
    const ride = service.control[way]({status: 'assigned'});
    service.control.ride({id: ride.id, progress: 0.5});
    const {events, socket} = await follow(access_token, ride.id);
    const speeds = () => events.flatMap(event => (event.type === 'driver_position' ? [event.speed] : []));
    service.control.speed({speed: 0});
    // Only the last speed counts, because positions from before the stop may have arrived already.
    await expect.poll(() => speeds().at(-1), {timeout: 9000}).toBe(0);
    service.control.ride({id: ride.id, speedless: true});
    // Null and 0 mean different things: null says that the phone gave no speed, 0 says that the
    // car stands. The snapshot has to keep this difference as well.
    await expect.poll(() => speeds().at(-1), {timeout: 9000}).toBeNull();
    socket.close();
    const {body} = await call<NavigationSnapshot>('GET', `/api/rides/${ride.id}/navigation`, undefined, access_token);
    expect(body.position?.speed).toBeNull();
  },
);

test('a planned order waits for its time beside a live ride', async () => {
  const {access_token} = service.control.signIn({});
  const scheduled_for = new Date(Date.now() + 3_600_000).toISOString();
  const planned = await call<RideRecord>('POST', '/api/rides', {...ORDER, scheduled_for}, access_token);
  expect(planned.body).toMatchObject({status: 'searching', scheduled_pending: true, scheduled_for});
  const active = async () => (await call<RideRecord | null>('GET', '/api/rides/active', undefined, access_token)).body;
  // A planned order does not count as active while it is pending, although its status is already
  // `searching`. Once the control starts the search, the same ride becomes the active one.
  expect(await active()).toBeNull();
  service.control.ride({id: planned.body.id, status: 'searching'});
  expect(await active()).toMatchObject({id: planned.body.id, scheduled_pending: false});
});

test('a cancelled ride cannot be moved on', () => {
  const {id} = service.control.order({status: 'cancelled'});
  // The control throws directly in this process, so the call is wrapped in a function for
  // `toThrow` to catch it.
  expect(() => service.control.ride({id, status: 'assigned'})).toThrow('cannot become');
});

test('fixes and the navigation snapshot name the same assignment, near the start of the way ahead', async () => {
  const {access_token} = service.control.signIn({});
  const ride = service.control.order({status: 'assigned', hold: true});
  const {events, socket} = await follow(access_token, ride.id);
  service.control.ride({id: ride.id, progress: 0.5});
  // One position is enough. The socket is closed afterwards, and the checks below work on what has
  // been collected.
  await expect.poll(() => events.some(({type}) => type === 'driver_position')).toBe(true);
  socket.close();

  const assignment = {driver_id: ride.driver?.id, assigned_at: ride.times.assigned_at};
  expect(events.find(({type}) => type === 'driver_position')).toMatchObject({ride_id: ride.id, ...assignment});
  const path = `/api/rides/${ride.id}/navigation`;
  const {body} = await call<Record<string, unknown>>('GET', path, undefined, access_token);
  expect(body).toMatchObject({ride_id: ride.id, status: 'assigned', assignment});
  const {geometry} = body['route'] as {geometry: [number, number][]};
  // Four digits allow a difference below 0.00005 degrees, about 5.5 m of latitude. The route
  // therefore has to begin where the car is now, not where its drive began.
  expect(geometry[0]?.[0]).toBeCloseTo((body['position'] as {lat: number}).lat, 4);
});

test('a destination changed from an old version of the route is refused', async () => {
  const {access_token} = service.control.signIn({});
  const {id} = service.control.order({status: 'in_progress'});
  // The same body is sent twice. The first change raises the version of the route, so the second
  // one, still expecting version 1, comes too late.
  const change = {expected_version: 1, dropoff: {lat: 42.1486, lng: 24.7526, address: 'Старият град'}, reason: ''};
  const path = `/api/rides/${id}/address`;
  expect((await call('POST', path, change, access_token)).body).toMatchObject({new_estimate: {currency: 'EUR'}});
  expect((await call('POST', path, change, access_token)).body).toMatchObject({code: 'ADDRESS_VERSION_CHANGED'});
});

test('a corporate order holds the budget, spends its voucher once and needs the seen cost centre', async () => {
  const {access_token} = service.control.signIn({phone: PASSENGERS.corporate});
  const centers = await call<{items: {id: string; version: number}[]; has_more: boolean}>(
    'GET',
    '/api/corporate/cost-centers?page=1',
    undefined,
    access_token,
  );
  expect(centers.body.has_more).toBe(true);
  const center = centers.body.items[0];
  const order = {
    ...ORDER,
    payment_method: 'corporate',
    corporate_voucher_code: 'TQ-PLOVDIV-1',
    corporate_cost_center: center,
  };
  // Only the version differs. The refusal must spend neither the voucher nor the request id,
  // because the real order below uses both again.
  const stale = {...order, corporate_cost_center: {...center, version: 7}};
  expect((await call('POST', '/api/rides', stale, access_token)).status).toBe(409);
  const ride = await call<RideRecord>('POST', '/api/rides', order, access_token);
  expect(ride.status).toBe(200);
  const budget = () => call<{reserved_minor: number}>('GET', '/api/corporate/budget', undefined, access_token);
  expect((await budget()).body.reserved_minor).toBeGreaterThan(0);
  // Cancelling gives the reserved money back but not the voucher, which is still refused as used
  // at the end.
  await call('POST', `/api/rides/${ride.body.id}/cancel`, {}, access_token);
  expect((await budget()).body.reserved_minor).toBe(0);
  const voucher = {code: 'TQ-PLOVDIV-1', service_at: null};
  expect((await call('POST', '/api/corporate/vouchers/validate', voucher, access_token)).status).toBe(422);
});

test('nobody reads, follows or changes the ride of another passenger', async () => {
  // The control makes the ride for its usual passenger, while the token on the next line belongs
  // to another one.
  const ride = service.control.order({status: 'assigned', hold: true});
  const {access_token} = service.control.signIn({phone: PASSENGERS.corporate});
  for (const [method, path] of [
    ['GET', ''],
    ['GET', '/navigation'],
    ['GET', '/messages'],
    ['POST', '/cancel'],
    ['POST', '/share'],
  ]) {
    const answer = await call(
      method ?? '',
      `/api/rides/${ride.id}${path}`,
      method === 'POST' ? {} : undefined,
      access_token,
    );
    // The answer is 404, as for a ride that does not exist, so a stranger does not learn that the
    // id is real. The second argument names the failing case, since all of them share this line.
    expect(answer.status, `${method} ${path}`).toBe(404);
  }
  const {events, socket} = await follow(access_token, ride.id);
  service.control.say({id: ride.id, body: 'Идвам'});
  // That nothing arrives cannot be polled for, so the test gives a wrongly sent event a moment to
  // come in before it looks.
  await new Promise(resolve => setTimeout(resolve, 100));
  socket.close();
  expect(events).toEqual([]);
});

test('no message on a socket ends the service', async () => {
  const {access_token} = service.control.signIn({});
  const ride = service.control.order({status: 'assigned', hold: true});
  const {events, socket} = await follow(access_token);
  const long = 'r'.repeat(5000);
  // In turn: no JSON at all, JSON that is no object, an array, a type that is no string, and a
  // ride id of 5000 characters.
  for (const message of ['', 'null', '[]', '{"type":7}', JSON.stringify({type: 'subscribe_ride', ride_id: long})]) {
    socket.send(message);
  }
  // The proper request goes over the same socket, so its events show that both the connection and
  // the service outlived the messages before it.
  socket.send(JSON.stringify({type: 'subscribe_ride', ride_id: ride.id}));
  await expect.poll(() => events.length, {timeout: 5000}).toBeGreaterThan(0); // fixes of the car
  socket.close();
});

test('a shared link shows the ride until it is revoked, and another sharing makes a new one', async () => {
  const {access_token} = service.control.signIn({});
  const {id} = service.control.order({status: 'assigned', hold: true});
  const share = async () => (await call<{url: string}>('POST', `/api/rides/${id}/share`, {}, access_token)).body.url;
  const opened = async (url: string) => (await fetch(service.address + url)).status;
  const first = await share();
  // The parts of the array run from left to right: the link is opened first, then sharing again
  // returns the same link.
  expect([await opened(first), await share()]).toEqual([200, first]);
  await call('DELETE', `/api/rides/${id}/share`, undefined, access_token);
  const second = await share();
  // Revoking ends the old key for good. The new sharing does not bring it back, and only the new
  // link opens.
  expect([await opened(first), await opened(second)]).toEqual([404, 200]);
});

test('what is sent again after a lost answer is stored once', async () => {
  const {access_token} = service.control.signIn({});
  const {id} = service.control.order({status: 'completed'});
  const post = <T>(path: string, body: unknown) => call<T>('POST', path, body, access_token);

  const tickets = '/api/support/tickets';
  const report = {ride_id: id, message: 'Забравих си шапката.', client_request_id: 'one'};
  const opened = await post<{ticket: {id: string}}>(tickets, report);
  // The whole answers are compared, so the repeat has to return the stored ticket with the same
  // id, not a similar new one.
  expect((await post(tickets, report)).body).toEqual(opened.body);
  const reply = {message: 'Синя е.', visibility: 'public', client_message_id: 'two'};
  const replies = `${tickets}/${opened.body.ticket.id}/messages`;
  expect((await post(replies, reply)).body).toEqual((await post(replies, reply)).body);

  expect((await post(`/api/rides/${id}/rate`, {score: 4, tags: [], comment: ''})).status).toBe(200);
  // A rating carries no request id, so a repeat is refused with 409. The first score has to stay,
  // which the next lines check.
  expect((await post(`/api/rides/${id}/rate`, {score: 1, tags: [], comment: ''})).status).toBe(409);
  const rated = await call<RideRecord>('GET', `/api/rides/${id}`, undefined, access_token);
  expect(rated.body.passenger_rating?.score).toBe(4);
});

test('a browser gets the notifications of one account, until that one signs out', async () => {
  const [maria, kalin] = [service.control.signIn({}), service.control.signIn({phone: PASSENGERS.corporate})];
  const endpoint = 'https://push.example/one';
  const enrol = async ({access_token}: SessionGrant) =>
    (await call('POST', '/api/notifications/push/subscribe', {subscription: {endpoint}}, access_token)).status;
  // The calls run one after the other, and the order matters: the first account takes the
  // endpoint, and the second is refused while it is taken.
  expect([await enrol(maria), await enrol(kalin)]).toEqual([200, 409]);
  const {refresh_token, access_token} = maria;
  // Signing out names the endpoint, and that is what frees it for the other account.
  await call('POST', '/api/auth/logout', {refresh_token, push_endpoint: endpoint}, access_token);
  expect(await enrol(kalin)).toBe(200);
});

test('a deleted account is signed out everywhere and can register again', async () => {
  const {access_token, refresh_token} = service.control.signIn({});
  const {closed} = await follow(access_token);
  // A ride under way at the moment of the deletion must not stop it.
  service.control.order({status: 'assigned'});
  service.control.deleteAccount({phone: PASSENGERS.private});
  expect(await closed).toBe(4001);
  expect((await call('GET', '/api/me', undefined, access_token)).status).toBe(401);
  expect((await call('POST', '/api/auth/refresh', {refresh_token})).status).toBe(401);
  // The number is free again: the service asks for a registration and not for a password.
  expect((await identity('/start', {phone: PASSENGERS.private})).body.step).toBe('registration');
});

test('each kind of trouble reaches the client as it would in life, and ends with the reset', async () => {
  // The body is read as plain text, because a garbled answer is not valid JSON.
  const health = () =>
    fetch(`${service.address}/api/health`).then(async answer => [answer.status, await answer.text()]);
  const during = async (fault: Omit<Fault, 'path'>) => {
    // The star lets the fault match `/api/health`. With `times: 1` each fault is used up by its
    // own request and does not touch the next case.
    service.control.fault({path: '/api/hea*', times: 1, ...fault});
    return health();
  };
  expect(await during({kind: 'refuse', status: 503, code: 'BUSY'})).toEqual([503, expect.stringContaining('BUSY')]);
  expect(await during({kind: 'garble'})).toEqual([200, '{"broken":']);
  await expect(during({kind: 'cut'})).rejects.toThrow();
  await expect(during({kind: 'lose'})).rejects.toThrow();
  // This is not awaited, because the request gets no answer until the reset.
  const held = during({kind: 'hold'});
  // The third argument of `setTimeout` is the value that the promise gives, so `waits` wins the
  // race if the request is still open after 150 ms.
  expect(await Promise.race([held, new Promise(resolve => setTimeout(resolve, 150, 'waits'))])).toBe('waits');
  service.control.reset();
  // The reset lets the held request go on to its normal answer, and no fault is left for a new
  // one.
  expect((await held)[0]).toBe(200);
  expect((await health())[0]).toBe(200);
});

test('reasons and cost centres are for the staff that works with them', async () => {
  const passenger = service.control.signIn({phone: PASSENGERS.corporate});
  const dispatcher = service.control.signInStaff({role: 'dispatcher'}).access_token;
  const driver = service.control.signInStaff({role: 'driver'}).access_token;
  const read = <T>(path: string, token: string) => call<T>('GET', path, undefined, token);

  const options = `/api/admin/corporate/cost-center-options?passenger_id=${passenger.user.id}`;
  const {body} = await read<CostCenterOptions>(`${options}&page=1`, dispatcher);
  expect(body).toMatchObject({company_active: true, has_more: true});
  // The entry comes from the second page on purpose. Asking for it by its id has to find it
  // without any page being named, so that a chosen centre can be shown even if it is not on the
  // first page.
  const last = (await read<CostCenterOptions>(`${options}&page=2`, dispatcher)).body.items.at(-1);
  expect((await read<CostCenterOptions>(`${options}&selected_id=${last?.id}`, dispatcher)).body.items).toEqual([last]);
  expect((await read(options, passenger.access_token)).status).toBe(403);

  const reasons = '/api/driver/operation-reasons?context=decline&active=1&page=1';
  expect((await read(reasons, driver)).body).toMatchObject({items: expect.any(Array), has_more: true});
  // A member of staff with another role is refused too, so it is not enough to be no passenger.
  expect((await read(reasons, dispatcher)).status).toBe(403);
});

test('static files can be kept by a service worker, and unknown addresses answer in the agreed form', async () => {
  for (const path of ['/', '/?v=0123456789abcdef0123', '/index.html?v=0123456789abcdef0123']) {
    const page = await fetch(service.address + path);
    expect(page.status, path).toBe(200);
    expect(page.headers.get('content-type')).toContain('text/html');
    expect(page.headers.get('cache-control')).not.toMatch(/no-store|private/);
    expect(page.headers.get('set-cookie')).toBeNull();
  }
  const cached = async (version: string) =>
    (await fetch(`${service.address}/app.js?v=${version}`)).headers.get('cache-control');
  // This is the version in `version.json`, so what stands under this address will not change and
  // can be kept.
  expect(await cached('0123456789abcdef0123')).toContain('immutable');
  expect(await cached('ffffffffffffffffffff')).toContain('no-cache'); // what the next release may put there differs
  expect((await call('GET', '/api/unknown')).body).toEqual({error: 'Няма такъв адрес.'});
  // Without a session the answer is 401, even for a card that does not exist.
  expect((await call('DELETE', '/api/cards/none')).status).toBe(401);
  expect((await call('GET', '/api/public/client-version')).body).toEqual({version: '0123456789abcdef0123'});
});

/**
 * A set keeps the order of first appearance, so several updates in one phase count once. A return
 * to an earlier phase would not show in this list.
 */
const statuses = (events: LiveEvent[]) => [
  ...new Set(events.flatMap(event => (event.type === 'ride_update' ? [event.ride.status] : []))),
];

/** An open socket that follows the ride. */
async function follow(token: string, ride_id?: string) {
  const socket = new WebSocket(`${service.address.replace('http', 'ws')}/ws?token=${token}`);
  const events: LiveEvent[] = [];
  // The listeners for closing and for messages are added before the socket opens, so nothing that
  // comes early is lost. `closed` resolves to the close code.
  const closed = new Promise<number>(resolve => socket.once('close', resolve));
  socket.on('message', data => events.push(JSON.parse(String(data))));
  await new Promise((resolve, reject) => socket.once('open', resolve).once('error', reject));
  if (ride_id) socket.send(JSON.stringify({type: 'subscribe_ride', ride_id}));
  // The test does not wait for an answer to the subscription, so this short pause gives the
  // service time to take it in before the test changes the ride.
  await new Promise(resolve => setTimeout(resolve, 50));
  return {socket, events, closed};
}

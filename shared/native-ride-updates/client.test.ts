/*
 * Drives the ride-notification client through a simulated phone whose clock, bridge, server
 * answers, storage and running service the tests change by hand. A test usually opens a page, lets
 * it ask for a lease, hands that to the native service and then reads the snapshot, the recorded
 * states and the leases given back. Asking alone leads to pending; enabled comes only after the
 * service has confirmed. The tests share one variable for the phone, and a new phone replaces it
 * before each of them. Time moves only as a test lets it pass, so limits are checked to the
 * millisecond.
 */
import {beforeEach, expect, test} from 'vitest';
import {createPhone, ORIGIN, settled} from './phone.fixture.ts';
import {requestUUID} from './request-uuid.ts';

/**
 * Has to be the very key under which the client stores its pointer: that a mistaken key is absent
 * proves nothing.
 */
const POINTER = 'kx_native_ride_updates_passenger';
/**
 * Recorded states read as the status, followed by a colon and the message where there is one.
 */
const UNCONFIRMED = 'failed: Връзката за известия не е потвърдена. Опитай отново.';
const HOUR = 3_600_000;

/**
 * The tables below are built before any phone exists, so their rows hold functions that read this
 * variable only when called.
 */
let phone: ReturnType<typeof createPhone>;
beforeEach(() => {
  phone = createPhone();
});

/** A page whose lease runs and is confirmed. */
async function enabled() {
  const client = phone.open();
  await client.enable();
  phone.confirm(client);
  expect(client.snapshot()).toMatchObject({status: 'enabled', active: true});
  return client;
}

// The grant carries two fields too many. The request id is split off because the client adds it;
// the remaining keys must equal those of a plain lease, in the same order. The last report bears
// another request's id, and so no state follows offline.
test('the service gets the lease and nothing else of the answer', async () => {
  phone.grant = async () => phone.lease({access_token: 'secret', user: {id: 'maria'}});
  const client = phone.open();
  expect(await client.enable()).toBe(true);
  const {request_id, ...lease} = JSON.parse(phone.bridge?.start.mock.calls[0]?.[0] ?? '');
  expect(request_id).toMatch(/^[\da-f-]{36}$/);
  expect(Object.keys(lease)).toEqual(Object.keys(phone.lease()));
  expect(phone.asked).toHaveBeenCalledExactlyOnceWith({
    app_role: 'passenger',
    installation_id: phone.service.installation_id,
    notification_consent: true,
    ride_id: 'r1',
  });

  phone.report(client, 'active'); // said before the service has taken it in
  expect(client.snapshot()).toMatchObject({status: 'pending', active: false});
  phone.confirm(client);
  phone.report(client, 'offline');
  phone.report(client, 'active', {request_id: 'another'});
  expect(phone.states).toEqual(['ready', 'pending', 'pending', 'enabled', 'offline']);
});

// Each row spoils one field of a good lease, and null stands for an answer without any. Here
// expires_at is a life in milliseconds from now, not yet a date. The token with the plus sign has
// 43 characters, one more than the short one, so its length is not what it is refused for.
test.each<[string, object | null]>([
  ['no lease at all', null],
  ['a short token', {token: 'T'.repeat(42)}],
  ['a token with a plus sign', {token: `${'T'.repeat(42)}+`}],
  ['a driver’s rhythm', {poll_after_ms: 5000}],
  ['another ride', {ride_id: 'r2'}],
  ['another passenger', {subject_id: 'petar'}],
  ['another origin', {origin: 'https://taxi.example.net'}],
  ['an address elsewhere', {poll_path: 'https://example.net/state'}],
  ['an end that is almost here', {expires_at: 1000}],
  ['an end too far away', {expires_at: 8 * HOUR + 60_001}],
])('an answer with %s is given back and not handed over', async (_, change) => {
  const {expires_at: life, ...rest} = (change ?? {}) as {expires_at?: number};
  // Rows without a life leave this undefined, and spreading undefined adds no field, so the good
  // lease keeps its own end.
  const expires_at = life && {expires_at: new Date(phone.now() + life).toISOString()};
  phone.grant = async () => change && phone.lease({lease_id: 'bad', ...rest, ...expires_at});
  expect(await phone.open().enable()).toBe(false);
  expect(phone.bridge?.start).not.toHaveBeenCalled();
  // A refused lease still exists on the server and must be given back by its id; with null there
  // is nothing to give back.
  expect(phone.revoked).toEqual(change ? ['bad'] : []);
  expect(phone.states.at(-1)).toBe(UNCONFIRMED);
});

test('the longest life that is allowed is taken', async () => {
  // Exactly 28,860,000 ms; the last row above is one millisecond longer and is refused.
  const expires_at = new Date(phone.now() + 8 * HOUR + 60_000).toISOString();
  phone.grant = async () => phone.lease({expires_at});
  expect(await phone.open().enable()).toBe(true);
});

test.each<[string, () => void]>([
  ['an unencrypted page', () => Object.assign(phone, {origin: 'http://taxi.example'})],
  ['an origin with a path', () => Object.assign(phone, {origin: `${ORIGIN}/`})],
  ['no bridge', () => Object.assign(phone, {bridge: null})],
  ['a bridge of another role', () => Object.assign(phone.service, {app_role: 'driver'})],
  ['a bridge out of order', () => Object.assign(phone.bridge ?? {}, {capability: () => '{'})],
  ['a ride by number', () => Object.assign(phone.context, {rideId: 7})],
  ['nobody signed in', () => Object.assign(phone.context, {authenticated: false})],
  ['a page in the background', () => Object.assign(phone, {visible: false})],
  ['notifications denied', () => Object.assign(phone.service, {notification_permission: 'denied'})],
])('with %s no lease is asked for', async (_, happens) => {
  // The obstacle is there before the page opens, and both ways to begin, by itself and on demand,
  // must stop short of the server.
  happens();
  const client = phone.open();
  client.autoEnable();
  expect(await client.enable()).toBe(false);
  expect(phone.asked).not.toHaveBeenCalled();
});

test('what happens while the server thinks takes the lease back', async () => {
  for (const happens of [
    () => Object.assign(phone, {visible: false}),
    () => Object.assign(phone.context, {rideId: 'r2'}),
    () => Object.assign(phone, {bridge: null}),
    () => Object.assign(phone.service, {notification_permission: 'denied'}),
  ]) {
    // The setup before each test runs once for the whole loop, so every round needs a phone of its
    // own.
    phone = createPhone();
    const client = phone.open();
    // The change happens after the request has left and before its answer is back, so conditions
    // checked only before asking would miss it.
    phone.grant = async () => {
      happens();
      return phone.lease({lease_id: 'late'});
    };
    expect(await client.enable()).toBe(false);
    expect(phone.revoked).toEqual(['late']);
    expect(client.snapshot()).toMatchObject({pending: false, leaseId: null});
  }
});

test('a lease that comes after twelve seconds is given back, and nothing begins by itself for half a minute', async () => {
  const client = phone.open();
  let answer = (_: unknown) => {};
  phone.grant = () =>
    new Promise(resolve => {
      answer = resolve;
    });
  // Not awaited, because the answer is held back and the clock must first be moved on to the
  // limit.
  void client.enable();
  await phone.pass(12_000);
  expect(phone.states.at(-1)).toBe('failed: Известията не са свързани. Опитай отново.');
  answer(phone.lease({lease_id: 'late'}));
  await settled();
  expect(phone.revoked).toEqual(['late']);

  phone.grant = async () => phone.lease();
  client.autoEnable();
  // The half minute counts from the failure at 12,000 ms: at 41,999 ms an automatic start still
  // asks nothing, at 42,000 ms it does.
  await phone.pass(29_999);
  client.autoEnable();
  expect(phone.asked).toHaveBeenCalledTimes(1);
  await phone.pass(1);
  client.autoEnable();
  await settled();
  expect(client.snapshot().status).toBe('pending');
});

// The server's own words are shown in both cases; the code decides whether the status is
// unavailable or failed.
test.each([
  [403, 'unavailable: Курсът вече е приключил.'],
  [500, 'failed: Курсът вече е приключил.'],
])('the server’s refusal with %i is told', async (status, told) => {
  phone.grant = () => Promise.reject(Object.assign(new Error('Курсът вече е приключил.'), {status}));
  expect(await phone.open().enable()).toBe(false);
  expect(phone.states.at(-1)).toBe(told);
});

test('a service that never confirms, or throws, ends in a failure and without a lease', async () => {
  const client = phone.open();
  await client.enable();
  // At 30,000 ms the service may still confirm; one millisecond later the lease is given back.
  await phone.pass(30_000);
  expect(client.snapshot().status).toBe('pending');
  await phone.pass(1);
  expect(client.snapshot()).toMatchObject({status: 'failed', leaseId: null});
  expect(phone.revoked).toHaveLength(1);

  phone.bridge?.start.mockImplementation(() => {
    throw new Error('no service');
  });
  // Asking on demand works straight after a failure, which makes the second request; the automatic
  // start below must not add a third.
  expect(await client.enable()).toBe(false);
  expect(client.snapshot().status).toBe('failed');
  expect(phone.revoked).toHaveLength(2);
  client.autoEnable();
  expect(phone.asked).toHaveBeenCalledTimes(2);
});

// The columns are the event, the status expected after it, whether the lease is given back to the
// server, and the change itself. Where the passenger is no longer the one signed in, nothing is
// revoked, yet the service stops and the stored pointer goes all the same.
test.each<[string, string, boolean, () => void]>([
  ['the ride ends', 'unavailable', true, () => Object.assign(phone.context, {eligible: false, rideId: null})],
  ['another ride begins', 'ready', true, () => Object.assign(phone.context, {rideId: 'r2'})],
  ['somebody else signs in', 'ready', false, () => Object.assign(phone.context, {userId: 'petar'})],
  ['the session ends elsewhere', 'signed_out', false, () => Object.assign(phone.context, {authenticated: false})],
  [
    'the phone stops notifications',
    'blocked',
    true,
    () => Object.assign(phone.service, {notification_permission: 'denied'}),
  ],
  ['the service stops', 'ready', true, () => Object.assign(phone.service, {running: false})],
])('when %s the lease goes', async (_, status, revokes, happens) => {
  const client = await enabled();
  happens();
  expect(client.check()).toBe(false);
  expect(client.snapshot()).toMatchObject({status, active: false, leaseId: null});
  expect(phone.service.running).toBe(false);
  expect(phone.revoked).toHaveLength(revokes ? 1 : 0);
  expect(phone.memory.has(POINTER)).toBe(false);
});

test('a service that runs another page’s lease is left alone', async () => {
  const client = await enabled();
  // Once the ids differ, the page drops its own lease but must not stop a service that now works
  // for another.
  Object.assign(phone.service, {request_id: 'another', lease_id: 'another'});
  client.check();
  expect(client.snapshot().status).toBe('ready');
  expect(phone.service.running).toBe(true);
});

test('a page that is loaded again goes on with the lease that runs', async () => {
  const {leaseId} = (await enabled()).snapshot();
  // Until the page is hydrated, a missing ride does not mean that the ride has ended, so the check
  // must not stop the service.
  Object.assign(phone.context, {hydrated: false, eligible: false, rideId: null});
  const client = phone.open();
  client.check();
  expect(phone.service.running).toBe(true);
  Object.assign(phone.context, {hydrated: true, eligible: true, rideId: 'r1'});
  expect(client.check()).toBe(true);
  expect(client.snapshot()).toMatchObject({status: 'enabled', leaseId});
  expect(phone.asked).toHaveBeenCalledTimes(1);

  // A stored pointer without a running service is not taken up again: the new page gives that
  // lease back and is ready to begin afresh.
  phone.service.running = false;
  const later = phone.open();
  later.check();
  expect(later.snapshot()).toMatchObject({status: 'ready', leaseId: null});
  expect(phone.revoked).toEqual([leaseId]);
});

test('a stored lease that cannot be read is none', () => {
  phone.memory.set(POINTER, '{"schema":1');
  expect(phone.open().check()).toBe(false);
  // This one parses but lacks most of what a lease needs, so it counts as none, and nothing is
  // revoked for it.
  phone.memory.set(POINTER, JSON.stringify({schema: 1, origin: ORIGIN, appRole: 'passenger', requestId: 'x'}));
  expect(phone.open().check()).toBe(false);
  expect(phone.revoked).toEqual([]);
});

test('the bridge may be away for half a minute while the shell loads a page', async () => {
  const client = await enabled();
  const {bridge} = phone;
  phone.bridge = null;
  client.check();
  await phone.pass(20_000);
  phone.bridge = bridge;
  client.bridgeReady();
  expect(client.snapshot().status).toBe('enabled');

  phone.bridge = null;
  client.check();
  // The earlier 20 seconds do not count towards this absence, and the check at 29 seconds does not
  // start the wait anew: it ends at 30.
  await phone.pass(29_000);
  client.check();
  expect(client.snapshot().status).toBe('enabled');
  await phone.pass(1000);
  expect(client.snapshot().status).toBe('unsupported');
  expect(phone.revoked).toHaveLength(1);
});

test('a lease is renewed in its last minute, and kept when that fails', async () => {
  const client = await enabled();
  const {leaseId: first} = client.snapshot();
  // The lease runs for 30 minutes. With exactly one minute left nothing is asked yet; a
  // millisecond later the renewal begins.
  await phone.pass(29 * 60_000);
  client.check();
  expect(phone.asked).toHaveBeenCalledTimes(1);

  phone.grant = () => Promise.reject(new Error('Няма връзка.'));
  await phone.pass(1);
  client.check();
  await settled();
  expect(client.snapshot()).toMatchObject({status: 'enabled', active: true, pending: false, leaseId: first});
  phone.grant = async () => phone.lease();
  // After a failed renewal the next attempt waits 30 seconds, so the count stays at two: the first
  // lease and the failed try.
  client.check();
  expect(phone.asked).toHaveBeenCalledTimes(2);

  await phone.pass(30_000);
  client.check();
  await settled();
  phone.confirm(client);
  expect(client.snapshot().status).toBe('enabled');
  // The old lease is given back only after a new one has taken its place.
  expect(phone.revoked).toEqual([first]);

  await phone.pass(30 * 60_000);
  expect(client.snapshot().status).toBe('expired');
});

// The shift is longer than the 30 minutes of the lease: judged by the phone's own clock it would
// be over at once in one case and last 90 minutes in the other.
test.each([
  ['was set back', HOUR],
  ['was set forward', -HOUR],
])('a lease lasts as long as the service means it after the phone’s clock %s', async (_, ahead) => {
  phone.ahead = ahead;
  const client = await enabled();
  await phone.pass(30 * 60_000 - 1);
  expect(client.snapshot().status).toBe('enabled');
  await phone.pass(1);
  expect(client.snapshot().status).toBe('expired');
});

test('a lease ends on time also after a sleep', async () => {
  const client = await enabled();
  // Time asleep counts: 20 minutes of it and 10 awake use up the 30.
  phone.sleep(20 * 60_000);
  client.check();
  await phone.pass(10 * 60_000);
  expect(client.snapshot().status).toBe('expired');
});

test('what the passenger switched off stays off for this ride, also after a reload', async () => {
  const client = await enabled();
  client.disable();
  expect(phone.service.running).toBe(false);
  client.autoEnable();
  // The second page shares the phone's storage, so the refusal has to be kept there and not just
  // in the first client.
  phone.open().autoEnable();
  expect(phone.asked).toHaveBeenCalledTimes(1);

  phone.context.rideId = 'r2';
  client.autoEnable();
  expect(phone.asked).toHaveBeenCalledTimes(2);
});

test('signing out takes the lease back while the passenger is still known', async () => {
  const client = await enabled();
  client.invalidate();
  expect(phone.revoked).toHaveLength(1);
  expect(client.snapshot().status).toBe('unavailable');
  // Nothing at all may remain in storage, not merely no pointer.
  expect([...phone.memory]).toEqual([]);
});

test('a driver’s updates need the phone’s position', async () => {
  phone = createPhone({
    role: 'driver',
    driverId: 'd',
    vehicleId: 'v',
    deviceId: 'phone',
    shiftId: 's',
    gpsActive: true,
  });
  Object.assign(phone.service, {app_role: 'driver', driver_gps_active: false});
  const client = phone.open('driver');
  expect(await client.enable()).toBe(false);
  expect(phone.states).toEqual(['gps_required']);

  phone.service.driver_gps_active = true;
  // The rhythm of 5000 ms that a passenger's lease is refused for is accepted here, and no ride is
  // named.
  phone.grant = async () => phone.lease({app_role: 'driver', poll_after_ms: 5000, ride_id: null});
  expect(await client.enable()).toBe(true);
  phone.service.driver_gps_active = false;
  client.check();
  expect(client.snapshot().status).toBe('gps_required');
});

test('a request has an id of its own where the platform makes none', () => {
  // With every byte at 255, only the bits that mark a random UUID differ from f: the seventh byte
  // becomes 4f and the ninth bf.
  const getRandomValues = (bytes: Uint8Array) => bytes.fill(255);
  const id = requestUUID({crypto: {getRandomValues} as unknown as Crypto});
  expect(id).toBe('ffffffff-ffff-4fff-bfff-ffffffffffff');
});

// @vitest-environment happy-dom
import {afterEach, beforeEach, describe, expect, test, vi} from 'vitest';
import {page} from '../../../shared/page-scope.ts';
import type {NavigationSnapshot} from '../../../shared/records.ts';
import {nearestRoutePoint} from '../route/geometry.ts';
import {ASSIGNED_AT, DROPOFF, fixAt, PICKUP, rideRecord, rideScene} from './ride.fixture.ts';

vi.mock('maplibre-gl', () => import('../map-scene/renderer.fixture.ts'));

beforeEach(() => void vi.useFakeTimers({now: Date.parse(ASSIGNED_AT) + 5000}));
afterEach(() => void vi.useRealTimers());

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const CAR = {lat: 42.14, lng: 24.75};
const north = (metres: number) => ({...CAR, lat: CAR.lat + metres / 111_320});
const STREET = [0, 300, 600].map((metres): [number, number] => [north(metres).lat, CAR.lng]);
const assignment = {driver_id: 'd_1', assigned_at: ASSIGNED_AT};

function snapshotOf(more: Partial<NavigationSnapshot> = {}): NavigationSnapshot {
  return {ride_id: 'r_1', status: 'assigned', assignment, route: {geometry: STREET, approximate: false}, ...more};
}

describe('a fix', () => {
  test.each([
    ['of another ride', {ride_id: 'r_2'}],
    ['of another driver', {driver_id: 'd_2'}],
    ['of an earlier assignment', {assigned_at: '2026-05-14T07:00:00.000Z'}],
    ['from nowhere', {lat: 91}],
    ['without a time', {ts: 'soon'}],
    ['from the future', {ts: new Date(Date.parse(ASSIGNED_AT) + 5000 + 30_100).toISOString()}],
  ])('%s is ignored', async (_, wrong) => {
    const {scene} = await rideScene();
    scene.setRide(rideRecord());
    scene.position(fixAt(CAR, 0, wrong));
    await pass(50);
    expect(scene.car.pose).toBeNull();
  });

  test('needs no names of driver and assignment, and an older one never moves the car back', async () => {
    const {scene} = await rideScene();
    scene.setRide(rideRecord());
    const {driver_id: _, assigned_at: __, ...plain} = fixAt(CAR);
    scene.position(plain);
    scene.position(fixAt(north(80), 4));
    await pass(50);
    expect(scene.car.pose).toMatchObject(CAR);
  });

  test('that grows old is shown as the last known position, once, until a fresh one comes', async () => {
    const {scene, heard} = await rideScene();
    scene.setRide(rideRecord());
    scene.position(fixAt(CAR));
    heard('status');
    await pass(59_900);
    expect(heard('status').filter(([kind]) => kind === 'gps')).toEqual([]);
    heard('eta');
    await pass(200);
    expect(heard('status')).toContainEqual(['gps', 'Последна известна позиция']);
    expect(heard('eta')).toEqual([[null, null]]);
    expect(scene.car.pose).toMatchObject(CAR);
    scene.position(fixAt(north(40)));
    expect(heard('status')).toContainEqual(['gps', '']);
  });

  test.each([-86_400_000, 86_400_000])('is fresh also by a phone clock that is %i ms off', async wrong => {
    page.serviceAhead = -wrong;
    const {scene, heard} = await rideScene();
    scene.setRide(rideRecord());
    const fix = fixAt(CAR);
    vi.setSystemTime(Date.now() + wrong);
    scene.position(fix);
    await pass(50);
    delete page.serviceAhead;
    expect(scene.car.pose).toMatchObject(CAR);
    expect(heard('status')).not.toContainEqual(['gps', 'Последна известна позиция']);
  });

  test('that came before the first road glides onto it', async () => {
    const beside = {...north(100), lng: CAR.lng + 6 / 82_500};
    const fix = fixAt(beside);
    const {scene} = await rideScene({
      snapshot: () => new Promise(resolve => setTimeout(() => resolve(snapshotOf({position: fix})), 500)),
    });
    scene.setRide(rideRecord());
    scene.position(fix);
    await pass(400);
    expect(scene.car.pose).toMatchObject(beside);
    await pass(1000);
    expect(scene.car.pose?.lng).toBeCloseTo(CAR.lng, 9);
  });
});

test.each([
  ['at the kerb', 'assigned', 0, 0.002],
  ['at the end of the trip, which its phone sees in the houses', 'in_progress', 18, -0.002],
] as const)(
  'a car that has arrived %s stands along its street, also when the page was opened anew',
  async (_, status, beside, other) => {
    const here: [number, number] = [CAR.lat, CAR.lng];
    const there: [number, number] = [CAR.lat, CAR.lng + other];
    const fix = fixAt(north(beside), 0, {speed: 0, heading: null});
    const route = {geometry: [here, here], approximate: false};
    const {scene} = await rideScene({snapshot: () => snapshotOf({status, route, position: fix})});
    scene.setRide(rideRecord({status, route_geometry: status === 'assigned' ? [here, there] : [there, here]}));
    await pass(500);
    const {lat, lng} = CAR;
    expect(scene.car.pose).toEqual({
      lat: expect.closeTo(lat, 7),
      lng: expect.closeTo(lng, 7),
      heading: expect.closeTo(90, 3),
    });
  },
);

test('a car that waits round the corner is shown there, and not where the trip begins', async () => {
  const street = (metres: number) => STREET.map(([lat, lng]): [number, number] => [lat, lng + metres / 82_500]);
  const route = {geometry: street(40), approximate: false};
  const waiting = {status: 'waiting', route_geometry: route.geometry} as const;
  const {scene} = await rideScene({snapshot: () => snapshotOf({status: 'waiting', route})});
  scene.setRide(rideRecord(waiting));
  await pass(500);
  for (let seconds = 3; seconds > 0; seconds--) {
    scene.position(fixAt(CAR, seconds, {speed: null}));
    await pass(1000);
  }
  expect(scene.car.pose).toMatchObject(CAR);
});

test.each([
  ['on its way drives there', 'assigned', 20],
  ['that waits is there at once', 'waiting', 60],
] as const)('a car that nobody has heard of for a while and %s', async (_, status, within) => {
  const {scene} = await rideScene({snapshot: () => snapshotOf({status})});
  const ride = rideRecord({status: 'assigned', route_geometry: STREET});
  scene.setRide(ride);
  scene.position(fixAt(CAR, 0, {speed: 8}));
  await pass(1000);
  scene.setRide({...ride, status});
  await pass(19_000);
  scene.position(fixAt(north(60), 0, {speed: 0}));
  await pass(100);
  const {lat = 0} = scene.car.pose ?? {};
  expect((lat - CAR.lat) * 111_320).toBeGreaterThan(within - 20);
  expect((lat - CAR.lat) * 111_320).toBeLessThan(within + 1);
});

test('a trip begins where the car waits, whatever its first position says before the road is there', async () => {
  const {scene} = await rideScene({snapshot: () => new Promise(() => {})});
  scene.setRide(rideRecord({status: 'waiting', route_geometry: STREET}));
  scene.position(fixAt(north(15), 4, {speed: 0, heading: 0}));
  await pass(1000);
  scene.setRide(rideRecord({status: 'in_progress', route_geometry: STREET}));
  scene.position(fixAt({...CAR, lng: CAR.lng + 20 / 82_500}, 0, {speed: 2, heading: 120}));
  await pass(3000);
  const {lat, lng} = north(15);
  expect(scene.car.pose).toEqual({lat: expect.closeTo(lat, 7), lng, heading: expect.closeTo(0, 5)});
});

test.each([0, 1000])(
  'a page that is opened during the ride shows the car on its street, with its road %i ms later',
  async late => {
    const fix = fixAt({...north(100), lng: CAR.lng + 10 / 82_500});
    const geometry: [number, number][] = [[fix.lat, fix.lng], ...STREET.slice(1)];
    const snapshot = snapshotOf({status: 'in_progress', route: {geometry, approximate: false}, position: fix});
    const {scene} = await rideScene({
      snapshot: () => new Promise(resolve => setTimeout(() => resolve(snapshot), late)),
    });
    scene.setRide(rideRecord({status: 'in_progress', route_geometry: STREET}));
    if (late > 0) scene.position(fix);
    await pass(late + 2000);
    expect(scene.car.pose?.lng).toBeCloseTo(CAR.lng, 6);
    for (const [lng] of scene.route.road) expect(lng).toBeCloseTo(CAR.lng, 6);
  },
);

test('a road that begins ahead of the car and beside its street is drawn from the car on, and adds no turn', async () => {
  const beside = (metres: number) => ({...north(metres), lng: CAR.lng + 13 / 82_500});
  let begins = CAR;
  const {scene, heard} = await rideScene({
    snapshot: () => {
      const geometry = [[begins.lat, begins.lng], ...STREET.slice(1)] as [number, number][];
      return snapshotOf({status: 'in_progress', route: {geometry, approximate: false}});
    },
  });
  scene.setRide(rideRecord({status: 'in_progress'}));
  await pass(100);
  scene.position(fixAt(CAR, 0, {speed: 12}));
  for (let metres = 60; metres <= 290; metres += 46) {
    begins = beside(metres);
    await pass(4000);
    scene.position(fixAt(beside(metres - 12), 0, {speed: 12}));
    await pass(100);
    expect(nearestRoutePoint(scene.route.road, scene.car.pose ?? CAR).distanceM).toBeLessThan(1);
    for (const [lng] of scene.route.road) expect(lng).toBeCloseTo(CAR.lng, 6);
    expect(heard('turn').at(-1)).toEqual([expect.objectContaining({direction: 'straight'})]);
  }
});

describe('a snapshot', () => {
  test('is asked for at most every 3 s, however many fixes come', async () => {
    const {scene, requests} = await rideScene({snapshot: snapshotOf});
    scene.setRide(rideRecord());
    expect(requests).toEqual(['/api/rides/r_1/navigation']);
    for (let second = 1; second <= 9; second++) {
      await pass(1000);
      scene.position(fixAt(north(10 * second)));
    }
    expect(requests).toHaveLength(4);
  });

  test('is asked for on time also by a phone whose clock turns out to be fast after the first question', async () => {
    const fix = (metres: number) => fixAt(north(metres), 600);
    vi.setSystemTime(Date.now() + 600_000);
    const {scene, requests} = await rideScene({snapshot: snapshotOf});
    scene.setRide(rideRecord());
    await pass(1000);
    page.serviceAhead = -600_000;
    for (let second = 1; second <= 9; second++) {
      await pass(1000);
      scene.position(fix(10 * second));
    }
    delete page.serviceAhead;
    expect(requests).toHaveLength(4);
  });

  test('tells the arrival also when a newer fix has overtaken its position', async () => {
    const old = fixAt(CAR);
    const {scene, heard} = await rideScene({
      snapshot: () => new Promise(resolve => setTimeout(() => resolve(snapshotOf({position: old, eta_s: 90})), 1000)),
    });
    scene.setRide(rideRecord());
    heard('eta');
    await pass(500);
    scene.position(fixAt(north(30)));
    await pass(1000);
    expect(heard('eta')).toEqual([[90, Date.parse(old.ts), false]]);
    expect(scene.feed.position).toMatchObject(north(30));
  });

  test.each([
    ['of another ride', {ride_id: 'r_2'}],
    ['of another status', {status: 'waiting'}],
    ['of an earlier assignment', {assignment: {...assignment, driver_id: 'd_0'}}],
  ] as const)('%s is dropped whole', async (_, wrong) => {
    const {scene, heard} = await rideScene({snapshot: () => snapshotOf({...wrong, position: fixAt(CAR), eta_s: 60})});
    scene.setRide(rideRecord());
    await pass(50);
    expect(scene.route.coordinates).toEqual([]);
    expect(scene.car.pose).toBeNull();
    expect(heard('eta')).toEqual([[null, null]]);
  });

  test('that places the car off the earth tells of none', async () => {
    const position = fixAt({...CAR, lng: 1e300});
    const {scene, heard} = await rideScene({snapshot: () => snapshotOf({position})});
    scene.setRide(rideRecord());
    await pass(50);
    expect(scene.car.pose).toBeNull();
    expect(heard('status')).toContainEqual(['gps', 'Очакваме позицията на автомобила']);
  });

  test('that does not come within 15 s has failed, and its late answer changes nothing', async () => {
    const answers: ((snapshot: NavigationSnapshot) => void)[] = [];
    const {scene, requests, heard} = await rideScene({snapshot: () => new Promise(resolve => answers.push(resolve))});
    scene.setRide(rideRecord());
    await pass(15_100);
    expect(heard('status')).toContainEqual(['connection', 'Обновяването на маршрута не успя']);
    answers[0]?.(snapshotOf());
    await pass(50);
    expect(scene.route.coordinates).toEqual([]);
    scene.position(fixAt(CAR));
    expect(requests).toHaveLength(2);
  });

  test('that the ride has outrun is asked for once more', async () => {
    const answers: ((snapshot: NavigationSnapshot) => void)[] = [];
    const {scene, requests} = await rideScene({snapshot: () => new Promise(resolve => answers.push(resolve))});
    scene.setRide(rideRecord());
    scene.navigationChanged();
    scene.navigationChanged();
    expect(requests).toHaveLength(1);
    answers[0]?.(snapshotOf());
    await pass(10);
    expect(scene.route.coordinates).toEqual([]);
    expect(requests).toHaveLength(2);
  });

  test('shows an approach only the traffic that was calculated for its own road', async () => {
    const traffic = {available: true, provider: 'tomtom_orbis'};
    const geometry = STREET;
    const shown = async (route: object, status: 'assigned' | 'in_progress' = 'assigned') => {
      const {scene} = await rideScene({snapshot: () => snapshotOf({status, route})});
      scene.setRide(rideRecord({status}));
      await pass(50);
      return scene.content.traffic;
    };
    expect(await shown({geometry, approximate: false, traffic})).toBe(traffic);
    expect(await shown({geometry, approximate: true, traffic})).toBeNull();
    const other = {...traffic, provider: 'other'};
    expect(await shown({geometry, approximate: false, traffic: other})).toBeNull();
    expect(await shown({geometry, approximate: false, traffic: other}, 'in_progress')).toBe(other);
  });
});

describe('a record', () => {
  async function riding() {
    const made = await rideScene({snapshot: snapshotOf});
    made.scene.setRide(rideRecord());
    made.scene.position(fixAt(CAR));
    await pass(100);
    made.heard('view');
    made.requests.length = 0;
    return made;
  }

  test('that says nothing new changes nothing', async () => {
    const {scene, requests, heard} = await riding();
    scene.setRide(rideRecord({version: 2}));
    await pass(50);
    expect([requests, heard('view')]).toEqual([[], []]);
    expect(scene.route.coordinates).toHaveLength(3);
  });

  test('of the next status keeps the car and asks for its road anew', async () => {
    const {scene, requests} = await riding();
    scene.setRide(rideRecord({status: 'waiting'}));
    expect(scene.car.pose).toMatchObject(CAR);
    expect(scene.route.coordinates).toEqual([]);
    expect([scene.content.target, scene.content.targetLabel]).toEqual([PICKUP, 'Вземане']);
    expect(requests).toHaveLength(1);
    scene.setRide(rideRecord({status: 'in_progress'}));
    expect([scene.content.target, scene.content.targetLabel, scene.mode]).toEqual([DROPOFF, null, 'navigation']);
  });

  test('of another car begins anew', async () => {
    const {scene, heard} = await riding();
    const driver = {id: 'd_1', vehicle: {plate: 'РВ 9999 КН'}};
    scene.stopFollow();
    heard('view');
    scene.setRide(rideRecord({driver}));
    expect(scene.car.pose).toBeNull();
    expect(heard('view')).toEqual([['near']]);
    expect(scene.camera.follow).toBe(true);
    expect(scene.content.target).toEqual(PICKUP);
  });

  test('with another destination leaves the car on its road until the new one is known', async () => {
    let planned = true;
    const {scene} = await rideScene({snapshot: () => (planned ? snapshotOf() : new Promise(() => {}))});
    scene.setRide(rideRecord());
    await pass(50);
    scene.position(fixAt(CAR));
    await pass(100);
    planned = false;
    scene.setRide(rideRecord({address_version: 2}));
    await pass(3000);
    scene.position(fixAt({...north(30), lng: CAR.lng + 15 / 82_500}));
    await pass(3000);
    expect(scene.route.coordinates).toEqual([]);
    expect(scene.car.pose).toMatchObject({lng: CAR.lng, heading: 0});
    expect(scene.car.pose?.lat).toBeGreaterThan(north(20).lat);
  });

  test('with another destination leaves the passenger where they look', async () => {
    const {scene, map, heard} = await riding();
    scene.stopFollow();
    heard('view');
    const seen = map.camera;
    scene.setRide(rideRecord({address_version: 2, dropoff: PICKUP}));
    await pass(500);
    expect(map.camera).toBe(seen);
    expect(heard('view')).toEqual([]);
  });
});

test('the road ahead is told also by a phone clock that is a second late', async () => {
  const turns = {geometry: STREET, approximate: false};
  const {scene, heard} = await rideScene({snapshot: () => snapshotOf({status: 'in_progress', route: turns})});
  scene.setRide(rideRecord({status: 'in_progress'}));
  await pass(50);
  scene.position(fixAt(CAR, -1));
  expect(heard('turn').at(-1)).toEqual([{direction: 'straight', distanceM: null, remainingM: expect.closeTo(600, 0)}]);
});

test('once the line is back, or the map seen again, nothing waits for an answer that was lost', async () => {
  const answers: ((snapshot: NavigationSnapshot) => void)[] = [];
  const {scene, requests, heard} = await rideScene({snapshot: () => new Promise(resolve => answers.push(resolve))});
  scene.setRide(rideRecord());
  await pass(5000);
  scene.connection(false);
  scene.connection(true);
  expect(requests).toHaveLength(2);
  answers[1]?.(snapshotOf());
  await pass(11_000); // the first one has failed by now
  expect(heard('status').at(-1)).toEqual(['connection', '']);
  expect(scene.route.coordinates).toHaveLength(3);

  scene.setCovered(true);
  scene.setCovered(false);
  expect(requests).toHaveLength(3);
});

test('a lost line takes back what only it can vouch for, and the car drives on', async () => {
  const turns = {geometry: STREET, approximate: false};
  const {scene, heard} = await rideScene({snapshot: () => snapshotOf({status: 'in_progress', route: turns})});
  scene.setRide(rideRecord({status: 'in_progress'}));
  await pass(50);
  scene.position(fixAt(CAR, 0, {speed: 10}));
  expect(heard('turn').at(-1)).toEqual([{direction: 'straight', distanceM: null, remainingM: expect.closeTo(600, 0)}]);
  scene.connection(false);
  expect(heard('status')).toContainEqual(['connection', 'Възстановяваме връзката']);
  expect(heard('turn').at(-1)).toEqual([null]);
  await pass(2000);
  scene.position(fixAt(north(20), 0, {speed: 10}));
  await pass(2100);
  expect(scene.car.pose).toMatchObject({lat: expect.closeTo(north(20).lat, 9)});
});

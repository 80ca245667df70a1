// @vitest-environment happy-dom
// @vitest-environment-options {"url": "https://taxi.example/"}
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {create} from '../../shared/native-ride-updates/client.ts';
import {createPhone} from '../../shared/native-ride-updates/phone.fixture.ts';
import {page} from '../../shared/page-scope.ts';
import type {RideRecord} from '../../shared/records.ts';
import {ride} from '../app/ride/ride.fixture.ts';
import {openShell, settled, text} from '../app/shell.fixture.ts';
import {createRideUpdates} from '../ride-updates/ride-updates.ts';
import './index.ts';

/**
 * The fleet number is an integer here, so the summary names the car by it and not by the plate.
 */
const ASSIGNED = ride({
  status: 'assigned',
  driver: {id: 'd1', name: 'Георги', vehicle: {plate: 'РВ 1234 АВ', fleet_number: 252}},
  times: {requested_at: '2026-06-01T09:00:00.000Z', assigned_at: '2026-06-01T09:01:00.000Z'},
});

const OPENER = 'active-ride-updates-details';
const KEY = '/api/notifications/push/key';
const SUBSCRIBE = '/api/notifications/push/subscribe';

let opened: ReturnType<typeof openShell>;
let updates: ReturnType<typeof createRideUpdates>;
let phone: ReturnType<typeof createPhone>;
/**
 * What Notification.permission reads at the moment; the default ask raises it to granted, as a
 * passenger who agrees would.
 */
let permission: NotificationPermission;
let ask: ReturnType<typeof vi.fn>;
/**
 * getRegistration returns this variable's present value, so a test can take the worker away and
 * bring it back.
 */
let worker: object | undefined;

beforeEach(() => {
  opened = openShell('s-active');
  permission = 'default';
  ask = vi.fn(async () => {
    permission = 'granted';
    return permission;
  });
  vi.stubGlobal('isSecureContext', true);
  vi.stubGlobal('PushManager', class {});
  vi.stubGlobal('Notification', {
    get permission() {
      return permission;
    },
    requestPermission: ask,
  });
  // Kept between calls, so a dialog opened again finds the subscription made earlier in the same
  // test.
  let subscription: object | null = null;
  const subscribe = async () => {
    subscription = {endpoint: 'push/1'};
    return subscription;
  };
  worker = {active: {}, pushManager: {getSubscription: async () => subscription, subscribe}};
  // unstubAllGlobals does not cover this property. It is defined anew before each test, which
  // works only because it is configurable.
  Object.defineProperty(navigator, 'serviceWorker', {
    configurable: true,
    value: {getRegistration: async () => worker},
  });
  phone = createPhone();
  Object.assign(page, {NativeRideUpdatesClient: {create}});
  (document.getElementById('active-detail-sheet') as HTMLDialogElement).showModal();
  updates = createRideUpdates(dialog());
  updates.configure({
    api: opened.session as never,
    session: () => opened.session.sessionIdentity,
    getNativeContext: () => phone.context,
  });
  updates.setRide(ASSIGNED);
});

afterEach(() => {
  // Called while the stubs and any fake clock are still in place, before both are taken away.
  updates.reset();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const dialog = () => document.getElementById('ride-updates-dialog') as HTMLDialogElement;
const main = () => document.getElementById('ride-updates-enable') as HTMLButtonElement;
/**
 * The feedback line, the main button and the way out, in that order; null stands for a line
 * without words or a hidden button.
 */
const shown = () => [text('ride-updates-feedback'), text('ride-updates-enable'), text('ride-updates-close')];

async function open() {
  document.getElementById(OPENER)?.click();
  await settled();
}

/** Opens the dialog, and has the server's key come. */
async function openReady() {
  await open();
  await opened.request(KEY).answer({key: 'AQID'});
}

test('the ride stands there at a glance, and its line ages', async () => {
  vi.useFakeTimers();
  await open();
  // 200 seconds read as 4 minutes, rounded up. The estimate is already 50 000 ms old, so it has 10
  // 000 ms left before it reaches the 60 000 ms limit.
  updates.setEta(200, Date.now() - 50_000, true);
  expect([text('ride-updates-eta'), text('ride-updates-phase'), text('ride-updates-plate')]).toEqual([
    'След ≈ 4 мин',
    'Автомобилът идва',
    'Такси №252',
  ]);
  expect(dialog().querySelector('[aria-current="step"]')?.textContent).toBe('На път');
  // The age is now exactly 60 000 ms, which no longer counts as fresh, and no new call to updates
  // prompts the repaint.
  vi.advanceTimersByTime(10_000);
  expect(text('ride-updates-eta')).toBe('Обновяваме часа…');

  // A fleet number given as a string fails the integer check, so the plate is shown in its place.
  const vehicle = {plate: 'РВ 1234 АВ', fleet_number: '252'};
  updates.setRide({...ASSIGNED, driver: {id: 'd1', vehicle}});
  expect(text('ride-updates-plate')).toBe('РВ 1234 АВ');
});

// The last column says whether the open dialog survives the change. A new destination and the
// departure keep it, while another driver, the arrival and the end of the ride close it.
test.each<[string, Partial<RideRecord>, Partial<RideRecord>, boolean]>([
  ['another destination', {}, {address_version: 2, dropoff: {...ASSIGNED.dropoff, lat: 42.1}}, true],
  ['another driver', {}, {driver: {id: 'd2'}}, false],
  ['the arrival', {}, {status: 'waiting'}, false],
  ['the departure', {status: 'waiting'}, {status: 'in_progress'}, true],
  ['the end of the ride', {}, {status: 'completed'}, false],
])('after %s the dialog stays only where it should, and its estimate never', async (_, before, after, stays) => {
  updates.setRide({...ASSIGNED, ...before});
  await open();
  updates.setEta(200, Date.now(), false);
  updates.setRide({...ASSIGNED, ...before, ...after});
  expect(dialog().open).toBe(stays);
  // The estimate was set just before the change, so only the change itself can have made it go.
  if (stays) expect(text('ride-updates-eta')).toBe('Обновяваме часа…');
});

test('the browser is asked in the very task of the tap, and the server is told once it has agreed', async () => {
  await openReady();
  expect(shown()).toEqual([null, 'Включи известията', 'По-късно']);
  main().focus();
  main().click();
  // Checked before anything is awaited: browsers may ignore a permission request that no longer
  // belongs to the passenger's tap.
  expect(ask).toHaveBeenCalledTimes(1);
  expect([main().disabled, main().ariaBusy]).toEqual([true, 'true']);
  await settled();
  const upload = opened.request(SUBSCRIBE, 'POST');
  expect(upload.body).toEqual({subscription: {endpoint: 'push/1'}});
  await upload.answer({ok: true});
  expect(shown()).toEqual(['Известията са включени.', null, 'Готово']);
  // Success hides the main button, which held the focus, so the focus must move to a button that
  // is still there.
  expect(document.activeElement?.id).toBe('ride-updates-close');

  document.getElementById('ride-updates-close')?.click();
  expect(document.activeElement?.id).toBe(OPENER);
  await openReady();
  // Permission and subscription both outlast the closing, so the dialog reports success without
  // another tap.
  expect(shown()[0]).toBe('Известията са включени.');
});

// The mocked answers leave Notification.permission at default, so the wording has to follow from
// what requestPermission resolved to.
test.each<[string, () => void, string]>([
  ['denies', () => ask.mockResolvedValue('denied'), 'Разреши известията за сайта от настройките на браузъра.'],
  ['does not decide', () => ask.mockResolvedValue('default'), ''],
])('a passenger who %s can go on', async (_, happens, says) => {
  happens();
  await openReady();
  main().click();
  await settled();
  // An undecided passenger is back at the ready state, whose line has no words and reads as null.
  expect(text('ride-updates-feedback') ?? '').toBe(says);
  expect(main().disabled).toBe(false);
});

// Status 409 and the code PUSH_DISABLED have wordings of their own. An error with neither, and a
// null answer that arrives without any error, both read as a plain failure.
test.each<[object | null, string]>([
  [{status: 409}, 'Това устройство е свързано с друг акаунт.'],
  [{code: 'PUSH_DISABLED'}, 'Известията са недостъпни в момента.'],
  [{}, 'Известията не се включиха.'],
  [null, 'Известията не се включиха.'],
])('the server’s answer %o is no success', async (failure, says) => {
  await openReady();
  main().click();
  await settled();
  const upload = opened.request(SUBSCRIBE, 'POST');
  await (failure ? upload.refuse(Object.assign(new Error('x'), failure)) : upload.answer(null));
  expect(shown()[0]).toBe(says);
});

test('without a worker to receive them the passenger can only look again', async () => {
  const there = worker;
  worker = undefined;
  await openReady();
  expect(shown()).toEqual(['Опитай отново.', 'Провери отново', 'По-късно']);
  worker = there;
  // In this state the main button repeats the check instead of asking for permission, hence the
  // second request for the key.
  main().click();
  await opened.request(KEY).answer({key: 'AQID'});
  expect(shown()[1]).toBe('Включи известията');
});

test('a server that never answers leaves a way on, and one that answers a closed dialog changes nothing', async () => {
  vi.useFakeTimers();
  await open();
  // The key request is left unanswered; by 12 000 ms the dialog has stopped waiting and offers
  // another look.
  await vi.advanceTimersByTimeAsync(12_000);
  expect(shown()[0]).toBe('Опитай отново.');
  main().click();
  document.getElementById('ride-updates-close')?.click();
  // The answer comes after the closing, so the words of the check under way stay as they were.
  await opened.request(KEY).answer({key: 'AQID'});
  expect(shown()[0]).toBe('Проверяваме…');
});

test('the iOS shell shows the status in the app only', async () => {
  // Only the shell's own object is present, without the bridge for native updates, so there is
  // nothing to switch on.
  vi.stubGlobal('OstrelIOSPassenger', {});
  await open();
  expect(shown()).toEqual(['Статусът се обновява, когато приложението е отворено.', null, 'Готово']);
});

// The shell with a service of its own

/** The bridge comes after the page, as it does where the shell is slow. */
async function openOnPhone(change: object = {}) {
  // Only Date is faked, set to the phone's clock; timers and promises keep running as usual.
  vi.useFakeTimers({toFake: ['Date'], now: phone.now()});
  await open();
  // The bridge appears after the dialog has opened, and the event below is what tells the page
  // about it. The change overrides single members of the bridge.
  vi.stubGlobal('OstrelNativeRideUpdates', Object.assign(phone.bridge ?? {}, change));
  dispatchEvent(new Event('ostrel:native-ride-updates-ready'));
}

function report(status: string): void {
  // The report carries the ids the service holds at that moment, so it belongs to the present
  // lease and not to an earlier one.
  const {request_id, lease_id} = phone.service;
  dispatchEvent(new CustomEvent('ostrel:native-ride-updates', {detail: {request_id, lease_id, status}}));
}

test('the phone’s service is switched on and off, whenever it appears', async () => {
  await openOnPhone();
  expect(shown()).toEqual([null, 'Включи известията', 'По-късно']);
  main().click();
  expect([shown()[0], main().disabled]).toEqual(['Включваме известията…', true]);
  await opened.request('/api/native-updates/lease', 'POST').answer(phone.lease());
  // The service's own state is changed before the event goes out, so the report and the state
  // agree.
  Object.assign(phone.service, {acknowledged: true, status: 'active'});
  report('active');
  expect(shown()).toEqual(['Известията са включени.', 'Изключи', 'Готово']);
  report('offline');
  // The same report reaches both parts of the dialog: the feedback line, with a full stop, and the
  // arrival line, without one.
  expect([shown()[0], text('ride-updates-eta')]).toEqual(['Няма връзка.', 'Няма връзка']);

  // The lease is still active while offline, so the main button switches the service off, and that
  // happens within the click.
  main().click();
  expect(phone.service.running).toBe(false);
  expect(shown()).toEqual([null, 'Включи известията', 'По-късно']);
});

test.each([
  ['opens', () => true, 'Настройките са отворени.'],
  ['does not open', () => false, 'Не успяхме да отворим настройката. Опитай отново.'],
])('a phone that stops notifications is led to its settings, which %s', async (_, openSettings, says) => {
  await openOnPhone({openSettings});
  phone.service.notification_permission = 'denied';
  // Changing the fixture's permission announces nothing, so the page has to be told to look at the
  // phone again.
  updates.syncNative();
  expect(shown()).toEqual(['Известията са спрени от телефона.', 'Отвори настройките', 'По-късно']);
  main().click();
  expect(shown()[0]).toBe(says);
  phone.service.notification_permission = 'granted';
  // Coming back from the settings is played by a report; the granted permission then brings back
  // the usual offer to switch on.
  report('permission');
  expect(shown()).toEqual([null, 'Включи известията', 'По-късно']);
});

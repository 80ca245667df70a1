// @vitest-environment happy-dom
import {beforeEach, expect, test, vi} from 'vitest';
import {page} from '../../shared/page-scope.ts';
import {lifts, openRideScreen, ride, said} from './ride-screen.fixture.ts';

let screen: ReturnType<typeof openRideScreen>;
beforeEach(() => {
  screen = openRideScreen();
});

/**
 * Keeps the ids for which `said` gives something other than null, in the order they were passed;
 * an expected list must follow the order of the arguments.
 */
const visible = (...ids: string[]) => ids.filter(id => said(id) !== null);

test('each phase says what matters in it, and offers what can be done', () => {
  screen.show(ride({pickup_pin: '4186'}));
  expect(said('active-phase-heading')).toBe('Шофьорът идва');
  expect(said('active-pickup-caption')).toContain('ул. „Железарска“ 12');
  expect([said('active-summary-plate'), said('active-summary-registration')]).toEqual(['Такси 252', 'РВ 0252 ТХ']);
  expect(said('active-visible-pin-digits')).toBe('4186');
  expect(visible('active-driver-chat', 'active-edit-trip', 'active-icon-actions', 'active-dropoff-row')).toEqual([
    'active-driver-chat',
    'active-edit-trip',
  ]);

  screen.show(ride({status: 'waiting', version: 4, waiting: {free_wait_min: 3}}));
  expect(said('active-phase-heading')).toBe('Колата е тук');
  expect(said('active-wait-limit')).toBe(' · изчаква до 3 мин');
  expect(said('active-dropoff-row-text')).toBe('Мол Пловдив');
  expect(visible('active-driver-chat', 'active-icon-actions', 'active-visible-pin', 'active-wait-timer')).toEqual([
    'active-icon-actions',
  ]);

  // The record still carries the PIN, yet `shownPin` gives an empty text outside `assigned` and
  // `waiting`, so the digits are cleared and their frame is hidden.
  screen.show(ride({status: 'in_progress', version: 5, pickup_pin: '4186'}));
  expect(said('active-phase-heading')).toBeNull();
  expect([said('act-eta-label'), said('active-destination-name')]).toEqual(['Дестинация', 'Мол Пловдив']);
  expect(visible('active-visible-pin', 'btn-cancel-active', 'active-edit-trip', 'active-enter-vehicle')).toEqual([]);
  expect(visible('active-edit-trip-detail', 'active-support')).toHaveLength(2);
});

test('the number of another taxi is there at once, never half of the one before', () => {
  // One mock stands for both kinds of motion, so a call is caught whichever kind the panel picks.
  // It writes nothing into the page; the expectation reads the arguments instead, without the
  // element.
  const roll = vi.fn();
  page.OstrelMotion = {roll, swap: roll} as unknown as NonNullable<typeof page.OstrelMotion>;
  screen.show(ride());
  screen.show(ride({driver: {id: 'd2', vehicle: {fleet_number: 84}}, version: 4}));
  // Removed before the expectation, so that a failing one does not leave the mock on `page` for
  // the tests that follow.
  delete page.OstrelMotion;
  const numbers = roll.mock.calls.filter(([line]) => line.id === 'active-summary-plate');
  expect(numbers.at(-1)?.slice(1)).toEqual(['Такси 84', {instant: true}]);
});

test('a car that must stop elsewhere has both places told', () => {
  // The offset is rounded for the passenger: 37.6 becomes 38 м. Since a road stop exists, the
  // single caption gives way to the two places.
  const vehicle_pickup = {lat: 42.1439, lng: 24.7499, offset_m: 37.6, road_name: 'бул. „Руски“'};
  screen.show(ride({vehicle_pickup}));
  expect(said('active-pickup-caption')).toBeNull();
  expect(said('active-waiting-place')).toBe('ул. „Железарска“ 12');
  expect(said('active-stopping-place')).toBe('бул. „Руски“ · 38 м');
});

test('what the record lacks is admitted, and never invented', () => {
  // With nothing but an id, the driver has neither fleet label nor plate nor name, so the lines
  // fall through to their last wording and the registration line, left empty, is hidden.
  screen.show(ride({driver: {id: 'd1'}, address_version: undefined as never}));
  expect(said('active-summary-plate')).toBe('Потвърждаваме таксито');
  expect(document.getElementById('drv-name')?.textContent).toBe('Проверяваме шофьора');
  expect(visible('active-summary-registration', 'active-identity-car-image', 'active-edit-trip')).toEqual([]);
});

test('an illustration never stands for another car', () => {
  const picture = document.getElementById('active-identity-car-image') as HTMLImageElement;
  screen.show(ride());
  expect([picture.hidden, picture.src]).toEqual([false, expect.stringContaining('hyundai')]);
  screen.show(ride({driver: {id: 'd1', vehicle: {make: 'Hyundai', model: 'Ioniq', color: 'червен'}}}));
  expect(picture.hidden).toBe(true);
  screen.show(ride({driver: {id: 'd1', vehicle: {make: 'Hyundai', model: 'Tucson'}}}));
  expect(picture.hidden).toBe(true);
});

test('two hundred updates that change nothing write nothing', async () => {
  for (const status of ['assigned', 'waiting', 'in_progress'] as const) {
    const record = ride({status, waiting: {arrived_at: '2026-06-01T09:05:00.000Z', free_wait_min: 5}});
    screen.show(record);
    const changes: MutationRecord[] = [];
    const watch = new MutationObserver(records => void changes.push(...records));
    const whole = {subtree: true, childList: true, characterData: true, attributes: true};
    // Freezes the date alone, so a text that depends on the clock cannot change between two
    // updates; timers keep running for real.
    vi.useFakeTimers({toFake: ['Date'], now: Date.now()});
    screen.show(record); // starts the clock of this second
    watch.observe(document.body, whole);
    // Versions 10 to 209 make two hundred records that differ from each other in nothing but the
    // version.
    for (let version = 10; version < 210; version++) screen.show({...record, version});
    // Mutation records are delivered in a microtask, and `disconnect` drops those still waiting,
    // so the test yields once before it stops watching.
    await Promise.resolve();
    vi.useRealTimers();
    watch.disconnect();
    expect(changes.map(({target, type, attributeName}) => [(target as Element).id, type, attributeName])).toEqual([]);
  }
});

test('a phase sets the height of the panel once; after that it is the passenger’s', () => {
  const sheet = page.activeBottomSheet;
  screen.show(ride({id: 'r7'}));
  expect(sheet?.state).toBe('medium');
  // Stands for the passenger's own choice of height; the next records keep the identity
  // `r7:assigned`, so `restSheet` returns early.
  sheet?.setState('expanded', {animate: false});
  screen.show(ride({id: 'r7', version: 4}));
  page.suspendActiveRideView?.(); // and back
  screen.show(ride({id: 'r7', version: 4}));
  expect(sheet?.state).toBe('expanded');
  screen.show(ride({id: 'r7', version: 5, status: 'in_progress'}));
  expect(sheet?.state).toBe('collapsed');
});

test('the panel lifts when the car arrives, and for nothing else', () => {
  lifts.mockClear();
  screen.show(ride({version: 3}));
  screen.show(ride({version: 4}));
  expect(lifts).not.toHaveBeenCalled();
  // From `assigned` to `waiting` is the arrival, which lifts the panel once; version 6 repeats the
  // phase and brings no moment.
  screen.show(ride({status: 'waiting', version: 5}));
  screen.show(ride({status: 'waiting', version: 6}));
  expect(lifts.mock.calls).toEqual([
    [[{translate: '0 8px'}, {translate: '0 0'}], expect.objectContaining({duration: 300})],
  ]);
  // Boarding is a moment as well, but the panel keeps still during the ride: `animateActivePanel`
  // is called with null and starts nothing.
  screen.show(ride({status: 'in_progress', version: 7}));
  expect(lifts).toHaveBeenCalledOnce();
});

test('the arrival closes the details at once; a late record leaves them open', () => {
  screen.show(ride({version: 3}));
  document.getElementById('active-menu')?.click();
  const details = document.getElementById('active-detail-sheet') as HTMLDialogElement;
  expect(details.open).toBe(true);
  expect(screen.called('setCovered').at(-1)).toEqual([true]);

  // Version 2 is older than the 3 already accepted, so there is no moment and nothing closes the
  // sheet.
  screen.show(ride({version: 2}));
  expect(details.open).toBe(true);
  screen.show(ride({status: 'waiting', version: 4}));
  expect(details.open).toBe(false);
  expect(screen.called('setCovered').at(-1)).toEqual([false]);
});

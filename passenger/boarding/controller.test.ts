/*
 * Drives the controller through whole rides with a hand-moved clock and checks the phases it
 * paints and what it asks of the map. `openWindow` supplies hooks that record into one log, so the
 * order of paints and map calls can be compared as a list. Timers move through `pass`, while
 * promises are real and need `settle`; a test with a map has to settle before it looks at the
 * map's answer.
 */
import {expect, test} from 'vitest';
import {DRIVER, ride} from './boarding.fixture.ts';
import {type BoardingHooks, type BoardingView, createController} from './controller.ts';

/** A window whose time passes when the test says so, with a log of what was asked of the ride's map. */
function openWindow(hooks: BoardingHooks = {}) {
  const views: BoardingView[] = [];
  const log: string[] = [];
  const jobs = new Map<number, {at: number; work: () => void}>();
  let now = 0;
  let next = 0;
  const controller = createController({
    paint(view) {
      views.push(view);
      log.push(view.phase);
    },
    schedule(work, ms) {
      jobs.set(++next, {at: now + ms, work});
      return next;
    },
    cancel: handle => void jobs.delete(handle as number),
    // Hooks given by a test replace these, so a test with its own `revealMap` sees no `reveal`
    // entry in its log.
    revealMap: ({durationMs}) => void log.push(`reveal ${durationMs}`),
    cancelMap: () => void log.push('cancel'),
    ...hooks,
  });

  return {
    controller,
    log,
    phase: () => controller.state().phase,
    last: () => views.at(-1),
    waiting: () => jobs.size,
    pass(ms: number): void {
      now += ms;
      // Runs over a copy, so a job scheduled by `work` waits for a later pass, counted from the
      // end of this one. `delete` returns false for a job that an earlier one has cancelled, which
      // then doesn't run.
      for (const [handle, {at, work}] of [...jobs]) {
        if (at <= now && jobs.delete(handle)) work();
      }
    },
  };
}

/** Lets everything run that waits for no more than the end of the task. */
const settle = () => new Promise(resolve => setTimeout(resolve));

test('a car that comes is live, one that stands there already is restored', () => {
  const {controller, last} = openWindow();
  controller.setRide(ride('assigned', 3));
  expect(last()).toMatchObject({phase: 'closed'});
  controller.setRide(ride('waiting', 4));
  expect(last()).toMatchObject({phase: 'boarding', arrival: 'live', reason: ''});

  const other = {...DRIVER, id: 'd2'};
  // Another driver makes another key, so version 1 is not held against version 4, and with no
  // earlier status in this assignment the arrival counts as restored.
  controller.setRide(ride('waiting', 1, {driver: other}));
  expect(last()).toMatchObject({phase: 'boarding', arrival: 'restored'});
  expect(last()?.ride?.driver?.id).toBe('d2');
});

// After `waiting` at version 4, the first two fail on the version: 3 is below 4, and 4 is equal
// but tells of another status. Version 5 and no version pass that check and are stopped by the
// order of statuses, where `assigned` (0) comes before `waiting` (1).
test.each([
  ['an older version', ride('assigned', 3)],
  ['another phase under the same version', ride('in_progress', 4)],
  ['an earlier phase under a newer version', ride('assigned', 5)],
  ['an earlier phase without a version', ride('assigned', undefined)],
])('%s moves nothing', (_, record) => {
  const {controller, log} = openWindow();
  controller.setRide(ride('waiting', 4));
  controller.setRide(record);
  expect(log).toEqual(['boarding']);
  expect(controller.state().status).toBe('waiting');
});

test('a window that was closed stays closed for this assignment, until the passenger wants it back', () => {
  const {controller, phase, last} = openWindow();
  controller.setRide(ride('assigned', 1));
  // Opening does nothing before the car waits, and it leaves no dismissal behind that would keep
  // the next record closed.
  controller.open();
  expect(phase()).toBe('closed');

  controller.setRide(ride('waiting', 2));
  controller.close('user');
  expect(last()).toMatchObject({phase: 'closed', reason: 'user'});
  controller.setRide(ride('waiting', 3));
  expect(last()).toMatchObject({phase: 'closed', reason: ''});
  controller.open();
  expect(last()).toMatchObject({phase: 'boarding', arrival: 'restored', reason: 'user'});

  controller.close('user');
  controller.setRide(ride('waiting', 4, {driver: {...DRIVER, id: 'd2'}}));
  expect(phase()).toBe('boarding');
  controller.close('user');
  // Forgetting the ride also marks the window dismissed, but the key falls back to that of no
  // ride. The same record then counts as a new assignment, which clears the dismissal.
  controller.setRide(null); // the ride screen was left, and comes back
  controller.setRide(ride('waiting', 4, {driver: {...DRIVER, id: 'd2'}}));
  expect(last()).toMatchObject({phase: 'boarding', arrival: 'restored'});
});

// Each case allows the stage to drive off, so it is the named condition alone that closes the
// window.
test.each<[string, BoardingHooks, boolean]>([
  ['the device is spared the stage', {reduced: () => true, canAnimateDeparture: () => true}, false],
  ['nobody looks', {canPrepareDeparture: () => false, canAnimateDeparture: () => true}, false],
  ['the passenger had closed the window', {canAnimateDeparture: () => true}, true],
])('the ride starts on the map at once when %s', (_, hooks, dismissed) => {
  const {controller, phase, log, waiting} = openWindow(hooks);
  controller.setRide(ride('waiting', 1));
  if (dismissed) controller.close('user');
  controller.setRide(ride('in_progress', 2));
  // A repeated `in_progress` doesn't start a second departure, and `open` is refused once the car
  // no longer waits.
  controller.setRide(ride('in_progress', 3));
  controller.open();
  expect([phase(), waiting()]).toEqual(['closed', 0]);
  expect(log).not.toContain('departing');
});

test('a departure waits a moment for its stage, and no longer', () => {
  let drawn = false;
  const hooks = {canPrepareDeparture: () => true, canAnimateDeparture: () => drawn};
  const late = openWindow(hooks);
  late.controller.setRide(ride('waiting', 1));
  late.controller.setRide(ride('in_progress', 2));
  // The wait is 1400 ms: at 1399 its job is not yet due, and one more millisecond closes the
  // window.
  late.pass(1399);
  expect(late.phase()).toBe('preparing');
  late.pass(1);
  expect(late.phase()).toBe('closed');

  const soon = openWindow(hooks);
  soon.controller.setRide(ride('waiting', 1));
  // A stage report during `boarding` changes nothing; the one after the ride has started turns
  // `preparing` into `departing`. That swaps the 1400 ms timer for the departure's own guard, so
  // passing 1400 ms no longer closes the window.
  soon.controller.sceneReady();
  soon.controller.setRide(ride('in_progress', 2));
  drawn = true;
  soon.controller.sceneReady();
  soon.pass(1400);
  expect(soon.phase()).toBe('departing');
});

test('the map is asked once it has the record, and takes the view when both it and the stage are there', async () => {
  const asked: unknown[] = [];
  let answer = (_: {ready: boolean}) => {};
  const {controller, log, last, pass, phase, waiting} = openWindow({
    canAnimateDeparture: () => true,
    prepareMap(context) {
      asked.push(context);
      return new Promise(resolve => {
        answer = resolve;
      });
    },
  });
  controller.setRide(ride('waiting', 1));
  controller.setRide(ride('in_progress', 2));
  // The controller yields once before it calls `prepareMap`, so nothing has been asked in the same
  // task.
  expect([phase(), asked.length]).toEqual(['departing', 0]); // the rest of the task hands the record to the map
  await settle();
  expect(asked).toEqual([{identity: controller.state().identity, rideId: 'r1'}]);

  // The stage is done but the map has not answered, so the end is remembered and the later answer
  // completes the handover.
  controller.finishDeparture();
  expect(phase()).toBe('departing');
  answer({ready: true});
  await settle();
  expect(last()).toMatchObject({phase: 'map', handoff: 'spatial'});
  pass(1100);
  // The map is cancelled on closing even after a good handover, because its preparation counts as
  // open until then.
  expect(log).toEqual(['boarding', 'departing', 'reveal 1100', 'map', 'cancel', 'closed']);
  expect(waiting()).toBe(0);
});

// A failing map is cancelled at once and not again on closing, so `cancel` comes before `map`. In
// the other two cases the preparation stays open until the window closes. A `revealMap` that
// returns false turns a spatial handover into a dissolve.
test.each<[string, BoardingHooks, string[]]>([
  ['has no car to show', {prepareMap: async () => ({ready: false})}, ['map', 'cancel', 'closed']],
  ['fails', {prepareMap: async () => Promise.reject(new Error('No map.'))}, ['cancel', 'map', 'closed']],
  ['loses its car', {prepareMap: async () => ({ready: true}), revealMap: () => false}, ['map', 'cancel', 'closed']],
])('the window dissolves over a map that %s', async (_, hooks, steps) => {
  const {controller, log, last, pass} = openWindow({canAnimateDeparture: () => true, ...hooks});
  controller.setRide(ride('waiting', 1));
  controller.setRide(ride('in_progress', 2));
  await settle();
  controller.finishDeparture();
  expect(last()).toMatchObject({phase: 'map', handoff: 'dissolve'});
  pass(1100);
  expect(log).toEqual(['boarding', 'departing', ...steps]);
});

test.each([
  ['a map that is ready gets the view', true, 'map'],
  ['a map that is not ready is shown as it is', false, 'closed'],
])('a stage that never ends its departure: %s', async (_, ready, end) => {
  const {controller, phase, pass} = openWindow({
    canAnimateDeparture: () => true,
    prepareMap: () => (ready ? Promise.resolve({ready}) : new Promise(() => {})),
  });
  controller.setRide(ride('waiting', 1));
  controller.setRide(ride('in_progress', 2));
  await settle();
  // The guard fires 6500 ms after the departure began. By then a ready map takes the view as if
  // the stage had finished, while a promise that never settles leaves nothing to hand over to.
  pass(6499);
  expect(phase()).toBe('departing');
  pass(1);
  expect(phase()).toBe(end);
});

test('the end of the ride closes a departure, whose map answers to nobody', async () => {
  let answer = (_: {ready: boolean}) => {};
  const {controller, log, waiting} = openWindow({
    canAnimateDeparture: () => true,
    prepareMap: () =>
      new Promise(resolve => {
        answer = resolve;
      }),
  });
  controller.setRide(ride('waiting', 1));
  controller.setRide(ride('in_progress', 2));
  await settle();
  controller.setRide(ride('completed', 3));
  // Completion has already moved the preparation count on, so this answer is dropped as stale and
  // `finishDeparture` finds no departure to end.
  answer({ready: true});
  await settle();
  controller.finishDeparture();
  expect(log).toEqual(['boarding', 'departing', 'cancel', 'closed']);
  expect(waiting()).toBe(0);
});

test('a window that finds no stage while it paints the departure closes for good', async () => {
  const asked: unknown[] = [];
  const {controller, waiting} = openWindow({
    canAnimateDeparture: () => true,
    // Closes from inside the paint, before the map is asked. The guard was set before that paint,
    // so the close must clear it too; the nested paint has phase `closed` and doesn't close again.
    paint: ({phase}) => phase === 'departing' && controller.close(),
    prepareMap: async context => {
      asked.push(context);
      return {ready: true};
    },
  });
  controller.setRide(ride('waiting', 1));
  controller.setRide(ride('in_progress', 2));
  await settle();
  expect([controller.state().phase, waiting(), asked]).toEqual(['closed', 0, []]);
});

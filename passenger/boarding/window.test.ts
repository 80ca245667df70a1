// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {pageMarkup} from '../../build/page-markup.ts';
import type {DepartureAnchor} from '../../shared/mobility-map/contract.ts';
import {page} from '../../shared/page-scope.ts';
import '../../shared/vehicle-presentation/index.ts';
import {DRIVER, ride} from './boarding.fixture.ts';
import {createPrefetch} from './prefetch.ts';
import type {BoardingSceneApi, BoardingSceneOptions} from './stage-contract.ts';
import {createWindow} from './window.ts';

const $ = (id: string) => document.getElementById(id) as HTMLElement;

/** Every stage that was built, with what it was told. */
let stages: {options: BoardingSceneOptions; told: unknown[][]}[] = [];

const warmBoardingScene = vi.fn(async () => ({ready: true}));
const loadStage = vi.fn(async () => ({
  warmBoardingScene,
  mountBoardingScene(_: HTMLElement, options: BoardingSceneOptions): BoardingSceneApi {
    const told: unknown[][] = [];
    stages.push({options, told});
    // Whatever name is asked for, the answer is a function that records the name with its
    // arguments and returns undefined. That includes `then`, so this object must not be awaited or
    // returned from an async function.
    return new Proxy({} as BoardingSceneApi, {
      get:
        (_, name) =>
        (...value: unknown[]) =>
          void told.push([name, ...value]),
    });
  },
}));

/**
 * Throws instead of answering undefined, so a test that expected a stage fails with a clear
 * message.
 */
const newest = () => {
  const stage = stages.at(-1);
  if (!stage) throw new Error('No stage was built.');
  return stage;
};

let hidden = false;

function openPage() {
  // The elements have to be in the document before `createWindow` runs, because it looks them up
  // at once.
  document.body.innerHTML = pageMarkup().replace(/<script[\s\S]*?<\/script>|<link[^>]*>/g, '');
  return createWindow({loadStage});
}

/**
 * One millisecond is enough for the promises of a mount to run through, and far too short for the
 * 1100 ms hold of an arrival or the 700 ms limit on the entrance.
 */
const settle = () => vi.advanceTimersByTimeAsync(1);

beforeEach(() => {
  vi.useFakeTimers();
  // The getter reads the variable on each access, so a test can hide the page midway. No event
  // goes with it; the test has to report the change itself.
  vi.spyOn(document, 'hidden', 'get').mockImplementation(() => hidden);
  hidden = false;
  stages = [];
  loadStage.mockClear();
});

afterEach(() => {
  vi.useRealTimers();
  // The fakes live on the shared page scope and would otherwise reach into the next test.
  for (const name of ['OstrelBoardingMap', 'PassengerJourneyMotion', 'OstrelFindVehicle'] as const) delete page[name];
});

test('the stage drives off and aims at the car that the map shows, in its own pixels', async () => {
  const anchor = {x: 200, y: 300, vehicleWidthPx: 40, vehicleHeightPx: 60, relativeHeadingDeg: 0, pitch: 50};
  let onFrame = (_: DepartureAnchor) => {};
  page.OstrelBoardingMap = {
    // Keeps the callback that the window passes in, so that the test can play the map's frames by
    // hand.
    async prepare({onFrame: hears = onFrame}) {
      onFrame = hears;
      return {ready: true, durationMs: 1100, anchor};
    },
    reveal(options) {
      // The window hands over a new callback here, so the frame sent after the reveal comes in
      // through this one.
      onFrame = options.onFrame ?? onFrame;
      return true;
    },
    cancel: vi.fn(),
  };
  const {controller, covered} = openPage();
  // With the stage's corner at (20, 100), the map's anchor at (200, 300) becomes (180, 200) in the
  // stage's own pixels.
  vi.spyOn($('boarding-stage'), 'getBoundingClientRect').mockReturnValue(new DOMRect(20, 100, 390, 844));
  controller.setRide(ride('assigned', 1));
  controller.setRide(ride('waiting', 2));
  await settle();
  newest().options.onReady();
  await settle();
  expect([$('boarding-experience').dataset['phase'], covered()]).toEqual(['boarding', true]);

  controller.setRide(ride('in_progress', 3));
  await settle();
  onFrame({...anchor, x: 210});
  newest().options.onDepartureEnd();
  expect($('s-active').dataset['boarding']).toBe('map');
  expect([$('boarding-experience').dataset['handoff'], covered()]).toEqual(['spatial', false]);
  // The window is in its `map` phase by now, and the anchor must still get through, since the
  // stage's car is on its way to the map's.
  onFrame({...anchor, x: 220});
  // The order matters: the first target comes from the answer of `prepare`, the second from a
  // frame during the departure. The `map` phase then stops the drawing, and the last target
  // follows after that.
  expect(newest().told).toEqual([
    ['setPhase', 'boarding'],
    ['setRunning', true],
    ['setTheme', 'dark'],
    ['setPhase', 'departing'],
    ['setRunning', true],
    ['setHandoffTarget', {...anchor, x: 180, y: 200}],
    ['setHandoffTarget', {...anchor, x: 190, y: 200}],
    ['setRunning', false],
    ['setHandoffTarget', {...anchor, x: 200, y: 200}],
  ]);
  await vi.advanceTimersByTimeAsync(1100);
  expect($('boarding-experience').hidden).toBe(true);
  expect(newest().told.at(-1)).toEqual(['destroy']);
});

test('a map that fails leaves the car to drive off by itself', async () => {
  const cancel = vi.fn();
  page.OstrelBoardingMap = {prepare: () => Promise.reject(new Error()), reveal: () => true, cancel};
  const {controller} = openPage();
  controller.setRide(ride('waiting', 1));
  await settle();
  newest().options.onReady();
  await settle();
  controller.setRide(ride('in_progress', 2));
  await settle();
  // The stage waits with its door closed until it hears about the map's car, so a failed `prepare`
  // has to be passed on as null rather than left unsaid.
  expect(newest().told.at(-1)).toEqual(['setHandoffTarget', null]);
  expect(cancel).toHaveBeenCalled();
  newest().options.onDepartureEnd();
  expect($('boarding-experience').dataset['handoff']).toBe('dissolve');
});

test('the stage is built once the window has risen, and rests beneath the finder', async () => {
  let risen = () => {};
  const rise = new Promise<void>(resolve => {
    risen = resolve;
  });
  // The entrance waits for this promise, so the test decides when the window stands.
  page.PassengerJourneyMotion = {arrivalSettled: () => rise};
  const {controller, finderMoved} = openPage();
  const finder = $('find-vehicle-dialog') as HTMLDialogElement;
  controller.setRide(ride('waiting', 1));
  await settle();
  expect(stages).toEqual([]);
  risen();
  await settle();
  newest().options.onReady();

  // The window asks the dialog itself whether it is open and turns to the reported value only
  // where there is no such dialog. Both are therefore changed together, and the dialog first.
  finder.open = true;
  finderMoved(true);
  expect(newest().told.at(-1)).toEqual(['setRunning', false]);
  finder.open = false;
  finderMoved(false);
  expect(newest().told.at(-1)).toEqual(['setRunning', true]);
});

test('a release without a stage shows the picture, fetches nothing, and starts the ride on the map', async () => {
  const {controller} = openPage();
  // Hiding the stage's element stands for a release without a stage. The picture is painted before
  // that limit is checked, which is why it still appears.
  $('boarding-stage').hidden = true;
  const fetched = vi.spyOn(globalThis, 'fetch');
  const prefetch = createPrefetch({loadStage, staged: () => false});
  expect(prefetch.start(ride('assigned', 1))).toBe(false);
  controller.setRide(ride('waiting', 2));
  // Longer than the 3000 ms after which an idle prefetch would run at the latest, so a fetch that
  // only came late would show up too.
  await vi.advanceTimersByTimeAsync(5000);
  const picture = $('boarding-fallback') as HTMLImageElement;
  expect([picture.hidden, picture.src.endsWith('/models/passenger-hyundai-preview.png')]).toEqual([false, true]);
  expect([loadStage.mock.calls.length, fetched.mock.calls.length]).toEqual([0, 0]);
  controller.setRide(ride('in_progress', 3));
  expect([$('boarding-experience').hidden, 'boarding' in $('s-active').dataset]).toEqual([true, false]);
});

test('a page that is hidden pauses the waiting car, and ends a departure for good', async () => {
  // Changes what `document.hidden` answers and then tells the window, as the page's own listener
  // would.
  const look = (away: boolean) => {
    hidden = away;
    boarding.visibilityChanged();
  };
  const boarding = openPage();
  boarding.controller.setRide(ride('waiting', 1));
  await settle();
  newest().options.onReady();
  look(true);
  expect(newest().told.at(-1)).toEqual(['setRunning', false]);
  look(false);
  expect(newest().told.at(-1)).toEqual(['setRunning', true]);

  // Hiding the page only pauses a waiting car, but closes the window once the car is leaving.
  // Neither the return of the page nor a further record of the same ride opens it again.
  boarding.controller.setRide(ride('in_progress', 2));
  look(true);
  look(false);
  boarding.controller.setRide(ride('in_progress', 3));
  expect($('boarding-experience').hidden).toBe(true);
});

test('a stage that comes too late, or for another car, is not shown', async () => {
  const {controller} = openPage();
  controller.setRide(ride('waiting', 1));
  // Closing releases the stage while its mount still waits for the entrance. The mount then finds
  // its ticket outdated and builds nothing.
  controller.close('user');
  await settle();
  expect(stages).toEqual([]);

  controller.open();
  await settle();
  const {options, told} = newest();
  // Another driver makes another assignment, so the old scene is destroyed at once and a second
  // one is mounted.
  controller.setRide(ride('waiting', 2, {driver: {...DRIVER, id: 'd2'}}));
  expect(told.at(-1)).toEqual(['destroy']);
  // Both calls come from the destroyed scene. Its ticket has expired, so they neither mark the
  // stage ready nor bring down the mount that has just begun.
  options.onReady();
  options.onFailure();
  expect($('boarding-stage').dataset['ready']).toBe('false');
  await settle();
  expect(stages).toHaveLength(2);
});

test('while the picture of the next car is on its way, the one before does not stand for it', async () => {
  const {controller} = openPage();
  const picture = $('boarding-fallback') as HTMLImageElement;
  const comes = () => picture.hasAttribute('data-coming');
  // A picture that is not complete when its address is set gets `data-coming`, which stays until
  // its `load` event.
  vi.spyOn(picture, 'complete', 'get').mockReturnValue(false);
  controller.setRide(ride('waiting', 1));
  picture.dispatchEvent(new Event('load'));
  // The same car keeps its address, so the picture is not asked for again and the mark does not
  // return.
  controller.setRide(ride('waiting', 2));
  expect(comes()).toBe(false);
  const vehicle = {make: 'Toyota', model: 'Corolla', plate: 'РВ 7312 ТА'};
  controller.setRide(ride('waiting', 3, {driver: {...DRIVER, id: 'd2', vehicle}}));
  expect([picture.src.includes('corolla'), comes()]).toEqual([true, true]);
  picture.dispatchEvent(new Event('load'));
  expect(comes()).toBe(false);
});

test('a stage that fails leaves the picture while the car waits, and the map once it leaves', async () => {
  const {controller, refresh, stageState} = openPage();
  controller.setRide(ride('waiting', 1));
  await settle();
  newest().options.onFailure();
  expect([$('boarding-experience').hidden, stageState().unavailable]).toEqual([false, true]);
  // A failure is not final: with nothing mounted, the next `show` tries again, which makes the
  // second of the two stages counted below.
  refresh();
  await settle();
  newest().options.onReady();
  controller.setRide(ride('in_progress', 2));
  // The car is leaving now, so the failure closes the window instead of falling back to the
  // picture.
  newest().options.onFailure();
  expect([stages.length, $('boarding-experience').hidden]).toEqual([2, true]);
});

test('from the second arrival on the picture waits for the car to roll in', async () => {
  const {controller} = openPage();
  const arrival = () => $('boarding-experience').dataset['arrival'];
  const arrive = async (id: string) => {
    controller.setRide(ride('assigned', 1, {id}));
    controller.setRide(ride('waiting', 2, {id}));
    await settle();
  };
  await arrive('r1');
  // No street was drawn in this window yet, so there is no hold and the car does not roll in. The
  // `onReady` that follows is what allows it for the next ride.
  expect([arrival(), newest().options.arrive]).toEqual(['restored', false]);
  newest().options.onReady();

  await arrive('r2');
  expect([arrival(), newest().options.arrive]).toEqual(['live', true]);
  // The second stage never reports that it is ready, so the end of the 1100 ms hold shows the
  // picture and tells the scene to settle.
  await vi.advanceTimersByTimeAsync(1100);
  expect([arrival(), newest().told.at(-1)]).toEqual(['restored', ['settle']]);
});

test('the window goes back into the panel, and a second thought on its way keeps it', async () => {
  let sunk = () => {};
  let running: '' | 'close' = '';
  page.PassengerJourneyMotion = {
    arrivalFrom: () => 400,
    arrival: vi.fn(() => true),
    // Holds `after` back, as a running animation would, so the window stays on the page until
    // `sunk` is called.
    arrivalClose(_, {after = () => {}} = {}) {
      running = 'close';
      sunk = after;
      return true;
    },
    arrivalRunning: () => running,
    arrivalSettled: () => null,
    // Ends the descent early, and with it runs the callback that hides the frame.
    arrivalEnd() {
      running = '';
      sunk();
    },
  };
  Object.assign(page, {OstrelFindVehicle: {canOpen: () => true, open() {}}});
  const {controller} = openPage();
  const frame = $('boarding-experience');
  const reopen = $('active-boarding');
  reopen.hidden = false;
  reopen.focus();
  controller.setRide(ride('waiting', 1));
  await settle();
  expect(document.activeElement).toBe($('boarding-find-vehicle'));

  controller.close('user');
  // The focus returns to the button that had it before the window opened, even while the window is
  // still on its way down.
  expect([frame.hidden, document.activeElement]).toEqual([false, reopen]);
  // Opening first ends the descent, which hides the frame for an instant. Only so does it count as
  // opening anew and rise again from 400.
  controller.open();
  expect(frame.hidden).toBe(false);
  expect(page.PassengerJourneyMotion.arrival).toHaveBeenCalledWith(frame, {from: 400, live: false});
  controller.close('user');
  sunk();
  expect(frame.hidden).toBe(true);
});

test('the model of the coming car is fetched once, in an idle moment, and dropped for another car', async () => {
  const fetched = vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response('model'));
  openPage();
  let mapComesFirst = true;
  const prefetch = createPrefetch({loadStage, staged: () => false, mapComesFirst: () => mapComesFirst});
  const coming = ride('assigned', 1);
  // A refusal leaves no job behind, so the same ride can be asked for again as soon as the map is
  // done.
  expect(prefetch.start(coming)).toBe(false);
  mapComesFirst = false;
  // The second record has the same assignment and model address, so it is answered with true
  // without a second job.
  expect([prefetch.start(coming), prefetch.start({...coming, version: 2})]).toEqual([true, true]);
  expect(fetched).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(3000);
  expect(fetched.mock.calls.map(([address]) => address)).toEqual(['/models/passenger-hyundai-boarding.glb']);
  expect(warmBoardingScene).toHaveBeenCalledOnce();

  const signal = fetched.mock.calls[0]?.[1]?.signal;
  // A finished job is kept, so that its car is not fetched twice; another driver's ride still
  // replaces it and aborts its signal.
  prefetch.start(ride('assigned', 3, {driver: {...DRIVER, id: 'd2'}}));
  expect(signal?.aborted).toBe(true);
  prefetch.cancel();
});

test('a page that the browser had put aside shows the taxi again', async () => {
  openPage();
  // The module binds its window while it is being imported, so the markup has to be there before.
  await import('./index.ts');
  $('s-active').classList.add('visible');
  const waits = ride('waiting', 2);
  Object.assign(globalThis, {currentRide: waits});
  page.OstrelBoarding?.setRide(waits);
  window.dispatchEvent(new Event('pagehide'));
  expect(page.OstrelBoarding?.state().covered).toBe(false);
  // Without `persisted` the handler would take this for an ordinary load and leave the window
  // closed.
  window.dispatchEvent(Object.assign(new Event('pageshow'), {persisted: true}));
  expect(page.OstrelBoarding?.state().covered).toBe(true);
  Object.assign(globalThis, {currentRide: undefined});
});

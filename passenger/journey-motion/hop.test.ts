// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {$, leftovers, look, moving, openPage, plateTop, seen, shift, topOf, turn} from './stage.fixture.ts';

beforeEach(() => void vi.useFakeTimers());
// The stubs of requestAnimationFrame and reportError below must not reach the next test, and
// neither may the fake clock.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/**
 * Moves the fake clock by hand. Waits written as FIRST_FRAME + n mean n ms after the frame in
 * which a hop sets its surfaces moving.
 */
const pass = (ms: number) => vi.advanceTimersByTime(ms);
const FIRST_FRAME = 16;

test('an order lifts the searching sheet on the plate while the options leave below', () => {
  const {show, motion} = openPage('s-options');
  const apply = show('s-searching');
  expect(apply).toHaveBeenCalledOnce();
  // A hop away from the options starts the plate at innerHeight - 24, so 776 stands for a window
  // 800 px high.
  expect(plateTop()).toBe(776);
  pass(FIRST_FRAME + 100);
  expect(plateTop()).toBeLessThan(776);
  // The sheet rides on the plate, so their tops may differ by less than half a pixel halfway
  // through.
  expect(plateTop()).toBeCloseTo(topOf($('.searching-sheet')), 0);
  expect(shift($('.options-sheet'))).toBeGreaterThan(0);
  pass(500);
  expect([motion.hopping(), leftovers()]).toEqual([false, []]);
});

test('a hop that is cut by the way back goes on from where the plate is seen', () => {
  const {show, motion} = openPage('s-home');
  const landed = vi.fn();
  show('s-searching');
  motion.afterHop(landed);
  pass(FIRST_FRAME + 100);
  // Inside this test the number hides the imported helper of the same name.
  const seen = plateTop();
  expect(seen).toBeGreaterThan(460);
  expect(seen).toBeLessThan(500);

  show('s-home');
  expect(plateTop()).toBeCloseTo(seen ?? 0, 0);
  pass(FIRST_FRAME);
  // A precision of -1 lets toBeCloseTo accept a difference below 5 px, which leaves room for one
  // frame of motion.
  expect(topOf($('#passenger-booking-dock'))).toBeCloseTo(seen ?? 0, -1);
  // The interrupted hop hands its callbacks to the one that replaces it, so they wait for the
  // second landing and run once.
  expect(landed).not.toHaveBeenCalled();
  pass(500);
  expect(landed).toHaveBeenCalledOnce();
  expect([motion.hopping(), leftovers()]).toEqual([false, []]);
});

test('options that were leaving come back from where they are seen', () => {
  const {show} = openPage('s-options');
  show('s-searching');
  pass(FIRST_FRAME + 70);
  const place = shift($('.options-sheet'));
  expect(place).toBeGreaterThan(100);
  show('s-options');
  // The returning sheet is written at the shift it was seen with, not at the place under the
  // window where a new sheet waits.
  expect(shift($('.options-sheet'))).toBeCloseTo(place, -1);
  pass(FIRST_FRAME);
  expect(shift($('.options-sheet'))).toBeLessThanOrEqual(place);
  pass(600);
  expect(leftovers()).toEqual([]);
});

test('what is still fading in when the next hop comes is not left half seen', () => {
  const {show} = openPage('s-options');
  $('#passenger-map-display').hidden = true;
  // The picker appears while the change is being applied, so the first hop counts it among what
  // fades in. The second hop has to take that unfinished fade over and clear its opacity at the
  // end.
  document.addEventListener('screenchange', () => $('#passenger-map-display').toggleAttribute('hidden', false), {
    once: true,
  });
  show('s-searching');
  pass(FIRST_FRAME + 130);
  show('s-home');
  pass(600);
  expect(leftovers()).toEqual([]);
});

type Stage = ReturnType<typeof openPage>;

test.each([
  {cut: 'a hidden page', by: ({device}: Stage) => look(device, true)},
  {cut: 'a screen without a sheet', by: ({show}: Stage) => void show('s-active')},
  {cut: 'a phone that is turned', by: () => turn()},
  {
    cut: 'a tap on the next step right after the way back',
    // The way back takes over the hop together with its callbacks; the step from s-home to s-dest
    // then lands it, because steps of the order do not hop.
    by({show}: Stage) {
      show('s-home');
      show('s-dest');
    },
  },
])('$cut lands a hop at once, and its callbacks run once', ({by}) => {
  // The cuts fall before the first frame, right on it, 60 ms into the motion and 390 ms into it.
  // Work given to afterSurfaces waits in a different place in each phase, yet it must have run by
  // the time the cut returns.
  for (const moment of [0, FIRST_FRAME, FIRST_FRAME + 60, FIRST_FRAME + 390]) {
    const stage = openPage('s-options');
    const [landed, moved] = [vi.fn(), vi.fn()];
    stage.show('s-searching');
    stage.motion.afterHop(landed);
    stage.motion.afterSurfaces(moved);
    pass(moment);
    by(stage);
    expect([landed, moved].map(({mock}) => mock.calls.length)).toEqual([1, 1]);
    pass(2000);
    // Two more seconds would let a forgotten timer or frame run the callbacks a second time.
    expect([landed, moved].map(({mock}) => mock.calls.length)).toEqual([1, 1]);
    expect(leftovers()).toEqual([]);
  }
});

test('where frames come late, the new sheet has its words from the first one', () => {
  const {show} = openPage('s-home');
  const frames: FrameRequestCallback[] = [];
  // Frames are only collected here, and the new length of the list serves as the handle. The test
  // runs the first one itself, 300 ms late.
  vi.stubGlobal('requestAnimationFrame', (frame: FrameRequestCallback) => frames.push(frame));
  show('s-searching');
  expect(seen($('.searching-sheet'), 'opacity')).toBe('0');
  pass(300);
  frames[0]?.(0);
  expect(['#passenger-booking-dock', '.searching-sheet'].map(sheet => seen($(sheet), 'opacity'))).toEqual(['0', '1']);
  pass(1500);
  expect(leftovers()).toEqual([]);
});

test('a hop whose first frame never comes lands by itself', () => {
  const {show, motion} = openPage('s-options');
  const landed = vi.fn();
  // The callback is dropped, so only the hop's own limit of 1400 ms can end it: nothing at 1399,
  // landed one later.
  vi.stubGlobal('requestAnimationFrame', () => 1);
  show('s-searching');
  motion.afterHop(landed);
  pass(1399);
  expect(landed).not.toHaveBeenCalled();
  pass(1);
  expect(landed).toHaveBeenCalledOnce();
  expect(leftovers()).toEqual([]);
});

test('work for after a hop runs in the next frame when there is none, also when the page is hidden before', () => {
  const {motion, device} = openPage('s-home');
  const order: string[] = [];
  // A callback that throws is reported and must not keep the next one from running.
  vi.stubGlobal('reportError', () => order.push('reported'));
  motion.afterHop(() => {
    throw new Error('of somebody else');
  });
  motion.afterHop(() => void order.push('next'));
  expect(order).toEqual([]);
  look(device, true);
  expect(order).toEqual(['reported', 'next']);
  // The frame that was booked for this work has been cancelled, so the list does not grow.
  pass(100);
  expect(order).toHaveLength(2);
});

test('in a wide window the sheets pass at the lower edge, and no plate shows', () => {
  const {show} = openPage('s-home', {floating: true});
  show('s-searching');
  pass(FIRST_FRAME + 50);
  // A floating layout makes an edge hop, in which both sheets slide by themselves and the plate is
  // never shown.
  expect(plateTop()).toBeNull();
  expect(shift($('.searching-sheet'))).toBeGreaterThan(0);
  expect(shift($('#passenger-booking-dock'))).toBeGreaterThan(0);
  pass(500);
  expect(leftovers()).toEqual([]);
});

test('steps of the order stand in place at once; only the heading tells of them', () => {
  const {show, motion} = openPage('s-home');
  show('s-pin');
  // This pair is in SWAP_HOPS: the sheet is swapped at once and only its heading gets a short
  // entrance.
  expect([motion.hopping(), moving($('.pin-sheet')), moving($('.pin-sheet h1'))]).toEqual([false, false, true]);
});

test.each([{reduced: true}, {hidden: true}])('with %o every screen is there at once', device => {
  const {show, motion} = openPage('s-options', device);
  expect(show('s-searching')).toHaveBeenCalledOnce();
  expect([motion.hopping(), plateTop(), leftovers()]).toEqual([false, null, []]);
});

// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page} from '../../shared/page-scope.ts';
import {landAt} from './land-at.ts';
import {$, leftovers, look, openPage, plateTop, seen, shift, topOf} from './stage.fixture.ts';

// The fixture places its animations by `performance.now` and ends them by `setTimeout`, so both
// have to stand still until a test moves the clock.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  // This is a plain assignment on `page`, which restoring mocks does not undo and `openPage` does
  // not clear.
  delete page.OstrelHaptic;
});

/**
 * This advance is synchronous: promise callbacks do not run in between. A test that waits for a
 * promise uses the async variant and awaits it.
 */
const pass = (ms: number) => vi.advanceTimersByTime(ms);
const FRAME = 16;
const panel = () => $('#active-arrival-panel');
const stage = () => $('#boarding-experience');

// The direction does not count, so 300 and -300 both give 241. A shorter way looks landed earlier
// (100 px after 183 ms), and a way under 2 px, or no duration, gives 0.
test.each([
  [300, 330, 241],
  [-300, 330, 241],
  [100, 330, 183],
  [1.9, 330, 0],
  [300, 0, 0],
])('a way of %d px over %d ms looks landed after %d ms', (distance, duration, landing) => {
  expect(landAt(distance, duration)).toBe(landing);
});

/** The shell's steps when a driver accepts. */
function accept({motion, show}: ReturnType<typeof openPage>) {
  // The starting place is read while the old screen still stands. `expectFound` has to come before
  // `deferRideScene`, which otherwise answers false and holds no map.
  const from = motion.foundFrom();
  motion.expectFound();
  show('s-active');
  const map = vi.fn();
  const held = motion.deferRideScene(map);
  const runs = motion.found(panel(), {from});
  return {from, map, held, runs};
}

test('the ride panel rises from the searching sheet, and its map starts once it has landed', () => {
  const opened = openPage('s-searching');
  const pulse = vi.fn(() => true);
  page.OstrelHaptic = pulse;
  const {from, map, held, runs} = accept(opened);
  // 460 is where the searching sheet rests. The panel rests at 400, so it has 60 px to go, the
  // distance that `landAt` gets below.
  expect([from, held, runs]).toEqual([460, true, true]);
  pass(FRAME);
  expect(topOf(panel())).toBe(460);
  const landing = landAt(60, 330);
  // The two advances pin the moment to the millisecond: 33 ms after the landing the pulse has come
  // but the map has not, and 1 ms later the map starts.
  pass(landing + 33);
  expect(pulse).toHaveBeenCalledWith('confirm');
  expect(map).not.toHaveBeenCalled();
  pass(1);
  expect(map).toHaveBeenCalledOnce();
  // A second of waiting also outlasts the 700 ms limit for a held map, so a limit that was not
  // called off would show as a second call.
  pass(1000);
  expect(map).toHaveBeenCalledOnce();
  expect(leftovers()).toEqual([]);
});

test('a driver who accepts while the order still rises takes the panel over where the plate is seen', () => {
  const opened = openPage('s-options');
  opened.show('s-searching');
  // One frame starts the rise and 100 ms more leave the plate on its way, so its place is neither
  // the start nor the rest.
  pass(FRAME + 100);
  const plate = plateTop();
  const {from} = accept(opened);
  expect(from).toBe(plate);
  pass(FRAME);
  // A precision of -1 accepts a difference of less than 5 px, which leaves room for the movement
  // of the first frame.
  expect(topOf(panel())).toBeCloseTo(plate ?? 0, -1);
  pass(1000);
  expect(leftovers()).toEqual([]);
});

test('the map never waits longer than the panel can take, and not at all where nothing moves', () => {
  const opened = openPage('s-searching');
  const map = vi.fn();
  expect(opened.motion.deferRideScene(map)).toBe(false);
  opened.motion.expectFound();
  expect(opened.motion.deferRideScene(map)).toBe(true);
  // `found` is not called here, so the limit alone has to release the map.
  pass(700);
  expect(map).toHaveBeenCalledOnce();

  const still = accept(openPage('s-searching', {reduced: true}));
  expect([still.held, still.runs]).toEqual([false, false]);
});

test('a time of arrival that waits for the landing is there as soon as the motion is cut', () => {
  const opened = openPage('s-searching');
  const roll = vi.fn();
  // Assigned after `openPage`, which deletes `page.OstrelMotion`. With `roll` as its one member,
  // `runtime.ts` uses its own answers for everything else.
  page.OstrelMotion = {roll} as unknown as NonNullable<typeof page.OstrelMotion>;
  const {map} = accept(opened);
  const line = $('.active-eta-duration');
  // The markup holds "4 мин" from the start, so a missing 4 proves that the time has been taken
  // out until the landing.
  expect(line.textContent).not.toContain('4');
  look(opened.device, true);
  expect(line.textContent).toBe('4 мин');
  pass(0);
  expect(map).toHaveBeenCalledOnce();
  pass(1000);
  expect(roll).not.toHaveBeenCalled();
  delete page.OstrelMotion;
});

/** The arrival's window as its own screen opens and closes it. */
function windowOf({motion}: ReturnType<typeof openPage>) {
  const gone = vi.fn(() => stage().toggleAttribute('hidden', true));
  return {
    gone,
    open() {
      // Ending the running close calls `gone`, which hides the stage. It therefore has to happen
      // before the stage is shown again, or the reopened window would stay hidden.
      if (motion.arrivalRunning() === 'close') motion.arrivalEnd();
      const from = motion.arrivalFrom();
      stage().hidden = false;
      return motion.arrival(stage(), {from});
    },
    close: () => motion.arrivalClose(stage(), {after: gone}),
  };
}

test('the window rises from the panel as it stood before it grew for the arrival', async () => {
  const opened = openPage('s-active');
  panel().style.translate = '0 90px';
  // The panel's resting 400 plus the shift of 90 gives 490. The shift is removed right after, so
  // the window can start at 490 only if that place was remembered.
  expect(opened.motion.arrivalPrepare()).toBe(490);
  panel().style.translate = '';
  const settled = vi.fn();
  expect(windowOf(opened).open()).toBe(true);
  void opened.motion.arrivalSettled()?.then(settled);
  expect([plateTop(), shift(stage()), seen(stage(), 'opacity')]).toEqual([490, 490, '0']);
  pass(FRAME);
  expect(Number(seen(stage(), 'opacity'))).toBeGreaterThan(0); // no frame shows a bare plate
  // The async advance lets the callback of `arrivalSettled` run as well; the synchronous one would
  // leave `settled` uncalled here.
  await vi.advanceTimersByTimeAsync(330);
  expect([settled.mock.calls.length, shift(stage())]).toEqual([1, 0]);
  pass(500);
  expect(leftovers()).toEqual([]);

  pass(0);
  // The remembered 490 served one opening. The answer is now the panel's own place, 400.
  expect(opened.motion.arrivalFrom()).toBe(400);
});

test('a window that is opened again while it closes turns back from where it is seen', () => {
  const opened = openPage('s-active');
  const {open, close, gone} = windowOf(opened);
  expect(close()).toBe(true);
  pass(FRAME + 60);
  const place = shift(stage());
  expect(place).toBeGreaterThan(20);
  open();
  // The interrupted close still owes its `after` work, and pays it once, at the moment of
  // reopening.
  expect(gone).toHaveBeenCalledOnce();
  expect([stage().hidden, opened.motion.arrivalRunning()]).toEqual([false, 'open']);
  expect(shift(stage())).toBeCloseTo(place, -1);
  pass(FRAME);
  // The first frame of the way back may move the window by less than 10 px; more would be seen as
  // a jump.
  expect(place - shift(stage())).toBeLessThan(10);

  pass(50);
  const back = shift(stage());
  close();
  expect(shift(stage())).toBeCloseTo(back, -1);
  pass(1000);
  // One call comes from the close that was interrupted, the other from the close that ran to its
  // end.
  expect(gone).toHaveBeenCalledTimes(2);
  expect(leftovers()).toEqual([]);
});

test('the finished ride stays in sight while the receipt rises over it in two beats', () => {
  const {motion, show} = openPage('s-active');
  const [onEnd, recap, freeze] = [vi.fn(), vi.fn(), vi.fn()];
  expect(motion.completion({onEnd, recap, freeze})).toBe(true);
  show('s-rate');
  const wrap = $('.rating-wrap');
  pass(FRAME);
  // `show` has left `visible` on the rating screen alone, so the motion itself must have put the
  // class back on the ride.
  expect($('#s-active').classList.contains('visible')).toBe(true);
  // The padding is 456: the window's height of 800 less the 368 at which the receipt halts in its
  // first beat, plus 24.
  expect(recap).toHaveBeenCalledWith({durationMs: 900, padding: {bottom: 800 - 368 + 24}});
  pass(340);
  expect(shift(wrap)).toBe(368);
  expect(onEnd).not.toHaveBeenCalled();
  // The first check came 356 ms after the start, with the receipt halted at 368. Another 480 ms
  // bring it to rest at 0, and by then the ride screen has lost its class.
  pass(110 + 370);
  expect(onEnd).toHaveBeenCalledOnce();
  expect([shift(wrap), $('#s-active').classList.contains('visible'), freeze.mock.calls.length]).toEqual([0, false, 0]);
  expect(leftovers()).toEqual([]);
});

test.each([
  {cut: 'the way home', by: ({show}: ReturnType<typeof openPage>) => void show('s-home')},
  {cut: 'a new ride', by: ({show}: ReturnType<typeof openPage>) => void show('s-active')},
  {cut: 'a hidden page', by: ({device}: ReturnType<typeof openPage>) => look(device, true)},
])('$cut gives the ride screen back at once, whenever it comes', ({by}) => {
  // The moments run from before the first frame (0) to late in the second beat. Each turn opens a
  // fresh page, which destroys the choreographer of the turn before.
  for (const moment of [0, FRAME, 200, 500, 800]) {
    const opened = openPage('s-active');
    const onEnd = vi.fn();
    opened.motion.completion({onEnd, recap: vi.fn()});
    opened.show('s-rate');
    pass(moment);
    by(opened);
    expect([onEnd.mock.calls.length, opened.motion.holding()]).toEqual([1, false]);
    // This outlasts the whole motion, so a timer that survived the cut would call `onEnd` again.
    pass(1500);
    expect(onEnd).toHaveBeenCalledOnce();
    expect(leftovers()).toEqual([]);
  }
});

test('a ride that ends beneath the arrival window is not held: there is no panel to rise from', () => {
  const {motion} = openPage('s-active');
  $('#s-active').dataset['boarding'] = 'boarding';
  expect(motion.completion({onEnd: vi.fn()})).toBe(false);
  // The phase still becomes `done`: refusing the motion does not hold up the journey's state.
  expect(document.documentElement.dataset['journeyPhase']).toBe('done');
});

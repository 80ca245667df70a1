// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import type {Aura} from '../../shared/aura/aura.ts';
import {page} from '../../shared/page-scope.ts';
import {$, type Device, look, openPage, shift, turn} from './stage.fixture.ts';

/**
 * Drives the searching light through a whole search without a network or a real glow. The script
 * element that the light appends is caught in this array, and a test lets it load or fail through
 * the handlers set on it. The glow it brings is a set of mocks, so the tests check which calls
 * reach it, where the canvas lies and when the light goes out. Timers are fake, and time passes
 * only where a test advances it.
 */
const scripts: HTMLScriptElement[] = [];

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(document.head, 'append').mockImplementation(script => void scripts.push(script as HTMLScriptElement));
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  // The light skips its script while this global is set, so one left over would keep the next test
  // from catching any.
  delete page.OstrelAura;
  scripts.length = 0;
});

/** A glow that only remembers what was asked of it, and its script, which the test lets arrive. */
function glow() {
  let idle: (() => void) | undefined;
  const view = {
    start: vi.fn(),
    stop: vi.fn(),
    pulse: vi.fn(),
    swell: vi.fn(),
    gather: vi.fn(),
    keepClear: vi.fn(),
    setTheme: vi.fn(),
    stats: vi.fn(),
    destroy: vi.fn(),
  };
  const mount = vi.fn((_canvas: HTMLCanvasElement, options?: {onIdle?(): void}) => {
    idle = options?.onIdle;
    return view as unknown as Aura;
  });
  return {
    view,
    mount,
    fade: () => idle?.(),
    async arrive(failed = false) {
      const script = scripts.at(-1);
      // The global has to be there before onload runs, because that handler rejects when it finds
      // none.
      if (!failed) page.OstrelAura = {mount};
      script?.[failed ? 'onerror' : 'onload']?.(new Event('load'));
      // Advancing by 0 ms lets the pending promises settle, so the search goes on past its wait
      // for the script.
      await vi.advanceTimersByTimeAsync(0);
    },
  };
}

test.each<Device>([{tier: 'low'}])('%o never fetches the light', async device => {
  const {motion, show} = openPage('s-home', device);
  show('s-options');
  show('s-searching');
  motion.aura('searching');
  // Longer than the 2000 ms and 300 ms that a prefetch may wait, so a late one would show up too.
  await vi.advanceTimersByTimeAsync(3000);
  expect(scripts).toEqual([]);
});

test('a script that could not be fetched is asked for again at the next search', async () => {
  const {view, arrive} = glow();
  const {motion} = openPage('s-searching');
  motion.aura('searching');
  await arrive(true);
  motion.aura('searching');
  expect(scripts).toHaveLength(2);
  await arrive();
  expect(view.start).toHaveBeenCalledOnce();
});

// A ring is due 120 ms after the tap, and the two counts are taken 5 ms and 125 ms after the
// script has arrived. At an age of 50, 70 ms are left, giving 0 and then 1. At 400 the ring is
// overdue and goes out at once. At 1600 the tap is past its 1500 ms and sends none.
test.each([
  {age: 50, rings: [0, 1]},
  {age: 400, rings: [1, 1]},
  {age: 1600, rings: [0, 0]},
])('an order tapped $age ms ago goes out as a ring from under the finger', async ({age, rings}) => {
  const {view, arrive} = glow();
  const {motion} = openPage('s-searching');
  $('#btn-order').dispatchEvent(new PointerEvent('pointerdown', {bubbles: true, clientX: 195}));
  vi.advanceTimersByTime(age);
  motion.aura('searching');
  await arrive();
  const at = () => view.pulse.mock.calls.length;
  await vi.advanceTimersByTimeAsync(5);
  const now = at();
  await vi.advanceTimersByTimeAsync(120);
  expect([now, at()]).toEqual(rings);
  if (rings[1]) expect(view.pulse).toHaveBeenCalledWith(0.5, 1, 0.7);
});

test('the light goes over to the ride panel, waits for the car and gathers there', async () => {
  const {view, mount, arrive, fade} = glow();
  const {motion, show} = openPage('s-searching');
  motion.aura('searching');
  await arrive();
  motion.aura('searching');
  const canvas = $('.journey-aura');
  const before = Number.parseFloat(canvas.style.top);

  const from = motion.foundFrom();
  show('s-active');
  motion.found($('#active-arrival-panel'), {from});
  vi.advanceTimersByTime(16);
  expect(canvas.parentElement?.id).toBe('s-active');
  // The style holds the new resting place and the shift what is left of the ride, so their sum is
  // where the canvas is seen. A precision of -1 allows less than 5 px of difference.
  expect(Number.parseFloat(canvas.style.top) + shift(canvas)).toBeCloseTo(before, -1);
  vi.advanceTimersByTime(400);
  expect(view.swell).toHaveBeenCalledOnce();
  expect(motion.foundReveal({point: {x: 300, y: 200}})).toBe(true);
  expect(view.gather.mock.calls[0]?.[0]).toBeCloseTo(300 / 390);
  // The first reveal has already turned the light off, so a second is refused.
  expect(motion.foundReveal({point: null})).toBe(false);
  fade();
  expect([document.querySelector('.journey-aura'), mount.mock.calls.length]).toEqual([null, 1]);
});

test('the light stays on the sheet’s edge when the phone is turned', async () => {
  const {arrive} = glow();
  const {motion} = openPage('s-searching');
  motion.aura('searching');
  await arrive();
  const canvas = $('.journey-aura');
  const before = Number.parseFloat(canvas.style.top);
  $('.searching-sheet').className = 'searching-sheet turned';
  turn();
  await vi.advanceTimersByTimeAsync(16);
  expect(before - Number.parseFloat(canvas.style.top)).toBe(460);
});

test('a driver found in the moment in which the page is hidden leaves no light burning', async () => {
  const {view, arrive} = glow();
  const {motion, device, show} = openPage('s-searching');
  motion.aura('searching');
  await arrive();
  const from = motion.foundFrom();
  show('s-active');
  motion.found($('#active-arrival-panel'), {from});
  look(device, true);
  // Less than the 2500 ms that a light on the panel waits for its car, so that wait cannot be what
  // stopped it.
  await vi.advanceTimersByTimeAsync(1000);
  expect(view.stop).toHaveBeenCalledOnce();
});

test('without a car to show the light goes out by itself, and so it does on the way home', async () => {
  const {view, arrive} = glow();
  const {motion, show} = openPage('s-searching');
  motion.aura('searching');
  await arrive();
  const from = motion.foundFrom();
  show('s-active');
  motion.found($('#active-arrival-panel'), {from});
  vi.advanceTimersByTime(2600);
  expect(view.stop).toHaveBeenCalledOnce();
  expect(motion.foundReveal()).toBe(false);

  show('s-searching');
  motion.aura('searching');
  await arrive();
  show('s-home');
  // The count includes the stop after 2500 ms, so going home adds exactly one.
  expect(view.stop).toHaveBeenCalledTimes(2);
});

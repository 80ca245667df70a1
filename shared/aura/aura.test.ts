// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {mount} from './aura.ts';
import {fillTexts} from './palette.ts';

// Time moves only through pass(), so frames and fades can be checked against exact milliseconds.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/** A phone's light on a canvas that remembers its last frame. */
function light({reduced = false, options = {}} = {}) {
  // The setting is fixed for the whole test, as the listener is ignored.
  vi.stubGlobal('matchMedia', () => ({matches: reduced, addEventListener() {}}));
  const device = {hidden: false};
  vi.spyOn(document, 'hidden', 'get').mockImplementation(() => device.hidden);

  let dots: {x: number; y: number}[] = [];
  const calls = {images: 0, fills: 0};
  const brush = {
    setTransform() {},
    clearRect() {
      dots = [];
      // A frame begins by clearing the canvas, so the counts and dots are those of the last frame
      // and not a total.
      Object.assign(calls, {images: 0, fills: 0});
    },
    drawImage: () => void calls.images++,
    beginPath() {},
    moveTo() {},
    // A dot may be drawn as a circle or a square; both are recorded, though for a square x and y
    // are its corner.
    arc: (x: number, y: number) => void dots.push({x, y}),
    rect: (x: number, y: number) => void dots.push({x, y}),
    fill: () => void calls.fills++,
    fillRect() {},
    createRadialGradient: () => ({addColorStop() {}}),
  };
  HTMLCanvasElement.prototype.getContext = () => brush as never;
  const canvas = document.createElement('canvas');
  // The test DOM does no layout, so the canvas is given its size by hand.
  Object.defineProperties(canvas, {clientWidth: {value: 360}, clientHeight: {value: 200}});
  const idle = vi.fn();
  const aura = mount(canvas, {onIdle: idle, ...options});
  if (!aura) throw new Error('the canvas gave no brush');
  return {
    aura,
    idle,
    calls,
    dots: () => dots,
    look(away: boolean) {
      device.hidden = away;
      document.dispatchEvent(new Event('visibilitychange'));
    },
  };
}

const pass = (ms: number) => vi.advanceTimersByTime(ms);

test('the colours blend from the brand’s lime over teal to the route’s blue', () => {
  // Takes every fifth text, indexes 0 to 25, which all have the same opacity, so the colours alone
  // differ.
  expect(fillTexts('night').filter((_, i) => i % 5 === 0)).toEqual([
    'rgba(148,194,56,0.260)',
    'rgba(112,201,112,0.260)',
    'rgba(75,208,167,0.260)',
    'rgba(57,197,207,0.260)',
    'rgba(57,170,231,0.260)',
    'rgba(57,143,255,0.260)',
  ]);
  expect(fillTexts('day')[7]).toBe('rgba(65,150,68,0.540)');
});

test('a lit frame costs three pictures and thirty paths at most, and comes thirty times a second', () => {
  const {aura, calls, dots} = light();
  expect(aura.stats().dots).toBe(1027);
  aura.start();
  pass(1000);
  const {frames, lit, running} = aura.stats();
  expect(running).toBe(true);
  // A frame is drawn once 0.97 of 1/30 s, about 32.3 ms, has passed. If the ticks come 16 ms
  // apart, two make 32 and are too few, so every third draws: about 20 frames in a second.
  expect(frames).toBeGreaterThan(15);
  expect(frames).toBeLessThanOrEqual(32);
  expect(lit).toBeGreaterThan(100);
  expect([calls.images, dots().length]).toEqual([3, lit]);
  expect(calls.fills).toBeLessThanOrEqual(30);
});

test('a stopped light fades out in about a second, says so once and draws no more', () => {
  const {aura, idle} = light();
  aura.start();
  pass(3000);
  aura.stop();
  // Energy falls roughly as e^(-4.5t). After 0.9 s some 0.01 to 0.02 is left, above the 0.004 that
  // counts as dark; by 1.3 s it is below that.
  pass(900);
  expect(idle).not.toHaveBeenCalled();
  pass(400);
  // No timer left means that no further frame is requested.
  expect([idle.mock.calls.length, aura.stats().running, vi.getTimerCount()]).toEqual([1, false, 0]);
});

test('the light gathers while a ring closes on the place, then goes out', () => {
  const {aura, idle} = light();
  aura.start();
  pass(1000);
  // Gathering takes 450 ms by default. The ring is read at 100 and 300 ms, both within it, and the
  // end is checked at 550 ms.
  aura.gather(0.8);
  pass(100);
  const {gathering, ring} = aura.stats();
  pass(200);
  expect([gathering, aura.stats().ring < ring]).toEqual([true, true]);
  pass(250);
  expect(aura.stats()).toMatchObject({gathering: false, gathered: true});
  pass(1500);
  expect(idle).toHaveBeenCalledOnce();
});

test('no dot is drawn on what must stay legible', () => {
  const {aura, dots} = light();
  // Six px wider on each side than the box cleared below, so dots just outside its edge count too.
  const inside = () => dots().filter(({x, y}) => x > 94 && x < 206 && y > 144 && y < 186).length;
  aura.start();
  pass(1000);
  // Shows that dots do fall here, without which the zero below would prove nothing.
  expect(inside()).toBeGreaterThan(0);
  aura.keepClear({left: 100, top: 150, right: 200, bottom: 180});
  pass(50);
  expect(inside()).toBe(0);
  // A side that is not a number makes the box void, and the dots come back.
  aura.keepClear({left: Number.NaN, top: 150, right: 200, bottom: 180});
  pass(50);
  expect(inside()).toBeGreaterThan(0);
});

test('a hidden page draws nothing, and the light is there again when it is looked at', () => {
  const {aura, look} = light();
  look(true);
  // start() requests no frame on a hidden page but remembers that the light is wanted, so the
  // visibility event can resume it.
  aura.start();
  pass(500);
  expect(aura.stats().frames).toBe(0);
  look(false);
  pass(500);
  expect(aura.stats().frames).toBeGreaterThan(10);
});

test('where motion is reduced the light is one still frame', () => {
  const {aura, dots} = light({reduced: true});
  aura.start();
  aura.pulse();
  pass(500);
  // start() draws the one frame, and pulse() adds no ring where motion is reduced.
  expect([aura.stats().frames, aura.stats().running]).toEqual([1, false]);
  expect(dots().length).toBeGreaterThan(100);
  // With no motion there is no fade: gather() stops at once and draws a frame with no energy, so
  // no time has to pass here.
  aura.gather(0.5);
  expect([dots().length, aura.stats().gathered]).toEqual([0, true]);
});

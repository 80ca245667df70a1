/*
 * Checks how durations, permissions and curves are picked when the page offers a runtime, only a
 * profile, or neither, and then the shape of the curves. The globals are stubbed inside a test
 * because every call of mapMotion reads them afresh; they are taken away after each test so that
 * no answer leaks into the next.
 */
import {afterEach, expect, test, vi} from 'vitest';
import {easingFunction, mapMotion} from './motion.ts';

afterEach(() => vi.unstubAllGlobals());

test('without the motion runtime the profile chooses the durations', () => {
  // allows() reads document.hidden when no runtime answers, so a document has to exist here.
  vi.stubGlobal('document', {hidden: false});
  vi.stubGlobal('OstrelUiMotion', {current: () => ({tier: 'balanced', reduced: false})});
  expect(mapMotion().ms('scene')).toBe(790);
  expect(mapMotion().ms('unheard of')).toBe(0);
  expect(mapMotion().allows('arc')).toBe(true);

  vi.stubGlobal('OstrelUiMotion', {current: () => ({tier: 'high', reduced: true})});
  expect(mapMotion().ms('scene')).toBe(0);
  expect(mapMotion().allows('arc')).toBe(false);
});

test('the runtime decides where it has an answer', () => {
  vi.stubGlobal('OstrelMotion', {tier: () => 'low', reduced: () => false, ms: () => 42, curve: () => 'none'});
  const motion = mapMotion();
  expect(motion.ms('scene')).toBe(42);
  // The runtime's 'none' is no function, so the built-in curve is used: 8.48 × 0.5 = 4.24, which
  // gives the factor 1 + 4.24 = 5.24.
  expect(motion.curve('scene')(0.5)).toBeCloseTo((1 - 5.24 * Math.exp(-4.24)) / 0.99803215);
});

test.each(['scene', 'response', 'land'])('the curve %s starts at 0 and ends at exactly 1', name => {
  const curve = mapMotion().curve(name);
  expect([curve(-1), curve(0), curve(1), curve(2)]).toEqual([0, 0, 1, 1]);
  expect(curve(1 - 1e-9)).toBeCloseTo(1, 4);
});

test('a spring lands with one small overshoot', () => {
  const land = mapMotion().curve('land');
  expect(land(0.6)).toBeCloseTo(1.036, 2);
});

test('an easing text becomes its curve', () => {
  const response = easingFunction('cubic-bezier(.16,.96,.36,1)');
  expect(response(0)).toBe(0);
  expect(response(1)).toBe(1);
  expect(response(0.2)).toBeGreaterThan(0.6);
  expect(easingFunction('cubic-bezier( 0.5, 0.5 ,0.5,0.5 ) ')(0.3)).toBeCloseTo(0.3, 4);
  // Text that holds no cubic-bezier falls back to the response curve, even 'linear'.
  expect(easingFunction('linear')(0.5)).toBeCloseTo(mapMotion().curve('response')(0.5));
  const own = (t: number) => t * t;
  expect(easingFunction(own)).toBe(own);
});

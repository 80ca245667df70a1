/*
 * Pins the timing code to exact numbers: spring stops and settle times, durations by tier, and how
 * a surface lands once let go or tapped. Each `timing` call builds a separate instance with a
 * fixed tier, so no remembered curve passes between cases, but `kvSprings` is shared by the whole
 * module. The last test holds the style sheet on disk to the same numbers.
 */
import {readFileSync} from 'node:fs';
import {expect, test} from 'vitest';
import type {MotionTier} from './contract.ts';
import {createTiming, kvSpring, kvSprings} from './springs.ts';

const RESPONSE = 'cubic-bezier(.16,.96,.36,1)';
const timing = (tier: MotionTier, {reduced = false, linear = true} = {}) =>
  createTiming({current: () => ({tier, reduced}), supportsLinear: () => linear});

test('a spring becomes the shortest list of stops that follows it', () => {
  const pop = kvSpring({omega: 26, zeta: 0.85, velocity: 26});
  expect(pop.duration).toBe(267);
  // Percentages are sample numbers out of 600, so 1.5% is sample 9. The last sample is set to 1
  // while the curve is still about 0.2 % above it, hence the stop at sample 599 (99.8%).
  expect(pop.easing).toBe(
    'linear(0, 0.1 1.5%, 0.193 3%, 0.279 4.5%, 0.367 6.2%, 0.439 7.7%, 0.512 9.3%, 0.577 11%, 0.637 12.7%, ' +
      '0.69 14.3%, 0.741 16.2%, 0.787 18%, 0.826 19.8%, 0.864 21.8%, 0.896 23.8%, 0.925 26%, 0.949 28.2%, ' +
      '0.965 30%, 0.981 32%, 1.004 36.2%, 1.019 40.8%, 1.026 46.3%, 1.026 55.5%, 1.01 78.8%, 1.002 99.8%, 1)',
  );
  // 26.1 is rounded to the nearest quarter, 26, so the key matches and the same record comes back.
  expect(kvSpring({omega: 26, zeta: 0.85, velocity: 26.1})).toBe(pop);
  expect(kvSpring({omega: 26, zeta: 0.72}).duration).toBe(289);
  expect(kvSpring({omega: Math.sqrt(380), zeta: 0.8}).duration).toBe(412);
  expect(kvSpring({omega: 10, zeta: 1.5}).x(3)).toBeCloseTo(1, 3);
});

test('springs are kept within bounds', () => {
  for (let velocity = 0; velocity < 300; velocity++) kvSpring({omega: 50, zeta: 1, velocity});
  // The oldest record goes only when more than 256 are held, and before the new one is added, so
  // the size peaks at 257.
  expect(kvSprings.size).toBe(257);
});

test('durations follow the tier and vanish under reduced motion', () => {
  expect((['high', 'balanced', 'low'] as const).map(tier => timing(tier).ms('surface'))).toEqual([330, 290, 240]);
  expect(timing('high', {reduced: true}).ms('surface')).toBe(0);
  expect(timing('high').ms('toString')).toBe(0);
});

test('what lands may bounce, except a hero on a low device; everything else answers at once', () => {
  const {easing, curve} = timing('high');
  expect(easing('exit')).toBe('cubic-bezier(.4,0,1,1)');
  // `scene` has a spring but no `cubic`, so its easing is the response curve, while
  // `curve('scene')` does follow the spring.
  expect(easing('scene')).toBe(RESPONSE);
  expect(easing('hero')).toMatch(/^linear\(/);
  expect(timing('low').easing('hero')).toBe(RESPONSE);
  expect(timing('low').easing('pop')).toMatch(/^linear\(/);
  expect(timing('high', {linear: false}).easing('land')).toBe('cubic-bezier(.28,.4,.12,1.26)');

  for (const name of ['pop', 'land', 'hero', 'scene', 'surface']) {
    expect([curve(name)(0), curve(name)(1)], name).toEqual([0, 1]);
  }
  expect(curve('pop')(0.5)).toBeGreaterThan(1);
  expect(curve('scene')(0.5)).toBeLessThan(1);
});

// Velocity is divided by distance: 8000 / 200 = 40 per second, which beats the floor of 17 and
// becomes omega. Distances under 0.5, and NaN, which is read as 0, need no motion.
test.each([
  ['high', {distance: 200}, {omega: 17, duration: 498, landAt: 341}],
  ['low', {distance: -200}, {omega: 30.6, duration: 277, landAt: 213}],
  ['high', {distance: 200, velocity: 8000}, {omega: 40, easing: RESPONSE}],
  ['high', {distance: 0.4, velocity: 900}, {duration: 0, landAt: 0}],
  ['high', {distance: Number.NaN}, {duration: 0, landAt: 0}],
] as const)('on %s a surface let go with %o lands by %o', (tier, move, expected) => {
  expect(timing(tier).release(move)).toMatchObject(expected);
});

test('a surface thrown away from its target turns round before it lands', () => {
  // -50,000 / 200 is -250 per second, held to -17, the negative of omega. The surface still backs
  // off by about 43 px before it turns, so both times exceed those of a release from rest.
  const {duration, landAt} = timing('high').release({distance: 200, velocity: -50_000});
  expect(duration).toBeGreaterThan(498);
  expect(landAt).toBeGreaterThan(341);
});

test('a tap is answered within the surface duration', () => {
  // The start velocity is ln(500) / 0.33 s, about 18.8 per second, and omega equals it, so 0.2 %
  // is left after exactly 330 ms. On `low` the floor of 30.6 exceeds the 25.9 this gives, so the
  // motion ends sooner than 240 ms.
  expect(timing('high').response(-120)).toMatchObject({duration: 330, easing: RESPONSE});
  expect(timing('balanced').response(87.3)).toMatchObject({duration: 290, easing: RESPONSE});
  expect(timing('low').response(87.3).easing).toBe(RESPONSE);
  expect(timing('high', {reduced: true}).response(120).duration).toBe(0);
});

test('style sheets and scripts move by the same durations and springs', () => {
  const sheet = readFileSync(new URL('../../style/motion.css', import.meta.url), 'utf8').replace(/\s+/g, ' ');
  const blocks = {
    low: sheet.slice(0, sheet.indexOf('="balanced"')),
    balanced: sheet.slice(sheet.indexOf('="balanced"'), sheet.indexOf('="high"')),
    high: sheet.slice(sheet.indexOf('="high"'), sheet.indexOf('@supports')),
  };
  for (const [tier, block] of Object.entries(blocks)) {
    const {ms} = timing(tier as MotionTier);
    for (const token of ['press', 'handoff', 'exit', 'effect', 'pop', 'land', 'surface', 'hero', 'stagger']) {
      expect(block, tier).toContain(`--ui-motion-${token}: ${ms(token)}ms;`);
    }
  }
  for (const spring of ['pop', 'land', 'hero']) {
    const stops = timing('high').easing(spring).slice('linear('.length, -1);
    expect(sheet).toContain(`--ui-spring-${spring}: linear( ${stops} )`);
  }
});

/*
 * Steps createWelcomePhase by hand to check its easing, its turning back midway and its immediate
 * change.
 */
import {expect, test} from 'vitest';
import {createWelcomePhase, VIEWS} from './welcome-phase.ts';

test('a view turned away from midway goes on from what is shown', () => {
  const phase = createWelcomePhase();
  // A new phase already stands at intro, so asking for it answers false.
  expect([phase.set('intro'), phase.set('elsewhere'), phase.set('arrival')]).toEqual([false, false, true]);
  expect(phase.step(400).pose.azimuth).toBeCloseTo(0, 9); // halfway from 38 to -38

  expect(phase.set('intro')).toBe(true);
  expect(phase.step(Number.NaN).pose.azimuth).toBeCloseTo(0, 9);
  // 200 of 800 ms is a quarter, eased to 4 * 0.25 ** 3 = 0.0625.
  expect(phase.step(200).pose.azimuth).toBeCloseTo(38 * 0.0625, 9);
  expect(phase.step(5000)).toEqual({name: 'intro', pose: VIEWS.intro, transitioning: false});
});

test('a scene that stands still shows the new view at once', () => {
  const phase = createWelcomePhase();
  expect(phase.set('cabin', {immediate: true})).toBe(true);
  expect(phase.state()).toEqual({name: 'cabin', pose: VIEWS.cabin, transitioning: false});
});

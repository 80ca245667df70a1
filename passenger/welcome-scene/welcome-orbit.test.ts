/*
 * Drives createPortraitOrbit by value, by key and by finger, and checks its limits, its notices
 * and which gestures it claims.
 */
import {expect, test, vi} from 'vitest';
import {createPortraitOrbit} from './welcome-orbit.ts';

test('the view turns as far as its limit, and tells of each change once', () => {
  const onChange = vi.fn();
  const orbit = createPortraitOrbit({onChange});
  // 100 is cut to the limit of 28, where no turn to the right is left.
  expect(orbit.setView(100)).toEqual({offset: 28, canTurnLeft: true, canTurnRight: false});
  orbit.setView(28);
  orbit.setView(Number.NaN);
  // The second 28 changes nothing and NaN is dropped, so neither is told.
  expect(onChange).toHaveBeenCalledTimes(1);
  expect([orbit.key('ArrowRight'), orbit.key('ArrowLeft'), orbit.key('Enter')]).toEqual([true, true, false]);
  // ArrowRight stayed at 28, then ArrowLeft took off 8.
  expect(orbit.state().offset).toBe(20);
  orbit.key('Home');
  expect(orbit.state().offset).toBe(0);
});

test('a finger turns the view once it goes sideways', () => {
  const orbit = createPortraitOrbit();
  expect(orbit.begin({id: 1, x: 100, y: 50})).toBe(true);
  expect(orbit.begin({id: 2, x: 0, y: 0})).toBe(false);
  // 4 px is under the threshold of 6, so the press stays open.
  expect(orbit.move({id: 1, x: 104, y: 50, width: 280})).toEqual({claimed: false});
  expect(orbit.move({id: 1, x: 150, y: 90, width: 280})).toEqual({claimed: true});
  expect(orbit.state().offset).toBeCloseTo(-10, 9); // 50 of 280 px, and the whole width is 56 degrees
  expect(orbit.end(1)).toBe(true);
});

test('a finger that goes down first scrolls the page', () => {
  const orbit = createPortraitOrbit();
  orbit.begin({id: 1, x: 0, y: 0});
  orbit.move({id: 1, x: 2, y: 7, width: 300});
  // 7 px down against 2 across dropped the drag, so this later sideways move finds none.
  expect(orbit.move({id: 1, x: 200, y: 7, width: 300})).toEqual({claimed: false});
  expect(orbit.end(1)).toBe(false);
  expect(orbit.state().offset).toBe(0);
});

/*
 * Checks `pinFrame` and `sameFrame` with plain boxes in window pixels, so no page is needed.
 */
import {expect, test} from 'vitest';
import {pinFrame, sameFrame} from './pin-frame.ts';

/**
 * Width and height are derived from the edges, so a box can't contradict itself.
 */
const box = (left: number, top: number, right: number, bottom: number) => ({
  left,
  top,
  right,
  bottom,
  width: right - left,
  height: bottom - top,
});
const MAP = box(0, 0, 844, 390);
const BACK = box(420, 12, 468, 60);

// The fourth and fifth rows straddle the 184 px limit: 844 − 660 leaves 184, so x = 844 − 92 =
// 752; one pixel less puts the foot above the sheet, at y = (78 + 186) / 2 = 132.
test.each([
  ['above a sheet at the foot', box(0, 0, 390, 844), box(0, 604, 390, 844), box(16, 12, 64, 60), 195, 334],
  ['beside a sheet at the left', MAP, box(16, 16, 404, 374), BACK, 624, 227],
  ['beside a sheet at the right', MAP, box(440, 16, 828, 374), BACK, 220, 227],
  ['beside the sheet when just enough is free', MAP, box(16, 200, 660, 374), BACK, 752, 227],
  ['above the sheet when a pixel is missing', MAP, box(16, 200, 661, 374), BACK, 422, 132],
  ['as low as it can when hardly anything is free', MAP, box(0, 60, 844, 390), BACK, 422, 46],
])('the pin stands %s', (_, map, sheet, back, x, y) => expect(pinFrame(map, sheet, back)).toMatchObject({x, y}));

test('there is no place for a pin on a hidden map or under a sheet that covers it', () => {
  // A map without size is refused first; the next sheet is refused because it shares the map's top
  // and bottom.
  expect(pinFrame(box(0, 0, 0, 0), MAP, BACK)).toBeNull();
  expect(pinFrame(MAP, box(0, 0, 844, 390), BACK)).toBeNull();
});

test('less than a pixel is no new place', () => {
  const frame = pinFrame(MAP, box(16, 16, 404, 374), BACK);
  if (!frame) throw new Error('no frame');
  expect(sameFrame(frame, {...frame, x: frame.x + 0.9})).toBe(true);
  expect(sameFrame(frame, {...frame, y: frame.y + 1})).toBe(false);
  expect(sameFrame(frame, {...frame, height: 391})).toBe(false);
});

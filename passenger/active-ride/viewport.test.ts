// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {page} from '../../shared/page-scope.ts';
import {announce, openRideScreen, ride} from './ride-screen.fixture.ts';

let screen: ReturnType<typeof openRideScreen>;
let boxes: Record<string, [left: number, top: number, right: number, bottom: number]>;
/**
 * Counts how often the screen's box is read, which stands for the number of full measurements.
 */
let measured: number;

/**
 * The sheet is 844 - 524 = 320 px high, and the view button ends at 60 px.
 */
const PORTRAIT = {
  's-active': [0, 0, 390, 844],
  'active-arrival-panel': [0, 524, 390, 844],
  'active-view-toggle': [16, 12, 150, 60],
} satisfies typeof boxes;

beforeEach(() => {
  vi.useFakeTimers();
  boxes = {...PORTRAIT};
  measured = 0;
  // The test DOM has no layout, so boxes come from the table by element id. An element without an
  // entry measures as all zeros.
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockImplementation(function (this: Element) {
    if (this.id === 's-active') measured++;
    const [left, top, right, bottom] = boxes[this.id] ?? [0, 0, 0, 0];
    return new DOMRect(left, top, right - left, bottom - top);
  });
  screen = openRideScreen();
});

afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * Longer than one 16 ms frame, so a queued animation frame runs.
 */
const frame = () => vi.advanceTimersByTime(20);
const insets = () => screen.called('setViewportInsets').at(-1);
const changed = () => {
  window.dispatchEvent(new Event('resize'));
  frame();
};

test('the map is told what lies over it, upright and lying, with and without a turn ahead', () => {
  screen.show(ride());
  // The button gives 60 + 10 = 70, below the portrait minimum of 72. The foot is 320 + 14 = 334.
  expect(insets()).toEqual([{top: 72, bottom: 334, left: 16, right: 16}]);
  const {style} = document.getElementById('s-active') as HTMLElement;
  expect(style.getPropertyValue('--ride-sheet-height')).toBe('320px');

  boxes['active-route-guidance'] = [16, 70, 374, 130];
  screen.scene.options.onNavigation?.({direction: 'left', distanceM: 100, remainingM: 900});
  // Two frames are needed: the first only ends the frame that `show` already measured in, and the
  // second does the queued measurement.
  frame();
  frame();
  // The turn notice ends at 130, and 10 px of air make 140.
  expect(insets()).toEqual([{top: 140, bottom: 334, left: 16, right: 16}]);
  screen.scene.options.onNavigation?.(null);
  frame();

  boxes = {'s-active': [0, 0, 844, 390], 'active-arrival-panel': [16, 16, 376, 374]};
  changed();
  // Lying, the sheet stands at the side: left is 376 + 16 = 392, the foot is the plain 16, and the
  // top falls to its landscape minimum of 56.
  expect(insets()).toEqual([{top: 56, bottom: 16, left: 392, right: 16}]);
});

test('the map’s notes move down with the buttons that make room for the notice of a lost connection', async () => {
  screen.show(ride());
  frame();
  frame();
  boxes['active-view-toggle'] = [16, 60, 150, 108];
  document.body.style.setProperty('--offline-notice', '48px');
  await null;
  frame();
  // The button's new bottom edge, 108, plus 10.
  expect(document.getElementById('s-active')?.style.getPropertyValue('--ride-map-top')).toBe('118px');
});

test('a frame measures once, however much happens in it', () => {
  screen.show(ride());
  frame();
  frame();
  measured = 0;
  // Thirty-six renders and as many resizes only queue work, so no box is read before the frame.
  for (let version = 4; version < 40; version++) {
    screen.show(ride({version}));
    window.dispatchEvent(new Event('resize'));
  }
  expect(measured).toBe(0);
  frame();
  expect(measured).toBe(1);
  // The sizes and the map are the same as at the first render, so the second measurement sends
  // nothing.
  expect(screen.called('setViewportInsets')).toHaveLength(1);
});

test('the map rides along with the sheet, and nothing is measured until it lands', () => {
  screen.show(ride());
  frame();
  frame();
  measured = 0;
  const panel = document.getElementById('active-arrival-panel') as HTMLElement;
  const move = (phase: string, toTop: number, duration = 0) =>
    panel.dispatchEvent(new CustomEvent('sheetmotion', {detail: {phase, toTop, duration, easing: 'linear'}}));
  // The start of a drag remembers `innerHeight`, and later heights are computed from it, so it
  // must match the faked screen.
  vi.stubGlobal('innerHeight', 844);

  // Both marks together make a measurement return before it reads a box; the resizes below would
  // otherwise be counted.
  panel.dataset['sheetResizing'] = 'true';
  panel.style.translate = '0px 0px';
  move('drag', 524);
  changed();
  move('glide', 644, 300);
  changed();
  expect(measured).toBe(0);
  // The sheet's height is 844 - 644 = 200, so the foot becomes 214, sent with the sheet's own
  // duration and easing.
  expect(insets()).toEqual([
    {top: 72, bottom: 214, left: 16, right: 16},
    {duration: 300, easing: 'linear'},
  ]);

  delete panel.dataset['sheetResizing'];
  panel.style.translate = '';
  boxes['active-arrival-panel'] = [0, 644, 390, 844];
  // Landing writes 844 - 644 = 200 px straight to the style sheet, without reading a box.
  move('land', 644);
  expect(document.getElementById('s-active')?.style.getPropertyValue('--ride-sheet-height')).toBe('200px');
  expect(measured).toBe(0);
  panel.dispatchEvent(new CustomEvent('sheetresizeend'));
  frame();
  // The closing measurement finds the same insets that the glide already sent, so the count stays
  // at the first render and the glide.
  expect(screen.called('setViewportInsets')).toHaveLength(2);
  // `restoreAllMocks` does not undo stubbed globals.
  vi.unstubAllGlobals();
});

test('a new map is told again; one beneath the boarding window is not', () => {
  screen.show(ride());
  page.retireActiveRideMap?.();
  frame();
  screen.show(ride());
  frame();
  frame();
  // The boxes have not moved; what was sent is remembered together with its map, so a new map is
  // told the same sizes.
  expect(screen.called('setViewportInsets')).toHaveLength(1);
  // A boarding window without a handoff covers the map, and measuring stops until it is gone.
  announce('passenger-boarding-visibility', true);
  measured = 0;
  changed();
  expect(measured).toBe(0);
  announce('passenger-boarding-visibility', false);
  frame();
  expect(measured).toBe(1);
});

test('the passenger’s choice of a flat map is kept, with and without a map', () => {
  const button = document.getElementById('active-map-mode') as HTMLElement;
  button.click();
  // The button names the mode it leads to, not the one in use.
  expect([localStorage.getItem('kx_passenger_display_mode'), button.textContent]).toEqual(['2d', '3D']);
  screen.show(ride());
  expect(screen.scene.options.displayMode).toBe('2d');
  button.click();
  // With a map, a click only asks for the mode. The words change once the map reports it through
  // `onDisplayMode`.
  expect([screen.called('setDisplayMode'), button.textContent]).toEqual([[['3d']], '3D']);
  screen.scene.options.onDisplayMode?.('3d');
  expect(button.textContent).toBe('2D');
  // A stored choice would otherwise open the map flat in later tests.
  localStorage.clear();
});

test('one button leads to the whole route and back to the car', () => {
  const button = document.getElementById('active-view-toggle') as HTMLButtonElement;
  expect(button.disabled).toBe(false);
  screen.show(ride());
  button.click();
  expect(screen.called('overview')).toHaveLength(1);
  // The map's report, not the click, switches what the button does next.
  screen.scene.options.onViewMode?.('route');
  expect(button.title).toBe('Следвай автомобила отблизо');
  button.click();
  expect(screen.called('recenter')).toHaveLength(1);
});

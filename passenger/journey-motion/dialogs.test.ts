// @vitest-environment happy-dom
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {$, look, openPage, shift} from './stage.fixture.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

const pass = (ms: number) => vi.advanceTimersByTime(ms);

/** A sheet at the lower edge, opened as its owner would; `byStyle` tells whether the styles can play its exit. */
function openDialog(byStyle: boolean, device = {}) {
  const opened = openPage('s-home', device);
  // One answer for every query: true sends the close through `closeByStyle`, false through
  // `closeByScript`.
  vi.stubGlobal('CSS', {supports: () => byStyle});
  const dialog = document.createElement('dialog');
  document.body.append(dialog);
  // With `bottom` at 0px, `top` auto and `left` not auto, `edgeOf` answers 'bottom'.
  vi.stubGlobal('getComputedStyle', (element: HTMLElement) => ({
    translate: `0px ${shift(element)}px`,
    opacity: '1',
    top: 'auto',
    bottom: '0px',
    left: '0px',
    right: '0px',
  }));
  // The edge is read only while the dialog is closed, so this comes before `show`. A scripted exit
  // leaves the dialog open, and reopening then just turns it back.
  const open = () => {
    const edge = opened.motion.prepareDialog(dialog);
    if (!dialog.open) dialog.show();
    return edge;
  };
  const after = vi.fn();
  return {
    ...opened,
    dialog,
    open,
    after,
    close: (instant = false) => opened.motion.closeDialog(dialog, {instant, after}),
  };
}

test.each([{byStyle: true}, {byStyle: false}])(
  'a dialog leaves at its edge, and then its owner goes on: %o',
  ({byStyle}) => {
    const {dialog, open, close, after} = openDialog(byStyle);
    expect(open()).toBe('bottom');
    expect(close()).toBe(true);
    // The styles can show a closed box on its way out, so it closes at once; the script keeps it
    // open until its slide ends.
    expect(dialog.open).toBe(!byStyle);
    expect(after).not.toHaveBeenCalled();
    // Enough for both exits: at most 200 ms by style, and by script at most 120 ms of slide plus
    // 80.
    pass(200);
    expect([dialog.open, after.mock.calls.length]).toEqual([false, 1]);
    pass(500);
    expect(after).toHaveBeenCalledOnce();
  },
);

test.each([{byStyle: true}, {byStyle: false}])(
  'a dialog that is opened again while it closes stays, and nothing follows its exit: %o',
  ({byStyle}) => {
    const {dialog, open, close, after} = openDialog(byStyle);
    open();
    close();
    pass(60);
    const seen = shift(dialog);
    open();
    // A scripted exit turns back from the frame that it had reached, without a jump.
    expect(shift(dialog)).toBeCloseTo(seen, 0);
    pass(1000);
    expect([dialog.open, shift(dialog), after.mock.calls.length]).toEqual([true, 0, 0]);

    close();
    pass(200);
    expect([dialog.open, after.mock.calls.length]).toEqual([false, 1]);
  },
);

test('an exit ends with the page out of sight, and a second close does not repeat it', () => {
  const {dialog, device, open, close, after} = openDialog(false);
  open();
  close();
  look(device, true);
  expect([dialog.open, after.mock.calls.length]).toEqual([false, 1]);

  look(device, false);
  open();
  close();
  close();
  // One call came with the hidden page, one as the second close finishes the exit under way, and
  // one because that close then finds the dialog shut: 1 + 1 + 1 = 3.
  expect([dialog.open, after.mock.calls.length]).toEqual([false, 3]);
});

test.each([{reduced: true}, {instant: true}])('%o: it closes at once', ({reduced = false, instant = false}) => {
  const {dialog, open, close, after} = openDialog(true, {reduced});
  // Reduced motion leaves no edge, and without one `close` takes the same direct path as
  // `instant`.
  expect(open()).toBe(reduced ? null : 'bottom');
  expect(close(instant)).toBe(false);
  expect([dialog.open, after.mock.calls.length]).toEqual([false, 1]);
});

test('the pin is lifted while a finger holds the map, and lands once the last one is gone', () => {
  openPage('s-pin');
  const pin = $('#pin-overlay');
  const finger = (type: string, pointerId: number) =>
    $('#mobility-map-root').dispatchEvent(
      new PointerEvent(type, {bubbles: true, pointerId, pointerType: 'touch', clientX: 5, clientY: 5}),
    );
  // `dispatchEvent` answers true for an event that can't be cancelled, so each `&&` goes on to
  // read the pin.
  const lifted = [
    finger('pointerdown', 1) && pin.hasAttribute('data-lifted'),
    finger('pointerdown', 2) && finger('pointerup', 1) && pin.hasAttribute('data-lifted'),
    finger('pointerup', 2) && pin.hasAttribute('data-lifted'),
  ];
  expect(lifted).toEqual([true, true, false]);
});

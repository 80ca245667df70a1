// @vitest-environment happy-dom
import {beforeEach, expect, test, vi} from 'vitest';
import {element, visibleScreen} from '../../page/library.ts';
import {openShell, settled} from '../shell.fixture.ts';
import {bindPassengerMenu} from './menu.ts';

let shellPage: ReturnType<typeof openShell>;
// The factory is hoisted above the imports, so it may only mention shellPage inside the function;
// by the time goHome is called, beforeEach has assigned it.
vi.mock('../home/home.ts', () => ({goHome: async () => shellPage.show('s-home')}));

/**
 * With 400 px, the share of 0.3 that dismisses the drawer comes to 120 px.
 */
const WIDTH = 400;
/** The drawer's left edge as it is seen, where a motion is under way; else where its style puts it. */
let seenAt: number | null = null;
/**
 * Holds the panel's slides only, in the order they began; a test ends them by hand.
 */
let slides: {keyframes: Keyframe[]; duration: number; end(): Promise<void>}[] = [];

const panel = () => document.querySelector<HTMLElement>('.menu-panel') as HTMLElement;
/**
 * An empty transform parses to NaN, which counts as 0: the drawer in its place.
 */
const drawerAt = () => Number.parseFloat(panel().style.transform.replace('translateX(', '')) || 0;
const depth = () => element('s-home').style.scale;

beforeEach(() => {
  seenAt = null;
  slides = [];
  // The flag sits on the root element, so one left by an earlier test would still switch motion
  // off here.
  delete document.documentElement.dataset['iosReducedMotion'];
  shellPage = openShell();
  // The test environment lays nothing out, so the width and the left edge that the drawer measures
  // are supplied here.
  vi.spyOn(panel(), 'offsetWidth', 'get').mockReturnValue(WIDTH);
  vi.spyOn(panel(), 'getBoundingClientRect').mockImplementation(() => new DOMRect(seenAt ?? drawerAt(), 0, WIDTH, 800));
  // Stands in for the browser's animation: finished stays pending until a test calls end, and
  // cancelling rejects it, as in a browser.
  HTMLElement.prototype.animate = function (keyframes, timing) {
    let [done, fail] = [() => {}, (_: Error) => {}];
    const finished = new Promise<void>((resolve, reject) => {
      done = resolve;
      fail = reject;
    });
    // The drawer listens to its leading slide alone; the other cancelled animations would
    // otherwise surface as unhandled rejections.
    finished.catch(() => {});
    // The edge is read from the style again before the promise resolves, and settled gives the
    // drawer's follow-up time to run.
    const end = () => {
      seenAt = null;
      done();
      return settled();
    };
    const duration = Number(Object(timing).duration);
    // The glass and the layers behind are animated too; leaving them out keeps one entry for each
    // slide of the drawer.
    if (this === panel()) slides.push({keyframes: keyframes as Keyframe[], duration, end});
    return {finished, cancel: () => fail(new Error('cancelled')), finish: end} as unknown as Animation;
  };
  // The binding comes first, because the drawer enters on the screenchange event.
  bindPassengerMenu();
  shellPage.show('s-menu');
});

/**
 * Runs on through all tests; only differences between two events matter.
 */
let clock = 0;

function pointer(type: string, x: number, {y = 300, after = 16, on = panel()} = {}) {
  clock += after;
  const event = new PointerEvent(type, {
    bubbles: true,
    isPrimary: true,
    pointerId: 7,
    pointerType: 'touch',
    clientX: x,
    clientY: y,
  });
  // The constructor takes no timeStamp, and speeds are computed from it, so it is set on the event
  // itself.
  Object.defineProperty(event, 'timeStamp', {value: clock});
  on.dispatchEvent(event);
}

/** A finger that goes from one place to the next, with the ms that each step takes. */
function swipe(...steps: [x: number, after: number][]) {
  pointer('pointerdown', 100);
  for (const [x, after] of steps) pointer('pointermove', x, {after});
  // Lifts where the last step ended, 1 ms later: a movement under 2 px, so the measured speed and
  // its time stay as they were.
  pointer('pointerup', steps.at(-1)?.[0] ?? 100, {after: 1});
}

// Traced from x = 100: 216 is 116 px out, short of 120, and 66 px in 900 ms is no throw; 220
// reaches 120 exactly. The throw goes 42 px at 0.3 × 0.8 + 0.7 × 0.87 ≈ 0.85 px/ms, above 0.55.
// Resting for 201 ms counts as speed 0. On the way back, −50 px in 90 ms is −0.56, beyond −0.4,
// which keeps the drawer though it is 230 px out.
test.each([
  {
    what: 'a slow push that ends before a third of the way',
    steps: [
      [150, 100],
      [216, 900],
    ],
    leaves: false,
  },
  {
    what: 'a slow push over a third of the way',
    steps: [
      [150, 100],
      [220, 900],
    ],
    leaves: true,
  },
  {
    what: 'a short quick throw',
    steps: [
      [116, 20],
      [142, 30],
    ],
    leaves: true,
  },
  {
    what: 'a throw that came to rest before the finger was lifted',
    steps: [
      [116, 20],
      [142, 30],
      [143, 200],
    ],
    leaves: false,
  },
  {
    what: 'a finger on its way back, however far out',
    steps: [
      [300, 100],
      [380, 100],
      [330, 90],
    ],
    leaves: false,
  },
  {
    what: 'a push further in',
    steps: [
      [60, 20],
      [20, 20],
    ],
    leaves: false,
  },
] as const)('$what', async ({steps, leaves}) => {
  swipe(...(steps as unknown as [number, number][]));
  for (const slide of slides) await slide.end();
  // The position is 0 in either case, since leaving the menu also puts the drawer back in its
  // place.
  expect([visibleScreen(), drawerAt()]).toEqual([leaves ? 's-home' : 's-menu', 0]);
});

test('the drawer follows the finger, home comes nearer with it, and the way back is as long as it looks', async () => {
  expect(depth()).toBe('0.965');
  pointer('pointerdown', 100);
  pointer('pointermove', 220);
  // 120 of 400 px is 0.3 of the way: 0.965 + 0.035 × 0.3 = 0.9755.
  expect([drawerAt(), Number(depth()).toFixed(4)]).toEqual([120, '0.9755']);
  // A cancelled pointer never dismisses, although a lift at these 120 px would.
  pointer('pointercancel', 220);
  // The time follows the root of the distance: 260 × √0.3 ≈ 142 ms.
  expect(slides).toMatchObject([
    {duration: 142, keyframes: [{transform: 'translateX(120px)'}, {transform: 'translateX(0px)'}]},
  ]);
  await slides[0]?.end();
  expect([visibleScreen(), depth()]).toEqual(['s-menu', '0.965']);
});

test('a finger that scrolls the entries leaves the drawer alone', () => {
  pointer('pointerdown', 100);
  // 20 px down against 4 across gives the finger up for good, so the 160 px sideways that follow
  // move nothing.
  pointer('pointermove', 104, {y: 320});
  pointer('pointermove', 260, {y: 330});
  expect([drawerAt(), slides.length]).toEqual([0, 0]);
});

test('a closing drawer can be caught, and the tap that caught it opens nothing', async () => {
  const entry = vi.fn();
  element('mi-tariffs').addEventListener('click', entry);
  element('btn-menu-back').click();
  expect(slides).toMatchObject([{duration: 235}]);

  // The style already holds the end of the slide, 400; this is the spot where the eye sees the
  // drawer.
  seenAt = 100;
  pointer('pointerdown', 150, {on: element('mi-tariffs')});
  expect(drawerAt()).toBe(100);
  pointer('pointerup', 150, {on: element('mi-tariffs')});
  // A detail of 1 marks a pointer's click; one with 0 passes as a key press.
  element('mi-tariffs').dispatchEvent(new MouseEvent('click', {bubbles: true, cancelable: true, detail: 1}));
  expect(entry).not.toHaveBeenCalled();
  // The first slide was cancelled by the catch, so ending it now must not lead home.
  await slides[0]?.end();
  await slides[1]?.end();
  // From 100 px back to 0 takes 260 × √0.25 = 130 ms.
  expect([visibleScreen(), slides[1]?.duration]).toEqual(['s-menu', 130]);
  element('mi-tariffs').click();
  expect(entry).toHaveBeenCalledOnce();
});

test('who wants no motion is home at once, and home never shrinks', async () => {
  document.documentElement.dataset['iosReducedMotion'] = 'true';
  // The menu was entered with motion allowed, so it is left and entered again under the flag.
  shellPage.show('s-home');
  shellPage.show('s-menu');
  expect(depth()).toBe('');
  element('btn-menu-back').click();
  await settled();
  expect([visibleScreen(), slides.length, document.activeElement?.id]).toEqual(['s-home', 0, 'btn-menu']);
});

test('Escape leaves and Tab stays in the drawer, unless a dialog lies over it', () => {
  const press = (key: string, shiftKey = false) => {
    const event = new KeyboardEvent('keydown', {key, shiftKey, bubbles: true, cancelable: true});
    // A made-up key event moves no focus by itself; any move seen below is the menu's doing.
    (document.activeElement ?? panel()).dispatchEvent(event);
    return event.defaultPrevented;
  };
  const last = document.querySelector<HTMLElement>('#menu-contact a');
  last?.focus();
  expect([press('Tab'), document.activeElement?.id]).toEqual([true, 'btn-menu-back']);
  expect([press('Tab', true), document.activeElement]).toEqual([true, last]);

  element('menu-contact').hidden = true; // as where the service has no address to write to
  element('mi-logout').focus();
  expect([press('Tab'), document.activeElement?.id]).toEqual([true, 'btn-menu-back']);

  document.body.insertAdjacentHTML('beforeend', '<dialog open></dialog>');
  // With a dialog open both keys go unhandled and no slide begins.
  expect([press('Escape'), press('Tab'), slides.length]).toEqual([false, false, 0]);
  document.querySelector('dialog[open]:not([id])')?.remove();
  expect([press('Escape'), slides.length]).toEqual([true, 1]);
});

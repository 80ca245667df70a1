// @vitest-environment happy-dom
import {afterEach, beforeAll, expect, test, vi} from 'vitest';
import {pageMarkup} from '../../build/page-markup.ts';
import {startCover} from './cover.ts';

const $ = <E extends HTMLElement>(id: string) => document.getElementById(id) as E;
const title = () => $('welcome-tour-title').textContent;

// One page and one startCover serve both tests, so the mode and slide it keeps carry over from one
// to the next. The markup goes in first because startCover returns at once when it finds no login
// screen, and scripts and links are cut out so that the test page doesn't pull them in.
beforeAll(() => {
  document.body.innerHTML = pageMarkup().replace(/<script[\s\S]*?<\/script>|<link[^>]*>/g, '');
  startCover();
});

// Leaves the guide, so that the next click on welcome-explore opens it again at slide 0.
afterEach(() => $('welcome-guide-signin').click());

/**
 * The finger goes from x 200 to 100, which is -100 across and 0 down: well past the 45 px
 * threshold, so it counts as one slide forward.
 */
function swipe(pointerType: string, from: Element = $('welcome-visual')) {
  const finger = {pointerId: 1, isPrimary: true, pointerType, bubbles: true};
  from.dispatchEvent(new PointerEvent('pointerdown', {...finger, clientX: 200}));
  from.dispatchEvent(new PointerEvent('pointerup', {...finger, clientX: 100}));
}

test('a finger turns the slides; a mouse, a tap on a button and a key that was meant for something else do not', () => {
  $('welcome-explore').click();
  swipe('mouse');
  swipe('touch', $('welcome-pause'));
  const taken = new KeyboardEvent('keydown', {key: 'ArrowRight', bubbles: true, cancelable: true});
  taken.preventDefault();
  $('welcome-tour-title').dispatchEvent(taken);
  const forward = new KeyboardEvent('keydown', {key: 'ArrowRight', altKey: true, bubbles: true, cancelable: true});
  // dispatchEvent answers true only when no listener called preventDefault.
  expect($('welcome-tour-title').dispatchEvent(forward)).toBe(true); // the browser's
  expect(title()).toBe('Посочи входа');
  swipe('touch');
  expect(title()).toBe('Избери накъде');
});

test('the car’s picture is fetched when its slide shows, and again where the network failed it', () => {
  const poster = $<HTMLImageElement>('welcome-guide-poster');
  const fetched = vi.spyOn(poster, 'src', 'set');
  $('welcome-explore').click();
  expect(fetched).not.toHaveBeenCalled();
  document.querySelector<HTMLElement>('[data-welcome-slide="2"]')?.click();
  // Runs updateStage a second time; the src already set keeps it from asking twice.
  document.dispatchEvent(new Event('screenchange'));
  expect(fetched).toHaveBeenCalledOnce();
  poster.dispatchEvent(new Event('error'));
  window.dispatchEvent(new Event('ostrel-connection-restored'));
  expect(fetched).toHaveBeenCalledTimes(2);
});

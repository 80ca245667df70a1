// @vitest-environment happy-dom
import {beforeEach, expect, test, vi} from 'vitest';
import {page} from '../../shared/page-scope.ts';
import type {MobilitySceneProxy} from '../active/types.ts';
import {closeModal, modal} from './dialog.ts';
import {bindScreens} from './screens.ts';
import {shell} from './state.ts';

vi.mock('./booking/shown-quote.ts');

const sight = Object.assign(new EventTarget(), {scale: 1});
vi.stubGlobal('visualViewport', sight);
// Bound once for all tests: the listeners sit on `window` and `document`, which outlive the body
// that `beforeEach` rewrites. Binding again for each test would handle every screen change twice
// and spoil the counted calls.
bindScreens();

const map = {suspend: vi.fn(), resize: vi.fn(), destroy: vi.fn(), setCovered: vi.fn(), setDisplayMode: vi.fn()};
const $ = (id: string) => document.getElementById(id) ?? document.createElement('p');

/**
 * The class moves before the event is sent, because the handlers ask which screen is visible: the
 * late work of a push compares it with its own screen, and `focusHeading` looks only under
 * `.visible`.
 */
function go(screen: string) {
  for (const shown of document.querySelectorAll('.screen')) shown.classList.toggle('visible', shown.id === screen);
  document.dispatchEvent(new CustomEvent('screenchange', {detail: screen}));
}

// Clearing the mocks forgets their calls but keeps the shared `map`. The storage must be empty as
// well, since a stored display mode takes precedence over `displayBeforeQuote`.
beforeEach(() => {
  vi.clearAllMocks();
  localStorage.clear();
  document.body.innerHTML = `
    <div id="mobility-map-root"></div><div id="passenger-map-display"></div>
    ${'login home dest pin options searching active rate menu wallet history profile'
      .split(' ')
      .map(name => `<section class="screen" id="s-${name}"></section>`)
      .join('')}
    <button id="btn-menu"></button><button id="btn-menu-back"></button><div id="modal-holder"></div>`;
  // Tests hang these hooks on the shared `page`. A leftover `holdBookingMapForRide` would keep the
  // map on 's-active', where the table below expects it to be put away.
  delete page.PassengerJourneyMotion;
  delete page.holdBookingMapForRide;
  shell.api = {accessToken: 'a', sessionIdentity: 'one', user: {id: 'maria'}} as unknown as typeof shell.api;
  shell.passengerMap = map as unknown as MobilitySceneProxy;
  shell.passengerMapIsBootPreview = false;
  shell.passengerMapDisplayMode = '2d';
  shell.displayBeforeQuote = null;
});

test.each([
  ['s-home', 'shown', 'with the view picker'],
  ['s-dest', 'shown', 'alone'],
  ['s-pin', 'shown', 'with the view picker'],
  ['s-options', 'shown', 'alone'],
  ['s-searching', 'shown', 'with the view picker'],
  ['s-menu', 'out of reach', 'alone'],
  ['s-active', 'put away', 'alone'],
  ['s-rate', 'put away', 'alone'],
  ['s-login', 'put away', 'alone'],
  ['s-history', 'put away', 'alone'],
])('on %s the booking map is %s, %s', (screen, state, picker) => {
  go(screen);
  const root = $('mobility-map-root');
  // The three states are pairs of attributes: 'shown' is neither hidden nor inert, 'out of reach'
  // is inert only, and 'put away' is both. Only the last one suspends the map.
  expect({hidden: root.hidden, inert: root.inert}).toEqual({hidden: state === 'put away', inert: state !== 'shown'});
  expect($('passenger-map-display').hidden).toBe(picker === 'alone');
  expect(map.suspend).toHaveBeenCalledTimes(state === 'put away' ? 1 : 0);
});

test('a window that a keyboard has pushed up comes back once nobody types', () => {
  const scrollTo = vi.spyOn(window, 'scrollTo').mockReturnValue();
  // Only the value counts here, as nothing really scrolls. The mocked `scrollTo` does not set it
  // back either, so the test does that at its end.
  Object.assign(window, {scrollY: 120});
  document.body.insertAdjacentHTML('beforeend', '<input id="typed">');
  $('typed').focus();
  window.dispatchEvent(new Event('scroll'));
  expect(scrollTo).not.toHaveBeenCalled();

  $('typed').blur();
  // Losing the focus also asks for the window to be put back, but not before the next animation
  // frame. The scroll event does it at once, so the expectation needs no waiting.
  window.dispatchEvent(new Event('scroll'));
  expect(scrollTo).toHaveBeenCalledWith(0, 0);
  Object.assign(window, {scrollY: 0});
});

test('whoever has zoomed in moves about freely, and finds the window in its place after zooming out', () => {
  const scrollTo = vi.spyOn(window, 'scrollTo').mockReturnValue();
  Object.assign(window, {scrollY: 120});
  // Anything above 1 counts as zoomed in, so at 2 both events leave the window at 120. Back at 1,
  // the `resize` alone is enough to return it to the top.
  sight.scale = 2;
  sight.dispatchEvent(new Event('resize'));
  window.dispatchEvent(new Event('scroll'));
  expect(scrollTo).not.toHaveBeenCalled();
  sight.scale = 1;
  sight.dispatchEvent(new Event('resize'));
  expect(scrollTo).toHaveBeenCalledWith(0, 0);
  Object.assign(window, {scrollY: 0});
});

// 's-active' has no map of its own in `SCREENS`. It is the hook's `true` that keeps the root from
// being hidden, and the same hold makes it inert, so that touches go to the ride above.
test('an accepted search keeps the map beneath the ride until the ride lets it go', () => {
  page.holdBookingMapForRide = () => true;
  go('s-searching');
  go('s-active');
  expect($('mobility-map-root').hidden).toBe(false);
  expect($('mobility-map-root').inert).toBe(true);
  expect(map.suspend).not.toHaveBeenCalled();
});

test('a map that only filled the wait of the start is given up for a live ride', () => {
  page.holdBookingMapForRide = vi.fn(() => true);
  shell.passengerMapIsBootPreview = true;
  go('s-active');
  // The hook would agree, but the preview flag is tested before it, so it is not even asked. The
  // map then leaves `shell` first and is destroyed after the hop.
  expect(page.holdBookingMapForRide).not.toHaveBeenCalled();
  expect(shell.passengerMap).toBeNull();
  expect(map.destroy).toHaveBeenCalledOnce();
});

test('a page that slides in hides the map when it has arrived, unless the passenger left it meanwhile', () => {
  const landed: (() => void)[] = [];
  page.PassengerJourneyMotion = {pushing: () => true, afterPush: work => void landed.push(work)};
  go('s-history');
  expect($('mobility-map-root').hidden).toBe(false);
  go('s-home');
  // The first push lands when home is already visible again. Its callback finds another screen
  // than its own 's-history' and must leave the map alone; the second one finds its own screen and
  // hides the map.
  landed.shift()?.();
  expect($('mobility-map-root').hidden).toBe(false);

  go('s-history');
  landed.shift()?.();
  expect($('mobility-map-root').hidden).toBe(true);
});

// During a push `placeBookingMap` answers false, so no display mode is restored, although '3d' is
// waiting and differs from the current '2d'. Otherwise the map would change its view while the
// page slides over it.
test('a map that is only seen until the next page covers it keeps its view', () => {
  page.PassengerJourneyMotion = {pushing: () => true, afterPush: () => {}};
  shell.displayBeforeQuote = '3d';
  go('s-history');
  expect(map.setDisplayMode).not.toHaveBeenCalled();
});

test('leaving the flat options brings back the passenger’s view of the map', () => {
  shell.displayBeforeQuote = '3d';
  go('s-options');
  expect(map.setDisplayMode).not.toHaveBeenCalled();
  // With nothing stored, the mode comes from `displayBeforeQuote`. It is used up by this, so that
  // a later change of screen does not bring back an old choice.
  go('s-dest');
  expect(map.setDisplayMode).toHaveBeenCalledExactlyOnceWith('3d', {persist: false});
  expect(shell.displayBeforeQuote).toBeNull();
});

test('home stays under the drawer out of reach, and comes back alive', () => {
  go('s-menu');
  expect($('s-home').inert).toBe(true);
  expect(document.activeElement).toBe($('btn-menu-back'));
  expect($('btn-menu').getAttribute('aria-expanded')).toBe('true');
  go('s-home');
  expect($('s-home').inert).toBe(false);
});

test('one dialog at a time, closed by Escape but never by a click inside it', () => {
  const dialogs = () => document.querySelectorAll('dialog[open]');
  modal('<h2>Първи</h2>');
  const dialog = modal('<h2>Втори</h2><button>Избери</button>').querySelector('dialog');
  expect(dialogs()).toHaveLength(1);
  expect(dialog?.getAttribute('aria-labelledby')).toBe(dialog?.querySelector('h2')?.id);

  dialog?.querySelector('button')?.click();
  expect(dialogs()).toHaveLength(1);

  // Browsers announce Escape to a dialog as a cancelable `cancel` event, which is sent by hand
  // here.
  dialog?.dispatchEvent(new Event('cancel', {cancelable: true}));
  expect($('modal-holder').children).toHaveLength(0);
});

test('a dialog leaves with motion for the passenger and at once when its subject is gone', () => {
  // It answers true but does not call `after`, which leaves the first dialog in the middle of its
  // departure until the test finishes it below.
  const leaving = vi.fn((_dialog: HTMLDialogElement, _options: {instant: boolean; after(): void}) => true);
  const instant = () => leaving.mock.lastCall?.[1].instant;
  page.PassengerJourneyMotion = {closeDialog: leaving};
  modal('<h2>Чат</h2>');
  // A click listener passes its event as the first argument. An event has no `instant`, so this
  // must count as an ordinary close with motion.
  closeModal(new MouseEvent('click'));
  expect(instant()).toBe(false);
  closeModal({instant: true});
  expect(instant()).toBe(true);

  // a dialog that opened while the other one left stays
  modal('<h2>Разписка</h2>');
  // This ends the first departure late, when the receipt is already open. Emptying the whole
  // holder at this point would take the new dialog away too.
  leaving.mock.calls[0]?.[1].after();
  expect($('modal-holder').textContent).toBe('Разписка');
});

test('closing with nothing open still goes on to what follows', () => {
  const after = vi.fn();
  closeModal({after});
  expect(after).toHaveBeenCalledOnce();
});

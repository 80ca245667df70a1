// @vitest-environment happy-dom
import {beforeEach, expect, test} from 'vitest';
import {openShell} from '../shell.fixture.ts';
import {bindSearchViewport, updateAddressViewport} from './search-viewport.ts';

let screen: HTMLElement;
let field: HTMLInputElement;

/** The visible part of a window that is 800 px high unless it shrinks too. */
function see(height: number, {width = 390, top = 0, window: inner = 800} = {}) {
  // An EventTarget, so that bindSearchViewport can attach its listeners to it.
  const visualViewport = Object.assign(new EventTarget(), {height, width, offsetTop: top});
  Object.assign(window, {innerHeight: inner, innerWidth: width, visualViewport});
  updateAddressViewport();
  const {editing, keyboard, addressCompact} = screen.dataset;
  return [editing, keyboard, addressCompact];
}

beforeEach(() => {
  openShell('s-dest');
  screen = document.getElementById('s-dest') as HTMLElement;
  field = document.getElementById('inp-dropoff') as HTMLInputElement;
  // The height to compare with is module state and outlives a test. Going from width 1 to 390
  // counts as a change of width and sets it to 800 again.
  see(800, {width: 1});
  see(800);
});

test('a keyboard is open when it takes more than 100 px, from the page or from the whole window', () => {
  field.focus();
  // 800 − 700 is exactly 100 and not yet a keyboard; 699 makes it 101.
  expect(see(700)).toEqual(['dropoff', 'false', 'false']);
  expect(see(699, {top: 20})).toEqual(['dropoff', 'true', 'false']);
  const {style} = screen;
  const written = ['height', 'top'].map(name => style.getPropertyValue(`--address-viewport-${name}`));
  // What is covered at the bottom is 800 − 699 − 20 = 81.
  expect([...written, style.getPropertyValue('--address-keyboard-offset')]).toEqual(['699px', '20px', '81px']);
  // Window and visible part shrink together here, so only the remembered 800 reveals the loss of
  // 300 px.
  expect(see(500, {window: 500})).toEqual(['dropoff', 'true', 'false']);
  field.blur();
  expect(see(500, {window: 500})).toEqual(['', 'false', 'false']);
});

test('turning the phone starts a new comparison', () => {
  field.focus();
  // The new width makes 390 the height to compare with; against the old 800 the turn would look
  // like a keyboard of 410 px.
  expect(see(390, {width: 844, window: 390})).toEqual(['dropoff', 'false', 'false']);
});

test('a low sheet puts the results before the shortcuts, for as long as it stays low', () => {
  const order = () => [...(field.closest('.sheet')?.children ?? [])].map(({className}) => className).slice(-2);
  const shortcut = document.getElementById('pick-on-map');
  // A low sheet does not become compact until a field has the focus.
  expect(see(339)).toEqual(['', 'false', 'false']);
  field.focus();
  expect(see(339)).toEqual(['dropoff', 'true', 'true']);
  expect(order()).toEqual(['results', 'shortcuts']);

  shortcut?.focus();
  // The field has lost the focus, but a sheet that is already compact stays so below 340 px.
  expect(see(339, {top: 1})).toEqual(['', 'false', 'true']);
  expect(see(340)).toEqual(['', 'false', 'false']);
  // Moving the shortcuts back must not cost the focused button its focus.
  expect([order(), document.activeElement]).toEqual([['shortcuts', 'results'], shortcut]);
});

test('a press on a result leaves the focus in the field, and its pointer alone', () => {
  bindSearchViewport();
  const press = (type: string, button = 0) =>
    shortcut()?.dispatchEvent(new MouseEvent(type, {button, bubbles: true, cancelable: true}));
  const shortcut = () => document.getElementById('pick-on-map');
  // dispatchEvent returns false when the default was prevented, which happens only for the main
  // button's mousedown.
  expect([press('mousedown'), press('mousedown', 2), press('pointerdown')]).toEqual([false, true, true]);
});

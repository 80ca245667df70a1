// @vitest-environment happy-dom
import {afterEach, expect, test, vi} from 'vitest';
import {page} from '../../../shared/page-scope.ts';
import {settled} from '../shell.fixture.ts';
import {openRide} from './ride.fixture.ts';
import {openReceipt} from './ride-extras.ts';

/**
 * Shared by both tests, because the extras made in the first are kept for the second.
 */
const shown = vi.fn(); // the script comes once

afterEach(() => {
  vi.restoreAllMocks();
  delete page.createRideExtras;
});

test('a script that did not come is fetched again at the next tap, and only until it is there', async () => {
  vi.useFakeTimers();
  const {toasts, show} = openRide('s-rate');
  const fetched: HTMLScriptElement[] = [];
  // Nothing is really fetched: the test holds the script elements and plays their failure or
  // arrival itself.
  vi.spyOn(document.head, 'append').mockImplementation(script => void fetched.push(script as HTMLScriptElement));

  void openReceipt('r1');
  await vi.advanceTimersByTimeAsync(800);
  expect(toasts).toEqual(['Връзката е бавна. Отваряме…']);
  fetched[0]?.onerror?.('');
  await settled();
  expect(toasts.slice(1)).toEqual(['Връзката е прекъсната. Опитайте отново.']);

  void openReceipt('r1');
  // The screen now differs from the one at the tap, so the script is kept but the receipt does not
  // open.
  show('s-home'); // where nothing may come up any more
  Object.assign(page, {createRideExtras: () => ({openReceipt: shown})});
  fetched[1]?.onload?.(new Event('load'));
  await settled();
  expect(shown).not.toHaveBeenCalled();

  void openReceipt('r1');
  // Only the latest tap counts, so two taps open one receipt, and without a third fetch.
  void openReceipt('r1');
  await settled();
  expect([fetched.length, shown.mock.calls]).toEqual([2, [['r1']]]);
  vi.useRealTimers();
});

test('the receipt opens also where it is asked for while the end of the ride still rises over its map', async () => {
  openRide('s-rate');
  Object.assign(page, {createRideExtras: () => ({openReceipt: shown})});
  const map = document.querySelector('#s-active');
  map?.classList.add('visible');
  // Asked while both screens are visible: s-rate counts as the one in front before and after the
  // map goes, so the receipt is still wanted.
  void openReceipt('r2');
  map?.classList.remove('visible');
  await settled();
  expect(shown).toHaveBeenCalledWith('r2');
});

// @vitest-environment happy-dom
import {expect, test, vi} from 'vitest';
import type {SavedPlace} from '../../../shared/records.ts';
import * as account from '../account/account.ts';
import {openShell, settled} from '../shell.fixture.ts';
import {booking} from '../state.ts';
import {changeSavedPlaces, editFavorite, saveFavorite} from './home-places.ts';

// The module keeps its real code under the spies, so a test can replace a single function of it.
vi.mock('../account/account.ts', {spy: true});

const home: SavedPlace = {lat: 42.14, lng: 24.74, address: 'ул. „Железарска“ 12', type: 'home', label: 'Дом'};
const work: SavedPlace = {lat: 42.15, lng: 24.75, address: 'бул. „Руски“ 54', type: 'work', label: 'Работа'};

test('a home address saved here costs no address that was saved elsewhere meanwhile', async () => {
  const page = openShell();
  vi.mocked(account.openProfile).mockResolvedValue();
  editFavorite('home');
  const failing = saveFavorite(home);
  // The reading hangs on `changing`, so it leaves a microtask later and cannot be found right
  // after the call.
  await settled();
  await page.request('/api/me').refuse();
  expect([await failing, page.requests.some(({method}) => method === 'PATCH')]).toEqual([false, false]);

  // A failure keeps `booking.purpose`, and `changing` swallows the rejection, so the same search
  // can save again.
  const saving = saveFavorite(home);
  await settled();
  await page.request('/api/me').answer({favorites: [work]});
  const {body, answer} = page.request('/api/me', 'PATCH');
  expect(body).toEqual({favorites: [work, home]});
  await answer({favorites: [work, home]});
  expect(await saving).toBe(true);
});

test('an address removed while another is on its way out does not bring that one back', async () => {
  const page = openShell();
  const first = changeSavedPlaces(places => places.filter(({type}) => type !== 'home'));
  const second = changeSavedPlaces(places => places.filter(({type}) => type !== 'work'));
  await settled();
  await page.request('/api/me').answer({favorites: [home, work]});
  const patches = () => page.requests.filter(({method}) => method === 'PATCH');
  // Both changes were asked for, yet the second reads nothing until the first one's PATCH is
  // answered.
  expect(patches()).toHaveLength(1);
  await patches()[0]?.answer({favorites: [work]});
  await first;
  await settled();
  await page.request('/api/me').answer({favorites: [work]});
  // The second change filters the fresh [work]. Had it started from the [home, work] of before, it
  // would have sent home back to the account.
  expect(patches()[1]?.body).toEqual({favorites: []});
  await patches()[1]?.answer({favorites: []});
  await second;
  expect(booking.savedPlaces).toEqual([]);
});

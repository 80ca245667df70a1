// @vitest-environment happy-dom
import {expect, test, vi} from 'vitest';
import type {SavedPlace} from '../../../shared/records.ts';
import * as account from '../account/account.ts';
import {openShell} from '../shell.fixture.ts';
import {editFavorite, saveFavorite} from './home-places.ts';

vi.mock('../account/account.ts', {spy: true});

const work: SavedPlace = {lat: 42.15, lng: 24.75, address: 'бул. „Руски“ 54', type: 'work', label: 'Работа'};
const chosen = {lat: 42.14, lng: 24.74, address: 'ул. „Железарска“ 12'};

// Alone in its file: the page remembers that it has read the account's places.
test('a home address saved before the account was ever read costs no other address', async () => {
  const page = openShell();
  vi.mocked(account.openProfile).mockResolvedValue();
  editFavorite('home');
  const failing = saveFavorite(chosen);
  await page.request('/api/me').refuse();
  expect([await failing, page.requests.some(({method}) => method === 'PATCH')]).toEqual([false, false]);

  const saving = saveFavorite(chosen);
  await page.request('/api/me').answer({favorites: [work]});
  const {body, answer} = page.request('/api/me', 'PATCH');
  expect(body).toEqual({favorites: [work, {...chosen, type: 'home', label: 'Дом'}]});
  await answer({});
  expect(await saving).toBe(true);
});

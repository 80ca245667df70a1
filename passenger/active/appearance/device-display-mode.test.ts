/*
 * Checks which storage key a map gets, and how a display mode is read and written when the value
 * or the storage is of no use.
 */
import {expect, test} from 'vitest';
import {mapDisplayPreferenceKey, readMapDisplayMode, writeMapDisplayMode} from './device-display-mode.ts';

// The rows follow the order of the checks: a well-formed key of the map's own beats its
// appearance, while a capital letter or 65 characters after `kx_`, one over the limit, falls
// through to the next check.
test.each([
  [{displayPreferenceKey: 'kx_kiosk_2', appearance: 'passenger-ride'}, 'kx_kiosk_2'],
  [{displayPreferenceKey: 'kx_Kiosk', appearance: 'passenger-ride'}, 'kx_passenger_display_mode'],
  [{displayPreferenceKey: `kx_${'a'.repeat(65)}`}, 'kx_map_display_mode'],
  [{mode: 'dispatch'}, 'kx_dispatcher_display_mode'],
  [{mode: 'approach'}, 'kx_driver_display_mode'],
  [{mode: 'explore'}, 'kx_map_display_mode'],
] as const)('a map with %j reads %s', (map, key) => {
  expect(mapDisplayPreferenceKey(map)).toBe(key);
});

test('a valid explicit mode wins over the stored one, and a first use is flat', () => {
  const stored = {getItem: () => '3d'};
  expect(readMapDisplayMode(stored, 'kx')).toBe('3d');
  expect(readMapDisplayMode(stored, 'kx', '2d')).toBe('2d');
  expect(readMapDisplayMode(stored, 'kx', '4d')).toBe('3d');
  expect(readMapDisplayMode({getItem: () => '3D'}, 'kx')).toBe('2d');
  expect(readMapDisplayMode(null, 'kx')).toBe('2d');
});

test('storage that refuses changes nothing, and only a mode is ever stored', () => {
  const refuse = () => {
    throw new Error('denied');
  };
  expect(readMapDisplayMode({getItem: refuse}, 'kx')).toBe('2d');
  // This call needs no expectation: an error that escaped it would fail the test.
  writeMapDisplayMode({setItem: refuse}, 'kx', '3d');

  const written: string[] = [];
  const storage = {setItem: (key: string, value: string) => void written.push(`${key}=${value}`)};
  // `4d` is turned away before `setItem`, so only the second write leaves an entry.
  writeMapDisplayMode(storage, 'kx', '4d');
  writeMapDisplayMode(storage, 'kx', '3d');
  expect(written).toEqual(['kx=3d']);
});

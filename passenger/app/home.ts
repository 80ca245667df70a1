import type {BookingPoint, LatLng, RideRecord} from '../../shared/records.ts';
import {show} from './library.ts';
import {passengerSession, shell} from './state.ts';

/** Shows home, or the live ride when there is one. */
export async function goHome(_options: {refreshRecents?: boolean; preserveCamera?: boolean} = {}): Promise<void> {
  show('s-home');
}

export function renderHomePickup(): void {}

export function refreshNearby(_center?: LatLng | null): void {}

/** Loads the rides for the recent addresses; settles when they have loaded or failed. */
export async function loadRecents(): Promise<void> {
  const current = passengerSession();
  const rides = await shell.api.get<RideRecord[]>('/api/rides').catch(() => null);
  if (current() && rides) shell.historyCache = rides;
}

export function renderHomeRecents(): void {}

export async function loadSavedPlaces(): Promise<void> {}

/** How a point is called on every booking screen. */
export function bookingPlace(point: Partial<BookingPoint> | null | undefined, fallback: string): string {
  const address = point?.address;
  return !address || address.startsWith('Избрана точка:') ? fallback : address;
}

export function recentAddressPoints(
  _target: 'pickup' | 'dropoff',
  _options: {skipSaved?: boolean} = {},
): BookingPoint[] {
  return [];
}

export function recentAddressButton(_point: BookingPoint, _index: number, _search = false): string {
  return '';
}

export function savedPlaceAt(_point: BookingPoint): boolean {
  return false;
}

export function editFavorite(_type: 'home' | 'work'): void {}

/** False when the place could not be saved; the editor that asked stays open then. */
export async function saveFavorite(_point: BookingPoint): Promise<boolean> {
  return false;
}

export function bindHome(): void {}

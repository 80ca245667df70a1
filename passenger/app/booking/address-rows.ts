import {distanceText} from '../../../shared/distance-text.ts';
import {esc, icon} from '../../../shared/lib/page.ts';
import type {BookingPoint, DropoffAccess} from '../../../shared/records.ts';

/* How the address search shows what it found. */

export type AddressField = 'pickup' | 'dropoff';

/** What decides how a found place will be used. */
export interface RowPurpose {
  field: AddressField;
  /** A home or work address is being set, whichever field it was typed into. */
  saving: boolean;
}

/** The point is only the middle of a place or of a street. */
export function objectCenter(point: Partial<BookingPoint> | null | undefined): boolean {
  return ['object_centroid', 'street_segment'].includes(point?.provenance?.coordinate_basis ?? '');
}

export const streetWithoutNumber = (point: BookingPoint) => point.provenance?.coordinate_basis === 'street_segment';

/** Where the car lets the passenger out; nobody is picked up there. */
export function destinationAccess(point: BookingPoint, {field, saving}: RowPurpose): DropoffAccess | null {
  return field === 'dropoff' || saving ? (point.dropoff_access ?? null) : null;
}

export function bookingSuggestion(point: BookingPoint, index: number, purpose: RowPurpose): string {
  const name = point.name?.trim();
  const access = destinationAccess(point, purpose);
  const hint = access ? '' : confirmationHint(point, purpose);
  return `<button class="row address-result" type="button" data-index="${index}" data-haptic>
    ${icon('map-pin')}<span><b>${esc(name || point.address)}</b>${secondLine(point, access)}${hint && `<span class="hint">${hint}</span>`}<span class="metrics">${access ? walkingMetric(access) : ''}</span></span>${icon('chevron-right')}</button>`;
}

function secondLine(point: BookingPoint, access: DropoffAccess | null): string {
  // The word stands in a node of its own, where the page's translator finds it.
  if (access) return `<small><span>Слизане</span> · ${esc(access.label)}</small>`;
  return addressBelow(point.name?.trim() || point.address, point.address);
}

/** The second line of a place: its address, without the name that already stands above it. */
export function addressBelow(name: string, address: string): string {
  const repeated = [', ', ' · '].map(mark => name + mark).find(start => address.startsWith(start));
  const rest = address.slice(repeated?.length).trim();
  return rest && rest !== name ? `<small>${esc(rest)}</small>` : '';
}

function confirmationHint(point: BookingPoint, {field, saving}: RowPurpose): string {
  if (point.confirm_dropoff_on_map && (field === 'dropoff' || saving)) return 'Избери място за слизане на картата';
  if (streetWithoutNumber(point)) return 'Посочи номера или входа на картата';
  if (!objectCenter(point)) return '';
  return field === 'pickup' ? 'Избери вход на картата' : 'Център на обекта';
}

export function addressMetric(symbol: string, label: string): string {
  return `<span>${icon(symbol)}<span>${esc(label)}</span></span>`;
}

export function walkingMetric({walking_distance_m: metres}: DropoffAccess): string {
  return Number.isFinite(metres) ? addressMetric('walk', `≈ ${distanceText(metres)} пеша до входа`) : '';
}

import type {BookingPoint, DropoffAccess} from '../../shared/records.ts';

export type AddressField = 'pickup' | 'dropoff';

/** The field that the search serves; a stop and a saved place use the destination's. */
export function activeAddressField(): AddressField {
  return 'dropoff';
}

export function openDest(
  _field: AddressField = 'dropoff',
  _options: {editingStop?: boolean; focus?: boolean} = {},
): void {}

export function queueDestinationSearch(_value: string, _target: AddressField): void {}

export function setPoint(_which: AddressField, _point: BookingPoint): void {}

/** The next step of the booking: search, pin or options. */
export function advance(): void {}

/** Raised by every invalidation, so that whatever started before one can tell. */
let searchGeneration = 0;

export const currentSearchGeneration = (): number => searchGeneration;

/** Aborts running searches; the answer is the new generation. */
export function invalidateAddressSearch(): number {
  return ++searchGeneration;
}

/** The point is only the middle of a place or of a street. */
export function objectCenter(point: Partial<BookingPoint> | null | undefined): boolean {
  return ['object_centroid', 'street_segment'].includes(point?.provenance?.coordinate_basis ?? '');
}

export function walkingMetric(_access: DropoffAccess): string {
  return '';
}

export function bindSearch(): void {}

import type {AddressField} from './address-rows.ts';
import {stopDestinationDistances} from './driving-distances.ts';
/** A destination search that was left to choose a pickup first. */
export interface ReturnQuery {
  query: string;
  session: string | null;
}

/** What other steps of the booking need to know of the address search. */
export const addressSearch = {
  /** The field that it serves; a stop and a saved place use the destination's. */
  field: 'dropoff' as AddressField,
  /** Raised by everything that changes the list: what was asked for or painted under an earlier one does nothing. */
  generation: 0,
  returnTo: null as ReturnQuery | null,
  typingPause: undefined as ReturnType<typeof setTimeout> | undefined,
  request: null as AbortController | null,
};

/** Aborts running searches; the answer is the new generation. */
export function invalidateAddressSearch(): number {
  clearTimeout(addressSearch.typingPause);
  addressSearch.request?.abort();
  addressSearch.request = null;
  stopDestinationDistances();
  return ++addressSearch.generation;
}

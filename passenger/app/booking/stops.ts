import {esc, icon} from '../../../shared/lib/page.ts';
import type {BookingPoint} from '../../../shared/records.ts';
import {afterHop, element, isVisible, toast} from '../../page/library.ts';
import {go} from '../screen-table.ts';
import {booking, MAX_PASSENGER_STOPS, passengerSession, TRIP} from '../state.ts';
import {mayEdit} from './edit-lock.ts';
import {playQuoteCue} from './quote-summary.ts';
import {invalidateAddressSearch} from './search-state.ts';

/*
 * The places on the way. A stop is put together apart from the booking, in `booking.purpose`, so that leaving the
 * search changes nothing.
 */

/** What the rows show; unchanged ones keep their focus while a quote is renewed. */
let renderedStopAddresses = '[]';

/** Opens the search for the stop at this place, or for a new one. */
export function openStopAddress(index: number | null = null): void {
  if (!mayEdit()) return;
  const stop = index === null ? null : booking.stops[index];
  if (stop === undefined) return;
  if (!stop && booking.stops.length >= MAX_PASSENGER_STOPS) {
    toast('До 3 междинни спирки на курс.', 'error');
    return;
  }
  go.search('dropoff', {purpose: {for: 'stop', index, point: stop && {...stop}, current: passengerSession()}});
}

/** Stores the stop that is being edited; false when it cannot be stored, and the editor stays open then. */
export function applyBookingStop(point: BookingPoint): boolean {
  const {purpose: editor} = booking;
  if (editor.for !== 'stop' || !editor.current() || booking.passengerOrderPending) return false;
  if (!Number.isFinite(point.lat) || !Number.isFinite(point.lng) || !point.address?.trim()) return false;

  const {stops} = booking;
  const at = editor.index ?? stops.length;
  const fits = editor.index === null ? stops.length < MAX_PASSENGER_STOPS : at < stops.length;
  if (!fits) return false;
  stops[at] = {...point};

  booking.purpose = TRIP;
  invalidateAddressSearch();
  booking.pinGeneration++;
  void go.options();
  afterHop(() => {
    const row = element('stops-chips').children[at];
    if (row && isVisible('s-options')) playQuoteCue(row, 'data-stop-updated');
  });
  return true;
}

export function renderStopsChips(): void {
  const {stops} = booking;
  element('stops-count').textContent = stops.length > 0 ? `${stops.length}/${MAX_PASSENGER_STOPS}` : '';
  element<HTMLButtonElement>('btn-add-stop').disabled = stops.length >= MAX_PASSENGER_STOPS;
  element('s-options').dataset['stops'] = String(stops.length);

  const addresses = JSON.stringify(stops.map(({address}) => address));
  if (addresses === renderedStopAddresses) return;
  renderedStopAddresses = addresses;
  element('stops-chips').innerHTML = stops.map(stopRow).join('');
}

function stopRow({address}: BookingPoint, index: number): string {
  const number = index + 1;
  return `<div class="stop">
    <button class="row" type="button" data-edit-stop="${index}" aria-label="${esc(`Редактирай спирка ${number}: ${address}`)}" data-haptic><i class="stop-number">${number}</i><b>${esc(address)}</b></button>
    <button class="icon-btn" type="button" data-remove-stop="${index}" aria-label="Премахни спирка ${number}" data-haptic>${icon('x')}</button>
  </div>`;
}

export function bindStops(): void {
  element('btn-add-stop').addEventListener('click', () => openStopAddress());
  element('stops-chips').addEventListener('click', ({target}) => {
    const button = target instanceof Element && target.closest('button');
    if (!button) return;
    const {editStop, removeStop} = button.dataset;
    if (editStop) openStopAddress(Number(editStop));
    if (removeStop && mayEdit()) {
      booking.stops.splice(Number(removeStop), 1);
      void go.options();
    }
  });
}

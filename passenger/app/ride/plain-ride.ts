/*
 * Paints a ride record into the ride screen as plain text and connects the few controls that work
 * without the live scripts. Each painting overwrites the whole state from the record, so it can be
 * repeated for every new one. Handlers set while painting are properties and not listeners, which
 * keeps them from piling up. The details sheet has its own listeners, which live as long as it is
 * open.
 */
import {$, $$} from '../../../shared/lib/page.ts';
import type {RideRecord} from '../../../shared/records.ts';
import {says} from '../../../shared/shown-text.ts';
import {bookingPlace} from '../home/home.ts';
import {element} from '../library.ts';
import {shell} from '../state.ts';
import {destinationChangeable} from './ride-record.ts';

/*
 * The ride in plain words, for a page whose ride screen did not load: who comes, where to, how to reach the driver and
 * how to cancel. It has no map and counts no minutes.
 */

const HEADINGS: Partial<Record<RideRecord['status'], string>> = {assigned: 'Шофьорът идва', waiting: 'Колата е тук'};

/** Of no use without the scripts that are missing. */
const LIVE_PARTS = [
  '#active-view-toggle',
  '#active-support',
  '#active-overview',
  '#active-detail-sheet .acts',
  '#s-active > .active-map-actions',
];

export function paintPlainRide(ride: RideRecord): void {
  const {status, driver, pickup, dropoff} = ride;
  const boards = status === 'assigned' || status === 'waiting';
  const {plate = '', make, model, fleet_number: fleet} = driver?.vehicle ?? {};
  const number = Number.isInteger(fleet) ? `Такси ${fleet}` : '';
  const car = [make, model].filter(Boolean).join(' ');
  const from = bookingPlace(pickup, 'Избрано място за вземане');
  const to = bookingPlace(dropoff, 'Избрана дестинация');
  // The PIN is shown before boarding and is emptied afterwards, which hides its frame as well.
  const pin = boards ? (ride.pickup_pin ?? '') : '';

  element('s-active').dataset['phase'] = status;
  write('active-phase-heading', HEADINGS[status] ?? '');
  write('active-pickup-caption-text', boards ? from : '', 'active-pickup-caption');
  write('active-destination-name', to);
  write('act-eta', '');
  // With fleet number 12 the headline reads "Такси 12" and the plate moves to the line below;
  // without a number the plate is the headline and that line is hidden.
  write('active-summary-plate', number || plate || 'Потвърждаваме таксито');
  write('active-summary-registration', number ? plate : '', 'active-summary-registration');
  write('active-summary-name', driver?.name ?? '');
  write('active-summary-car', car, 'active-summary-car');
  write('active-visible-pin-digits', pin, 'active-visible-pin');

  write('active-pickup-name', from);
  write('active-dropoff-name', to);
  write('drv-name', driver?.name ?? '');
  write('drv-car', car);
  write('drv-plate', plate);
  for (const initial of $$('[data-driver-initial]')) initial.textContent = driver?.name?.slice(0, 1) ?? '?';
  const call = element<HTMLAnchorElement>('active-call-fallback');
  call.hidden = !driver?.phone;
  // Encoding keeps odd characters out of the link, but the leading plus must survive: "+12 34"
  // becomes "tel:+12%2034".
  call.href = `tel:${encodeURIComponent(driver?.phone ?? '').replace('%2B', '+')}`;

  // Outside the details, changing the destination is offered just until boarding; inside them it
  // depends on the ride alone.
  element('active-edit-trip').hidden = !destinationChangeable(ride) || !boards;
  element('active-edit-trip-detail').hidden = !destinationChangeable(ride);
  element('active-contact-support').hidden = !shell.support;
  element('active-details').hidden = false;
  element('btn-cancel-active').hidden = !boards;
  for (const part of LIVE_PARTS) $(part)?.setAttribute('hidden', '');
  for (const opener of ['active-details', 'active-menu', 'active-profile', 'active-destination-link']) {
    element(opener).onclick = openDetails;
  }
}

/** With a frame, that is hidden while there is nothing to say in it. */
function write(id: string, text: string, frame?: string): void {
  const line = element(id);
  // A line for which `says` already answers true is left untouched.
  if (!says(line, text)) line.textContent = text;
  if (frame) element(frame).hidden = text === '';
}

function openDetails(): void {
  const sheet = element<HTMLDialogElement>('active-detail-sheet');
  // Opening again would also add a second set of listeners.
  if (sheet.open) return;
  sheet.showModal();
  const close = () => sheet.close();
  const over = new AbortController();
  const {signal} = over;
  // One abort removes all listeners of this opening, however the sheet was closed, so the next
  // opening starts with none.
  sheet.addEventListener('close', () => over.abort(), {signal});
  document.addEventListener('screenchange', close, {signal});
  // Any button in the sheet closes it, as does a change of screen, so that the modal does not stay
  // over what comes next.
  for (const button of sheet.querySelectorAll('button')) button.addEventListener('click', close, {signal});
  element('active-account').onclick = () => element('btn-menu').click();
}

/*
 * Shows a planned ride in a dialog when its ticket on home is pressed, and lets the passenger
 * cancel it there. The press is matched to a ride in scheduledRides, the dialog asks for
 * confirmation, and only then is the cancel sent. Success, or a later look at the server that
 * finds the ride ended, leads to the same closing step, which updates the shared rides and
 * announces the news.
 */
import {esc, icon} from '../../../shared/lib/page.ts';
import type {BookingPoint, Id, RideRecord} from '../../../shared/records.ts';
import {element, messageOf, toast} from '../../page/library.ts';
import {isFinished} from '../../page/ride-record.ts';
import {rideFrom} from '../answers.ts';
import {ask, CHANGE_LIMIT} from '../ask.ts';
import {closeModal, modal} from '../dialog.ts';
import {bookingPlace} from '../formats.ts';
import {endedRides, scheduledRides} from '../ride/known-rides.ts';
import {lookWhatBecame} from '../ride/server-rides.ts';
import {passengerSession, passengerSessionCurrent} from '../state.ts';
import {addressBelow} from './address-rows.ts';
import {closePlannedSheet, openPlannedSheet, plannedRideEnded, time} from './planned.ts';

function openScheduledTrip(id: Id): void {
  // The ride may have left the map since its ticket was painted; then nothing opens.
  const ride = scheduledRides.get(id);
  if (!ride || !passengerSessionCurrent()) return;
  // Bound to the session at opening and asked again after each wait, so an answer that arrives
  // after a change of session alters nothing.
  const session = passengerSession();

  const points = [ride.pickup, ...(ride.stops ?? []), ride.dropoff];
  const itinerary = points.map((point, at) => {
    if (at === 0) return place(point, 'Вземане', 'dot-from');
    return at === points.length - 1
      ? place(point, 'Дестинация', 'dot-to')
      : place(point, 'Междинна спирка', 'dot-stop');
  });
  const note = ride.note
    ? `<div class="scheduled-note"><small>Бележка към шофьора</small><p data-i18n-skip>${esc(ride.note)}</p></div>`
    : '';
  const holder = modal(`
    <section class="scheduled-trip" id="scheduled-trip-detail" data-ride-id="${esc(id)}">
      <header class="dialog-head">
        <h2>Планирана поръчка</h2>
        <button class="icon-btn icon-flat" type="button" id="scheduled-close" aria-label="Затвори">${icon('x')}</button>
      </header>
      <p class="scheduled-when">${time(ride.scheduled_for)}</p>
      <ol class="trip scheduled-way">${itinerary.join('')}</ol>
      ${note}
      <p class="alert" id="scheduled-error" role="alert" hidden></p>
      <button class="btn btn-danger" type="button" id="scheduled-cancel">Отмени поръчката</button>
      <div class="scheduled-confirm" id="scheduled-confirm" role="group" aria-labelledby="scheduled-question" hidden>
        <p id="scheduled-question">Да отменим ли тази поръчка?</p>
        <button class="btn btn-main" type="button" id="scheduled-keep">Запази поръчката</button>
        <button class="btn btn-danger" type="button" id="scheduled-cancel-yes">Да, отмени</button>
      </div>
    </section>`);

  const control = (name: string) => holder.querySelector(`#scheduled-${name}`) as HTMLButtonElement;
  // The order of the names must match both the variables and the cast types, which the compiler
  // cannot check here.
  const [offer, confirm, keep, yes, error] = ['cancel', 'confirm', 'keep', 'cancel-yes', 'error'].map(control) as [
    HTMLButtonElement,
    HTMLElement,
    HTMLButtonElement,
    HTMLButtonElement,
    HTMLElement,
  ];
  function question(asking: boolean) {
    offer.hidden = asking;
    confirm.hidden = !asking;
    error.hidden = true;
    // Runs after the hidden flags are set, because a hidden button cannot take focus. Focus lands
    // on keeping the ride, so an immediate Enter does not cancel it.
    (asking ? keep : offer).focus({preventScroll: true});
    (asking ? confirm : offer).scrollIntoView({block: 'nearest'}); // on a small phone the answers lie below the fold
  }

  control('close').addEventListener('click', closeModal);
  offer.addEventListener('click', () => question(true));
  keep.addEventListener('click', () => question(false));
  yes.addEventListener('click', async () => {
    if (yes.disabled || !scheduledRides.has(id) || !session()) return;
    // Besides stopping a second request, the disabled button is what plannedRideEnded looks for:
    // while it is set, a live event leaves this dialog open for the answer to close.
    yes.disabled = true;
    keep.disabled = true;
    try {
      await ask('POST', `/api/rides/${encodeURIComponent(id)}/cancel`, {body: {}, limit: CHANGE_LIMIT, read: ended});
      if (session()) cancelled(id);
    } catch (failure) {
      // A failure does not prove that the cancel missed the server, so the ride's fate is looked
      // up before an error is shown. If it has ended, cancelled closes the dialog, the button is
      // no longer connected, and the message is skipped.
      await lookWhatBecame(failure);
      if (session() && endedRides.has(id)) cancelled(id);
      if (!session() || !yes.isConnected) return;
      error.textContent = messageOf(failure);
      error.hidden = false;
    } finally {
      yes.disabled = false;
      keep.disabled = false;
    }
  });
}

/** The taxi only stays away when the server says so. */
function ended(answer: unknown): RideRecord | null {
  const ride = rideFrom(answer);
  return isFinished(ride) ? ride : null;
}

function place(point: BookingPoint, label: string, mark: string): string {
  const address = bookingPlace(point, label);
  const name = point.name?.trim() || address;
  return `<li class="row"><i class="${mark}"></i><span><small>${label}</small><b>${esc(name)}</b>${addressBelow(name, address)}</span></li>`;
}

/** The live event may have told of it before; the passenger hears it once, and not after closing the dialog. */
function cancelled(id: Id): void {
  // Read before anything closes the dialog. If the live event came first, news is false and an
  // open dialog alone still earns the toast; with the dialog closed too, nothing is said.
  const shown = openPlannedSheet(id) !== null;
  const news = plannedRideEnded(id);
  closePlannedSheet(id);
  if (news || shown) toast('Планираната поръчка е отменена.', 'success');
}

export function bindPlanned(): void {
  // Listens on the holder because each repaint replaces the tickets and notices inside it.
  element('sched-banner-holder').addEventListener('click', event => {
    const pressed = (event.target as Element).closest<HTMLElement>('.trip-ticket')?.dataset['rideId'];
    // The attribute holds text, so keys are compared as strings and the map's own key is passed
    // on.
    for (const id of scheduledRides.keys()) if (String(id) === pressed) openScheduledTrip(id);
    if ((event.target as Element).id === 'load-newer') location.reload();
  });
}

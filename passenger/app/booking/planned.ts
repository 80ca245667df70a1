import {esc, icon} from '../../../shared/lib/page.ts';
import type {BookingPoint, Id, Instant, RideRecord} from '../../../shared/records.ts';
import {whenNeeded} from '../../../shared/when-needed.ts';
import {closeModal, modal} from '../dialog.ts';
import {bookingPlace, passengerLocale} from '../formats.ts';
import {element, messageOf, toast} from '../library.ts';
import {passengerSession, passengerSessionCurrent, shell} from '../state.ts';
import {addressBelow} from './address-rows.ts';

/** The planned time as the tickets and the options show it: "28 авг., 09:40". */
export function scheduledTime(instant: Instant): string {
  const date = new Date(instant);
  const locale = passengerLocale();
  const part = (options: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat(locale, {timeZone: 'Europe/Sofia', ...options}).format(date);
  const day = part({day: 'numeric'});
  const clock = part({hour: '2-digit', minute: '2-digit', hourCycle: 'h23'});
  // Bulgarian formatting abbreviates a month to its number, which next to a time of day is hard to read.
  const month = locale === 'bg-BG' ? part({month: 'long'}).replace(/^(.{3}).{2,}$/, '$1.') : part({month: 'short'});
  return `${day} ${month}, ${clock}`;
}

/** The ticket's large mark. */
const scheduledCalendarDay = whenNeeded(
  () => new Intl.DateTimeFormat('bg-BG', {timeZone: 'Europe/Sofia', day: 'numeric'}),
);

/** Paints the tickets of planned rides on home, the next one first. */
export function renderSchedBanner(): void {
  const when = (ride: RideRecord) => Date.parse(ride.scheduled_for ?? '');
  const rides = [...shell.scheduledRides.values()].sort((a, b) => when(a) - when(b));
  element('sched-banner-holder').innerHTML = rides.map(ticket).join('');
}

function ticket({id, scheduled_for, dropoff}: RideRecord): string {
  const day = scheduled_for ? scheduledCalendarDay().format(new Date(scheduled_for)) : '';
  const place = dropoff.name || bookingPlace(dropoff, 'Дестинация');
  return `<button class="trip-ticket" type="button" aria-haspopup="dialog" data-ride-id="${esc(id)}" data-haptic>
    <span class="ticket-day" aria-hidden="true">${esc(day)}</span>
    <span class="ticket-what"><small>Планирана поръчка</small>${time(scheduled_for)}<b>${esc(place)}</b></span>
    ${icon('chevron-right')}</button>`;
}

function time(instant: Instant | null | undefined): string {
  return instant ? `<time datetime="${esc(instant)}">${esc(scheduledTime(instant))}</time>` : '';
}

function openScheduledTrip(id: Id): void {
  const ride = shell.scheduledRides.get(id);
  if (!ride || !passengerSessionCurrent()) return;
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
  const [offer, confirm, keep, yes, error] = ['cancel', 'confirm', 'keep', 'cancel-yes', 'error'].map(control) as [
    HTMLButtonElement,
    HTMLElement,
    HTMLButtonElement,
    HTMLButtonElement,
    HTMLElement,
  ];
  function ask(asking: boolean) {
    offer.hidden = asking;
    confirm.hidden = !asking;
    error.hidden = true;
    (asking ? keep : offer).focus({preventScroll: true});
    (asking ? confirm : offer).scrollIntoView({block: 'nearest'}); // on a small phone the answers lie below the fold
  }

  control('close').addEventListener('click', closeModal);
  offer.addEventListener('click', () => ask(true));
  keep.addEventListener('click', () => ask(false));
  yes.addEventListener('click', async () => {
    if (yes.disabled || !shell.scheduledRides.has(id) || !session()) return;
    yes.disabled = true;
    keep.disabled = true;
    try {
      await shell.api.post(`/api/rides/${encodeURIComponent(id)}/cancel`, {});
      if (session()) cancelled(id);
    } catch (failure) {
      if (!session() || !yes.isConnected) return;
      error.textContent = messageOf(failure);
      error.hidden = false;
    } finally {
      yes.disabled = false;
      keep.disabled = false;
    }
  });
}

function place(point: BookingPoint, label: string, mark: string): string {
  const address = bookingPlace(point, label);
  const name = point.name?.trim() || address;
  return `<li class="row"><i class="${mark}"></i><span><small>${label}</small><b>${esc(name)}</b>${addressBelow(name, address)}</span></li>`;
}

const openPlannedSheet = (id: Id) => {
  const sheet = document.getElementById('scheduled-trip-detail');
  return sheet?.dataset['rideId'] === String(id) ? sheet : null;
};

/** The ride is under way: what its ticket offered is over. */
export function closePlannedSheet(id: Id): void {
  if (openPlannedSheet(id)) closeModal({instant: true});
}

/** The ride ended before it began. A sheet in which the passenger is just cancelling it closes with the answer. */
export function plannedRideEnded(id: Id): void {
  shell.endedRides.add(id);
  shell.scheduledRides.delete(id);
  shell.ws?.unsubscribeRide(id);
  renderSchedBanner();
  const cancelling = openPlannedSheet(id)?.querySelector('#scheduled-cancel-yes:disabled');
  if (!cancelling) closePlannedSheet(id);
}

/** The live event may have told of it before; the passenger hears it once, and not after closing the dialog. */
function cancelled(id: Id): void {
  shell.endedRides.add(id);
  const wasPlanned = shell.scheduledRides.delete(id);
  if (wasPlanned) shell.ws?.unsubscribeRide(id);

  const shown = openPlannedSheet(id) !== null;
  if (shown) closeModal({instant: true});
  if (!wasPlanned && !shown) return;
  renderSchedBanner();
  toast('Планираната поръчка е отменена.', 'success');
}

export function bindPlanned(): void {
  element('sched-banner-holder').addEventListener('click', event => {
    const pressed = (event.target as Element).closest<HTMLElement>('.trip-ticket')?.dataset['rideId'];
    for (const id of shell.scheduledRides.keys()) if (String(id) === pressed) openScheduledTrip(id);
  });
}

import {clockText} from '../../../shared/clock-text.ts';
import {esc, icon} from '../../../shared/lib/page.ts';
import type {Id, Instant, RideRecord} from '../../../shared/records.ts';
import {whenNeeded} from '../../../shared/when-needed.ts';
import {wasUnderWay} from '../../head/under-way.ts';
import {element} from '../../page/library.ts';
import {closeModal} from '../dialog.ts';
import {bookingPlace, passengerLocale} from '../formats.ts';
import {unfollow} from '../ride/following.ts';
import {endPlanned, scheduledRides, startFailure, strangeRide} from '../ride/known-rides.ts';

/** The planned time as the tickets and the options show it: "28 авг., 09:40". */
export function scheduledTime(instant: Instant): string {
  const date = new Date(instant);
  const locale = passengerLocale();
  const part = (options: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat(locale, {timeZone: 'Europe/Sofia', ...options}).format(date);
  const day = part({day: 'numeric'});
  // Bulgarian formatting abbreviates a month to its number, which next to a time of day is hard to read.
  const month = locale === 'bg-BG' ? part({month: 'long'}).replace(/^(.{3}).{2,}$/, '$1.') : part({month: 'short'});
  return `${day} ${month}, ${clockText(date)}`;
}

/** The ticket's large mark. */
const scheduledCalendarDay = whenNeeded(
  () => new Intl.DateTimeFormat('bg-BG', {timeZone: 'Europe/Sofia', day: 'numeric'}),
);

/** A newer server may take a ride through steps that only a newer page can show. */
const STRANGE_RIDE = `<div class="alert" role="alert">
  <p>Имаш поръчка, която тази версия не може да покаже.</p>
  <button class="btn btn-quiet btn-small" type="button" id="load-newer">Обнови приложението</button></div>`;

/** To a passenger whose taxi was on its way, home alone would look as if the ride were lost. */
const startFailed = (why: string) => `<div class="stack" role="alert">
  ${wasUnderWay() ? '<p><b>Приетата поръчка остава в сила и без връзка.</b></p>' : ''}
  <p class="note">${esc(why)}</p>
  <button class="btn btn-quiet btn-small" type="button" id="boot-retry">Опитай отново</button></div>`;

/** Paints the tickets of planned rides on home, the next one first, below what keeps the passenger from ordering. */
export function renderSchedBanner(): void {
  const when = (ride: RideRecord) => Date.parse(ride.scheduled_for ?? '');
  const rides = [...scheduledRides.values()].sort((a, b) => when(a) - when(b));
  const notices = [startFailure === null ? '' : startFailed(startFailure), strangeRide ? STRANGE_RIDE : ''];
  element('sched-banner-holder').innerHTML = [...notices, ...rides.map(ticket)].join('');
}

function ticket({id, scheduled_for, dropoff}: RideRecord): string {
  const day = scheduled_for ? scheduledCalendarDay().format(new Date(scheduled_for)) : '';
  const place = dropoff.name || bookingPlace(dropoff, 'Дестинация');
  return `<button class="trip-ticket" type="button" aria-haspopup="dialog" data-ride-id="${esc(id)}" data-haptic>
    <span class="ticket-day" aria-hidden="true">${esc(day)}</span>
    <span class="ticket-what"><small>Планирана поръчка</small>${time(scheduled_for)}<b>${esc(place)}</b></span>
    ${icon('chevron-right')}</button>`;
}

export function time(instant: Instant | null | undefined): string {
  return instant ? `<time datetime="${esc(instant)}">${esc(scheduledTime(instant))}</time>` : '';
}

export const openPlannedSheet = (id: Id) => {
  const sheet = document.getElementById('scheduled-trip-detail');
  return sheet?.dataset['rideId'] === String(id) ? sheet : null;
};

/** The ride is under way: what its ticket offered is over. */
export function closePlannedSheet(id: Id): void {
  if (openPlannedSheet(id)) closeModal({instant: true});
}

/**
 * The ride ended before it began; false when that was known. A sheet in which the passenger is just cancelling it closes
 * with the answer.
 */
export function plannedRideEnded(id: Id): boolean {
  const news = endPlanned(id);
  if (news) {
    unfollow(id);
    renderSchedBanner();
  }
  const cancelling = openPlannedSheet(id)?.querySelector('#scheduled-cancel-yes:disabled');
  if (!cancelling) closePlannedSheet(id);
  return news;
}

/*
 * Paints the passenger's rides into the history list and answers presses on their buttons. The
 * returned function fetches the rides and writes them under day headings, a batch at a time. One
 * click listener finds the pressed ride by the id in the markup and hands it to the matching entry
 * of ACTIONS. Both halves meet in `shown`, which holds the rides on the page and the check that
 * they are still the right ones. That check compares the number of the opening, the session and
 * the screen, so a late answer paints nothing.
 */
import {clockText} from '../../shared/clock-text.ts';
import {whenIdle} from '../../shared/late-script.ts';
import {STATUS_BG} from '../../shared/lib/formats.ts';
import {esc, icon} from '../../shared/lib/page.ts';
import type {BookingPoint, RideRecord} from '../../shared/records.ts';
import type {ShellTools} from '../app/account/pages.ts';
import {element, show} from '../page/library.ts';
import {motion} from '../page/neighbours.ts';
import {isFinished, isLive} from '../page/ride-record.ts';

const NONE = `<div class="empty">${icon('route')}<p>Още няма пътувания</p><span class="note">След първия курс тук ще намериш маршрута и разписката.</span></div>`;

/**
 * Stands in the place of an address that is missing or empty, and of the time of a trip without a
 * readable date.
 */
const NOTHING = '—';

const AT_ONCE = 30; // trips; more than any phone shows

/** The passenger's trips by day, each with what can still be done about it. */
export function createPastTrips(tools: ShellTools): () => void {
  const {booking, go} = tools;
  // Number of the latest fill; a fill that holds a smaller one is out of date.
  let newest = 0;
  /** The rides on the page, and whether a press on one of them still counts. */
  let shown: {rides: RideRecord[]; current(): boolean} = {rides: [], current: () => false};

  // A failed request leaves a retry in the list, which starts a whole new fill with a number of
  // its own.
  async function fill(): Promise<void> {
    const opening = ++newest;
    const session = tools.passengerSession();
    // Asked after the request and before each later batch. If the list is opened twice, `newest`
    // is 2 and the first fill, holding 1, stops before it can write over the second.
    const current = () => opening === newest && session() && tools.isComing('s-history');

    const list = element('history-list');
    list.ariaBusy = 'true';
    list.removeAttribute('data-kv-staggered');
    const endWait = tools.showWait(list, 'Зареждаме курсовете…', current);

    let rides: RideRecord[];
    try {
      rides = await tools.ask('GET', '/api/rides', {read: tools.ridesFrom});
    } catch (failure) {
      if (!current()) return;
      list.ariaBusy = 'false';
      tools.offerRetry(list, failure, 'history-retry', () => void fill());
      return;
    } finally {
      // Runs on the early returns too, so the waiting sign ends whether the rides came or not.
      endWait();
    }
    if (!current()) return;

    tools.rememberHistory(rides);
    // Rides and check are replaced together: once another fill starts, or the session or screen
    // changes, presses on the old rides no longer count.
    shown = {rides, current};
    if (rides.length > 0) paint(list, rides, current);
    else list.innerHTML = NONE;
    list.ariaBusy = 'false';
    motion()?.firstRender?.(list);
  }

  /** The first trips at once; years of them follow in the pauses of the page. */
  function paint(list: HTMLElement, rides: RideRecord[], current: () => boolean): void {
    // One writer serves all batches because it remembers the last day; a new one for each batch
    // would repeat the heading when a batch starts in the middle of a day.
    const write = tripsByDay();
    const add = (from: number) => {
      const next = from + AT_ONCE;
      list.insertAdjacentHTML('beforeend', rides.slice(from, next).map(write).join(''));
      // With 70 rides the batches start at 0, 30 and 60. The last one reaches past the end, so
      // nothing more is planned.
      if (next < rides.length) whenIdle(() => current() && add(next));
    };
    list.replaceChildren();
    add(0);
  }

  /** Writes trip after trip, each new day with its heading. */
  function tripsByDay(): (ride: RideRecord) => string {
    const dates = datesIn(tools.passengerLocale());
    let last = '';
    return ride => {
      const {day, time} = dates(ride.times.requested_at);
      // Only the trip just before is compared, so the rides must come sorted by day; a day that
      // returned later would get a second heading.
      const heading = day === last ? '' : `<h2>${esc(day)}</h2>`;
      last = day;
      return heading + trip(ride, time, dates);
    };
  }

  function trip(ride: RideRecord, time: string, dates: ReturnType<typeof datesIn>): string {
    const {id, ride_number, scheduled_for, stops = [], pickup, dropoff} = ride;
    const details = [];
    if (ride_number) details.push(`Курс №${esc(ride_number)}`);
    // An unreadable planned time drops the whole line, where `dates` alone would print the words
    // for no date.
    if (scheduled_for && Number.isFinite(Date.parse(scheduled_for))) {
      const planned = dates(scheduled_for);
      details.push(`<span>Планирано вземане</span> · <span>${esc(planned.day)}</span> · ${esc(planned.time)}`);
    }
    for (const stop of stops) details.push(`<span>Междинна спирка</span> · ${address(stop)}`);

    return `<details class="past-trip" data-ride="${esc(id)}">
      <summary data-haptic>
        <span class="past-trip-head"><time>${esc(time)}</time><span>${esc(statusOf(ride))}</span>${fare(ride)}</span>
        <span class="past-trip-way"><span><i class="dot-from"></i><span class="spoken">От </span>${address(pickup)}</span><span><i class="dot-to"></i><span class="spoken">До </span>${address(dropoff)}</span></span>
        ${icon('chevron-down')}
      </summary>
      ${details.length > 0 ? `<div class="past-trip-more">${details.map(line => `<p>${line}</p>`).join('')}</div>` : ''}
      ${isFinished(ride) ? `<div class="past-trip-acts">${actions(ride)}</div>` : ''}
    </details>`;
  }

  // A fare of zero is shown; a missing or negative one, or a ride that was not completed, gives no
  // fare at all.
  function fare(ride: RideRecord): string {
    const final = ride.price?.final;
    if (ride.status !== 'completed' || typeof final !== 'number' || final < 0) return '';
    const sum = tools.passengerMoney(final, tools.passengerCurrency(ride));
    return `<strong><span class="spoken">По таксиметровия апарат </span>${esc(sum)}</strong>`;
  }

  // Rides that ended without being completed offer only the report; the other buttons need a
  // completed one.
  function actions(ride: RideRecord): string {
    const report = button('report', 'Сигнал');
    if (ride.status !== 'completed') return report;
    // A text here disables the repeat button and becomes its title. It is fixed when the trip is
    // painted, so `again` asks once more at the press.
    const obstacle = isLive(tools.currentRide) ? 'Вече имаш активно пътуване' : '';
    const score = ride.passenger_rating?.score;
    return [
      isDrawable(ride) ? button('again', `${icon('refresh-cw')}<span>Поръчай пак</span>`, obstacle) : '',
      button('receipt', 'Разписка'),
      button('rate', score ? `<span>Оценка</span> ${esc(score)}/5` : 'Оцени'),
      report,
    ].join('');
  }

  const ACTIONS: Record<string, (ride: RideRecord) => void> = {
    again(ride) {
      if (isLive(tools.currentRide)) return;
      go.anew(false);
      // The clone keeps the new booking apart from the record in `shown`; without it, a change to
      // a booked point would also change the past trip.
      const {pickup, dropoff, stops = []} = structuredClone(ride);
      Object.assign(booking, {pickup, dropoff, stops, pickupConfirmed: true});
      void go.options();
    },
    receipt: ({id}) => void tools.openReceipt(id),
    rate(ride) {
      tools.rateRide(ride);
      tools.resetRating(ride.id, ride.passenger_rating);
      show('s-rate');
      tools.renderRatingSummary(ride);
    },
    report: tools.openSupport,
  };

  // The listener sits on the list itself, so it outlives every repaint and also serves batches
  // added later.
  element('history-list').addEventListener('click', ({target}) => {
    // The press may land on an icon or a span inside the button, so the search climbs to the
    // nearest element with an action.
    const pressed = target instanceof Element ? target.closest<HTMLButtonElement>('[data-act]') : null;
    const id = pressed?.closest<HTMLElement>('[data-ride]')?.dataset['ride'];
    // The id in the markup is text, so the record's id is turned into text before the two are
    // compared.
    const ride = shown.rides.find(one => String(one.id) === id);
    if (pressed && !pressed.disabled && ride && shown.current()) ACTIONS[pressed.dataset['act'] ?? '']?.(ride);
  });
  return () => void fill();
}

/**
 * Content and obstacle go into the markup as they are, so callers must escape what comes from a
 * record.
 */
const button = (act: string, content: string, obstacle = '') =>
  `<button class="btn btn-quiet btn-small" type="button" data-act="${act}" data-haptic${obstacle && ` disabled title="${obstacle}"`}>${content}</button>`;

const address = (point: BookingPoint) => `<span data-i18n-skip>${esc(point.address || NOTHING)}</span>`;

/** Records can lack a place on the ground, and no taxi can be sent there. */
const isDrawable = ({pickup, dropoff}: RideRecord) => Number.isFinite(pickup.lat) && Number.isFinite(dropoff.lat);

/**
 * A ride still waiting for its planned time says so whatever its status. The own-property check
 * keeps an unknown status such as "toString" from finding something inherited.
 */
function statusOf({scheduled_pending, status}: RideRecord): string {
  if (scheduled_pending) return 'Планирано';
  return Object.hasOwn(STATUS_BG, status) ? STATUS_BG[status] : 'Няма статус';
}

/** Splits a moment into day and time on the city's clock. */
function datesIn(locale: string) {
  const days = new Intl.DateTimeFormat(locale, {timeZone: 'Europe/Sofia', dateStyle: 'full'});
  return (instant: string | null | undefined) => {
    const date = new Date(instant ?? '');
    // Formatting an invalid date throws a RangeError, so one bad record would stop the painting of
    // the list.
    if (Number.isNaN(date.getTime())) return {day: 'Без дата', time: NOTHING};
    return {day: days.format(date), time: clockText(date)};
  };
}

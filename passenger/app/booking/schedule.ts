/*
 * Lets the passenger choose a day and an hour for a later ride, in the city's time whatever zone
 * the device is in. The dialog keeps the chosen date and the offset of the visible week apart, so
 * turning pages never changes the choice. Submitting joins date and typed hour into a wall time,
 * checks that it exists and is far enough ahead, and hands it to plan(), which stores it in the
 * booking and the inp-when field before the options are opened again. Taking a taxi at once goes
 * the same way with an empty string.
 */
import {icon} from '../../../shared/lib/page.ts';
import {serviceNow} from '../../../shared/service-clock.ts';
import {element} from '../../page/library.ts';
import {closeModal, modal} from '../dialog.ts';
import {passengerLocale} from '../formats.ts';
import {passengerLocalDateTime, passengerScheduleInstant} from '../sofia-clock.ts';
import {booking} from '../state.ts';
import {mayEdit} from './edit-lock.ts';
import {gotoOptions} from './quote.ts';

const MINUTE = 60_000; // ms
const DAY = 86_400_000; // ms
/**
 * The limit itself is allowed: at noon 12:20 can be planned, 12:19 cannot.
 */
const SOONEST = 20 * MINUTE;
const PAGE = 7; // days
/**
 * The offset of the last page's first day, so the furthest day is 21 + 6 = 27 days ahead.
 */
const LAST_PAGE = 21; // days from today

/** Days are dates of the city's calendar, kept as noon UTC so that no change of the clocks moves them. */
const noon = (date: string) => Date.parse(`${date}T12:00Z`);
const dateOf = (day: number) => new Date(day).toISOString().slice(0, 10);

/** Asks for day and hour of a later ride. */
export function openPassengerSchedule(): void {
  if (!mayEdit()) return;
  const when = element<HTMLInputElement>('inp-when');
  // An earlier plan is shown again only if it still names a real instant; otherwise the dialog
  // starts an hour from now.
  const planned = booking.scheduleEnabled && passengerScheduleInstant(when.value) ? when.value : null;
  const [date = '', clock = ''] = (planned ?? passengerLocalDateTime(serviceNow() + 60 * MINUTE)).split('T');

  const today = noon(passengerLocalDateTime(serviceNow()).slice(0, 10));
  let selected = date;
  // Both dates are noon UTC, so the difference is whole days. A ride 13 days ahead gives week 1
  // and offset 7; a date in the past gives a negative week, which the next line raises to 0.
  const weeks = Math.floor((noon(date) - today) / DAY / PAGE);
  let offset = Math.min(LAST_PAGE, Math.max(0, weeks * PAGE));

  modal(`
    <header class="dialog-head">
      <h2>Кога да те вземем?</h2>
      <button class="icon-btn icon-flat" type="button" id="schedule-close" aria-label="Затвори">${icon('x')}</button>
    </header>
    <div class="schedule-month">
      <button class="icon-btn icon-plain" type="button" id="schedule-prev" aria-label="Предишни дни" data-haptic>${icon('chevron-left')}</button>
      <b id="schedule-month" aria-live="polite"></b>
      <button class="icon-btn icon-plain" type="button" id="schedule-next" aria-label="Следващи дни" data-haptic>${icon('chevron-right')}</button>
    </div>
    <div class="schedule-days" id="schedule-days" role="group" aria-label="Ден за вземане"></div>
    <form id="schedule-form" novalidate>
      <div class="labelled">
        <label for="schedule-time">Час на вземане</label>
        <span class="field">${icon('clock')}<input id="schedule-time" inputmode="numeric" maxlength="5" autocomplete="off" enterkeyhint="done" placeholder="ЧЧ:ММ" aria-describedby="schedule-error"></span>
      </div>
      <p class="note note-error" id="schedule-error" role="alert"></p>
      <button class="btn btn-main">Потвърди часа</button>
    </form>
    <button class="btn btn-text" type="button" id="schedule-now">Вземане веднага</button>`);

  const days = element('schedule-days');
  const time = element<HTMLInputElement>('schedule-time');
  time.value = clock;

  function paintDays() {
    const page = Array.from({length: PAGE}, (_, index) => today + (offset + index) * DAY);
    element('schedule-month').textContent = monthOf(page[0] ?? today);
    element<HTMLButtonElement>('schedule-prev').disabled = offset <= 0;
    element<HTMLButtonElement>('schedule-next').disabled = offset >= LAST_PAGE;
    days.replaceChildren(...page.map(dayButton));
    // The buttons have just been created anew, so the chosen one has to be marked again.
    markSelected();
  }
  function markSelected() {
    for (const day of days.querySelectorAll('button')) day.ariaPressed = String(day.dataset['day'] === selected);
  }
  const turn = (by: number) => () => {
    offset = Math.min(LAST_PAGE, Math.max(0, offset + by));
    paintDays();
  };
  function fail(text: string) {
    element('schedule-error').textContent = text;
    time.ariaInvalid = text ? 'true' : null;
  }
  function plan(wall: string) {
    // Asked again, because editing may have been closed off while the dialog was open.
    if (!mayEdit()) return;
    // An empty wall time means a taxi at once and switches the schedule off.
    booking.scheduleEnabled = wall !== '';
    when.value = wall;
    closeModal();
    void gotoOptions();
  }

  element('schedule-close').addEventListener('click', closeModal);
  element('schedule-prev').addEventListener('click', turn(-PAGE));
  element('schedule-next').addEventListener('click', turn(PAGE));
  element('schedule-now').addEventListener('click', () => plan(''));
  // One listener on the container serves the buttons of every page, which are replaced at each
  // turn.
  days.addEventListener('click', ({target}) => {
    const day = target instanceof Element && target.closest('button')?.dataset['day'];
    if (!day || day === selected) return;
    selected = day;
    days.dataset['interacted'] = 'true';
    markSelected();
  });
  time.addEventListener('input', () => {
    // The colon is added only at four digits, 1430 becoming 14:30. Three digits are left alone,
    // since 143 may be the start of 1430; clockTime reads them on submission.
    if (/^\d{4}$/.test(time.value)) time.value = `${time.value.slice(0, 2)}:${time.value.slice(2)}`;
    fail('');
  });
  element('schedule-form').addEventListener('submit', event => {
    event.preventDefault();
    const wall = `${selected}T${clockTime(time.value)}`;
    // No instant comes back for an hour such as 24:00, nor for one that the change of the clocks
    // skips, so both get the message about the format.
    const instant = passengerScheduleInstant(wall);
    if (!instant) fail('Въведи час във формат 14:30.');
    else if (Date.parse(instant) < serviceNow() + SOONEST) fail('Избери час поне 20 минути отсега.');
    else plan(wall);
  });
  paintDays();
}

/** 930 and 9:30 mean 09:30; anything else stays what it is. */
function clockTime(typed: string): string {
  // For 930 the first group gives back a digit, so that two are left for the minutes: 9 and 30.
  const [, hours, minutes] = /^(\d{1,2}):?(\d\d)$/.exec(typed.trim()) ?? [];
  return hours && minutes ? `${hours.padStart(2, '0')}:${minutes}` : typed.trim();
}

/**
 * Noon UTC is 14:00 or 15:00 in Sofia, so the date shown is the one that the button stands for.
 */
const inSofia = (day: number, options: Intl.DateTimeFormatOptions) =>
  new Intl.DateTimeFormat(passengerLocale(), {timeZone: 'Europe/Sofia', ...options}).format(day);

function monthOf(day: number): string {
  // Spreading takes the first whole character, which is raised because the month's name may be
  // formatted with a small letter.
  const [first = '', ...rest] = inSofia(day, {month: 'long', year: 'numeric'});
  return first.toLocaleUpperCase(passengerLocale()) + rest.join('');
}

function dayButton(day: number): HTMLButtonElement {
  const button = document.createElement('button');
  button.type = 'button';
  button.dataset['day'] = dateOf(day);
  button.dataset['haptic'] = '';
  // The visible text is only a short weekday and a number, so the full date is given to screen
  // readers.
  button.ariaLabel = inSofia(day, {dateStyle: 'full'});
  const weekday = document.createElement('small');
  weekday.textContent = inSofia(day, {weekday: 'short'});
  const number = document.createElement('b');
  number.textContent = String(new Date(day).getUTCDate());
  button.append(weekday, number);
  return button;
}

/*
 * Builds a modal dialog with day and night taxi prices and hands back the functions that open,
 * close and remove it. Opening paints the built-in list and the published booking fee at once,
 * then asks the server for a current tariff, which is painted only if it comes in time, with the
 * card still open and the session unchanged. Both `close` and the dialog's own close event end in
 * `cleanUp`, which the `visible` flag limits to one run per opening. `reading` holds the request
 * under way, and `life` ends the listeners when the card is destroyed.
 */
import type {ApiClient} from '../../shared/lib/api-client.ts';
import {icon} from '../../shared/lib/page.ts';
import {page} from '../../shared/page-scope.ts';
import type {FareView, Id} from '../../shared/records.ts';
import {fromTariff, money, publishedBookingFee} from '../booking-fee/booking-fee.ts';
import {motion} from '../page/neighbours.ts';

const PATIENCE = 5000; // ms; a later answer would change prices that are being read

interface FareRow {
  label: string;
  day: number | undefined;
  night: number | undefined;
}

const PER_KM = 'Цена за километър';
const INITIAL = 'Първоначална такса';
const WAITING = 'Престой за минута';

/** What the card shows at once, and keeps when the server has nothing better; in euro. */
const PUBLISHED: FareRow[] = [
  {label: PER_KM, day: 0.85, night: 0.95},
  {label: INITIAL, day: 1.7, night: 1.9},
  {label: WAITING, day: 0.16, night: 0.16},
];

const markup = () => `
  <header class="dialog-head">
    <h2 id="tariff-details-title">Цени и такси</h2>
    <button class="icon-btn icon-flat" type="button" aria-label="Затвори">${icon('x')}</button>
  </header>
  <table>
    <caption>Ценова листа на Острел такси</caption>
    <thead><tr><th scope="col">Услуга</th><th scope="col">Дневна</th><th scope="col">Нощна</th></tr></thead>
    <tbody></tbody>
  </table>
  <dl><dt>Повикване с приложението или по телефона</dt><dd data-call-fee-amount>—</dd></dl>
  <p>При качване от улицата няма такса за повикване.</p>`;

function currentRows({tariff}: FareView): FareRow[] {
  // An empty list never has the full number of rows, so `paintRows` leaves the table as it was.
  if (!tariff) return [];
  const {day, night, fees} = tariff;
  // Waiting falls back to the common price per minute only when its own is null or undefined, so a
  // waiting fee of 0 stays 0.
  return [
    {label: PER_KM, day: day?.per_km, night: night?.per_km},
    {label: INITIAL, day: fees.initial_day, night: fees.initial_night},
    {
      label: WAITING,
      day: fees.waiting_day ?? fees.waiting_per_minute,
      night: fees.waiting_night ?? fees.waiting_per_minute,
    },
  ];
}

interface FareApi {
  get?: ApiClient['get'];
  user?: {id: Id} | null;
  sessionIdentity?: string | null;
}

/** The card with the day and night prices. It needs no network: the published prices stand until newer ones come. */
export function create({api}: {api?: FareApi} = {}) {
  const dialog = document.createElement('dialog');
  dialog.id = 'tariff-details-dialog';
  dialog.setAttribute('aria-labelledby', 'tariff-details-title');
  dialog.innerHTML = markup();
  document.body.append(dialog);
  const closeButton = dialog.querySelector('button');
  const body = dialog.querySelector('tbody');
  const fee = dialog.querySelector('[data-call-fee-amount]');

  const life = new AbortController();
  let visible = false;
  let opener: Element | null = null;
  let openedFor = '';
  let reading: AbortController | null = null;

  // Joined into a string so that two moments can be compared with `!==`; without a user and an
  // identity it is '[null,null]'.
  const session = () => JSON.stringify([api?.user?.id ?? null, api?.sessionIdentity ?? null]);
  const locale = () => (page.OstrelPassengerLocale?.language === 'en' ? 'en-GB' : 'bg-BG');

  function paintFee(text: string | null) {
    if (fee) fee.textContent = text ?? '—';
  }

  /** All rows or none: prices of two lists never stand side by side. */
  function paintRows(rows: FareRow[]) {
    const painted = rows.map(({label, day, night}) => {
      const amounts = [money(day, locale()), money(night, locale())];
      // One amount that can't be written as money drops its row, and the count below then refuses
      // the whole list.
      if (amounts.includes(null)) return null;
      const row = document.createElement('tr');
      const heading = document.createElement('th');
      heading.scope = 'row';
      heading.textContent = label;
      row.append(heading);
      for (const amount of amounts) row.insertCell().textContent = amount;
      return row;
    });
    const complete = painted.filter(row => row !== null);
    // With three published rows, a list of which two could be painted changes nothing.
    if (complete.length === PUBLISHED.length) body?.replaceChildren(...complete);
  }

  async function readFare() {
    // Runs before the first await, so the fee is there when the card appears, and it replaces what
    // an earlier opening got from the server.
    paintFee(publishedBookingFee(locale()));
    if (!api?.get) return;

    const mine = new AbortController();
    reading = mine;
    const deadline = setTimeout(() => mine.abort(), PATIENCE);
    // Closing the card aborts the request, and this stops the timer along with it.
    mine.signal.addEventListener('abort', () => clearTimeout(deadline));
    try {
      const view = await api.get<FareView>('/api/public/tariffs', {signal: mine.signal});
      // The answer may come after the deadline, after closing or after a change of account. A card
      // closed and opened again is visible once more, but the old request's own signal is aborted
      // by then.
      if (mine.signal.aborted || !visible || session() !== openedFor) return;

      const current = fromTariff(view, locale());
      if (!view || !current) return;
      paintFee(current);
      paintRows(currentRows(view));
    } catch {
      // the published prices stay
    } finally {
      clearTimeout(deadline);
      // A newer opening may have put its own request here, which must stay within reach of
      // `cleanUp`.
      if (reading === mine) reading = null;
    }
  }

  function open({opener: pressed}: {opener?: HTMLElement | null} = {}): boolean {
    if (life.signal.aborted || visible) return false;
    opener = pressed ?? document.activeElement;
    // Must be set before `readFare` starts, which compares the session with it after the answer.
    openedFor = session();
    visible = true;
    // Repainted at each opening, since the table may still hold server prices from the last one.
    paintRows(PUBLISHED);
    void readFare();

    motion()?.prepareDialog?.(dialog);
    if (typeof dialog.showModal === 'function') dialog.showModal();
    else {
      // Without `showModal` the attributes tell assistive technology what a modal dialog would say
      // by itself.
      dialog.setAttribute('open', '');
      dialog.setAttribute('role', 'dialog');
      dialog.setAttribute('aria-modal', 'true');
    }
    motion()?.cover?.('tariffs', true);
    motion()?.dialog?.(dialog);
    closeButton?.focus({preventScroll: true});
    return true;
  }

  function close(): void {
    if (!visible) return;
    if (dialog.open && typeof dialog.close === 'function') {
      dialog.dataset['kvInstant'] = '';
      dialog.close();
    } else dialog.removeAttribute('open');
    // The browser sends its close event later; by then `visible` is false, and that second call
    // returns at once.
    cleanUp();
  }

  function cleanUp() {
    if (!visible) return;
    visible = false;
    reading?.abort();
    reading = null;
    motion()?.cover?.('tariffs', false);
    // The element that had the focus may have left the page in the meantime.
    if (opener instanceof HTMLElement && opener.isConnected) opener.focus({preventScroll: true});
    opener = null;
  }

  function destroy(): void {
    // Comes before the removal, so that the request is aborted and the focus goes back as in any
    // other closing.
    close();
    life.abort();
    dialog.remove();
  }

  const {signal} = life;
  closeButton?.addEventListener('click', close, {signal});
  dialog.addEventListener(
    'cancel',
    event => {
      // The browser's own closing is held back so that Escape takes the same path as the button.
      event.preventDefault();
      close();
    },
    {signal},
  );
  dialog.addEventListener(
    'keydown',
    event => {
      if (event.key !== 'Escape' && event.key !== 'Tab') return;
      event.preventDefault();
      if (event.key === 'Escape') close();
      else closeButton?.focus();
    },
    {signal},
  );
  dialog.addEventListener(
    'click',
    ({target, clientX, clientY}) => {
      // A click on the backdrop has the dialog as its target, but so has one on the dialog's own
      // padding; only the coordinates tell them apart.
      const {left, right, top, bottom} = dialog.getBoundingClientRect();
      const inside = clientX >= left && clientX <= right && clientY >= top && clientY <= bottom;
      if (target === dialog && !inside) close();
    },
    {signal},
  );
  dialog.addEventListener(
    'close',
    () => {
      if (!dialog.open) cleanUp(); // the event comes late: the card may have been opened again
    },
    {signal},
  );
  document.addEventListener('screenchange', close, {signal});
  document.addEventListener(
    'visibilitychange',
    () => {
      if (document.hidden) close();
    },
    {signal},
  );
  window.addEventListener(
    'storage',
    () => {
      // Storage events come from other tabs, where the user may have signed out or changed.
      if (session() !== openedFor) close();
    },
    {signal},
  );

  return {open, close, destroy};
}

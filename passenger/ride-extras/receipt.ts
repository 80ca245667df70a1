/*
 * Shows the receipt of one ride in a dialog and saves it as a text file. Opening starts a load
 * whose answer is checked by `receiptFrom`, turned into markup and painted by `fill`; a failure is
 * painted the same way, with a button that loads again. The load is also left in
 * `shell.receiptRefresh`, so that others can have an open receipt read anew. Loads may overlap:
 * only the newest may paint, and only while its dialog stands and the session holds. Screen and
 * file both take their texts from `facts`.
 */
import {esc, icon} from '../../shared/lib/page.ts';
import type {Id, Receipt} from '../../shared/records.ts';
import type {ShellTools} from '../app/ride/ride-extras.ts';
import {element, messageOf} from '../page/library.ts';
import {motion} from '../page/neighbours.ts';

const UNNOTICED = 300; // ms without an answer before the place of the receipt shows

/**
 * A status without an entry here is shown just as it came.
 */
const CAPTURE: Record<string, string> = {
  captured: 'Отчетено',
  pending: 'Очаква плащане',
  authorized: 'Авторизирано',
  failed: 'Неуспешно',
  refunded: 'Възстановено',
  unrecorded: 'Няма запис за плащане',
  currency_mismatch: 'Валутата на плащането изисква проверка от диспечер',
};

const AMOUNT = 'number';
const END = {address: 'string'} as const;
/**
 * The shape against which an answer is read. Only the ride number is insisted on, in
 * `receiptFrom`; the code below copes with the other parts missing.
 */
const RECEIPT = {
  ride_number: 'id',
  times: {completed_at: 'string'},
  currency: 'string',
  price: {currency: 'string'},
  net_charged: AMOUNT,
  capture_status: 'string',
  pickup: END,
  dropoff: END,
  gross_meter_fare: AMOUNT,
  discount_amount: AMOUNT,
  captured_fare_total: AMOUNT,
  captured_tip_total: AMOUNT,
  driver: {name: 'string', vehicle: {plate: 'string'}},
  notice: 'string',
} as const;

const LOADING = '<span class="spoken">Зареждаме плащането…</span>';

/** What was charged for a finished ride. It stays true while it is open: payments are recorded after the end. */
export function createReceipt(tools: ShellTools) {
  const {ask, closeModal, fitted, modal, passengerCurrency, passengerDateTime, passengerMoney, passengerSession} =
    tools;
  const {passengerText, shell} = tools;

  // Null marks an answer that is no receipt, and the load then ends in the failure markup.
  function receiptFrom(value: unknown): Receipt | null {
    const receipt = fitted(value, RECEIPT) as Receipt | undefined;
    return receipt?.ride_number === undefined ? null : receipt;
  }

  return function openReceipt(rideId: Id): void {
    modal(`
      <section>
        <header class="dialog-head"><h2>Разписка</h2><button class="icon-btn icon-flat" type="button" id="receipt-close" aria-label="Затвори">${icon('x')}</button></header>
        <div class="receipt" id="receipt-content" role="status" aria-busy="true">${LOADING}</div>
      </section>`);
    element('receipt-close').addEventListener('click', closeModal);
    const box = element('receipt-content');
    const session = passengerSession();
    const path = `/api/rides/${encodeURIComponent(rideId)}/receipt`;
    // Counts the loads of this dialog. A load whose number is no longer the newest has been
    // overtaken and keeps silent.
    let newest = 0;
    // The painted receipt as JSON, or null while there is none, be it before the first answer or
    // after a failure.
    let shown: string | null = null;
    const placeholder = setTimeout(() => {
      box.innerHTML = `<i class="blank"></i><i class="blank"></i><i class="blank"></i>${LOADING}`;
    }, UNNOTICED);

    async function load(): Promise<void> {
      const mine = ++newest;
      // Asked again after the wait, since by then the dialog may be closed, the session changed or
      // a newer load begun.
      const current = () => mine === newest && box.isConnected && session();
      if (!current()) return;
      try {
        const receipt = await ask('GET', path, {read: receiptFrom});
        const answer = JSON.stringify(receipt);
        // An equal answer is not painted, because painting replaces the button and would disturb
        // focus and screen readers for nothing.
        if (!current() || answer === shown) return;
        shown = answer;
        fill(markup(receipt), () => save(receipt));
      } catch (failure) {
        if (!current()) return;
        // Forgotten, so that the same receipt counts as new after a failure and takes the place of
        // the message.
        shown = null;
        fill(failureMarkup(failure), retry => {
          retry.ariaBusy = 'true';
          void load();
        });
      }
    }

    /** The one button in it keeps the focus when it is painted anew. */
    function fill(content: string, press: (button: HTMLElement) => void): void {
      // Has to go before the content comes, or an answer within 300 ms would be painted over by
      // the blanks.
      clearTimeout(placeholder);
      // Read before it is set to false below: only the first painting finds the box busy, and only
      // that one is revealed with motion.
      const first = box.ariaBusy === 'true';
      // Asked before the content is replaced, since removing the focused button moves the focus
      // out of the box.
      const focused = box.contains(document.activeElement);
      box.ariaBusy = 'false';
      box.innerHTML = content;
      const button = box.querySelector('button');
      button?.addEventListener('click', () => press(button));
      if (focused) button?.focus({preventScroll: true});
      if (first) motion()?.reveal?.(box);
    }

    // The next receipt that is opened puts its own load here. Called after the dialog is closed,
    // this one returns before it asks anything, as its box is no longer in the page.
    shell.receiptRefresh = () => void load();
    void load();
  };

  // `money` keeps the currency of this receipt, so the sums on screen and in the file cannot
  // differ in it.
  function facts(receipt: Receipt) {
    const currency = passengerCurrency(receipt);
    const {capture_status: status = ''} = receipt;
    return {
      number: `Курс №${receipt.ride_number}`,
      time: passengerDateTime(receipt.times?.completed_at),
      money: (amount: number | null | undefined) => passengerMoney(amount, currency),
      status: CAPTURE[status] ?? status,
      from: receipt.pickup?.address ?? '',
      to: receipt.dropoff?.address ?? '',
      tip: Number(receipt.captured_tip_total) > 0,
    };
  }

  function markup(receipt: Receipt): string {
    const {number, time, money, status, from, to, tip} = facts(receipt);
    const {driver, notice, discount_amount: discount} = receipt;
    // Discount and tip have a line only when there is one: a discount of 0.5 reads −0,50 with the
    // currency, and one of 0 or null drops out. The metered and the recorded fare stay even at
    // zero, which tells that nothing has been recorded yet.
    const lines = [
      ['По таксиметровия апарат', money(receipt.gross_meter_fare)],
      ...(discount ? [['Отстъпка', `−${money(discount)}`]] : []),
      ['Отчетено за курса', money(receipt.captured_fare_total)],
      ...(tip ? [['Отчетен бакшиш', money(receipt.captured_tip_total)]] : []),
    ];
    // This goes in as HTML, so the texts and sums of the receipt pass through `esc`; an address
    // such as <img src=x> is then read as words.
    return `
      <p class="note">${esc(`${number} · ${time}`)}</p>
      <p class="receipt-sum"><strong>${esc(money(receipt.net_charged))}</strong><span>${esc(status)}</span></p>
      <div class="receipt-way" data-i18n-skip><p><i class="dot-from"></i><span>${esc(from)}</span></p><p><i class="dot-to"></i><span>${esc(to)}</span></p></div>
      <dl>${lines.map(([name, sum]) => `<div><dt>${esc(name)}</dt><dd>${esc(sum)}</dd></div>`).join('')}</dl>
      <p class="note" data-i18n-skip>${esc([driver?.name, driver?.vehicle?.plate].filter(Boolean).join(' · '))}</p>
      ${notice ? `<p class="note">${esc(notice)}</p>` : ''}
      <button class="btn btn-quiet" type="button" id="receipt-download">${icon('download')}<span>Свали разписката</span></button>`;
  }

  /** The page's translation does not reach into a file. */
  function save(receipt: Receipt): void {
    const {number, time, money, status, from, to, tip} = facts(receipt);
    const line = (label: string, value: string) => `${passengerText(label)}: ${value}`;
    const text = [
      `${passengerText('ОСТРЕЛ ТАКСИ')} · ${passengerText(number)}`,
      time,
      `${from} → ${to}`,
      line('Сума', money(receipt.net_charged)),
      line('Статус', passengerText(status)),
      line('Отчетен курс', money(receipt.captured_fare_total)),
      ...(tip ? [line('Отчетен бакшиш', money(receipt.captured_tip_total))] : []),
      passengerText(receipt.notice ?? ''),
    ].join('\n');
    // The link is never put into the page; clicking it is enough to start the download.
    const link = document.createElement('a');
    link.href = URL.createObjectURL(new Blob([text], {type: 'text/plain;charset=utf-8'}));
    link.download = `ostrel-receipt-${receipt.ride_number}.txt`;
    link.click();
    // The address is released a second later and not at once, because the browser still needs it
    // when the download starts.
    setTimeout(() => URL.revokeObjectURL(link.href), 1000);
  }
}

/**
 * index.ts finds this button by its id and clicks it once the connection is back, so the id must
 * stay the same in both.
 */
const failureMarkup = (failure: unknown) =>
  `<div class="alert"><p>${esc(messageOf(failure))}</p><button class="btn btn-quiet" type="button" id="receipt-retry">Опитай отново</button></div>`;

/*
 * Decides how the ride on screen is paid for, by cash or by the employer's account, and lets the
 * passenger change it. A run of renderPayList loads the account and then the budget, settles
 * booking.pay and paints one button that opens the dialog. A choice in the dialog writes
 * booking.pay and starts renderPayList again, so the button follows the shared state. Answers and
 * presses from an older run are dropped through the generation counter and the session check.
 */
import {esc, icon} from '../../../shared/lib/page.ts';
import {page} from '../../../shared/page-scope.ts';
import type {Account, CorporateBudget, Estimate, Instant} from '../../../shared/records.ts';
import {element, messageOf} from '../../page/library.ts';
import {accountFrom, budgetFrom} from '../answers.ts';
import {ask} from '../ask.ts';
import {closeModal, modal} from '../dialog.ts';
import {passengerCurrency, passengerMoney} from '../formats.ts';
import {booking, passengerSession, shell} from '../state.ts';
import {mayEdit} from './edit-lock.ts';
import {FARE_NEEDED, refreshPassengerOrderButton} from './order-button.ts';
import {passengerQuoteInputs} from './quote-inputs.ts';
import {openVoucherEntry} from './voucher.ts';

/* Cash, or the employer's account. Who has no employer is asked nothing. */

type Employer = NonNullable<Account['corporate']>;

interface PayRow {
  key: 'cash' | 'corporate';
  label: string;
  detail: string;
  disabled: boolean;
}

/** What a painted choice was made from. */
interface Offer {
  rows: PayRow[];
  budget: CorporateBudget | null;
  budgetFailed: boolean;
  /**
   * Also true while there is no estimate yet; an explicit fare_available of false hides the
   * voucher button.
   */
  priced: boolean;
  serviceAt: Instant | null;
  current(): boolean;
}

/** Offers the ways to pay for the shown quote. */
export async function renderPayList(): Promise<void> {
  // Taking a new number makes every earlier run stale: one still waiting for an answer stops
  // before it touches the list or booking.pay, and a dialog opened from it no longer acts.
  const generation = ++shell.payGeneration;
  const session = passengerSession();
  const current = () => generation === shell.payGeneration && session();
  const serviceAt = passengerQuoteInputs()?.scheduled_for ?? null;
  const list = element('pay-list');
  list.replaceChildren();

  let employer: Employer | null;
  try {
    employer = (await ask('GET', '/api/me', {read: accountFrom})).corporate;
  } catch {
    if (current()) offerRetry(list);
    return;
  }
  if (!current()) return;

  let budget: CorporateBudget | null = null;
  let budgetError = '';
  // A failed budget request does not end the run. Its message becomes the reason on the employer's
  // row, and cash stays available.
  if (employer) {
    const query = serviceAt ? `?service_at=${encodeURIComponent(serviceAt)}` : '';
    try {
      budget = await ask('GET', `/api/corporate/budget${query}`, {read: budgetFrom});
    } catch (failure) {
      budgetError = messageOf(failure);
    }
    // Checked again after the second wait, because booking.pay is written below and a newer run
    // may have settled it meanwhile.
    if (!current()) return;
  }

  const {method} = booking.pay;
  // Anything but cash, or the account of an existing employer, falls back to cash, and the new
  // object drops voucher and cost center too. An employer's account that merely cannot pay for
  // this quote stays chosen; its row is only disabled.
  if (method !== 'cash' && !(method === 'corporate' && employer)) booking.pay = {method: 'cash', card_id: null};
  refreshPassengerOrderButton();
  list.hidden = !employer;
  if (!employer) return;

  const quote = booking.estimate;
  const reason = corporateReason(quote, budget, budgetError);
  const rows: PayRow[] = [
    {key: 'cash', label: 'В брой', detail: 'На шофьора в края на курса', disabled: false},
    {
      key: 'corporate',
      label: employerLabel(employer),
      detail: reason || (budget ? free(budget) : ''),
      disabled: reason !== '',
    },
  ];
  const offer: Offer = {
    rows,
    budget,
    budgetFailed: budgetError !== '',
    priced: quote?.fare_available !== false,
    serviceAt,
    current,
  };
  paintChooser(list, offer);
}

function employerLabel({name}: Employer): string {
  const {voucher} = booking.pay;
  return voucher ? `${name} · ваучер …${voucher.suffix}` : name;
}

/** Why the employer cannot pay for this quote; empty when it can. */
export function corporateReason(quote: Estimate | null, budget: CorporateBudget | null, budgetError = ''): string {
  if (quote?.fare_available === false) return FARE_NEEDED;
  if (budgetError) return budgetError;
  if (passengerCurrency(budget) !== quote?.currency) {
    return 'Валутата на служебната сметка не съвпада с тази на курса. Свържете се с работодателя.';
  }
  if (!budget?.active) return 'Сметката не е активна.';
  if (budget.unresolved_legacy_count) return 'Корпоративната история изисква проверка.';
  const {remaining_minor: remaining} = budget;
  // The quote is in whole currency units and the budget in hundredths, so 19.99 has to become
  // 1999; without rounding the product falls just below it. The upper end of the estimate counts,
  // and a missing one counts as 0.
  const reserved = Math.round((quote.price_max ?? 0) * 100);
  // Null means no monthly limit. An exact fit passes: with 1999 to reserve, 1999 remaining is
  // enough and 1998 is not.
  if (remaining !== null && remaining < reserved) {
    return 'Свободният месечен лимит не покрива прогнозната резервация.';
  }
  return '';
}

const inBudget = (minor: number, budget: CorporateBudget) => passengerMoney(minor / 100, passengerCurrency(budget));

function free(budget: CorporateBudget): string {
  if (budget.remaining_minor === null) return 'Без месечен лимит';
  return `Свободни ${inBudget(budget.remaining_minor, budget)} · ${budget.month}`;
}

function offerRetry(list: HTMLElement): void {
  list.hidden = false;
  list.innerHTML = `<button class="row" type="button" id="pay-retry" data-haptic>${icon('refresh-cw')}<b>Плащането не се зареди · опитай отново</b></button>`;
  element('pay-retry').addEventListener('click', () => {
    if (mayEdit()) void renderPayList();
  });
}

function paintChooser(list: HTMLElement, offer: Offer): void {
  // The label is that of the method chosen at painting time, so booking.pay must be settled before
  // this runs.
  const row = offer.rows.find(({key}) => key === booking.pay.method) ?? offer.rows[0];
  list.innerHTML = `<button class="row" type="button" id="choose-payment" aria-haspopup="dialog" data-haptic>${icon('wallet')}<b>${esc(row?.label)}</b>${icon('chevron-down')}</button>`;
  element('choose-payment').addEventListener('click', () => {
    // Both conditions are tested at the press, not at painting, since the button may outlive the
    // quote it was made for.
    if (mayEdit() && offer.current()) openPaymentChoice(offer);
  });
}

function openPaymentChoice(offer: Offer): void {
  const {rows, budget, budgetFailed, priced, serviceAt, current} = offer;
  const {method, voucher} = booking.pay;
  const corporate = method === 'corporate';
  const holder = modal(`
    <header class="dialog-head">
      <h2>Начин на плащане</h2>
      <button class="icon-btn icon-flat" type="button" id="payment-close" aria-label="Затвори">${icon('x')}</button>
    </header>
    <div class="choice" role="group" aria-labelledby="passenger-modal-title">${rows.map(choice).join('')}</div>
    ${corporate ? '<div id="payment-corporate-center"></div>' : ''}
    ${priced ? `<button class="btn btn-quiet" type="button" id="payment-voucher" data-haptic>${voucher ? 'Управлявай ваучера' : 'Въведи служебен ваучер'}</button>` : ''}
    ${budget ? `<p class="note">${esc(spent(budget))}</p>` : ''}
    ${budgetFailed ? '<button class="btn btn-quiet" type="button" id="corporate-budget-retry" data-haptic>Обнови корпоративния лимит</button>' : ''}`);

  /** Whatever is pressed closes the dialog; it only counts while the quote is still the one that it was opened for. */
  const press = (selector: string, action: (pressed: HTMLElement) => void) => {
    // Buttons left out of the markup match nothing here, so the calls below need no conditions of
    // their own.
    for (const button of holder.querySelectorAll<HTMLElement>(selector)) {
      button.addEventListener('click', () => {
        closeModal();
        if (mayEdit() && current()) action(button);
      });
    }
  };
  element('payment-close').addEventListener('click', closeModal);
  press('[data-pay-key]', ({dataset}) => choosePayment(dataset['payKey'] === 'corporate' ? 'corporate' : 'cash'));
  press('#payment-voucher', () => openVoucherEntry(serviceAt, renderPayList));
  press('#corporate-budget-retry', () => void renderPayList());
  // The host element is painted only when the employer's account was already chosen as the dialog
  // opened, and it has to be in the page before the picker is mounted.
  if (corporate) mountCostCenters(current);
}

function choice({key, label, detail, disabled}: PayRow): string {
  const on = key === booking.pay.method;
  return `<button class="row${on ? ' on' : ''}" type="button" data-pay-key="${key}" aria-pressed="${on}" data-haptic${disabled ? ' disabled' : ''}>
    <i class="radio"></i><span><b>${esc(label)}</b><small>${esc(detail)}</small></span></button>`;
}

function spent(budget: CorporateBudget): string {
  const {month, charged_minor, reserved_minor} = budget;
  const reserved = inBudget(reserved_minor, budget).replace(/\.$/, ''); // levs end in a full stop of their own
  return `${month} · начислени ${inBudget(charged_minor, budget)} · резервирани ${reserved}. При поръчка се запазва горната прогнозна сума. При приключване се отчита сумата по апарата; банково плащане не се потвърждава тук.`;
}

function choosePayment(method: 'cash' | 'corporate'): void {
  const {center} = booking.pay; // only the employer's account has one
  // Only the cost center is carried over, and only to the employer's account; choosing cash drops
  // it together with the voucher.
  booking.pay = {method, card_id: null, ...(method === 'corporate' && center && {center})};
  refreshPassengerOrderButton();
  void renderPayList();
}

function mountCostCenters(current: () => boolean): void {
  const host = element('payment-corporate-center');
  // Where the page offers no picker, both optional calls do nothing and the dialog works without
  // cost centers.
  const picker = page.mountCorporateCenterPicker?.({
    host,
    api: shell.api,
    url: '/api/corporate/cost-centers',
    id: 'payment-cost-center',
    selected: booking.pay.center ?? null,
    isCurrent: () => host.isConnected && current() && booking.pay.method === 'corporate',
    onChange(center) {
      // The choice goes straight into booking.pay without a new run, so the open dialog stays
      // current. An emptied choice removes the key.
      if (center) booking.pay.center = center;
      else delete booking.pay.center;
    },
  });
  void picker?.load();
}

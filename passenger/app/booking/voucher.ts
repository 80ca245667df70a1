/*
 * Shows the dialog for a voucher code, has the server check the code and makes it the way the
 * booking is paid. Opening the dialog fixes the session and the visit to the options, and an
 * answer counts only while both still hold, the dialog is open and no order is pending. Success
 * replaces the payment in the shared booking, closes the dialog and then calls `changed`; a
 * failure becomes a message under the field.
 */
import {icon} from '../../../shared/lib/page.ts';
import type {Instant, VoucherAnswer} from '../../../shared/records.ts';
import {element, messageOf} from '../../page/library.ts';
import {ask} from '../ask.ts';
import {closeModal, modal} from '../dialog.ts';
import {booking, passengerSession, shell} from '../state.ts';

/** Takes the one-time code with which an employer pays for one ride; `changed` shows the new way to pay. */
export function openVoucherEntry(serviceAt: Instant | null, changed: () => unknown): void {
  const session = passengerSession();
  const visit = shell.optionsGeneration;
  const remove = booking.pay.voucher
    ? '<button class="btn btn-text" type="button" id="voucher-remove" data-haptic>Премахни ваучера</button>'
    : '';
  modal(`
    <header class="dialog-head">
      <h2>Служебен ваучер</h2>
      <button class="icon-btn icon-flat" type="button" id="voucher-close" aria-label="Затвори">${icon('x')}</button>
    </header>
    <p class="note">Въведи еднократния код от работодателя. Сумата за курса ще се отчете по служебната сметка.</p>
    <form id="voucher-form">
      <div class="labelled">
        <label for="voucher-code">Код на ваучера</label>
        <span class="field"><input id="voucher-code" required maxlength="38" autocomplete="off" autocapitalize="characters" spellcheck="false" placeholder="TQ-…" aria-describedby="voucher-error"></span>
      </div>
      <p class="note note-error" id="voucher-error" role="alert"></p>
      <button class="btn btn-main" id="voucher-apply">Приложи ваучера</button>
    </form>${remove}`);

  const form = element('voucher-form');
  const apply = element<HTMLButtonElement>('voucher-apply');
  const input = element<HTMLInputElement>('voucher-code');
  const error = element('voucher-error');
  // Asked before the request and again after it. It starts from this very form, so another dialog
  // opened meanwhile does not pass for this one.
  const current = () =>
    visit === shell.optionsGeneration &&
    session() &&
    !booking.passengerOrderPending &&
    form.closest('dialog')?.open === true &&
    form.isConnected;
  // An empty text clears the message and takes the aria-invalid attribute away, so one function
  // both sets and resets the error.
  function fail(text: string) {
    error.textContent = text;
    input.ariaInvalid = text ? 'true' : null;
  }

  element('voucher-close').addEventListener('click', closeModal);
  form.addEventListener('submit', async event => {
    event.preventDefault();
    // A code typed as " tq-ab1 " is sent and stored as "TQ-AB1".
    const code = input.value.trim().toUpperCase();
    // The disabled button doubles as the mark of a request in progress, so a second submit sends
    // nothing.
    if (apply.disabled || !current()) return;
    apply.disabled = true;
    fail('');
    try {
      const body = {code, service_at: serviceAt};
      const suffix = await ask('POST', '/api/corporate/vouchers/validate', {body, read: suffixFrom});
      if (!current()) return;
      // The payment is replaced as a whole, so a card chosen before does not linger beside the
      // voucher.
      booking.pay = {method: 'corporate', card_id: null, voucher: {code, suffix}};
      closeModal();
      changed();
    } catch (failure) {
      if (current()) fail(messageOf(failure));
    } finally {
      apply.disabled = false;
    }
  });
  // The button exists only if a voucher was set on opening. The dialog is closed first, so
  // `current`, which wants it open, cannot be the check here.
  document.getElementById('voucher-remove')?.addEventListener('click', () => {
    closeModal();
    if (!session() || booking.passengerOrderPending) return;
    delete booking.pay.voucher;
    changed();
  });
}

/**
 * Object() turns null into an empty object, so an answer without a readable suffix gives null
 * instead of throwing, and the voucher is still stored.
 */
function suffixFrom(answer: unknown): string | null {
  const {code_suffix: suffix}: Partial<VoucherAnswer> = Object(answer);
  return typeof suffix === 'string' ? suffix : null;
}

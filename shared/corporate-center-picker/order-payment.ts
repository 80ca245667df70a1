/*
 * Lets a dispatcher have an order paid in cash or by the passenger's employer, and turns the
 * choice into fields of the order. Setting a passenger looks up the company and draws the select;
 * choosing the employer mounts a cost center picker below it, and values() reads both when the
 * order is placed. The functions share state in the closure: `newest` outdates answers still under
 * way, and `blocked` holds the reason that stops the order. A saved corporate draft goes through
 * the same lookup and blocks the order until company and department are confirmed.
 */
import {element, marked} from '../element.ts';
import type {ApiClient} from '../lib/api-client.ts';
import type {CostCenterChoice, CostCenterOptions} from '../records.ts';
import {type CorporateCenterPicker, mountCorporateCenterPicker} from './corporate-center-picker.ts';

type Method = 'cash' | 'corporate';

export interface OrderPaymentOptions {
  /** The choice fills and owns this element of the order form. */
  host: HTMLElement;
  api: Pick<ApiClient, 'get' | 'user' | 'sessionIdentity'>;
  /** Whether the order form is still open. */
  isCurrent(): boolean;
  /** Whether the dispatcher may still charge employers. */
  allowed(): boolean;
  /**
   * Told of each reset and choice, even when the method stays the same, and of a corporate draft
   * before its check is over.
   */
  onPaymentChange?(method: Method): void;
}

/** The choice as the order form keeps it for later. */
export interface OrderPaymentDraft {
  passenger_id: string;
  company_id: string | null;
  method: Method;
  /**
   * Only the id is kept; restoring fetches the department's version anew.
   */
  center_id: string | null;
}

/** The fields that an order takes over; none for cash. */
interface OrderPaymentFields {
  payment_method?: 'corporate';
  corporate_cost_center?: CostCenterChoice;
}

const PATH = '/api/admin/corporate/cost-center-options';
const CHECKING = 'Проверка на служебното плащане…';
const ACCESS_CHANGED =
  'Служебният достъп е променен. Потвърдете плащане в брой или обновете поръчката след проверка на правата.';
const COMPANY_CHANGED = 'Служебната сметка е променена. Проверете плащането преди поръчката.';
const CENTER_GONE = 'Запазеният отдел вече не е достъпен. Проверете служебното плащане.';
const UNCONFIRMED = 'Служебното плащане не е потвърдено. Проверете избора.';

/**
 * Cash or the passenger's employer, for an order that a dispatcher places. An order meant for the employer never turns
 * into a cash one by itself: whatever speaks against it blocks the order until the dispatcher has decided.
 */
export function mountOrderCorporatePayment({
  host,
  api,
  isCurrent,
  allowed,
  onPaymentChange = () => {},
}: OrderPaymentOptions) {
  const userId = api.user?.id;
  // Taken once at mounting: after another sign-in the form counts as closed, even for the same
  // user.
  const session = api.sessionIdentity;
  // Raised by a reset, a choice and a loss of access. An async step remembers the number and drops
  // its result once it has moved on.
  let newest = 0;
  let passengerId = '';
  let companyId: string | null = null;
  let method: Method = 'cash';
  let picker: CorporateCenterPicker | null = null;
  let blocked: string | null = null;
  let restored: OrderPaymentDraft | null = null;

  const isOpen = () => host.isConnected && isCurrent() && api.user?.id === userId && api.sessionIdentity === session;
  const isLive = () => isOpen() && allowed();
  const listOf = (id: string) => `${PATH}?passenger_id=${encodeURIComponent(id)}`;

  function dropPicker() {
    picker?.clear();
    picker = null;
  }

  function reset(): void {
    newest++;
    dropPicker();
    passengerId = '';
    companyId = null;
    blocked = null;
    restored = null;
    method = 'cash';
    host.replaceChildren();
    onPaymentChange('cash');
  }

  // Without access a cash order merely loses its select, while a corporate one has to be decided
  // anew. A block that already stands keeps its first reason.
  function check(): void {
    if (isLive() || blocked) return;
    if (method === 'corporate') {
      newest++;
      dropPicker();
      block(ACCESS_CHANGED, isOpen); // cash is open to a dispatcher without the right, too
    } else if (passengerId) {
      reset();
    }
  }

  function block(reason: string, mayReset: () => boolean) {
    blocked = reason;
    const cash = marked(
      element('button', {type: 'button', className: 'btn btn-quiet btn-small'}, 'Избирам плащане в брой'),
      'confirmCash',
    );
    cash.addEventListener('click', () => mayReset() && reset());
    const alert = element('p', {className: 'note note-error', role: 'alert'}, reason);
    host.replaceChildren(element('div', {className: 'stack'}, alert, cash));
  }

  /** Answers with what went wrong, if anything did. */
  async function lookUp(id: string): Promise<unknown> {
    reset();
    if (!id || !isLive()) return null;
    passengerId = id;
    // Read after reset() has raised the counter. If this lookup holds 4 and another one raises it
    // to 5, the answer to this one is dropped.
    const mine = newest;
    const isMine = () => isLive() && mine === newest;
    host.replaceChildren(status('Проверка на служебната сметка…'));
    try {
      const answer = await api.get<CostCenterOptions>(`${listOf(id)}&page=1`);
      if (!isMine()) return null;
      // Just an explicit false means an inactive company; a missing flag does not. Without an
      // account id no choice is drawn and the order stays in cash.
      companyId = answer?.company_active === false ? null : (answer?.corporate_account_id ?? null);
      if (companyId) drawChoice(answer?.company_name ?? '');
      else host.replaceChildren();
      return null;
    } catch (failure) {
      if (isMine()) host.replaceChildren(status('Служебното плащане не е заредено. Поръчката остава в брой.'));
      return failure;
    }
  }

  function drawChoice(company: string) {
    const id = 'order-payment-method';
    const select = element(
      'select',
      {id},
      element('option', {value: 'cash'}, 'В брой'),
      element('option', {value: 'corporate'}, `Служебно · ${company}`),
    );
    select.addEventListener('change', () => {
      if (isLive()) choose(select.value === 'corporate' ? 'corporate' : 'cash');
      else reset();
    });
    const caption = element('label', {htmlFor: id}, 'Плащане');
    const centers = marked(element('div', {hidden: true}), 'orderCenterPicker');
    host.replaceChildren(
      element(
        'div',
        {className: 'stack'},
        element('div', {className: 'labelled'}, caption, element('span', {className: 'field'}, select)),
        centers,
      ),
    );
  }

  function choose(chosen: Method, selected: CostCenterChoice | null = null) {
    newest++;
    blocked = null;
    restored = null;
    method = chosen;
    const select = host.querySelector('select');
    // Setting the value from code fires no change event, so this does not call choose() again.
    if (select) select.value = chosen;
    onPaymentChange(chosen);
    dropPicker();
    const centers = host.querySelector<HTMLElement>('[data-order-center-picker]');
    if (!centers) return;
    centers.hidden = chosen === 'cash';
    if (chosen === 'cash') return;

    const id = passengerId;
    picker = mountCorporateCenterPicker({
      host: centers,
      api,
      url: listOf(id),
      isCurrent: () => isLive() && method === 'corporate' && passengerId === id,
      onChange() {},
      selected,
      id: 'order-corporate-center',
    });
    void picker.load();
  }

  function values(): OrderPaymentFields {
    // Access may have gone since the choice was made; checking here turns that into a block before
    // any field is handed out.
    check();
    if (blocked) throw new Error(blocked);
    if (method === 'cash' || !companyId) return {};
    const center = picker?.value();
    // Without a chosen center the spread adds nothing: the order is corporate but names no
    // department.
    return {payment_method: 'corporate', ...(center && {corporate_cost_center: center})};
  }

  // Null once the form is no longer live. While a restored draft is still being looked up, its ids
  // fill in for those not known yet.
  function getDraft(): OrderPaymentDraft | null {
    if (!isLive()) return null;
    if (blocked && restored) return {...restored}; // kept again, an unconfirmed choice is as unconfirmed as before
    return {
      passenger_id: passengerId,
      company_id: companyId ?? restored?.company_id ?? null,
      method: blocked ? 'corporate' : method,
      center_id: picker?.value()?.id ?? restored?.center_id ?? null,
    };
  }

  async function restoreDraft(draft: OrderPaymentDraft | null): Promise<void> {
    if (!draft?.passenger_id || !isLive()) return;
    // lookUp runs up to its request before it returns, so its reset is over when the draft and the
    // block are set below. Awaiting it first would leave a gap in which values() gives out a cash
    // order.
    const checked = lookUp(draft.passenger_id);
    restored = {...draft};
    if (draft.method === 'corporate') {
      blocked = CHECKING;
      onPaymentChange('corporate');
    }
    const started = newest;
    const failure = await checked;
    // A cash draft needs no more than the lookup, even a failed one.
    if (!isLive() || started !== newest || draft.method === 'cash') return;
    try {
      if (failure) throw failure;
      if (!companyId || companyId !== draft.company_id) throw new Error(COMPANY_CHANGED);
      const center = draft.center_id ? await findCenter(draft.passenger_id, draft.center_id) : null;
      // The department's lookup took time too, so the form and the counter are compared once more.
      if (isLive() && started === newest) choose('corporate', center);
    } catch (reason) {
      if (!isLive() || started !== newest) return;
      block((reason instanceof Error && reason.message) || UNCONFIRMED, isLive);
    }
  }

  /** The saved department in its present version. */
  async function findCenter(passenger: string, id: string): Promise<CostCenterChoice> {
    const answer = await api.get<CostCenterOptions>(`${listOf(passenger)}&selected_id=${encodeURIComponent(id)}`);
    const listed = answer?.items?.find(item => item.id === id);
    // An item without a whole-number version counts as gone, and so does one from another company
    // than the first lookup found.
    if (answer?.corporate_account_id !== companyId || !listed || !Number.isSafeInteger(listed.version)) {
      throw new Error(CENTER_GONE);
    }
    return {id, version: listed.version};
  }

  return {
    async setPassenger(id: string): Promise<void> {
      await lookUp(id);
    },
    reset,
    check,
    values,
    /** Whether nothing stands in the way of the order. */
    ready: () => blocked === null,
    getDraft,
    restoreDraft,
  };
}

const status = (text: string) => element('p', {className: 'note', role: 'status'}, text);

declare global {
  interface PageNames {
    mountOrderCorporatePayment: typeof mountOrderCorporatePayment;
  }
}

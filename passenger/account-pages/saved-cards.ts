/*
 * Shows the passenger's saved cards, removes them and adds new ones. Opening runs `fill`, which
 * reads the cards and the health of the service side by side, and opens the form only if cards are
 * offered and no earlier card is still being sent. Adding and removing lead back to `fill`, except
 * when the passenger came from the ride options and returns there with the new card. `generation`
 * tells the latest fill from older ones, and `adding` holds the card under way across openings of
 * the screen.
 */
import {esc, icon} from '../../shared/lib/page.ts';
import type {Card} from '../../shared/records.ts';
import type {ShellTools} from '../app/account/pages.ts';
import {element, messageOf, toast} from '../page/library.ts';

const field = (id: string) => element<HTMLInputElement>(id);
/**
 * The order counts: `add` takes number, month, year and code from it by position.
 */
const FIELDS = ['card-num', 'card-mm', 'card-yy', 'card-cvc'];
/** Nobody but the payment provider may come to know them. */
const SECRETS = ['card-num', 'card-cvc'];

const UNAVAILABLE = 'Платежният оператор не е свързан.';

function clear(fields: string[]): void {
  for (const id of fields) field(id).value = '';
}

/** The cards that the passenger has saved, and a form for one more. */
export function createSavedCards(tools: ShellTools): () => void {
  const {shell, booking, wallet} = tools;
  const addButton = element<HTMLButtonElement>('btn-add-card');
  let generation = 0;
  let adding: Promise<void> | null = null;
  /** Nobody knows what became of a card that was sent since the list was painted. */
  let answerLost = false;

  // Ties work to the present fill, session and screen. The answer turns false for good once
  // another fill has begun.
  function scope(): () => boolean {
    const opening = generation;
    const session = tools.passengerSession();
    return () => opening === generation && session() && tools.isComing('s-wallet');
  }

  function paintForm({card_payments_available: offered, payment_demo: demo}: typeof shell.runtime): void {
    for (const id of FIELDS) field(id).disabled = !offered;
    addButton.disabled = !offered;
    addButton.title = offered ? '' : UNAVAILABLE;
    element('wallet-add-section').dataset['available'] = String(offered);
    const trial = demo ? 'Тестов режим. Използвай само тестов номер на карта.' : '';
    element('wallet-provider-note').textContent = offered
      ? trial
      : 'Платежният оператор не е свързан. Добавянето на карта временно е недостъпно.';
  }

  async function fill(): Promise<void> {
    // Must come before `scope`, which notes the number; the other way round this fill would be out
    // of date from its start.
    generation++;
    const current = scope();
    const list = element('cards-list');
    const note = element('wallet-provider-note');
    // Shuts the form until both answers are in. The title and note it writes are replaced just
    // below, since nothing is known yet.
    paintForm({card_payments_available: false, payment_demo: false});
    addButton.title = '';
    list.textContent = 'Зареждаме картите…';
    note.textContent = 'Проверяваме плащането с карта…';

    // Started without waiting, so that it runs beside the cards request. A failed request is
    // caught inside, so leaving early strands no rejection.
    const availability = readAvailability();
    let cards: Card[];
    try {
      cards = await readCards();
    } catch (failure) {
      if (!current()) return;
      note.textContent = '';
      tools.offerRetry(list, failure, 'wallet-retry', () => void fill());
      return;
    }
    if (!current()) return;
    shell.cards = cards;
    // The fresh list holds whatever became of an earlier card, so the next one can be sent without
    // looking first.
    answerLost = false;
    paintCards(list, current);

    const runtime = await availability;
    // Kept in a constant because `adding` goes back to null when the work ends, and the choice
    // below must still know that there was some.
    const underWay = adding;
    await underWay; // a second press would save the card twice
    if (!current()) return;
    shell.runtime = runtime;
    // The card may have been saved after the list was read, so everything is read again.
    if (underWay) void fill();
    else paintForm(runtime);
  }

  async function readAvailability(): Promise<typeof shell.runtime> {
    // A failed request gives null, which Object turns into an empty object; both flags then come
    // out false.
    const answer = Object(await tools.request('GET', '/api/health').catch(() => null));
    return {
      card_payments_available: answer.card_payments_available === true,
      payment_demo: answer.payment_demo === true,
    };
  }

  // A card without a usable id counts as none, while a missing brand or number ending becomes
  // empty text.
  function cardFrom(answer: unknown): Card | null {
    const card = tools.fitted(answer, {id: 'id', brand: 'string', last4: 'string'}) as Partial<Card> | undefined;
    return card?.id === undefined ? null : {id: card.id, brand: card.brand ?? '', last4: card.last4 ?? ''};
  }

  const readCards = () =>
    tools.ask('GET', '/api/cards', {
      // Unfit entries are dropped one by one; an answer that is no list at all gives null.
      read: answer => (Array.isArray(answer) ? answer.map(cardFrom).filter(card => card !== null) : null),
    });

  function paintCards(list: HTMLElement, current: () => boolean): void {
    if (shell.cards.length === 0) {
      list.textContent = 'Все още нямаш запазена карта.';
      return;
    }
    list.innerHTML = shell.cards
      .map(
        ({
          id,
          brand,
          last4,
        }) => `<div class="row saved-card">${icon('card')}<span><b>${esc(brand)}</b><small>•••• ${esc(last4)}</small></span>
          <button class="link" type="button" data-card="${esc(id)}" aria-label="Премахни картата с последни цифри ${esc(last4)}">Премахни</button></div>`,
      )
      .join('');
    for (const button of list.querySelectorAll<HTMLButtonElement>('[data-card]')) {
      button.addEventListener('click', () => void remove(button, current));
    }
  }

  async function remove(button: HTMLButtonElement, current: () => boolean): Promise<void> {
    if (button.disabled || !current()) return;
    button.disabled = true;
    const id = button.dataset['card'] ?? '';
    try {
      await tools.request('DELETE', `/api/cards/${encodeURIComponent(id)}`, {limit: tools.CHANGE_LIMIT});
    } catch (failure) {
      // the card can be gone all the same: the answer was lost, or it was removed elsewhere
      const left = await readCards().catch(() => shell.cards);
      if (!current()) return;
      // If the list cannot be read either, `shell.cards` is asked. It still has the card, so the
      // failure is shown and the button works again.
      if (left.some(card => String(card.id) === id)) {
        button.disabled = false;
        toast(messageOf(failure), 'error');
        return;
      }
    }
    if (current()) void fill();
  }

  async function add(): Promise<void> {
    if (addButton.disabled) return;
    if (!shell.runtime.card_payments_available) {
      toast(UNAVAILABLE, 'error');
      return;
    }
    const current = scope();
    addButton.disabled = true;
    // Read before the first wait, because leaving the screen empties number and code while the
    // request is still running.
    const [number = '', exp_month, exp_year, cvc] = FIELDS.map(id => field(id).value);
    try {
      const card = await save({number, exp_month, exp_year, cvc});
      // A passenger who has left gets no toast and no change of payment, but the clearing below
      // still happens.
      if (!current()) return;
      toast(`Картата ${card.brand} •••• ${card.last4} е запазена.`, 'success');
      clear(FIELDS);
      booking.pay = {method: 'card_online', card_id: card.id};
      if (wallet.returnTo === 'options') void tools.go.options();
      else void fill();
    } catch (failure) {
      if (current()) toast(messageOf(failure), 'error');
    } finally {
      clear(SECRETS);
      // A refill has already raised `generation` by now, so this does not open the button that the
      // refill has just shut.
      if (current()) addButton.disabled = false;
    }
  }

  /** An answer can be lost and the card be saved all the same: then it is on the list, perhaps only at the next try. */
  async function save(body: {number: string} & Record<string, string | undefined>): Promise<Card> {
    // "4242 4242 4242 4242" gives "4242", the form in which the list names a card.
    const last4 = body.number.replace(/\D/g, '').slice(-4);
    // A card saved earlier can end in the same digits; knowing the old ids keeps it from being
    // taken for the new one.
    const before = new Set(shell.cards.map(({id}) => id));
    const findSaved = async () => (await readCards()).find(card => card.last4 === last4 && !before.has(card.id));

    // If this reading fails, the error leaves `save` before anything is sent, and the doubt stays
    // for the next press.
    const known = answerLost && (await findSaved());
    if (known) return known;
    try {
      return await tools.ask('POST', '/api/cards', {body, limit: tools.CHANGE_LIMIT, read: cardFrom});
    } catch (failure) {
      // A refusal is a clear no, so there is nothing to look for on the list.
      if (tools.isRefusal(failure)) throw failure;
      // Set before the search, so that it holds for the next try if the list cannot be read now.
      answerLost = true;
      const saved = await findSaved().catch(() => null);
      if (saved) return saved;
      throw failure;
    }
  }

  addButton.addEventListener('click', () => {
    const work = add().finally(() => {
      // Lets go only of its own work, never of a later one that has taken its place.
      if (adding === work) adding = null;
    });
    adding = work;
  });
  document.addEventListener('screenchange', () => {
    if (!tools.isComing('s-wallet')) clear(SECRETS);
  });
  // Covers leaving the document itself, where no screen change need happen.
  addEventListener('pagehide', () => clear(SECRETS));
  return () => void fill();
}

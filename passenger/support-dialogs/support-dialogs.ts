/*
 * Builds the form for a new ticket and the request to delete the account, and joins them with the
 * ticket list and the conversation, which have factories of their own. All of them share one desk,
 * which opens the views and sends the requests. Each form hands the desk a sender: its view, a
 * switch for being busy, and what to do once the ticket is stored, which is to open its
 * conversation. Before a form can be submitted it calls resume, so that a request still on its way
 * is taken up and not sent twice.
 */
import type {Id} from '../../shared/records.ts';
import {createConversation} from './conversation.ts';
import {createDesk, type DeskOptions, disabling, type SupportPages, type SupportRide, TICKETS} from './desk.ts';
import {createTicketList} from './ticket-list.ts';

const LENGTH = {least: 5, most: 2000}; // characters
/**
 * Sent as the message of an ordinary ticket, to the same path as a report.
 */
const DELETION = 'Заявявам изтриване на моя пътнически акаунт и свързаните с него лични данни.';

export type SupportDialogs = ReturnType<typeof createSupportDialogs>;

/** The dialogs in which a passenger writes to the service's team, and asks for the account to be deleted. */
export function createSupportDialogs(options: DeskOptions) {
  const desk = createDesk(options);
  const {begin, send, resume, keyOf} = desk;
  // The arrows put off the lookup: openList and openTicket are assigned only below, and both need
  // pages to be made.
  const pages: SupportPages = {openList: page => openList(page), openTicket: id => openTicket(id), compose};
  const openList = createTicketList(desk, pages);
  const openTicket = createConversation(desk, pages);

  function compose(ride: SupportRide | null = null): void {
    const target = ride?.id ?? null;
    const view = begin({
      title: ride?.ride_number ? `Сигнал за курс №${ride.ride_number}` : 'Нов сигнал',
      back: true,
      body: `
        <p class="note">Опиши какво се случи. Отговорът ще остане в този разговор.</p>
        <form class="support-form" id="support-create" novalidate>
          <label class="labelled">Съобщение<textarea id="support-text" rows="5" required minlength="${LENGTH.least}" maxlength="${LENGTH.most}" aria-describedby="support-error"></textarea></label>
          <p class="note note-error" id="support-error" role="alert" hidden></p>
          <button class="btn btn-main" id="support-submit">Изпрати сигнала</button>
        </form>`,
    });
    const field = view.part<HTMLTextAreaElement>('support-text');
    const button = view.part<HTMLButtonElement>('support-submit');
    // One draft for each ride, and one for reports without a ride. The key leaves out the message,
    // as that changes while the passenger writes.
    const draft = keyOf('create', target);
    desk.draft(field, draft);
    field.focus();
    view.part('support-back').addEventListener('click', () => openList());

    const sender = {
      view,
      busy: disabling(button, field),
      stored(ticket: Id) {
        desk.forgetDraft(draft);
        // The answer may come after the dialog was closed. The draft is forgotten even then, but
        // no conversation pops up.
        if (view.alive()) openTicket(ticket);
      },
    };
    resume(sender, draft);

    view.part('support-create').addEventListener('submit', event => {
      event.preventDefault();
      if (button.disabled || !view.alive()) return;
      const message = field.value.trim();
      if (message.length < LENGTH.least || message.length > LENGTH.most) {
        // The limits are written out here and have to change together with LENGTH.
        view.alert('Опиши случая с между 5 и 2000 символа.');
        return;
      }
      send(sender, {
        draft,
        key: keyOf('create', target, message),
        path: TICKETS,
        body: client_request_id => ({ride_id: target, message, client_request_id}),
        confirmed: ({ticket}) => ticket?.id,
      });
    });
  }

  function requestDeletion(): void {
    const view = begin({
      title: 'Изтриване на акаунта',
      body: `
        <p class="support-lead">С тази заявка искаш да изтрием профила и свързаните с него лични данни. Екипът ще потвърди получаването в Поддръжка и ще те уведоми за обработката.</p>
        <p class="note note-error" id="support-error" role="alert" hidden></p>
        <button class="btn btn-main" type="button" id="delete-cancel">Отказ</button>
        <button class="btn btn-danger" type="button" id="delete-confirm">Заяви изтриване</button>`,
    });
    const button = view.part<HTMLButtonElement>('delete-confirm');
    // The text is fixed, so one key serves both as the draft and as the request.
    const key = keyOf('delete-account', null);
    const sender = {
      view,
      busy: disabling(button),
      stored(ticket: Id) {
        if (view.alive()) openTicket(ticket);
      },
    };
    resume(sender, key);
    view.part('delete-cancel').addEventListener('click', desk.close);
    button.addEventListener('click', () => {
      if (button.disabled || !view.alive()) return;
      // This id lasts beyond a reload, so asking again after a lost answer repeats the first
      // request and does not add a second.
      send(sender, {
        draft: key,
        key,
        lasting: true,
        path: TICKETS,
        body: client_request_id => ({ride_id: null, message: DELETION, client_request_id}),
        confirmed: ({ticket}) => ticket?.id,
        unconfirmed: 'Получаването не е потвърдено. Опитай отново.',
      });
    });
  }

  return {
    openList,
    compose,
    requestDeletion,
    openTicket,
    onUpdate: desk.onUpdate,
    invalidate: desk.invalidate,
  };
}

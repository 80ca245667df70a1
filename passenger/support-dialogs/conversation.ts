/*
 * Shows one support ticket as a chat and takes the passenger's reply. Opening builds the view,
 * puts back a draft, joins a reply still on its way and then loads; every load repaints messages,
 * status line and form from the server's answer. Whether the passenger can write follows from the
 * last ticket and the sending flag, which loading and sending share. The desk does the sending and
 * reports back through the sender's busy() and stored().
 */
import type {Id, TicketDetail, TicketMessage} from '../../shared/records.ts';
import {disabling, isId, messageOf, type SupportDesk, type SupportPages, TICKETS} from './desk.ts';
import {createPainter} from './paint.ts';

/**
 * The warning in the submit handler spells this number out, so the two change together.
 */
const LONGEST = 4000; // characters

/** One ticket: what was said, and the passenger's next words. */
export function createConversation(desk: SupportDesk, pages: SupportPages) {
  const {STATUS, esc, begin, read, time, keyOf} = desk;
  // Shared by all tickets opened from here. When load 3 starts while 2 still waits, both the
  // answer and the failure of 2 are dropped.
  let newest = 0;

  function bubble({author_type: author, author_name: name, created_at, message}: TicketMessage): string {
    const own = author === 'passenger';
    const speaker = own ? 'Ти' : name || 'Поддръжка';
    return `<article class="chat-said${own ? ' chat-own' : ''}"><small><b>${esc(speaker)}</b> · <time>${esc(time(created_at))}</time></small><p data-i18n-skip>${esc(message)}</p></article>`;
  }

  // The words go into the markup unescaped, so pass fixed text only.
  const remark = (words: string) => `<p class="note">${words}</p>`;

  // Messages not marked 'public' are left out; the remarks come after the conversation.
  function pieces({ticket, messages}: TicketDetail): string[] {
    const forwarded = Array.isArray(ticket.actions) && ticket.actions.some(action => action?.status === 'pending');
    return [
      ...messages.filter(message => message?.visibility === 'public').map(bubble),
      ...(forwarded
        ? [
            remark(
              'Има препратено действие за преглед. Това не потвърждава изплатена компенсация или изпълнена санкция.',
            ),
          ]
        : []),
      ...(isClosed(ticket)
        ? [remark('Разговорът е приключен. За допълнителен въпрос можеш да изпратиш нов сигнал.')]
        : []),
    ];
  }

  function stateOf({ride_number: ride, legacy_resolution_unverified: legacy, status}: TicketDetail['ticket']): string {
    // The legacy mark outranks the status, and a status without a text shows as being updated.
    const state = legacy === true ? 'Старо решение без потвърдено изпълнение' : STATUS[status];
    return `${ride ? `Курс №${ride} · ` : ''}${state ?? 'Обновяваме статуса'}`;
  }

  return function openTicket(id: Id): void {
    const path = `${TICKETS}/${encodeURIComponent(id)}`;
    // Null until the first good answer; a failed reload keeps the last one.
    let ticket: TicketDetail['ticket'] | null = null;
    let sending = false;
    const view = begin({
      title: 'Разговор с поддръжката',
      back: true,
      about: id,
      refresh: () => void load(),
      body: `
        <p class="note" id="support-ticket-state">Зареждаме разговора…</p>
        <div class="alert" hidden><p id="support-error" role="alert"></p><button class="btn btn-quiet" type="button" id="support-retry" hidden>Опитай отново</button></div>
        <div class="chat-talk"><div class="chat-box" id="support-messages" role="log" aria-live="polite" tabindex="0"></div></div>
        <form class="support-form" id="support-reply" novalidate>
          <label class="labelled">Допълнителна информация<textarea id="support-text" rows="3" required maxlength="${LONGEST}" disabled></textarea></label>
          <button class="btn btn-main" id="support-submit" disabled>Изпрати отговор</button>
        </form>
        <button class="btn btn-main" type="button" id="support-new-related" hidden>Нов сигнал по този случай</button>`,
    });
    const box = view.part('support-messages');
    const field = view.part<HTMLTextAreaElement>('support-text');
    const button = view.part<HTMLButtonElement>('support-submit');
    const paint = createPainter(box);
    const draft = keyOf('reply', id);
    desk.draft(field, draft);

    async function load(): Promise<void> {
      const mine = ++newest;
      const current = () => view.alive() && mine === newest;
      view.alert('');
      try {
        const answer = (await read(path)) as TicketDetail | null;
        if (!current()) return;
        // An answer of the wrong shape is treated like a failed request: message, retry button,
        // locked form.
        if (!isId(answer?.ticket?.id) || !Array.isArray(answer.messages)) throw new Error('Разговорът не е потвърден.');
        ticket = answer.ticket;
        view.part('support-ticket-state').textContent = stateOf(ticket);
        if (paint(pieces(answer))) box.scrollTop = box.scrollHeight;
        view.part('support-reply').hidden = isClosed(ticket);
        view.part('support-new-related').hidden = !isClosed(ticket);
        // A load that ends while a reply is on its way must not unlock the form.
        enable(!sending);
      } catch (failure) {
        if (!current()) return;
        view.alert(messageOf(failure), true);
        enable(false);
      }
    }

    function enable(on: boolean): void {
      // Being asked to enable is not enough: before the first answer, or once resolved, the form
      // stays locked.
      const usable = on && ticket !== null && !isClosed(ticket);
      field.disabled = !usable;
      button.disabled = !usable;
    }

    const disable = disabling(button, field);
    const sender = {
      view,
      busy(now: boolean) {
        sending = now;
        // On release this enables both controls whatever the ticket says, so enable() has to run
        // after it and lock them again where needed.
        disable(now);
        if (!now) enable(true);
      },
      stored() {
        // The desk calls this even when the view is gone, so the draft goes first and the field is
        // touched only in a living view. Emptying it by script fires no input event and stores no
        // new draft.
        desk.forgetDraft(draft);
        if (!view.alive()) return;
        field.value = '';
        void load();
      },
    };
    // Must precede load(): busy(true) runs within this call, so sending is already set when the
    // answer arrives.
    desk.resume(sender, draft);

    view.part('support-reply').addEventListener('submit', event => {
      event.preventDefault();
      if (!view.alive() || sending || !ticket || isClosed(ticket)) return;
      const message = field.value.trim();
      // The form is novalidate, so this is the check that counts; three spaces trim to nothing and
      // are turned down.
      if (!message || message.length > LONGEST) {
        view.alert('Въведи съобщение до 4000 символа.');
        return;
      }
      // The words are part of the key: the same text after a failure repeats its request id, while
      // a changed word gets a new one.
      desk.send(sender, {
        draft,
        key: keyOf('reply', id, message),
        path: `${path}/messages`,
        body: (client_message_id: string) => ({message, visibility: 'public', client_message_id}),
        // Without a message_id the desk reports the reply as unconfirmed, and the draft remains.
        confirmed: ({message_id}) => message_id,
      });
    });
    view.part('support-back').addEventListener('click', () => pages.openList());
    view.part('support-retry').addEventListener('click', () => void load());
    view.part('support-new-related').addEventListener('click', () => {
      const ride = ticket?.ride_id;
      pages.compose(ride ? {id: ride, ride_number: ticket?.ride_number} : null);
    });
    void load();
  };
}

/**
 * Every other status, known or not, leaves the reply form in place.
 */
const isClosed = ({status}: TicketDetail['ticket']) => status === 'resolved';

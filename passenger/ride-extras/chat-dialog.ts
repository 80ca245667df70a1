import {$$, esc, icon} from '../../shared/lib/page.ts';
import type {ChatMessage, Id, RideRecord} from '../../shared/records.ts';
import type {ShellTools} from '../app/ride/ride-extras.ts';
import {element, messageOf, toast} from '../page/library.ts';
import {isDriverBound} from '../page/ride-record.ts';

/** The driver reads them as they stand here, whatever language their buttons show. */
const QUICK_REPLIES = ['Идвам след 2 минути', 'Чакам отвън', 'Изчакайте ме, моля', 'На входа съм'];

const SPEAKER: Partial<Record<ChatMessage['sender_role'], string>> = {passenger: 'Ти', driver: 'Шофьор'};

const UNNOTICED = 800; // ms that a message may take before it is told of

const pathOf = (ride: Id) => `/api/rides/${encodeURIComponent(ride)}/messages`;

interface Doubtful {
  ride: Id;
  body: string;
  /** It stands in the field, and not on a quick reply. */
  typed: boolean;
  /** What had been said before. */
  before: Set<Id>;
}

export function createChat(tools: ShellTools) {
  const {announce, ask, CHANGE_LIMIT, closeModal, isRefusal, keepMessages, messagesFrom, modal} = tools;
  const {passengerSession, passengerText, setPassengerChatUnread, shell} = tools;

  const fetchMessages = (ride: Id) => ask('GET', pathOf(ride), {read: messagesFrom});

  // While nobody looks

  /** The ride whose messages have been read since this page began. */
  let followed: Id | null = null;

  /** Events can be lost, and a page that has just started has heard none. */
  async function catchUp(): Promise<void> {
    const ride = tools.currentRide;
    if (!ride || !isDriverBound(ride)) return;
    const session = passengerSession();
    const messages = await fetchMessages(ride.id).catch(() => null);
    if (!messages || !session() || tools.currentRide?.id !== ride.id) return;

    const again = followed === ride.id;
    followed = ride.id;
    const fresh = keepMessages(messages);
    const last = shell.chatMessages.at(-1);
    if (!last || !fresh.includes(last) || shell.chatRefresh?.() || last.sender_role !== 'driver') return;
    if (again) announce(last);
    else setPassengerChatUnread(true); // it may be an old one
  }

  // Sending

  /** The newest message of which nobody knows whether it arrived. */
  let doubtful: Doubtful | null = null;

  const arrived = () => {
    const {ride, body: sent = '', before} = doubtful ?? {};
    return shell.chatMessages.some(
      ({id, ride_id, sender_role, body}) =>
        ride_id === ride && sender_role === 'passenger' && body.trim() === sent.trim() && !before?.has(id),
    );
  };

  async function findIt(ride: Id, current: () => boolean): Promise<boolean> {
    const messages = arrived() ? [] : await fetchMessages(ride);
    if (current()) keepMessages(messages);
    return arrived();
  }

  /**
   * The server cannot tell a message that is sent again from a new one. So after an answer that was lost, the ride's
   * messages tell what became of it, and it goes out again only if it is not there.
   */
  async function deliver(ride: Id, body: string, typed: boolean, current: () => boolean): Promise<void> {
    if (doubtful?.ride === ride && doubtful.body === body) {
      if (await findIt(ride, current)) return;
    } else {
      doubtful = {ride, body, typed, before: new Set(shell.chatMessages.map(({id}) => id))};
    }
    try {
      const read = (answer: unknown) => messagesFrom([answer])?.find(({ride_id}) => ride_id === ride) ?? null;
      const message = await ask('POST', pathOf(ride), {body: {body}, limit: CHANGE_LIMIT, read});
      if (current()) keepMessages([message]);
    } catch (failure) {
      if (isRefusal(failure)) doubtful = null;
      if (!doubtful || !(await findIt(ride, current).catch(() => false))) throw failure;
    }
  }

  // The dialog

  function open({id: ride}: RideRecord): void {
    setPassengerChatUnread(false);
    const session = passengerSession();
    const current = () => tools.currentRide?.id === ride && session();
    const holder = modal(`
      <form class="chat">
        <header class="dialog-head"><h2>Чат с шофьора</h2><button class="icon-btn icon-flat" type="button" id="chat-close" aria-label="Затвори чата">${icon('x')}</button></header>
        <div class="chat-talk">
          <div class="chat-state"><p class="note" id="chat-status" role="status"></p><button class="btn btn-quiet" type="button" id="chat-retry" hidden>Опитай отново</button></div>
          <div class="chat-box" id="chat-box" role="log" tabindex="0" data-i18n-skip></div>
        </div>
        <div class="chat-quick">${QUICK_REPLIES.map(reply => `<button class="chip" type="button" value="${esc(reply)}">${esc(reply)}</button>`).join('')}</div>
        <div class="chat-write"><div class="field"><input id="chat-input" maxlength="300" autocomplete="off" enterkeyhint="send" aria-label="Съобщение до шофьора" placeholder="Съобщение…"></div><button class="btn btn-main" id="chat-send">Изпрати</button></div>
      </form>`);
    const form = holder.querySelector('form');
    const box = element('chat-box');
    const status = element('chat-status');
    const retry = element('chat-retry');
    const field = element<HTMLInputElement>('chat-input');
    const sendButton = element<HTMLButtonElement>('chat-send');
    const replies = $$<HTMLButtonElement>('.chat-quick > button');
    const isOpen = () => form?.isConnected === true;
    let sending = false;

    /** A failure stands as a plain red line, or in a card with the button that tries again. */
    function say(words: string, failed: '' | 'failed' | 'retry' = ''): void {
      const again = failed === 'retry';
      status.textContent = words;
      status.classList.toggle('note-error', failed === 'failed');
      status.parentElement?.classList.toggle('alert', again);
      retry.hidden = !again;
    }

    function enable(on: boolean): void {
      for (const button of [...replies, sendButton]) button.disabled = !on;
    }

    async function load(): Promise<void> {
      say('Зареждане на съобщенията…');
      try {
        const messages = await fetchMessages(ride);
        if (!current() || !isOpen()) return;
        keepMessages(messages);
        paint();
        say('');
        enable(true);
        field.disabled = false;
        if (arrived()) doubtful = null;
        if (doubtful?.ride === ride && doubtful.typed) field.value = doubtful.body;
      } catch (failure) {
        if (!current() || !isOpen()) return;
        say(messageOf(failure) || 'Съобщенията не са заредени.', 'retry');
      }
    }

    async function send(body: string, typed: boolean): Promise<void> {
      if (!body.trim() || sending || !current()) return;
      sending = true;
      const focused = document.activeElement;
      enable(false);
      field.readOnly = true; // a disabled field would take the keyboard away
      const slow = setTimeout(() => say('Връзката е бавна. Изпращаме…'), UNNOTICED);
      try {
        await deliver(ride, body, typed, current);
        doubtful = null;
        if (!isOpen()) return;
        paint();
        if (typed) field.value = '';
        say('');
      } catch (failure) {
        if (!current()) return;
        if (isOpen()) say(messageOf(failure), 'failed');
        else toast(messageOf(failure), 'error');
      } finally {
        clearTimeout(slow);
        sending = false;
        enable(true);
        field.readOnly = false;
        if (isOpen() && document.activeElement === document.body) (focused as HTMLElement | null)?.focus();
      }
    }

    function paint(): boolean {
      if (isOpen()) paintMessages(box);
      return isOpen();
    }

    element('chat-close').addEventListener('click', closeModal);
    retry.addEventListener('click', () => void load());
    for (const reply of replies) reply.addEventListener('click', () => void send(reply.value, false));
    sendButton.addEventListener('pointerdown', event => event.preventDefault()); // the field keeps the keyboard
    form?.addEventListener('submit', event => {
      event.preventDefault();
      void send(field.value, true);
    });

    new ResizeObserver(() => toEnd(box)).observe(box); // a keyboard that opens leaves the last words in sight
    shell.chatRefresh = paint;
    new MutationObserver((_, observer) => {
      if (isOpen()) return;
      observer.disconnect();
      if (shell.chatRefresh === paint) shell.chatRefresh = null;
    }).observe(holder, {childList: true});

    enable(false);
    field.disabled = true;
    if (shell.chatMessages.length > 0) paint();
    void load();
  }

  /** Puts in what is new and leaves the rest alone, so that only that is read aloud. */
  function paintMessages(box: HTMLElement): void {
    const {chatMessages: messages} = shell;
    if (messages.length === 0) {
      box.innerHTML = `<p class="chat-none">${esc(passengerText('Пиши на шофьора — вижда съобщенията в приложението си.'))}</p>`;
      return;
    }
    box.querySelector('.chat-none')?.remove();
    if (!box.firstChild) box.append(...messages.map(bubble));
    messages.forEach((message, at) => {
      const there = box.children[at] as HTMLElement | undefined;
      if (there?.dataset['message'] === String(message.id)) return;
      box.insertBefore(bubble(message), there ?? null);
    });
    toEnd(box);
  }

  function bubble({id, sender_role: role, body}: ChatMessage): HTMLElement {
    const said = document.createElement('p');
    said.className = role === 'passenger' ? 'chat-said chat-own' : 'chat-said';
    said.dataset['message'] = String(id);
    const speaker = SPEAKER[role];
    said.innerHTML = `${speaker ? `<span class="spoken">${esc(passengerText(speaker))}: </span>` : ''}${esc(body)}`;
    return said;
  }

  return {open, catchUp};
}

function toEnd(box: HTMLElement): void {
  box.scrollTop = box.scrollHeight;
}

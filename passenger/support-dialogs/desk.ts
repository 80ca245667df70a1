import {clockText} from '../../shared/clock-text.ts';
import {whenReconnected} from '../../shared/connection.ts';
import {inTime, LOST} from '../../shared/in-time.ts';
import {icon} from '../../shared/lib/page.ts';
import {requestUUID} from '../../shared/native-ride-updates/request-uuid.ts';
import {page} from '../../shared/page-scope.ts';
import type {Id, Instant, LiveEvent, TicketReply, TicketRequest, TicketStatus} from '../../shared/records.ts';
import type {SupportOptions} from '../support/support.ts';
import {createRequestIds} from './request-ids.ts';

export const TICKETS = '/api/support/tickets';

const LIMIT = {read: 12_000, change: 20_000}; // ms
const UNCONFIRMED = 'Получаването не е потвърдено. Повтори със същия текст.';

/** What a ticket needs of its ride. */
export interface SupportRide {
  id: Id;
  ride_number?: number | string | null | undefined;
}

/** One dialog of the team's, from its opening until anything takes its place. */
export interface View {
  /** Still in front of the passenger for whom it was opened. Nothing is written to one that is not. */
  alive(): boolean;
  part<E extends HTMLElement = HTMLElement>(id: string): E;
  /** Shows what went wrong, and the button that tries again where there is one; nothing hides both. */
  alert(message: string, retry?: boolean): void;
}

interface Frame {
  title: string;
  /** Leads back to all tickets. */
  back?: boolean;
  body: string;
  /** Reads again what it shows. */
  refresh?: () => void;
  /** The ticket whose news it shows; without one, the news of all. */
  about?: Id;
}

type Answer = {ticket?: {id?: unknown}; message_id?: unknown};

/** Something that the server must store once, however often it is sent. */
interface Submission {
  /** Where it is written: only one at a time is sent from there. */
  draft: string;
  /** Equal content has an equal key, and so the same request id, until the server has confirmed it. */
  key: string;
  /** The id outlives the page: the same content may be sent again after a reload. */
  lasting?: boolean;
  path: string;
  body(requestId: string): TicketRequest | TicketReply;
  /** The id under which the server stored it; nothing when the answer does not tell. */
  confirmed(answer: Answer): unknown;
  unconfirmed?: string;
}

interface Sender {
  view: View;
  /** Called before and after. */
  busy(now: boolean): void;
  stored(id: Id): void;
}

export type SupportDesk = ReturnType<typeof createDesk>;

/** The dialogs lead to each other. */
export interface SupportPages {
  openList(page?: number): void;
  openTicket(id: Id): void;
  compose(ride?: SupportRide | null): void;
}

export type DeskOptions = SupportOptions & {STATUS: Record<TicketStatus, string>};

export const isId = (value: unknown): value is Id =>
  (typeof value === 'string' && value !== '') || (typeof value === 'number' && Number.isFinite(value));

/** What all dialogs of the team share: the frame, the drafts, and the way to the server. */
export function createDesk({api, modal, closeModal, esc, getUserId, uuid = requestUUID, STATUS}: DeskOptions) {
  let generation = 0;
  let present: (Pick<Frame, 'refresh' | 'about'> & {view: View}) | null = null;
  const drafts = new Map<string, string>();
  const requestIds = createRequestIds(uuid);
  /** By draft. */
  const onTheWay = new Map<string, Promise<Id>>();
  const days = new Map<string, Intl.DateTimeFormat>();

  function begin({title, back = false, body, refresh, about}: Frame): View {
    const follows = present?.view.alive() === true;
    const mine = ++generation;
    const owner = getUserId();
    const holder = modal(`
      <section class="support chat">
        <header class="support-head">
          ${back ? `<button class="btn btn-text btn-small" type="button" id="support-back">${icon('arrow-left')}<span>Всички сигнали</span></button>` : ''}
          <h3>${esc(title)}</h3>
          <button class="icon-btn icon-flat" type="button" id="support-close" aria-label="Затвори поддръжката">${icon('x')}</button>
        </header>
        ${body}
      </section>`);
    const dialog = holder.querySelector('dialog');
    if (follows) settle(dialog);

    const part = <E extends HTMLElement>(id: string) => dialog?.querySelector<E>(`#${id}`) as E;
    const view: View = {
      alive: () => mine === generation && getUserId() === owner && dialog?.isConnected === true && dialog.open,
      part,
      alert(message, retry = false) {
        const line = part('support-error');
        line.textContent = message;
        line.hidden = !message;
        const again = part('support-retry');
        if (again) again.hidden = !retry;
        if (line.parentElement?.matches('.alert')) line.parentElement.hidden = !message;
      },
    };
    present = {view, refresh, about};
    part('support-close').addEventListener('click', close);
    return view;
  }

  /** One page follows another in a dialog that seems to stay, so the new one does not come in from the edge again. */
  function settle(dialog: HTMLElement | null): void {
    for (const entry of dialog?.getAnimations?.({subtree: true}) ?? []) {
      if (entry instanceof CSSTransition) entry.finish();
    }
  }

  function close(): void {
    generation++;
    present = null;
    closeModal();
  }

  /** After a failure the same content goes out under the same request id. */
  async function submit({key, lasting, path, body, confirmed, unconfirmed = UNCONFIRMED}: Submission): Promise<Id> {
    const requestId = requestIds.of(key, lasting);
    const id = confirmed(Object(await inTime(api.post(path, body(requestId)), LIMIT.change)));
    if (!isId(id)) throw new Error(unconfirmed);
    requestIds.confirmed(key);
    return id;
  }

  function send(sender: Sender, submission: Submission): void {
    const {draft} = submission;
    const work = submit(submission).finally(() => onTheWay.delete(draft));
    onTheWay.set(draft, work);
    void follow(sender, work);
  }

  async function follow({view, busy, stored}: Sender, work: Promise<Id>): Promise<void> {
    busy(true);
    view.alert('');
    try {
      const id = await work;
      if (!view.alive()) refresh(); // what took its place may show it
      stored(id);
    } catch (failure) {
      if (view.alive()) view.alert(messageOf(failure));
    } finally {
      if (view.alive()) busy(false);
    }
  }

  function refresh(): void {
    if (present?.view.alive()) present.refresh?.();
  }
  whenReconnected(refresh); // there may have been news meanwhile

  return {
    STATUS,
    esc,
    begin,
    close,
    send,
    /** The passenger may come back while the words are still on their way: they are not to be sent again. */
    resume(sender: Sender, draft: string): void {
      const work = onTheWay.get(draft);
      if (work) void follow(sender, work);
    },
    /** Of the passenger who is signed in: what is kept for one is never shown to another. */
    keyOf: (kind: string, target: Id | null, text = '') => [kind, getUserId(), target ?? '', text].join('|'),

    read: (path: string) => inTime(api.get(path), LIMIT.read),

    /** Keeps what is being written for as long as the page lives, until it is sent. */
    draft(field: HTMLTextAreaElement, key: string): void {
      field.value = drafts.get(key) ?? '';
      field.addEventListener('input', () => void drafts.set(key, field.value));
    },
    forgetDraft: (key: string) => void drafts.delete(key),

    time(instant: Instant | undefined): string {
      const date = new Date(instant ?? '');
      if (Number.isNaN(date.getTime())) return '';
      const locale = page.OstrelPassengerLocale?.language === 'en' ? 'en-GB' : 'bg-BG';
      const day =
        days.get(locale) ?? new Intl.DateTimeFormat(locale, {timeZone: 'Europe/Sofia', day: 'numeric', month: 'short'});
      days.set(locale, day);
      return `${day.format(date)}, ${clockText(date)}`;
    },

    onUpdate(message: LiveEvent): void {
      if (message.type !== 'support_update') return;
      const about = present?.about ?? message.ticket_id;
      if (String(about) === String(message.ticket_id)) refresh(); // through markup every id has become a text
    },

    invalidate(): void {
      const open = present?.view.part('support-close')?.isConnected;
      generation++;
      present = null;
      drafts.clear();
      requestIds.clear();
      onTheWay.clear();
      if (open) closeModal({instant: true});
    },
  };
}

/** For the time of a request; whoever pressed the button finds it again afterwards. */
export function disabling(button: HTMLButtonElement, field?: HTMLTextAreaElement): (busy: boolean) => void {
  let left = false;
  return busy => {
    const focused = document.activeElement;
    if (busy) left = focused === button || focused === field;
    button.disabled = busy;
    button.ariaBusy = String(busy);
    if (field) field.disabled = busy;
    if (!busy && left) button.focus({preventScroll: true});
  };
}

export const messageOf = (failure: unknown): string => (failure instanceof Error ? failure.message : LOST);

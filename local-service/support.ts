/*
 * Keeps support conversations in memory and serves them to the passengers who own them. A posted
 * ticket is stored with its first message, and a timer later adds an automatic answer, moves the
 * ticket to review and sends a live event. Ids that clients give to their posts are remembered
 * with what was stored, so a repeat gets the earlier result. Closing cancels the answers that are
 * still waiting.
 */
import {randomUUID} from 'node:crypto';
import type {FastifyInstance} from 'fastify';
import type {TicketDetail, TicketMessage, TicketPage, TicketStatus} from '../shared/records.ts';
import type {RideClock} from './clock.ts';
import {Fields} from './fields.ts';
import type {PassengerAccount} from './identity/accounts.ts';
import type {Sessions} from './identity/sessions.ts';
import type {LiveEvents} from './live-events.ts';
import {Refusal} from './refusal.ts';
import type {RideDesk} from './rides/desk.ts';

const REPLY_AFTER = 6; // s of ride time
const RECEIVED = 'Получихме сигнала ти. Преглеждаме го и ще ти отговорим тук.';
const DELETION_RECEIVED =
  'Получихме заявката ти за изтриване на акаунта. Ще ти пишем тук, когато я обработим; дотогава можеш да я оттеглиш.';

interface Ticket {
  id: string;
  owner: PassengerAccount;
  rideId: string | null;
  rideNumber: number | null;
  status: TicketStatus;
  updatedAt: string;
  messages: TicketMessage[];
}

/** Tickets, and a team that answers the first message of each. */
export class Support {
  readonly #live: LiveEvents;
  readonly #clock: RideClock;
  /**
   * Newest first by opening, as `open` adds at the front; a later message doesn't move a ticket.
   */
  readonly #tickets: Ticket[] = [];
  /** What was stored for a client's request id, so that a repeated request stores nothing twice. */
  readonly #stored = new Map<string, string>();
  /**
   * Answers still waiting. A timer leaves the set when it fires, so `close` meets only pending
   * ones.
   */
  readonly #timers = new Set<NodeJS.Timeout>();

  constructor(live: LiveEvents, clock: RideClock) {
    this.#live = live;
    this.#clock = clock;
  }

  /**
   * Schedules no answer; the route that posts tickets does that. The empty time is filled at once
   * by the first `#write`.
   */
  open(owner: PassengerAccount, message: string, ride: {id: string; ride_number: number} | null): Ticket {
    const ticket: Ticket = {
      id: `t_${randomUUID()}`,
      owner,
      rideId: ride?.id ?? null,
      rideNumber: ride?.ride_number ?? null,
      status: 'new',
      updatedAt: '',
      messages: [],
    };
    this.#tickets.unshift(ticket);
    this.#write(ticket, 'passenger', message);
    return ticket;
  }

  /**
   * Searches the tickets of all owners, unlike `find` in the routes.
   */
  byId(id: string): Ticket | undefined {
    return this.#tickets.find(ticket => ticket.id === id);
  }

  /**
   * The event carries only the ticket's id, so it goes last, when the status and message that a
   * client would fetch are already stored.
   */
  answer(ticket: Ticket, message: string, status: TicketStatus): void {
    ticket.status = status;
    this.#write(ticket, 'support', message);
    this.#live.toPassenger(ticket.owner.id, {type: 'support_update', ticket_id: ticket.id});
  }

  register(server: FastifyInstance, sessions: Sessions, desk: RideDesk): void {
    const base = '/api/support/tickets';
    // Another passenger's ticket gets the same 404 as a missing one, so the answer doesn't reveal
    // that it exists. Owners are compared as objects, so a session has to yield the same account
    // object that opened the ticket.
    const find = (owner: PassengerAccount, id: string) => {
      const ticket = this.#tickets.find(one => one.id === id && one.owner === owner);
      if (!ticket) throw new Refusal(404, 'Сигналът не е намерен.');
      return ticket;
    };

    server.get(base, async (request): Promise<TicketPage> => {
      const owner = sessions.require(request);
      const query = new Fields(request.query);
      // A missing, zero or non-numeric size becomes 20, -3 becomes 1 and 500 becomes 50.
      const size = Math.min(50, Math.max(1, Number(query.text('page_size')) || 20));
      const own = this.#tickets.filter(ticket => ticket.owner === owner);
      // A page past the end falls back to the last one: with 45 tickets and a size of 20, page 9
      // becomes page 3 and holds the last five. No tickets still count as one page, so the slice
      // never starts below zero.
      const page = Math.min(Math.max(1, Number(query.text('page')) || 1), Math.max(1, Math.ceil(own.length / size)));
      // The message is the one that opened the ticket, while the time is that of the latest
      // message.
      const items = own.slice((page - 1) * size, page * size).map(ticket => ({
        id: ticket.id,
        ride_number: ticket.rideNumber,
        status: ticket.status,
        updated_at: ticket.updatedAt,
        message: ticket.messages[0]?.message ?? '',
      }));
      return {items, page, total: own.length};
    });

    server.post(base, async request => {
      const owner = sessions.require(request);
      const body = new Fields(request.body);
      const requestId = body.text('client_request_id');
      const key = `${owner.id} ${requestId}`;
      // Looked up before the message is checked, so a repeat opens no second ticket and schedules
      // no second answer. An empty id skips the lookup, and such posts are each taken as new.
      const known = requestId && this.#stored.get(key);
      if (known) return {ticket: {id: known}};
      const message = body.text('message', 2000);
      if (message.length < 5) throw new Refusal(422, 'Опиши случая с между 5 и 2000 символа.');
      const rideId = body.text('ride_id');
      // The ride is looked up before the ticket is stored, so a lookup that throws leaves no
      // ticket behind.
      const ticket = this.open(owner, message, rideId ? desk.find(owner, rideId).record : null);
      this.#stored.set(key, ticket.id);
      // Words may stand in between, as in „изтриване на моя акаунт“. The match chooses only the
      // text of the answer; status and delay are the same.
      const confirmation = /изтриване на .*акаунт/.test(message) ? DELETION_RECEIVED : RECEIVED;
      this.#later(() => this.answer(ticket, confirmation, 'in_review'));
      return {ticket: {id: ticket.id}};
    });

    server.get(`${base}/:id`, async (request): Promise<TicketDetail> => {
      const ticket = find(sessions.require(request), new Fields(request.params).text('id'));
      return {
        ticket: {
          id: ticket.id,
          status: ticket.status,
          ride_id: ticket.rideId,
          ride_number: ticket.rideNumber,
          legacy_resolution_unverified: false,
          actions: [],
        },
        messages: ticket.messages,
      };
    });

    server.post(`${base}/:id/messages`, async request => {
      const owner = sessions.require(request);
      const ticket = find(owner, new Fields(request.params).text('id'));
      const body = new Fields(request.body);
      const messageId = body.text('client_message_id');
      // With the ticket in the key, the same message id in another ticket counts as a new message.
      const key = `${owner.id} ${ticket.id} ${messageId}`;
      const known = messageId && this.#stored.get(key);
      if (known) return {message_id: known};
      // Comes after the lookup, so repeating a message that was stored before the ticket was
      // resolved still returns its id and not 409.
      if (ticket.status === 'resolved') throw new Refusal(409, 'Разговорът е приключен.');
      const message = body.text('message', 4000);
      if (!message) throw new Refusal(422, 'Въведи съобщение до 4000 символа.');
      // Leaves the status as it is and schedules no answer.
      const id = this.#write(ticket, 'passenger', message);
      this.#stored.set(key, id);
      return {message_id: id};
    });
  }

  /**
   * A ticket whose answer is cancelled here keeps its status. Timers left running would also hold
   * the Node process open until they fire.
   */
  close(): void {
    for (const timer of this.#timers) clearTimeout(timer);
  }

  /**
   * The message takes its time from the ticket, so both always show the same instant. The returned
   * id is what the message route remembers for repeats.
   */
  #write(ticket: Ticket, author_type: 'passenger' | 'support', message: string): string {
    const id = `s_${randomUUID()}`;
    ticket.updatedAt = new Date().toISOString();
    const author_name = author_type === 'support' ? 'Поддръжка' : ticket.owner.first_name;
    ticket.messages.push({id, visibility: 'public', author_type, author_name, created_at: ticket.updatedAt, message});
    return id;
  }

  /**
   * The clock turns seconds of ride time into real ones, and setTimeout needs milliseconds: if it
   * makes 0.6 of 6, the wait is 600 ms.
   */
  #later(work: () => void): void {
    const timer = setTimeout(() => {
      this.#timers.delete(timer);
      work();
    }, this.#clock.real(REPLY_AFTER) * 1000);
    this.#timers.add(timer);
  }
}

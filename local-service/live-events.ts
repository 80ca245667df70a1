/*
 * Keeps the open WebSockets of signed-in passengers and passes events to them, by ride or by
 * account. A socket enters with a session token, asks for rides by message and leaves the list
 * when it closes. Both ways of sending go through one private method, which also remembers the
 * newest delivered event for `repeat`.
 */
import {randomUUID} from 'node:crypto';
import type {FastifyInstance} from 'fastify';
import type {WebSocket} from 'ws';
import type {LiveEvent} from '../shared/records.ts';
import {Fields} from './fields.ts';
import type {Session, Sessions} from './identity/sessions.ts';

/**
 * The WebSocket protocol leaves the codes 4000 to 4999 to applications.
 */
const TOKEN_REFUSED = 4001;

interface Listener {
  session: Session;
  rides: Set<string>;
}

/** The sockets of signed-in passengers. Events of a ride reach only those that asked for that ride. */
export class LiveEvents {
  readonly #listeners = new Map<WebSocket, Listener>();
  #last: {event: LiveEvent; sockets: WebSocket[]} | null = null;

  /** `owns` tells whether a passenger may follow a ride. */
  register(server: FastifyInstance, sessions: Sessions, owns: (accountId: string, rideId: string) => boolean): void {
    server.get('/ws', {websocket: true}, (socket, request) => {
      const session = sessions.find(new Fields(request.query).text('token'));
      if (!session) return socket.close(TOKEN_REFUSED, 'token');
      const listener: Listener = {session, rides: new Set()};
      this.#listeners.set(socket, listener);
      socket.on('close', () => this.#listeners.delete(socket));
      // In Node an `error` event without a listener is thrown and would end the process.
      socket.on('error', () => socket.terminate());
      socket.on('message', data => {
        const {type, rideId} = read(String(data));
        if (type === 'unsubscribe_ride') listener.rides.delete(rideId);
        // Ownership is checked here only, not again for each event. A refused request gets no
        // answer.
        if (type === 'subscribe_ride' && owns(session.accountId, rideId)) listener.rides.add(rideId);
      });
    });
  }

  toRide(rideId: string, event: LiveEvent): void {
    this.#send(event, ({rides}) => rides.has(rideId));
  }

  toPassenger(accountId: string, event: LiveEvent): void {
    this.#send(event, ({session}) => session.accountId === accountId);
  }

  followed(rideId: string): boolean {
    return [...this.#listeners.values()].some(({rides}) => rides.has(rideId));
  }

  /** Sends the newest event once more under the same id. */
  repeat(): void {
    if (!this.#last) return;
    for (const socket of this.#last.sockets) socket.send(JSON.stringify(this.#last.event));
  }

  /**
   * Compares the session object itself, so other sessions of the same account stay connected.
   */
  endSession(session: Session): void {
    for (const [socket, listener] of this.#listeners) if (listener.session === session) socket.close(TOKEN_REFUSED);
  }

  closeAll(code: number): void {
    for (const socket of this.#listeners.keys()) socket.close(code);
  }

  #send(event: LiveEvent, wanted: (listener: Listener) => boolean): void {
    // The event is spread last, so an `event_id` of its own would win over the new one.
    const marked = {event_id: randomUUID(), ...event};
    const sockets = [...this.#listeners].filter(([, listener]) => wanted(listener)).map(([socket]) => socket);
    for (const socket of sockets) socket.send(JSON.stringify(marked));
    // An event that reached nobody does not replace the last one, so `repeat` always has receivers
    // on record.
    if (sockets.length > 0) this.#last = {event: marked, sockets};
  }
}

/** Nothing that a client sends may throw here: nobody would catch it, and the service would end. */
function read(text: string): {type: string; rideId: string} {
  try {
    const message = new Fields(JSON.parse(text));
    return {type: message.text('type'), rideId: message.text('ride_id')};
  } catch {
    return {type: '', rideId: ''};
  }
}

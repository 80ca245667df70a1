import type {ChatMessage} from '../../../shared/records.ts';
import {element, toast} from '../../page/library.ts';
import {fitted} from '../answers.ts';
import {shell} from '../state.ts';
import {currentRide} from './known-rides.ts';

/* What is said between passenger and driver, also while nobody looks at it. The dialog is in `ride-extras`. */

const MESSAGE = {id: 'id', ride_id: 'id', sender_role: 'string', body: 'string', created_at: 'string'} as const;

function messageFrom(value: unknown): ChatMessage | null {
  const message = fitted(value, MESSAGE) as Partial<ChatMessage> | undefined;
  const {id, ride_id, sender_role, body, created_at = ''} = message ?? {};
  if (id === undefined || ride_id === undefined || !sender_role || !body) return null;
  return {id, ride_id, sender_role, body, created_at};
}

export function messagesFrom(value: unknown): ChatMessage[] | null {
  return Array.isArray(value) ? value.map(messageFrom).filter(message => message !== null) : null;
}

/** Adds to the current ride's messages what is not known yet, and answers that. Those of other rides enter nowhere. */
export function keepMessages(messages: ChatMessage[]): ChatMessage[] {
  const ride = currentRide?.id;
  const held = new Map(shell.chatMessages.filter(({ride_id}) => ride_id === ride).map(one => [one.id, one]));
  const fresh = messages.filter(({id, ride_id}) => ride_id === ride && !held.has(id));
  for (const message of fresh) held.set(message.id, message);
  shell.chatMessages = [...held.values()].sort(({created_at: a}, {created_at: b}) => Number(a > b) - Number(a < b));
  return fresh;
}

export function onChatMessage(value: unknown): void {
  const message = messageFrom(value);
  if (!message || keepMessages([message]).length === 0 || shell.chatRefresh?.()) return;
  if (message.sender_role === 'driver') announce(message);
}

/** Tells a passenger who is not reading the chat. */
export function announce({body}: ChatMessage): void {
  setPassengerChatUnread(true);
  toast(`Шофьорът: ${body}`, 'success');
  // browsers complain about a page that vibrates before it was touched
  if (navigator.userActivation?.hasBeenActive !== false) navigator.vibrate?.(200);
}

/** Marks the ways into the chat when the driver has written and the passenger has not looked. */
export function setPassengerChatUnread(unread: boolean): void {
  element('chat-badge').hidden = !unread;
  const button = element('active-driver-chat');
  button.dataset['unread'] = String(unread);
  button.setAttribute('aria-label', unread ? 'Ново съобщение от шофьора' : 'Чат с шофьора');
}

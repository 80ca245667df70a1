import type {ChatMessage} from '../../../shared/records.ts';
import {element} from '../library.ts';

export function openChat(): void {}

export function onChatMessage(_message: ChatMessage): void {}

/** Marks the ways into the chat when the driver has written and the passenger has not looked. */
export function setPassengerChatUnread(unread: boolean): void {
  element('chat-badge').hidden = !unread;
  const button = element('active-driver-chat');
  button.dataset['unread'] = String(unread);
  button.setAttribute('aria-label', unread ? 'Ново съобщение от шофьора' : 'Чат с шофьора');
}

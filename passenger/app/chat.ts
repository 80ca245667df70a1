/*
 * Declares three chat hooks with empty bodies, so calling them changes nothing.
 */
import type {ChatMessage} from '../../shared/records.ts';

export function openChat(): void {}

export function onChatMessage(_message: ChatMessage): void {}

export function setPassengerChatUnread(_unread: boolean): void {}

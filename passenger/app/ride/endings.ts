import type {Id, RideRecord} from '../../../shared/records.ts';
import {toast} from '../../page/library.ts';

/*
 * That a ride was cancelled comes with its record, with a notification, or with both in any order, and often only one of
 * them says why. The passenger reads each thing once.
 */

/** What the passenger has been told of each ride's ending. */
const told = new Map<Id, string[]>();
/** A ride that ends out of sight ends without a word, unless a notification tells of it: its reason waits for that. */
const reasons = new Map<Id, string>();

/** Tells what is new in these words about the cancelling of a ride. */
export function tellEnding(id: Id, words: string[], type: 'error' | '' = ''): void {
  const known = told.get(id) ?? [];
  told.set(id, known);
  const news = [...words, reasons.get(id) ?? ''].filter(text => {
    const bare = text
      .trim()
      .replace(/[.!]+$/, '')
      .toLowerCase();
    if (!bare || known.some(one => one.includes(bare)) || (known.length > 0 && isNoReason(bare))) return false;
    known.push(bare);
    return true;
  });
  if (news.length === 0) return;

  const tell = () => toast(news.join(' — '), type);
  if (!document.hidden) tell();
  else document.addEventListener('visibilitychange', tell, {once: true}); // else it is gone before anybody looks
}

/** A cancelled ride's record came that no screen shows. */
export function learnReason({id, cancel_reason}: RideRecord): void {
  if (!cancel_reason) return;
  if (told.has(id)) tellEnding(id, [cancel_reason]);
  else reasons.set(id, cancel_reason);
}

/** Words such as "Поръчката е отменена", which a passenger who has read any other knows already. */
const isNoReason = (text: string) =>
  text.split(/\s+/).every(word => /^(планираната|поръчк|курс|пътуване|отмен|е$|беше$)/.test(word));

export function forgetEndings(): void {
  told.clear();
  reasons.clear();
}

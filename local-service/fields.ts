import type {BookingPoint} from '../shared/records.ts';
import {Refusal} from './refusal.ts';

/** Reads members of a request's body or query, which can be anything, as the plain values that the service works with. */
export class Fields {
  readonly #members: Record<string, unknown>;

  constructor(value: unknown) {
    this.#members = typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};
  }

  raw(name: string): unknown {
    return this.#members[name];
  }

  has(name: string): boolean {
    return this.#members[name] !== undefined;
  }

  /** Trimmed; anything that is not text counts as empty. */
  text(name: string, longest = 300): string {
    const value = this.#members[name];
    if (typeof value !== 'string') return '';
    const text = value.trim();
    if (text.length > longest) throw new Refusal(400, 'Текстът е твърде дълъг.');
    return text;
  }

  /** As typed: a password keeps its outer blanks. */
  secret(name: string): string {
    const value = this.#members[name];
    return typeof value === 'string' && value.length <= 128 ? value : '';
  }

  number(name: string): number {
    const value = this.#members[name];
    const number = typeof value === 'string' && value !== '' ? Number(value) : value;
    if (typeof number !== 'number' || !Number.isFinite(number)) throw new Refusal(400, 'Заявката е непълна.');
    return number;
  }

  list(name: string): unknown[] {
    const value = this.#members[name];
    return Array.isArray(value) ? value : [];
  }

  point(name: string): BookingPoint {
    return pointFrom(this.#members[name]);
  }
}

const PAGE_SIZE = 20;

/** The page of a list that the query names by `page`, from 1. */
export function pageOf<T>(items: T[], query: Fields): {items: T[]; has_more: boolean} {
  const end = Math.max(1, Math.floor(Number(query.text('page')) || 1)) * PAGE_SIZE;
  return {items: items.slice(end - PAGE_SIZE, end), has_more: items.length > end};
}

export function pointFrom(value: unknown): BookingPoint {
  const fields = new Fields(value);
  const lat = fields.number('lat');
  const lng = fields.number('lng');
  if (Math.abs(lat) > 90 || Math.abs(lng) > 180) throw new Refusal(400, 'Точката не е валидна.');
  // Everything else that a search answered with the point travels on with it.
  return {...(value as object), lat, lng, address: fields.text('address')};
}

import {randomInt} from 'node:crypto';
import type {StepAnswer} from '../../shared/records.ts';
import {Refusal} from '../refusal.ts';

const CODE = {
  life: 300, // s
  resend: 30, // s until another one may be asked for
  attempts: 5,
  delivery: 1500, // ms that an SMS stays queued
};

interface Code {
  digits: string;
  sentAt: number;
  attempts: number;
}

interface CodesOptions {
  /** Stands for the SMS and the e-mail. */
  deliver: (to: string, digits: string) => void;
  /** Answers carry the code, so that the page can show it. */
  shown: boolean;
}

/** One-time codes by phone number or e-mail address; each works once. */
export class Codes {
  readonly #options: CodesOptions;
  readonly #codes = new Map<string, Code>();

  constructor(options: CodesOptions) {
    this.#options = options;
  }

  send(to: string): void {
    const earlier = this.#codes.get(to);
    if (earlier && Date.now() < earlier.sentAt + CODE.resend * 1000) {
      // Starting over within the wait keeps the code that is on its way.
      if (earlier.attempts < CODE.attempts) return;
      throw new Refusal(429, 'Изчакай малко, преди да поискаш нов код.');
    }
    const digits = String(randomInt(1_000_000)).padStart(6, '0');
    this.#codes.set(to, {digits, sentAt: Date.now(), attempts: 0});
    this.#options.deliver(to, digits);
  }

  /** What a verification step says about the code. */
  delivery(to: string): Pick<StepAnswer, 'delivery_status' | 'resend_after_s' | 'expires_in_s' | 'dev_code'> {
    const code = this.#codes.get(to);
    if (!code) return {delivery_status: 'expired', resend_after_s: 0, expires_in_s: 0};
    const age = Date.now() - code.sentAt;
    const left = (seconds: number) => Math.max(0, Math.ceil(seconds - age / 1000));
    const queued = !to.includes('@') && age < CODE.delivery;
    return {
      delivery_status: left(CODE.life) === 0 ? 'expired' : queued ? 'queued' : 'submitted',
      resend_after_s: left(CODE.resend),
      expires_in_s: left(CODE.life),
      ...(this.#options.shown && {dev_code: code.digits}),
    };
  }

  check(to: string, digits: string): void {
    const code = this.#codes.get(to);
    if (!code || Date.now() > code.sentAt + CODE.life * 1000) throw new Refusal(422, 'Кодът изтече. Поискай нов код.');
    if (++code.attempts > CODE.attempts) throw new Refusal(429, 'Твърде много опити. Поискай нов код.');
    if (code.digits !== digits.replace(/\s/g, '')) throw new Refusal(422, 'Кодът не е верен. Опитай отново.');
    this.#codes.delete(to);
  }

  last(to: string): string | null {
    return this.#codes.get(to)?.digits ?? null;
  }
}

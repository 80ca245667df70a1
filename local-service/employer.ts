/*
 * Keeps an employer's monthly ride budget, vouchers and cost centers in memory, and answers
 * signed-in passengers' questions about them. A ride first reserves its estimate; the entry is
 * then charged with the final cost or released. Nothing stores a running total: the budget is
 * summed from the entries at each call, so changing an entry is enough to change what remains. The
 * routes only read, and checking a voucher there does not spend it.
 */
import {randomUUID} from 'node:crypto';
import type {FastifyInstance} from 'fastify';
import type {CorporateBudget, CostCenter, CostCenterPage, VoucherAnswer} from '../shared/records.ts';
import {Fields, pageOf} from './fields.ts';
import type {PassengerAccount} from './identity/accounts.ts';
import type {Sessions} from './identity/sessions.ts';
import {Refusal} from './refusal.ts';

/** An employer that pays for its people's rides, within a monthly limit. */
export class Employer {
  readonly id = `e_${randomUUID()}`;
  readonly name: string;
  readonly centers: CostCenter[];
  readonly #limitMinor: number;
  readonly #vouchers: Set<string>;
  /** By ride: what it holds of the limit, and what it cost in the end. */
  readonly #entries = new Map<string, {month: string; minor: number; charged: boolean}>();

  constructor(name: string, limitMinor: number, vouchers: string[], centers: CostCenter[]) {
    this.name = name;
    this.#limitMinor = limitMinor;
    this.#vouchers = new Set(vouchers);
    this.centers = centers;
  }

  budget(at: Date): CorporateBudget {
    // Entries count in the month of their reservation, and reserved and charged sums both reduce
    // what remains. The result stops at 0 because a charge is not held to the limit: 31,000
    // charged against 30,000 leaves 0, not -1,000.
    const month = monthOf(at);
    const sum = (charged: boolean) =>
      [...this.#entries.values()]
        .filter(entry => entry.month === month && entry.charged === charged)
        .reduce((total, {minor}) => total + minor, 0);
    const charged_minor = sum(true);
    const reserved_minor = sum(false);
    return {
      active: true,
      currency: 'EUR',
      remaining_minor: Math.max(0, this.#limitMinor - charged_minor - reserved_minor),
      month,
      charged_minor,
      reserved_minor,
      unresolved_legacy_count: 0,
    };
  }

  checkVoucher(code: string): void {
    if (!this.#vouchers.has(code)) throw new Refusal(422, 'Ваучерът не е валиден или вече е използван.');
  }

  spendVoucher(code: string): void {
    this.checkVoucher(code);
    this.#vouchers.delete(code);
  }

  checkCenter(id: string, version: number): void {
    const center = this.centers.find(one => one.id === id);
    // An unknown id gives an undefined version, so it is refused in the same way as an outdated
    // one.
    if (center?.version !== version) throw new Refusal(409, 'Отделът е променен. Избери го отново.');
  }

  reserve(rideId: string, minor: number, at: Date): void {
    // The exact remainder is still accepted: with 500 left, 500 passes and 501 is refused. Check
    // and entry run without an await between them, so two requests cannot both claim the same
    // remainder.
    if (minor > (this.budget(at).remaining_minor ?? minor)) {
      throw new Refusal(422, 'Свободният месечен лимит не покрива прогнозната резервация.');
    }
    this.#entries.set(rideId, {month: monthOf(at), minor, charged: false});
  }

  charge(rideId: string, minor: number): void {
    const entry = this.#entries.get(rideId);
    // Keeps the month of the reservation, even when the ride ends in the next one. A ride without
    // an entry is ignored.
    if (entry) Object.assign(entry, {minor, charged: true});
  }

  release(rideId: string): void {
    this.#entries.delete(rideId);
  }
}

/**
 * The Swedish locale gives year-month text such as 2030-02. The zone decides the month: 22:30 UTC
 * on 31 January is already February in Sofia.
 */
const monthOf = (at: Date) =>
  new Intl.DateTimeFormat('sv-SE', {timeZone: 'Europe/Sofia', year: 'numeric', month: '2-digit'}).format(at);

export function registerEmployer(server: FastifyInstance, sessions: Sessions): void {
  const employerOf = (account: PassengerAccount) => {
    if (!account.employer) throw new Refusal(403, 'Нямаш служебна сметка.');
    return account.employer;
  };

  server.get('/api/corporate/budget', async (request): Promise<CorporateBudget> => {
    const at = new Date(new Fields(request.query).text('service_at') || Date.now());
    // Must come before budget, because Intl formatting throws a RangeError on an invalid date.
    if (Number.isNaN(at.getTime())) throw new Refusal(400, 'Часът не е валиден.');
    return employerOf(sessions.require(request)).budget(at);
  });

  server.get(
    '/api/corporate/cost-centers',
    async (request): Promise<CostCenterPage> =>
      pageOf(employerOf(sessions.require(request)).centers, new Fields(request.query)),
  );

  server.post('/api/corporate/vouchers/validate', async (request): Promise<VoucherAnswer> => {
    // Vouchers are compared exactly, so lower-case input is raised first. The answer for
    // TQ-PLOVDIV-1 carries just IV-1.
    const code = new Fields(request.body).text('code').toUpperCase();
    employerOf(sessions.require(request)).checkVoucher(code);
    return {code_suffix: code.slice(-4)};
  });
}

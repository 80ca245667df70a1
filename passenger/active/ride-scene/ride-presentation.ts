import {unit} from '../../../shared/clamp.ts';
import type {RideRecord} from '../../../shared/records.ts';
import type {RidePresentationSample} from '../vehicle/boarding-figure.ts';

const LASTS = {arrival: 1200, boarding: 1800}; // ms
const DRIVES_OFF = 2; // m/s; nobody boards a car that moves

const RANKS = new Map<string, number>([
  ['searching', 0],
  ['assigned', 1],
  ['waiting', 2],
  ['in_progress', 3],
  ['completed', 4],
  ['cancelled', 4],
  ['failed', 4],
]);

interface Conditions {
  visible?: boolean;
  reducedMotion?: boolean;
}

interface Baseline {
  id: string;
  driver: string | null;
  status: string;
  version: number | null;
}

const finite = (value: unknown) => (Number.isFinite(value) ? (value as number) : null);

/** Some servers number their records: 7 and "7" are the same. */
function identity(id: unknown): string | null {
  return typeof id === 'string' ? id.trim() || null : (finite(id)?.toString() ?? null);
}

/** Turns two steps of a ride, the taxi's arrival and its departure, into short moments that the car's layer samples. */
export class PassengerRidePresentation {
  #baseline: Baseline | null = null;
  #running: {kind: 'arrival' | 'boarding'; start: number; last: number} | null = null;

  /** `now` is the page's monotonic clock, ms. */
  setRide(
    ride: (Partial<Omit<RideRecord, 'status'>> & {status?: string}) | null,
    now: number,
    {visible = true, reducedMotion = false}: Conditions = {},
  ): RidePresentationSample {
    const seen = visible && !reducedMotion && Number.isFinite(now);
    if (!seen) this.stop();
    const id = identity(ride?.id);
    const driver = identity(ride?.driver?.id) ?? identity(ride?.driver_id);
    const status = ride?.status;
    if (id === null || typeof status !== 'string') {
      this.stop();
      this.#baseline = null;
      return idle();
    }

    const version = finite(ride?.version);
    const before = this.#baseline?.id === id && this.#baseline.driver === driver ? this.#baseline : null;
    if (before) {
      const old = version !== null && before.version !== null && version <= before.version;
      const backwards = (RANKS.get(status) ?? Infinity) < (RANKS.get(before.status) ?? -Infinity);
      if (old || backwards) return this.sample(now);
    }
    this.#baseline = {id, driver, status, version: version ?? before?.version ?? null};
    if (before?.status !== status) this.stop();
    if (!before || driver === null || !seen) return idle();

    const step = `${before.status} ${status}`;
    const kind = step === 'assigned waiting' ? 'arrival' : step === 'waiting in_progress' ? 'boarding' : null;
    if (kind) this.#running = {kind, start: now, last: now};
    return this.sample(now);
  }

  /** `speed` in metres per second. */
  sample(
    now: number,
    {speed = 0, visible = true, reducedMotion = false}: Conditions & {speed?: number} = {},
  ): RidePresentationSample {
    const running = this.#running;
    if (!running) return idle();
    const left = running.kind === 'boarding' && Number.isFinite(speed) && speed > DRIVES_OFF;
    if (!visible || reducedMotion || !Number.isFinite(now) || left) this.stop();
    running.last = Math.max(running.last, now); // a late frame never runs it backwards
    const progress = unit((running.last - running.start) / LASTS[running.kind]);
    if (progress === 1) this.stop();
    return this.#running ? {kind: running.kind, progress, active: true} : idle();
  }

  stop(): void {
    this.#running = null;
  }
}

const idle = (): RidePresentationSample => ({kind: null, progress: 0, active: false});

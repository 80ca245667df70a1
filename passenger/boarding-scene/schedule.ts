/** ms that the page may stand still after one step of the set-up. */
const WATCHDOG_MS = 100;
/** A step that ran no longer than this is not to blame for a late frame. */
const STEP_BUDGET = 30;

/** What a step of the set-up waits for, beside the next frame. */
export type Pause = Promise<unknown> | undefined;

export class TooSlow extends Error {
  constructor() {
    super('Boarding set-up exceeded the frame budget');
  }
}

interface ScheduleOptions {
  /** The set-up waits as long as this answers true. */
  gate?: () => boolean;
  /** Also two late frames in a row end the set-up, whoever caused them. */
  stalls?: boolean;
}

const now = () => performance.now();

/**
 * Weaves the steps of a set-up between the page's frames, one for each, right after a frame was shown, and ends it when
 * the page suffers.
 */
export class Schedule {
  #gate: (() => boolean) | null;
  readonly #stalls: boolean;
  readonly #live = typeof requestAnimationFrame === 'function' && typeof document !== 'undefined';
  #stopped = false;
  #failed = false;
  #frameAt: number | null = null;
  #strikes = 0;
  /** Counts how often the page was put away, for no frame comes while it is. */
  #absences = 0;

  constructor({gate, stalls = false}: ScheduleOptions = {}) {
    this.#gate = gate ?? null;
    this.#stalls = stalls;
    if (this.#live) document.addEventListener('visibilitychange', this.#noteAbsence);
  }

  readonly #noteAbsence = () => {
    if (document.hidden) this.#absences++;
  };

  /** The passenger waits for the stage, so the rest is built whatever else moves. */
  openGate(): void {
    this.#gate = null;
  }

  stop(): void {
    this.#stopped = true;
    if (this.#live) document.removeEventListener('visibilitychange', this.#noteAbsence);
  }

  /** Runs the steps to their end, the first one at once. Fails with a step's error, as too slow, or when stopped. */
  async run<Result>(steps: Generator<Pause, Result, void>): Promise<Result> {
    try {
      for (;;) {
        const started = now();
        const {done, value} = steps.next();
        this.#observe(now() - started);
        if (done) return value;
        await value;
        this.#check();
        if (this.#live) await this.#slot();
      }
    } finally {
      steps.return(undefined as never); // lets an abandoned step give back what it holds
    }
  }

  #check(): void {
    if (this.#failed) throw new TooSlow();
    if (this.#stopped) throw new Error('Boarding set-up stopped');
  }

  #slot(): Promise<void> {
    return new Promise((resolve, reject) => {
      const frame = (time: number) => {
        try {
          this.#check();
        } catch (reason) {
          reject(reason);
          return;
        }
        if (this.#gate?.()) {
          requestAnimationFrame(frame);
          return;
        }
        this.#frameAt = time;
        setTimeout(resolve); // the frame is shown first
      };
      requestAnimationFrame(frame);
    });
  }

  #observe(took: number): void {
    const since = this.#frameAt;
    if (!this.#live || since === null || this.#stopped) return;
    const absences = this.#absences;
    requestAnimationFrame(time => {
      if (this.#stopped || document.hidden || absences !== this.#absences) return;
      if (time - since <= WATCHDOG_MS) this.#strikes = 0;
      else if (took >= STEP_BUDGET || (this.#stalls && ++this.#strikes === 2)) this.#failed = true;
    });
  }
}

export interface Timers {
  schedule(work: () => void, ms: number): unknown;
  cancel(handle: unknown): void;
}

export const PAGE_TIMERS: Timers = {
  schedule: (work, ms) => setTimeout(work, ms),
  cancel: handle => clearTimeout(handle as ReturnType<typeof setTimeout>),
};

interface AttemptsOptions extends Partial<Timers> {
  /** Whom an outcome belongs to; it counts only while this stays the same. */
  owner?(): unknown;
  /** ms that an attempt may take. */
  limit?: number;
  /** What a passenger reads after that. */
  late?: string;
}

export interface Attempt {
  readonly signal: AbortSignal;
  /** Whether the outcome still counts: neither cancelled nor overtaken, and for the owner it began with. */
  stands(): boolean;
  /** Settles with the work, and fails as soon as it is cancelled or late. */
  wait<Answer>(work: () => Promise<Answer>): Promise<Answer>;
  /** Answers whether it was still the running one. */
  end(): boolean;
}

export type Attempts = ReturnType<typeof createAttempts>;

/**
 * Runs one piece of network work at a time and tells at any moment whether its outcome still counts. A request can
 * outlive its own abort, so `settling` goes on until the work has really ended.
 */
export function createAttempts({
  owner = () => null,
  limit = 20_000,
  late = 'Връзката се забави. Опитай отново.',
  schedule = PAGE_TIMERS.schedule,
  cancel = PAGE_TIMERS.cancel,
}: AttemptsOptions = {}) {
  let running: {attempt: Attempt; stop(): void} | null = null;
  let network: Promise<unknown> | null = null;
  let turn = 0;

  function begin(): Attempt {
    stop();
    const abort = new AbortController();
    const began = owner();
    const timer = schedule(() => abort.abort(new Error(late)), limit);

    const attempt: Attempt = {
      signal: abort.signal,
      stands: () => running?.attempt === attempt && owner() === began,
      wait(work) {
        const aborted = new Promise<never>((_, fail) => {
          if (abort.signal.aborted) fail(abort.signal.reason);
          abort.signal.addEventListener('abort', () => fail(abort.signal.reason), {once: true});
        });
        const settled = () => {
          if (network === current) network = null;
        };
        const current = work().finally(settled);
        network = current;
        return Promise.race([current, aborted]);
      },
      end() {
        cancel(timer);
        if (running?.attempt !== attempt) return false;
        running = null;
        return true;
      },
    };
    running = {
      attempt,
      stop() {
        cancel(timer);
        abort.abort();
      },
    };
    return attempt;
  }

  function stop() {
    const stopped = running;
    running = null;
    turn++;
    stopped?.stop();
  }

  return {
    begin,
    /** Ends the running attempt; whatever it still brings is dropped. */
    stop,
    get running() {
      return running !== null;
    },
    get settling() {
      return network !== null;
    },
    /** Changes with every attempt and every stop. */
    get turn() {
      return turn;
    },
  };
}

const IDLE_MS = 200;

/** When the ground is looked at: some time after a change, and in a moment in which the page has nothing else to do. */
export class RefreshClock {
  #timer: ReturnType<typeof setTimeout> | undefined;
  /** Calls off what waits for a quiet moment. */
  #callOff: (() => void) | null = null;

  get isWaiting(): boolean {
    return this.#timer !== undefined || this.#callOff !== null;
  }

  after(ms: number, work: () => void): void {
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      work();
    }, ms);
  }

  /** `timeout` milliseconds is the longest that the work waits. */
  whenQuiet(work: () => void, timeout = IDLE_MS): void {
    const run = () => {
      this.#callOff = null;
      work();
    };
    if (typeof requestIdleCallback === 'function') {
      const request = requestIdleCallback(run, {timeout});
      this.#callOff = () => cancelIdleCallback(request);
    } else {
      const next = setTimeout(run);
      this.#callOff = () => clearTimeout(next);
    }
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#callOff?.();
    this.#callOff = null;
  }
}

const LONGEST_FRAME = 100; // ms; a stall moves the picture no further

/** Time that passes only while the guide is seen. */
export function createGuideClock() {
  let elapsed = 0;
  let last: number | null = null;

  return {
    /** Milliseconds shown so far. */
    get elapsed() {
      return elapsed;
    },
    advance(now: number): number {
      if (!Number.isFinite(now)) return elapsed;
      if (last !== null) elapsed += Math.min(LONGEST_FRAME, Math.max(0, now - last));
      last = now;
      return elapsed;
    },
    pause(): void {
      last = null;
    },
    reset(): void {
      elapsed = 0;
      last = null;
    },
  };
}

/**
 * The time in which rides pass. It runs `speed` times as fast as the wall clock and stands still at speed 0;
 * instants that the client compares with its own clock never come from here.
 */
export class RideClock {
  #speed: number;
  #seconds = 0;
  #since = performance.now();

  constructor(speed: number) {
    this.#speed = speed;
  }

  get seconds(): number {
    return this.#seconds + ((performance.now() - this.#since) / 1000) * this.#speed;
  }

  get speed(): number {
    return this.#speed;
  }

  set speed(speed: number) {
    this.#seconds = this.seconds;
    this.#since = performance.now();
    this.#speed = speed;
  }

  /** How long the wall clock needs for that much ride time; while the clock stands, as long as it would need at speed 1. */
  real(seconds: number): number {
    return seconds / (this.#speed || 1);
  }
}

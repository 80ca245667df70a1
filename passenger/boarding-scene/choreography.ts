import {
  ARRIVAL_DURATION,
  type BoardingPose,
  boardingPose,
  DOOR_CLOSING,
  type StagePhase,
} from '../boarding-door/boarding-door.ts';

type Wish = Exclude<StagePhase, 'arriving'>;
const WISHES: readonly string[] = ['approach', 'boarding', 'departing'] satisfies Wish[];

/** Which part the car plays and how far it is in it. Time passes only as it is told. */
export class Choreography {
  phase: StagePhase;
  /** ms into the phase. */
  elapsed = 0;
  /** What was shown last. */
  pose: BoardingPose | null = null;
  /** The leaving car waits with its door shut. */
  held = false;

  /** Asked for while the car still rolls in. */
  #next: Wish | null = null;
  /** How far door and light were on when the departure began. */
  #left = {door: 0, light: 0};
  /** The rest of its way to the kerb, in metres and ms, which a car that is to leave meanwhile still rolls. */
  #rest = {metres: 0, ms: 0, passed: 0};
  readonly #begun: () => void;

  constructor(arrive: boolean, begun: () => void) {
    this.phase = arrive ? 'arriving' : 'approach';
    this.#begun = begun;
  }

  /** Only a departure interrupts a car that rolls in; a phase that is already on goes on. */
  ask(wish: string): void {
    if (!WISHES.includes(wish)) return;
    if (this.phase === 'arriving' && wish !== 'departing') {
      this.#next = wish as Wish;
      return;
    }
    this.#next = null;
    if (wish !== this.phase) this.#begin(wish as Wish);
  }

  /** The car has come, or is taken to have come, and does what was asked for meanwhile. */
  endArrival(): void {
    if (this.phase !== 'arriving') return;
    const next = this.#next ?? 'boarding';
    this.#next = null;
    this.#begin(next);
  }

  pass(ms: number): void {
    this.elapsed += ms;
    this.#rest.passed += ms;
    if (this.held && this.phase === 'departing') this.elapsed = Math.min(this.elapsed, DOOR_CLOSING);
  }

  /** How far behind its place in the pose the car still is; negative, or 0. */
  get behind(): number {
    const {metres, ms, passed} = this.#rest;
    return passed < ms ? metres * (1 - passed / ms) ** 2 : 0;
  }

  show(): BoardingPose {
    const pose = boardingPose(this.phase, this.elapsed);
    if (this.phase === 'departing') {
      pose.door *= this.#left.door;
      pose.light *= this.#left.light;
    }
    this.pose = pose;
    return pose;
  }

  #begin(phase: Wish): void {
    if (phase === 'departing') this.#left = {door: this.pose?.door ?? 0, light: this.pose?.light ?? 0};
    const left = this.phase === 'arriving' ? ARRIVAL_DURATION - this.elapsed : 0;
    this.#rest = {metres: left > 0 ? (this.pose?.travel ?? 0) : 0, ms: left, passed: 0};
    this.phase = phase;
    this.elapsed = 0;
    this.#begun();
  }
}

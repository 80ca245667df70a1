import type {Instant} from '../../shared/records.ts';

/** The instant of a wall time in Sofia, or null when there is no such time. */
export function passengerScheduleInstant(_wall: string): Instant | null {
  return null;
}

export function bindOrder(): void {}

import type {Id, Instant} from '../../shared/records.ts';

export function scheduledTime(_instant: Instant): string {
  return '';
}

/** Paints the tickets of planned rides on home. */
export function renderSchedBanner(): void {
  document.getElementById('sched-banner-holder')?.replaceChildren();
}

export function openScheduledTrip(_id: Id): void {}

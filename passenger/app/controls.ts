import type {RideRecord} from '../../shared/records.ts';

/** Binds the buttons of the ride, finish and account screens to what they do. */
export function bindControls(): void {}

/** The keyboard on recent-address rows that are no buttons. */
export function bindRecentRows(): void {}

export function openSupport(_ride?: RideRecord | null): void {}

export function openPassengerTariffs(_event: Event): void {}

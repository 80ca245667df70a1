import type {Id, RideRating, RideRecord} from '../../shared/records.ts';

export function renderRatingSummary(_ride: RideRecord): void {}

/** Prepares the finish screen for a ride, with the rating that it already has. */
export function resetRating(_rideId: Id | null, _saved?: RideRating | null): void {}

export function renderFinishPayment(): void {}

/** Leaves the finish screen for a live ride or for home. */
export function finishRating(): void {}

export function openReceipt(_rideId: Id): void {}

/** The stars, impressions, comment, wallet and receipt of the finish screen. */
export function bindFinish(): void {}

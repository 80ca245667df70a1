/*
 * Exports four functions with empty bodies; calling them changes nothing and returns undefined.
 */
import type {BookingPoint} from '../../shared/records.ts';

export function openStopAddress(_index: number | null = null): void {}

export function applyBookingStop(_point: BookingPoint): void {}

export function renderStopsChips(): void {}

export function bindStops(): void {}

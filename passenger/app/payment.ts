/*
 * Neither function has an effect here; awaiting `renderPayList` yields no value.
 */
import type {Instant} from '../../shared/records.ts';

export async function renderPayList(): Promise<void> {}

export function openVoucherEntry(_serviceAt: Instant | null): void {}

import type {UserRecord} from '../../shared/records.ts';

export function openProfile(): void {}

export function openWallet(): void {}

export function openHistory(): void {}

/** Writes the passenger's name into the drawer's heading. */
export function paintMenuName(_user?: UserRecord | null): void {}

/** The controls of the account pages and of the drawer's entries. */
export function bindAccount(): void {}

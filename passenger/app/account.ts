import type {UserRecord} from '../../shared/records.ts';
import {openAppearancePicker} from './appearance-picker.ts';
import {element} from './library.ts';
import {signOut} from './sign-out.ts';
import {shell} from './state.ts';

export function openProfile(): void {}

export function openWallet(): void {}

export function openHistory(): void {}

/** Writes the passenger's name into the drawer's heading. */
export function paintMenuName(user: UserRecord | null = shell.api.user): void {
  const {first_name: first, last_name: last} = user ?? {};
  element('menu-name').textContent = first ? [first, last].filter(Boolean).join(' ') : 'Профил';
}

/** The controls of the account pages and of the drawer's entries. */
export function bindAccount(): void {
  element('mi-theme').addEventListener('click', openAppearancePicker);
  element('mi-logout').addEventListener('click', () => void signOut());
}

import {$$} from '../../shared/lib/page.ts';
import {page} from '../../shared/page-scope.ts';
import type {RideRecord} from '../../shared/records.ts';
import type {Support} from '../support/support.ts';
import {show, toast, visibleScreen} from './library.ts';
import {fetchRestOfPage} from './rest-of-page.ts';
import {confirmActiveCancel, openDestinationEdit} from './ride/ride-changes.ts';
import {openChat, openReceipt, shareRide} from './ride/ride-extras.ts';
import {shell} from './state.ts';

/** Binds the buttons that lead from one screen to another, or into a part of the page that does the rest. */
export function bindControls(): void {
  const backToDrawer = () => show('s-menu');
  const controls: Record<string, (event: Event) => unknown> = {
    'btn-cancel-search': confirmActiveCancel,
    'btn-cancel-active': confirmActiveCancel,
    'active-contact-support': () => {
      page.closeActiveDetails?.({animate: false});
      openSupport(shell.currentRide);
    },
    'active-edit-trip': openDestinationEdit,
    'active-edit-trip-detail': openDestinationEdit,
    'btn-chat': openChat,
    'btn-share-ride': shareRide,
    'btn-rate-receipt': () => {
      const ride = shell.ratingRide ?? shell.currentRide;
      if (ride) void openReceipt(ride.id);
    },
    'mi-tariffs': openPassengerTariffs,
    'booking-tariffs': openPassengerTariffs,
    'btn-history-back': backToDrawer,
    'btn-profile-back': backToDrawer,
    'profile-delete-request': () => withSupport(support => support.requestDeletion()),
  };
  for (const [id, press] of Object.entries(controls)) document.getElementById(id)?.addEventListener('click', press);
}

/** The keyboard on recent-address rows that are no buttons. */
export function bindRecentRows(): void {
  for (const row of $$('.recent-row[tabindex]:not(button)')) {
    row.addEventListener('keydown', event => {
      if (event.key !== 'Enter' && event.key !== ' ') return;
      event.preventDefault();
      row.click();
    });
  }
}

export function openSupport(ride?: RideRecord | null): void {
  void withSupport(support => (ride ? support.compose(ride) : support.openList()));
}

/** Its script comes after the first screen, and a bad line can have lost it. */
async function withSupport(use: (support: Support) => void): Promise<void> {
  const from = visibleScreen();
  if (!shell.support) await fetchRestOfPage();
  if (visibleScreen() !== from) return;
  if (shell.support) use(shell.support);
  else toast('Поддръжката не е заредена. Обнови приложението.', 'error');
}

export function openPassengerTariffs({currentTarget}: Event): void {
  const opener = currentTarget instanceof HTMLElement ? currentTarget : null;
  if (shell.tariffDetails) shell.tariffDetails.open({opener});
  else toast('Цените не са заредени. Отвори приложението отново.', 'error');
}

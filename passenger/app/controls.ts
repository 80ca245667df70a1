/*
 * Ties element ids to click actions and opens parts of the page that may load late. bindControls
 * walks a table from id to handler, while bindRecentRows turns Enter and Space into clicks.
 * Support and tariffs both go through withPart, which takes the part from shell, fetches the rest
 * of the page when it is absent, and drops the request if the visible screen changed meanwhile.
 */
import {$$} from '../../shared/lib/page.ts';
import {page} from '../../shared/page-scope.ts';
import type {RideRecord} from '../../shared/records.ts';
import {show, toast, visibleScreen} from '../page/library.ts';
import {fetchRestOfPage} from './rest-of-page.ts';
import {currentRide, ratingRide} from './ride/known-rides.ts';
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
      openSupport(currentRide);
    },
    'active-edit-trip': openDestinationEdit,
    'active-edit-trip-detail': openDestinationEdit,
    'btn-chat': openChat,
    'btn-share-ride': shareRide,
    'btn-rate-receipt': () => {
      // The ride being rated goes before the current one; with neither, the press does nothing.
      const ride = ratingRide ?? currentRide;
      if (ride) void openReceipt(ride.id);
    },
    'mi-tariffs': openPassengerTariffs,
    'booking-tariffs': openPassengerTariffs,
    'btn-history-back': backToDrawer,
    'btn-profile-back': backToDrawer,
    'profile-delete-request': () => withPart('support', NO_SUPPORT, support => support.requestDeletion()),
  };
  // An id that the page lacks is skipped, and the remaining controls still get their listeners.
  for (const [id, press] of Object.entries(controls)) document.getElementById(id)?.addEventListener('click', press);
}

/** The keyboard on recent-address rows that are no buttons. */
export function bindRecentRows(): void {
  for (const row of $$('.recent-row[tabindex]:not(button)')) {
    row.addEventListener('keydown', event => {
      if (event.key !== 'Enter' && event.key !== ' ') return;
      // Keeps Space from scrolling the page as well as pressing the row.
      event.preventDefault();
      row.click();
    });
  }
}

const NO_SUPPORT = 'Поддръжката не е заредена. Обнови приложението.';

export function openSupport(ride?: RideRecord | null): void {
  void withPart('support', NO_SUPPORT, support => (ride ? support.compose(ride) : support.openList()));
}

export function openPassengerTariffs({currentTarget}: Event): void {
  // The browser clears currentTarget once the event has been dispatched, so it is read before
  // withPart can wait.
  const opener = currentTarget instanceof HTMLElement ? currentTarget : null;
  void withPart('tariffDetails', 'Цените не са заредени. Отвори приложението отново.', prices => prices.open({opener}));
}

/** Its script comes after the first screen, and a bad line can have lost it. */
async function withPart<Name extends 'support' | 'tariffDetails'>(
  name: Name,
  missing: string,
  use: (part: NonNullable<(typeof shell)[Name]>) => void,
): Promise<void> {
  // Noted before the wait, so that a slow load does not open something over a screen the passenger
  // has since moved to.
  const from = visibleScreen();
  if (!shell[name]) await fetchRestOfPage();
  if (visibleScreen() !== from) return;
  // Read again, because the fetch may have filled it in.
  const part = shell[name];
  if (part) use(part);
  else toast(missing, 'error');
}

import {$} from '../../shared/lib/page.ts';
import {page} from '../../shared/page-scope.ts';
import type {DisplayMode} from '../active/types.ts';
import {invalidatePassengerQuote} from './booking/quote.ts';
import {stopPassengerLocate} from './home/pickup.ts';
import {element, type ScreenId, visibleScreen} from './library.ts';
import {paintPassengerGps, releaseBookingMapAfterAccept, syncPassengerGpsWatch} from './map-host.ts';
import {motion} from './neighbours.ts';
import {booking, shell} from './state.ts';

/** Runs work that measures the layout or moves a map, once the change of screen has landed. */
export function afterHop(work: () => void): void {
  const journey = motion();
  if (journey?.afterHop) journey.afterHop(work);
  else work();
}

/**
 * What every change of screen means for the booking map, the quote and the ride view. It runs inside the swap, in the
 * first task of the motion: attributes and state only, and everything that measures or moves waits for `afterHop`.
 */
function screenChanged(screen: ScreenId): void {
  const operation = booking.pickupLocationOperation;
  if (operation && !operation.acceptsScreen(screen)) stopPassengerLocate();

  if (screen !== 's-options') leaveOptions();

  const root = document.getElementById('mobility-map-root');
  const held =
    screen === 's-active' &&
    root !== null &&
    !root.hidden &&
    shell.passengerMap !== null &&
    !shell.passengerMapIsBootPreview &&
    page.holdBookingMapForRide?.(releaseBookingMapAfterAccept) === true;

  placeHomeUnderDrawer(screen === 's-menu');
  const mapStays = root !== null && placeBookingMap(root, screen, held);
  coverMap(screen === 's-menu');

  if (mapStays && !held && screen !== 's-menu' && screen !== 's-options') restoreDisplayMode(screen);
  if (screen === 's-active' && shell.passengerMapIsBootPreview) dropBootPreview();
  else if (root?.hidden) shell.passengerMap?.suspend();

  const rideScreenHeld = $('#s-active')?.hasAttribute('data-kv-hold');
  if (screen !== 's-active' && !rideScreenHeld) page.suspendActiveRideView?.();

  syncPassengerGpsWatch(screen);
  afterHop(() => {
    paintPassengerGps();
    if (visibleScreen() !== 's-menu') shell.passengerMap?.resize();
  });

  $('#btn-menu')?.setAttribute('aria-expanded', String(screen === 's-menu'));
  if (screen === 's-menu') $('#btn-menu-back')?.focus({preventScroll: true});
}

function leaveOptions() {
  booking.lastReadyQuote = null;
  booking.lastQuoteEndpoints = null;
  $('#s-options')?.removeAttribute('data-route-cue');
  shell.optionsGeneration++;
  invalidatePassengerQuote(afterHop);
}

/** Home stays in sight beneath the drawer, out of reach. */
function placeHomeUnderDrawer(covered: boolean) {
  const home = $('#s-home');
  if (!home || (!covered && !home.hasAttribute('data-menu-underlay'))) return;
  home.toggleAttribute('data-menu-underlay', covered);
  home.inert = covered;
}

const WITHOUT_MAP: ScreenId[] = ['s-login', 's-rate', 's-wallet', 's-history', 's-profile'];
const WITHOUT_VIEW_PICKER: ScreenId[] = ['s-dest', 's-rate', 's-options', 's-menu'];

/** Answers whether the map belongs to the new screen. One that does not may still be seen for a moment. */
function placeBookingMap(root: HTMLElement, screen: ScreenId, held: boolean): boolean {
  const leaves = WITHOUT_MAP.includes(screen) || (screen === 's-active' && !held);
  const picker = $('#passenger-map-display');
  const journey = motion();

  if (leaves && !root.hidden && journey?.pushing?.() && journey.afterPush) {
    // the map is still seen behind the page that slides in
    root.inert = true;
    journey.afterPush(() => {
      if (visibleScreen() !== screen) return;
      root.hidden = true;
      if (picker) picker.hidden = true;
      shell.passengerMap?.suspend();
    });
    return false;
  }

  root.hidden = leaves;
  root.inert = leaves || held || screen === 's-menu';
  if (!leaves) root.style.removeProperty('visibility');
  if (picker) picker.hidden = leaves || held || WITHOUT_VIEW_PICKER.includes(screen);
  return !leaves;
}

function coverMap(covered: boolean) {
  const journey = motion();
  if (journey?.cover) journey.cover('account-menu', covered);
  else shell.passengerMap?.setCovered(covered);
  page.OstrelPassengerMenuGlass?.setScene(covered ? shell.passengerMap : null);
}

/** The options are always flat; every other booking screen shows the map as the passenger likes it. */
function restoreDisplayMode(screen: ScreenId) {
  afterHop(async () => {
    if (screen === 's-searching') await shell.passengerSearchCamera?.catch(() => undefined);

    const now = visibleScreen();
    if (now === 's-options') return;
    if (booking.stopAddressEditor && (now === 's-dest' || now === 's-pin')) return;

    const mode = storedDisplayMode() ?? shell.displayBeforeQuote;
    if (mode && shell.passengerMap && mode !== shell.passengerMapDisplayMode) {
      shell.passengerMap.setDisplayMode(mode, {persist: false});
    }
    shell.displayBeforeQuote = null;
  });
}

function storedDisplayMode(): DisplayMode | null {
  try {
    const stored = localStorage.getItem('kx_passenger_display_mode');
    return stored === '2d' || stored === '3d' ? stored : null;
  } catch {
    return null;
  }
}

/** A live ride was found: the map that only filled the wait makes room for the ride's own. */
function dropBootPreview() {
  const preview = shell.passengerMap;
  shell.passengerMap = null;
  shell.passengerMapIsBootPreview = false;
  afterHop(() => preview?.destroy());
}

/**
 * Opens the page's one general dialog with the given markup, in place of an open one, and answers its holder. Texts
 * that come from elsewhere must be escaped by the caller.
 */
export function modal(markup: string): HTMLElement {
  const holder = element('modal-holder');
  const dialog = document.createElement('dialog');
  dialog.className = 'modal active-ride-modal';
  dialog.innerHTML = markup;
  holder.replaceChildren(dialog);

  const heading = dialog.querySelector('h1, h2, h3');
  if (heading) {
    heading.id ||= 'passenger-modal-title';
    dialog.setAttribute('aria-labelledby', heading.id);
  }

  dialog.addEventListener('close', () => {
    if (holder.firstElementChild === dialog) motion()?.cover?.('modal', false);
  });
  dialog.addEventListener('cancel', event => {
    event.preventDefault();
    closeModal();
  });
  dialog.addEventListener('click', event => {
    if (event.target === dialog && !within(dialog.getBoundingClientRect(), event)) closeModal();
  });

  motion()?.prepareDialog?.(dialog);
  dialog.showModal();
  motion()?.cover?.('modal', true);
  motion()?.dialog?.(dialog);
  return holder;
}

function within(box: DOMRect, {clientX: x, clientY: y}: MouseEvent): boolean {
  return x >= box.left && x <= box.right && y >= box.top && y <= box.bottom;
}

/**
 * Closes the general dialog: with motion when the passenger asked for it, `instant` when what it shows has changed
 * beneath it. It may stand as a click listener itself, so anything else in its argument counts as nothing.
 */
export function closeModal(options: {instant?: boolean; after?: (() => void) | null} | Event = {}): void {
  const {instant, after} = options instanceof Event ? {} : options;
  const holder = element('modal-holder');
  const dialog = holder.querySelector('dialog');
  shell.receiptRefresh = null;
  motion()?.cover?.('modal', false);

  function gone() {
    if (holder.firstElementChild === dialog) holder.replaceChildren();
    after?.();
  }

  const journey = motion();
  if (dialog && journey?.closeDialog) {
    journey.closeDialog(dialog, {instant: instant === true, after: gone});
    return;
  }
  dialog?.close();
  gone();
}

export function bindScreens(): void {
  document.addEventListener('screenchange', event => {
    if (event instanceof CustomEvent) screenChanged(event.detail);
  });
}

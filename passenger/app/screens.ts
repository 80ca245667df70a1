import {$} from '../../shared/lib/page.ts';
import {page} from '../../shared/page-scope.ts';
import type {DisplayMode} from '../active/types.ts';
import {afterHop, type ScreenId, visibleScreen} from '../page/library.ts';
import {motion} from '../page/neighbours.ts';
import {isLive} from '../page/ride-record.ts';
import {invalidatePassengerQuote} from './booking/shown-quote.ts';
import {paintPassengerGps, syncPassengerGpsWatch} from './device-position.ts';
import {closeModal} from './dialog.ts';
import {stopPassengerLocate} from './home/pickup.ts';
import {releaseBookingMapAfterAccept} from './map-host.ts';
import {currentRide} from './ride/known-rides.ts';
import {SCREENS} from './screen-table.ts';
import {booking, shell, TRIP} from './state.ts';

/**
 * What every change of screen means for the booking map, the quote and the ride view. It runs inside the swap, in the
 * first task of the motion: attributes and state only, and everything that measures or moves waits for `afterHop`.
 */
function screenChanged(screen: ScreenId): void {
  const operation = booking.pickupLocationOperation;
  if (operation && !operation.acceptsScreen(screen)) stopPassengerLocate();

  if (screen !== 's-options') leaveOptions();
  if (screen !== 's-dest' && screen !== 's-pin') booking.purpose = TRIP;

  const root = document.getElementById('mobility-map-root');
  const held =
    screen === 's-active' &&
    root !== null &&
    !root.hidden &&
    shell.passengerMap !== null &&
    !shell.passengerMapIsBootPreview &&
    page.holdBookingMapForRide?.(releaseBookingMapAfterAccept) === true;

  placeHomeUnderDrawer(screen === 's-menu' && !isLive(currentRide)); // else the ride lies beneath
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
  afterHop(() => focusHeading(screen));
}

/**
 * The focus that went with the last screen's controls goes to the heading of the new one, so that keyboard and screen
 * reader go on from there. A page that has just been opened is read from its beginning.
 */
function focusHeading(screen: ScreenId) {
  const focused = document.activeElement;
  const lost = !focused || focused === document.body || !focused.checkVisibility({visibilityProperty: true});
  if (!lost || navigator.userActivation?.hasBeenActive === false) return;
  const headings = document.querySelectorAll<HTMLElement>(`#${screen}.visible h1`);
  const heading = [...headings].find(each => each.checkVisibility({visibilityProperty: true}));
  if (!heading) return;
  heading.tabIndex = -1;
  heading.dataset['unasked'] = '';
  heading.focus({preventScroll: true});
}

function leaveOptions() {
  booking.lastReadyQuote = null;
  booking.lastQuoteEndpoints = null;
  $('#s-options')?.removeAttribute('data-route-cue');
  shell.optionsGeneration++;
  // Whatever was being chosen for the order is over too, as when a planned ride begins meanwhile.
  if ($('#modal-holder dialog[data-screen="s-options"]')) closeModal({instant: true});
  invalidatePassengerQuote(afterHop);
}

/** Home stays in sight beneath the drawer, out of reach. */
function placeHomeUnderDrawer(covered: boolean) {
  const home = $('#s-home');
  if (!home || (!covered && !home.hasAttribute('data-menu-underlay'))) return;
  home.toggleAttribute('data-menu-underlay', covered);
  home.inert = covered;
}

/** Answers whether the map belongs to the new screen. One that does not may still be seen for a moment. */
function placeBookingMap(root: HTMLElement, screen: ScreenId, held: boolean): boolean {
  const leaves = !SCREENS[screen].map && !held;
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
  if (picker) picker.hidden = !SCREENS[screen].viewPicker;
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
    if (booking.purpose.for === 'stop') return;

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
 * Some phones push the whole window up for their keyboard and leave it there. Every screen fills it from its top, unless
 * the passenger has zoomed in with two fingers and moves about in it.
 */
function keepWindowInPlace() {
  const {visualViewport: sight} = window;
  const settle = () => {
    const typing = document.activeElement?.matches('input, textarea, select');
    const zoomed = (sight?.scale ?? 1) > 1;
    if (!typing && !zoomed && (scrollX || scrollY)) scrollTo(0, 0);
  };
  addEventListener('scroll', settle, {passive: true});
  sight?.addEventListener('resize', settle); // zoomed out again
  addEventListener('focusout', () => requestAnimationFrame(settle));
}

export function bindScreens(): void {
  keepWindowInPlace();
  // Where a control takes the focus by itself, only those who go by keys see its ring.
  for (const input of ['keydown', 'pointerdown']) {
    const note = () => document.documentElement.toggleAttribute('data-by-keys', input === 'keydown');
    addEventListener(input, note, {capture: true, passive: true});
  }
  document.addEventListener('screenchange', event => {
    if (event instanceof CustomEvent) screenChanged(event.detail);
  });
}

/*
 * Brings the passenger to the home screen and wires its buttons. A live ride takes precedence:
 * control passes to the ride and home is not drawn. Otherwise the map is first prepared beneath
 * the finish screen where that is showing, then the screens are switched, and after that the
 * texts, the map and the pickup search follow the shared booking state. After a wait the code
 * looks again at which screen is visible, so a passenger who has moved on is not pulled back.
 */
import {soon} from '../../../shared/in-time.ts';
import {afterHop, element, isVisible, show} from '../../page/library.ts';
import {motion} from '../../page/neighbours.ts';
import {isLive} from '../../page/ride-record.ts';
import {paintMenuName} from '../account/account.ts';
import {renderSchedBanner} from '../booking/planned.ts';
import {bindPlanned} from '../booking/planned-sheet.ts';
import {paintPassengerGps} from '../device-position.ts';
import {clearLayers, homeFocus, mapFor} from '../map-host.ts';
import {currentRide} from '../ride/known-rides.ts';
import {loadRecents} from '../ride/server-rides.ts';
import {go} from '../screen-table.ts';
import {booking, shell} from '../state.ts';
import {refreshNearby} from './free-cars.ts';
import {bindHomePlaces, loadSavedPlaces} from './home-places.ts';
import {forgetStalePickup, requestInitialPickup} from './pickup.ts';
import {renderHomePickup} from './pickup-card.ts';

const PICKUP_ZOOM = 16.2;

const FRAME_LIMIT = 300; // ms; the receipt does not wait longer for the map beneath it

/** Shows home, or the live ride when there is one. */
export async function goHome({refreshRecents = true, preserveCamera = false} = {}): Promise<void> {
  if (currentRide && isLive(currentRide)) {
    go.ride(currentRide);
    return;
  }
  const mapBeneath = prepareHomeUnderReceipt();
  // A plain true skips the await, so without a map to prepare home is shown in the same turn.
  if (mapBeneath !== true && !(await mapBeneath)) return;

  show('s-home');
  const swap = motion()?.swapPending?.();
  if (swap) {
    await swap;
    if (!isVisible('s-home')) return;
  }

  element('home-greeting').textContent = '';
  forgetStalePickup();
  renderHomePickup();
  renderSchedBanner();

  const host = mapFor('map');
  clearLayers(host);
  host?.map.setMode('explore');
  paintPassengerGps('s-home');

  const {pickup} = booking;
  if (!pickup) requestInitialPickup();
  else if (!preserveCamera) {
    afterHop(() => {
      // Compared by identity: a pickup replaced before the hop ends must not have the camera moved
      // to the old place.
      if (!isVisible('s-home') || booking.pickup !== pickup) return;
      void host?.map.setCenter([pickup.lat, pickup.lng], PICKUP_ZOOM, {offset: homeFocus()});
    });
  }
  refreshNearby(pickup);
  if (refreshRecents) void loadRecents();
  void loadSavedPlaces();
}

/**
 * The finish screen sinks away over the map, so the map must show the present city before it does. False when the
 * passenger has left the finish screen another way meanwhile.
 */
function prepareHomeUnderReceipt(): true | Promise<boolean> {
  const root = element('mobility-map-root');
  const map = shell.passengerMap;
  const sinks = map && root.hidden && isVisible('s-rate') && motion()?.pushAllowed?.('s-rate', 's-home');
  if (!sinks) return true;

  // Invisible but laid out: an element that is still hidden has no size for resize() to measure.
  root.style.visibility = 'hidden';
  root.hidden = false;
  map.resize();
  const drawn = map.whenRendered().catch(() => undefined);
  return soon(drawn, FRAME_LIMIT).then(() => {
    if (isVisible('s-rate')) return true;
    // Undone just while the root is still invisible as left here; otherwise another screen has
    // taken the map over.
    if (root.style.visibility === 'hidden') {
      root.hidden = true;
      root.style.removeProperty('visibility');
    }
    return false;
  });
}

export function bindHome(): void {
  bindHomePlaces();
  bindPlanned();
  element('btn-where').addEventListener('click', () => go.search());
  element('btn-home-pickup').addEventListener('click', () => go.search('pickup'));
  element('btn-menu').addEventListener('click', () => {
    paintMenuName();
    show('s-menu');
  });
}

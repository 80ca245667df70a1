/*
 * Connects the page's events and the map buttons to the booking map and the device's position. The
 * handlers read `shell.passengerMap` when they run, so a map that was replaced is served without
 * binding again. Hiding the page pauses locating, and showing it resumes; the retry button and a
 * regained connection can both lead to a new map.
 */
import {$} from '../../shared/lib/page.ts';
import {whenReconnected} from '../page/connection.ts';
import {visibleScreen} from '../page/library.ts';
import {motion} from '../page/neighbours.ts';
import {paintPassengerGps, syncPassengerGpsWatch} from './device-position.ts';
import {pausePassengerLocate, resumeHomePickup} from './home/pickup.ts';
import {isLifeless, mapFor, otherMode} from './map-host.ts';
import {enterPin} from './pin/pin.ts';
import {go} from './screen-table.ts';
import {shell} from './state.ts';

/** A map whose engine is there starts again by itself; otherwise a new one has to take its place. */
function retryMap(): void {
  const map = shell.passengerMap;
  if (!map || !isLifeless(map)) {
    map?.retry();
    return;
  }
  map.destroy();
  // `mapFor` hands back the map kept here as long as there is one, so without this the destroyed
  // map would return.
  shell.passengerMap = null;
  // The flag is read before `mapFor` writes it, so a preview is replaced by a preview.
  mapFor('map', shell.passengerMapIsBootPreview);

  // The new map has nothing of the old one's content, so the visible screen is entered again.
  const screen = visibleScreen();
  if (screen === 's-home' && shell.passengerBootReady) void go.home({refreshRecents: false});
  if (screen === 's-pin') enterPin();
  if (screen === 's-options') void go.options();
  if (screen === 's-searching' && shell.currentRide) go.ride(shell.currentRide);
}

/** Listens to what pauses map and position. */
export function bindMapHost(): void {
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) {
      shell.pickupGpsFix = null;
      pausePassengerLocate();
    }
    syncPassengerGpsWatch();
    paintPassengerGps();
    if (!document.hidden) resumeHomePickup();
  });

  const cover = (event: Event) => {
    if (event instanceof CustomEvent) shell.passengerMap?.setCovered(event.detail?.covered === true);
  };
  document.addEventListener('passenger-overlay-visibility', cover);
  document.addEventListener('passenger-inspection-visibility', event => {
    if (!motion()) cover(event); // the motion counts the finder among its own covers
  });
}

/** The retry, satellite and 2D/3D buttons. */
export function bindMapControls(): void {
  $('#passenger-map-retry')?.addEventListener('click', retryMap);
  $('#passenger-map-satellite')?.addEventListener('click', ({currentTarget: button}) => {
    // `paintSatelliteButton` keeps the state in this attribute; "true" therefore asks for the
    // street map.
    const pressed = button instanceof Element && button.getAttribute('aria-pressed') === 'true';
    shell.passengerMap?.setSatellite(!pressed);
  });
  $('#passenger-map-toggle')?.addEventListener('click', () => {
    shell.passengerMap?.setDisplayMode(otherMode(), {chunked: true});
  });
  whenReconnected(() => {
    // A map that still has its engine is left alone here.
    if (isLifeless(shell.passengerMap)) retryMap();
  });
}

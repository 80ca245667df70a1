import type {FeatureCollection} from 'geojson';
import {metresApart} from '../../shared/ground.ts';
import {$} from '../../shared/lib/page.ts';
import {page} from '../../shared/page-scope.ts';
import {says} from '../../shared/shown-text.ts';
import type {DisplayMode, MapStatusKind, MobilitySceneProxy} from '../active/types.ts';
import {gotoOptions} from './booking/quote.ts';
import {goHome} from './home/home.ts';
import {pausePassengerLocate, resumeHomePickup} from './home/pickup.ts';
import {refinePickupLabelFromGps} from './home/pickup-label.ts';
import {element, isVisible, visibleScreen} from './library.ts';
import {motion} from './neighbours.ts';
import {enterPin} from './pin/pin.ts';
import {renderRide} from './ride/ride-status.ts';
import {booking, type GpsObservation, passengerSession, passengerSessionCurrent, shell} from './state.ts';

export type MapHostId = 'map' | 'map-dest' | 'map-pin' | 'map-options' | 'map-search';

export interface MapHost {
  map: MobilitySceneProxy;
  layers: Record<string, unknown>;
}

const STREET_ZOOM = 16.2;
const FIRST_LIGHT_LIMIT = 1500; // ms; the map is shown then, however far it has come

/** One for each booking screen, all of the same map. */
const hosts = new Map<MapHostId, MapHost>();
/** What the map has to say, oldest first. */
const messages = new Map<MapStatusKind, string>();
/** The map whose engine could not be loaded: nothing will ever come of it. */
let lifelessMap: MobilitySceneProxy | null = null;

/**
 * The booking map as one booking screen holds it; null where the map loader is missing. The first call creates the
 * map. A preview only fills the wait of a start and makes room when that leads into a ride.
 */
export function mapFor(id: MapHostId, bootPreview = false): MapHost | null {
  const map = shell.passengerMap ?? createBookingMap(bootPreview);
  if (!map) return null;
  if (!bootPreview) shell.passengerMapIsBootPreview = false;

  if (id === 'map-options' && shell.displayBeforeQuote === null) {
    shell.displayBeforeQuote = shell.passengerMapDisplayMode;
    map.setDisplayMode('2d', {persist: false, deferCamera: true, chunked: true});
  }

  const known = hosts.get(id);
  if (known?.map === map) return known;
  const host = {map, layers: {}};
  hosts.set(id, host);
  return host;
}

function createBookingMap(bootPreview: boolean): MobilitySceneProxy | null {
  const map = page.createMobilityScene?.('mobility-map-root', {
    request: path => shell.api.get(path),
    mode: 'explore',
    appearance: 'passenger-ride',
    bookingMap: true,
    qualityLocked: false,
    qualityPreference: 'auto',
    conservativeUnknownHardware: true,
    native3dOnLow: true,
    zoom: STREET_ZOOM,
    displayPreferenceKey: 'kx_passenger_display_mode',
    onStatus: passengerMapStatus,
    onDisplayMode: passengerMapDisplay,
    onSatelliteChange: (enabled, label) => paintSatelliteButton('passenger-map-satellite', enabled, label),
  });
  if (!map) return null;

  shell.passengerMap = map;
  shell.passengerMapIsBootPreview = bootPreview;
  messages.clear();
  paintMessages();
  armFirstLight(map);
  map.resize();
  map.ready.then(
    () => {
      element('passenger-map-satellite').hidden = !map.hasSatellite();
      void showServiceAreas(map);
    },
    () => {
      lifelessMap = map;
    },
  );
  return map;
}

/** Optional: a map without its zones is still a map. */
async function showServiceAreas(map: MobilitySceneProxy): Promise<void> {
  if (map !== shell.passengerMap) return;
  const areas = await shell.api.get<FeatureCollection>('/api/service-areas').catch(() => null);
  if (areas && map === shell.passengerMap) map.setZones(areas);
}

/** The city rises out of the dark once, when its first picture is whole. */
function armFirstLight(map: MobilitySceneProxy): void {
  const root = element('mobility-map-root');
  if (!root.hasAttribute('data-first-light') || root.hasAttribute('data-first-light-pending')) return;
  root.setAttribute('data-first-light-pending', '');

  const timer = setTimeout(reveal, FIRST_LIGHT_LIMIT);
  map.whenFirstIdle().then(reveal, reveal);

  function reveal() {
    if (!root.hasAttribute('data-first-light-pending')) return;
    clearTimeout(timer);
    root.removeAttribute('data-first-light-pending');
    if (motion()?.firstLight?.(root) !== true) root.removeAttribute('data-first-light');
  }
}

export function clearLayers(host: MapHost | null): void {
  host?.map.setRoute([]);
  host?.map.setTarget(null);
  host?.map.setFleet([]);
  host?.map.setPoints([]);
}

// What the map reports

export function passengerMapStatus(kind: MapStatusKind, text: string): void {
  if (kind === 'loading') return;
  if (kind === 'ready') {
    messages.delete('error');
    messages.delete('degraded');
  }
  if (text) messages.set(kind, text);
  else messages.delete(kind);
  paintMessages();
}

function paintMessages(): void {
  const line = element('passenger-map-status');
  const [text = ''] = messages.values();
  line.hidden = text === '';
  const words = line.querySelector('span');
  if (words && !says(words, text)) words.textContent = text;
  element('passenger-map-retry').hidden = !messages.has('error');
}

export function passengerMapDisplay(mode: DisplayMode, {fallback = false} = {}): void {
  shell.passengerMapDisplayMode = mode;
  if (fallback) {
    messages.delete('error'); // there is a map after all, with a notice and a retry of its own
    paintMessages();
  }
  const other = otherMode().toUpperCase();
  const label = `Премини към ${other} карта`;
  const toggle = element('passenger-map-toggle');
  toggle.textContent = other;
  toggle.setAttribute('aria-label', label);
  toggle.title = fallback ? '3D режимът е недостъпен. Можеш да опиташ отново.' : label;
  element('passenger-map-display').dataset['mode'] = mode;
}

const otherMode = (): DisplayMode => (shell.passengerMapDisplayMode === '3d' ? '2d' : '3d');

/** Serves the ride map's button too. */
export function paintSatelliteButton(id: string, enabled: boolean, label = ''): void {
  const button = document.getElementById(id);
  if (!button) return;
  const title = enabled ? 'Върни уличната карта' : 'Сателитна карта в 2D';
  button.setAttribute('aria-pressed', String(enabled));
  button.setAttribute('aria-label', title);
  button.title = title;
  if (enabled && label) button.setAttribute('aria-description', label);
  else button.removeAttribute('aria-description');
}

/** Puts the booking map away once the ride map has taken the view over. */
export function releaseBookingMapAfterAccept(): void {
  const root = element('mobility-map-root');
  if (isVisible('s-active')) {
    root.hidden = true;
    shell.passengerMap?.suspend();
  }
  root.inert = Boolean(root.hidden);
}

/** A map whose engine is there starts again by itself; otherwise a new one has to take its place. */
function retryMap(): void {
  const map = shell.passengerMap;
  if (!map || map !== lifelessMap) {
    map?.retry();
    return;
  }
  map.destroy();
  shell.passengerMap = null;
  mapFor('map', shell.passengerMapIsBootPreview);

  const screen = visibleScreen();
  if (screen === 's-home' && shell.passengerBootReady) void goHome({refreshRecents: false});
  if (screen === 's-pin') enterPin();
  if (screen === 's-options') void gotoOptions();
  if (screen === 's-searching' && shell.currentRide) renderRide(shell.currentRide);
}

// The device's position

const GPS_SCREENS = ['s-home', 's-dest', 's-pin', 's-options', 's-searching', 's-active'];
const GPS_MAX_AGE = 60_000; // ms

let gpsWatch: number | null = null;
let gpsRevision = 0;
/** The map that carries the dot. */
let gpsScene: MobilitySceneProxy | null = null;

/** Keeps a position of the device when it can be trusted and is not older than the one before; answers it then. */
export function updatePassengerGpsFix({coords, timestamp}: GeolocationPosition): GpsObservation | null {
  const {latitude: lat, longitude: lng, accuracy} = coords;
  const fix = page.RiderGpsLayer?.observation({lat, lng, accuracy, observed_at: timestamp}, {maxAge: GPS_MAX_AGE});
  if (!fix || (shell.pickupGpsFix && fix.observed_at < shell.pickupGpsFix.observed_at)) return null;
  shell.pickupGpsFix = fix;
  return fix;
}

export function passengerGpsMapVisible(screen: string | null = visibleScreen()): boolean {
  return !shell.passengerGpsPaused && !document.hidden && screen !== null && GPS_SCREENS.includes(screen);
}

/** Starts or stops the watch of the device's position as the given screen, by default the visible one, needs it. */
export function syncPassengerGpsWatch(screen: string | null = visibleScreen()): void {
  if (!shell.passengerGpsEnabled || !passengerGpsMapVisible(screen) || !passengerSessionCurrent()) {
    stopPassengerGpsWatch();
    return;
  }
  if (gpsWatch !== null) return;

  const revision = ++gpsRevision;
  const session = passengerSession();
  const current = () => revision === gpsRevision && session() && !shell.passengerGpsPaused && !document.hidden;

  try {
    const watch = navigator.geolocation.watchPosition(
      position => {
        if (!current()) return;
        const fix = updatePassengerGpsFix(position);
        if (!fix) return;
        paintPassengerGps();
        refinePickupLabelFromGps(fix);
      },
      ({code, PERMISSION_DENIED}) => {
        if (!current() || code !== PERMISSION_DENIED) return;
        shell.passengerGpsEnabled = false;
        stopPassengerGpsWatch();
        shell.pickupGpsFix = null;
        paintPassengerGps();
      },
      {enableHighAccuracy: true, maximumAge: 5000, timeout: 15_000},
    );
    // The first report may have come, and stopped the watch, before its id was known.
    if (revision === gpsRevision) gpsWatch = watch;
    else navigator.geolocation.clearWatch(watch);
  } catch {
    // The dot is a help and never a condition.
  }
}

export function stopPassengerGpsWatch(): void {
  gpsRevision++;
  if (gpsWatch !== null) navigator.geolocation.clearWatch(gpsWatch);
  gpsWatch = null;
}

export function paintPassengerGps(screen: string | null = visibleScreen()): void {
  const layer = shell.passengerGpsLayer;
  if (!layer) return;
  const {pickupGpsFix: fix} = shell;
  if (!passengerGpsMapVisible(screen) || !fix || (screen === 's-options' && standsAtPickup(fix))) {
    layer.clear();
    return;
  }
  gpsScene = screen === 's-active' ? (page.activeScene ?? null) : shell.passengerMap;
  layer.set(fix);
}

/** On the map of a whole trip the dot would only cover the mark of the pickup. */
function standsAtPickup(fix: GpsObservation): boolean {
  return booking.pickup !== null && metresApart(booking.pickup, fix) < 40;
}

/** Makes the position's layer and listens to what pauses map and position. */
export function bindMapHost(): void {
  shell.passengerGpsLayer =
    page.RiderGpsLayer?.create({
      getScene: () => gpsScene,
      id: 'passenger-device-gps',
      maxAge: GPS_MAX_AGE,
      onExpire() {
        shell.pickupGpsFix = null;
        paintPassengerGps();
      },
    }) ?? null;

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
    const pressed = button instanceof Element && button.getAttribute('aria-pressed') === 'true';
    shell.passengerMap?.setSatellite(!pressed);
  });
  $('#passenger-map-toggle')?.addEventListener('click', () => {
    shell.passengerMap?.setDisplayMode(otherMode(), {chunked: true});
  });
  window.addEventListener('ostrel-connection-restored', () => {
    if (shell.passengerMap && shell.passengerMap === lifelessMap) retryMap();
  });
}

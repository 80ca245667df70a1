import type {FeatureCollection} from 'geojson';
import {$} from '../../shared/lib/page.ts';
import {createMapNotice, whenFlatMapSpeaks} from '../../shared/mobility-map/map-notice.ts';
import {page} from '../../shared/page-scope.ts';
import {says} from '../../shared/shown-text.ts';
import type {DisplayMode, MapStatusKind, MobilitySceneProxy} from '../active/types.ts';
import {element, isVisible} from '../page/library.ts';
import {motion} from '../page/neighbours.ts';
import {ask} from './ask.ts';
import {passengerText} from './formats.ts';
import {shell} from './state.ts';

type MapHostId = 'map' | 'map-dest' | 'map-pin' | 'map-options' | 'map-search';

interface MapHost {
  map: MobilitySceneProxy;
  layers: Record<string, unknown>;
}

const STREET_ZOOM = 16.2;
const FIRST_LIGHT_LIMIT = 1500; // ms; the map is shown then, however far it has come

/** One for each booking screen, all of the same map. */
const hosts = new Map<MapHostId, MapHost>();
const notice = createMapNotice();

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
  notice.clear();
  paintNotice();
  armFirstLight(map);
  map.resize();
  void map.whenStarted().then(() => {
    element('passenger-map-satellite').hidden = !map.hasSatellite();
    void showServiceAreas(map);
  });
  return map;
}

/** Optional: a map without its zones is still a map. */
async function showServiceAreas(map: MobilitySceneProxy): Promise<void> {
  if (map !== shell.passengerMap) return;
  const areas = await ask('GET', '/api/service-areas', {read: areasFrom}).catch(() => null);
  if (areas && map === shell.passengerMap) map.setZones(areas);
}

const areasFrom = (answer: unknown) => (Array.isArray(Object(answer).features) ? (answer as FeatureCollection) : null);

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

function passengerMapStatus(kind: MapStatusKind, text: string): void {
  if (kind === 'loading') return; // the first screen shows it
  notice.tell(kind, text);
  paintNotice();
}

function paintNotice(): void {
  const line = element('passenger-map-status');
  const text = notice.line();
  line.hidden = text === '';
  const words = line.querySelector('span');
  if (words && !says(words, text)) words.textContent = text;
  const failed = notice.said('error') !== undefined;
  line.toggleAttribute('data-connection', failed);
  element('passenger-map-retry').hidden = !failed;
}

function passengerMapDisplay(mode: DisplayMode, {fallback = false} = {}): void {
  shell.passengerMapDisplayMode = mode;
  if (fallback) whenFlatMapSpeaks(shell.passengerMap, () => passengerMapStatus('ready', ''));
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
  if (enabled && label)
    button.setAttribute('aria-description', passengerText(label)); // the page translates no descriptions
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

type Offset = [x: number, y: number];

/** What the camera was last placed by. */
let focus: {sheet: HTMLElement; offset: Offset} | null = null;

/**
 * Puts a place into the middle of what a sheet leaves free of the map: pixels from the middle of the window. A sheet
 * that is still on its way counts as landed.
 */
export function homeFocus(sheet = element('passenger-booking-dock')): Offset {
  const offset = freeMiddle(sheet);
  focus = {sheet, offset};
  return offset;
}

/** When the phone is turned, what lay in the middle of the free part of the map comes to lie there again. */
export async function keepFocus(): Promise<void> {
  const scene = shell.passengerMap;
  await scene?.ready.catch(() => undefined); // what it was asked to show meanwhile is placed for the old size
  const map = scene?.getMap();
  const flatMap = scene?.getFlatMap();
  if (scene !== shell.passengerMap || !focus?.sheet.offsetHeight || !(map || flatMap)) return;
  if (map?.isMoving()) {
    map.once('moveend', () => void keepFocus());
    return;
  }
  const [oldX, oldY] = focus.offset;
  const [x, y] = homeFocus(focus.sheet);
  if (x === oldX && y === oldY) return;
  map?.panBy([oldX - x, oldY - y], {duration: 0});
  flatMap?.panBy([oldX - x, oldY - y], {animate: false});
}

function freeMiddle(sheet: HTMLElement): Offset {
  const {offsetTop: top, offsetLeft: left, offsetWidth: width, offsetHeight: height} = sheet;
  if (height === 0) return [0, 0];
  if (window.matchMedia('(orientation: landscape) and (min-width: 480px)').matches)
    return [Math.round((left + width) / 2), 0];
  const covered = Math.min(window.innerHeight - top, window.innerHeight * 0.6);
  return [0, -Math.round(covered / 2)];
}

/** Listens to what covers the map. */
export function bindMapHost(): void {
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
  $('#passenger-map-retry')?.addEventListener('click', () => shell.passengerMap?.retry());
  $('#passenger-map-satellite')?.addEventListener('click', ({currentTarget: button}) => {
    const pressed = button instanceof Element && button.getAttribute('aria-pressed') === 'true';
    shell.passengerMap?.setSatellite(!pressed);
  });
  $('#passenger-map-toggle')?.addEventListener('click', () => {
    shell.passengerMap?.setDisplayMode(otherMode(), {chunked: true});
  });
}

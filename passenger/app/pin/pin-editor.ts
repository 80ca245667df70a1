import {soon} from '../../../shared/in-time.ts';
import type {BookingPoint, LatLng, ReverseAnswer} from '../../../shared/records.ts';
import type {FlatMap, MobilitySceneProxy, RendererMap} from '../../active/types.ts';
import {element} from '../../page/library.ts';
import {addressFrom} from '../answers.ts';
import {ask} from '../ask.ts';
import {paintPassengerGps} from '../device-position.ts';
import {bookingPlace, MY_LOCATION_LABEL} from '../formats.ts';
import {pickupAddressAtFix} from '../home/pickup-label.ts';
import {clearLayers, mapFor} from '../map-host.ts';
import type {GpsObservation, PinTarget} from '../state.ts';
import {type PinFrame, pinFrame, sameFrame} from './pin-frame.ts';

const ZOOM = 17;
const NO_MAP = 'Картата не се зареди. Опитай пак.';
const REST = 350; // ms without a movement before the place is looked up
const LOOKUP_LIMIT = 8000; // ms
const METRES_PER_DEGREE = 111_195;

/** A place that the server has put into the service area. */
export interface ValidatedPoint extends LatLng {
  address: string;
  name?: string;
}

export interface PinSubject {
  target: PinTarget;
  /** A home or work address is being set. */
  saving: boolean;
  start: LatLng;
  /** What is being moved; its own label stays for as long as the pin stands on it. */
  edited: BookingPoint | null;
  gpsFix: GpsObservation | null;
  /** The place whose drop-off is to be found: a car can stop near it and never on it. */
  landmark: BookingPoint | null;
}

interface Report {
  text: string;
  point: ValidatedPoint | null;
}

export function samePinPoint(a: LatLng | null | undefined, b: LatLng | null | undefined): boolean {
  const close = (one: number, other: number) => Math.abs(one - other) <= 1e-7;
  return Boolean(a && b && close(a.lat, b.lat) && close(a.lng, b.lng));
}

/**
 * The pin stands still and the map moves beneath it. This follows the point under its foot, on either kind of map, and
 * asks the server about every place where it comes to rest. `report` hears what is known of the present point.
 */
export function createPinEditor(
  subject: PinSubject,
  {current, report}: {current(): boolean; report(known: Report): void},
) {
  const {target, saving, edited, gpsFix, landmark} = subject;
  let map: MobilitySceneProxy | null = null;
  let settled = subject.start;
  /** Stands in for the point under the pin where there is no map. */
  let chosen: LatLng | null = null;
  /** The passenger moves the map. */
  let moving = false;

  let frame: PinFrame | null = null;
  let frameVersion = 0;
  let applying = false;
  let framing: Promise<void> = Promise.resolve();

  let lookup = new AbortController();
  let resting: ReturnType<typeof setTimeout> | undefined;

  let listened: RendererMap | FlatMap | null = null;
  let sizes: ResizeObserver | null = null;

  /** Binds the present booking map; the screen has been shown and has come to rest. */
  function enter(): void {
    if (!current()) return;
    const host = mapFor('map-pin');
    if (!host) {
      withoutMap();
      return;
    }
    if (host.map === map) return;
    map?.off('moveend', moveEnded);
    map = host.map;
    clearLayers(host);
    map.setMode('top');
    map.on('moveend', moveEnded);
    reframe(true);
    watchSizes();
    paintPassengerGps();
  }

  /** The map loader is missing: an address that was searched for can still be confirmed, nothing can be pointed at. */
  function withoutMap(): void {
    chosen = edited;
    if (chosen) check();
    else report({text: NO_MAP, point: null});
  }

  /** While the phone turns, the page passes through sizes of which the window tells nothing. */
  function watchSizes(): void {
    if (sizes || !('ResizeObserver' in window)) return;
    const root = element('mobility-map-root');
    sizes = new ResizeObserver(reports => {
      if (!moving || reports.some(({target}) => target === root)) reframe();
    });
    sizes.observe(root);
    sizes.observe(element('pin-sheet'));
  }

  // Where the foot stands

  function reframe(first = false): void {
    if (!map || !current()) return;
    const next = measurePinFrame();
    if (!first && (!next || sameFrame(next, frame))) return;
    if (moving) settled = pointUnderFoot(map) ?? settled; // the phone was turned before the map came to rest
    const version = ++frameVersion;
    applying = true;
    moving = false;
    frame = next;
    placeFoot();
    check();
    framing = applyFrame(map, version);
  }

  async function applyFrame(scene: MobilitySceneProxy, version: number): Promise<void> {
    const latest = () => current() && version === frameVersion;
    try {
      await scene.ready.catch(async () => {
        if (latest()) report({text: NO_MAP, point: null});
        await scene.whenStarted();
        if (latest()) check();
      });
      if (!latest()) return;
      const flat = scene.getFlatMap();
      const zoom = (listened && (scene.getMap()?.getZoom() ?? flat?.getZoom())) ?? ZOOM;
      listenForMoves();
      const offset: [number, number] = frame ? [frame.x - frame.width / 2, frame.y - frame.height / 2] : [0, 0];
      scene.resize();
      if (flat) {
        centreFlat(flat, zoom, offset);
      } else {
        const padding = {top: 0, right: 0, bottom: 0, left: 0};
        await scene.setCenter([settled.lat, settled.lng], zoom, {pitch: 0, duration: 0, padding, offset});
      }
      if (latest()) applying = false;
    } catch {
      if (latest()) report({text: NO_MAP, point: null});
    }
  }

  /** The flat map stands on whole pixels, so the foot goes to where its point has really come. */
  function centreFlat(flat: FlatMap, zoom: number, [x, y]: [number, number]): void {
    flat.setView([settled.lat, settled.lng], zoom, {animate: false});
    flat.panBy([-Math.round(x), -Math.round(y)], {animate: false});
    if (!frame) return;
    const inLayer = flat.project([settled.lat, settled.lng]).subtract(flat.getPixelOrigin());
    const {x: footX, y: footY} = flat.layerPointToContainerPoint(inLayer);
    frame = {...frame, x: footX, y: footY};
    placeFoot();
  }

  function placeFoot(): void {
    if (!frame) return;
    const {style} = element('pin-overlay');
    style.setProperty('--pin-x', `${frame.left + frame.x}px`);
    style.setProperty('--pin-y', `${frame.top + frame.y}px`);
  }

  function getPoint(): LatLng | null {
    if (!current()) return null;
    if (!map) return chosen;
    if (applying || moving) return null;
    return pointUnderFoot(map);
  }

  function pointUnderFoot(map: MobilitySceneProxy): LatLng | null {
    if (!map.getMap() && !map.getFlatMap()) return settled; // another map is being built under the pin
    const foot: [number, number] | null = frame && [frame.x, frame.y];
    const {lat, lng} =
      (foot && (map.getMap()?.unproject(foot) ?? map.getFlatMap()?.containerPointToLatLng(foot))) ?? map.getCenter();
    return Number.isFinite(lat) && Number.isFinite(lng) ? {lat, lng} : null;
  }

  // The map moves

  /** Answers whether another map has taken the place of the one listened to so far. */
  function listenForMoves(): boolean {
    const renderer = map?.getMap() ?? map?.getFlatMap() ?? null;
    if (renderer === listened) return false;
    const replaced = listened !== null;
    listened?.off('movestart', moveStarted);
    listened = renderer;
    renderer?.on('movestart', moveStarted);
    return replaced;
  }

  /** The renderer also moves by itself, as after every change of its size; only a hand's move carries its event. */
  function moveStarted(event: object): void {
    const byHand = map?.getFlatMap() || ('originalEvent' in event && event.originalEvent);
    if (applying || !byHand || !current()) return;
    moving = true;
    uncheck();
  }

  function moveEnded(): void {
    if (applying || !current()) return;
    const replaced = listenForMoves();
    const byHand = moving && !replaced;
    moving = false;
    if (byHand) {
      settled = getPoint() ?? settled;
      check();
      reframe(); // the sheet may have grown meanwhile
    } else if (replaced || !samePinPoint(getPoint(), settled)) {
      frame = null;
      reframe(); // the place stays under the foot, to the pixel
    }
  }

  // What stands at the point

  function uncheck(): void {
    clearTimeout(resting);
    lookup.abort();
    lookup = new AbortController();
    report({text: 'Проверяваме адреса…', point: null});
  }

  function check(): void {
    uncheck();
    const {signal} = lookup;
    resting = setTimeout(() => void look(signal), REST);
  }

  async function look(signal: AbortSignal): Promise<void> {
    await framing;
    const point = signal.aborted ? null : getPoint();
    if (!point) return;
    settled = point;

    const answer = await addressAt(point, signal);
    if (signal.aborted || !samePinPoint(point, getPoint())) return;
    if (answer?.in_service_area !== true) {
      const text = answer ? 'Адресът е извън зоната на обслужване.' : 'Премести маркера и опитай пак.';
      report({text, point: null});
      return;
    }
    if (landmark && metresBetween(point, landmark) < 1) {
      report({text: 'Премести маркера от обекта до мястото за спиране.', point: null});
      return;
    }

    const onEdited = samePinPoint(point, edited);
    const found = describe(point, labelAt(answer.address ?? '', onEdited));
    report(found);
    if (onEdited && gpsFix) void refineStreet(found, signal);
  }

  async function addressAt({lat, lng}: LatLng, signal: AbortSignal): Promise<ReverseAnswer | null> {
    const purpose = target === 'pickup' && !saving ? 'pickup' : 'destination';
    const query = new URLSearchParams({
      lat: String(lat),
      lng: String(lng),
      purpose,
      ...(landmark && {label: 'street'}),
    });
    return limited(signal, limit => ask('GET', `/api/geo/reverse?${query}`, {signal: limit, read: addressFrom}));
  }

  function labelAt(address: string, onEdited: boolean): string {
    if (!onEdited) return address;
    const own = landmark ? '' : bookingPlace(edited, '');
    if (own && own !== MY_LOCATION_LABEL) return own;
    return gpsFix ? pickupAddressAtFix(address, gpsFix) : address;
  }

  function describe({lat, lng}: LatLng, address: string): Report & {point: ValidatedPoint} {
    const text = bookingPlace({address}, UNNAMED[target]);
    const name = landmark?.name?.trim();
    if (!landmark) return {text, point: {lat, lng, address: address.trim() ? address : text}};
    const stop = bookingPlace({address}, 'Избрано място за слизане');
    return {
      text,
      point: {lat, lng, address: name && name !== stop ? `${name} · ${stop}` : stop, ...(name && {name})},
    };
  }

  /** Only the label gets better; the point stays as it was checked. */
  async function refineStreet({point}: {point: ValidatedPoint}, signal: AbortSignal): Promise<void> {
    const vague = point.address === MY_LOCATION_LABEL || point.address.startsWith('Точка до ');
    if (!vague || !gpsFix) return;
    const street = await limited(signal, async limit => map?.lookupPickupStreet?.(gpsFix, limit));
    if (!street || signal.aborted || !samePinPoint(point, getPoint())) return;
    const address = `Близо до ${street}`;
    report({text: address, point: {...point, address}});
  }

  function dispose(): void {
    clearTimeout(resting);
    lookup.abort();
    map?.off('moveend', moveEnded);
    listened?.off('movestart', moveStarted);
    sizes?.disconnect();
    const {style} = element('pin-overlay');
    style.removeProperty('--pin-x');
    style.removeProperty('--pin-y');
  }

  /** Asks again about a place that the server could not be asked about. */
  function retry(): void {
    if (getPoint()) check();
  }

  return {enter, resize: () => reframe(), getPoint, retry, dispose};
}

export type PinEditor = ReturnType<typeof createPinEditor>;

const UNNAMED: Record<PinTarget, string> = {
  pickup: 'Избрано място за вземане',
  dropoff: 'Избрана дестинация',
  stop: 'Избрана междинна спирка',
};

function measurePinFrame(): PinFrame | null {
  const box = (id: string) => element(id).getBoundingClientRect();
  return pinFrame(box('mobility-map-root'), box('pin-sheet'), box('btn-pin-back'));
}

function metresBetween(pin: LatLng, place: LatLng): number {
  const eastward = (place.lng - pin.lng) * Math.cos((pin.lat * Math.PI) / 180);
  return Math.hypot(place.lat - pin.lat, eastward) * METRES_PER_DEGREE;
}

/** The answer of one lookup; null when it failed, took too long or is no longer wanted. */
async function limited<Answer>(
  signal: AbortSignal,
  ask: (limit: AbortSignal) => Promise<Answer | null | undefined>,
): Promise<Answer | null> {
  const lookup = new AbortController();
  const abort = () => lookup.abort();
  signal.addEventListener('abort', abort);
  try {
    return (await soon(ask(lookup.signal), LOOKUP_LIMIT)) ?? null;
  } catch {
    return null;
  } finally {
    abort();
    signal.removeEventListener('abort', abort);
  }
}

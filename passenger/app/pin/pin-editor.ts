import type {LatLng} from '../../../shared/records.ts';
import type {FlatMap, MobilitySceneProxy, RendererMap} from '../../active/types.ts';
import {element} from '../../page/library.ts';
import {paintPassengerGps} from '../device-position.ts';
import {clearLayers, mapFor} from '../map-host.ts';
import {type PinFrame, pinFrame, sameFrame} from './pin-frame.ts';
import {createPinPlace, type PinSubject, type Report, samePinPoint} from './pin-place.ts';

const ZOOM = 17;
const NO_MAP = 'Картата не се зареди. Опитай пак.';

/**
 * The pin stands still and the map moves beneath it. This follows the point under its foot, on either kind of map, and
 * has every place looked up where it comes to rest. `report` hears what is known of the present point.
 */
export function createPinEditor(
  subject: PinSubject,
  {current, report}: {current(): boolean; report(known: Report): void},
) {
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

  let listened: RendererMap | FlatMap | null = null;
  let sizes: ResizeObserver | null = null;

  const place = createPinPlace(subject, {
    async settle(stale) {
      await framing;
      const point = stale() ? null : getPoint();
      if (point) settled = point;
      return point;
    },
    getPoint,
    lookupStreet: async (fix, signal) => map?.lookupPickupStreet?.(fix, signal),
    report,
  });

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
    chosen = subject.edited;
    if (chosen) place.check();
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
    place.check();
    framing = applyFrame(map, version);
  }

  async function applyFrame(scene: MobilitySceneProxy, version: number): Promise<void> {
    const latest = () => current() && version === frameVersion;
    try {
      await scene.ready.catch(async () => {
        if (latest()) report({text: NO_MAP, point: null});
        await scene.whenStarted();
        if (latest()) place.check();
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
    place.leave();
  }

  function moveEnded(): void {
    if (applying || !current()) return;
    const replaced = listenForMoves();
    const byHand = moving && !replaced;
    moving = false;
    if (byHand) {
      settled = getPoint() ?? settled;
      place.check();
      reframe(); // the sheet may have grown meanwhile
    } else if (replaced || !samePinPoint(getPoint(), settled)) {
      frame = null;
      reframe(); // the place stays under the foot, to the pixel
    }
  }

  function dispose(): void {
    place.stop();
    map?.off('moveend', moveEnded);
    listened?.off('movestart', moveStarted);
    sizes?.disconnect();
    const {style} = element('pin-overlay');
    style.removeProperty('--pin-x');
    style.removeProperty('--pin-y');
  }

  /** Asks again about a place that the server could not be asked about. */
  function retry(): void {
    if (getPoint()) place.check();
  }

  return {enter, resize: () => reframe(), getPoint, retry, dispose};
}

export type PinEditor = ReturnType<typeof createPinEditor>;

function measurePinFrame(): PinFrame | null {
  const box = (id: string) => element(id).getBoundingClientRect();
  return pinFrame(box('mobility-map-root'), box('pin-sheet'), box('btn-pin-back'));
}

import {vi} from 'vitest';
import type {NavigationSnapshot, RideRecord} from '../../../shared/records.ts';
import {mobilityZoomCamera} from '../camera/camera.ts';
import type {CityParts} from '../map-scene/city-parts.ts';
import {FakeMap} from '../map-scene/renderer.fixture.ts';
import type {CameraFrame, LatLng, LngLat, RendererMap, RideSceneOptions} from '../types.ts';
import type {RideParts} from './ride-parts.ts';
import {Scene} from './scene.ts';

/** A map that really has a camera: jumps arrive at once, eases over their time, and from afar it lies flatter. */
class CameraMap extends FakeMap {
  camera: CameraFrame = {
    center: [24.75, 42.14],
    zoom: 16.4,
    bearing: 0,
    pitch: 0,
    padding: {top: 0, bottom: 0, left: 0, right: 0},
  };
  readonly #zoomCamera = mobilityZoomCamera();
  #ease = 0;

  override getZoom = () => this.camera.zoom;
  override getPitch = () => this.camera.pitch as 0;
  override getBearing = () => this.camera.bearing as 0;
  override getPadding = () => this.camera.padding;
  override getCenter = () => ({lng: this.camera.center[0], lat: this.camera.center[1]});
  override isMoving = () => this.#ease !== 0;
  override jumpTo = vi.fn((frame: Partial<CameraFrame>) => {
    this.#cancel();
    this.#look({...this.camera, ...frame});
  });
  override easeTo = vi.fn(({duration = 500, ...to}: Partial<CameraFrame> & {duration?: number}) => {
    this.#cancel();
    const from = this.camera;
    const start = performance.now();
    const mix = (a: number, b = a, t = 0) => a + (b - a) * t;
    const step = () => {
      const t = duration > 0 ? Math.min(1, (performance.now() - start) / duration) : 1;
      const center: LngLat = [mix(from.center[0], to.center?.[0], t), mix(from.center[1], to.center?.[1], t)];
      const turn = ((((to.bearing ?? from.bearing) - from.bearing + 180) % 360) + 360) % 360;
      this.#look({
        center,
        bearing: from.bearing + (turn - 180) * t,
        zoom: mix(from.zoom, to.zoom, t),
        pitch: mix(from.pitch, to.pitch, t),
        padding: t === 1 ? (to.padding ?? from.padding) : from.padding,
      });
      this.#ease = t < 1 ? requestAnimationFrame(step) : 0;
      if (t === 1) this.fire('moveend');
    };
    step();
  });
  override stop = vi.fn(() => this.#cancel());

  #look(frame: CameraFrame) {
    this.camera = {...frame, ...this.#zoomCamera.update(frame)};
  }

  #cancel() {
    if (!this.#ease) return;
    cancelAnimationFrame(this.#ease);
    this.#ease = 0;
    this.fire('moveend');
  }
}

export const PICKUP = {lat: 42.1437, lng: 24.7496, address: 'ул. „Гладстон“ 12'};
export const DROPOFF = {lat: 42.1346, lng: 24.7413, address: 'бул. „Руски“ 54'};
export const ASSIGNED_AT = '2026-05-14T08:00:00.000Z';

export function rideRecord(more: Partial<RideRecord> = {}): RideRecord {
  return {
    id: 'r_1',
    ride_number: 1,
    status: 'assigned',
    version: 1,
    address_version: 1,
    pickup: PICKUP,
    dropoff: DROPOFF,
    driver: {id: 'd_1', vehicle: {make: 'Hyundai', model: 'Ioniq', plate: 'РВ 1234 КН'}},
    times: {requested_at: ASSIGNED_AT, assigned_at: ASSIGNED_AT},
    payment_method: 'cash',
    ...more,
  };
}

export function fixAt({lat, lng}: LatLng, secondsAgo = 0, more = {}) {
  const ts = new Date(Date.now() - secondsAgo * 1000).toISOString();
  return {
    ride_id: 'r_1',
    driver_id: 'd_1',
    assigned_at: ASSIGNED_AT,
    lat,
    lng,
    ts,
    accuracy: 5,
    heading: 0,
    speed: 8,
    ...more,
  };
}

interface Wishes {
  options?: Partial<RideSceneOptions>;
  parts?: CityParts;
  rideParts?: RideParts;
  /** Answers each request for a snapshot. */
  snapshot?: () => NavigationSnapshot | Promise<NavigationSnapshot>;
}

/** The ride's map as a phone shows it, on a map that has loaded; with fake timers. */
export async function rideScene({options = {}, parts = {}, rideParts = {}, snapshot = () => ({})}: Wishes = {}) {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const screen = document.createElement('div');
  screen.id = 's-active';
  screen.className = 'visible';
  const container = document.createElement('div');
  container.checkVisibility = () => true; // the stand-in of a browser works out every style for it
  Object.defineProperties(container, {clientWidth: {value: 390}, clientHeight: {value: 844}});
  screen.append(container);
  document.body.replaceChildren(screen);

  const told: unknown[][] = [];
  const tell =
    (name: string) =>
    (...values: unknown[]) =>
      void told.push([name, ...values]);
  const requests: string[] = [];
  const scene = new Scene(
    {
      container,
      qualityLocked: false,
      qualityPreference: 'high',
      displayMode: '3d',
      onStatus: tell('status'),
      onEta: tell('eta'),
      onNavigation: tell('turn'),
      onViewMode: tell('view'),
      onFollow: tell('follow'),
      onRideFraming: tell('framing'),
      onRideFramed: tell('framed'),
      async request(path) {
        if (!path.startsWith('/api/rides/')) throw new Error('No service');
        requests.push(path);
        return snapshot();
      },
      ...options,
    },
    parts,
    rideParts,
  );
  await scene.ready;
  warn.mockRestore();

  const map = new CameraMap();
  const renderer = map as unknown as RendererMap;
  scene.map = renderer;
  scene.loaded = true;
  scene.car.addTo(renderer);
  scene.content.addTo(renderer);
  scene.camera.cameraPadding = {top: 90, bottom: 330, left: 0, right: 0};
  told.length = 0;
  /** What was told of a kind since the last question. */
  const heard = (name: string) => {
    const found = told.filter(([kind]) => kind === name).map(([, ...values]) => values);
    told.splice(0, told.length, ...told.filter(([kind]) => kind !== name));
    return found;
  };
  return {scene, map, screen, container, requests, heard};
}

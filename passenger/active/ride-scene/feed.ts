import {RECONNECTING} from '../../../shared/connection.ts';
import {metresApart, validPosition} from '../../../shared/ground.ts';
import {inTime} from '../../../shared/in-time.ts';
import type {DriverPosition, NavigationSnapshot, RideRecord, VehicleFix} from '../../../shared/records.ts';
import {serviceNow} from '../../../shared/service-clock.ts';
import {steadyNow} from '../../../shared/steady-clock.ts';
import {poseTransitionTiming} from '../camera/camera.ts';
import {passengerRouteGuidance} from '../camera/camera-route.ts';
import {reduced} from '../map-scene/motion.ts';
import {lengthOf, passengerVehiclePose, roadHeading, routeCoordinates, splitRoute} from '../route/geometry.ts';
import type {LatLngPair, LngLat, VehiclePose} from '../types.ts';
import {RoadKeeper} from './road-keeper.ts';
import type {Scene} from './scene.ts';

const AHEAD = 30_000; // ms that a fix may be dated ahead of this device's clock
const STALE = 60_000; // ms; an older fix is shown as the last known position
const CONTINUES = 15_000; // ms; after a longer gap the last place says nothing about the next
const ASK_EVERY = 3000; // ms
const LEADS_ON = 8; // m from where the taxi waits to where the trip begins
const ANSWER = 15_000; // ms; whoever has not answered by then has failed

const FAILED = 'Обновяването на маршрута не успя';
const NO_CAR = 'Очакваме позицията на автомобила';
const LAST_KNOWN = 'Последна известна позиция';

/** What of a record makes the map begin anew. Kept as text, since the page may change a record in place. */
interface RideKeys {
  assignment: string;
  status: string;
  address: string;
}

function rideKeys({id, driver, times, status, address_version, pickup, dropoff, stops}: RideRecord): RideKeys {
  const place = (point?: {lat?: number; lng?: number; address?: string} | null) => [
    point?.lat ?? null,
    point?.lng ?? null,
    point?.address ?? null,
  ];
  const halts = Array.isArray(stops) ? stops.map(place) : [];
  return {
    assignment: JSON.stringify([id, driver?.id, times?.assigned_at, driver?.vehicle?.plate]),
    status,
    address: JSON.stringify([address_version ?? null, place(pickup), place(dropoff), halts]),
  };
}

const samePlace = (a: VehiclePose | null, b: VehiclePose) =>
  a?.lat === b.lat && a.lng === b.lng && a.heading === b.heading;

/**
 * The ride, its car's fixes and the server's navigation snapshots, and what the map makes of them. Fixes carry times of
 * the epoch; everything that moves on the screen runs on `performance.now()`.
 */
export class RideFeed {
  readonly #scene: Scene;
  readonly #keeper = new RoadKeeper();
  ride: RideRecord | null = null;
  /** A snapshot that was asked for under an older version is dropped. */
  version = 0;
  /** The live events arrive. */
  connected = true;
  /** The newest fix as it was reported. */
  position: VehicleFix | null = null;
  /** The map was hidden when a ride wanted it laid out. */
  resizeOwed = false;

  #keys: RideKeys | null = null;
  #reframes = 0;
  #staleReported = 0;
  #expiry: ReturnType<typeof setTimeout> | undefined;
  /** The question for a snapshot that is under way; one from before a break of the line is given up. */
  #question: object | null = null;
  #askedAt = Number.NEGATIVE_INFINITY;
  #approximate = false;

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  /** Time of the newest fix, 0 without one. */
  get #lastTime(): number {
    return this.#scene.car.rawLocation?.ts ?? 0;
  }

  // ── The ride ───────────────────────────────────────────────────────────────────────────────────────────────────

  setRide(ride: RideRecord | null): void {
    const scene = this.#scene;
    if (!ride || scene.destroyed) return;
    const {view, composition, departure, found, recapping, taxi, camera, approach} = scene;
    const before = this.#keys;
    const keys = rideKeys(ride);
    const assigned = before?.assignment !== keys.assignment;
    const stepped = before?.status !== keys.status;
    const readdressed = !assigned && before.address !== keys.address;
    const reframes = assigned || stepped || readdressed;

    // Before anything changes: what the passenger sees now is where the next view begins.
    const follows = camera.follow && !view.manualExplore && view.mode === 'near';
    const continues = stepped && !assigned && follows && scene.loaded && validPosition(scene.car.pose) && !reduced();
    const origin = continues ? composition.cameraOrigin() : null;

    if (assigned) {
      this.#clearExpiry();
      this.#staleReported = 0;
      scene.route.presentationStale = false;
      taxi.forgetFraming();
      departure.cancel();
      view.cancelReturn();
      if (scene.car.animation) scene.suspend();
      recapping.forget();
      found.forget();
    }
    scene.presentation.setRide(ride, performance.now(), {visible: scene.isVisible(), reducedMotion: reduced()});
    if (assigned) {
      this.position = null;
      scene.car.forget();
      this.#keeper.forget();
      view.manualExplore = false;
    }
    this.ride = ride;
    this.#keys = keys;
    taxi.retireModel();
    if (!reframes) {
      if (this.resizeOwed) this.#layOut(false);
      return;
    }

    approach.reset();
    if (assigned || stepped) {
      found.hold(assigned && ride.status === 'assigned');
      scene.mode = ride.status === 'in_progress' ? 'navigation' : 'approach';
      composition.approachOverviewWeight = 0;
      scene.route.applyRouteMaterial();
    }
    if (assigned) {
      camera.follow = true;
      scene.options.onFollow(true);
      view.setMode('near');
    }
    scene.setTraffic(null);
    scene.route.setRoute([]);
    composition.forgetRoad();
    this.#guide(null);
    if (stepped) scene.map?.triggerRepaint();

    const waits = ride.status === 'assigned' || ride.status === 'waiting';
    if (ride.status === 'in_progress') scene.setTarget(ride.dropoff, {kind: 'dropoff'});
    else scene.setTarget(ride.pickup, {kind: 'pickup', label: waits ? 'Вземане' : null});
    composition.assumeState();
    this.version++;
    this.#reframes++;
    if (stepped) {
      view.phaseResumed = false;
      // The boarding window lies over the map: the camera leaves from here when it is seen again. A window that was there
      // before the map has covered a camera that never went to the car.
      const beneath = ride.status === 'in_progress' && scene.covered && taxi.framed;
      view.phaseOrigin = beneath && origin ? {...origin, pose: departure.lastSeen ?? origin.pose} : null;
      if (origin && scene.isVisible()) view.startReturn(origin);
    }
    scene.options.onEta?.(null, null);
    void this.refresh();
    // With the car, the camera finds the new way by itself.
    this.#layOut(!origin && !(readdressed && !stepped && follows));
  }

  /** Once there is a map: gives it its size and, unless the passenger looks around, the car. */
  #layOut(recenters: boolean): void {
    const scene = this.#scene;
    const mine = this.#reframes;
    this.resizeOwed = false;
    void scene.ready.then(() => {
      if (scene.destroyed || mine !== this.#reframes) return;
      scene.approach.paint();
      if (!scene.isVisible()) {
        this.resizeOwed = true;
        return;
      }
      if (!scene.gestures.gestureOrigin) scene.resize(); // the renderer would forget the touch
      if (recenters && !scene.view.manualExplore) scene.recenter();
    });
  }

  // ── The car ────────────────────────────────────────────────────────────────────────────────────────────────────

  accept(fix: DriverPosition, {allowPositionEta = false} = {}): void {
    const scene = this.#scene;
    const {ride} = this;
    if (scene.destroyed || !ride || !this.#isOurs(fix, ride)) return;
    const now = serviceNow();
    const time = Date.parse(fix.ts);
    if (!(time <= now + AHEAD)) return;
    const stale = now - time >= STALE;
    // Also when a newer fix has overtaken this one: the estimate is the newest there is.
    if (allowPositionEta && !stale) scene.options.onEta?.(fix.eta_s ?? null, time, fix.eta_approximate === true);
    const last = this.#lastTime;
    if (time < last) return;
    if (time === last) {
      if (stale) this.#checkFreshness();
      return;
    }

    const {car, camera, composition, view, route} = scene;
    route.presentationStale = stale;
    if (!stale) {
      this.#staleReported = 0;
      scene.options.onStatus('gps', '');
    }
    if (!car.pose && !stale) route.reachBack(ride.route_geometry, fix);
    const previous = last && time - last <= CONTINUES ? car.targetPose : null;
    const gap = last ? (time - last) / 1000 : 0;
    const road = this.#roadUnder;
    if (ride.status === 'in_progress' && !this.#keeper.keeps) {
      this.#keeper.expect(routeCoordinates(ride.route_geometry));
    }
    const kept = this.#keeper.next({
      road: this.#isParked ? this.#tripFrom(fix) : this.#keeper.keeps ? route.coordinates : road,
      fix,
      gap,
      age: (now - time) / 1000,
      drawn: car.pose,
      setsOff: ride.status === 'in_progress',
    });
    const display = kept?.pose ?? passengerVehiclePose(road, fix, previous, car.cameraSpeed);
    // The passenger looks for a taxi that waits: it stands there at once.
    const drive = ride.status === 'waiting' && !previous ? null : (kept?.drive ?? null);
    const {duration} = poseTransitionTiming({
      elapsedMs: last ? time - last : Number.NaN,
      hasPrevious: car.pose !== null,
      reducedMotion: reduced(),
      path: drive && lengthOf(drive.path),
      speed: drive?.speed,
    });
    const {remaining, changed} = composition.updateCameraContext({...fix, ...display}, {rendered: duration > 0});

    this.position = {...fix};
    scene.setPose({...fix, ts: time}, false, display, drive);
    this.#reachBack();
    this.#scheduleExpiry(time);

    scene.approach.observe(fix);
    if (ride.status === 'in_progress') scene.recapping.trip.record(display, road);
    if (scene.isVisible() && !camera.follow && !view.manualExplore && !route.recapRoute) {
      camera.follow = true;
      scene.options.onFollow(true);
    }
    // Guidance measures from the fix itself, never from the car that was moved onto the road.
    const exact = display.lat === fix.lat && display.lng === fix.lng;
    this.updateNavigation(exact ? remaining : undefined);
    if (changed) composition.settle();
    if (steadyNow() - this.#askedAt >= ASK_EVERY) void this.refresh();
  }

  /**
   * A road is planned from where the service has seen the car: beside its street, or a good way ahead of where it is drawn.
   * Null where the road that is shown leads there already.
   */
  #wayTo(road: readonly LngLat[], shown: readonly LngLat[]): readonly LngLat[] | null {
    const {pose, targetPose} = this.#scene.car;
    const drawn = pose ?? targetPose; // the first one is painted in the next frame
    return drawn && this.ride?.status !== 'waiting' ? this.#keeper.reachBack(road, shown, drawn) : null;
  }

  #reachBack(): void {
    const {route} = this.#scene;
    const road = this.#wayTo(route.coordinates, route.road);
    if (road) route.present(road);
  }

  /** Nothing is left for the car to drive: the road of a ride that waits is the passenger's trip. */
  get #isParked(): boolean {
    const {road} = this.#scene.route;
    return this.ride?.status === 'waiting' || (road.length > 1 && roadHeading(road, 0) === null);
  }

  /** What tells where on a road a position puts the car: the passenger's trip, too, until its road is planned. */
  get #roadUnder(): readonly LngLat[] {
    const {road} = this.#scene.route;
    const begins = this.ride?.status === 'in_progress' && road.length === 0;
    return this.#isParked || begins ? routeCoordinates(this.ride?.route_geometry) : road;
  }

  /** The passenger's trip, once it is driven, or where it leads on from where the car waits: it may begin in another street. */
  #tripFrom(fix: VehicleFix): readonly LngLat[] {
    const trip = this.#roadUnder;
    if (this.ride?.status === 'in_progress' && !this.#keeper.keeps) return trip;
    const car = this.#scene.car.targetPose ?? passengerVehiclePose(trip, fix);
    const [lng, lat] = trip[0] ?? [];
    return lng !== undefined && lat !== undefined && metresApart(car, {lng, lat}) < LEADS_ON ? trip : [];
  }

  #isOurs(fix: DriverPosition, {id, driver, times}: RideRecord): boolean {
    const {driver_id = driver?.id, assigned_at = times.assigned_at} = fix;
    return fix.ride_id === id && validPosition(fix) && driver_id === driver?.id && assigned_at === times.assigned_at;
  }

  // ── Freshness ──────────────────────────────────────────────────────────────────────────────────────────────────

  #scheduleExpiry(time: number): void {
    this.#clearExpiry();
    const left = time + STALE - serviceNow();
    if (left <= 0) {
      this.#checkFreshness();
      return;
    }
    this.#expiry = setTimeout(() => {
      if (this.#scene.destroyed || time !== this.#lastTime) return;
      if (!this.#checkFreshness()) this.#scheduleExpiry(time); // the device's clock was set
    }, left);
  }

  /** True when the newest fix is old; that is said once. */
  #checkFreshness(): boolean {
    const {car, route, options, composition} = this.#scene;
    const time = this.#lastTime;
    if (!time || !(car.pose ?? this.position) || serviceNow() - time < STALE) return false;
    if (this.#staleReported === time) return true;
    this.#staleReported = time;
    route.presentationStale = true;
    route.clearPresentationRoute();
    options.onStatus('gps', LAST_KNOWN);
    options.onEta?.(null, null);
    this.#guide(null);
    composition.settle();
    return true;
  }

  #clearExpiry(): void {
    clearTimeout(this.#expiry);
  }

  // ── Route and turns ────────────────────────────────────────────────────────────────────────────────────────────

  setRoute(
    geometry: readonly LatLngPair[],
    {approximate = false, reveal = false}: {approximate?: boolean; reveal?: boolean},
  ): void {
    const scene = this.#scene;
    const {route, composition} = scene;
    if (scene.destroyed) return;
    const before = route.coordinates;
    this.#approximate = approximate;
    route.setRoute(geometry, {approximate, reveal, wayTo: (road, shown) => this.#wayTo(road, shown)});
    scene.found.noteRoad();
    if (route.coordinates !== before && this.position) {
      composition.updateCameraContext({...this.position, ...scene.car.targetPose});
      this.#alignLater(before.length === 0);
    }
    this.updateNavigation();
  }

  /** After the snapshot's own fix has had its turn: a car that came before its first road moves onto it. */
  #alignLater(first: boolean): void {
    const scene = this.#scene;
    const {map, route} = scene;
    const {version} = this;
    const road = route.coordinates;
    queueMicrotask(() => {
      const current = !scene.destroyed && version === this.version && road === route.coordinates && map === scene.map;
      if (!current) return;
      if (first) this.#align();
      scene.composition.settle();
    });
  }

  #align(): void {
    const scene = this.#scene;
    const {car, route} = scene;
    const {position} = this;
    if (!position || !car.targetPose || !scene.isVisible()) return;
    const time = Date.parse(position.ts);
    if (time !== this.#lastTime || serviceNow() - time >= CONTINUES) return;
    route.reachBack(this.ride?.route_geometry, position);
    if (this.#keeper.keeps || (car.pose && car.animation)) return;
    const road = this.#roadUnder;
    const age = (serviceNow() - time) / 1000;
    const kept = this.#keeper.next({
      road: this.#isParked ? this.#tripFrom(position) : road,
      fix: position,
      gap: 0,
      age,
      drawn: null,
    });
    const display = kept?.pose ?? passengerVehiclePose(road, position, null, car.cameraSpeed);
    if (!samePlace(car.targetPose, display)) scene.setPose({...position, ts: time}, true, display);
  }

  updateNavigation(remaining?: readonly LngLat[]): void {
    const {ride, position} = this;
    if (!position || ride?.status !== 'in_progress' || this.#approximate) {
      this.#guide(null);
      return;
    }
    const {route, car} = this.#scene;
    const ahead = splitRoute(route.road, car.pose).remaining; // the position may lie beside a street that has been driven
    this.#guide(
      passengerRouteGuidance({
        remaining: remaining ?? splitRoute(ahead, position).remaining,
        position,
        ageMs: Math.max(0, serviceNow() - this.#lastTime), // the service's clock may be a little ahead
        status: ride.status,
      }),
    );
  }

  #guide(cue: ReturnType<typeof passengerRouteGuidance>): void {
    this.#scene.options.onNavigation?.(cue);
  }

  // ── Snapshots ──────────────────────────────────────────────────────────────────────────────────────────────────

  /** Reads where the server sees the car, its road and its arrival; never two at a time. */
  async refresh(): Promise<void> {
    const scene = this.#scene;
    const {ride, version} = this;
    if (scene.destroyed || !ride || this.#question || scene.route.recapRoute) return;
    const mine = {};
    this.#question = mine;
    const isCurrent = () =>
      !scene.destroyed && mine === this.#question && version === this.version && !scene.route.recapRoute;
    this.#askedAt = steadyNow();
    try {
      const work = scene.request(`/api/rides/${encodeURIComponent(ride.id)}/navigation`);
      const snapshot = (await inTime(work, ANSWER)) as NavigationSnapshot;
      if (isCurrent()) this.#apply(snapshot, ride);
    } catch {
      if (isCurrent()) {
        scene.approach.navigation(null);
        scene.approach.paint();
        this.#guide(null);
        scene.options.onStatus('connection', FAILED);
      }
    }
    if (mine !== this.#question) return;
    this.#question = null;
    if (!scene.destroyed && version !== this.version) void this.refresh();
  }

  /** The passenger looks at the map again: what it has may have grown old meanwhile. */
  catchUp(): void {
    if (!this.#scene.isVisible()) return;
    this.#reachBack();
    if (steadyNow() - this.#askedAt >= ASK_EVERY) void this.refresh();
  }

  #apply(snapshot: NavigationSnapshot, {id}: RideRecord): void {
    const scene = this.#scene;
    const {ride, connected} = this;
    if (!ride || !matches(snapshot, ride)) return;
    const {route, position, assignment, eta_s, eta_approximate} = snapshot;
    scene.approach.navigation(assignment ? snapshot : null);
    scene.setRoute(route?.geometry ?? [], {approximate: route?.approximate === true});

    const traffic = route?.traffic ?? null;
    const verified = assignment && connected && route?.approximate === false && traffic?.provider === 'tomtom_orbis';
    scene.setTraffic(ride.status !== 'assigned' || verified ? traffic : null);

    if (validPosition(position)) {
      const {driver_id, assigned_at} = assignment ?? {};
      const ours = assignment ? {driver_id, assigned_at} : {};
      const fix = {...position, ...ours, ride_id: id, eta_s: eta_s ?? null, eta_approximate: eta_approximate === true};
      this.accept(fix as DriverPosition, {allowPositionEta: true});
    } else if (this.#lastTime) {
      this.#checkFreshness();
    } else {
      scene.options.onEta?.(null, null);
      scene.options.onStatus('gps', NO_CAR);
    }
    scene.approach.paint();
    if (scene.view.mode === 'route') scene.overview();
    scene.options.onStatus('connection', '');
  }

  /** The server has a new snapshot. */
  navigationChanged(): void {
    if (this.#scene.destroyed || !this.ride) return;
    this.version++;
    this.#scene.approach.reset();
    this.#scene.options.onEta?.(null, null);
    this.#askedAt = Number.NEGATIVE_INFINITY;
    void this.refresh();
  }

  connection(connected: boolean): void {
    const scene = this.#scene;
    if (scene.destroyed) return;
    if (connected && !this.connected) this.#question = null; // its answer may have been lost
    this.connected = connected;
    scene.options.onStatus('connection', connected ? '' : RECONNECTING);
    if (connected) {
      void this.refresh();
      return;
    }
    scene.approach.reset();
    if (this.ride?.status === 'assigned') scene.setTraffic(null);
    this.#guide(null);
  }

  destroy(): void {
    this.version++;
    this.#clearExpiry();
  }
}

/** Whether a snapshot tells of this very assignment, in its present status. */
function matches(snapshot: NavigationSnapshot, ride: RideRecord): boolean {
  const {ride_id, status, assignment} = snapshot;
  if (ride_id != null && ride_id !== ride.id) return false;
  if (status != null && status !== ride.status) return false;
  if (!assignment) return true;
  return assignment.driver_id === ride.driver?.id && assignment.assigned_at === ride.times.assigned_at;
}

import type {Marker as FlatMarker} from 'leaflet';
import {Marker} from 'maplibre-gl';
import {validPosition} from '../../../shared/ground.ts';
import {flatMapWidget} from '../../../shared/lib/flat-map-widget.ts';
import {page} from '../../../shared/page-scope.ts';
import {PASSENGER_NAVIGATION_VEHICLE_SCALE, poseTransitionTiming, wrappedDifference} from '../camera/camera.ts';
import {
  alongPath,
  interpolatePose,
  lengthOf,
  nearestRoutePoint,
  type Route,
  routePoseTransition,
} from '../route/geometry.ts';
import type {CameraFrame, FlatMap, PoseFix, RendererMap, VehiclePose} from '../types.ts';
import {DriverFrame} from './driver-frame.ts';
import {taxiPlanMarker} from './map-marks.ts';
import type {MapScene} from './map-scene.ts';
import {reduced} from './motion.ts';

const ALIGN_MS = 350; // a fix that is shown already moves onto the road that came after it
const ON_ROAD = 30; // m; further from the road than this, the car keeps its own place
/** The detailed car stands from here on. */
const MODEL_ZOOM = {passenger: 16, other: 17};

/** Degrees that the car turns at most, in a ms and in a picture: it must not turn on the spot where its road is planned anew. */
const TURN = {perMs: 0.24, atOnce: 24};

/** ms between two paints of a car that moves; its last frame is always painted. */
const PAINT = {lean: 32, low: 50};
/** ms between two cuts of the route at the car, where no ribbon does it within the same frame. */
const CUT = {passenger: 150, flat: 45, other: 250};

export interface Drive {
  path: Route;
  /** At which the car itself drives, m/s. */
  speed: number;
}

/** The car: moves it from fix to fix along its road and picks the way it is drawn. */
export class VehicleMotion {
  readonly #scene: MapScene;
  /** Where the car is drawn now. */
  pose: VehiclePose | null = null;
  /** Where its present movement ends. */
  targetPose: VehiclePose | null = null;
  /** Metres per second, of the newest fix. */
  cameraSpeed = 0;
  /** The handle of the next frame of a movement; 0 at rest. */
  animation = 0;
  /** When the newest fix came (`performance.now()`). */
  presentationAcceptedAt = Number.NEGATIVE_INFINITY;
  /** The newest fix as it was reported, its time in milliseconds since the epoch. */
  rawLocation: {lat: number; lng: number; ts: number} | null = null;
  /** Keeps the car's size of a ride in every mode. */
  stablePassengerVehicleScale = false;

  #lastPaint = 0;
  #lastCut = 0;
  #marker: Marker | null = null;
  #attached = false;
  /** Of the container, px; measured when the map is laid out, never in a frame. */
  size = {width: 0, height: 0};
  #flatCar: {map: FlatMap; marker: FlatMarker; plan: HTMLElement | null} | null = null;

  readonly driverFrame: DriverFrame;

  constructor(scene: MapScene) {
    this.#scene = scene;
    this.driverFrame = new DriverFrame(scene);
  }

  /** A map is new; its marker is made when the car is first shown as one. */
  addTo(map: RendererMap): void {
    const measure = () => {
      const {clientWidth: width = 0, clientHeight: height = 0} = this.#scene.element ?? {};
      this.size = {width, height};
    };
    measure();
    map.on('resize', measure);
  }

  /** The map is about to go: its marker comes off. */
  leaveMap(): void {
    this.#marker?.remove();
    this.#marker = null;
    this.#attached = false;
    this.#flatCar = null;
  }

  /** The car is another one: nothing of the old one is true. */
  forget(): void {
    this.#halt();
    this.pose = null;
    this.targetPose = null;
    this.rawLocation = null;
    this.cameraSpeed = 0;
    this.presentationAcceptedAt = Number.NEGATIVE_INFINITY;
    this.#marker?.remove();
    this.#attached = false;
    this.#flatCar?.marker.remove();
    this.#flatCar = null;
  }

  // ── From fix to fix ────────────────────────────────────────────────────────────────────────────────────────────

  /**
   * `displayTarget` is where the caller wants the car shown instead of the fix itself. `immediate` puts it there at once;
   * for the fix that is shown already, the car glides over to its new target. `drive` is how it gets there from where it
   * is drawn, where that is known: a street may be driven twice.
   */
  setPose(fix: PoseFix, immediate = false, displayTarget: VehiclePose | null = null, drive: Drive | null = null): void {
    const scene = this.#scene;
    const time = fixTime(fix);
    const last = this.rawLocation?.ts;
    if (scene.destroyed || !validPosition(fix) || !Number.isFinite(time)) return;
    if (!immediate && last !== undefined && time <= last) return;

    this.driverFrame.noteDriverDeparture(fix);
    const aligns = immediate && displayTarget !== null && time === last;
    const {interpolate, duration} = poseTransitionTiming({
      elapsedMs: aligns ? ALIGN_MS : last ? time - last : Number.NaN,
      hasPrevious: this.pose !== null,
      immediate: immediate && !aligns,
      reducedMotion: reduced(),
      path: drive && lengthOf(drive.path),
      speed: drive?.speed,
    });
    if (!aligns) {
      this.rawLocation = {lat: fix.lat, lng: fix.lng, ts: time};
      this.presentationAcceptedAt = performance.now();
      this.cameraSpeed = Number.isFinite(fix.speed) ? Math.max(0, fix.speed ?? 0) : 0;
      if (this.pose && (!interpolate || immediate)) scene.route.clearPresentationRoute();
    }

    const target = displayTarget ?? this.#onRoad(fix);
    const visible = scene.isVisible();
    if (displayTarget && target === this.targetPose && this.animation && visible && !immediate) return;

    this.targetPose = target;
    if (!visible) {
      this.pose = target;
      scene.suspend();
      return;
    }
    if ((scene.loaded || scene.flatMap) && this.pose && samePose(this.pose, target)) {
      this.#halt();
      this.pose = target;
      scene.updateRoute();
      return;
    }
    this.#wantModel();
    this.#halt();
    this.#glide(interpolate && this.pose ? this.pose : target, target, duration, displayTarget !== null, drive?.path);
  }

  /** The fix, moved onto the route where it lies close to it. */
  #onRoad({lat, lng, heading}: PoseFix): VehiclePose {
    const target = {lat, lng, heading: Number.isFinite(heading) ? (heading ?? 0) : (this.pose?.heading ?? 0)};
    const {coordinates} = this.#scene.route;
    if (coordinates.length < 2 || this.driverFrame.driverOfferPreview) return target;
    const {distanceM, point} = nearestRoutePoint(coordinates, target);
    return distanceM < ON_ROAD ? {...target, lng: point[0], lat: point[1]} : target;
  }

  #halt(): void {
    cancelAnimationFrame(this.animation);
    this.animation = 0;
    this.#scene.frames.window.pause();
  }

  #glide(from: VehiclePose, target: VehiclePose, duration: number, matched: boolean, path: Route | null = null): void {
    const scene = this.#scene;
    const {passenger, route, layers} = scene;
    const deadline = performance.now() + duration;
    let start = from;
    let started = deadline - duration;
    let previous = started;
    let {road} = route;
    const alongRoad = () =>
      passenger && !this.driverFrame.driverOfferPreview && deadline > started && start !== target
        ? routePoseTransition(road, start, target, {durationMs: deadline - started, matched})
        : null;
    let along = path && duration > 0 && start !== target ? alongPath(path, from, target, duration) : alongRoad();
    let frame = 0;

    const step = (now: number) => {
      if (scene.destroyed || !scene.isVisible()) {
        this.animation = 0;
        scene.suspend();
        return;
      }
      if (passenger && !path && road !== route.road && route.road.length > 0) {
        // Planned anew on the way: the car goes on from where it is and still arrives when it should.
        ({road} = route);
        if (validPosition(this.pose)) start = this.pose;
        started = Math.min(previous, deadline);
        along = alongRoad();
      }
      const turn = Math.min(TURN.atOnce, Math.max(0, now - previous) * TURN.perMs);
      previous = now;
      const t = deadline > started ? Math.min(1, Math.max(0, (now - started) / (deadline - started))) : 1;
      // At the target itself: a rounding beside it, every further fix of a car that stands would move it again.
      const next = t === 1 ? target : (along?.(t) ?? interpolatePose(start, target, t));
      this.pose = along && this.pose ? {...next, heading: turned(this.pose.heading, next.heading, turn)} : next;
      const last = t === 1 && this.pose.heading === next.heading;

      const ribbon = layers.routeMotion?.ready() ? layers.routeMotion : null;
      if (last || now - this.#lastPaint >= this.#paintEvery()) {
        ribbon?.setPose(route.routeProgressPose());
        scene.renderPose();
        this.#lastPaint = now;
      }
      if (!ribbon && (last || now - this.#lastCut >= this.#cutEvery())) {
        scene.updateRoute();
        this.#lastCut = now;
      }
      if (this.animation !== frame) return; // whoever was told of the paint has sent the car elsewhere
      frame = last ? 0 : requestAnimationFrame(step);
      this.animation = frame;
    };
    frame = requestAnimationFrame(step);
    this.animation = frame;
  }

  #paintEvery(): number {
    const {passenger, rendering, quality} = this.#scene;
    if (rendering.leanDriverMap && !rendering.explicitDriverDetail()) return PAINT.lean;
    return passenger || quality !== 'low' ? 0 : PAINT.low;
  }

  #cutEvery(): number {
    const {passenger, rendering, flatMap} = this.#scene;
    if (passenger && flatMap) return CUT.flat;
    return passenger && !(rendering.leanDriverMap && !rendering.explicitDriverDetail()) ? CUT.passenger : CUT.other;
  }

  /** Stops the movement; the car stands at its newest target. */
  suspend(): void {
    cancelAnimationFrame(this.animation);
    this.animation = 0;
    if (this.targetPose) this.pose = this.targetPose;
  }

  /** After a change of size: a movement that runs goes on, a car at rest stands at its target. */
  settle(): void {
    if (!this.animation && this.targetPose) this.pose = this.targetPose;
  }

  // ── Painting ───────────────────────────────────────────────────────────────────────────────────────────────────

  renderPose(): void {
    const scene = this.#scene;
    const {map, loaded, flatMap, camera, gestures, passenger, frames} = scene;
    if (!this.pose) return;
    if (flatMap) {
      this.#renderFlat(flatMap, this.pose);
      return;
    }
    if (!map || !loaded) return;
    const began = performance.now();
    this.#wantModel();
    if (camera.follow && !gestures.gestureOrigin && began >= camera.cameraTransitionUntil) {
      const frame = scene.cameraOptions();
      if (frame) map.jumpTo(frame, passenger ? {passengerFollowFrame: true} : undefined);
    }
    this.updateVehicleRepresentation();
    map.triggerRepaint();
    frames.window.notePoseCost(performance.now() - began);
  }

  #renderFlat(flatMap: FlatMap, pose: VehiclePose): void {
    const {passenger, driver, camera, gestures} = this.#scene;
    gestures.watchFlat(flatMap);
    if (this.#flatCar?.map !== flatMap) {
      const plan = passenger ? taxiPlanMarker(driver) : null;
      const widget = flatMapWidget();
      const icon = plan
        ? widget.divIcon({className: 'car-marker', html: plan, iconSize: [24, 38], iconAnchor: [12, 19]})
        : page.carIcon?.(pose.heading);
      const marker = widget.marker([pose.lat, pose.lng], {...(icon && {icon}), interactive: false, keyboard: false});
      this.#flatCar = {map: flatMap, marker: marker.addTo(flatMap), plan};
    }
    const {marker, plan} = this.#flatCar;
    marker.setLatLng([pose.lat, pose.lng]);
    if (plan) plan.style.rotate = `${Math.round(pose.heading)}deg`;
    if (camera.follow && !gestures.gestureOrigin && this.#scene.isVisible()) this.#scene.centerFallback(pose);
  }

  /** A marker, the compact car or the detailed one, as view and device allow. */
  updateVehicleRepresentation(): void {
    const scene = this.#scene;
    const {map, loaded, layers, displayMode, element} = scene;
    if (!map || !loaded || !this.pose) return;
    layers.ensurePassengerCityCars();
    this.#wantModel();
    const detailed = scene.vehicleModelVisible();
    const compact = !detailed && displayMode === '3d' && layers.passengerCars?.ready() === true;

    if (detailed || compact) {
      if (this.#attached) this.#marker?.remove();
      this.#attached = false;
    } else {
      this.#marker ??= this.#makeMarker();
      const marker = this.#marker;
      const {lng, lat, heading} = this.pose;
      const at = this.#attached ? marker.getLngLat() : null;
      if (at?.lng !== lng || at.lat !== lat) marker.setLngLat([lng, lat]);
      if (marker.getRotation() !== heading) marker.setRotation(heading);
      if (!this.#attached) marker.addTo(map);
      this.#attached = true;
    }
    const rendering = detailed ? '3d' : compact ? 'compact-3d' : 'sprite';
    if (element && element.dataset['vehicleRendering'] !== rendering) element.dataset['vehicleRendering'] = rendering;
  }

  #makeMarker(): Marker {
    const {passenger, driver} = this.#scene;
    const element = passenger ? taxiPlanMarker(driver) : plainCar();
    // On whole pixels a car that is seen from afar would move in steps.
    return new Marker({element, rotationAlignment: 'map', pitchAlignment: 'map', subpixelPositioning: true});
  }

  /** Has the detailed car loaded as soon as it could be seen. */
  #wantModel(): void {
    const {model, parts, rendering} = this.#scene;
    if (!parts.loadVehicle || model.ready || model.loading || model.attempted) return;
    if (this.#scene.vehicleModelEligible()) void rendering.applyQuality({preserveView: true});
  }

  // ── What the car may look like ─────────────────────────────────────────────────────────────────────────────────

  vehicleQualityAllowed(): boolean {
    const {displayMode, quality, rendering, model} = this.#scene;
    if (displayMode === '2d') return false;
    return quality === 'high' || quality === 'ultra' || (rendering.qualityPreference === 'auto' && model.kept);
  }

  vehicleModelEligible(): boolean {
    const scene = this.#scene;
    if (scene.destroyed || !scene.loaded || !this.pose) return false;
    return scene.vehicleQualityAllowed() && this.#isClose() && scene.isVisible();
  }

  vehicleModelVisible(): boolean {
    return this.#scene.model.ready && this.#scene.vehicleQualityAllowed() && this.#isClose();
  }

  #isClose(): boolean {
    const {map, passenger} = this.#scene;
    return map !== null && map.getZoom() >= (passenger ? MODEL_ZOOM.passenger : MODEL_ZOOM.other);
  }

  passengerVehicleScale(): number {
    return this.stablePassengerVehicleScale || this.#scene.mode === 'navigation'
      ? PASSENGER_NAVIGATION_VEHICLE_SCALE
      : 1.35;
  }

  /** The pose lifted onto a bridge deck, as every drawn car has it. */
  vehiclePose(): VehiclePose | null {
    const {passenger, layers} = this.#scene;
    if (!this.pose || !passenger) return this.pose;
    const {bridgeRoads} = layers;
    const lift = bridgeRoads?.visualPoseAt?.(this.pose);
    return {...this.pose, ...(lift ?? {altitude: bridgeRoads?.altitudeAt(this.pose) ?? 0, gradePitch: 0})};
  }

  /** The camera that rides with the car. */
  cameraOptions(): CameraFrame | null {
    const {quality, rendering, camera} = this.#scene;
    if (!this.pose) return null;
    const {lng, lat, heading} = this.pose;
    const {width, height} = this.size;
    const none = {top: 0, bottom: 0, left: 0, right: 0};
    const follow: CameraFrame = {
      center: [lng, lat],
      bearing: heading,
      zoom: quality === 'low' ? 16.4 : 18.15,
      pitch: rendering.displayPitch(),
      padding: camera.cameraPadding ?? (width < 760 ? {...none, top: 110} : {...none, top: 60, left: 240}),
    };
    return this.driverFrame.frame(follow, width, height) ?? follow;
  }
}

function fixTime({ts}: PoseFix): number {
  if (ts === undefined || ts === null) return Date.now();
  return typeof ts === 'number' ? ts : Date.parse(ts);
}

/** The heading on its way from one to another, at most so many degrees on. */
function turned(from: number, to: number, most: number): number {
  const turn = wrappedDifference(to, from);
  return Math.abs(turn) <= most ? to : (from + Math.sign(turn) * most + 360) % 360;
}

const samePose = (a: VehiclePose, b: VehiclePose) => a.lat === b.lat && a.lng === b.lng && a.heading === b.heading;

/** Body, roof and windscreen; the page's style gives them their shapes. */
function plainCar(): HTMLElement {
  const car = document.createElement('div');
  car.className = 'mobility-vehicle';
  car.append(...Array.from({length: 3}, () => document.createElement('span')));
  return car;
}

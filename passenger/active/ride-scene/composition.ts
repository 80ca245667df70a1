import {smoothUnit} from '../../../shared/clamp.ts';
import {validPosition} from '../../../shared/ground.ts';
import {
  blendCameraFrames,
  type CameraState,
  type FollowContext,
  passengerFollowCamera,
  rideCameraState,
  wrappedDifference,
} from '../camera/camera.ts';
import {
  keepApproachCarVisible,
  PASSENGER_APPROACH_OVERVIEW,
  PASSENGER_PAIR_BEARING_OFFSET,
  passengerApproachCamera,
  passengerApproachOverview,
  passengerPickupCamera,
} from '../camera/camera-pair.ts';
import {
  nextRouteTurnDistance,
  passengerCameraRoute,
  passengerCameraRouteFits,
  passengerRouteTurnFraming,
  remainingRouteDistance,
} from '../camera/camera-route.ts';
import {movedPicture} from '../camera/clear-view.ts';
import {direction, groundOffset} from '../camera/ground-fit.ts';
import {looksAlike, SteadyAim, SteadyCamera} from '../camera/steady-camera.ts';
import {reduced} from '../map-scene/motion.ts';
import {splitRoute} from '../route/geometry.ts';
import type {CameraFrame, Insets, LatLng, LngLat, RendererMap, ScreenPoint, VehiclePose} from '../types.ts';
import type {CameraOrigin} from './departure-camera.ts';
import {frameLoop} from './frame-loop.ts';
import type {Scene} from './scene.ts';

type Road = readonly LngLat[];

const APPROACH_ROUTE_SAMPLES = 48;

/** px of height that the panels leave, between which the flag gets room for its label below the header. */
const TALL = {from: 200, to: 300};
/** px between the map's edge, or the header, and the view of car and pickup, whose flag stands above its place. */
const FLAG = {low: 12, tall: 18};
const HEADER = 72; // px; it begins lower only where a notice lies above it
/** px of height in which car and pickup find room together; in less, only the car is shown. */
const PAIR = {from: 110, to: 160};
/** m within which a car that waits, or one that drives, is seen together with its flag. */
const [MEETING, AT_FLAG] = [100, 30];

interface Measured {
  context: FollowContext;
  state: CameraState;
}

/**
 * What the ride's map shows in one frame. The road is measured once for each fix; a frame only calculates, and always in
 * one order: follow, pickup, buildings; then whoever leads the camera there: departure, the way back to the car, or else
 * the steady hand that every other change goes through.
 */
export class RideComposition {
  readonly #scene: Scene;
  /** The share of the far overview in the last frame, 0 to 1. */
  approachOverviewWeight = 0;
  readonly #aim = new SteadyAim();
  readonly #hand = new SteadyCamera();
  /** Somebody else leads the camera: departure, or the way back to the car. */
  #led = true;
  #stopPainting: (() => void) | null = null;

  /** At the accepted fix. */
  #measured: Measured | null = null;
  /** At the drawn car, which is still on its way there. */
  #rendered: (Measured & {ahead: LatLng | null}) | null = null;
  readonly #approachRoute = new Float64Array(2 * APPROACH_ROUTE_SAMPLES);
  #approachRouteCount = 0;
  /** Where the whole picture has to move for car and flag to lie beside the map's buttons, px. */
  #aside: ScreenPoint = {x: 0, y: 0};

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  // ── Once for each fix ──────────────────────────────────────────────────────────────────────────────────────────

  /**
   * Reads the road ahead at an accepted position; `rendered` reads it for the drawn car too, which may still be before
   * a junction that the fix has passed.
   */
  updateCameraContext(
    position: LatLng & {speed?: number | null},
    {rendered = true} = {},
  ): {remaining: Road; changed: boolean} {
    const {route, car, ride, mode} = this.#scene;
    const speed = position.speed ?? 0;
    const {remaining} = splitRoute(route.coordinates, position);
    const origin = rendered && validPosition(car.pose) ? car.pose : position;
    const visual = splitRoute(route.road, origin).remaining;
    this.#sampleApproachRoute(ride?.status === 'assigned' ? visual : []);

    const measure = (road: Road, from: LatLng): Measured & {near: Road} => {
      const near = passengerCameraRouteFits(road, from) ? passengerCameraRoute(road) : [];
      const riding = mode === 'navigation' && ride?.status === 'in_progress';
      const context = {
        speed,
        nextTurnDistance: nextRouteTurnDistance(near),
        routeAheadDistance: remainingRouteDistance(near),
        turnFraming: riding ? passengerRouteTurnFraming(near, speed) : null,
      };
      const targetDistance = this.targetDistance(from);
      return {context, state: rideCameraState({status: ride?.status, targetDistance, ...context}), near};
    };
    const seen = measure(visual, origin);
    this.#rendered = {...seen, ahead: this.#scene.rideParts.roadAhead?.(seen.near) ?? null};
    const before = JSON.stringify(this.#measured);
    const {context, state} = measure(remaining, position);
    this.#measured = {context, state};
    return {remaining, changed: JSON.stringify(this.#measured) !== before};
  }

  /** The road is another one, or none. */
  forgetRoad(): void {
    this.#measured = null;
    this.#rendered = null;
    this.#approachRouteCount = 0;
  }

  /** Before the first measurement under a new status or target. */
  assumeState(): void {
    const {ride, car} = this.#scene;
    const targetDistance = this.targetDistance(car.pose);
    this.#measured = {context: {}, state: rideCameraState({status: ride?.status, targetDistance})};
  }

  /** Metres from the car to the flag; infinite while either is unknown. */
  targetDistance(from: LatLng | null): number {
    const {target} = this.#scene.content;
    if (!validPosition(from) || !validPosition(target)) return Number.POSITIVE_INFINITY;
    const {east, north} = groundOffset(from, target);
    return Math.hypot(east, north);
  }

  #sampleApproachRoute(road: Road): void {
    const samples = Math.min(road.length, APPROACH_ROUTE_SAMPLES);
    let count = 0;
    for (let i = 0; i < samples; i++) {
      const [lng, lat] = road[samples > 1 ? Math.round((i * (road.length - 1)) / (samples - 1)) : 0] ?? [];
      if (lng === undefined || lat === undefined || !Number.isFinite(lng + lat)) continue;
      this.#approachRoute[2 * count] = lng;
      this.#approachRoute[2 * count + 1] = lat;
      count++;
    }
    this.#approachRouteCount = count;
  }

  // ── In every frame ─────────────────────────────────────────────────────────────────────────────────────────────

  /** The camera follows the car close by. */
  hasNearVehicle(): boolean {
    const {camera, view, ride, car} = this.#scene;
    const followable = ride?.status === 'assigned' || ride?.status === 'waiting' || ride?.status === 'in_progress';
    return camera.follow && view.mode === 'near' && followable && validPosition(car.pose);
  }

  /** What the camera should show of the car at this moment. */
  compose(now = performance.now()): CameraFrame | null {
    const {car, corridor, clearance} = this.#scene;
    if (!car.pose) return null;
    const {frame, framing, far, withFlag} = this.#frame(car.pose);
    this.approachOverviewWeight = far;
    const moment = {now, calm: this.#calm, speed: car.cameraSpeed};
    const aimed = this.#led ? frame : this.#aim.hold(frame, car.pose, moment);
    const steered = corridor.steer(aimed, this.#rendered?.ahead ?? null, far, now);
    const clear = clearance.resolve(steered, car.pose, withFlag);
    this.#aside = clear.aside;
    this.#writeDevelopment(framing);
    return clear.frame;
  }

  /** The next frame on the way there. */
  next(now = performance.now()): CameraFrame | null {
    const {car, view, departure, corridor, clearance, map, taxi} = this.#scene;
    this.#led = departure.holds || view.returns || reduced() || !taxi.wasSeen(now);
    if (this.#led) this.#aim.letGo();
    const wanted = this.compose(now);
    if (!wanted || !car.pose || !map) return wanted;
    if (this.#led) {
      this.#hand.letGo();
      clearance.take(this.#aside);
      const frame = movedPicture(wanted, this.#aside);
      return departure.holds ? departure.holding(frame, car.pose, now) : view.returning(frame, car.pose, now);
    }
    const frame = this.#hand.sample(cameraOf(map), wanted, car.pose, {now, calm: this.#calm});
    const moved = clearance.follow(frame, this.#aside, now);
    if (!this.#settled || corridor.turning) this.keepPainting();
    return moved;
  }

  /** From above, where the car comes from afar. */
  get #calm(): boolean {
    return this.#scene.ride?.status === 'assigned';
  }

  get #settled(): boolean {
    return this.#aim.settled && this.#hand.settled && this.#scene.clearance.settled;
  }

  /** Car, road and pickup, as far as they belong into the view. */
  #frame(pose: VehiclePose): {frame: CameraFrame; framing: string; far: number; withFlag: boolean} {
    const {car, camera, clearance, content, ride, mode, quality, displayMode, options} = this.#scene;
    const {width, height} = car.size;
    const near = this.hasNearVehicle();
    const {context, state} = this.#rendered ?? this.#measured ?? {};
    const low = quality === 'low';
    const flat = displayMode === '2d';
    const insets = camera.cameraPadding;
    const behind = {
      pose,
      quality,
      mode,
      displayMode,
      native3dOnLow: options.native3dOnLow === true,
      width,
      height,
      insets,
      state,
      ...context,
    };
    const follow = passengerFollowCamera({...behind, near});
    const room = this.flagRoom();
    const pair = {follow, pose, target: content.target, width, height, insets: room};

    const distance = this.targetDistance(pose);
    const together = room ? smoothUnit((height - room.top - room.bottom - PAIR.from) / (PAIR.to - PAIR.from)) : 1;
    if (near && together > 0 && ride?.status === 'assigned') {
      const approach = {
        ...pair,
        route: this.#approachRoute,
        routeCount: this.#approachRouteCount,
        maxPitch: flat ? 0 : low ? follow.pitch : Number.POSITIVE_INFINITY,
        pitchLimit: clearance.pitchLimit,
        minZoom: low ? PASSENGER_APPROACH_OVERVIEW.lowMinZoom : PASSENGER_APPROACH_OVERVIEW.minZoom,
      };
      const {options = follow, framing = 'follow', far = 0} = passengerApproachCamera(approach) ?? {};
      const aside = turnsAway(follow.bearing, pose, content.target, distance);
      const overview = aside > 0 && far < 1 ? passengerApproachOverview(approach) : null;
      if (!overview && together === 1) return {frame: options, framing, far, withFlag: true};
      const both = overview ? blendCameraFrames(options, overview, aside) : options;
      const frame = {...blendCameraFrames(follow, both, together)};
      keepApproachCarVisible(frame, pose, width, height);
      const wide = overview ? far + (1 - far) * aside : far;
      return {frame, framing: overview ? 'overview' : framing, far: wide * together, withFlag: together > 0.5};
    }
    const withFlag = distance < (ride?.status === 'waiting' ? MEETING : AT_FLAG);
    if (near && ride?.status === 'waiting' && !flat && !low) {
      // The pickup may lie on any side of a car that stands, also below the header's buttons.
      const below = insets && {...insets, top: insets.top + clearance.note + FLAG.tall};
      const frame = passengerPickupCamera({...pair, insets: below});
      if (frame) return {frame, framing: 'pair', far: 0, withFlag};
    }
    return {frame: follow, framing: 'follow', far: 0, withFlag};
  }

  /**
   * The part of the map in which the places of a ride should lie, so that neither they nor their flags end up below
   * buttons and notes. A low view can't spare the header's strip: there the flag rises between its buttons.
   */
  flagRoom(): Insets | null {
    const {camera, car, clearance} = this.#scene;
    const insets = camera.cameraPadding;
    if (!insets) return null;
    const free = car.size.height - insets.top - insets.bottom;
    const tall = smoothUnit((free - TALL.from) / (TALL.to - TALL.from));
    const low = FLAG.low + Math.max(0, insets.top - HEADER);
    const below = insets.top + clearance.note + FLAG.tall;
    return {...insets, top: low + (below - low) * tall};
  }

  // ── On the way ─────────────────────────────────────────────────────────────────────────────────────────────────

  /** Paints until the camera has arrived. A car that moves is painted anyway. */
  keepPainting(): void {
    const scene = this.#scene;
    const {map} = scene;
    this.#stopPainting ??= frameLoop(() => {
      const {car, camera, gestures, view, departure, corridor} = scene;
      const follows = !scene.destroyed && scene.map === map && scene.loaded && camera.follow;
      if (!follows || !car.pose || !scene.isVisible()) {
        this.stopPainting();
        return false;
      }
      if (gestures.gestureOrigin) {
        // Once the finger lifts, the camera sets off from what it shows then.
        view.cancelReturn();
        departure.endRise();
        return true;
      }
      if (!car.animation) scene.renderPose();
      const moves = view.returns || departure.rising || corridor.turning || !this.#settled;
      if (!moves) this.stopPainting();
      return moves;
    });
  }

  /** A finger holds the map: what the car does meanwhile is made up for once it lifts. */
  letGo(): void {
    this.#hand.letGo();
    this.keepPainting();
  }

  stopPainting(): void {
    this.#stopPainting?.();
    this.#stopPainting = null;
  }

  /** Lets the camera follow to what it should show of a car that stands; a picture that is right already stays. */
  settle(): void {
    const {map, car, camera, gestures} = this.#scene;
    if (!map || !car.pose || car.animation || !camera.follow || gestures.gestureOrigin) return;
    const wanted = this.compose();
    if (wanted && !(this.#aim.settled && looksAlike(cameraOf(map), wanted, car.pose))) this.#scene.renderPose();
  }

  /** The camera as it is now. */
  cameraOrigin(): CameraOrigin | null {
    const {map, car} = this.#scene;
    if (!map) return null;
    const {center, ...frame} = cameraOf(map);
    return {...frame, center: {lng: center[0], lat: center[1]}, pose: car.pose};
  }

  #writeDevelopment(cameraFraming: string): void {
    const {development, element, corridor} = this.#scene;
    if (!development || !element) return;
    const {offset, occluded} = corridor.result;
    Object.assign(element.dataset, {
      cameraCorridorOffset: offset.toFixed(1),
      cameraCorridorOccluded: String(occluded),
      cameraState: (this.#rendered ?? this.#measured)?.state ?? 'IDLE_CITY',
      cameraFraming,
    });
  }
}

/**
 * How far the view along the road has lost the pickup, 0 to 1. A car that drives around a block would otherwise have the
 * camera plunge down to it and rise again a few seconds later; only the last corner is worth that.
 */
function turnsAway(bearing: number, car: LatLng, target: LatLng | null, distance: number): number {
  if (!target || !Number.isFinite(distance)) return 0;
  const wanted = direction(groundOffset(car, target)) - PASSENGER_PAIR_BEARING_OFFSET;
  const turn = Math.abs(wrappedDifference(wanted, bearing));
  return smoothUnit((turn - 55) / 65) * smoothUnit((distance - 90) / 90);
}

function cameraOf(map: RendererMap): CameraFrame {
  const {lng, lat} = map.getCenter();
  const {top = 0, bottom = 0, left = 0, right = 0} = map.getPadding();
  return {
    center: [lng, lat],
    bearing: map.getBearing(),
    zoom: map.getZoom(),
    pitch: map.getPitch(),
    padding: {top, bottom, left, right},
  };
}

import {validPosition} from '../../../shared/ground.ts';
import {
  cleanInsets,
  PassengerFollowReturn,
  passengerCameraTransition,
  passengerFollowCamera,
  passengerOverviewCamera,
  passengerPitch,
} from '../camera/camera.ts';
import {fittedFrame, wayIntoView} from '../camera/clear-view.ts';
import {reduced} from '../map-scene/motion.ts';
import {splitRoute} from '../route/geometry.ts';
import type {CameraFrame, DisplayMode, FitOptions, LatLng, LatLngPair, RideViewMode, VehiclePose} from '../types.ts';
import type {CameraOrigin} from './departure-camera.ts';
import type {Scene} from './scene.ts';

/** px from the top of the clear view at which the route may begin: below the header, or between its buttons. */
const ROUTE_TOPS = [0, -24, -48];
const TRIES = 12;
const TO_PICKUP = {zoom: 16.8, ms: 650};

/** With the car, over the whole way, or wherever the passenger looks; and how the camera goes from one to another. */
export class RideView {
  readonly #scene: Scene;
  mode: RideViewMode = 'near';
  /** The passenger has left the car: fixes do not bring the camera back. */
  manualExplore = false;
  /** What the map showed when the ride began under the boarding window. */
  phaseOrigin: CameraOrigin | null = null;
  /** The camera has gone back from there once. */
  phaseResumed = false;

  #return: PassengerFollowReturn | null = null;
  #modeMap: unknown = null;
  /** The room for which the route was last fitted. */
  #fitted = '';

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  setMode(mode: RideViewMode): void {
    this.mode = mode;
    this.#scene.options.onViewMode?.(mode);
  }

  // ── The passenger's choices ────────────────────────────────────────────────────────────────────────────────────

  stopFollow(leave: () => void): void {
    this.phaseOrigin = null;
    this.#dropMoves();
    leave();
    this.manualExplore = true;
    if (this.mode !== 'free') this.setMode('free');
  }

  /** Shows the way that is left, or whatever places are known. */
  overview(): void {
    const scene = this.#scene;
    const points = this.#places();
    if (points.length === 0) return;
    scene.stopFollow();
    this.setMode('route');
    if (!scene.loaded && !scene.flatMap) {
      const {version} = scene.feed;
      void scene.ready.then(() => {
        const wanted = !scene.destroyed && scene.feed.version === version && this.mode === 'route';
        if (wanted && (scene.loaded || scene.flatMap)) this.overview();
      });
      return;
    }
    this.#fitted = this.#room();
    scene.fitBounds(points, this.#fit(points));
    this.setMode('route'); // the fit has left the car once more
  }

  /** A phone that was turned, or a panel of another height, leaves the route other room. */
  keepRoute(): void {
    if (this.mode === 'route' && this.#room() !== this.#fitted) this.overview();
  }

  #room(): string {
    return JSON.stringify([this.#scene.camera.cameraPadding, this.#scene.car.size]);
  }

  /** All of the route, as close as its ends can be seen beside the map's buttons. */
  #fit(points: readonly LatLngPair[]): FitOptions {
    const {quality, displayMode, options, camera, clearance, car, map, flatMap} = this.#scene;
    const insets = camera.overviewPadding;
    const fit = passengerOverviewCamera({quality, displayMode, native3dOnLow: options.native3dOnLow === true, insets});
    const view = clearance.view();
    const ends = validPosition(car.pose) ? clearance.marks(car.pose, fit.maxZoom, true) : [];
    if (!view || ends.length === 0) return fit;

    const [lats, lngs] = [points.map(([lat]) => lat), points.map(([, lng]) => lng)];
    const corners: LatLngPair[] = [
      [Math.min(...lats), Math.min(...lngs)],
      [Math.max(...lats), Math.max(...lngs)],
    ];
    const standing = flatMap ? null : map?.getPadding();
    const slope = Math.cos((fit.pitch * Math.PI) / 180);
    let best = {padding: fit.padding, zoom: Number.NEGATIVE_INFINITY};
    for (const rise of ROUTE_TOPS) {
      let padding = {...fit.padding, top: fit.padding.top + rise};
      for (let tries = 0; tries < TRIES; tries++) {
        const frame = fittedFrame(corners, {...fit, padding}, view, standing);
        const way = frame && wayIntoView(frame, ends, view);
        if (!way) break;
        if (way.out === 0 && Math.hypot(way.x, way.y) < 1) {
          if (frame.zoom > best.zoom) best = {padding, zoom: frame.zoom};
          break;
        }
        // The fit knows no tilt, so the picture comes nearer to its place with each try.
        const [x, y] = [way.x, way.y / slope];
        const shrink = (1 - 2 ** -way.out) / 2;
        const across = shrink * (view.width - padding.left - padding.right);
        const along = shrink * (view.height - padding.top - padding.bottom);
        padding = cleanInsets({
          top: padding.top + along + y,
          bottom: padding.bottom + along - y,
          left: padding.left + across + x,
          right: padding.right + across - x,
        });
      }
    }
    return {...fit, padding: best.padding};
  }

  #places(): LatLngPair[] {
    const {route, car, content} = this.#scene;
    const {remaining} = splitRoute(route.road, car.pose);
    if (remaining.length > 1) return remaining.map(([lng, lat]) => [lat, lng]);
    return [car.pose, content.target, ...(content.points ?? [])]
      .filter(place => validPosition(place))
      .map(({lat, lng}) => [lat, lng]);
  }

  /** Back to the car. */
  recenter(): void {
    const scene = this.#scene;
    const {camera, car, content, map, loaded, flatMap, look, composition} = scene;
    if (scene.destroyed) return;
    this.giveUpCamera();
    this.manualExplore = false;
    this.setMode('near');
    camera.follow = true;
    scene.options.onFollow(true);

    if (map && loaded && car.pose) {
      look.syncPassengerDetail();
      this.startReturn(composition.cameraOrigin());
      scene.renderPose();
      return;
    }
    const point = [car.pose, content.target].find(place => validPosition(place));
    if (!point) return;
    if (flatMap) {
      scene.centerFallback(point);
    } else if (map && loaded) {
      const duration = reduced() ? 0 : TO_PICKUP.ms;
      const pitch = passengerPitch(scene.quality, scene.mode, scene.displayMode, scene.options.native3dOnLow);
      map.easeTo({center: [point.lng, point.lat], zoom: TO_PICKUP.zoom, pitch, duration});
    } else {
      void scene.ready.then(() => {
        const wanted = !scene.destroyed && camera.follow && !this.manualExplore;
        if (wanted && (scene.loaded || scene.flatMap)) scene.recenter();
      });
    }
  }

  setDisplayMode(
    mode: DisplayMode,
    change: (deferCamera: boolean) => Promise<void> | undefined,
  ): Promise<void> | undefined {
    const {displayMode, map, composition} = this.#scene;
    if (mode !== '2d' && mode !== '3d') return undefined;
    const changed = mode !== displayMode || map !== this.#modeMap;
    this.#modeMap = map;
    if (changed) {
      this.phaseOrigin = null;
      this.#dropMoves();
    }
    const showsRoute = this.mode === 'route' && this.#places().length > 0;
    const follows = changed && composition.hasNearVehicle();
    const origin = follows ? composition.cameraOrigin() : null;
    const done = change(showsRoute || follows);
    // One camera move for this change: the route's, or the one that goes along with the car.
    if (showsRoute && changed) this.overview();
    else if (origin) this.#turnWithCar(origin);
    return done;
  }

  #turnWithCar(origin: CameraOrigin): void {
    const {duration} = passengerCameraTransition('projection', reduced());
    this.startReturn(origin, duration);
    this.#scene.renderPose();
  }

  /** The map is seen again: the first time after the ride has begun, the camera leaves from where it was then. */
  uncover(): void {
    const {camera, map, loaded, car} = this.#scene;
    const origin = this.phaseResumed ? null : this.phaseOrigin;
    if (!origin || !camera.follow || !map || !loaded || !validPosition(car.pose)) return;
    this.phaseResumed = true;
    this.startReturn(origin);
  }

  /** Keeps the car in the clear part of the flat map. */
  centerFallback(point: LatLng): void {
    const {flatMap, camera, mode, composition} = this.#scene;
    if (!flatMap || !validPosition(point)) return;
    const {lat, lng} = point;
    let zoom = flatMap.getZoom() ?? 16.4;
    let center: LatLngPair = [lat, lng];
    if (composition.hasNearVehicle()) {
      const {x: width, y: height} = flatMap.getSize();
      const insets = camera.cameraPadding;
      const frame = passengerFollowCamera({
        pose: point,
        quality: 'low',
        mode,
        displayMode: '2d',
        width,
        height,
        insets,
        near: true,
      });
      zoom = Math.min(flatMap.getMaxZoom(), Math.max(flatMap.getMinZoom(), Math.round(frame.zoom)));
      const {top = 0, bottom = 0, left = 0, right = 0} = insets ?? {};
      const middle = flatMap.project([lat, lng], zoom).add([(right - left) / 2, (bottom - top) / 2]);
      const seen = flatMap.unproject(middle, zoom);
      center = [seen.lat, seen.lng];
    }
    camera.flatCameraUpdate = true;
    try {
      flatMap.setView([center[0], center[1]], zoom, {animate: false});
    } finally {
      camera.flatCameraUpdate = false;
    }
  }

  // ── Moves of the camera ────────────────────────────────────────────────────────────────────────────────────────

  get returns(): boolean {
    return this.#return !== null;
  }

  /** Leads the camera to the car from `origin`, which is carried along with the car. */
  startReturn(origin: CameraOrigin | null, duration?: number): void {
    const {car, corridor, composition} = this.#scene;
    const pose = origin?.pose ?? car.pose;
    corridor.stopTurning();
    this.#halt();
    this.#return = null;
    if (!origin || !pose || reduced()) return;
    const timing = duration === undefined ? {} : {duration};
    this.#return = new PassengerFollowReturn({origin, pose, now: performance.now(), ...timing});
    composition.keepPainting();
  }

  cancelReturn(): void {
    this.#return = null;
  }

  /** The frame on the way back; without one under way, the frame itself. */
  returning(frame: CameraFrame, pose: VehiclePose, now: number): CameraFrame {
    if (!this.#return) return frame;
    const {options, done} = this.#return.sample({destination: frame, pose, now});
    if (done) this.#return = null;
    return options;
  }

  /** Whoever comes next finds the camera at rest where it is. */
  giveUpCamera(): void {
    this.phaseOrigin = null;
    this.#dropMoves();
    this.#halt();
  }

  #dropMoves(): void {
    const {departure, corridor} = this.#scene;
    departure.cancel();
    this.cancelReturn();
    corridor.stopTurning();
  }

  /** Stops the camera, but never under a finger: the renderer would forget the touch. */
  #halt(): void {
    const {map, camera, gestures} = this.#scene;
    camera.cameraTransitionUntil = 0;
    if (!gestures.gestureOrigin && !gestures.rasterGestureActive) map?.stop();
  }
}

import type {EaseToOptions, FlyToOptions} from 'maplibre-gl';
import {validPosition} from '../../../shared/ground.ts';
import {type CameraAction, passengerCameraTransition} from '../camera/camera.ts';
import {mapViewSnapshot} from '../map-data/map-data-refresh.ts';
import type {
  CameraView,
  Easing,
  FitOptions,
  Insets,
  LatLng,
  LatLngPair,
  LngLat,
  Motion,
  RendererMap,
  ScreenPoint,
} from '../types.ts';
import {FLIGHT, flightSeconds, pixelDistance} from './camera-flight.ts';
import type {MapScene} from './map-scene.ts';
import {easingFunction, mapMotion, reduced} from './motion.ts';

const SETTLES_WITHIN = 500; // ms after its duration; a move that never reports its end has ended then
const AFTER_EASE = 50; // ms until the frames that ride with the car take over again
const OVERVIEW_AIR = 24; // px around what panels leave free
/** The flat map counts its zoom from smaller tiles: one level more shows the same ground. */
export const FLAT_ZOOM = 1;
export const BEARING_3D = -22;
const ARC_FROM = 2; // zoom levels; a smaller change is an ease

type MoveOptions = Omit<EaseToOptions, 'center' | 'zoom'>;

interface CameraCommand {
  run(map: RendererMap): void;
  duration: number;
}

/** Where a move leads. */
interface CameraWay {
  /** Leads there from wherever the camera is by then, for a turn that comes on its way. */
  goOn(turn: CameraTurn): void;
  /** Names what is framed. */
  frame?: string;
}

/** Another way to look at the same place. */
interface CameraTurn {
  pitch: number;
  bearing?: number;
  duration: number;
  easing?: Easing;
}

const NO_INSETS: Insets = {top: 0, bottom: 0, left: 0, right: 0};
const SIDES = ['top', 'bottom', 'left', 'right'] as const;
const eachSide = (value: (side: keyof Insets) => number): Insets => ({
  top: value('top'),
  bottom: value('bottom'),
  left: value('left'),
  right: value('right'),
});

/** Every move of the camera but the frames in which it rides with the car. */
export class CameraMoves {
  readonly #scene: MapScene;
  /** The camera stays with the car. */
  follow = false;
  /** Where the next map opens, latitude first: asked for before there was one, or where the last one stood. */
  center: LatLngPair | null = null;
  /** How the last map looked at it. */
  view: Omit<CameraView, 'center'> | null = null;
  cameraPadding: Insets | null = null;
  overviewPadding: Insets | null = null;
  /** Until then (`performance.now()`) a discrete move owns the camera and no follow frame may jump. */
  cameraTransitionUntil = 0;
  /** The scene itself moves the flat map. */
  flatCameraUpdate = false;

  /** A caller chose the tilt for one view; the next mode, the same one included, has its own again. */
  pitchBorrowed = false;

  /** Where the container stood in the window when the map was last laid out. */
  containerBox: {left: number; top: number} | null = null;
  #insetTarget: Insets | null = null;
  #insetFrame = 0;
  /** A turn that still runs; the next move takes it along, or it would stay half done. */
  #turning: {until: number; to: Pick<CameraTurn, 'pitch' | 'bearing'>} | null = null;
  #way: (CameraWay & {ends: number}) | null = null;
  #halting = false;

  constructor(scene: MapScene) {
    this.#scene = scene;
  }

  /** The present map is about to go; the next one opens where it stands, so that nothing moves under a pin. */
  keepView(given: CameraView | null | undefined): void {
    const view = given ?? this.#presentView();
    if (!view) return;
    const {center, ...look} = view;
    this.center = [center[1], center[0]];
    this.view = look;
    if (this.#isTurning) this.turnKeptView();
  }

  /** The display mode has changed between two maps: the next one opens as that mode looks. */
  turnKeptView(): void {
    const {rendering} = this.#scene;
    const bearing = rendering.displayMode === '2d' ? 0 : BEARING_3D;
    if (this.view) this.view = {...this.view, pitch: rendering.displayPitch(), bearing};
  }

  #presentView(): CameraView | null {
    const {map, flatMap, mode, rendering} = this.#scene;
    if (map) return mapViewSnapshot(map);
    if (!flatMap) return null;
    const {lng, lat} = flatMap.getCenter();
    const zoom = flatMap.getZoom() - FLAT_ZOOM;
    const tilted = mode !== 'top' && rendering.displayMode === '3d';
    return {center: [lng, lat], zoom, pitch: rendering.displayPitch(), bearing: tilted ? BEARING_3D : 0};
  }

  // ── With the car ───────────────────────────────────────────────────────────────────────────────────────────────

  recenter(): void {
    const scene = this.#scene;
    const {map, loaded, flatMap, car, content, options} = scene;
    if (scene.destroyed) return;
    this.follow = true;
    options.onFollow(true);
    scene.look.syncPassengerDetail();
    const frame = loaded && car.pose ? scene.cameraOptions() : null;
    if (flatMap && validPosition(car.pose)) {
      scene.centerFallback(car.pose);
    } else if (map && frame) {
      const timing = this.cameraTransition('recenter', 800);
      this.own(timing.duration);
      map.easeTo({...frame, ...timing});
    } else if (validPosition(content.target) && (loaded || !car.pose)) {
      // The camera keeps waiting for the car, which takes it from there.
      void this.#goTo([content.target.lat, content.target.lng], 17);
    }
  }

  stopFollow(deferDetail = false): void {
    if (!this.follow) return;
    this.follow = false;
    this.#scene.options.onFollow(false);
    if (deferDetail) this.#scene.map?.triggerRepaint();
    else this.#scene.look.syncPassengerDetail();
  }

  /** A discrete move owns the camera for as long as it takes. */
  own(duration: number): void {
    this.cameraTransitionUntil = performance.now() + (duration && duration + AFTER_EASE);
  }

  // ── Moves that callers ask for ─────────────────────────────────────────────────────────────────────────────────

  /** Frames the route, or else whatever places are known. */
  overview(): void {
    const {route, car, content, rendering, displayMode, loaded, flatMap} = this.#scene;
    const places: LatLng[] =
      route.coordinates.length > 1
        ? route.coordinates.map(([lng, lat]) => ({lng, lat}))
        : [car.pose, content.target, ...(content.points ?? [])].filter(place => validPosition(place));
    if (places.length === 0) return;
    this.#scene.stopFollow();
    if (!loaded && !flatMap) {
      void this.#started().then(started => started && this.overview()); // whose mode and places may be others by then
      return;
    }
    this.#scene.fitBounds(
      places.map(({lat, lng}) => [lat, lng]),
      {
        padding: this.overviewPadding ?? {top: 100, bottom: 260, left: 48, right: 48},
        pitch: rendering.nativeSpatialEnabled() ? Math.min(36, rendering.displayPitch()) : 0,
        bearing: displayMode === '2d' ? 0 : BEARING_3D,
        maxZoom: 16.6,
      },
    );
  }

  /** Settles when the camera has arrived, or has been sent elsewhere. */
  setCenter(center: LatLngPair, zoom = 16, options: MoveOptions = {}): Promise<void> {
    return this.#goTo(center, zoom, options, () => this.#scene.stopFollow());
  }

  async #goTo(center: LatLngPair, zoom: number, options: MoveOptions = {}, leaveCar = () => {}): Promise<void> {
    const scene = this.#scene;
    const [lat, lng] = center;
    if (scene.destroyed || !validPosition({lat, lng})) return;
    if (!scene.flatMap && !scene.loaded) {
      this.center = center;
      if (!(await this.#started())) return;
    }
    if (scene.flatMap) {
      if (scene.passenger) leaveCar();
      this.#centerFlat(center, zoom, options);
      return;
    }
    const {map} = scene;
    if (!map || scene.gestures.inHand) return; // the hand wins, as over a move that runs already
    leaveCar();
    const timing = this.cameraTransition('center', 650);
    const wishes = known({...this.#unfinishedTurn(), ...options, ...(timing.duration === 0 && {duration: 0})});
    const {duration = timing.duration} = wishes;
    this.pitchBorrowed ||= options.pitch !== undefined;
    const ease = (turn = {}) => map.easeTo({center: [lng, lat], zoom, ...timing, ...wishes, ...turn});
    const command = this.#cameraArc(map, [lng, lat], zoom, wishes) ?? {run: () => ease(), duration};
    await this.cameraMove(command.run, command.duration, {goOn: ease});
  }

  /** A long way is flown: out, over and in again. Null for every other, which is eased. */
  #cameraArc(map: RendererMap, center: LngLat, zoom: number, options: MoveOptions): CameraCommand | null {
    const {passenger, driver, element} = this.#scene;
    const change = zoom - map.getZoom();
    const motion = mapMotion();
    const flies = passenger && !driver && options.duration !== 0 && Math.abs(change) > ARC_FROM && !motion.reduced;
    if (!flies) return null;
    if (!motion.allows('arc')) {
      const timing = {duration: motion.ms('scene'), easing: motion.curve('scene')};
      return {run: () => map.easeTo({center, zoom, ...options, ...timing}), duration: timing.duration};
    }
    const {lng, lat} = map.getCenter();
    const distance = pixelDistance([lng, lat], center, map.getZoom());
    const natural = 1000 * flightSeconds(element?.clientWidth ?? 0, element?.clientHeight ?? 0, distance, change);
    const most = motion.ms('sceneLong');
    const duration = Math.round(natural > 0 ? Math.min(natural, most) : most);
    const flight: FlyToOptions = {center, zoom, ...FLIGHT, ...options, duration, essential: false};
    return {run: () => map.flyTo(flight), duration};
  }

  fitBounds(points: readonly LatLngPair[], options: FitOptions = {}): void {
    void this.#fit(points, options);
  }

  async #fit(points: readonly LatLngPair[], options: FitOptions): Promise<void> {
    const scene = this.#scene;
    const places = points.filter(([lat, lng]) => validPosition({lat, lng}));
    if (scene.destroyed || places.length === 0) return;
    if (!scene.flatMap && !scene.loaded && !(await this.#started())) return;
    if (scene.flatMap) {
      this.#fitFlat(places, options);
      return;
    }
    const {map} = scene;
    if (!map || scene.gestures.inHand) return;
    scene.stopFollow();
    const [lats, lngs] = [places.map(([lat]) => lat), places.map(([, lng]) => lng)];
    const reveal = scene.route.takeRevealFit();
    const timing = (options.duration === undefined ? reveal : null) ?? this.cameraTransition('frame', 800);
    const {padding = 60, ...given} = known(options);
    this.pitchBorrowed ||= options.pitch !== undefined;
    // The renderer adds these to what following the car has left on the map.
    const left = map.getPadding();
    const sides = typeof padding === 'number' ? eachSide(() => padding) : {...NO_INSETS, ...padding};
    const bounds: [number, number, number, number] = [
      Math.min(...lngs),
      Math.min(...lats),
      Math.max(...lngs),
      Math.max(...lats),
    ];
    const {duration: _, easing: __, ...view} = given;
    const {clientWidth, clientHeight} = scene.element ?? {};
    const frame = JSON.stringify([bounds, sides, view, clientWidth, clientHeight]);
    if (this.#way?.frame === frame && performance.now() < this.#way.ends) return; // asked again, it would only jerk
    const fit = {
      maxZoom: 17,
      ...timing,
      ...this.#unfinishedTurn(),
      ...given,
      padding: eachSide(side => sides[side] - (left[side] ?? 0)),
      ...(timing.duration === 0 && {duration: 0}),
    };
    const run = (turn = {}) => map.fitBounds(bounds, {...fit, ...turn});
    await this.cameraMove(() => run(), fit.duration, {goOn: run, frame});
  }

  /** Waits for a map of either kind; false when none has come. */
  async #started(): Promise<boolean> {
    const scene = this.#scene;
    for (;;) {
      const {ready} = scene;
      await ready;
      if (scene.destroyed) return false;
      if (scene.loaded || scene.flatMap) return true;
      if (scene.ready === ready) return false; // not even a retry is under way
    }
  }

  /** Looks at the same place in another way; a camera that is on its way somewhere arrives there all the same. */
  turn(turn: CameraTurn): void {
    const {map, gestures} = this.#scene;
    const {duration, easing: _, ...to} = turn;
    const now = performance.now();
    this.pitchBorrowed = gestures.inHand; // it will not come far then
    const way = gestures.mapGestureActive || !this.#way || now >= this.#way.ends ? null : this.#way;
    const stands = map?.getPitch() === to.pitch && (to.bearing === undefined || map.getBearing() === to.bearing);
    if (stands && !way && !map.isMoving()) return; // it would draw the same picture for half a second

    this.#turning = {until: now + duration, to};
    if (way) way.goOn({...turn, duration: Math.max(duration, way.ends - now)});
    else map?.easeTo(turn);
  }

  /** Stops the camera where it is, for the sake of a turn that comes next and still leads it to its end. */
  halt(): void {
    this.#halting = true;
    this.#scene.map?.stop();
    this.#halting = false;
  }

  /** A hand moves the map. A tilt that it has cut short is finished by the next screen, never under the hand. */
  handTakesOver(): void {
    if (this.#isTurning) this.pitchBorrowed = true;
    this.#turning = null;
    this.#way = null;
  }

  get #isTurning(): boolean {
    return this.#turning !== null && performance.now() < this.#turning.until;
  }

  #unfinishedTurn(): Partial<CameraTurn> {
    return (this.#isTurning && this.#turning?.to) || {};
  }

  /** Runs one command and settles at its end, at the latest half a second after its time. */
  cameraMove(run: (map: RendererMap) => void, duration: number, leads?: CameraWay): Promise<void> {
    const {map} = this.#scene;
    if (!map) return Promise.resolve();
    if (map.isMoving()) map.stop();
    return new Promise(resolve => {
      const settle = () => {
        clearTimeout(deadline);
        map.off('moveend', settle);
        if (this.#way === way && !this.#halting) this.#way = null;
        resolve();
      };
      const way = leads ? {...leads, ends: performance.now() + duration} : null;
      this.#way = way;
      const deadline = setTimeout(settle, (Number.isFinite(duration) ? duration : 1200) + SETTLES_WITHIN);
      map.on('moveend', settle);
      try {
        run(map);
      } catch {
        settle();
      }
    });
  }

  /** Timing of a discrete move; under reduced motion it is a jump. */
  cameraTransition(action: CameraAction, otherMs: number): {duration: number; easing?: Easing} {
    const {passenger, driver} = this.#scene;
    if (passenger && !driver) return passengerCameraTransition(action, reduced());
    return {duration: reduced() ? 0 : otherMs};
  }

  /** Runs `then` once after the move that runs now, or in the next task. */
  afterCameraSettles(map: RendererMap, then: () => void): void {
    if (!map.isMoving()) {
      setTimeout(then, 0);
      return;
    }
    const settle = () => {
      clearTimeout(deadline);
      map.off('moveend', settle);
      then();
    };
    const deadline = setTimeout(settle, mapMotion().ms('sceneLong') + SETTLES_WITHIN);
    map.on('moveend', settle);
  }

  // ── The flat map ───────────────────────────────────────────────────────────────────────────────────────────────

  /** Keeps the car in the middle, at street level. */
  centerFallback(point: LatLng): void {
    const {flatMap} = this.#scene;
    if (!flatMap || !validPosition(point)) return;
    const least = flatMap.getMinZoom() || 0;
    const most = Number.isFinite(flatMap.getMaxZoom()) ? flatMap.getMaxZoom() : 19;
    const zoom = Math.min(most, Math.max(least, 17, flatMap.getZoom() ?? 17));
    const center = flatMap.getCenter();
    if (center.lat === point.lat && center.lng === point.lng && flatMap.getZoom() === zoom) return;
    this.flatCameraUpdate = true;
    try {
      flatMap.setView([point.lat, point.lng], zoom, {animate: false});
    } finally {
      this.flatCameraUpdate = false;
    }
  }

  #centerFlat(center: LatLngPair, zoom: number, {offset, duration}: MoveOptions): void {
    const {flatMap} = this.#scene;
    if (!flatMap) return;
    const [x, y] = Array.isArray(offset) ? offset : [offset?.x ?? 0, offset?.y ?? 0];
    const middle = flatMap.project([center[0], center[1]], zoom).subtract([x, y]);
    flatMap.setView(flatMap.unproject(middle, zoom), zoom, {animate: duration !== 0 && !reduced()});
  }

  #fitFlat(points: readonly LatLngPair[], {padding = 40, maxZoom = 17, duration}: FitOptions): void {
    const {top, bottom, left, right} =
      typeof padding === 'number' ? eachSide(() => padding) : {...NO_INSETS, ...padding};
    this.#scene.flatMap?.fitBounds(
      points.map(([lat, lng]): [number, number] => [lat, lng]),
      {
        paddingTopLeft: [left, top],
        paddingBottomRight: [right, bottom],
        maxZoom,
        animate: duration !== 0 && !reduced(),
      },
    );
  }

  // ── What panels leave free ─────────────────────────────────────────────────────────────────────────────────────

  setViewportInsets(insets: Partial<Insets> = {}, motion?: Motion): void {
    const scene = this.#scene;
    const target = {...NO_INSETS, ...known(insets)};
    const {duration = 0, easing} = motion ?? {};
    if (Number.isFinite(duration) && duration > 0 && this.easeViewportInsets(target, duration, easing)) return;
    const interrupted = this.#insetFrame !== 0;
    this.cancelInsetEase({settle: false});
    if (!interrupted && sameInsets(target, this.cameraPadding)) return;
    this.cameraPadding = target;
    this.overviewPadding = eachSide(side => target[side] + OVERVIEW_AIR);
    if ((scene.loaded || scene.flatMap) && this.follow && scene.car.pose) scene.resize();
  }

  /** Moves the insets with their panel, through the frames in which the camera rides with the car; false when it does not. */
  easeViewportInsets(target: Insets, duration: number, easing?: unknown): boolean {
    const scene = this.#scene;
    const {map, car} = scene;
    if (!scene.loaded || !this.follow || !car.pose || reduced() || !scene.isVisible()) return false;
    if (sameInsets(target, this.#insetTarget ?? this.cameraPadding)) return true;

    const from = this.cameraPadding ?? NO_INSETS;
    const curve = easingFunction(easing);
    const start = performance.now();
    this.cancelInsetEase({settle: false});
    this.overviewPadding = eachSide(side => target[side] + OVERVIEW_AIR);
    this.#insetTarget = target;
    const step = (now: number) => {
      const t = Math.max(0, (now - start) / duration);
      const current = !scene.destroyed && scene.map === map && this.follow;
      const ended = !current || t >= 1;
      if (ended) this.#insetTarget = null;
      this.#insetFrame = ended ? 0 : requestAnimationFrame(step);
      const p = curve(t);
      this.cameraPadding = ended ? target : eachSide(side => from[side] + (target[side] - from[side]) * p);
      if (current && !car.animation) scene.renderPose(); // a car that moves is painted anyway
    };
    this.#insetFrame = requestAnimationFrame(step);
    return true;
  }

  cancelInsetEase({settle = true}: {settle?: boolean} = {}): void {
    if (!this.#insetFrame) return;
    cancelAnimationFrame(this.#insetFrame);
    this.#insetFrame = 0;
    if (settle && this.#insetTarget) this.cameraPadding = this.#insetTarget;
    this.#insetTarget = null;
  }

  // ── Where the car stands on the screen ─────────────────────────────────────────────────────────────────────────

  /** Where the container stands in the window; `vehicleScreenPoint` builds on it. */
  measureContainer(): void {
    const {left = 0, top = 0} = this.#scene.element?.getBoundingClientRect() ?? {};
    this.containerBox = {left, top};
  }

  vehicleScreenPoint(): ScreenPoint | null {
    const scene = this.#scene;
    const {map, car, element, model} = scene;
    if (scene.destroyed || !scene.loaded || !map || !element || !validPosition(car.pose) || !scene.isVisible()) {
      return null;
    }
    const {clientWidth: width, clientHeight: height} = element;
    const {lng, lat} = car.vehiclePose() ?? car.pose;
    const point = scene.vehicleModelVisible() ? model.screenPoint(width, height) : map.project([lng, lat]);
    if (!point || !(point.x >= 0 && point.x <= width && point.y >= 0 && point.y <= height)) return null;
    return {x: point.x + (this.containerBox?.left ?? 0), y: point.y + (this.containerBox?.top ?? 0)};
  }
}

const sameInsets = (a: Insets, b: Insets | null) => b !== null && SIDES.every(side => a[side] === b[side]);

/** Only what has a value: the renderer takes an undefined duration at its word. */
function known<Options extends object>(options: Options): Options {
  return Object.fromEntries(Object.entries(options).filter(([, value]) => value !== undefined)) as Options;
}

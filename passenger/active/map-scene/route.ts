import {
  isRestOf,
  nearestRoutePoint,
  type RouteSplit,
  retainRoutePresentation,
  routeCoordinates,
  splitRoute,
} from '../route/geometry.ts';
import {passengerRouteFeature} from '../route/route-presentation.ts';
import {passengerRoutePaint} from '../style/style.ts';
import type {Easing, LatLng, LatLngPair, LngLat, MapMode, VehiclePose} from '../types.ts';
import {fill} from './content-layers.ts';
import {FlatRoute} from './flat-route.ts';
import {line} from './map-marks.ts';
import type {MapScene} from './map-scene.ts';
import {mapMotion} from './motion.ts';

const NO_ROAD = 'Пътният маршрут временно не е достъпен';

const FRESH_FIX = 15_000; // ms; an older one does not prove the road behind the car
const BESIDE = 35; // m; so far from its road a receiver may see the car
const REVEAL = {draw: 600, fade: 150}; // ms; drawing follows the length of the page's scene changes
const FIT_WITHIN = 34; // ms; two frames after a reveal its framing still belongs to it

interface RouteWishes {
  approximate?: boolean;
  reveal?: boolean;
  /** The route with the way that leads to it, where what would be shown of it does not begin at the car. */
  wayTo?: (route: readonly LngLat[], shown: readonly LngLat[]) => readonly LngLat[] | null;
}

interface RevealFit {
  at: number;
  duration: number;
  easing: Easing;
}

/** The journey's road: ahead, driven, and the flag that waits at its end while it draws itself. */
export class JourneyRoute {
  readonly #scene: MapScene;
  /** Never null; empty without a route. */
  coordinates: readonly LngLat[] = [];
  /** The whole trip after its end, which no car divides. */
  recapRoute: readonly LngLat[] | null = null;
  /** Rises with every other road. */
  routeRevision = 0;
  /** The car's fixes have grown old: the road behind it proves nothing. */
  presentationStale = false;

  /** The route with the road in front on which the drawn car still is. */
  #presentationRoute: readonly LngLat[] | null = null;
  /** The last road that there was: while another is being planned, there is none. */
  #before: readonly LngLat[] = [];
  /** The list of which the ribbon is made. */
  #ribbon: readonly LngLat[] = [];
  /** What the renderer's sources show. */
  #shown = '';
  #flat: FlatRoute | null = null;

  #revealTimer: ReturnType<typeof setTimeout> | undefined;
  #revealFit: RevealFit | null = null;
  /** The flag lies down until its road has been drawn; a flag that is made meanwhile does too. */
  flagHeld = false;

  constructor(scene: MapScene) {
    this.#scene = scene;
  }

  /** The road as the car drives it; another list means that it was planned anew. */
  get road(): readonly LngLat[] {
    return this.#presentationRoute ?? this.coordinates;
  }

  get #drawn(): readonly LngLat[] {
    return this.recapRoute ?? this.road;
  }

  /** Where the driven part ends; null while the whole route lies ahead. */
  routeProgressPose(): VehiclePose | null {
    const {car} = this.#scene;
    return this.recapRoute || car.driverFrame.driverOfferPreview ? null : car.pose;
  }

  /** An offer's route is shown as it will be driven. */
  routePaintMode(): MapMode {
    const {car, mode} = this.#scene;
    return car.driverFrame.driverOfferPreview ? 'navigation' : mode;
  }

  setRoute(
    geometry: readonly LatLngPair[] | null = [],
    {approximate = false, reveal = false, wayTo}: RouteWishes = {},
  ): void {
    const scene = this.#scene;
    if (scene.destroyed) return;
    const next = approximate ? [] : routeCoordinates(geometry);
    if (!sameRoad(next, this.coordinates)) {
      if (this.road.length > 0) this.#before = this.road;
      const proven = this.#provesRoadBehind();
      const kept = proven ? retainRoutePresentation(this.#before, next, scene.car.pose) : next;
      const drawn = (proven && wayTo?.(next, kept)) || kept;
      this.#presentationRoute = drawn === next || sameRoad(drawn, next) ? null : drawn;
      this.coordinates = next;
      this.routeRevision++;
    }
    if (next.length === 0) this.#presentationRoute = null;
    scene.options.onStatus('route', approximate ? NO_ROAD : '');
    scene.updateRoute();
    if (reveal && next.length > 1) scene.revealRoute();
  }

  /**
   * The first fix of a car may be older than its road, which then begins ahead of it. The planned trip knows the way in
   * between; without it a fast car would drive beside no road until it has caught up.
   */
  reachBack(trip: readonly LatLngPair[] | null | undefined, fix: LatLng): void {
    const planned = routeCoordinates(trip ?? []);
    if (this.#presentationRoute || planned.length < 2 || this.coordinates.length < 2) return;
    const {distanceM, point} = nearestRoutePoint(planned, fix);
    if (!(distanceM <= BESIDE)) return;
    const drawn = retainRoutePresentation(planned, this.coordinates, {lng: point[0], lat: point[1]});
    if (drawn !== this.coordinates) this.#present(drawn);
  }

  /** Draws the route with the way that leads to it, as long as the car has been heard of lately. */
  present(road: readonly LngLat[]): void {
    if (this.#provesRoadBehind()) this.#present(road);
  }

  #present(road: readonly LngLat[]): void {
    this.#presentationRoute = road;
    this.#shown = '';
    this.#scene.updateRoute();
  }

  #provesRoadBehind(): boolean {
    const {passenger, car} = this.#scene;
    const age = performance.now() - car.presentationAcceptedAt;
    return (
      passenger &&
      !this.presentationStale &&
      !car.driverFrame.driverOfferPreview &&
      age >= 0 &&
      age <= FRESH_FIX &&
      this.#scene.isVisible()
    );
  }

  // ── Drawing ────────────────────────────────────────────────────────────────────────────────────────────────────

  updateRoute(): void {
    const scene = this.#scene;
    const {map, loaded, flatMap, layers, passenger} = scene;
    if (flatMap) {
      this.#updateFlat();
      return;
    }
    if (!map || !loaded) return;
    if (layers.routeMotion?.ready()) {
      scene.updateMotionRoute();
      return;
    }
    const pose = this.routeProgressPose();
    const key = [this.routeRevision, pose?.lat, pose?.lng].join('/');
    if (passenger && key === this.#shown) return;

    const {completed, remaining} = splitRoute(this.#drawn, pose);
    const ground = (part: readonly LngLat[]) => {
      const feature = layers.bridgeRoads?.groundRoute(part) ?? line(part);
      return {type: 'FeatureCollection' as const, features: [passenger ? passengerRouteFeature(feature) : feature]};
    };
    fill(map, 'journey-route', ground(remaining));
    fill(map, 'journey-completed', ground(completed));
    layers.bridgeRoads?.setRoute(remaining, this.routePaintMode());
    this.#shown = key;
  }

  /**
   * Hands route and progress to the ribbon, which builds anew only for another list. The server's road begins anew at
   * every fix; as long as nothing but driven road is missing, the ribbon keeps the list that it has.
   */
  updateMotionRoute(): void {
    const {layers} = this.#scene;
    const progress = this.routeProgressPose();
    const next = this.#drawn;
    const onRoad = splitRoute(next, progress).completed.length > 0;
    if (next !== this.#ribbon && !(onRoad && isRestOf(this.#ribbon, next))) this.#ribbon = next;
    const route = this.#ribbon;
    layers.routeMotion?.setRoute(route, this.routePaintMode(), () => layers.bridgeRoads?.motionRuns(route));
    layers.routeMotion?.setPose(progress);
  }

  #updateFlat(): void {
    const {flatMap, passenger, look} = this.#scene;
    if (!flatMap) return;
    if (passenger) {
      this.updateFlatPassengerRoute();
      return;
    }
    this.#flat ??= new FlatRoute(flatMap);
    this.#flat.drawPlain(this.coordinates, look.assistanceRouteActive);
  }

  updateFlatPassengerRoute(): void {
    const {flatMap, look} = this.#scene;
    if (!flatMap) return;
    this.#flat ??= new FlatRoute(flatMap);
    const split: RouteSplit = splitRoute(this.road, this.routeProgressPose());
    this.#flat.drawPassenger(split, {
      theme: look.routeThemeWeight === 1 ? 'light' : 'dark',
      mode: this.routePaintMode(),
      hidden: look.assistanceRouteActive,
    });
  }

  /** The paint of the native layers; the ribbon has its own. */
  applyRouteMaterial({
    themeOnly = false,
    themeWeight = this.#scene.look.routeThemeWeight,
  }: {
    themeOnly?: boolean;
    themeWeight?: number;
  } = {}): void {
    const scene = this.#scene;
    const {map, loaded, passenger, layers} = scene;
    if (!map || !loaded || !passenger) return;
    if (!themeOnly) layers.layRouteUnderNames(scene.displayMode === '2d');
    if (layers.routeMotion?.ready()) {
      if (!themeOnly) scene.updateMotionRoute();
      return;
    }
    if (!themeOnly) {
      const {remaining} = splitRoute(this.coordinates, this.routeProgressPose());
      layers.bridgeRoads?.setRoute(remaining, this.routePaintMode());
    }
    for (const [id, paint] of Object.entries(
      passengerRoutePaint(this.routePaintMode(), scene.highQuality(), themeWeight),
    )) {
      if (!map.getLayer(id)) continue;
      for (const [name, value] of Object.entries(paint)) {
        if (!themeOnly || name === 'line-color')
          map.setPaintProperty(id, name as 'line-color', value as string, {validate: false});
      }
    }
  }

  invalidateRouteGeometry(): void {
    this.#shown = '';
    this.#scene.layers.routeMotion?.invalidateGeometry();
    this.#scene.updateRoute();
  }

  clearPresentationRoute(): void {
    if (!this.#presentationRoute) return;
    this.forgetPresentation();
    if (this.#scene.isVisible()) this.#scene.updateRoute();
  }

  /** Nobody sees the map: the stretch that was kept behind the car is not worth keeping. */
  forgetPresentation(): void {
    if (this.#presentationRoute) this.#shown = '';
    this.#presentationRoute = null;
  }

  /** The map is about to go. */
  leaveMap(): void {
    this.endReveal();
    this.#revealFit = null;
    this.#shown = '';
    this.#flat = null;
  }

  /** Hides or shows the flat map's lines; the renderer's layers ask the scene themselves. */
  setHidden(_hidden: boolean): void {
    if (!this.#scene.flatMap) return;
    this.#updateFlat();
    this.#scene.content.drawTrace();
  }

  // ── Reveal ─────────────────────────────────────────────────────────────────────────────────────────────────────

  /** Draws the route once from the car; false when it shows at once instead. */
  revealRoute(): boolean {
    clearTimeout(this.#revealTimer);
    const {passenger, driver, loaded, layers, content, destroyed} = this.#scene;
    const ribbon = layers.routeMotion;
    const motion = mapMotion();
    const possible = passenger && !driver && !destroyed && !motion.reduced && loaded && !document.hidden;
    if (!possible || !ribbon?.ready()) {
      ribbon?.endReveal();
      this.popFlag({animate: false});
      return false;
    }

    const draws = motion.allows('reveal');
    const fitMs = Math.round((REVEAL.draw * motion.ms('scene')) / 900);
    const durationMs = draws ? fitMs : REVEAL.fade;
    const withFlag = draws && content.flag !== null && content.target !== null;
    const land = () => {
      clearTimeout(this.#revealTimer);
      this.#revealTimer = undefined;
      if (!this.#scene.destroyed) this.popFlag();
    };
    const started = ribbon.reveal({
      durationMs,
      mode: draws ? 'draw' : 'fade',
      comet: draws,
      curve: motion.curve('response'),
      ...(withFlag && {onEnd: land}),
    });
    if (!started) {
      this.popFlag({animate: false});
      return false;
    }
    if (withFlag) {
      this.holdFlag();
      // The ribbon draws itself only in drawn frames, and a map may stop drawing.
      this.#revealTimer = setTimeout(land, durationMs * 4 + 1000);
    } else {
      this.endReveal(); // an earlier reveal may have left the flag waiting for an end that never comes now
    }
    this.#revealFit = {at: performance.now(), duration: fitMs, easing: motion.curve('scene')};
    return true;
  }

  /** The timing of a framing that is asked for in the same moment as a reveal; given once. */
  takeRevealFit(): Pick<RevealFit, 'duration' | 'easing'> | null {
    const fit = this.#revealFit;
    this.#revealFit = null;
    return fit && performance.now() - fit.at <= FIT_WITHIN ? {duration: fit.duration, easing: fit.easing} : null;
  }

  /** Keeps the flag down for a road that is still on its way; the next reveal takes over, or else `then` runs. */
  awaitRoad(ms: number, then: () => void): void {
    this.holdFlag();
    clearTimeout(this.#revealTimer);
    this.#revealTimer = setTimeout(then, ms);
  }

  /** Whatever waits for a reveal stands there at once. */
  endReveal(): void {
    clearTimeout(this.#revealTimer);
    this.#revealTimer = undefined;
    if (this.flagHeld) this.popFlag({animate: false});
  }

  holdFlag(): void {
    this.flagHeld = true;
    this.#scene.content.flag?.hold();
  }

  /** An animated pop only follows a hold. */
  popFlag({animate = true}: {animate?: boolean} = {}): void {
    const held = this.flagHeld;
    this.flagHeld = false;
    if (held || !animate) this.#scene.content.flag?.release(animate);
  }
}

function sameRoad(a: readonly LngLat[], b: readonly LngLat[]): boolean {
  return a.length === b.length && a.every(([lng, lat], i) => lng === b[i]?.[0] && lat === b[i]?.[1]);
}

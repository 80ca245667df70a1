import {smoothUnit} from '../../../shared/clamp.ts';
import type {DriverPosition, RideRecord} from '../../../shared/records.ts';
import {passengerOverviewVehicleScale} from '../camera/camera-pair.ts';
import {CITY_PARTS, type CityParts} from '../map-scene/city-parts.ts';
import {MapScene} from '../map-scene/map-scene.ts';
import {reduced} from '../map-scene/motion.ts';
import type {
  CameraFrame,
  DepartureAnchor,
  DepartureHandoff,
  DisplayMode,
  Insets,
  LatLng,
  LatLngPair,
  MapReplacement,
  Motion,
  RideOperations,
  RideSceneOptions,
} from '../types.ts';
import type {RidePresentationSample} from '../vehicle/boarding-figure.ts';
import type {VehicleScreenBox} from '../vehicle/vehicle-screen-projection.ts';
import {ApproachLabel} from './approach.ts';
import {Clearance} from './clearance.ts';
import {RideComposition} from './composition.ts';
import {CorridorWatch} from './corridor-watch.ts';
import {Departure} from './departure.ts';
import {RideFeed} from './feed.ts';
import {FoundBeat} from './found.ts';
import {Recap} from './recap.ts';
import {RIDE_PARTS, type RideParts} from './ride-parts.ts';
import {PassengerRidePresentation} from './ride-presentation.ts';
import {RideTaxi} from './taxi.ts';
import {RideView} from './view.ts';

/** From this zoom on, a car of its own size can be made out also by a passenger who doesn't follow it. */
const CAR_READABLE = 16.4;

/**
 * The map of a ride: the car comes, waits and drives, and the camera stays with it for as long as the passenger lets it.
 *
 * The camera goes from one picture to the next without a cut: every frame grows out of the one before. A finger on the
 * map always wins.
 */
export class Scene extends MapScene implements RideOperations, DepartureHandoff {
  declare readonly options: MapScene['options'] & RideSceneOptions;
  readonly rideParts: RideParts;
  readonly feed = new RideFeed(this);
  readonly clearance = new Clearance(this);
  readonly composition = new RideComposition(this);
  readonly view = new RideView(this);
  readonly corridor = new CorridorWatch(this);
  readonly departure = new Departure(this);
  readonly found = new FoundBeat(this);
  readonly recapping = new Recap(this);
  readonly taxi = new RideTaxi(this);
  readonly presentation = new PassengerRidePresentation();
  readonly approach: ApproachLabel;

  constructor(options: RideSceneOptions, parts: CityParts = CITY_PARTS, rideParts: RideParts = RIDE_PARTS) {
    super(options.container, {...options, mode: 'navigation', appearance: 'passenger-ride'}, parts);
    this.rideParts = rideParts;
    this.approach = new ApproachLabel(this);
    this.car.stablePassengerVehicleScale = true;
  }

  get ride(): RideRecord | null {
    return this.feed.ride;
  }

  // ── What the ride's screen tells ───────────────────────────────────────────────────────────────────────────────

  setRide(ride: RideRecord | null): void {
    this.feed.setRide(ride);
  }

  position(fix: DriverPosition, options?: {allowPositionEta?: boolean}): void {
    this.feed.accept(fix, options);
  }

  connection(connected: boolean): void {
    this.feed.connection(connected);
  }

  refresh(): Promise<void> {
    return this.feed.refresh();
  }

  navigationChanged(): void {
    this.feed.navigationChanged();
  }

  recap(options?: {durationMs?: number; padding?: {bottom?: number}}): Promise<void> {
    return this.recapping.show(options);
  }

  override setRoute(
    geometry: readonly LatLngPair[] = [],
    options: {approximate?: boolean; reveal?: boolean} = {},
  ): void {
    this.feed.setRoute(geometry, options);
  }

  // ── Departure from the boarding stage ──────────────────────────────────────────────────────────────────────────

  departureReadiness(rideId: string): 'ready' | 'pending' | 'unavailable' {
    return this.departure.readiness(rideId);
  }

  prepareDepartureHandoff(identity: unknown, onFrame?: (anchor: DepartureAnchor) => void): DepartureAnchor | null {
    return this.departure.prepare(identity, onFrame);
  }

  revealDepartureHandoff(identity: unknown, durationMs?: number, onFrame?: (anchor: DepartureAnchor) => void): boolean {
    return this.departure.reveal(identity, durationMs, onFrame);
  }

  cancelDepartureHandoff(): void {
    this.departure.cancel();
  }

  override capturesVehicle(): boolean {
    return this.departure.identity !== null;
  }

  override vehicleProjected(projection: VehicleScreenBox | null): void {
    this.departure.projected(projection);
  }

  // ── Camera ─────────────────────────────────────────────────────────────────────────────────────────────────────

  override cameraOptions(): CameraFrame | null {
    return this.composition.next();
  }

  override overview(): void {
    this.view.overview();
  }

  override recenter(): void {
    this.view.recenter();
  }

  override stopFollow(): void {
    this.view.stopFollow(() => super.stopFollow());
  }

  override setViewportInsets(insets: Partial<Insets>, motion?: Motion): void {
    super.setViewportInsets(insets, motion);
    this.view.keepRoute();
  }

  override centerFallback(point: LatLng): void {
    this.view.centerFallback(point);
  }

  override setDisplayMode(
    mode: DisplayMode,
    {persist = true, chunked = false}: {persist?: boolean; chunked?: boolean} = {},
  ): Promise<void> | undefined {
    return this.view.setDisplayMode(mode, deferCamera => super.setDisplayMode(mode, {deferCamera, persist, chunked}));
  }

  // ── The car ────────────────────────────────────────────────────────────────────────────────────────────────────

  override renderPose(): void {
    if (!this.isVisible()) return;
    if (this.gestures.gestureOrigin) this.composition.letGo();
    super.renderPose();
    this.#prepareApproachDetail();
    this.taxi.reportFraming();
  }

  override updateMotionRoute(): void {
    super.updateMotionRoute();
    this.found.holdRoad();
  }

  override vehicleModelUrl(): string | null {
    return this.taxi.models().model;
  }

  override assignedModelUrl(): string | null {
    return this.taxi.models().shape;
  }

  override vehicleQualityAllowed(): boolean {
    return this.taxi.models().model !== null && super.vehicleQualityAllowed();
  }

  override vehicleModelEligible(): boolean {
    if (super.vehicleModelEligible()) return true;
    return !this.destroyed && this.loaded && this.taxi.approaches() && this.vehicleQualityAllowed() && this.isVisible();
  }

  override vehicleModelVisible(): boolean {
    if (super.vehicleModelVisible()) return true;
    return this.model.ready && this.taxi.approaches() && this.vehicleQualityAllowed();
  }

  override passengerVehicleScale(): number {
    const scale = super.passengerVehicleScale();
    const {map, car, composition} = this;
    if (!map || !car.pose) return scale;
    const zoom = map.getZoom();
    // From further up the car would be a few dark pixels, half of them behind a roof.
    const weight = Math.max(composition.approachOverviewWeight, smoothUnit(CAR_READABLE - zoom));
    const readable = passengerOverviewVehicleScale(scale, {zoom, latitude: car.pose.lat, weight});
    return readable * this.found.settleScale();
  }

  override ridePresentationNow(): RidePresentationSample {
    return this.presentation.sample(performance.now(), {speed: this.car.cameraSpeed, reducedMotion: reduced()});
  }

  // ── The city around it ─────────────────────────────────────────────────────────────────────────────────────────

  /** A wide tilted view would prepare half the city; the close one follows once the camera has come near. */
  override canRenderCloseCity(): boolean {
    const far = this.camera.follow && this.composition.approachOverviewWeight > 0;
    return !far && super.canRenderCloseCity();
  }

  override hasGeography(allowFullQuery?: boolean): boolean {
    const painted = super.hasGeography(allowFullQuery);
    if (painted) this.#prepareApproachDetail();
    return painted;
  }

  /** The close city of the pickup is made while the car is still on its way there. */
  #prepareApproachDetail(): void {
    const {map, loaded, layers, geography, look} = this;
    if (!map || !loaded || layers.passengerDetailMap === map || !geography.geographyAvailable) return;
    if (!this.taxi.approaches() || !super.canRenderCloseCity()) return;
    layers.addPassengerDetailLayers({early: true});
    if (layers.passengerDetailMap === map) look.syncPassengerDetail();
  }

  // ── Life ───────────────────────────────────────────────────────────────────────────────────────────────────────

  override isVisible(): boolean {
    return document.getElementById('s-active')?.classList.contains('visible') === true && super.isVisible();
  }

  override readyShown(): void {
    super.readyShown();
    this.taxi.noteReady();
    this.found.ready();
  }

  override setCovered(covered: boolean): void {
    if (this.covered && !covered) this.view.uncover();
    if (!this.covered && covered) this.departure.lastSeen = this.car.pose;
    super.setCovered(covered);
  }

  override resize(): void {
    super.resize();
    this.view.keepRoute();
    this.feed.catchUp();
  }

  override suspend(): void {
    this.departure.cancel();
    this.view.cancelReturn();
    this.corridor.stopTurning();
    this.feed.resizeOwed = true;
    this.presentation.stop();
    super.suspend();
  }

  override applyLocale(): void {
    super.applyLocale();
    this.approach.paint();
  }

  override retry(replacement: MapReplacement | null = null): void {
    this.approach.clear();
    super.retry(replacement);
    this.found.holdAgain();
    void this.ready.then(() => this.approach.paint());
  }

  override destroy(): void {
    if (this.destroyed) return;
    this.approach.reset();
    this.approach.clear();
    this.feed.destroy();
    this.composition.stopPainting();
    this.corridor.release();
    this.taxi.forgetFraming();
    this.found.destroy();
    super.destroy();
  }
}

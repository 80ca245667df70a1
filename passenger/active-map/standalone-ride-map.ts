// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import {AttributionControl, type GeoJSONSource, Marker, Map as RendererMap} from 'maplibre-gl';
import {RECONNECTING} from '../../shared/connection.ts';
import {validPosition} from '../../shared/ground.ts';
import {inTime} from '../../shared/in-time.ts';
import {page} from '../../shared/page-scope.ts';
import type {DriverPosition, NavigationSnapshot, PublicConfig, RideRecord} from '../../shared/records.ts';
import {serviceNow} from '../../shared/service-clock.ts';
import {steadyNow} from '../../shared/steady-clock.ts';
import {deviceHints, deviceStorage} from '../active/map-scene/device.ts';
import {reduced} from '../active/map-scene/motion.ts';
import {chooseQuality, interpolatePose, routeCoordinates, splitRoute} from '../active/route/geometry.ts';
import type {LngLat, VehiclePose} from '../active/types.ts';
import {carLayer} from './car-layer.ts';
import {FlatRide} from './flat-ride.ts';
import {addRouteLayers, nightStyle} from './night-style.ts';

type Quality = 'high' | 'medium' | 'low';
type Preference = Quality | 'auto';
/**
 * Each kind has a text of its own, so a lost connection and an old position can be reported side
 * by side.
 */
type StatusKind = 'loading' | 'ready' | 'error' | 'degraded' | 'route' | 'gps' | 'connection' | 'model';

export interface StandaloneRideMapOptions {
  container: HTMLElement;
  /**
   * Resolves to the parsed answer. The scene casts it without checking its shape, and a rejection
   * is handled where the request was made.
   */
  request(path: string): Promise<unknown>;
  /** An empty text takes the last one of its kind back. */
  onStatus?(kind: StatusKind, text: string): void;
  /** Seconds until the car arrives, counted from `time`, ms since the epoch; two nulls when nobody knows. */
  onEta?(seconds: number | null, time: number | null, approximate?: boolean): void;
  onFollow?(following: boolean): void;
  /**
   * 'fallback' means that the flat map has taken over; the other values name what the night map
   * draws with.
   */
  onQuality?(quality: Quality | 'fallback'): void;
  onEnvironment?(development: boolean): void;
}

const QUALITY_KEY = 'kx_active_quality';
/**
 * Typed as unknown so that `includes` accepts whatever the storage held, while `satisfies` still
 * checks the entries.
 */
const PREFERENCES: readonly unknown[] = ['auto', 'high', 'medium', 'low'] satisfies Preference[];
/**
 * Style layers that count as a visible city. The route and the car are left out, since they can be
 * drawn on an empty background.
 */
const GEOGRAPHY = ['roads', 'building-flat', 'water', 'land'];
const NO_PROVIDER = 'Не е настроен векторен доставчик.';

const START_MS = 12_000;
const AHEAD = 30_000; // ms that a fix may be dated ahead of this device's clock
const STALE = 60_000;
/**
 * A glide lasts as long as the gap between two fixes, but at least `least`. From `most` on the car
 * jumps. `low` is the fixed length of a glide in low quality.
 */
const MOVE = {least: 300, most: 2500, first: 1200, low: 150}; // ms
/**
 * During a glide the road is split again after at least this many ms, not with each frame.
 */
const ROUTE_EVERY = 250;
const ASK_EVERY = 45_000;
const ANSWER = 15_000; // a question that nobody answers must not end all later ones
const LOOK_EVERY = 5000;
/**
 * A window ends after more than 3000 ms and more than 30 frames. A frame above 45 ms is slow, and
 * more than 60% of them lower the quality: of 40 frames, 25 slow ones do, 24 do not.
 */
const SAMPLE = {ms: 3000, frames: 30, slow: 45, share: 0.6};
const MODEL_ZOOM = 17;

/** A ride on a night map of its own: its car, its road and where it leads. It lives as long as the page. */
export class StandaloneRideMap {
  readonly #options: StandaloneRideMapOptions;
  #map: RendererMap | null = null;
  #flat: FlatRide | null = null;
  #ready = false;
  /** Rises with every start; whoever waited compares it. */
  #start = 0;
  /**
   * The START_MS timer. It is cleared by a drawn city, by a failed start and by `retry`.
   */
  #limit: ReturnType<typeof setTimeout> | undefined;

  #ride: RideRecord | null = null;
  /** Rises with every other ride or status. */
  #version = 0;
  #route: readonly LngLat[] = [];
  /**
   * Where the car is drawn now. During a glide it lies between the last place and `#target`.
   */
  #pose: VehiclePose | null = null;
  #target: VehiclePose | null = null;
  /**
   * Time of the newest accepted fix, ms since the epoch; 0 while this ride has none. It must not
   * go back, or an older fix could pull the car backwards.
   */
  #lastTime = 0;
  #follow = true;
  #connected = true;

  #preference: Preference;
  #quality: Quality;
  /**
   * 'ready' is one of three conditions for showing the model; in the other two states the sprite
   * stands in.
   */
  #model: 'none' | 'ready' | 'failed' = 'none';
  #car: Marker | null = null;
  #pin: Marker | null = null;

  #frame = 0;
  #routeDrawn = 0;
  #window = {start: 0, last: 0, frames: 0, slow: 0};
  /** Where a finger went down. */
  #finger: {x: number; y: number} | null = null;
  /**
   * On the clock of `performance.now()`. Until then `renderPose` leaves the camera to the
   * animation of `recenter`.
   */
  #recentersUntil = 0;
  #asking = false;
  /**
   * On the steady clock. Minus infinity makes the first question count as long overdue.
   */
  #askedAt = Number.NEGATIVE_INFINITY;

  constructor(options: StandaloneRideMapOptions) {
    this.#options = options;
    this.#preference = known(stored());
    this.#quality = resolved(this.#preference);
    this.#watchFinger(options.container);
    setInterval(() => this.checkFreshness(), LOOK_EVERY);
    // A hidden page ends its glide at the target. On return the car is drawn there at once, and
    // the server is asked for what was missed.
    document.addEventListener('visibilitychange', () => {
      if (document.hidden) this.suspend();
      else if (this.#ride && this.isVisible()) {
        this.renderPose();
        void this.refresh();
      }
    });
    void this.start();
  }

  #status(kind: StatusKind, text = ''): void {
    this.#options.onStatus?.(kind, text);
  }

  // ── Start ──────────────────────────────────────────────────────────────────────────────────────────────────────

  async start(): Promise<void> {
    // A later start makes this number outdated, and whatever this one was waiting for is then
    // dropped.
    const mine = ++this.#start;
    const {request, onEnvironment} = this.#options;
    // Empty texts take back what an earlier attempt reported before this one says that it is
    // loading.
    this.#status('error');
    this.#status('degraded');
    this.#status('loading', 'Зареждане на картата');
    // Ends the loading text after 12 s, whatever happened. A slow source is then reported, but the
    // map stays and may still fill up.
    this.#limit = setTimeout(() => {
      this.#status('loading');
      if (!this.hasGeography()) this.#status('error', 'Картата не отговаря. Опитайте отново.');
    }, START_MS);
    try {
      const config = ((await request('/api/public/config')) as PublicConfig | null)?.active_ride_map;
      if (mine !== this.#start) return;
      onEnvironment?.(config?.development === true);
      // Thrown into the catch below, so a missing source ends in the flat map just as a failed
      // request or renderer does.
      if (!config?.vector_url) throw new Error(NO_PROVIDER);
      this.#open(config);
    } catch (failure) {
      if (mine !== this.#start) return;
      warn(failure);
      clearTimeout(this.#limit);
      // The flat map uses the same container, so a half-built map has to leave it first.
      this.#removeMap();
      this.#status('loading');
      this.#status('error', '3D картата не е достъпна на това устройство');
      await this.fallback(mine);
    }
  }

  #open(config: NonNullable<PublicConfig['active_ride_map']>): void {
    const {center, bounds} = config;
    // An error from this constructor reaches the catch in `start`. Antialiasing is set here, so a
    // later change of quality does not touch it until the next map.
    const map = new RendererMap({
      container: this.#options.container,
      style: nightStyle(config),
      ...(center && {center}),
      ...(bounds && {maxBounds: [...bounds]}),
      zoom: 16.5,
      pitch: this.#pitch(),
      bearing: -20,
      maxPitch: 70,
      minZoom: 11,
      maxZoom: 19.5,
      canvasContextAttributes: {antialias: this.#quality === 'high'},
      fadeDuration: 150,
      renderWorldCopies: false,
      attributionControl: false,
    });
    this.#map = map;
    map.addControl(new AttributionControl({compact: true}), 'bottom-left');
    map.getCanvas().setAttribute('aria-label', 'Карта на текущото пътуване в Пловдив');

    // `#ready` comes first because `applyQuality` and `renderRide` do nothing without it. The
    // route layers come before `applyQuality`, which sets a paint property of one of them.
    map.on('load', () => {
      this.#ready = true;
      addRouteLayers(map);
      this.applyQuality();
      this.#status('loading');
      if (this.#ride) this.renderRide(true);
    });
    // `idle` also comes with an empty map, so it counts as success only when something of the city
    // is drawn. It then takes back an error reported earlier.
    map.on('idle', () => {
      if (!this.hasGeography()) return;
      clearTimeout(this.#limit);
      this.#status('error');
      this.#status('ready');
    });
    // With a city on screen a failed load is a partial loss; without one it is an error the
    // passenger has to see.
    map.on('error', ({error}) => {
      warn(error);
      this.#status('loading');
      if (this.hasGeography()) this.#status('degraded', 'Някои картови данни не са заредени');
      else this.#status('error', 'Картата не е достъпна');
    });
    map.on('webglcontextlost', () => this.#status('error', 'Графичният режим е прекъснат'));

    map.on('dragstart', () => this.stopFollow());
    for (const name of ['movestart', 'rotatestart', 'zoomstart'] as const) {
      map.on(name, ({originalEvent}) => {
        // The renderer sets `originalEvent` for moves made by hand. The scene's own `jumpTo` and
        // `easeTo` raise the same events without it, and would otherwise end the following they
        // belong to.
        if (originalEvent) this.stopFollow();
      });
    }
    // Crossing zoom 17 swaps sprite and model. While the car is followed, the next pose does this
    // anyway.
    map.on('zoomend', () => {
      if (!this.#follow) this.renderPose();
    });
  }

  /**
   * Brings up the flat map in place of the night map. A failed download is only logged, because
   * what counts is whether `page` has the library and `createMap` afterwards.
   */
  async fallback(start = this.#start): Promise<void> {
    try {
      await page.fetchFlatMapWidget?.();
    } catch (failure) {
      warn(failure);
    }
    const {createMap} = page;
    // Checked after the wait: meanwhile another start may have begun or a flat map may have been
    // made, and two of them must not share the container.
    if (this.#flat || start !== this.#start || !createMap || !page.L) return;
    this.#flat = new FlatRide(this.#options.container, createMap);
    this.#flat.map.on('dragstart', () => this.stopFollow());
    this.#options.onQuality?.('fallback');
    if (this.#ride) this.renderRide(true);
  }

  /** Something of the city is really drawn. */
  hasGeography(): boolean {
    // Before `load` the renderer is not asked at all, and no map counts as nothing drawn.
    return this.#ready && (this.#map?.queryRenderedFeatures({layers: GEOGRAPHY}).length ?? 0) > 0;
  }

  /**
   * Glide, timer and both maps go before the new start. Ride, road and pose stay, so the next map
   * can draw them as soon as it loads.
   */
  retry(): void {
    clearTimeout(this.#limit);
    this.#halt();
    this.#removeMap();
    this.#flat?.remove();
    this.#flat = null;
    void this.start();
    void this.refresh();
  }

  #removeMap(): void {
    this.#car?.remove();
    this.#pin?.remove();
    this.#map?.remove();
    this.#car = this.#pin = this.#map = null;
    this.#ready = false;
    // The model layer went with its map. A leftover 'ready' would hide the sprite on the next map
    // before its model has loaded.
    this.#model = 'none';
  }

  // ── The ride ───────────────────────────────────────────────────────────────────────────────────────────────────

  setRide(ride: RideRecord): void {
    const before = this.#ride;
    // Another ride or another driver means another car, so position and road are forgotten. A new
    // status alone keeps both, and the car does not vanish at the pickup.
    const other = before?.id !== ride.id || before.driver?.id !== ride.driver?.id;
    const changed = other || before.status !== ride.status;
    this.#ride = {...ride}; // the page may change its record in place
    if (other) {
      this.#halt();
      this.#pose = this.#target = null;
      this.#lastTime = 0;
      this.#route = [];
      this.#car?.remove();
      this.#car = null;
      this.#flat?.forgetCar();
      this.#follow = true;
      this.#options.onFollow?.(true);
    }
    if (changed) {
      // Raised before `refresh`: if a question is still open, `refresh` returns at once, and the
      // open one sees the new number at its end and asks again.
      this.#version++;
      this.#options.onEta?.(null, null);
      void this.refresh();
    }
    this.renderRide(changed);
  }

  renderRide(reframe: boolean): void {
    const ride = this.#ride;
    // The pin marks the dropoff while the ride is in progress and the pickup in any other status.
    const target = ride?.status === 'in_progress' ? ride.dropoff : ride?.pickup;
    if (!validPosition(target)) return;
    // The flat map takes precedence: once it exists, the night map is not touched here.
    if (this.#flat) {
      this.#flat.showTarget(target);
      this.updateRoute();
      this.renderPose();
      return;
    }
    const map = this.#map;
    if (!map || !this.#ready) return;
    this.#pin ??= new Marker({element: part('active-destination-pin'), anchor: 'bottom', pitchAlignment: 'map'});
    this.#pin.setLngLat([target.lng, target.lat]).addTo(map);
    this.updateRoute();
    this.renderPose();
    map.resize();
    // Once there is a pose the camera belongs to the car. The target is framed just while no
    // position is known.
    if (!reframe || this.#pose) return;
    const view = {zoom: 16.6, pitch: this.#pitch(), bearing: -25, duration: reduced() ? 0 : 1000};
    map.easeTo({center: [target.lng, target.lat], ...view});
  }

  /** Reads road and position from the server; never two questions at a time. */
  async refresh(): Promise<void> {
    const ride = this.#ride;
    const version = this.#version;
    // A call during an open question is dropped. Nothing is lost by that, since a change of ride
    // or status is caught at the end of that question.
    if (!ride || this.#asking) return;
    this.#asking = true;
    this.#askedAt = steadyNow();
    try {
      const question = this.#options.request(`/api/rides/${encodeURIComponent(ride.id)}/navigation`);
      // A question that hangs is given up after 15 s; without that `#asking` would stay set and no
      // later question would go out.
      const snapshot = (await inTime(question, ANSWER)) as NavigationSnapshot;
      if (version === this.#version) this.#apply(snapshot, ride);
    } catch {
      if (version === this.#version) this.#status('connection', 'Обновяването на маршрута не успя');
    }
    this.#asking = false;
    // The ride or its status changed while waiting, so the answer was dropped and the new state is
    // asked for now.
    if (version !== this.#version) void this.refresh();
  }

  #apply({route, position, eta_s, eta_approximate}: NavigationSnapshot, {id}: RideRecord): void {
    const approximate = route?.approximate === true;
    // An approximate road could lead through houses, so none is drawn and the text says why.
    this.#route = approximate ? [] : routeCoordinates(route?.geometry);
    this.#status('route', approximate ? 'Пътният маршрут временно не е достъпен' : '');
    this.updateRoute();
    // A successful answer clears the connection text, unless `connection(false)` is still in
    // force.
    if (this.#connected) this.#status('connection');
    if (!validPosition(position)) {
      this.#status('gps', 'Очакваме позицията на автомобила');
      return;
    }
    // A missing estimate becomes null, not undefined, so that `position` passes it on and an old
    // arrival time is taken back.
    const estimate = {eta_s: eta_s ?? null, eta_approximate: eta_approximate === true};
    // Goes through the same checks as a live fix. If a newer one came while the question was open,
    // this position and its estimate are both ignored.
    this.position({...position, ...estimate, ride_id: id});
  }

  connection(connected: boolean): void {
    this.#connected = connected;
    this.#status('connection', connected ? '' : RECONNECTING);
    if (connected) void this.refresh();
  }

  // ── The car ────────────────────────────────────────────────────────────────────────────────────────────────────

  position(fix: DriverPosition): void {
    const now = serviceNow();
    const time = Date.parse(fix.ts);
    if (fix.ride_id !== this.#ride?.id || !validPosition(fix)) return;
    // Written as a negation so that an unreadable date is refused too: NaN fails both comparisons.
    // A repeated time is refused as well, being no greater than the last.
    if (!(time > this.#lastTime && time <= now + AHEAD)) return;
    const gap = this.#lastTime ? time - this.#lastTime : MOVE.first;
    const {lat, lng, heading} = fix;
    this.#lastTime = time;
    // A fix without a usable heading keeps the last one, so a car that stops does not turn north.
    this.#target = {lat, lng, heading: Number.isFinite(heading) ? (heading ?? 0) : (this.#target?.heading ?? 0)};

    const stale = now - time > STALE;
    this.#status('gps', stale ? 'Последна известна позиция' : '');
    // An undefined estimate says nothing and leaves the last one standing; null takes it back. An
    // old fix passes on neither.
    if (!stale && fix.eta_s !== undefined) this.#options.onEta?.(fix.eta_s, time, fix.eta_approximate === true);

    this.#halt();
    // Jumps when nobody looks, when there is no place to start from or when the gap is too long.
    // Otherwise a gap of 200 ms glides for 300, one of 2000 for 2000, and one of 2500 jumps.
    if (!this.isVisible() || !this.#pose || gap >= MOVE.most) {
      this.#pose = this.#target;
      this.renderPose();
      this.updateRoute();
    } else {
      this.#glide(this.#pose, this.#target, Math.max(MOVE.least, gap));
    }
    // The steady clock keeps this interval right when the service time is corrected. Without new
    // fixes this line does not run.
    if (steadyNow() - this.#askedAt > ASK_EVERY) void this.refresh();
  }

  #glide(from: VehiclePose, target: VehiclePose, gap: number): void {
    // With reduced motion the glide takes 1 ms, which in practice is a single frame.
    const duration = reduced() ? 1 : this.#quality === 'low' ? MOVE.low : gap;
    const start = performance.now();
    // The pause since the last glide must not be counted as one slow frame.
    this.#window.last = start;
    const step = (now: number) => {
      if (!this.isVisible()) {
        this.suspend();
        return;
      }
      // A frame's timestamp may lie slightly before `start`, hence the lower bound; the upper one
      // stops the car exactly at the target.
      const t = Math.min(1, Math.max(0, (now - start) / duration));
      this.#pose = interpolatePose(from, target, t);
      this.#sample(now);
      this.renderPose();
      // The last step updates the road in any case, so its split ends where the car stands.
      if (t === 1 || now - this.#routeDrawn >= ROUTE_EVERY) {
        this.#routeDrawn = now;
        this.updateRoute();
      }
      // `renderPose` and `updateRoute` come before this, so an error in them ends the glide
      // instead of repeating with each frame.
      this.#frame = t < 1 ? requestAnimationFrame(step) : 0;
    };
    this.#frame = requestAnimationFrame(step);
  }

  /** A device that cannot keep up gets less to draw. */
  #sample(now: number): void {
    const sample = this.#window;
    sample.start ||= now;
    sample.frames++;
    if (now - sample.last > SAMPLE.slow) sample.slow++;
    sample.last = now;
    if (now - sample.start <= SAMPLE.ms || sample.frames <= SAMPLE.frames) return;
    const slow = sample.slow > SAMPLE.share * sample.frames;
    // The next window starts empty even if nothing is lowered, so each verdict rests on fresh
    // frames. After a step down the device is measured again before the next one.
    this.#window = {start: now, last: now, frames: 0, slow: 0};
    // A quality the passenger chose is kept, and 'low' has nothing below it. The quality is not
    // raised again here.
    if (this.#preference !== 'auto' || !slow || this.#quality === 'low') return;
    this.#quality = this.#quality === 'high' ? 'medium' : 'low';
    this.applyQuality();
  }

  #halt(): void {
    cancelAnimationFrame(this.#frame);
    this.#frame = 0;
  }

  /** Nobody looks: the car stands where it is going. */
  suspend(): void {
    this.#halt();
    // The pose is set but not drawn; whoever makes the map visible again calls `renderPose`.
    if (this.#target) this.#pose = this.#target;
  }

  renderPose(): void {
    const pose = this.#pose;
    const map = this.#map;
    if (!pose) return;
    if (this.#flat) {
      this.#flat.showCar(pose, this.#follow && !this.#finger);
      return;
    }
    if (!map || !this.#ready) return;
    // The camera stays put under a finger, even before the finger has moved far enough to end the
    // following. A jump during `recenter` would cut its animation short.
    if (this.#follow && !this.#finger && performance.now() >= this.#recentersUntil)
      map.jumpTo(this.cameraOptions(pose));
    if (this.#showsModel(map)) {
      this.#car?.remove();
      this.#car = null;
      // The model layer fetches the pose itself through its callback, so a new frame is all it
      // needs.
      map.triggerRepaint();
      return;
    }
    const attached = this.#car !== null;
    this.#car ??= new Marker({
      element: part('active-car-sprite'),
      rotationAlignment: 'map',
      pitchAlignment: 'map',
    });
    // Placed before it is added, so a new sprite appears at the car at once. One already attached
    // is just moved.
    this.#car.setLngLat([pose.lng, pose.lat]).setRotation(pose.heading);
    if (!attached) this.#car.addTo(map);
  }

  #showsModel(map: RendererMap): boolean {
    return this.#quality === 'high' && this.#model === 'ready' && map.getZoom() >= MODEL_ZOOM;
  }

  updateRoute(): void {
    if (this.#flat) {
      this.#flat.showRoute(this.#route);
      return;
    }
    if (!this.#map || !this.#ready) return;
    const {completed, remaining} = splitRoute(this.#route, this.#pose);
    // The names on the left are source ids: what lies behind the car goes to 'completed', what
    // lies ahead to 'route'.
    for (const [id, road] of Object.entries({completed, route: remaining})) {
      const coordinates = road.map(([lng, lat]) => [lng, lat]);
      const geometry = {type: 'LineString' as const, coordinates};
      // A line needs two points. With fewer, an empty collection is set, which also wipes the road
      // drawn before.
      const features = road.length > 1 ? [{type: 'Feature' as const, properties: {}, geometry}] : [];
      this.#map.getSource<GeoJSONSource>(id)?.setData({type: 'FeatureCollection', features});
    }
  }

  checkFreshness(): void {
    // Catches the case where fixes simply stop coming, which `position` cannot notice. With a last
    // fix at 0 s the estimate is withdrawn at the first check after 60 s.
    if (!this.isVisible() || !this.#pose || serviceNow() - this.#lastTime <= STALE) return;
    this.#status('gps', 'Последна известна позиция');
    this.#options.onEta?.(null, null);
  }

  isVisible(): boolean {
    return !document.hidden && document.getElementById('s-active')?.classList.contains('visible') === true;
  }

  // ── Camera ─────────────────────────────────────────────────────────────────────────────────────────────────────

  #pitch(pitch = 58): number {
    return this.#quality === 'low' ? 0 : pitch;
  }

  cameraOptions({lng, lat, heading}: VehiclePose) {
    // The padding moves the car off the centre: in a narrow container 170 above and 70 below put
    // it 50 px lower, in a wide one 250 on the left puts it 125 px to the right.
    const narrow = this.#options.container.clientWidth < 760;
    return {
      center: [lng, lat] satisfies LngLat,
      bearing: heading,
      zoom: this.#quality === 'low' ? 16.3 : 18.4,
      pitch: this.#pitch(this.#ride?.status === 'in_progress' ? 60 : 58),
      padding: narrow ? {top: 170, bottom: 70, left: 0, right: 0} : {top: 50, bottom: 60, left: 250, right: 0},
    };
  }

  recenter(): void {
    this.#follow = true;
    this.#options.onFollow?.(true);
    // Without a car the target is framed instead. The flat map needs no animation, as `showCar` is
    // told to follow.
    if (!this.#pose || this.#flat) {
      this.renderRide(true);
      return;
    }
    // 50 ms longer than the animation below, so that the next pose does not jump in before it has
    // ended.
    this.#recentersUntil = performance.now() + 850;
    this.#map?.easeTo({...this.cameraOptions(this.#pose), duration: reduced() ? 0 : 800});
  }

  overview(): void {
    const [first] = this.#route;
    // Without a road of two points there is nothing to fit, and the following goes on.
    if (!first || this.#route.length < 2) return;
    this.#follow = false;
    this.#options.onFollow?.(false);
    const lngs = this.#route.map(([lng]) => lng);
    const lats = this.#route.map(([, lat]) => lat);
    const [west, south] = [Math.min(...lngs), Math.min(...lats)];
    const [east, north] = [Math.max(...lngs), Math.max(...lats)];
    // The flat map wants latitude first, the night map below longitude first.
    this.#flat?.map.fitBounds([
      [south, west],
      [north, east],
    ]);
    this.#map?.fitBounds([west, south, east, north], {
      padding: {top: 100, bottom: 260, left: 55, right: 55},
      pitch: this.#pitch(48),
      bearing: -18,
      duration: reduced() ? 0 : 900,
      maxZoom: 16.7,
    });
  }

  stopFollow(): void {
    // Drag, zoom and finger events all lead here, so the page is told once and not with each of
    // them.
    if (!this.#follow) return;
    this.#follow = false;
    this.#options.onFollow?.(false);
  }

  #watchFinger(container: HTMLElement): void {
    container.addEventListener('pointerdown', ({clientX: x, clientY: y}) => {
      this.#finger = {x, y};
    });
    container.addEventListener('pointermove', ({clientX, clientY}) => {
      // Up to 5 px is taken for a tap and leaves the following on.
      if (this.#finger && Math.hypot(clientX - this.#finger.x, clientY - this.#finger.y) > 5) this.stopFollow();
    });
    // Listened for on the window, because a finger may be lifted outside the container and would
    // otherwise hold the camera for good.
    for (const end of ['pointerup', 'pointercancel']) {
      window.addEventListener(end, () => {
        this.#finger = null;
      });
    }
  }

  // ── Quality ────────────────────────────────────────────────────────────────────────────────────────────────────

  setQuality(preference: Preference): void {
    this.#preference = known(preference);
    this.#quality = resolved(this.#preference);
    try {
      // Stores the preference and not the resolved quality, so 'auto' is decided anew on the next
      // visit.
      deviceStorage()?.setItem(QUALITY_KEY, this.#preference);
    } catch {
      // a full or locked storage forgets the choice with the page
    }
    this.applyQuality();
  }

  applyQuality(): void {
    const map = this.#map;
    // Before `load` the fields are kept as they are; the load handler calls this again.
    if (!map || !this.#ready) return;
    const quality = this.#quality;
    map.setLayoutProperty('buildings-3d', 'visibility', quality === 'low' ? 'none' : 'visible');
    map.setPaintProperty('route-underlay', 'line-opacity', quality === 'high' ? 0.5 : 0);
    const drawn = map.getLayer('vehicle-3d') !== undefined;
    if (quality === 'high' && !drawn) this.#addModel(map);
    if (quality !== 'high' && drawn) {
      map.removeLayer('vehicle-3d');
      // Without the layer nothing would draw the model, so the sprite has to come back with the
      // `renderPose` below.
      this.#model = 'none';
    }
    this.#options.onQuality?.(quality);
    // With a car, `renderPose` applies the new pitch and zoom if it is followed. Without one, the
    // pitch is changed here.
    if (this.#pose) this.renderPose();
    else map.easeTo({pitch: this.#pitch(), duration: reduced() ? 0 : 500});
  }

  #addModel(map: RendererMap): void {
    const settle = (model: 'ready' | 'failed') => {
      this.#model = model;
      this.#status('model', model === 'ready' ? '' : 'Автомобилът се показва в лек режим');
      this.renderPose();
    };
    const layer = carLayer(
      () => (this.#showsModel(map) ? this.#pose : null),
      () => settle('ready'),
      failure => {
        warn(failure);
        settle('failed');
      },
    );
    map.addLayer(layer);
  }
}

const known = (preference: unknown): Preference =>
  PREFERENCES.includes(preference) ? (preference as Preference) : 'auto';

function resolved(preference: Preference): Quality {
  // A choice stands whatever the device can do; 'auto' asks the device hints, and an 'ultra' from
  // them is drawn as 'high'.
  if (preference !== 'auto') return preference;
  const quality = chooseQuality({...deviceHints(), reducedMotion: reduced()});
  return quality === 'ultra' ? 'high' : quality;
}

function stored(): string | null {
  try {
    // Access to the storage can throw, and this runs in the constructor; null then leads to
    // 'auto'.
    return deviceStorage()?.getItem(QUALITY_KEY) ?? null;
  } catch {
    return null;
  }
}

function part(className: string): HTMLElement {
  const element = document.createElement('div');
  element.className = className;
  return element;
}

function warn(failure: unknown): void {
  console.warn('Active ride map:', failure instanceof Error ? failure.message : String(failure));
}

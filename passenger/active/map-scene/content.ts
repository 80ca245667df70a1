/*
 * Keeps the latest target, fleet, zones, points, demand, traffic and trace, and draws them on the
 * renderer's map and the flat map, whichever the scene has. A setter stores its value first and
 * then draws; while the renderer is not loaded, storing is all it does for that map. When a map is
 * ready, replay sends the kept values through the scene's setters again, and when one goes, its
 * markers and surfaces are dropped while the values stay. Changes of mode also pass through here,
 * where the driver's frame, the route and the camera are updated in a fixed order.
 */
import type {Feature, FeatureCollection, Point} from 'geojson';
import {validPosition} from '../../../shared/ground.ts';
import {routeCoordinates} from '../route/geometry.ts';
import type {
  DemandPoint,
  FleetVehicle,
  JourneyPoint,
  LatLng,
  LatLngPair,
  MapMode,
  RendererMap,
  TraceSegment,
  TrafficSnapshot,
} from '../types.ts';
import type {TrafficLine, TrafficSurface} from './city-parts.ts';
import {addContentLayers, fill} from './content-layers.ts';
import {DestinationFlag} from './destination-flag.ts';
import {FlatContent} from './flat-content.ts';
import {made} from './layers.ts';
import {empty, line, localeText} from './map-marks.ts';
import type {MapScene} from './map-scene.ts';
import {reduced} from './motion.ts';
import {PickupRing} from './pickup-ring.ts';

const TRAFFIC_CREDITED = 'tomtom_orbis'; // its credit stands even where there is nothing to draw

const TILT_MS = 600;
/**
 * Milliseconds for the camera to leave the frame of an offer that ended without a ride; zero under
 * reduced motion.
 */
const OFFER_ENDS_MS = 800;

/** What callers put on the map besides the route and the car. It is kept, and drawn on whatever map there is. */
export class MapContent {
  readonly #scene: MapScene;
  target: LatLng | null = null;
  /**
   * Kept as given, before translation, so that replay and translate can describe the flag again.
   */
  targetKind: string | null = null;
  targetLabel: string | null = null;
  /**
   * Null means never set, and replay skips it; an empty list is a value of its own and is drawn,
   * which clears the layer.
   */
  fleet: readonly FleetVehicle[] | null = null;
  zones: FeatureCollection | null = null;
  points: readonly JourneyPoint[] | null = null;
  demand: readonly DemandPoint[] | null = null;
  traffic: TrafficSnapshot | null = null;
  /** Of the present renderer map. */
  flag: DestinationFlag | null = null;

  /**
   * One slot shared by setTrace and setTraceSegments: the later call replaces the earlier. It
   * starts as an empty collection, so drawTrace needs no null check.
   */
  #trace: FeatureCollection = empty();
  readonly #ring = new PickupRing();
  #flat: FlatContent | null = null;
  #trafficSurface: TrafficSurface | null = null;

  constructor(scene: MapScene) {
    this.#scene = scene;
  }

  /** The renderer's map once it takes content. */
  get #map(): RendererMap | null {
    // A map that exists but is not loaded counts as none here, which keeps the setters from
    // filling sources too early.
    return this.#scene.loaded ? this.#scene.map : null;
  }

  get #onFlatMap(): FlatContent | null {
    const {flatMap} = this.#scene;
    // Made at first use and then reused. It stays bound to the flat map it was made with until
    // leaveMap clears it, so leaveMap has to run before another flat map takes over.
    if (flatMap) this.#flat ??= new FlatContent(this.#scene, flatMap);
    return this.#flat;
  }

  // ── A map comes and goes ───────────────────────────────────────────────────────────────────────────────────────

  /** Adds the destination's flag, zones, fleet, demand and journey points, in this order, to a map that is new. */
  addTo(map: RendererMap): void {
    this.flag = new DestinationFlag(this.#scene, map);
    // The flag is new with each map and knows nothing of a hold that began on the previous one, so
    // the state is carried over from the route.
    if (this.#scene.route.flagHeld) this.flag.hold();
    addContentLayers(map, this.#scene);
  }

  /** Draws everything that is kept on the renderer's map or, when there is none, on the flat one. */
  replay(): void {
    const scene = this.#scene;
    // Kind and label must go along, because setTarget resets both to null when they are left out.
    if (this.target) scene.setTarget(this.target, {kind: this.targetKind, label: this.targetLabel});
    if (this.fleet) scene.setFleet(this.fleet);
    if (this.zones) scene.setZones(this.zones);
    if (this.points) scene.setPoints(this.points);
    if (this.demand) scene.setDemand(this.demand);
    this.drawTrace();
  }

  /** The map is about to go: live traffic comes off before any other layer. */
  destroyTraffic(): void {
    this.#trafficSurface?.destroy();
    // Cleared so that the next setTraffic call that needs a surface makes one for the new map
    // instead of using the destroyed one.
    this.#trafficSurface = null;
  }

  /** Takes markers and rings off a map that is about to go; what they show is kept. */
  leaveMap(): void {
    this.#scene.route.leaveMap();
    this.flag?.remove();
    this.flag = null;
    this.#ring.remove();
    this.#flat = null;
  }

  // ── What there is to see ───────────────────────────────────────────────────────────────────────────────────────

  setFleet(vehicles: readonly FleetVehicle[] | null = []): void {
    const {passenger, driver, layers} = this.#scene;
    // A passenger sees no cars but the one that comes.
    this.fleet = passenger && !driver ? [] : (vehicles ?? []);
    // Vehicles without a valid position stay in the kept list but are not drawn.
    const visible = this.fleet.filter(validPosition);
    this.#onFlatMap?.drawFleet(visible);
    if (!this.#map) return;

    // The cars are prepared once there is something to show, yet the next line also runs with an
    // empty list, so cars shown before can go.
    if (visible.length > 0) layers.ensurePassengerCityCars();
    layers.passengerCars?.setFleet(visible);
    const features = visible.map(vehicle => ({
      ...place(vehicle, {...vehicle, selected: Boolean(vehicle.selected)}),
      id: vehicle.id,
    }));
    fill(this.#map, 'fleet', {type: 'FeatureCollection', features});
  }

  setZones(zones: FeatureCollection | null): void {
    this.zones = zones;
    if (this.#map) fill(this.#map, 'service-zones', zones ?? empty());
    this.#onFlatMap?.drawZones(zones);
  }

  setPoints(points: readonly JourneyPoint[] | null = []): void {
    this.points = points ?? [];
    const {passenger, driver, options} = this.#scene;
    if (this.#map) {
      const features = this.points.filter(validPosition).map(point => {
        // The translated label goes into the feature alone; the kept point retains its original,
        // from which translate can start again in another language.
        const label = typeof point.label === 'string' ? localeText(point.label) : point.label;
        return place(point, {...point, label});
      });
      fill(this.#map, 'journey-points', {type: 'FeatureCollection', features});
      // Rings belong to a passenger's booking map. Elsewhere sync gets an empty list instead of
      // being skipped.
      const searches = options.bookingMap === true && passenger && !driver;
      this.#ring.sync(this.#map, searches ? this.points : []);
    }
    this.#onFlatMap?.drawPoints(this.points);
  }

  setTarget(
    target: LatLng | null,
    {kind = null, label = null}: {kind?: string | null; label?: string | null} = {},
  ): void {
    if (!target) this.#scene.route.endReveal();
    this.target = target;
    this.targetKind = kind;
    this.targetLabel = label;
    // The text has to be set before the flag is shown: show places the label at once, and placing
    // stops early when the label is empty.
    this.flag?.describe(kind, label);
    if (this.#map) this.flag?.show(target);
    this.#onFlatMap?.drawTarget(target);
  }

  setTrace(geometry: readonly LatLngPair[] = []): void {
    const trace = line(routeCoordinates(geometry));
    this.#setTrace({type: 'FeatureCollection', features: trace.geometry.coordinates.length > 0 ? [trace] : []});
  }

  setTraceSegments(segments: readonly TraceSegment[] = []): void {
    this.#setTrace(traceSegmentsFeature(segments));
  }

  #setTrace(trace: FeatureCollection): void {
    // A trace that arrives after the scene was destroyed is neither kept nor drawn.
    if (this.#scene.destroyed) return;
    this.#trace = trace;
    this.drawTrace();
  }

  drawTrace(): void {
    if (this.#map) fill(this.#map, 'journey-trace', this.#trace);
    this.#onFlatMap?.drawTrace(this.#trace);
  }

  setDemand(points: readonly DemandPoint[] | null = []): void {
    this.demand = points ?? [];
    const wanted = this.demand.filter(point => validPosition(point) && Number.isFinite(point.count) && point.count > 0);
    // The floor of 1 avoids dividing by zero or by minus infinity when the list is empty. It also
    // keeps small numbers faint: a lone count of 0.5 weighs 0.5, not 1.
    const most = Math.max(1, ...wanted.map(({count}) => count));
    const weights = wanted.map(({count}) => count / most);
    if (this.#map) {
      const features = wanted.map((point, i) => place(point, {count: point.count, weight: weights[i]}));
      fill(this.#map, 'pickup-demand', {type: 'FeatureCollection', features});
    }
    this.#onFlatMap?.drawDemand(wanted, weights);
  }

  setTraffic(snapshot: TrafficSnapshot | null = null): void {
    this.traffic = snapshot;
    const {destroyed, parts, flatMap, layers} = this.#scene;
    // Without a map the snapshot is still kept above, but no surface is made for it.
    if (destroyed || !(this.#map || flatMap)) return;
    if (snapshot?.available || snapshot?.provider === TRAFFIC_CREDITED) {
      // Hands the lines to the route's own drawing; where there is none, they come back unchanged
      // to the traffic surface.
      const drawOnRoute = (lines: readonly TrafficLine[]) => layers.routeMotion?.setTraffic(lines) ?? lines;
      this.#trafficSurface ??= made(() => parts.traffic?.({map: this.#map, flatMap, drawOnRoute}));
    }
    // Passes on unavailable and null snapshots too, so an existing surface learns that its traffic
    // has ended.
    this.#trafficSurface?.set(snapshot);
  }

  /** Says the flag's and the points' labels again after a change of language. */
  translate(): void {
    this.flag?.describe(this.targetKind, this.targetLabel);
    if (this.points) this.#scene.setPoints(this.points);
  }

  // ── Modes ──────────────────────────────────────────────────────────────────────────────────────────────────────

  setMode(
    mode: MapMode,
    {
      recenter = false,
      offer = false,
      offerPreview = false,
    }: {recenter?: boolean; offer?: boolean; offerPreview?: boolean} = {},
  ): void {
    const scene = this.#scene;
    const {car, camera, route} = scene;
    if (scene.destroyed) return;
    // Has to be read before the scene takes the new mode below. The same goes for enterMode, which
    // compares the new mode with the one still stored in the scene.
    const changed = mode !== scene.mode;
    const offerEnded = car.driverFrame.enterMode(mode, {offer, offerPreview});
    scene.mode = mode;
    if (changed) route.clearPresentationRoute();
    route.applyRouteMaterial();
    // A previewed offer shows its whole route without the car, so following stops and the camera
    // steps below are skipped.
    if (car.driverFrame.driverOfferPreview) {
      scene.stopFollow();
      return;
    }

    const rides = mode === 'navigation' || mode === 'approach';
    if (!rides) scene.stopFollow();
    else if (changed || recenter) {
      // With a valid pose and a visible map, recentering moves the camera itself; returning keeps
      // a second movement for the tilt from competing with it.
      if (validPosition(car.pose) && (scene.loaded || scene.flatMap) && scene.isVisible()) {
        scene.recenter();
        return;
      }
      // There is no car to centre on yet, or the map cannot be seen: following is switched on and
      // reported without a movement.
      camera.follow = true;
      scene.options.onFollow(true);
    }
    if (!scene.loaded || !scene.isVisible()) return;
    const frame = offerEnded ? scene.cameraOptions() : null;
    if (frame) {
      const duration = reduced() ? 0 : OFFER_ENDS_MS;
      camera.own(duration);
      scene.map?.easeTo({...frame, duration});
    } else if (changed || (!rides && camera.pitchBorrowed)) {
      // Outside a ride this also runs when the mode stays the same but the pitch was borrowed, so
      // the tilt goes back to the one for display.
      camera.turn({pitch: scene.rendering.displayPitch(), duration: reduced() ? 0 : TILT_MS});
    }
  }
}

/**
 * GeoJSON wants longitude first, the reverse of the pairs that callers pass for routes and traces.
 */
function place({lat, lng}: LatLng, properties: object): Feature<Point> {
  return {type: 'Feature', properties: {...properties}, geometry: {type: 'Point', coordinates: [lng, lat]}};
}

function traceSegmentsFeature(segments: readonly TraceSegment[]): FeatureCollection {
  const features = segments.flatMap(({geometry, color}) => {
    const coordinates = routeCoordinates(geometry);
    // A segment with fewer than two usable coordinates makes no line and is left out. Without a
    // colour the property is absent, not empty.
    return coordinates.length > 1 ? [{...line(coordinates), properties: color ? {trace_color: color} : {}}] : [];
  });
  return {type: 'FeatureCollection', features};
}

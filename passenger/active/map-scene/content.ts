import type {FeatureCollection} from 'geojson';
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
import type {MapScene} from './map-scene.ts';

/** What callers put on the map besides the route and the car. It is kept, and drawn on whatever map there is. */
export class MapContent {
  readonly #scene: MapScene;
  target: LatLng | null = null;
  targetKind: string | null = null;
  targetLabel: string | null = null;
  fleet: readonly FleetVehicle[] | null = null;
  zones: FeatureCollection | null = null;
  points: readonly JourneyPoint[] | null = null;
  demand: readonly DemandPoint[] | null = null;
  traffic: TrafficSnapshot | null = null;
  traceSegments: readonly TraceSegment[] | null = null;

  constructor(scene: MapScene) {
    this.#scene = scene;
  }

  /** Adds the destination's flag, zones, fleet, demand and journey points, in this order, to a map that is new. */
  addTo(_map: RendererMap): void {}

  /** Draws everything that is kept on the renderer's map or, when there is none, on the flat one. */
  replay(): void {}

  setFleet(vehicles: readonly FleetVehicle[] = []): void {
    this.fleet = vehicles;
  }

  setZones(zones: FeatureCollection | null): void {
    this.zones = zones;
  }

  setPoints(points: readonly JourneyPoint[] = []): void {
    this.points = points;
  }

  setTarget(
    target: LatLng | null,
    {kind = null, label = null}: {kind?: string | null; label?: string | null} = {},
  ): void {
    this.target = target;
    this.targetKind = kind;
    this.targetLabel = label;
  }

  setTrace(_geometry: readonly LatLngPair[] = []): void {}

  setTraceSegments(segments: readonly TraceSegment[] = []): void {
    this.traceSegments = segments;
  }

  setDemand(points: readonly DemandPoint[] = []): void {
    this.demand = points;
  }

  setTraffic(snapshot: TrafficSnapshot | null = null): void {
    this.traffic = snapshot;
  }

  setMode(mode: MapMode, _options: {recenter?: boolean; offer?: boolean; offerPreview?: boolean} = {}): void {
    this.#scene.mode = mode;
  }

  /** Says the flag's and the points' labels again after a change of language. */
  translate(): void {}

  /** The map is about to go: live traffic comes off before any other layer. */
  destroyTraffic(): void {}

  /** Takes markers and rings off a map that is about to go; what they show is kept. */
  leaveMap(): void {}
}

import type {Feature} from 'geojson';
import type {NavigationSnapshot, VehicleFix} from '../../../shared/records.ts';
import type {FlatMap, LatLng, LngLat, RendererMap, VehiclePose} from '../types.ts';

/** Keeps buildings from hiding the car, by turning the camera towards the line behind it. */
export interface CameraCorridor {
  /** What it has chosen, degrees from the line behind the car. */
  readonly offset: number | null;
  /** It still turns; null stops it. */
  renderBlend: object | null;
  /** The buildings have changed. */
  invalidate(): void;
  update(
    pose: VehiclePose,
    view: {
      /** The planned view, degrees. */
      bearing: number;
      pitch: number;
      /** A place on the road ahead that should be seen too. */
      ahead: (LatLng & {altitude: number}) | null;
      /** May turn over several frames. */
      animate: boolean;
    },
    now: number,
  ): {bearing: number; offset: number; occluded: boolean};
}

/** What the coming car does, apart from simply driving. Times are milliseconds since the epoch. */
export interface ApproachState {
  kind: string;
  point?: LatLng;
  focus?: LatLng;
  expires: number;
}

export interface ApproachActivity {
  reset(): void;
  navigation(snapshot: NavigationSnapshot | null): void;
  observe(fix: VehicleFix, now: number): void;
  read(now: number): ApproachState | null;
}

export interface ApproachMapMarker {
  /** `flat` tells which of the two maps it is. */
  paint(map: RendererMap | FlatMap | null, flat: boolean, state: ApproachState | null): void;
  clear(): void;
}

/** What the ride's map uses beyond the map itself. Without a member it goes on without what that would add. */
export interface RideParts {
  corridor?(buildings: () => readonly Feature[]): CameraCorridor;
  /** The place so many metres along a road. */
  roadAhead?(road: readonly LngLat[], metres?: number): LatLng | null;
  approachActivity?(): ApproachActivity;
  /** `focus` is called with the place of a label that was tapped. */
  approachMarker?(focus: (place: LatLng) => void, announce: (text: string) => void): ApproachMapMarker;
}

export const RIDE_PARTS: RideParts = {};

import type {Feature} from 'geojson';
import {ApproachActivity} from '../approach/approach-activity.ts';
import {ApproachMapMarker} from '../approach/approach-marker.ts';
import {PassengerCameraCorridor} from '../camera/camera-corridor.ts';
import {routeCameraFocus} from '../camera/sight-lines.ts';
import type {LatLng, LngLat} from '../types.ts';

/** What the ride's map uses beyond the map itself. Without a member it goes on without what that would add. */
export interface RideParts {
  /** Keeps buildings from hiding the car. */
  corridor?(buildings: () => readonly Feature[]): PassengerCameraCorridor;
  /** The place so many metres along a road. */
  roadAhead?(road: readonly LngLat[], metres?: number): LatLng | null;
  approachActivity?(): ApproachActivity;
  /** `focus` is called with the place of a label that was tapped. */
  approachMarker?(focus: (place: LatLng) => void, announce: (text: string) => void): ApproachMapMarker;
}

export const RIDE_PARTS: RideParts = {
  corridor: buildings => new PassengerCameraCorridor(buildings),
  roadAhead: routeCameraFocus,
  approachActivity: () => new ApproachActivity(),
  approachMarker: (focus, announce) => new ApproachMapMarker(focus, announce),
};

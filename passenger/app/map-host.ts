import type {MobilitySceneProxy} from '../active/types.ts';
import type {GpsObservation} from './state.ts';

export type MapHostId = 'map' | 'map-dest' | 'map-pin' | 'map-options' | 'map-search';

export interface MapHost {
  map: MobilitySceneProxy;
  layers: Record<string, unknown>;
}

/** The booking map as one booking screen holds it; null where the map loader is missing. */
export function mapFor(_id: MapHostId, _bootPreview = false): MapHost | null {
  return null;
}

export function clearLayers(_host: MapHost | null): void {}

export function paintSatelliteButton(_id: string, _enabled: boolean, _label?: string): void {}

/** Puts the booking map away once the ride map has taken the view over. */
export function releaseBookingMapAfterAccept(): void {}

export function updatePassengerGpsFix(_position: GeolocationPosition): GpsObservation | null {
  return null;
}

export function passengerGpsMapVisible(_screen?: string | null): boolean {
  return false;
}

/** Starts or stops the watch of the device's position as the given screen, by default the visible one, needs it. */
export function syncPassengerGpsWatch(_screen?: string | null): void {}

export function stopPassengerGpsWatch(): void {}

export function paintPassengerGps(_screen?: string | null): void {}

/** Makes the position's layer and listens to what pauses map and position. */
export function bindMapHost(): void {}

/** The retry, satellite and 2D/3D buttons. */
export function bindMapControls(): void {}

import {whenFlatMapSpeaks} from '../../shared/mobility-map/map-notice.ts';
import {page} from '../../shared/page-scope.ts';
import type {DriverPosition, RideRecord} from '../../shared/records.ts';
import {steadyNow} from '../../shared/steady-clock.ts';
import type {MapRequest, MapStatusKind, RideSceneProxy} from '../active/types.ts';
import type {RideRequest} from '../page/neighbours.ts';
import {isDriverBound} from '../page/ride-record.ts';
import {activeArrival} from './arrival.ts';
import {prefetchArrivalWhenClose, prefetchHeldArrival} from './boarding-prefetch.ts';
import {
  cancelMapHandoff,
  continueMapHandoff,
  forgetMapFraming,
  revealActiveMap,
  rideFramed,
  rideFraming,
} from './booking-map-hold.ts';
import {forgetActiveContact} from './call-driver.ts';
import {updateActiveDisplayMode, updateActiveViewMode} from './map-controls.ts';
import {forgetMapLoading, tellConnection, tellMapStatus} from './map-status.ts';
import {active, type MapWork} from './state.ts';
import {updateActiveNavigation} from './turn-cue.ts';
import {
  activeHeaderRoom,
  forgetSentInsets,
  preferredActiveMapMode,
  queueActiveViewport,
  updateActiveViewport,
} from './viewport.ts';
import {syncWaitTimer} from './wait-timer.ts';

/* The ride's one map: made for the first live ride on the screen, fed by every render, retired with the ride. */

// Feeding it

/** The pickup and the stop that the map was last told of, and for which assignment. */
let activePickupMapKey = '';

/** Passes on what the newest render left, unless the ride is over meanwhile. */
export function syncActiveScene(): void {
  const work = active.activeSceneSync;
  active.activeSceneSync = null;
  if (!work || !document.getElementById('s-active')) return;
  const live = page.currentRide === undefined ? work.ride : page.currentRide;
  if (live?.id !== work.ride.id || !isDriverBound(live)) return;

  const made = !active.activeScene;
  const scene = active.activeScene ?? createActiveScene(work);
  if (!scene) return;
  active.activeBoardingCovered = page.OstrelBoarding?.state().covered === true;
  updateActiveSceneCoverage();
  updateActiveViewMode(document.getElementById('s-active')?.dataset['cameraView']);
  if (made) updateActiveViewport();
  else queueActiveViewport();

  const {ride, roadStop} = work;
  scene.setRide(roadStop ? {...ride, pickup: {...roadStop}} : ride);
  markMeetingPoint(scene, work);
}

function createActiveScene(work: MapWork): RideSceneProxy | null {
  const Scene = page.OstrelActiveMap?.Scene;
  if (!Scene) return null;
  const {lat, lng} = work.roadStop ?? work.ride.pickup;
  active.activeMapReady = false;
  forgetMapFraming();
  const scene = new Scene({
    container: 'map-active',
    request: withEarlyAnswer(work.request),
    qualityPreference: 'auto',
    qualityLocked: false,
    conservativeUnknownHardware: true,
    native3dOnLow: true,
    displayMode: preferredActiveMapMode(),
    ...(Number.isFinite(lat) && Number.isFinite(lng) && {center: [lat, lng]}),
    onStatus: activeStatus,
    onEta: activeArrival,
    onDisplayMode(mode, {fallback = false} = {}) {
      updateActiveDisplayMode(mode);
      if (fallback) whenFlatMapSpeaks(scene, () => activeStatus('ready', ''));
    },
    onSatelliteChange: (enabled, label) => page.paintSatelliteButton?.('active-map-satellite', enabled, label),
    onViewMode: updateActiveViewMode,
    onNavigation: updateActiveNavigation,
    announceApproach(text) {
      const line = document.getElementById('active-map-road-status');
      if (line && line.textContent !== text) line.textContent = text;
    },
    onRideFraming: rideFraming,
    onRideFramed: rideFramed,
    headerGap: activeHeaderRoom,
  });
  active.activeScene = scene;
  return scene;
}

/** Takes what the map reports of itself; an empty text withdraws its kind. */
export function activeStatus(kind: MapStatusKind, text: string): void {
  tellMapStatus(kind, text);
  if (kind === 'ready') {
    active.activeMapReady = true;
    prefetchHeldArrival();
    continueMapHandoff();
  } else if ((kind === 'error' || kind === 'degraded') && text) {
    revealActiveMap(); // whoever waits for the map shall read what is wrong with it
  }
}

/**
 * Where the passenger waits and where the car stops, when these are two places. The map sets its own mark for every new
 * assignment and address, so each of them has the two told again.
 */
function markMeetingPoint(scene: RideSceneProxy, {ride, roadStop: stop}: MapWork): void {
  const {id, status, pickup, driver, times, address_version} = ride;
  const places = [pickup.lat, pickup.lng, stop?.lat, stop?.lng];
  const key = stop && JSON.stringify([id, status, ...places, driver?.id, times.assigned_at, address_version]);
  if ((key ?? '') === activePickupMapKey) return;
  activePickupMapKey = key ?? '';
  scene.setPoints(stop ? [{lat: pickup.lat, lng: pickup.lng, kind: 'pickup', label: 'Място на вземане'}] : []);
  if (stop) scene.setTarget(stop, {kind: 'pickup', label: 'Спиране'});
}

/** A map that nobody sees draws nothing; one that is about to take over from the boarding window draws beneath it. */
export function updateActiveSceneCoverage(): void {
  const covered =
    active.activeInspectionCovered ||
    active.activeOverlayCovered ||
    active.activeDetailsCovered ||
    (active.activeBoardingCovered && !active.activeBoardingHandoff);
  if (!active.activeMapHeld) active.activeScene?.setCovered(covered);
  syncWaitTimer();
}

// Live events

/** Every position of the current ride's car. The map counts the minutes from its own snapshots. */
export function activeRidePosition(message: DriverPosition): void {
  active.activeScene?.position(message, {allowPositionEta: false});
  page.OstrelFindVehicle?.position(message);
  prefetchArrivalWhenClose({position: message});
}

export function activeRideConnection(connected: boolean): void {
  active.activeScene?.connection(connected);
  tellConnection(connected);
}

// Asking ahead

const EARLY_NAVIGATION_AGE = 10_000; // ms

let activeNavigationEarly: {path: string; promise: Promise<unknown>; at: number} | null = null;

/** Asks for the car's way while the panel still rises; the map takes the answer over when it starts. */
export function prefetchActiveNavigation(ride: RideRecord, request: RideRequest): void {
  if (active.activeScene || !ride.id) return;
  const path = `/api/rides/${encodeURIComponent(ride.id)}/navigation`;
  const promise = (async () => request(path))();
  promise.catch(() => {}); // the map hears of it
  activeNavigationEarly = {path, promise, at: steadyNow()};
}

function withEarlyAnswer(request: RideRequest): MapRequest {
  return (path, options) => {
    const early = activeNavigationEarly;
    const plain = !options?.method && !options?.body;
    if (early?.path !== path || !plain || steadyNow() - early.at >= EARLY_NAVIGATION_AGE) return request(path, options);
    activeNavigationEarly = null;
    return early.promise;
  };
}

// Its end

/** Holds a finished ride's map still, with its streets, route and light, under the receipt that rises over it. */
export function freezeActiveRideMap(): boolean {
  if (!active.activeScene) return false;
  active.activeMapHeld = true;
  active.activeScene.suspend();
  return true;
}

export function retireActiveRideMap(): void {
  active.activeSceneSync = null;
  active.activeMapHeld = false;
  activeNavigationEarly = null;
  forgetActiveContact();
  forgetMapLoading();
  cancelMapHandoff();
  active.activeScene?.destroy();
  active.activeScene = null;
  active.activeMapReady = false;
  activePickupMapKey = '';
  forgetMapFraming();
  forgetSentInsets();
  page.paintSatelliteButton?.('active-map-satellite', false);
}

import {page} from '../../shared/page-scope.ts';
import type {RideRecord} from '../../shared/records.ts';
import type {RideBottomSheet} from '../../shared/ride-bottom-sheet/ride-bottom-sheet.ts';
import type {LatLng, RideSceneProxy} from '../active/types.ts';
import type {RideRequest} from '../page/neighbours.ts';

/*
 * The ride screen is one script made of many modules: one for each readout or concern. What more than one of them needs
 * stands here; a module keeps the rest as variables of its own. They call each other through plain imports, and none
 * does anything while it is imported: `index.ts` binds them once.
 */

/** Where the car stops when it cannot drive up to the pickup. */
export interface RoadStop extends LatLng {
  address: string;
}

/** What the newest render has for the ride's map. */
export interface MapWork {
  ride: RideRecord;
  request: RideRequest;
  roadStop: RoadStop | null;
}

export const active = {
  /** The panel at the foot of the screen; null before the page has loaded. */
  activeBottomSheet: null as RideBottomSheet | null,

  /** The ride's one map. */
  activeScene: null as RideSceneProxy | null,
  /** Not passed to the map yet. */
  activeSceneSync: null as MapWork | null,
  /** The map has drawn its city since it last began to load. */
  activeMapReady: false,
  /** The passenger still looks at the booking map, which shows the city meanwhile. */
  activeBookingMapHeld: false,
  /** The finished ride's last picture stays as it is. */
  activeMapHeld: false,

  // what lies over the map
  activeInspectionCovered: false,
  activeOverlayCovered: false,
  activeDetailsCovered: false,
  activeBoardingCovered: false,
  /** The map is about to take the view over from the boarding window, so it draws beneath it. */
  activeBoardingHandoff: null as {identity: string; rideId: string; map: RideSceneProxy} | null,
};

/** Whether surfaces of the screen may move. */
export function screenMotion(): boolean {
  return page.OstrelUiMotion?.current().screenMotion ?? !matchMedia('(prefers-reduced-motion: reduce)').matches;
}

/** Scrolls no further than it must, and glides there where the device can afford it. */
export function reveal(element: Element): void {
  const smooth = screenMotion() && page.OstrelUiMotion?.current().tier !== 'low';
  element.scrollIntoView({block: 'nearest', behavior: smooth ? 'smooth' : 'instant'});
}

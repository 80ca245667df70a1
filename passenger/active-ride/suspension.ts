/*
 * Brings the ride screen to rest in one synchronous pass through the stop, close and forget
 * functions of its modules; page-level helpers that are absent are skipped.
 */
import {page} from '../../shared/page-scope.ts';
import {forgetArrival} from './arrival.ts';
import {cancelMapHandoff} from './booking-map-hold.ts';
import {forgetActiveContact} from './call-driver.ts';
import {closeActiveDetails} from './details.ts';
import {updateActiveRideThemeColor} from './map-controls.ts';
import {cancelPanelLift, forgetPresentationRide} from './panel.ts';
import {active} from './state.ts';
import {updateActiveNavigation} from './turn-cue.ts';
import {stopWaitTimer} from './wait-timer.ts';

/** Stops everything that the ride screen runs; the map stays, and the next live record goes on with it. */
export function suspendActiveRideView(): void {
  cancelMapHandoff();
  page.PassengerDriverPortrait?.clear();
  forgetActiveContact();
  page.OstrelRiderLocation?.stop();
  page.OstrelBoarding?.suspend();
  page.OstrelFindVehicle?.close();
  page.OstrelRideUpdates?.reset();
  forgetPresentationRide();
  forgetArrival();
  cancelPanelLift();
  stopWaitTimer();
  // The reference in `active.activeScene` stays set, so the same map can be used again.
  active.activeScene?.suspend();
  // A null cue empties the distance and the turn, and queues a measurement if a turn was showing.
  updateActiveNavigation(null);
  closeActiveDetails({animate: false});
  updateActiveRideThemeColor(false);
}

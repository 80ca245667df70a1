/*
 * Fills the shared table `go` in place, so that modules holding it reach these screens without
 * importing them.
 */
import {openProfile} from './account/account.ts';
import {advance} from './booking/booking-steps.ts';
import {gotoOptions} from './booking/quote.ts';
import {openDest} from './booking/search.ts';
import {goHome} from './home/home.ts';
import {openPin} from './pin/pin.ts';
import {renderRide, resetOrderState} from './ride/ride-status.ts';
import {go} from './screen-table.ts';

export function openWays(): void {
  // Typed as the table itself, so a missing way fails the type check.
  const ways: typeof go = {
    home: goHome,
    search: openDest,
    pin: openPin,
    options: gotoOptions,
    profile: openProfile,
    on: advance,
    ride: renderRide,
    anew: resetOrderState,
  };
  Object.assign(go, ways);
}

import type {ScreenId} from '../page/library.ts';
import type {openProfile} from './account/account.ts';
import type {advance} from './booking/booking-steps.ts';
import type {gotoOptions} from './booking/quote.ts';
import type {openDest} from './booking/search.ts';
import type {goHome} from './home/home.ts';
import type {openPin} from './pin/pin.ts';
import type {renderRide, resetOrderState} from './ride/ride-status.ts';

interface ScreenFacts {
  /** The booking map lies beneath it. */
  map?: true;
  /** The map may be switched between 2D, 3D and photographs. */
  viewPicker?: true;
  /** The device's position is followed and drawn. */
  position?: true;
}

export const SCREENS: Record<ScreenId, ScreenFacts> = {
  's-login': {},
  's-home': {map: true, viewPicker: true, position: true},
  's-dest': {map: true, position: true},
  's-pin': {map: true, viewPicker: true, position: true},
  's-options': {map: true, position: true},
  's-searching': {map: true, viewPicker: true, position: true},
  's-active': {position: true},
  's-rate': {},
  's-menu': {map: true},
  's-wallet': {},
  's-history': {},
  's-profile': {},
};

interface Ways {
  home: typeof goHome;
  search: typeof openDest;
  pin: typeof openPin;
  options: typeof gotoOptions;
  profile: typeof openProfile;
  /** The next step of the booking, whichever it is. */
  on: typeof advance;
  /** The screen that belongs to a ride's record. */
  ride: typeof renderRide;
  /** Home, with nothing left of the booking or the ride. */
  anew: typeof resetOrderState;
}

/**
 * The ways from screen to screen. Every screen leads on to others, so their modules meet here instead of importing each
 * other in a circle; `ways.ts` fills the table when the page starts.
 */
export const go = {} as Ways;

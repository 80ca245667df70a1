import {page} from '../../shared/page-scope.ts';

/** What the native shells lend the page; in a browser all of it is absent. */
declare global {
  interface PageNames {
    /** Answers true when it accepts; the event `ostrel:native-dial` then tells whether the dialer opened. */
    OstrelNativeDial: {openDialer?(phone: string, requestId: string): unknown};
    /** Answers true when it accepts; the event `ostrel:native-wallet` then tells whether the wallet opened. */
    OstrelNativeWallet: {available(): unknown; open(requestId: string): unknown};
    OstrelIOSPassenger: {walkToPickup?(lat: number, lng: number): void; share?(link: string): unknown};
  }
}

/** How the ride screen and what lies over it ask the server. */
export type RideRequest = (path: string, options?: {method?: string; body?: unknown}) => Promise<unknown>;

/** The journey's motion, or nothing where it is missing: `motion()?.afterHop?.(work)`. */
export const motion = () => page.PassengerJourneyMotion;

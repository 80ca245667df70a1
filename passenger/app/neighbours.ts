import type {ApiClient} from '../../shared/lib/api-client.ts';
import {page} from '../../shared/page-scope.ts';
import type {Id, LiveEvent, RideRecord} from '../../shared/records.ts';

/**
 * What the shell asks of scripts that are not in the tree. A script that publishes a name declares it beside its own
 * code, and the name goes from here.
 */
declare global {
  interface PageNames {
    // account, support, notifications
    PassengerSupport: {
      create(options: {
        api: ApiClient;
        modal(markup: string): HTMLElement;
        closeModal(options?: {instant?: boolean; after?: () => void}): void;
        esc(value: unknown): string;
        getUserId(): Id | null;
      }): Support;
    };

    // native shells
    /** Answers true when it accepts; the event `ostrel:native-dial` then tells whether the dialer opened. */
    OstrelNativeDial: {openDialer?(phone: string, requestId: string): unknown};
    /** Answers true when it accepts; the event `ostrel:native-wallet` then tells whether the wallet opened. */
    OstrelNativeWallet: {available(): unknown; open(requestId: string): unknown};
    OstrelIOSPassenger: {walkToPickup?(lat: number, lng: number): void; share?(link: string): unknown};
  }
}

/** How the ride screen and what lies over it ask the server. */
export type RideRequest = (path: string, options?: {method?: string; body?: unknown}) => Promise<unknown>;

export interface Support {
  openList(): void;
  compose(ride: RideRecord): void;
  requestDeletion(): void;
  openTicket(id: Id): void;
  onUpdate(message: LiveEvent): void;
  invalidate(): void;
}

/** The journey's motion, or nothing where it is missing: `motion()?.afterHop?.(work)`. */
export const motion = () => page.PassengerJourneyMotion;

import {whenReconnected} from '../../shared/connection.ts';
import {publish} from '../../shared/page-scope.ts';
import type {ShellTools} from '../app/ride/ride-extras.ts';
import {createChat} from './chat-dialog.ts';
import {createReceipt} from './receipt.ts';
import {createRiderLocation} from './rider-location.ts';
import {createShare} from './share-ride.ts';

/** What a passenger presses, in an open dialog, to have something read that did not come. */
const FAILED = ':is(#chat-retry, #receipt-retry):not([hidden])';

const OstrelRiderLocation = createRiderLocation();

function createRideExtras(tools: ShellTools) {
  const chat = createChat(tools);
  OstrelRiderLocation.configure(tools);
  OstrelRiderLocation.setRide(tools.currentRide); // which the ride screen has shown already
  publish({OstrelRiderLocation});
  whenReconnected(() => document.querySelector<HTMLElement>(FAILED)?.click());
  return {
    openChat: chat.open,
    /** Reads what was said while this page did not hear it. */
    catchUp: chat.catchUp,
    shareRide: createShare(tools),
    openReceipt: createReceipt(tools),
  };
}

export type RideExtras = ReturnType<typeof createRideExtras>;

publish({createRideExtras});

declare global {
  interface PageNames {
    createRideExtras: typeof createRideExtras;
    /** Tells the driver who comes where the passenger waits, if the passenger wants it. */
    OstrelRiderLocation: typeof OstrelRiderLocation;
  }
}

/*
 * Gathers what the passenger shell offers to other scripts into one object and declares the same
 * names as global types. Functions are listed once as plain values, while state that changes is
 * read through getters at each access.
 */
import type {ApiClient} from '../../shared/lib/api-client.ts';
import type {LiveSocket} from '../../shared/lib/live-socket.ts';
import type {Id, RideRecord} from '../../shared/records.ts';
import {openWallet} from './account/pages.ts';
import {boot} from './boot.ts';
import {openPassengerTariffs, openSupport} from './controls.ts';
import {paintPassengerGps} from './device-position.ts';
import {closeModal, modal} from './dialog.ts';
import {
  bookingPlace,
  passengerCurrency,
  passengerDateTime,
  passengerLocale,
  passengerMoney,
  passengerMoneyRange,
  passengerText,
} from './formats.ts';
import {goHome} from './home/home.ts';
import {paintSatelliteButton} from './map-host.ts';
import {currentRide, scheduledRides} from './ride/known-rides.ts';
import {confirmActiveCancel, openDestinationEdit} from './ride/ride-changes.ts';
import {openChat} from './ride/ride-extras.ts';
import {finishActiveRide, renderRide} from './ride/ride-status.ts';
import {refreshCurrentRide} from './ride/server-rides.ts';
import {type IdentityController, passengerSessionCurrent, shell} from './state.ts';

/** What the page's other scripts find of the passenger shell. Values that change during the page's life are live. */
const operations = {
  boot,
  bookingPlace,
  closeModal,
  confirmActiveCancel,
  finishActiveRide,
  goHome,
  modal,
  openChat,
  openDestinationEdit,
  openPassengerTariffs,
  openSupport,
  openWallet,
  paintPassengerGps,
  paintSatelliteButton,
  passengerCurrency,
  passengerDateTime,
  passengerLocale,
  passengerMoney,
  passengerMoneyRange,
  passengerSessionCurrent,
  passengerText,
  refreshCurrentRide,
  renderRide,
};

/**
 * Copying this object with a spread or Object.assign would run the getters once and freeze their
 * values; property descriptors have to be carried over to keep them live. The type is partial
 * because other modules can add names to the global interface.
 */
export const published: Partial<PageNames> = {
  ...operations,
  // Undefined until the shell has started, so a script that finds it can take the start as done.
  get api() {
    return shell.started ? shell.api : undefined;
  },
  get ws() {
    return shell.ws;
  },
  // The import is a live binding, but a plain property would keep the ride known when this module
  // loaded.
  get currentRide() {
    return currentRide;
  },
  get scheduledRides() {
    return scheduledRides;
  },
  get sessionInvalidated() {
    return shell.sessionInvalidated;
  },
  get OstrelPassengerIdentity() {
    return shell.identity;
  },
};

/**
 * Derived from the object, so a function added there is declared globally without a second list.
 */
type Operations = typeof operations;

declare global {
  interface PageNames extends Operations {
    /** The passenger's one way to the server. */
    readonly api: ApiClient | undefined;
    /** Of the newest start; null before the first. */
    readonly ws: LiveSocket | null;
    readonly currentRide: RideRecord | null;
    readonly scheduledRides: ReadonlyMap<Id, RideRecord>;
    readonly sessionInvalidated: boolean;
    /** The sign-in flow that runs on the sign-in screen. */
    readonly OstrelPassengerIdentity: IdentityController | null;
  }
}

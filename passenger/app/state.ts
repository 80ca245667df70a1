import type {ApiClient} from '../../shared/lib/api-client.ts';
import type {LiveSocket} from '../../shared/lib/live-socket.ts';
import type {
  BookingPoint,
  Card,
  ChatMessage,
  CostCenterChoice,
  Estimate,
  Id,
  OrderRequest,
  PaymentMethod,
  PickupCandidate,
  RideRecord,
  SavedPlace,
} from '../../shared/records.ts';
import type {Appearance} from '../active/appearance/appearance-controller.ts';
import type {DisplayMode, MobilitySceneProxy} from '../active/types.ts';
import type {Support} from '../support/support.ts';

/*
 * The passenger shell is one script made of many modules: one for each screen or concern. This is how they meet.
 *
 * - State that more than one of them needs stands here: `shell` for the signed-in passenger and the page, `booking` for
 *   the order being put together. What the page knows of the passenger's rides belongs to `ride/known-rides.ts`. A
 *   module keeps what only it reads as variables of its own.
 * - No module does anything while it is imported: it exports functions, and one `bind…` function that `start.ts` calls
 *   once, in its order. Screens lead to each other through the table in `screen-table.ts`.
 * - The page's other scripts are reached through `page` and the helpers in `library.ts`. What they need
 *   of the shell, `index.ts` publishes; values that change go out as accessors.
 * - Asynchronous work takes `passengerSession()` before its first wait and asks it after every wait, failures
 *   included. Where a newer step can overtake it, it also compares one of the counters below.
 */

interface Shell {
  readonly started: boolean;
  /** Set first of all by the start. */
  api: ApiClient;
  /** Of the newest boot. */
  ws: LiveSocket | null;

  /** Another tab changed the session: nothing may be shown or started until the page has loaded again. */
  sessionInvalidated: boolean;
  /** The session that this page shows; compared with the stored one, which other tabs change. */
  boundPassengerId: Id | null;
  boundPassengerSession: string | null;

  /** The live-ride check has ended and booking is open. */
  passengerBootReady: boolean;
  passengerBootRequest: AbortController | null;

  /** Drops an older boot's continuation and socket reports. */
  bootGeneration: number;
  /** Drops quotes, and their painting, of an earlier visit to the options. */
  optionsGeneration: number;
  /** Drops an older payment list or payment dialog. */
  payGeneration: number;

  /** A finished ride holds its screen for the beats of its completion. */
  activeRideHold: boolean;
  /** Reloads the open receipt. */
  receiptRefresh: (() => void) | null;
  /** Settles when the searching screen's camera has arrived. */
  passengerSearchCamera: Promise<unknown> | null;

  /** The rides as the server last listed them. */
  historyCache: RideRecord[];
  cards: Card[];
  /** Of the current ride, oldest first. */
  chatMessages: ChatMessage[];
  /** Paints the open chat again; false when it has just closed. */
  chatRefresh: (() => boolean) | null;
  runtime: {card_payments_available: boolean; payment_demo: boolean};

  /** The one map of all booking screens. */
  passengerMap: MobilitySceneProxy | null;
  /** The map only fills the wait of a start and no booking screen has used it. */
  passengerMapIsBootPreview: boolean;
  passengerMapDisplayMode: DisplayMode;
  /** What to return to after the options, which are always flat. */
  displayBeforeQuote: DisplayMode | null;

  passengerGpsLayer: ReturnType<PageNames['RiderGpsLayer']['create']> | null;
  pickupGpsFix: GpsObservation | null;
  passengerGpsEnabled: boolean;
  passengerGpsPaused: boolean;

  appearance: Appearance | null;
  support: Support | null;
  tariffDetails: ReturnType<PageNames['TariffDetails']['create']> | null;
  identity: IdentityController | null;
  googleLink: ReturnType<PageNames['PassengerIdentity']['mountLink']> | null;
}

/** The sign-in flow on the sign-in screen. */
export type IdentityController = ReturnType<PageNames['PassengerIdentity']['mount']>;

/** A checked fix of the passenger's own device. */
export interface GpsObservation {
  lat: number;
  lng: number;
  /** metres */
  accuracy: number;
  /** milliseconds since the epoch */
  observed_at: number;
}

/** The order being put together, and the work on it. */
interface BookingDraft {
  pickup: BookingPoint | null;
  dropoff: BookingPoint | null;
  /** In travel order, at most `MAX_PASSENGER_STOPS`. */
  stops: BookingPoint[];
  /** What the address search, and the pin that may follow it, are setting. */
  purpose: AddressPurpose;
  pickupConfirmed: boolean;
  pinTarget: PinTarget;
  /** Drops whatever an earlier pin still does. */
  pinGeneration: number;

  dropoffAlternative: {original: BookingPoint; target: BookingPoint} | null;
  /** The destination for which the passenger refused another place to get out. */
  rejectedDropoff: BookingPoint | null;

  estimate: Estimate | null;
  /** Key of the inputs that the shown quote belongs to. */
  passengerQuoteFingerprint: string | null;
  /** Key of the inputs whose quote is being fetched. */
  passengerQuotePending: string | null;
  passengerEstimateRequest: AbortController | null;
  /** What the options screen has already drawn attention to. */
  lastReadyQuote: string | null;
  lastQuoteEndpoints: string | null;

  pay: PaymentChoice;
  /** A planned time is set; its wall time stands in the field `inp-when`. */
  scheduleEnabled: boolean;
  /** An order is on its way; every edit of the booking is refused meanwhile. */
  passengerOrderPending: boolean;
  passengerBookingRequest: BookingRequest | null;
  /** An order of which nobody knows whether it reached the server. */
  lostOrder: Pick<OrderRequest, 'scheduled_for'> | null;

  savedPlaces: SavedPlace[];

  pickupLocationOperation: LocateOperation | null;
  initialPickupRequested: boolean;
  lastAutomaticPickup: AutomaticPickup | null;
  /** By pickup, destination and session; oldest first. */
  pickupRoadReviews: Map<string, PickupRoadReview>;
}

export type PinTarget = 'pickup' | 'dropoff' | 'stop';

/** An unconfirmed stop, kept apart from the booking. */
interface StopEditor {
  for: 'stop';
  /** Place among the stops, or null for a new one. */
  index: number | null;
  point: BookingPoint | null;
  /** Whether the session in which it was opened still stands. */
  current(): boolean;
}

export type AddressPurpose =
  | {for: 'trip'}
  | StopEditor
  | {for: 'saved place'; type: 'home' | 'work'}
  /** The new destination of a live ride. */
  | {for: 'ride'; ride: RideRecord};

interface PaymentChoice {
  method: PaymentMethod;
  card_id: Id | null;
  voucher?: {code: string; suffix: string};
  center?: CostCenterChoice;
}

/** Lets an order that is sent again after a lost answer be recognised as the same. */
interface BookingRequest {
  owner: Id | null;
  identity: string | null;
  fingerprint: string;
  key: string;
}

export interface LocateOperation {
  initial: boolean;
  acceptsScreen(screen: string): boolean;
  controller: AbortController;
  setLoading(loading: boolean): void;
  /** Chosen before the automatic pickup was found. */
  destination?: {point: BookingPoint; search: number; screen: 's-home' | 's-dest'};
}

export interface AutomaticPickup {
  /** The very object in `booking.pickup`; it is relabelled in place and never copied. */
  point: BookingPoint;
  time: number;
  accuracy: number;
}

export interface PickupRoadReview {
  status: 'checking' | 'at_meeting' | 'nearby' | 'selected' | 'unavailable';
  candidate?: PickupCandidate;
  message?: string;
}

export const MAX_PASSENGER_STOPS = 3;
/** The fleet has one category of ride. */
export const passengerService = 'standard';
/** The finish screen's line with the number of the ride and the driver's name would go with true. */
export const COPY_FINISH_SUMMARY = false;

export const TRIP: AddressPurpose = {for: 'trip'};

let client: ApiClient | null = null;

export const shell: Shell = {
  get started() {
    return client !== null;
  },
  get api() {
    if (!client) throw new Error('The passenger shell has not started.');
    return client;
  },
  set api(api) {
    client = api;
  },
  ws: null,

  sessionInvalidated: false,
  boundPassengerId: null,
  boundPassengerSession: null,
  passengerBootReady: false,
  passengerBootRequest: null,

  bootGeneration: 0,
  optionsGeneration: 0,
  payGeneration: 0,

  activeRideHold: false,
  receiptRefresh: null,
  passengerSearchCamera: null,

  historyCache: [],
  cards: [],
  chatMessages: [],
  chatRefresh: null,
  runtime: {card_payments_available: false, payment_demo: false},

  passengerMap: null,
  passengerMapIsBootPreview: false,
  passengerMapDisplayMode: '2d',
  displayBeforeQuote: null,

  passengerGpsLayer: null,
  pickupGpsFix: null,
  passengerGpsEnabled: false,
  passengerGpsPaused: false,

  appearance: null,
  support: null,
  tariffDetails: null,
  identity: null,
  googleLink: null,
};

export const booking: BookingDraft = {
  pickup: null,
  dropoff: null,
  stops: [],
  purpose: TRIP,
  pickupConfirmed: false,
  pinTarget: 'pickup',
  pinGeneration: 0,

  dropoffAlternative: null,
  rejectedDropoff: null,

  estimate: null,
  passengerQuoteFingerprint: null,
  passengerQuotePending: null,
  passengerEstimateRequest: null,
  lastReadyQuote: null,
  lastQuoteEndpoints: null,

  pay: {method: 'cash', card_id: null},
  scheduleEnabled: false,
  passengerOrderPending: false,
  passengerBookingRequest: null,
  lostOrder: null,

  savedPlaces: [],

  pickupLocationOperation: null,
  initialPickupRequested: false,
  lastAutomaticPickup: null,
  pickupRoadReviews: new Map(),
};

/** Whether the stored session is still the given one, by default the one that this page shows. */
export function passengerSessionCurrent(
  owner: Id | null = shell.boundPassengerId,
  identity: string | null = shell.boundPassengerSession,
): boolean {
  const {api} = shell;
  return (
    !shell.sessionInvalidated &&
    api.accessToken !== null &&
    (api.user?.id ?? null) === owner &&
    api.sessionIdentity === identity
  );
}

/** Takes the present session; the answer tells at any later moment whether it still stands. */
export function passengerSession(): () => boolean {
  const owner = shell.api.user?.id ?? null;
  const identity = shell.api.sessionIdentity;
  return () => passengerSessionCurrent(owner, identity);
}

/** Makes the stored session the one that this page shows: at the start and after a sign-in in this tab. */
export function adoptPassengerSession(): void {
  shell.boundPassengerId = shell.api.user?.id ?? null;
  shell.boundPassengerSession = shell.api.sessionIdentity;
}

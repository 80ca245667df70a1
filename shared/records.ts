/**
 * The records of the server's interface, typed once for the client and the local service. Types only: nothing
 * here may carry code. Times are ISO 8601 texts and points are degrees, unless a line says otherwise.
 */

/** Opaque. Some servers number their records, so an id that went through markup is compared as text. */
export type Id = string;
/** ISO 8601 in one uniform form, so that equal moments are equal texts. */
export type Instant = string;
/** [latitude, longitude] */
export type LatLngPair = [lat: number, lng: number];
export type Currency = 'EUR' | 'BGN';

export interface LatLng {
  lat: number;
  lng: number;
}

/** Every failed answer. `error` is shown to people as it stands. */
export interface ErrorAnswer {
  error: string;
  code?: string;
}

interface OkAnswer {
  ok: true;
}

// Places

interface Provenance {
  coordinate_basis?: 'object_centroid' | 'street_segment' | 'address' | 'entrance';
  source_url?: string;
}

export interface Point extends LatLng {
  address: string;
  name?: string;
  provenance?: Provenance;
}

/** Where a car lets the passenger out when it cannot drive up to the place itself. */
export interface DropoffAccess extends LatLng {
  address: string;
  label: string;
  walking_distance_m: number;
  entrance: LatLng;
}

export interface BookingPoint extends Point {
  source?: string;
  confirm_dropoff_on_map?: boolean;
  dropoff_access?: DropoffAccess;
}

export interface SavedPlace extends BookingPoint {
  type: 'home' | 'work' | (string & {});
  label: string;
}

export interface ReverseAnswer {
  address: string;
  in_service_area: boolean;
}

export interface DestinationDistancesAnswer {
  /** One for each asked destination, in its order. */
  distances_m: (number | null)[];
}

export interface PickupAccessRequest {
  pickup: LatLng;
  dropoff: LatLng;
}

export interface PickupCandidate extends LatLng {
  offset_m: number;
  token: string;
  road_name?: string;
}

/** Whether a car can stop at the chosen pickup, and the nearest place where it can. */
export interface PickupAccessAnswer {
  road_access: 'at_meeting' | 'nearby' | (string & {});
  road_observation?: (LatLng & {offset_m: number}) | null;
  candidate?: PickupCandidate | null;
}

// Public configuration

export interface FlatMapConfig {
  tile_url?: string;
  unavailable_reason?: string;
  attribution: string;
  attribution_url: string;
  max_zoom?: number;
}

/** [west, south, east, north] */
export type Bounds = [west: number, south: number, east: number, north: number];

export interface ActiveRideMapConfig {
  vector_url: string;
  glyphs_url?: string;
  attribution?: string;
  /** [longitude, latitude] */
  center?: [lng: number, lat: number];
  bounds?: Bounds;
  exploration_bounds?: Bounds;
  direct_osm_tiles_url?: string;
  building_tiles_url?: string;
  building_tiles_bounds?: Bounds;
  city_buildings_minzoom?: number;
  road_details_url?: string;
  road_structures_url?: string;
  road_structures_revision?: string;
  environment_url?: string;
  canopy_url?: string;
  data_freshness?: {dataset_version?: string; provider_data_as_of?: Instant | null};
  development?: boolean;
}

export interface PublicConfig {
  map?: FlatMapConfig;
  active_ride_map?: ActiveRideMapConfig;
}

export interface ClientVersion {
  /** 20 lower-case hexadecimal digits. */
  version: string;
}

export interface HealthAnswer extends OkAnswer {
  card_payments_available?: boolean;
  payment_demo?: boolean;
}

// Session and account

export type AppRole = 'passenger' | 'driver' | 'dispatcher' | 'admin' | 'owner';
export type Language = 'bg' | 'en';

export interface UserRecord {
  id: Id;
  role: AppRole;
  first_name?: string;
  last_name?: string | null;
  email?: string | null;
  phone?: string | null;
  is_guest?: boolean;
  local_account?: boolean;
  contact_phone?: string | null;
}

export interface SessionGrant {
  access_token: string;
  refresh_token: string;
  user: UserRecord;
  auth_mode?: 'guest' | 'local_password' | (string & {});
  verification?: {phone_verified: boolean; email_verified: boolean};
}

export interface RefreshAnswer {
  access_token: string;
  refresh_token: string;
  user?: UserRecord;
}

/** Answer of `GET /api/me` and of a saved profile. */
export interface Account extends UserRecord {
  favorites: SavedPlace[];
  corporate: {name: string} | null;
}

export interface LanguagePreference {
  language: Language;
}

// Sign-in

export interface PassengerAuthConfig {
  registration_available?: boolean;
  registration_unavailable_reason?: string;
  legal?: {
    terms_version?: string;
    privacy_version?: string;
    terms_url?: string;
    privacy_url?: string;
    ready?: boolean;
  };
  google?: {
    available?: boolean;
    reason?: string;
    registration_available?: boolean;
    registration_unavailable_reason?: string;
  };
  guest?: {available?: boolean; resume_available?: boolean};
  local?: {available?: boolean; registration_available?: boolean};
  email_signin?: {available?: boolean};
}

/** The steps that the server may name. */
export type ServerStep =
  | 'password'
  | 'registration'
  | 'phone_verification'
  | 'email_verification'
  | 'reset_password'
  | 'google_registration'
  | 'google_redirect'
  | 'guest'
  | 'local_login'
  | 'local_register'
  | 'email_login'
  | 'email_registration';

export type FlowPurpose = 'registration' | 'recovery' | 'email_signin';
export type DeliveryStatus = 'queued' | 'submitted' | 'failed' | 'expired' | 'unknown' | 'requested';

export interface StepAnswer {
  /** Only the answer to a resent code may leave it out. */
  step?: ServerStep | 'google_existing_account';
  /** 43 characters of the URL-safe base64 alphabet. */
  flow_token?: string;
  flow_expires_in_s?: number;
  purpose?: FlowPurpose;
  phone_hint?: string;
  email_hint?: string;
  delivery_status?: DeliveryStatus;
  resend_after_s?: number;
  /** Life of the code; also of the flow when `flow_expires_in_s` is missing. */
  expires_in_s?: number;
  dev_code?: string;
  delivery_message?: string;
  message?: string;
  sign_in_methods?: string[];
  email?: string;
  first_name?: string;
  last_name?: string;
  email_proof?: 'google' | 'email_code';
  registration_available?: boolean;
  registration_unavailable_reason?: string;
}

export type SignInAnswer = StepAnswer | SessionGrant;

export interface DirectSignInAnswer extends Partial<SessionGrant> {
  available: boolean;
}

export interface BrowserSignInStart {
  browser_ticket: string;
  authorization_url: string;
  expires_in_s: number;
  intent?: 'link';
}

export interface AccountLinked {
  google_linked: true;
  user_id: Id;
  session_version: number;
}

export interface AccountLinkStatus {
  linked: boolean;
  can_link: boolean;
}

export interface LegalDocument {
  kind: 'terms' | 'privacy';
  version: string;
  text: string;
}

// Rides

export type LiveRideStatus = 'searching' | 'assigned' | 'waiting' | 'in_progress';
type FinishedRideStatus = 'completed' | 'cancelled' | 'no_show';
export type RideStatus = LiveRideStatus | FinishedRideStatus;
export type PaymentMethod = 'cash' | 'card_online' | 'corporate';

export interface VehicleRecord {
  make?: string;
  model?: string;
  color?: string | null;
  plate?: string;
  /** An integer; a number given as text is not shown. */
  fleet_number?: number | string | null;
}

export interface RideDriver {
  id: Id;
  name?: string;
  phone?: string;
  rating?: number;
  rating_count?: number;
  portrait_revision?: string;
  vehicle?: VehicleRecord;
}

export interface RideRating {
  /** 1 to 5 */
  score: number;
  tags?: string[];
  comment?: string;
}

export interface RideRecord {
  id: Id;
  ride_number: number;
  status: RideStatus;
  /** Grows with every change of the ride. */
  version?: number;
  /** Grows with every change of pickup, destination or stops. */
  address_version?: number;
  scheduled_for?: Instant | null;
  /** Decides whether an order is planned and not yet active. */
  scheduled_pending?: boolean;
  note?: string | null;
  pickup: BookingPoint;
  dropoff: BookingPoint;
  stops?: BookingPoint[];
  vehicle_pickup?: (LatLng & {offset_m: number; road_name?: string}) | null;
  pickup_pin?: string | null;
  route_geometry?: LatLngPair[];
  estimated_duration_s?: number;
  driver?: RideDriver | null;
  driver_id?: Id | null;
  times: {
    requested_at: Instant;
    /** Together with the driver's id it names the assignment. */
    assigned_at?: Instant | null;
    arrived_at?: Instant | null;
    started_at?: Instant | null;
    completed_at?: Instant | null;
    cancelled_at?: Instant | null;
  };
  waiting?: {arrived_at?: Instant | null; free_wait_min?: number} | null;
  dispatch_search?: {
    state: 'searching' | 'offering' | 'waiting_for_driver' | 'waiting_for_dispatcher';
    area?: 'pickup' | 'other' | 'eligible_zones';
  } | null;
  incoming_dispatch?: {
    state: 'reserved';
    reservation_expires_at?: Instant;
    estimated_arrival_at?: Instant;
  } | null;
  price?: {final?: number | null; currency?: Currency} | null;
  currency?: Currency;
  payment_method: PaymentMethod;
  meter_control?: {phase?: string; amount_due_minor?: number | null} | null;
  passenger_rating?: RideRating | null;
  cancel_reason?: string | null;
}

export interface CostCenterChoice {
  id: Id;
  version: number;
}

/** What a quote is asked for, and the first fields of the order made from it. */
export interface QuoteRequest {
  pickup: BookingPoint;
  dropoff: BookingPoint;
  stops: BookingPoint[];
  category: 'standard';
  scheduled_for: Instant | null;
  vehicle_pickup_token?: string;
}

interface EstimateOption {
  category: string;
  cars_nearby?: number;
  pickup_eta_s?: number | null;
  price_min?: number;
  price_max?: number;
  currency?: Currency;
}

export interface Estimate {
  currency: Currency;
  price?: number | null;
  price_min?: number | null;
  price_max?: number | null;
  fare_available?: boolean;
  approximate?: boolean;
  distance_m?: number | null;
  duration_s?: number | null;
  route_geometry?: LatLngPair[];
  traffic_pricing?: {included?: boolean; forecast_available?: boolean};
  min_distance?: {satisfied: boolean; notice?: string};
  options?: EstimateOption[];
}

export interface OrderRequest extends QuoteRequest {
  note: string | null;
  payment_method: 'cash' | 'corporate';
  corporate_voucher_code?: string;
  corporate_cost_center?: CostCenterChoice;
  card_id: null;
  pin_required: boolean;
  rider_name: null;
  rider_phone: null;
  /** The same id always answers with the same ride. */
  client_request_id: string;
}

export interface AddressChangeRequest {
  expected_version: number;
  dropoff: BookingPoint;
  reason: string;
}

export interface AddressChangeAnswer {
  new_estimate?: {
    fare_available?: boolean;
    approximate?: boolean;
    price_min?: number | null;
    price_max?: number | null;
    price?: number | null;
    estimate?: number | null;
    currency?: Currency;
  } | null;
}

export interface ChatMessage {
  id: Id;
  ride_id: Id;
  sender_role: 'passenger' | 'driver' | 'dispatcher' | 'system';
  body: string;
  created_at: Instant;
}

export interface RideShare {
  /** Path on the service's own origin. */
  url: string;
  expires_at: Instant;
}

export interface RiderLocation extends LatLng {
  accuracy: number | null;
  observed_at: Instant;
  driver_id: Id;
  assigned_at: Instant;
}

export type CaptureStatus =
  'captured' | 'pending' | 'authorized' | 'failed' | 'refunded' | 'unrecorded' | 'currency_mismatch';

export interface Receipt {
  ride_number: number;
  times: {completed_at?: Instant | null};
  currency?: Currency;
  net_charged?: number | null;
  capture_status?: CaptureStatus;
  pickup?: {address?: string};
  dropoff?: {address?: string};
  gross_meter_fare?: number | null;
  discount_amount?: number | null;
  captured_fare_total?: number | null;
  captured_tip_total?: number | null;
  driver?: {name?: string; vehicle?: VehicleRecord} | null;
  notice?: string | null;
}

export interface DriverPortrait {
  revision: string;
  /** PNG as a data address, under 108,000 characters. */
  photo: string;
}

// Navigation of a ride

/** One fix of the car. */
export interface VehicleFix extends LatLng {
  ts: Instant;
  /** metres */
  accuracy?: number | null;
  /** degrees clockwise from north */
  heading?: number | null;
  /** metres per second */
  speed?: number | null;
}

export interface TrafficSection {
  from_index?: number;
  to_index?: number;
  geometry: LatLngPair[];
  delay_s?: number | null;
  kind?: 'jam' | 'roadWorks' | 'roadClosed' | 'accident' | (string & {});
  severity?: 'minor' | 'moderate' | 'major' | 'closed' | 'unknown';
}

export interface TrafficSnapshot {
  available: boolean;
  stale?: boolean;
  provider?: string;
  calculated_at?: Instant;
  delay_s?: number | null;
  remaining_delay_approximate?: boolean;
  sections?: TrafficSection[];
}

export interface NavigationRoute {
  geometry?: LatLngPair[];
  /** No road geometry is known. */
  approximate?: boolean;
  duration_s?: number;
  traffic?: TrafficSnapshot | null;
}

export interface NavigationSnapshot {
  ride_id?: Id | null;
  status?: RideStatus | null;
  assignment?: {driver_id: Id; assigned_at: Instant} | null;
  route?: NavigationRoute | null;
  position?: VehicleFix | null;
  /** Counted from the position's time. */
  eta_s?: number | null;
  eta_approximate?: boolean;
  mapped_signals?: LatLng[];
}

// Employer's account

export interface CostCenter extends CostCenterChoice {
  code: string;
  name: string;
}

export interface CostCenterPage {
  items: CostCenter[];
  has_more: boolean;
}

/** What a dispatcher may charge a passenger's ride to; a passenger without an employer has none of it. */
export interface CostCenterOptions extends CostCenterPage {
  corporate_account_id: Id | null;
  company_active: boolean;
  company_name: string | null;
}

export interface CorporateBudget {
  active: boolean;
  currency: Currency;
  /** Hundredths of the currency; null for no limit. */
  remaining_minor: number | null;
  /** YYYY-MM */
  month: string;
  charged_minor: number;
  reserved_minor: number;
  unresolved_legacy_count: number;
}

export interface VoucherAnswer {
  code_suffix: string;
}

// Cards, fares, support, notifications

export interface Card {
  id: Id;
  brand: string;
  last4: string;
}

export interface FareView {
  available: boolean;
  currency: Currency;
  provenance?: {kind?: string};
  tariff?: {
    day: {per_km: number};
    night: {per_km: number};
    fees: {
      app_call: number;
      dispatcher_call: number;
      initial_day?: number;
      initial_night?: number;
      waiting_day?: number;
      waiting_night?: number;
      waiting_per_minute?: number;
    };
  };
}

export type TicketStatus = 'new' | 'in_review' | 'waiting_info' | 'resolved';

export interface TicketSummary {
  id: Id;
  ride_number: number | null;
  status: TicketStatus;
  updated_at: Instant;
  message: string;
}

export interface TicketPage {
  items: TicketSummary[];
  page: number;
  total: number;
}

export interface TicketRequest {
  ride_id: Id | null;
  message: string;
  client_request_id: string;
}

export interface TicketMessage {
  id?: Id;
  visibility: string;
  author_type: string;
  author_name?: string | null;
  created_at: Instant;
  message: string;
}

export interface TicketDetail {
  ticket: {
    id: Id;
    status: TicketStatus;
    ride_id?: Id | null;
    ride_number?: number | null;
    legacy_resolution_unverified?: boolean;
    actions?: {status: string}[];
  };
  messages: TicketMessage[];
}

export interface TicketReply {
  message: string;
  visibility: string;
  client_message_id: string;
}

export interface PushKey {
  /** base64url */
  key: string;
}

export interface RideUpdateLeaseRequest {
  app_role: 'passenger' | 'driver';
  installation_id: string;
  notification_consent: true;
  ride_id?: Id;
  device_id?: Id;
}

export interface RideUpdateLease {
  protocol_version: 1;
  app_role: 'passenger' | 'driver';
  subject_id: Id;
  lease_id: Id;
  /** 43 characters of the URL-safe base64 alphabet. */
  token: string;
  origin: string;
  poll_path: '/api/native-updates/state';
  revoke_path: '/api/native-updates/revoke';
  expires_at: Instant;
  poll_after_ms: number;
  ride_id: Id | null;
}

// Catalogue of reasons, for the drivers' and the dispatchers' clients

export interface OperationReason {
  id: Id;
  version: number;
  label: string;
  note_required: boolean;
  confirmation_required: boolean;
}

export interface OperationReasonPage {
  items: OperationReason[];
  has_more: boolean;
}

// Live events

export interface DriverPosition extends VehicleFix {
  ride_id: Id;
  driver_id?: Id;
  assigned_at?: Instant;
  eta_s?: number | null;
  eta_approximate?: boolean;
}

export interface RideNotification {
  type: string;
  title: string;
  body: string;
  payload: {ride_id?: Id; [more: string]: unknown};
}

export type LiveEvent = {event_id?: string} & (
  | {type: 'ride_update'; ride: RideRecord}
  | ({type: 'driver_position'} & DriverPosition)
  | {type: 'navigation_update'; ride_id: Id}
  | {type: 'ride_address_changed'; ride_id: Id; address_version: number; actor_type?: string}
  | {type: 'chat_message'; message: ChatMessage}
  | {type: 'notification'; notification: RideNotification}
  | {type: 'support_update'; ticket_id: Id}
  | {type: 'position_ack' | 'position_rejected'; [more: string]: unknown}
);

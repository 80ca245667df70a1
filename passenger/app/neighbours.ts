import type {ApiClient} from '../../shared/lib/api-client.ts';
import type {DriverPosition, Id, LiveEvent, RideRecord, SessionGrant, UserRecord} from '../../shared/records.ts';
import type {MapRequest, MapSceneOptions, MobilitySceneProxy, RideSceneProxy} from '../active/types.ts';
import type {GpsObservation} from './state.ts';

/**
 * What the shell asks of the page's other scripts. Each of them may be missing, whole or in part, and may appear
 * late: look the name up when it is needed and go on without it. Add a member here before using it.
 */
interface Neighbours {
  // the map loader
  createMobilityScene(container: string, options: MapSceneOptions): MobilitySceneProxy;
  warmMobilityMap(request: MapRequest): void;
  RiderGpsLayer: {
    observation(
      fix: {lat: number; lng: number; accuracy: number; observed_at: number | string},
      options?: {maxAge?: number; maxAccuracy?: number},
    ): GpsObservation | null;
    create(options: {
      getScene(): MobilitySceneProxy | RideSceneProxy | null;
      id: string;
      maxAge: number;
      onExpire?(): void;
    }): GpsLayer;
  };

  // the journey's motion
  PassengerJourneyMotion: Partial<JourneyMotion>;

  // the ride screen
  activeScene: RideSceneProxy | null;
  activeBottomSheet: {restingTop(state?: string): number | null};
  renderActiveRideView(
    ride: RideRecord,
    request: (path: string, options?: {method?: string; body?: unknown}) => Promise<unknown>,
  ): void;
  animateActivePanel(panel: HTMLElement, kind: string | null): void;
  closeActiveDetails(options?: {animate?: boolean}): void;
  activeStatus(kind: string, text: string): void;
  activeRideConnection(connected: boolean): void;
  activeRidePosition(position: DriverPosition): void;
  holdBookingMapForRide(release: () => void): boolean;
  suspendActiveRideView(): void;
  freezeActiveRideMap(): void;
  retireActiveRideMap(): void;

  RideBottomSheet: new (
    sheet: HTMLElement,
    options: {initial?: 'collapsed' | 'medium' | 'expanded'; directExpand?: boolean},
  ) => unknown;

  // account, support, notifications
  OstrelRideUpdates: {
    configure(options: {api: ApiClient; session(): string | null; getNativeContext(): NativeRideContext}): void;
    setRide(ride: RideRecord | null): void;
    reset(): void;
    syncNative(): void;
    invalidateNative(): void;
  };
  OstrelRiderLocation: {configure(api: ApiClient): void; setRide(ride: RideRecord | null): void; stop(): void};
  OstrelPassengerMenuGlass: {setScene(map: MobilitySceneProxy | null): void};
  PassengerSupport: {
    create(options: {
      api: ApiClient;
      modal(markup: string): HTMLElement;
      closeModal(options?: {instant?: boolean; after?: () => void}): void;
      esc(value: unknown): string;
      getUserId(): Id | null;
    }): Support;
  };
  TariffDetails: {create(options: {api: ApiClient}): FareCard};

  // sign-in
  PassengerIdentity: {
    mount(options: {
      root: HTMLElement;
      api: ApiClient;
      onAuthenticated(grant: SessionGrant): void;
      onGoogleLinked(result: {ok: boolean; message?: string}): void;
      getSessionIdentity(): string | null;
    }): IdentityController | null;
    mountLink(options: {root: HTMLElement; api: ApiClient; global: typeof globalThis}): GoogleLink | null;
    saveGuestContact(
      api: ApiClient,
      fields: {first_name: string; last_name: string; contact_phone: string},
    ): Promise<UserRecord>;
    clearGoogleLogin(page: typeof globalThis): void;
  };

  // language
  OstrelPassengerLocale: {language?: string; t?(text: string): string; sync?(): unknown};
  OstrelPassengerEnglish: Record<string, string>;

  // native shells
  OstrelNativeWallet: {available(): unknown};
  OstrelIOSPassenger: {walkToPickup?(lat: number, lng: number): void};
}

export interface GpsLayer {
  set(fix: GpsObservation | null): GpsObservation | null;
  clear(): void;
  destroy(): void;
}

export interface JourneyMotion {
  afterHop(work: () => void): void;
  afterSurfaces(work: () => void): void;
  afterPush(work: () => void): void;
  hopping(): boolean;
  pushing(): boolean;
  pushAllowed(from: string, to: string): boolean;
  swapPending(): Promise<unknown> | null;
  pendingScreen(): string | null;
  cover(key: string, covered: boolean): void;
  prepareDialog(dialog: HTMLDialogElement): unknown;
  dialog(dialog: HTMLDialogElement): void;
  closeDialog(dialog: HTMLDialogElement, options: {instant: boolean; after(): void}): boolean;
  ms(token: string): number;
  aura(mode: 'searching' | 'accepted' | 'off'): void;
  phase(status: string | null): void;
  foundFrom(): number | null;
  found(panel: HTMLElement, options: {from: number | null; restingTop(): number | null}): boolean;
  expectFound(): void;
  arrivalPrepare(): number | null;
  completion(options: {
    onEnd(): void;
    recap?: ((options: object) => unknown) | undefined;
    freeze?: (() => void) | undefined;
  }): boolean;
  holding(): boolean;
  firstLight(root: HTMLElement): boolean;
  reveal(element: HTMLElement): unknown;
  stars(buttons: HTMLElement[], score: number): unknown;
  firstRender(container: HTMLElement, rows?: HTMLElement[]): boolean;
  themeChange(update: () => void): boolean;
}

export interface Support {
  openList(): void;
  compose(ride: RideRecord): void;
  requestDeletion(): void;
  openTicket(id: Id): void;
  onUpdate(message: LiveEvent): void;
  invalidate(): void;
}

export interface FareCard {
  open(options: {opener: HTMLElement | null}): unknown;
  close(): void;
  destroy(): void;
}

export interface IdentityController {
  snapshot(): {step: string; busy: boolean};
  back(): void;
  invalidate(): void;
}

export interface GoogleLink {
  refresh(): void;
  clear(): void;
}

export interface NativeRideContext {
  role: string | null;
  userId: Id | null;
  sessionIdentity: string | null;
  authenticated: boolean;
  hydrated: boolean;
  eligible: boolean;
  rideId: Id | null;
}

export const neighbours = globalThis as unknown as Partial<Neighbours>;

/** The journey's motion, or nothing where it is missing: `motion()?.afterHop?.(work)`. */
export const motion = () => neighbours.PassengerJourneyMotion;

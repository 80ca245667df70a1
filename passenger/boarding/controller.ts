import type {Id, RideRecord, RideStatus} from '../../shared/records.ts';

/** `preparing` waits for a stage that can drive off; in `map` the ride's map has the view and the window dissolves. */
type BoardingPhase = 'closed' | 'boarding' | 'preparing' | 'departing' | 'map';

/** What the window is to show. */
export interface BoardingView {
  phase: BoardingPhase;
  ride: RideRecord | null;
  /** Live when the car came while this page looked on. */
  arrival: 'live' | 'restored';
  /** In `map` only: whether the map shows its car where the stage left off. */
  handoff: 'spatial' | 'dissolve' | null;
  /** The passenger opened or closed the window; it counts for one paint. */
  reason: 'user' | '';
}

export interface Departure {
  /** Names the assignment; only ever compared. */
  identity: string;
  rideId: Id;
}

interface Hooks {
  paint(view: BoardingView): void;
  schedule(callback: () => void, ms: number): unknown;
  cancel(handle: unknown): void;
  /** The device is spared the stage, so the ride starts on the map at once. */
  reduced(): boolean;
  /** A stage is drawing and can drive off. */
  canAnimateDeparture(): boolean;
  /** It is worth waiting for such a stage. */
  canPrepareDeparture(): boolean;
  /** Lets the ride's map get ready beneath the window. */
  prepareMap: ((context: Departure) => Promise<{ready?: boolean} | undefined>) | null;
  /** False when the map can't show its car after all. */
  revealMap(context: {identity: string; durationMs: number}): unknown;
  cancelMap(context: {identity: string}): void;
}

export type BoardingHooks = Partial<Hooks>;

const PREPARING = 1400; // ms that a departure waits for its stage
const GUARD = 6500; // ms that a departure may take
const REVEAL = 1100; // ms in which the map's camera rises and the window dissolves

/** Late and repeated records never lead back. */
const ORDER: Partial<Record<RideStatus, number>> = {
  assigned: 0,
  waiting: 1,
  in_progress: 2,
  completed: 3,
  cancelled: 3,
  no_show: 3,
};

function goesBack(from: RideStatus | null, to: RideStatus): boolean {
  const before = from === null ? undefined : ORDER[from];
  const after = ORDER[to];
  return before !== undefined && after !== undefined && after < before;
}

/** Names an assignment: another driver, another car or another order of the same ride starts the window over. */
export const rideKey = (ride: RideRecord | null | undefined): string =>
  JSON.stringify([
    ride?.id ?? null,
    ride?.driver?.id ?? null,
    ride?.times?.assigned_at ?? null,
    ride?.driver?.vehicle?.plate ?? null,
  ]);

/** Decides from the ride's records, the passenger's wishes and the stage's reports what the window shows, and when. */
export function createController(hooks: BoardingHooks = {}) {
  const {
    paint = () => {},
    schedule = (callback, ms) => setTimeout(callback, ms),
    cancel = handle => clearTimeout(handle as ReturnType<typeof setTimeout>),
    reduced = () => false,
    canAnimateDeparture = () => false,
    canPrepareDeparture = canAnimateDeparture,
    prepareMap = null,
    revealMap = () => {},
    cancelMap = () => {},
  } = hooks;

  let ride: RideRecord | null = null;
  let key = rideKey(null);
  let status: RideStatus | null = null;
  let version: number | null = null;
  let phase: BoardingPhase = 'closed';
  let dismissed = false;
  let arrival: BoardingView['arrival'] = 'restored';

  /** Waits for the stage, guards a departure or closes the window after it; never two at once. */
  let timer: unknown = null;
  let preparation = 0;
  let preparing = false;
  let mapReady = false;
  let mapSpatial = false;
  let rendered = false;

  function show(reason: BoardingView['reason'] = ''): void {
    const handoff = phase !== 'map' ? null : mapSpatial ? 'spatial' : 'dissolve';
    paint({phase, ride, arrival, handoff, reason});
  }

  function stopTimer(): void {
    if (timer !== null) cancel(timer);
    timer = null;
  }

  function after(ms: number, work: () => void): void {
    stopTimer();
    timer = schedule(() => {
      timer = null;
      work();
    }, ms);
  }

  function cancelPreparation(): void {
    preparation++;
    if (!preparing) return;
    preparing = false;
    cancelMap({identity: key});
  }

  function rest(): void {
    stopTimer();
    cancelPreparation();
    phase = 'closed';
  }

  function close(by?: 'user'): void {
    rest();
    dismissed = true;
    show(by ?? '');
  }

  function depart(): void {
    if (dismissed || reduced() || !canPrepareDeparture()) {
      close();
      return;
    }
    if (!canAnimateDeparture()) {
      phase = 'preparing';
      after(PREPARING, close);
      show();
      return;
    }

    phase = 'departing';
    mapReady = mapSpatial = prepareMap === null;
    rendered = false;
    after(GUARD, () => (mapReady ? finishDeparture() : close()));
    show();
    if (phase === 'departing') void askMap(); // unless the paint found that nothing can drive off
  }

  /** The record that starts the ride reaches the map later in this task, so the map is asked after it. */
  async function askMap(): Promise<void> {
    if (!prepareMap || !ride) return;
    const context = {identity: key, rideId: ride.id};
    const mine = ++preparation;
    const current = () => mine === preparation && phase === 'departing';
    preparing = true;
    await null;
    if (!current()) return;

    try {
      const answer = await prepareMap(context);
      if (!current()) return;
      mapSpatial = answer?.ready !== false;
    } catch {
      if (!current()) return;
      mapSpatial = false;
      preparing = false;
      cancelMap({identity: context.identity});
    }
    mapReady = true;
    if (rendered) finishDeparture();
  }

  /** The stage has driven off; the view goes to the map as soon as that is ready. */
  function finishDeparture(): void {
    if (phase !== 'departing') return;
    if (reduced()) {
      close();
      return;
    }
    rendered = true;
    if (!mapReady) return;

    if (mapSpatial && revealMap({identity: key, durationMs: REVEAL}) === false) mapSpatial = false;
    phase = 'map';
    after(REVEAL, close);
    show();
  }

  function forget(): void {
    cancelPreparation();
    ride = null;
    key = rideKey(null);
    status = null;
    version = null;
    close();
  }

  /** Two records of one version that tell of different phases can't both be right; the first one stays. */
  function isOlder(told: RideStatus, revision: number | null): boolean {
    if (revision === null || version === null) return false;
    return revision < version || (revision === version && told !== status);
  }

  function setRide(record: RideRecord | null | undefined): void {
    if (!record) {
      forget();
      return;
    }
    const identity = rideKey(record);
    const changed = identity !== key;
    const revision = typeof record.version === 'number' && Number.isFinite(record.version) ? record.version : null;
    if (!changed && (isOlder(record.status, revision) || goesBack(status, record.status))) return;

    const previous = changed ? null : status;
    if (changed) {
      rest();
      dismissed = false;
      version = null;
    }
    ride = record;
    key = identity;
    status = record.status;
    version = revision ?? version;
    follow(previous);
  }

  /** `previous` is the status before within the same assignment. */
  function follow(previous: RideStatus | null): void {
    if (status === 'waiting' && !dismissed && phase === 'closed') {
      arrival = previous === 'assigned' ? 'live' : 'restored';
      phase = 'boarding';
    } else if (status === 'in_progress' && (previous === 'assigned' || previous === 'waiting')) {
      depart();
      return;
    } else if (status !== 'waiting' && status !== 'in_progress') {
      rest();
    }
    show();
  }

  return {
    setRide,
    finishDeparture,

    /** By the passenger, who may look at the car again for as long as it waits. */
    open(): void {
      if (status !== 'waiting') return;
      dismissed = false;
      arrival = 'restored';
      phase = 'boarding';
      show('user');
    },

    close,

    /** The stage has drawn its car. */
    sceneReady(): void {
      if (phase === 'preparing' && status === 'in_progress' && canAnimateDeparture()) depart();
    },

    state: () => ({phase, status, identity: key}),
  };
}

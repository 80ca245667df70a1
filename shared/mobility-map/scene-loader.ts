import {steadyNow} from '../steady-clock.ts';
import type {
  ActiveRideMapConfig,
  EarlyMap,
  LoadedScene,
  MapEngine,
  MapRequest,
  MapSceneOptions,
  MobilitySceneProxy,
  PublicConfig,
  RideSceneOptions,
  RideSceneProxy,
} from './contract.ts';
import {heldCalls, OPERATIONS, type Operation} from './held-calls.ts';

/** One answer to the configuration request serves every map of the page that starts within this time. */
const SHARED_MS = 12_000;
const CITY = {lat: 42.1354, lng: 24.7453};

type StreetLookup = (
  config: ActiveRideMapConfig,
  fix: {lat: number; lng: number; accuracy: number},
  options: {signal?: AbortSignal | undefined},
) => Promise<string | null>;

interface SceneLoaderParts {
  importEngine(): Promise<MapEngine>;
  importPickupStreet(): Promise<{lookupPickupStreet: StreetLookup}>;
  /** Lets the file that reads the tiles come beside the engine, which asks for it only once it is there itself. */
  fetchWorker?(): void;
  /** What the page's head asked for before any script had loaded; given once. */
  takeEarlyMap(): EarlyMap | null | undefined;
  /** Settles once the service can be reached again. */
  nextReconnection(): Promise<void>;
  /** Resolves once the page has drawn what it has. */
  drawn?(): Promise<void>;
  now?(): number;
}

/**
 * Creates maps before their engine is there: the caller holds a proxy at once, and the engine, one large module, loads
 * when a map is first needed.
 */
export function createSceneLoader({
  importEngine,
  importPickupStreet,
  fetchWorker,
  takeEarlyMap,
  nextReconnection,
  drawn,
  now = steadyNow,
}: SceneLoaderParts) {
  let engine: Promise<MapEngine> | null = null;
  let engineRuns = false;
  /** Since the engine was last asked for. */
  let reconnection: Promise<void> | null = null;
  let shared: {started: number; work: Promise<PublicConfig>} | null = null;

  return {
    createMobilityScene: (container: string | HTMLElement, options: MapSceneOptions = {}): MobilitySceneProxy =>
      createProxy(options, (maps, ready) => new maps.MapScene(container, ready)).proxy,
    createRideScene,
    warmMobilityMap,
  };

  function warmMobilityMap(request?: unknown): void {
    loadEngine().catch(() => {});
    if (typeof request === 'function') publicConfig(request as MapRequest);
  }

  function loadEngine(): Promise<MapEngine> {
    if (engine) return engine;
    reconnection = nextReconnection();
    engine = importEngine().then(
      maps => {
        engineRuns = true;
        maps.startWorkers?.();
        return maps;
      },
      (failure: unknown) => {
        engine = null;
        throw failure;
      },
    );
    return engine;
  }

  function publicConfig(request: MapRequest): Promise<PublicConfig> {
    if (shared && now() - shared.started < SHARED_MS) return shared.work;
    const early = takeEarlyMap();
    const fresh = early && now() - early.started < SHARED_MS ? early.config : null;
    const ask = async () => ((await fresh) ?? (await request('/api/public/config'))) as PublicConfig;
    const mine = {started: now(), work: Promise.resolve().then(ask)};
    mine.work.catch(() => {
      if (shared === mine) shared = null; // the next map asks again
    });
    shared = mine;
    return mine.work;
  }

  function createRideScene(options: RideSceneOptions): RideSceneProxy {
    if (!engineRuns) fetchWorker?.(); // the booking map can wait: before it, the passenger wants to use the screen
    const {proxy, scene, state} = createProxy(options, (maps, ready) => new maps.Scene({...options, ...ready}));
    // A hand-over belongs to the frame that is already drawn, so none of these waits for the engine.
    return Object.assign(proxy, {
      departureReadiness(rideId: string) {
        if (state() === 'closed' || state() === 'failed') return 'unavailable';
        return scene()?.departureReadiness?.(rideId) ?? 'pending';
      },
      prepareDepartureHandoff: (identity, onFrame) => scene()?.prepareDepartureHandoff?.(identity, onFrame) ?? null,
      revealDepartureHandoff: (identity, durationMs, onFrame) =>
        scene()?.revealDepartureHandoff?.(identity, durationMs, onFrame) ?? false,
      cancelDepartureHandoff: () => scene()?.cancelDepartureHandoff?.(),
      vehicleScreenPoint: () => (state() === 'closed' ? null : (scene()?.vehicleScreenPoint?.() ?? null)),
    } satisfies Partial<RideSceneProxy>);
  }

  function createProxy(
    options: MapSceneOptions,
    construct: (maps: MapEngine, options: MapSceneOptions) => LoadedScene,
  ) {
    const {request} = options;
    let configuration = request ? publicConfig(request) : null;
    let state: 'waiting' | 'live' | 'closed' | 'failed' = 'waiting';
    let scene: LoadedScene | null = null;
    let firstStart: Promise<unknown> | null = null;
    let firstIdle: ReturnType<MobilitySceneProxy['whenFirstIdle']> | null = null;
    const held = heldCalls();
    let settleBuilt = () => {};
    /** There is a scene, or there will never be one. */
    const built = new Promise<void>(resolve => {
      settleBuilt = resolve;
    });

    function call(name: Operation, args: unknown[]): unknown {
      if (state === 'closed') return undefined;
      if (name === 'destroy') {
        state = 'closed';
        held.discard();
        settleBuilt();
      }
      if (scene) return perform(scene, name, args);
      if (name === 'destroy') return undefined;
      if (state !== 'failed') return held.hold(name, args);
      if (name === 'retry') {
        startAgain();
        return undefined;
      }
      const answer = held.hold(name, args);
      held.letGo(); // the next try may be far away
      return answer;
    }

    const isClosed = () => state === 'closed';

    async function build(): Promise<MobilitySceneProxy | undefined> {
      const maps = await loadEngine();
      await drawn?.(); // a map takes long to make, and the screen that it belongs to can be used without it
      if (isClosed()) return undefined;
      const made = construct(maps, configuration ? {...options, initialMapConfig: configuration} : options);
      if (isClosed()) {
        made.destroy(); // a callback of its own construction closed the map
        return undefined;
      }
      scene = made;
      firstStart = made.ready;
      state = 'live';
      settleBuilt();
      held.replay((name, args) => perform(made, name, args), isClosed);
      if (isClosed()) return undefined;
      await made.ready;
      return proxy;
    }

    function start(): Promise<MobilitySceneProxy | undefined> {
      const work = build();
      work.catch((failure: unknown) => {
        if (isClosed()) return;
        if (scene) {
          held.discard();
        } else {
          state = 'failed';
          held.letGo();
          // An engine that came and makes no map would fail again at once.
          void (engine ? nextReconnection() : reconnection)?.then(() => {
            if (state === 'failed') startAgain();
          });
        }
        console.warn('Mobility renderer:', failure);
        options.onStatus?.('error', 'Картата не се зареди. Опитай отново.');
      });
      return work;
    }

    let ready = start();

    /** The engine did not come; the scene that it may build now gets everything that was asked for meanwhile. */
    function startAgain(): void {
      state = 'waiting';
      if (request) configuration = publicConfig(request);
      ready = start();
      options.onStatus?.('error', '');
    }

    const operations = Object.fromEntries(
      OPERATIONS.map(name => [name, (...args: unknown[]) => call(name, args)]),
    ) as unknown as Pick<MobilitySceneProxy, Operation>;

    /** The scene's start that `ready` answers for; each rebuilt map is another one. */
    let answered: {start: Promise<unknown>; ready: Promise<MobilitySceneProxy>} | null = null;

    const proxy: MobilitySceneProxy = {
      ...operations,
      get ready() {
        const start = state === 'live' ? scene?.ready : null;
        if (!start || start === firstStart) return ready;
        if (answered?.start !== start) answered = {start, ready: start.then(() => proxy)};
        return answered.ready;
      },
      getMap: () => scene?.getMap() ?? null,
      getFlatMap: () => scene?.getFlatMap() ?? null,
      getCenter: () => scene?.getCenter() ?? {...CITY},
      getDisplayMode: () => scene?.getDisplayMode(),
      hasSatellite: () => typeof scene?.setSatellite === 'function',
      whenFirstIdle() {
        firstIdle ??= isClosed()
          ? Promise.resolve('error')
          : ready.then(
              () => (isClosed() || !scene ? 'error' : (scene.whenFirstIdle?.() ?? 'idle')),
              () => 'error',
            );
        return firstIdle;
      },
      async whenStarted() {
        await built;
        let start: Promise<unknown> | undefined;
        while (start !== scene?.ready) {
          start = scene?.ready;
          await start;
        }
        return isClosed() ? undefined : proxy;
      },
      async whenRendered() {
        if (isClosed()) return;
        try {
          await ready;
          if (!isClosed()) await scene?.whenRendered?.();
        } catch {
          // Nothing will be drawn; whoever waits goes on.
        }
      },
    };

    if (options.bookingMap && request) {
      proxy.lookupPickupStreet = async (fix, signal) => {
        const gone = () => isClosed() || Boolean(signal?.aborted);
        configuration = (configuration ?? publicConfig(request)).catch(() => publicConfig(request));
        const config = (await configuration).active_ride_map;
        if (gone() || !config?.direct_osm_tiles_url) return null;
        const {lookupPickupStreet} = await importPickupStreet();
        return gone() ? null : lookupPickupStreet(config, fix, {signal});
      };
    }
    return {proxy, scene: () => scene, state: () => state};
  }
}

/** The ride's operations do nothing on a map that lacks them. */
function perform(scene: LoadedScene, name: Operation, args: unknown[]): unknown {
  const operation: unknown = scene[name];
  return typeof operation === 'function' ? operation.apply(scene, args) : undefined;
}

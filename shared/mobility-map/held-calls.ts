import type {MapOperations, RideOperations} from './contract.ts';

export type Operation = keyof (MapOperations & RideOperations);

type Kind =
  /** Says all there is of its content, so a later call replaces it. */
  | 'snapshot'
  /** Keeps its place among the others. */
  | 'ordered'
  /** Ordered, and its caller waits for the camera to arrive. */
  | 'promised';

const KINDS: Record<Operation, Kind> = {
  setMode: 'ordered',
  setAssistanceRouteActive: 'ordered',
  setPose: 'ordered',
  setTarget: 'ordered',
  setRoute: 'ordered',
  setTraffic: 'snapshot',
  setTrace: 'snapshot',
  setTraceSegments: 'snapshot',
  setDemand: 'snapshot',
  setFleet: 'snapshot',
  setZones: 'snapshot',
  setPoints: 'snapshot',
  setCenter: 'promised',
  fitBounds: 'ordered',
  recenter: 'ordered',
  overview: 'ordered',
  resize: 'snapshot',
  setQuality: 'ordered',
  setSatellite: 'ordered',
  setDisplayMode: 'ordered',
  setViewportInsets: 'snapshot',
  setCovered: 'ordered',
  destroy: 'ordered',
  suspend: 'ordered',
  retry: 'ordered',
  setRide: 'ordered',
  position: 'ordered',
  connection: 'ordered',
  refresh: 'ordered',
  navigationChanged: 'ordered',
  recap: 'promised',
  on: 'ordered',
  off: 'ordered',
};

export const OPERATIONS = Object.keys(KINDS) as Operation[];

interface Held {
  name: Operation;
  args: unknown[];
  settle?: (answer?: unknown) => void;
}

/**
 * What was asked of a map that is not there yet. Between two ordered calls only the last snapshot of each kind
 * stays; no snapshot ever moves across an ordered call.
 */
export function heldCalls() {
  let batches: Map<unknown, Held>[] = [];
  let snapshots: Map<unknown, Held> | null = null;
  /** Whoever waits for a camera to arrive. */
  let waiting: (() => void)[] = [];

  function hold(name: Operation, args: unknown[]): unknown {
    if (KINDS[name] === 'snapshot') {
      if (!snapshots) {
        snapshots = new Map();
        batches.push(snapshots);
      }
      const family = name === 'setTraceSegments' ? 'setTrace' : name;
      snapshots.delete(family); // the last call also takes the last place
      snapshots.set(family, {name, args});
      return undefined;
    }

    snapshots = null;
    const call: Held = {name, args};
    batches.push(new Map([[name, call]]));
    if (KINDS[name] !== 'promised') return undefined;
    return new Promise(resolve => {
      call.settle = resolve;
      waiting.push(resolve as () => void);
    });
  }

  function replay(perform: (name: Operation, args: unknown[]) => unknown, isClosed: () => boolean): void {
    for (const {name, args, settle} of batches.flatMap(batch => [...batch.values()])) {
      if (isClosed()) break;
      const answer = perform(name, args);
      settle?.(answer);
    }
    discard();
  }

  /** Nobody waits for a camera any longer; what was asked of it stays. */
  function letGo(): void {
    for (const resolve of waiting) resolve();
    waiting = [];
  }

  function discard(): void {
    batches = [];
    snapshots = null;
    letGo();
  }

  return {hold, replay, letGo, discard};
}

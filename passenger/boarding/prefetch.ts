import type {RideRecord} from '../../shared/records.ts';
import {rideKey} from './controller.ts';
import {assetUrl, carModel, isLimited, theme} from './device.ts';
import type {BoardingSceneModule} from './stage-contract.ts';

const IDLE = {latest: 3000, without: 250}; // ms

interface PrefetchOptions {
  loadStage(): Promise<BoardingSceneModule>;
  /** A stage is on the page or about to be. */
  staged(): boolean;
  /** The line belongs to the ride's map; whoever asks for a ride's car asks again. */
  mapComesFirst?(): boolean;
}

interface Job {
  readonly identity: string;
  readonly address: string;
  readonly abort: AbortController;
}

/** Fetches the stage and the car's model while the car is on its last streets, whenever the page has nothing to do. */
export function createPrefetch({loadStage, staged, mapComesFirst}: PrefetchOptions) {
  let job: Job | null = null;

  const allowed = () => !isLimited() && !document.hidden;

  function cancel(): void {
    job?.abort.abort();
    job = null;
  }

  async function run(mine: Job): Promise<void> {
    if (job !== mine) return;
    try {
      if (!allowed()) throw new Error('The device has other things to do.');
      const [{warmBoardingScene}, modelBytes] = await Promise.all([loadStage(), fetchModel(mine)]);
      if (job !== mine) return;
      if (!modelBytes || !allowed()) throw new Error('There is nothing to build the stage from.');
      if (staged()) return;
      const {address: modelUrl, abort} = mine;
      await warmBoardingScene?.({modelUrl, modelBytes, theme: theme(), signal: abort.signal});
    } catch {
      if (job === mine) job = null;
    }
  }

  return {
    cancel,

    /** Answers whether the ride's car is being fetched, or was. */
    start(ride: RideRecord): boolean {
      const address = carModel(ride)?.assets.boarding;
      if (!address || !allowed()) return false;
      const identity = rideKey(ride);
      if (job?.identity === identity && job.address === address) return true;
      if (mapComesFirst?.()) return false;

      cancel();
      const mine = {identity, address, abort: new AbortController()};
      job = mine;
      const work = () => void run(mine);
      if (typeof requestIdleCallback === 'function') requestIdleCallback(work, {timeout: IDLE.latest});
      else setTimeout(work, IDLE.without);
      return true;
    },

    /** Gives up what belongs to another assignment. */
    keepOnly(identity: string): void {
      if (job && job.identity !== identity) cancel();
    },
  };
}

async function fetchModel({address, abort}: Job): Promise<ArrayBuffer | null> {
  const answer = await fetch(assetUrl(address), {credentials: 'same-origin', priority: 'low', signal: abort.signal});
  return answer.ok ? answer.arrayBuffer() : null;
}

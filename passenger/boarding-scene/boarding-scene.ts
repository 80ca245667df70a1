import type {Theme} from '../../shared/lib/page.ts';
import type {BoardingSceneApi, BoardingSceneOptions} from '../boarding/stage-contract.ts';
import {type BoardingStage, createBoardingStage} from './stage.ts';

const DEFAULT_MODEL = '/models/passenger-hyundai-boarding.glb';
const WARM_LIFETIME_MS = 150_000;

interface WarmStage {
  readonly modelUrl: string;
  readonly stage: BoardingStage;
  readonly done: Promise<{ready: boolean}>;
  /** Keeps it for a full lifetime from this moment on. */
  renew(): void;
  /** Takes it out of store, without an end to its life. */
  take(): void;
  dispose(): void;
}

/** The stage that waits for its taxi; there is one at most. */
let warmStage: WarmStage | null = null;
/** This device was too slow to build the stage for that car, so it is not tried again at once. */
let tripped: {modelUrl: string; until: number} | null = null;

/** The stage that was built ahead for a car. A phone in a pocket may have taken its graphics away meanwhile. */
function waitingFor(modelUrl: string): WarmStage | null {
  if (warmStage?.stage.gone()) warmStage.dispose();
  return warmStage?.modelUrl === modelUrl ? warmStage : null;
}

interface WarmOptions {
  modelUrl?: string;
  /** The model's file, where the page has it already. */
  modelBytes?: ArrayBuffer | null;
  theme?: Theme;
  signal?: AbortSignal | null;
}

/** Builds the stage out of sight while the taxi is still on its way. `ready` tells whether it is complete. */
export function warmBoardingScene({
  modelUrl = DEFAULT_MODEL,
  modelBytes = null,
  theme = 'dark',
  signal = null,
}: WarmOptions = {}): Promise<{ready: boolean}> {
  if (signal?.aborted || typeof document === 'undefined' || document.hidden) return Promise.resolve({ready: false});
  const waiting = waitingFor(modelUrl);
  if (waiting) {
    waiting.renew();
    return waiting.done;
  }
  warmStage?.dispose();
  tripped = null;
  const warm = keepWarm(
    modelUrl,
    createBoardingStage(document.createElement('div'), {theme, modelUrl, modelBytes}, {warm: true}),
  );
  warmStage = warm;
  const abandon = () => {
    if (tripped?.modelUrl === modelUrl) tripped = null;
    warm.dispose();
  };
  signal?.addEventListener('abort', abandon, {once: true});
  return warm.done;
}

function keepWarm(modelUrl: string, stage: BoardingStage): WarmStage {
  let kept = true;
  let timer: ReturnType<typeof setTimeout>;

  function take(): void {
    kept = false;
    clearTimeout(timer);
    if (warmStage === warm) warmStage = null;
  }
  function dispose(): void {
    if (!kept) return;
    take();
    stage.api.destroy();
  }
  function renew(): void {
    clearTimeout(timer);
    timer = setTimeout(dispose, WARM_LIFETIME_MS);
  }

  const done = stage.settled.then(ready => {
    if (!ready && kept) {
      if (stage.tooSlow()) tripped = {modelUrl, until: performance.now() + WARM_LIFETIME_MS};
      dispose();
    }
    return {ready};
  });
  const warm = {modelUrl, stage, done, renew, take, dispose};
  renew();
  return warm;
}

type MountOptions = Partial<BoardingSceneOptions> & {modelBytes?: ArrayBuffer | null};

/** Puts the stage on the page: the warm one where it shows the same car, or a new one. */
export function mountBoardingScene(container: HTMLElement, options: MountOptions = {}): BoardingSceneApi {
  const {modelUrl = DEFAULT_MODEL} = options;
  const slow = tripped?.modelUrl === modelUrl && performance.now() < tripped.until;
  tripped = null;
  const waiting = slow ? null : waitingFor(modelUrl);
  if (waiting) {
    waiting.take();
    return waiting.stage.adopt(container, {...options, modelUrl});
  }
  warmStage?.dispose();
  if (!slow) return createBoardingStage(container, {...options, modelUrl}).api;
  queueMicrotask(() => options.onFailure?.());
  return WITHOUT;
}

/** For a device that had better show the picture. */
const WITHOUT: BoardingSceneApi = {
  setTheme: () => false,
  setPhase() {},
  setRunning() {},
  settle() {},
  setHandoffTarget: () => false,
  destroy() {},
};

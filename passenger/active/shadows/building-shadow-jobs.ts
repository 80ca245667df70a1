/*
 * Hands shadow views to a worker and brings its meshes back to the page. One job runs and at most
 * one waits; a reply frees the worker, delivers the mesh and sends the waiting job. Memory for the
 * worker's cache and for the inputs in flight is booked with the resource budget, if there is one.
 * Any failure ends the client for good through one path that frees everything before it reports.
 */
import {page} from '../../../shared/page-scope.ts';
import type {MapResourceBudget} from '../types.ts';
import type {
  GroundShadowMesh,
  GroundShadowReply,
  GroundShadowRequest,
  KeyedShadowGroup,
} from './building-shadow-compiler.ts';
import type {ShadowLod} from './building-shadow-lod.ts';
import {projectedBytes} from './building-shadow-projection.ts';

const WORKER = '/shared/maps/building-shadow-worker.js';
/**
 * How late the deadline may fire before the page is taken to have slept.
 */
const SLEPT_MS = 1000;

export interface ShadowJob<Context> {
  id: number;
  groups: readonly KeyedShadowGroup[];
  lod: ShadowLod;
  /** Handed back with the result; it never leaves the page. */
  context: Context;
  estimatedBytes: number;
}

export type ShadowWorker = Pick<Worker, 'postMessage' | 'terminate' | 'addEventListener'>;

export interface ShadowJobsOptions<Context> {
  factory?: (() => ShadowWorker | null | undefined) | undefined;
  /**
   * Asked on submitting and again before a waiting job is sent.
   */
  isActive?: () => boolean;
  onResult: (reply: GroundShadowMesh, job: ShadowJob<Context>) => void;
  /** Once, when the client ends by a failure; with the newest job, which now nobody does. */
  onFailure: (failure: unknown, job: ShadowJob<Context> | null) => void;
  /** 0 waits for ever. */
  timeoutMs?: number | undefined;
  resourceBudget?: MapResourceBudget | undefined;
  cacheBudgetBytes?: number | undefined;
}

export interface ShadowJobs<Context> {
  /**
   * False when the map is inactive, the client has ended, or sending the job ended it. True
   * promises no result, since a newer view may replace a waiting one.
   */
  submit(groups: readonly KeyedShadowGroup[], lod: ShadowLod, context: Context): boolean;
  discardQueued(): void;
  stats(): {busy: boolean; queued: boolean};
  destroy(): void;
}

function startWorker(): ShadowWorker {
  return new Worker(page.ostrelAssetUrl?.(WORKER) ?? WORKER, {type: 'module'});
}

/**
 * One worker for the shadows of one map. It builds one view at a time; of those that wait only the newest matters. After
 * a failure it takes no more work. Null when it cannot start.
 */
export function buildingShadowMeshJobs<Context>({
  factory = startWorker,
  isActive = () => true,
  onResult,
  onFailure,
  timeoutMs = 10_000,
  resourceBudget,
  cacheBudgetBytes = Math.floor((resourceBudget?.stats().coldLimitBytes ?? 0) / 16),
}: ShadowJobsOptions<Context>): ShadowJobs<Context> | null {
  // Booked before the worker exists, so a refusal costs nothing. The default share is a sixteenth
  // of the cold limit: 64 MB would give 4 MB. Without a budget there is no reservation and no
  // quota is sent.
  const reservation = resourceBudget?.reserveWorker('building-shadow', cacheBudgetBytes);
  if (resourceBudget && !reservation) {
    onFailure(new Error('Ground shadow cache quota unavailable'), null);
    return null;
  }
  const input = resourceBudget?.protectedOwner('shadow-worker-input');
  let running: ShadowJob<Context> | null = null;
  let queued: ShadowJob<Context> | null = null;
  let serial = 0;
  let closed = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  let worker: ShadowWorker;
  try {
    // A factory that throws and one that returns nothing end alike, with the bookings given back.
    const made = factory();
    if (!made) throw new Error('Ground shadow worker unavailable');
    worker = made;
  } catch (failure) {
    reservation?.release();
    input?.destroy();
    onFailure(failure, null);
    return null;
  }
  worker.addEventListener('message', event => receive((event as MessageEvent<GroundShadowReply>).data));
  worker.addEventListener('error', event => {
    const {error, message} = event as ErrorEvent;
    fail(error ?? new Error(message || 'Ground shadow worker failed'));
  });
  worker.addEventListener('messageerror', () => fail(new Error('Ground shadow worker reply could not be decoded')));

  // Has to follow a change of the running or the queued job, or the budget counts inputs that are
  // gone.
  function account(): void {
    input?.set('active', running?.estimatedBytes ?? 0);
    input?.set('queued', queued?.estimatedBytes ?? 0);
  }

  function run(job: ShadowJob<Context>): void {
    // A job that comes from the queue is dropped here when the map has been hidden; its bytes are
    // then taken off the books.
    if (closed || !isActive()) {
      account();
      return;
    }
    running = job;
    account();
    const {id, groups, lod} = job;
    const request: GroundShadowRequest = {id, groups, lod};
    if (reservation) request.cacheBudgetBytes = reservation.maxBytes;
    try {
      // Posting can throw at once, for example on data that cannot be cloned. The failure then
      // clears the running job, and the check below keeps a timer from starting for a closed
      // client.
      worker.postMessage(request);
    } catch (failure) {
      fail(failure);
    }
    if (running === job && timeoutMs > 0) awaitReply();
  }

  function awaitReply(): void {
    const due = performance.now() + timeoutMs;
    timer = setTimeout(() => {
      // A page that wakes up late has slept, and its worker with it.
      if (performance.now() - due > SLEPT_MS) awaitReply();
      else fail(new Error('Ground shadow preparation timed out'));
    }, timeoutMs);
  }

  function receive(reply: GroundShadowReply): void {
    const job = running;
    // Replies that come after the end, or with another id than the running job's, are ignored.
    if (closed || !job || reply?.id !== job.id) return;
    if (reply.error !== undefined) {
      fail(new Error(reply.error));
      return;
    }
    try {
      // Throws when the worker keeps more than its quota. This happens while the job still counts
      // as running, so the failure can name it.
      reservation?.report(reply.cache.bytes);
    } catch (failure) {
      fail(failure);
      return;
    }
    running = null;
    account();
    clearTimeout(timer);
    onResult(reply, job);
    // Read only after the result was delivered, because the receiver may have discarded the
    // waiting job or ended the client.
    const next = queued;
    if (!next || closed) return;
    queued = null;
    run(next);
  }

  function close(): void {
    closed = true;
    clearTimeout(timer);
    running = null;
    queued = null;
    reservation?.release();
    input?.destroy();
    worker.terminate();
  }

  function fail(failure: unknown): void {
    if (closed) return;
    // Taken before closing, which empties both.
    const newest = queued ?? running;
    close();
    onFailure(failure, newest);
  }

  return {
    submit(groups, lod, context) {
      if (closed || !isActive()) return false;
      // Two bytes for each character of a key: 100 characters add 200 to the bytes of their
      // projection.
      const estimatedBytes = resourceBudget
        ? groups.reduce((sum, {key, collection}) => sum + 2 * key.length + projectedBytes(collection), 0)
        : 0;
      const job = {id: ++serial, groups, lod, context, estimatedBytes};
      if (running) {
        queued = job;
        account();
      } else {
        run(job);
      }
      return !closed;
    },
    discardQueued() {
      // The job that is already with the worker goes on and still delivers its result.
      queued = null;
      account();
    },
    stats: () => ({busy: running !== null, queued: queued !== null}),
    // Ends quietly, without onFailure, and may be called again.
    destroy() {
      if (!closed) close();
    },
  };
}

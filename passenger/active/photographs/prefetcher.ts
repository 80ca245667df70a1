/*
 * Fetches likely photo tiles at low priority so that the browser's cache has them when the map
 * asks. A plan made at rest or during a steady pan replaces the queue, and a small pump keeps a
 * few requests running from it. Finished addresses are remembered so that later plans skip them,
 * and a hidden page starts no new requests. After stop() the running requests are aborted and the
 * pump is not started again by them.
 */
import {addressOf, DETAIL, type LngLatLike, type TileAddress, WIDE} from './photo-areas.ts';
import type {PhotoView} from './photo-tiles.ts';
import {keep} from './photo-tiles.ts';
import {prefetchPlan} from './prefetch-plan.ts';

/**
 * The first plan is short, as the map is still loading its own tiles; running counts requests at
 * once, warmed the addresses remembered.
 */
const LIMITS = {first: 6, later: 24, running: 3, warmed: 2048};
const AHEAD_MS = 320;
const SAME_ZOOM = 0.01;

/**
 * The type adds the connection hints, which some browsers do not offer; without them the network
 * counts as good enough.
 */
interface HintingNavigator {
  connection?: {effectiveType?: string; saveData?: boolean};
}

interface Options {
  view: PhotoView;
  /** From the camera's zoom to the tiles' level. */
  offset: number;
  has(tile: TileAddress): boolean;
}

export interface Prefetcher {
  /** The camera rests. */
  plan(): void;
  /** The camera moves. */
  follow(): void;
  stop(): void;
}

/** Brings tiles into the browser's cache before they are wanted; null where the network should be left alone. */
export function startPrefetch({view, offset, has}: Options): Prefetcher | null {
  const {effectiveType = '', saveData = false} = (navigator as HintingNavigator).connection ?? {};
  // The pattern matches both '2g' and 'slow-2g'.
  if (!navigator.onLine || saveData || /(^|-)2g$/.test(effectiveType) || typeof fetch !== 'function') return null;

  const running = new Map<string, AbortController>();
  const warmed = new Map<string, true>();
  let queue: string[] = [];
  let last: {at: number; zoom: number; center: LngLatLike} | null = null;
  // A plan was asked for while the page was hidden and is made when it shows again.
  let due = false;
  const listening = new AbortController();
  document.addEventListener(
    'visibilitychange',
    () => {
      if (!document.hidden && (last || due)) plan();
    },
    {signal: listening.signal},
  );

  function plan(): void {
    if (document.hidden) {
      due = true;
      return;
    }
    due = false;
    const zoom = view.level() - offset;
    const center = view.center();
    const tiles = prefetchPlan({
      zoom,
      bounds: view.bounds(),
      center,
      previous: last?.center ?? null,
      layers: [WIDE, DETAIL],
      offset,
      limit: last ? LIMITS.later : LIMITS.first,
    });
    // The centre is kept as plain numbers, for the next plan reads the hand's direction from the
    // difference.
    last = {at: performance.now(), zoom, center: {lng: center.lng, lat: center.lat}};
    // The old queue is dropped, not extended, so tiles the camera has left behind are no longer
    // fetched; requests already running go on.
    queue = tiles
      .filter(tile => !has(tile))
      .map(addressOf)
      .filter(address => !warmed.has(address) && !running.has(address));
    pump();
  }

  function pump(): void {
    // warm() enters its address in running before its first await, so this loop sees the count
    // rise and ends.
    while (running.size < LIMITS.running && !document.hidden) {
      const address = queue.shift();
      if (address === undefined) return;
      void warm(address);
    }
  }

  async function warm(address: string): Promise<void> {
    const request = new AbortController();
    running.set(address, request);
    try {
      const answer = await fetch(address, {priority: 'low', credentials: 'same-origin', signal: request.signal});
      // A refused answer is not remembered as warmed, so a later plan may ask again.
      if (!answer.ok) await answer.body?.cancel();
      else {
        // Read to its end, or the cache would not keep it; nothing of it stays here.
        await answer.body?.pipeTo(new WritableStream());
        keep(warmed, address, true, LIMITS.warmed);
      }
    } catch {
      // The map asks for it itself when it is wanted.
    }
    // Success, refusal and failure all free the place here, and the next address takes it.
    running.delete(address);
    if (!listening.signal.aborted) pump();
  }

  return {
    plan,
    follow() {
      if (!last || performance.now() - last.at <= AHEAD_MS) return;
      // Tiles planned in the middle of a zoom would be for a level soon left, so only a pan at an
      // unchanged zoom plans ahead.
      if (Math.abs(view.level() - offset - last.zoom) <= SAME_ZOOM) plan();
    },
    stop() {
      // This removes the visibility listener and also marks the end for warm(), so it comes before
      // the requests are aborted.
      listening.abort();
      for (const request of running.values()) request.abort();
    },
  };
}

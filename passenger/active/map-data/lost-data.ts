import type {GeoJSONSource, MapSourceDataEvent, VectorTileSource} from 'maplibre-gl';
import {steadyNow} from '../../../shared/steady-clock.ts';
import type {RendererMap} from '../types.ts';

const AGAIN = {first: 500, longest: 20_000}; // ms; each try waits twice as long as the one before
const SILENCE = {first: 20_000, longest: 160_000}; // ms without any tile after which those on their way are given up
const STUCK = 3000; // ms after which a tile that was on its way before the connection came back is given up

type TileManager = RendererMap['style']['tileManagers'][string];

export interface LostData {
  /** Something that the view needs did not come, and has not come since. */
  readonly missing: boolean;
  /** True while that is asked for whose last answer was of no use: no store may give the same one again. */
  readonly asking: boolean;
  /** The map is seen again: goes on with what waited for that. */
  wake(): void;
  /** There is a connection again: asks at once for everything that failed or got stuck without one. */
  reconnected(): void;
  /** Reads every tile again, while the old one stays to be seen. */
  refresh(): void;
  stop(): void;
}

/**
 * Asks again for whatever a map's sources could not get: the renderer itself gives up a tile, a tile description or a data
 * file at its first failure. Only what draws nothing is asked for, so the picture that stands stays.
 */
export function recoverLostData(map: RendererMap, canAsk: () => boolean): LostData {
  const started = new WeakMap<object, number>();
  let news = 0;
  let wait = AGAIN.first;
  let patience = SILENCE.first;
  let missing = false;
  let owed = false;
  let asking = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let due = Number.POSITIVE_INFINITY;

  map.on('error', noteFailure);
  map.on('sourcedataloading', noteRequest);
  map.on('sourcedata', noteArrival);
  lookIn(wait); // for what failed before

  return {
    get missing() {
      const used = sources(map).filter(([, tiles]) => tiles.used);
      if (used.some(([, tiles]) => tiles._sourceErrored || tilesOf(tiles).some(isLost))) missing = true;
      else if (used.every(([, tiles]) => tiles.loaded())) missing = false;
      return missing;
    },
    get asking() {
      return asking;
    },
    wake() {
      if (owed) look(Number.POSITIVE_INFINITY);
      lookIn(STUCK); // tiles can have come while the page slept, and are read first
    },
    reconnected() {
      wait = AGAIN.first;
      patience = SILENCE.first;
      look(STUCK);
    },
    refresh() {
      for (const [id, tiles] of sources(map)) {
        const there = tilesOf(tiles).filter(({state}) => state === 'loaded');
        const asked = there.map(({tileID: {canonical}}) => ({z: canonical.z, x: canonical.x, y: canonical.y}));
        if (tiles.getSource().type === 'vector') ask(() => map.refreshTiles(id, asked));
      }
    },
    stop() {
      clearTimeout(timer);
      map.off('error', noteFailure);
      map.off('sourcedataloading', noteRequest);
      map.off('sourcedata', noteArrival);
    },
  };

  function noteFailure(): void {
    lookIn(wait);
  }

  function noteRequest({tile}: MapSourceDataEvent): void {
    if (!tile) return;
    started.set(tile, steadyNow());
    lookIn(patience);
  }

  /**
   * On a slow line, or on a busy phone, one tile after the other takes its time. A tile that is only drawn anew, or that the
   * page makes itself, tells nothing of the line.
   */
  function noteArrival({tile, source}: MapSourceDataEvent): void {
    const asked = tile && started.get(tile);
    if (asked === undefined || source.type !== 'vector') return;
    started.delete(tile);
    news = steadyNow();
    if (news - asked < SILENCE.first) patience = SILENCE.first;
  }

  /** The earliest wish counts, by the clock of the timers, which stand still while the phone sleeps. */
  function lookIn(ms: number): void {
    const at = performance.now() + ms;
    if (at >= due) return;
    clearTimeout(timer);
    due = at;
    timer = setTimeout(() => look(patience), ms);
  }

  function look(longest: number): void {
    clearTimeout(timer);
    due = Number.POSITIVE_INFINITY;
    owed = !canAsk();
    if (owed) return;

    const overdue = steadyNow() - longest;
    let lost = false;
    let silent = false;
    let loading = false;
    for (const [id, tiles] of sources(map)) {
      const stuck = tilesOf(tiles).filter(
        tile => tile.state === 'loading' && Math.max(news, started.get(tile) ?? 0) <= overdue,
      );
      const gone = [...stuck, ...tilesOf(tiles).filter(isLost)];
      const unknown = tiles._sourceErrored;
      for (const {tileID} of gone) tiles._removeTile(tileID.key);
      if (unknown) ask(() => askForSource(map.getSource(id)));
      else if (gone.length > 0) {
        ask(() => tiles.update(tiles.projectedCamera, tiles.worldCoordinateHelper, tiles.terrain));
      }
      silent ||= stuck.length > 0;
      lost ||= unknown || gone.length > 0;
      loading ||= !tiles.loaded();
    }
    if (silent) patience = Math.min(2 * patience, SILENCE.longest);
    if (lost) {
      missing = true;
      lookIn(wait);
      wait = Math.min(2 * wait, AGAIN.longest);
    } else if (loading) lookIn(patience);
    else wait = AGAIN.first;
  }

  /** The renderer has put the question to `transformRequest` when this returns. */
  function ask(question: () => void): void {
    asking = true;
    try {
      question();
    } finally {
      asking = false;
    }
  }
}

/** Photographs have a care of their own. */
function sources(map: RendererMap): [id: string, tiles: TileManager][] {
  return Object.entries(map.style?.tileManagers ?? {}).filter(([, tiles]) =>
    ['vector', 'geojson'].includes(tiles.getSource().type),
  );
}

const tilesOf = (tiles: TileManager) => tiles._inViewTiles.getAllTiles();
const isLost = ({state}: {state: string}) => state === 'errored';

/** For the description of its tiles, or for its file. */
function askForSource(source: unknown): void {
  const {type, url} = source as VectorTileSource;
  if (type === 'vector') (source as VectorTileSource).setUrl(url);
  else {
    const {data} = (source as GeoJSONSource).serialize();
    if (typeof data === 'string') (source as GeoJSONSource).setData(data);
  }
}

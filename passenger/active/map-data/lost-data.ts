import type {GeoJSONSource, MapSourceDataEvent, VectorTileSource} from 'maplibre-gl';
import {steadyNow} from '../../../shared/steady-clock.ts';
import {isLineWeak} from '../../../shared/weak-line.ts';
import type {RendererMap} from '../types.ts';
import type {SlowAnswer} from './slow-answers.ts';

const AGAIN = {first: 500, longest: 20_000}; // ms; each try waits twice as long as the one before
const SILENCE = {first: 20_000, longest: 160_000}; // ms in which nothing moves, after which tiles on their way are given up
const STUCK = 3000; // ms in which what was on its way before a loss has to move on, once the connection is back
const QUEUED = 10_000; // ms for which an answer may wait behind larger ones on a weak line

type TileManager = RendererMap['style']['tileManagers'][string];
type Tile = ReturnType<TileManager['_inViewTiles']['getAllTiles']>[number];

export interface LostData {
  /** Something that the view needs did not come, and has not come since. */
  readonly missing: boolean;
  /** True while that is asked for whose last answer was of no use: no store may give the same one again. */
  readonly asking: boolean;
  /** The map is seen again: goes on with what waited for that. */
  wake(): void;
  /**
   * There is a connection again: asks at once for everything that failed without one. A loss can also have cut off what was
   * on its way, without a word: unless that moves on it is asked for again, too.
   */
  reconnected(afterLoss?: boolean): void;
  /** Bytes of an answer came that takes its time. Where nobody tells of that, only whole tiles say that the line moves. */
  moved(answer: SlowAnswer): void;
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
  const slow = new Map<string, {asked: number; moved: number}>();
  let news = 0;
  let back = 0; // when a lost connection came back, until something from before moves on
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
      if (owed) look({onlyFailed: true});
      lookIn(STUCK); // tiles can have come while the page slept, and are read first
    },
    reconnected(afterLoss = true) {
      wait = AGAIN.first;
      patience = SILENCE.first;
      if (afterLoss && steadyNow() - back >= STUCK) back = steadyNow(); // several signs tell of one return
      look({onlyFailed: true});
      lookIn(STUCK);
    },
    moved({address, asked}) {
      slow.set(address, {asked, moved: steadyNow()});
      survived(asked);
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
    survived(asked);
  }

  /** Requests share their connections: where one from before a loss moves on, the others only wait their turn. */
  function survived(asked: number): void {
    if (asked < back) back = 0;
  }

  /** The earliest wish counts, by the clock of the timers, which stand still while the phone sleeps. */
  function lookIn(ms: number): void {
    const at = performance.now() + ms;
    if (at >= due) return;
    clearTimeout(timer);
    due = at;
    timer = setTimeout(look, ms);
  }

  function look({onlyFailed = false} = {}): void {
    clearTimeout(timer);
    due = Number.POSITIVE_INFINITY;
    owed = !canAsk();
    if (owed) return;

    const now = steadyNow();
    let lost = false;
    let silent = false;
    let loading = false;
    for (const [id, tiles] of sources(map)) {
      const unknown = tiles._sourceErrored;
      const failed = tilesOf(tiles).filter(isLost);
      const stuck = onlyFailed ? [] : tilesOf(tiles).filter(tile => tile.state === 'loading' && isStuck(tiles, tile));
      if (unknown) {
        for (const tile of [...failed, ...stuck]) tiles._removeTile(tile.tileID.key);
        ask(() => askForSource(map.getSource(id)));
      } else {
        if (failed.length > 0) ask(() => askForTiles(tiles, failed));
        if (stuck.length > 0) askForTiles(tiles, stuck); // what the browser has kept of them is good
      }
      silent ||= stuck.length > 0;
      lost ||= unknown || failed.length + stuck.length > 0;
      loading ||= !tiles.loaded();
    }
    if (!onlyFailed && now - back < QUEUED) lookIn(back + (now - back < STUCK ? STUCK : QUEUED) - now);
    if (silent) patience = Math.min(2 * patience, SILENCE.longest);
    if (lost) {
      missing = true;
      lookIn(wait);
      wait = Math.min(2 * wait, AGAIN.longest);
    } else if (loading) lookIn(patience);
    else {
      wait = AGAIN.first;
      slow.clear();
    }

    function isStuck(tiles: TileManager, tile: Tile): boolean {
      const asked = started.get(tile) ?? 0;
      const address = slow.size > 0 ? addressOf(tiles, tile) : '';
      const own = slow.get(address)?.moved ?? 0;
      const last = Math.max(asked, own);
      if (last < back && now - back >= STUCK && (now - asked >= QUEUED || !isLineWeak())) return true;
      // A server may send one answer after the other: then those that were asked for before come first.
      const ahead = [...slow.values()].filter(other => other.asked < asked).map(({moved}) => moved);
      return Math.max(last, news, ...ahead) <= now - patience;
    }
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

function askForTiles(tiles: TileManager, gone: Tile[]): void {
  for (const {tileID} of gone) tiles._removeTile(tileID.key);
  tiles.update(tiles.projectedCamera, tiles.worldCoordinateHelper, tiles.terrain);
}

/** The one that the renderer's worker asks for; what is closer than the source's last zoom is cut out of a tile of that. */
function addressOf(tiles: TileManager, {tileID}: Tile): string {
  const {tiles: addresses, maxzoom, scheme, map} = tiles.getSource() as VectorTileSource;
  if (!addresses) return '';
  const {canonical} = tileID.scaledTo(Math.min(tileID.canonical.z, maxzoom));
  return new URL(canonical.url(addresses, map.getPixelRatio(), scheme), document.baseURI).href;
}

/** For the description of its tiles, or for its file. */
function askForSource(source: unknown): void {
  const {type, url} = source as VectorTileSource;
  if (type === 'vector') (source as VectorTileSource).setUrl(url);
  else {
    const {data} = (source as GeoJSONSource).serialize();
    if (typeof data === 'string') (source as GeoJSONSource).setData(data);
  }
}

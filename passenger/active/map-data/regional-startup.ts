import type {
  LayerSpecification,
  MapSourceDataEvent,
  RequestParameters,
  StyleSpecification,
  VectorTileSource,
} from 'maplibre-gl';
import {regionalRoadPaint} from '../style/regional-road-paint.ts';
import type {RendererMap} from '../types.ts';

/*
 * A cold start at street zoom would wait for many small tiles and paint the city in squares. The first frame is drawn
 * from the coarser tiles of the same revision instead; the detail takes over once it covers the whole view.
 */

const DETAIL = 'building-details';
const OVERVIEW = 'regional-startup';
/** The overview's streets on their own: what belongs to them is worked out anew for each zoom, their houses never are. */
const OVERVIEW_STREETS = 'regional-streets';
const OVERVIEW_ZOOM = 13;
const DETAIL_ZOOM = 14;
const MOST_TILES = 256;

const RETRY_MS = 500;
const PARENT_START_MS = 48;
const PARENT_MISSING_MS = 300;
const CURTAIN_MS = 1800;

const STREETS = ['roads', 'roads-edge', 'roads-tunnel', 'roads-bridge', 'roads-bridge-edge', 'paths', 'paths-bridge'];
const BUILDINGS = ['building-flat', 'building-contact', 'buildings-3d'];

const OPACITY: Partial<Record<string, string>> = {
  line: 'line-layer-opacity',
  fill: 'fill-layer-opacity',
  'fill-extrusion': 'fill-extrusion-opacity',
};

/** The oldest entry makes room. */
function remember<Key, Value>(entries: Map<Key, Value>, key: Key, value: Value): void {
  entries.delete(key);
  entries.set(key, value);
  if (entries.size <= MOST_TILES) return;
  for (const oldest of entries.keys()) {
    entries.delete(oldest);
    return;
  }
}

// ── Order of requests ────────────────────────────────────────────────────────────────────────────────────────────

interface WaitingParent {
  released: Promise<void>;
  release(): void;
  timer: ReturnType<typeof setTimeout>;
  requested: boolean;
}

export interface TilePriority {
  request(url: string, kind?: string): RequestParameters | Promise<RequestParameters> | undefined;
  accept(event: Partial<MapSourceDataEvent>): void;
  destroy(): void;
}

/** Gives each coarse tile a head start over the four fine ones inside it. */
export function regionalTilePriority(tilejson: string, base: string = document.baseURI): TilePriority {
  const folder = new URL('.', new URL(tilejson, base)).href;
  const waiting = new Map<string, WaitingParent>();
  const released = new Map<string, true>();

  function open(key: string, requested: boolean): WaitingParent {
    let release = () => {};
    const parent: WaitingParent = {
      released: new Promise(resolve => {
        release = resolve;
      }),
      release: () => release(),
      timer: setTimeout(() => settle(key), requested ? PARENT_START_MS : PARENT_MISSING_MS),
      requested,
    };
    waiting.set(key, parent);
    return parent;
  }

  function settle(key: string): void {
    const parent = waiting.get(key);
    if (!parent) return;
    clearTimeout(parent.timer);
    waiting.delete(key);
    remember(released, key, true); // later children pass at once
    parent.release();
  }

  return {
    request(url, kind) {
      if (kind !== 'Tile') return undefined;
      const address = new URL(url, base).href;
      if (!address.startsWith(folder)) return undefined;
      const [, z, column, row] = /^(13|14)\/(\d+)\/(\d+)\.pbf(?:\?|$)/.exec(address.slice(folder.length)) ?? [];
      if (!z) return undefined;
      const [x, y] = [Number(column), Number(row)];
      if (z === '13') {
        const key = `${x}/${y}`;
        if (released.has(key)) return undefined;
        const parent = waiting.get(key);
        if (!parent) open(key, true);
        else if (!parent.requested) {
          parent.requested = true;
          clearTimeout(parent.timer);
          parent.timer = setTimeout(() => settle(key), PARENT_START_MS);
        }
        return undefined;
      }
      const key = `${x >> 1}/${y >> 1}`;
      if (released.has(key)) return undefined;
      const parent = waiting.get(key) ?? open(key, false);
      return parent.released.then(() => ({url}));
    },

    accept({sourceId, tile, coord}) {
      const canonical = (coord ?? tile?.tileID)?.canonical;
      if (sourceId !== OVERVIEW || canonical?.z !== OVERVIEW_ZOOM) return;
      if (tile?.state === 'loaded' || tile?.state === 'errored') settle(`${canonical.x}/${canonical.y}`);
    },

    destroy() {
      for (const key of [...waiting.keys()]) settle(key);
      released.clear();
    },
  };
}

// ── The style ────────────────────────────────────────────────────────────────────────────────────────────────────

/** Lets the streets draw from the coarse tiles, and the buildings from whichever of the two covers the view. */
export function addRegionalStartupCoverage(
  style: StyleSpecification,
  {detailed = false, themeWeight = 0, operationalDriver = false} = {},
): void {
  const source = style.sources[DETAIL];
  if (source?.type !== 'vector') return;
  for (const id of [OVERVIEW, OVERVIEW_STREETS]) style.sources[id] = {...source, maxzoom: OVERVIEW_ZOOM};
  // A driver's streets are at full strength at any distance.
  const paints = operationalDriver ? regionalRoadPaint(themeWeight, operationalDriver) : {};

  style.layers = style.layers.flatMap(given => {
    const paint = paints[given.id];
    const layer = (paint ? {...given, paint: {...given.paint, ...paint}} : given) as LayerSpecification;
    if (!('source' in layer) || layer.source !== DETAIL) return layer;
    if (STREETS.includes(layer.id)) return {...layer, source: OVERVIEW_STREETS} as LayerSpecification;
    if (!BUILDINGS.includes(layer.id)) return layer;

    const opacity = OPACITY[layer.type] ?? '';
    const shown = (amount: number) => ({
      ...layer.paint,
      [opacity]: amount,
      [`${opacity}-transition`]: {duration: 0, delay: 0}, // the sources change places within one frame
    });
    const minzoom = Math.max(layer.minzoom ?? 0, OVERVIEW_ZOOM);
    const backing = {...layer, id: `${layer.id}-startup`, source: OVERVIEW, minzoom, paint: shown(detailed ? 0 : 1)};
    return [backing, {...layer, paint: shown(detailed ? 1 : 0)}] as LayerSpecification[];
  });
}

/** How many zoom levels closer a tile may have been read to stand in for one that is on its way. */
const STANDS_IN = 7;

/** Houses stay as they are at any zoom, so closer ones reuse their tiles as they were read. */
export function configureRegionalTileReuse(map: RendererMap): void {
  // The renderer's own limit leaves bare ground after a quick way out.
  const tiles = map.style?.tileManagers[DETAIL]?.constructor as {maxOverzooming?: number} | undefined;
  if (tiles?.maxOverzooming) tiles.maxOverzooming = STANDS_IN;
  for (const id of [DETAIL, OVERVIEW]) {
    const source = map.getSource(id) as VectorTileSource | undefined;
    if (source?.type === 'vector') source.reparseOverscaled = false;
  }
}

// ── The first frame ──────────────────────────────────────────────────────────────────────────────────────────────

export interface FirstFrameCurtain {
  readonly waiting: boolean;
  open(reason: string): void;
  destroy(): void;
}

/** Keeps the canvas unseen until its first complete frame, so that no lone street flashes up. */
export function regionalFirstFrame(
  map: RendererMap,
  {bounds, onOpen}: {bounds?: readonly number[] | undefined; onOpen: (reason: string) => void},
): FirstFrameCurtain | null {
  const canvas = map.getCanvasContainer?.();
  if (!canvas || !map.coveringTiles || isOutside()) return null;
  const before = canvas.style.opacity;
  const timer = setTimeout(() => open('timeout'), CURTAIN_MS);
  let waiting = true;
  canvas.style.opacity = '0';
  map.on('move', leave);

  return {
    get waiting() {
      return waiting;
    },
    open,
    destroy: () => void lift(),
  };

  function isOutside(): boolean {
    const {lng, lat} = map.getCenter();
    const [west, south, east, north] = bounds?.length === 4 ? bounds : [];
    const inside =
      west === undefined || south === undefined || east === undefined || north === undefined
        ? true
        : lng >= west && lng <= east && lat >= south && lat <= north;
    return map.getZoom() < OVERVIEW_ZOOM || !inside;
  }

  function leave(): void {
    if (isOutside()) open('outside');
  }

  function lift(): boolean {
    if (!waiting || !canvas) return false;
    waiting = false;
    clearTimeout(timer);
    map.off('move', leave);
    canvas.style.opacity = before;
    return true;
  }

  function open(reason: string): void {
    if (lift()) onOpen(reason);
  }
}

// ── The hand-over ────────────────────────────────────────────────────────────────────────────────────────────────

export interface RegionalCoverage {
  /** The buildings draw from the fine tiles. */
  readonly detailed: boolean;
  destroy(): void;
}

interface HandoffOptions {
  initialDetailed: boolean;
  /** One of the two sources covers the view for the first time, and that frame is drawn. */
  onCoverage?: () => void;
  onDetail?: (detailed: boolean) => void;
  onFirstFrame?: () => void;
  canRetry?: () => boolean;
}

interface TileId {
  wrap?: number;
  canonical?: {z: number; x: number; y: number};
}

function tileKey(id: TileId | undefined): string | null {
  const {z, x, y} = id?.canonical ?? {};
  return [z, x, y].every(Number.isInteger) ? [id?.wrap ?? 0, z, x, y].join('/') : null;
}

/** Watches which tiles are there and switches the buildings only when the other source covers the whole view. */
export function handoffRegionalStartup(map: RendererMap, options: HandoffOptions): RegionalCoverage {
  const {onCoverage, onDetail, onFirstFrame, canRetry = () => true} = options;
  /** Fine tiles that the service did not have, and whether it was asked once more. */
  const failed = new Map<string, boolean>();
  const frames = new Set<() => void>();
  let detailed = options.initialDetailed;
  let due = false;
  let coverageReported = false;
  let firstFrame: 'owed' | 'coming' | 'delivered' = onFirstFrame ? 'owed' : 'delivered';
  let retryTimer: ReturnType<typeof setTimeout> | undefined;

  const listeners = {
    sourcedata: arrived,
    move: moved,
    moveend: cameToRest,
    resize: resized,
    render: drawn,
  };
  for (const [name, listener] of Object.entries(listeners)) map.on(name as 'move', listener as () => void);

  return {
    get detailed() {
      return detailed;
    },
    destroy() {
      for (const [name, listener] of Object.entries(listeners)) map.off(name as 'move', listener as () => void);
      for (const frame of frames) map.off('render', frame);
      frames.clear();
      clearTimeout(retryTimer);
      failed.clear();
    },
  };

  function arrived({sourceId, tile, coord}: MapSourceDataEvent): void {
    if (!sourceId || ![DETAIL, OVERVIEW, OVERVIEW_STREETS].includes(sourceId)) return;
    const id: TileId | undefined = coord ?? tile?.tileID;
    const key = tileKey(id);
    if (!key) return;
    if (tile?.state === 'loaded' && tile.latestFeatureIndex) {
      if (sourceId === DETAIL) failed.delete(key);
      evaluateNext();
    } else if (tile?.state === 'loaded' && sourceId === DETAIL && id?.canonical?.z === DETAIL_ZOOM) {
      if (failed.has(key)) return;
      remember(failed, key, false);
      scheduleRetry();
    }
  }

  function scheduleRetry(): void {
    if (retryTimer !== undefined || !map.refreshTiles || ![...failed.values()].includes(false)) return;
    retryTimer = setTimeout(() => {
      retryTimer = undefined;
      if (!canRetry() || map.isMoving() || map.getZoom() < OVERVIEW_ZOOM) return;
      const again = covering(DETAIL).filter(id => failed.get(tileKey(id) ?? '') === false);
      for (const id of again) failed.set(tileKey(id) ?? '', true);
      const tiles = again.flatMap(({canonical}) =>
        canonical ? [{z: canonical.z, x: canonical.x, y: canonical.y}] : [],
      );
      if (tiles.length > 0) map.refreshTiles(DETAIL, tiles);
    }, RETRY_MS);
  }

  /** The tiles that the renderer would draw for this view. */
  function covering(id: string): TileId[] {
    const source = map.getSource(id) as VectorTileSource | undefined;
    if (!source || !map.coveringTiles) return [];
    const {tileSize = 512, minzoom, maxzoom} = source;
    const wanted = {tileSize, minzoom, maxzoom, reparseOverscaled: false};
    return map.coveringTiles(wanted).filter(tile => !source.hasTile || source.hasTile(tile));
  }

  /**
   * The share of the view's tiles that are on the screen, if only as they were read for another zoom. The renderer alone
   * knows: it drops tiles without a word, and an answer without content would hide the coarse tile below it.
   */
  function cover(id: string): number {
    const tiles = map.style?.tileManagers[id];
    const drawn = tiles?.getVisibleCoordinates().filter(tile => tiles.getTile(tile)?.latestFeatureIndex) ?? [];
    if (drawn.length === 0) return 0;
    const there = new Set(drawn.map(tileKey));
    const wanted = covering(id);
    return wanted.length > 0 ? wanted.filter(tile => there.has(tileKey(tile))).length / wanted.length : 0;
  }

  function evaluateNext(): void {
    due = true;
    map.triggerRepaint();
  }

  function evaluate(): void {
    due = false;
    if (map.getZoom() < OVERVIEW_ZOOM) {
      change(true);
      return;
    }
    const detail = cover(DETAIL);
    const overview = detail < 1 || firstFrame === 'owed' ? cover(OVERVIEW) : 0;
    // Where neither covers the view, as after a jump, the fuller one hides fewer houses.
    if (detail === 1 || detail > overview) change(true);
    else if (overview > detail) change(false);
    const covered = detail === 1 || overview === 1;
    due = !covered; // a tile may come back without a word

    if (firstFrame === 'owed' && overview === 1 && cover(OVERVIEW_STREETS) === 1) {
      firstFrame = 'coming';
      afterFrame(() => {
        const complete = [OVERVIEW, OVERVIEW_STREETS, ...(detailed ? [DETAIL] : [])].every(id => cover(id) === 1);
        firstFrame = complete ? 'delivered' : 'owed';
        if (complete) onFirstFrame?.();
      });
    }
    if (!coverageReported && covered) {
      coverageReported = true;
      afterFrame(() => onCoverage?.());
    }
  }

  function afterFrame(then: () => void): void {
    const frame = () => {
      frames.delete(frame);
      then();
    };
    frames.add(frame);
    map.once('render', frame);
    map.triggerRepaint();
  }

  function change(next: boolean): void {
    if (next === detailed) return;
    detailed = next;
    for (const id of BUILDINGS) {
      show(id, next);
      show(`${id}-startup`, !next);
      show(`override-${id}`, next);
    }
    onDetail?.(next);
  }

  function show(id: string, visible: boolean): void {
    const layer = map.getLayer(id);
    const opacity = OPACITY[layer?.type ?? ''];
    if (opacity) map.setPaintProperty(id, opacity as 'line-opacity', visible ? 1 : 0);
  }

  function moved(): void {
    if (detailed || map.getZoom() < OVERVIEW_ZOOM) evaluate();
    else due = true;
  }

  function cameToRest(): void {
    if (due) evaluate();
    scheduleRetry();
  }

  function resized(): void {
    moved();
    scheduleRetry();
  }

  function drawn(): void {
    if (due) evaluate();
  }
}

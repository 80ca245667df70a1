import {whenOnlineAgain} from '../map-scene/page-signals.ts';
import type {FlatMap, RendererMap} from '../types.ts';
import {addToFlatMap} from './flat-photographs.ts';
import type {LngLatLike} from './photo-areas.ts';
import {type FailedTile, PhotoTiles, type PhotoView} from './photo-tiles.ts';
import {photoTileSize} from './prefetch-plan.ts';
import {startPrefetch} from './prefetcher.ts';
import {addToRenderer} from './renderer-photographs.ts';

const VIEW_CLASS = 'ostrel-satellite-view';
const REST_MS = 450; // the flat map has no moment of its own at which everything is drawn

interface SatelliteOptions {
  /** One of the two. */
  map: RendererMap | null;
  flatMap: FlatMap | null;
  /** Takes everything off again. */
  signal: AbortSignal;
  /** What kind of picture lies under the middle of the view. */
  onCoverage(label: string): void;
}

/** What the two maps share of one attachment. */
export interface Attachment {
  device: PhotoDevice;
  /** Logical pixels of a tile on the renderer. */
  tileSize: number;
  /** From the flat map's zoom to the tiles' level. */
  tileOffset: number;
  /** Steps run in reverse order, each whatever became of the others. */
  onRemoval(step: () => void): void;
}

interface PhotoDevice {
  online: boolean;
  reduced: boolean;
  saveData: boolean;
  ratio: number;
}

/** As much as both maps have under one name. */
interface AnyMap {
  getZoom(): number;
  getCenter(): LngLatLike;
  getBounds(): {getWest(): number; getSouth(): number; getEast(): number; getNorth(): number};
  getContainer(): HTMLElement;
  on(name: 'move' | 'moveend', listener: () => void): unknown;
  off(name: 'move' | 'moveend', listener: () => void): unknown;
}

/** Lays aerial photographs beneath the names and the route of either map until the signal ends it. */
export function attachSatellite({map, flatMap, signal, onCoverage}: SatelliteOptions): void {
  const shown = (map ?? flatMap) as AnyMap | null;
  if (signal.aborted || !shown) return;

  const steps: (() => void)[] = [];
  const onRemoval = (step: () => void) => void steps.push(step);
  const remove = () => {
    for (const step of steps.splice(0).reverse()) {
      try {
        step();
      } catch {
        // A lost graphics context has taken the renderer's style already.
      }
    }
  };
  signal.addEventListener('abort', remove, {once: true});

  try {
    const device = readDevice();
    const sharp = device.ratio >= 1.5 && !device.saveData;
    const tileSize = photoTileSize(device.ratio, device.saveData);
    const tileOffset = sharp ? 0 : -1;
    const offset = map ? Math.log2(512 / tileSize) : tileOffset + 1;
    const view: PhotoView = {
      level: () => shown.getZoom() - (map ? 0 : 1) + offset, // the flat map counts one more for the same scale
      center: () => shown.getCenter(),
      bounds() {
        const bounds = shown.getBounds();
        return [bounds.getWest(), bounds.getSouth(), bounds.getEast(), bounds.getNorth()];
      },
    };
    const reload = (failed: FailedTile[]) => loadAgain(map, failed);
    const tiles = new PhotoTiles({view, onCoverage, reload});

    if (map) limitZoom(map, sharp ? 18.5 : 19, onRemoval);
    else if (flatMap) limitFlatZoom(flatMap, onRemoval);
    const container = shown.getContainer();
    container.classList.add(VIEW_CLASS);
    onRemoval(() => container.classList.remove(VIEW_CLASS));

    const attachment: Attachment = {device, tileSize, tileOffset, onRemoval};
    const ask = map ? addToRenderer(map, tiles, attachment) : flatMap && addToFlatMap(flatMap, tiles, attachment);
    const connected = () => {
      ask?.();
      if (!tiles.online) prefetch(shown, map, {view, offset, tiles, onRemoval});
      tiles.reconnected();
    };
    if (device.online) connected();
    const update = () => tiles.updateCoverage();
    shown.on('moveend', update);
    onRemoval(() => void shown.off('moveend', update));
    update();
    onRemoval(() => tiles.stop());
    whenOnlineAgain(connected, signal);
  } catch (failure) {
    remove();
    throw failure;
  }
}

function readDevice(): PhotoDevice {
  const {connection} = navigator as {connection?: {saveData?: boolean}};
  return {
    online: navigator.onLine !== false,
    reduced: matchMedia('(prefers-reduced-motion: reduce)').matches,
    saveData: connection?.saveData === true,
    ratio: devicePixelRatio || 1,
  };
}

function limitZoom(map: RendererMap, most: number, onRemoval: Attachment['onRemoval']): void {
  const before = map.getMaxZoom();
  map.setMaxZoom(Math.min(before, most));
  onRemoval(() => void map.setMaxZoom(before));
}

function limitFlatZoom(map: FlatMap, onRemoval: Attachment['onRemoval']): void {
  const before = map.options.maxZoom;
  map.setMaxZoom(Math.min(map.getMaxZoom(), 20));
  onRemoval(() => void map.setMaxZoom(before as number)); // none leaves the limit to the map's layers
}

function loadAgain(map: RendererMap | null, failed: FailedTile[]): void {
  const bySource = new Map<string, FailedTile['tile'][]>();
  for (const {tile, from} of failed) {
    if (typeof from === 'string') bySource.set(from, [...(bySource.get(from) ?? []), tile]);
    else if (from.isConnected) from.src = String(from.src);
  }
  for (const [source, tiles] of bySource) if (map?.getSource(source)) map.refreshTiles(source, tiles);
}

interface PrefetchOptions {
  view: PhotoView;
  offset: number;
  tiles: PhotoTiles;
  onRemoval: Attachment['onRemoval'];
}

/** Plans when the map has come to rest, and again along a drag that goes on. */
function prefetch(shown: AnyMap, map: RendererMap | null, {view, offset, tiles, onRemoval}: PrefetchOptions): void {
  const prefetcher = startPrefetch({view, offset, has: tile => tiles.has(tile)});
  if (!prefetcher) return;
  let resting: ReturnType<typeof setTimeout> | undefined;
  const rested = () => {
    if (map) {
      map.off('idle', prefetcher.plan);
      map.once('idle', prefetcher.plan);
      return;
    }
    clearTimeout(resting);
    resting = setTimeout(prefetcher.plan, REST_MS);
  };
  if (map) rested();
  shown.on('moveend', rested);
  shown.on('move', prefetcher.follow);
  onRemoval(() => {
    clearTimeout(resting);
    shown.off('moveend', rested);
    shown.off('move', prefetcher.follow);
    map?.off('idle', prefetcher.plan);
    prefetcher.stop();
  });
}

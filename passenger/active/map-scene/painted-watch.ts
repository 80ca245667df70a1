import type {MapSourceDataEvent} from 'maplibre-gl';
import {isLineWeak} from '../../../shared/weak-line.ts';
import type {RendererMap} from '../types.ts';
import type {MapScene} from './map-scene.ts';

const NO_CITY_MS = 12_000;
const ALONE_MS = 30_000; // in which a weak line brings the first tile, if there is one
const DEGRADED_MS = 2500;
const GESTURE_MS = 250;

/** Some map of the page has had its city; the next one finds most of it in the browser's store. */
let cityCame = false;

export interface PaintedWatch {
  /** Reports the map as ready as soon as the city can be seen; answers whether it can. */
  publish(allowFullQuery?: boolean): boolean;
  /** The connection is back: a city that did not come has its time anew. */
  reconnected(): void;
  stop(): void;
}

/**
 * Tells when the city can be seen, and when it no longer can. The map never waits for its full load: a slow tile must
 * not keep a usable city from the passenger, and lost ones are no news while streets or houses are painted.
 */
export function watchPainted(scene: MapScene, map: RendererMap, isCurrent: () => boolean): PaintedWatch {
  const {options, geography, gestures, regional, rendering, data} = scene;
  geography.statusReady = false;
  let probing = false;
  let degraded: ReturnType<typeof setTimeout> | undefined;
  let overdue = false;
  let silence = setTimeout(reportSilence, NO_CITY_MS);
  geography.awaited = !cityCame && scene.passenger && !scene.driver && isLineWeak();
  const alone = setTimeout(goOn, ALONE_MS);

  map.on('sourcedata', probe);
  map.on('error', noteError);
  map.on('idle', rest);
  return {
    publish,
    reconnected() {
      if (!overdue || !isCurrent()) return;
      overdue = false;
      options.onStatus('error', '');
      silence = setTimeout(reportSilence, NO_CITY_MS);
    },
    stop() {
      clearTimeout(silence);
      clearTimeout(alone);
      overdue = false;
      stopCheck();
    },
  };

  /** The line is free for what the map can do without. */
  function goOn(): void {
    clearTimeout(alone);
    if (!geography.awaited || !isCurrent()) return;
    geography.awaited = false;
    scene.model.goOn();
    scene.layers.askAgain();
  }

  function reportSilence(): void {
    if (!isCurrent() || publish(true)) return;
    overdue = true;
    options.onStatus('error', 'Картата не отговаря. Опитай отново.');
  }

  function publish(allowFullQuery = false): boolean {
    if (!isCurrent() || !scene.hasGeography(allowFullQuery)) return false;
    clearTimeout(silence);
    overdue = false;
    if (geography.statusReady) return true;
    geography.statusReady = true;
    options.onStatus('ready', '');
    if (isCurrent()) scene.readyShown();
    return true;
  }

  /** One cheap look for each batch of tiles, until the city is there. */
  function probe(event: MapSourceDataEvent): void {
    regional.priority?.accept(event);
    if (!(event.coord ?? event.tile)) return;
    if (map.getSource(event.sourceId)?.type === 'vector') {
      cityCame = true;
      goOn();
    }
    if (geography.statusReady || probing || !isCurrent()) return;
    probing = true;
    map.once('render', () => {
      probing = false;
      publish();
    });
  }

  function rest(): void {
    if (!isCurrent()) return;
    if (!data.missing) stopCheck(); // the renderer rests also where it has given up
    rendering.scheduleRasterRestore();
    if (!gestures.mapGestureActive) publish(true);
    if (scene.loaded) geography.noteFirstIdle('idle');
  }

  function noteError(event: unknown): void {
    const {error, ...about} = event as {error?: unknown} & Partial<MapSourceDataEvent>;
    if (!isCurrent() || about.sourceId?.startsWith('satellite-')) return;
    regional.priority?.accept(about);
    console.warn('Mobility map:', error);
    degraded ??= setTimeout(check, DEGRADED_MS);
  }

  function check(): void {
    degraded = undefined;
    if (!isCurrent() || !scene.loaded) return;
    if (gestures.mapGestureActive) {
      degraded = setTimeout(check, GESTURE_MS);
      return;
    }
    if (!geography.hasBaseLayers(map)) return;
    if (geography.paintedGeography(map)) return;
    geography.statusReady = false; // the next painted frame says ready again
    geography.geographyAvailable = false;
    geography.noteFirstIdle('degraded');
    options.onStatus('degraded', 'Някои картови данни липсват');
  }

  function stopCheck(): void {
    clearTimeout(degraded);
    degraded = undefined;
  }
}

/*
 * Copies the map behind the drawer onto small canvases in the drawer's glass. setScene hands over
 * the map's scene; changes of size, theme, visibility, wishes or tiles then end in schedule, which
 * asks for one frame of prepare. That waits for the next render of a map with a renderer's canvas,
 * or reads the tiles of a flat map at once, and passes the picture to draw. The fields frame and
 * stopListening hold a pending copy, which withdraw cancels; flat and stopTheme hold what is
 * watched between copies, which stopWatching ends.
 */
import type {FlatMap, MobilitySceneProxy, RendererMap} from '../../shared/mobility-map/contract.ts';
import {drawSample, type Picture, sampleGrid} from './map-sample.ts';

const REPAINTED = 650; // ms after a change of theme
const TILES_REST = 80; // ms after the last tile
const LENS = 'url("#menu-map-diffusion") saturate(1.13)';

type Stop = () => void;

const PLAIN = ['(prefers-reduced-transparency: reduce)', '(prefers-contrast: more)', '(forced-colors: active)'];
const PLAIN_IOS = ['data-ios-reduced-transparency', 'data-ios-increased-contrast'];

/** The passenger wants plain surfaces: no glass, and none of its pictures. */
export const wantsPlain = () =>
  PLAIN.some(query => matchMedia(query).matches) ||
  PLAIN_IOS.some(name => document.documentElement.getAttribute(name) === 'true');

/**
 * The picture of the city in the account drawer. It is copied from the map that lies behind, out of a frame that the map
 * draws anyway, and only when something has changed: there is no second map and no loop.
 */
export function createMenuGlass(screen: HTMLElement, panel: HTMLElement, glass: HTMLElement) {
  let scene: MobilitySceneProxy | null = null;
  // 0 means that no frame is pending; prepare resets it first thing, so the checks for a waiting
  // copy stay true.
  let frame = 0;
  let stopListening: Stop | null = null;
  let stopTheme: Stop | null = null;
  let flat: {map: FlatMap; stop: Stop} | null = null;

  const isShown = () => screen.classList.contains('visible');
  const canvases = [...glass.querySelectorAll('canvas')];
  const sizes = new ResizeObserver(() => {
    // A ResizeObserver also reports once when it starts to observe. A copy that already waits will
    // read the new size itself, so it is not cancelled and begun again.
    if (!frame && !stopListening) schedule();
  });
  const wishes = new MutationObserver(schedule);

  function withdraw(): void {
    cancelAnimationFrame(frame);
    frame = 0;
    stopListening?.();
    stopListening = null;
  }

  function stopWatching(): void {
    stopTheme?.();
    stopTheme = null;
    flat?.stop();
    flat = null;
  }

  function schedule(): void {
    // Whatever was pending is dropped first, so several changes in a row leave a single copy
    // waiting.
    withdraw();
    if (document.hidden) stopWatching();
    else if (scene) frame = requestAnimationFrame(prepare);
  }

  function clear(): void {
    for (const mark of ['data-map-glass', 'data-glass-tone', 'data-glass-blend']) screen.removeAttribute(mark);
    glass.hidden = true;
    // A width and height of 0 let the bitmap go; drawSample sets the size again at the next copy.
    for (const canvas of canvases) canvas.width = canvas.height = 0;
  }

  function prepare(): void {
    frame = 0;
    if (!scene || !isShown()) return;
    if (wantsPlain()) {
      stopWatching();
      clear();
      return;
    }
    const map = scene.getMap();
    if (map?.getCanvas()) {
      // The scene can have moved from the flat map to the rendered one, whose copies do not depend
      // on tile events.
      flat?.stop();
      flat = null;
      copyNextFrame(map);
      return;
    }
    const flatMap = scene.getFlatMap() ?? null;
    followTiles(flatMap);
    const picture = flatMap && tilesOf(flatMap);
    if (picture && picture.images.length > 0) draw(picture);
    else clear();
  }

  /** The renderer's canvas is empty outside of its own frame. */
  function copyNextFrame(map: RendererMap): void {
    const drawn = () => {
      // The map has already removed a once listener when it calls it, so there is nothing left to
      // take off.
      stopListening = null;
      draw({images: [map.getCanvas()], viewport: map.getContainer()});
    };
    // Registered before the repaint is requested, so that its render event cannot be missed.
    map.once('render', drawn);
    stopListening = () => map.off('render', drawn);
    map.triggerRepaint();
  }

  function followTiles(map: FlatMap | null): void {
    // A repeated copy of the same map keeps its listener and any timer that is running.
    if (flat?.map === map) return;
    flat?.stop();
    flat = null;
    if (!map) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const loaded = () => {
      clearTimeout(timer);
      // Each tile restarts the wait: tiles at 0 and 60 ms give one copy at 140 ms.
      timer = setTimeout(schedule, TILES_REST);
    };
    map.on('basemapstatus', loaded);
    const stop = () => {
      clearTimeout(timer);
      map.off('basemapstatus', loaded);
    };
    flat = {map, stop};
  }

  function draw(picture: Picture): void {
    // Checked again because the render event comes later than prepare, and the drawer may have
    // closed in between.
    if (!scene || !isShown()) return;
    const {offsetLeft: left, offsetTop: top, offsetWidth: width, offsetHeight: height} = panel;
    if (width === 0 || height === 0) return;

    const tone = document.documentElement.dataset['theme'] === 'light' ? 'light' : 'dark';
    const canvas = glass.querySelector<HTMLCanvasElement>(`[data-map-tone="${tone}"] > canvas`);
    const ground = getComputedStyle(screen).getPropertyValue(`--map-ground-${tone}`).trim();
    if (!canvas || !drawSample(canvas, panel, ground, picture)) {
      clear();
      return;
    }
    // Graded pictures need their colours and the lens in one inline filter, as it replaces the
    // style sheet's. An empty value hands the filter back to the style sheet.
    canvas.style.filter = picture.grading ? `${picture.grading} ${LENS}` : '';
    const blur = glass.querySelector('#menu-map-diffusion-radius');
    const radius = sampleGrid(width, height).blur;
    if (blur?.getAttribute('stdDeviation') !== radius) blur?.setAttribute('stdDeviation', radius);

    Object.assign(glass.style, {left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px`});
    const before = screen.dataset['glassTone'];
    // Blending needs an old picture of the other tone that is still showing; a first copy has
    // nothing to fade over.
    if (before && before !== tone && !glass.hidden) screen.setAttribute('data-glass-blend', '');
    screen.dataset['glassTone'] = tone;
    glass.hidden = false;
    screen.setAttribute('data-map-glass', '');
  }

  /** The first frames after a change of theme can still hold old colours; one at rest cannot. */
  function followTheme(): void {
    schedule();
    stopTheme?.();
    stopTheme = null;
    const map = scene?.getMap();
    if (!map || document.hidden || !isShown()) return;
    const timer = setTimeout(schedule, REPAINTED);
    const rested = () => {
      // When the map rests before 650 ms are over, the timer is dropped and this copy takes its
      // place.
      clearTimeout(timer);
      stopTheme = null;
      schedule();
    };
    map.once('idle', rested);
    stopTheme = () => {
      clearTimeout(timer);
      map.off('idle', rested);
    };
  }

  for (const query of PLAIN) matchMedia(query).addEventListener('change', schedule);
  document.addEventListener('themechange', followTheme);
  document.addEventListener('visibilitychange', schedule);
  addEventListener('pageshow', schedule);
  addEventListener('pagehide', () => {
    withdraw();
    // The scene itself is kept, so pageshow can schedule a new copy when the page returns from the
    // back/forward cache.
    stopWatching();
    clear();
  });

  return {
    /** Takes the map that lies behind the drawer, or null when the drawer is gone. */
    setScene(next: MobilitySceneProxy | null): void {
      if (next === scene) return;
      withdraw();
      stopWatching();
      sizes.disconnect();
      wishes.disconnect();
      scene = next;
      if (!next) {
        clear();
        return;
      }
      sizes.observe(screen);
      sizes.observe(panel);
      wishes.observe(document.documentElement, {attributeFilter: PLAIN_IOS});
      schedule();
      const built = () => {
        // The promise can settle after another scene was set, or when a copy is already shown or
        // on its way; then nothing is to be done.
        if (scene === next && glass.hidden && !frame && !stopListening) schedule();
      };
      next.ready.then(built, () => {}); // without a map the panel keeps its own ground
    },
  };
}

/** Loaded pictures and drawn tiles, the lowest layer first. */
function tilesOf(map: FlatMap): Picture {
  const viewport = map.getContainer();
  const pane = map.getPane('tilePane') ?? viewport;
  const images = [...pane.querySelectorAll<HTMLImageElement | HTMLCanvasElement>('img, canvas')].filter(
    tile => tile instanceof HTMLCanvasElement || (tile.complete && tile.naturalWidth > 0),
  );
  const {filter} = getComputedStyle(pane);
  return {images, viewport, ...(filter && filter !== 'none' && {grading: filter})};
}

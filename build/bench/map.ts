/*
 * Measures how fast the client's map appears and how its frames compare with those of the bare
 * renderer. `prepare` leaves a global `pair` in the page, and its `openScene` has to run before
 * anything else, because it sets `pair.ours`. `compareFrames` builds a second map with the same
 * style and steps both through one journey. `travelFreely` moves only ours, at the display's pace,
 * for the trace of the longest task.
 */
import type {Page} from '@playwright/test';
import type {MapScene} from '../../passenger/active/map-scene/map-scene.ts';
import type {MapSceneOptions, RendererMap} from '../../shared/mobility-map/contract.ts';
import type {page as names} from '../../shared/page-scope.ts';
import type {Bench, Figure} from '../bench.ts';
import {heap} from '../heap.ts';
import {longestTask} from '../trace.ts';

export const title = 'The living map';

/**
 * Even, so that each map goes first equally often.
 */
const ROUNDS = 12;

/** A movement over the map and back, from where the camera stands. */
export interface Journey {
  /** Degrees. */
  east: number;
  north: number;
  zoom: {from: number; to: number};
}

/**
 * Each measured journey ends with a jump to `from`, so this is also the zoom at which the next one
 * starts.
 */
const HOME: Journey = {east: 0.004, north: 0.002, zoom: {from: 16.4, to: 15.5}};

interface Opening {
  /** ms from the wish for a map to its first painted city, and until nothing is left to draw. */
  painted: number;
  idle: number;
}

/** Shared with the page: the scene under test and the renderer's own map with the same style beside it. */
interface Pair {
  openScene(): Promise<Opening>;
  scene?: MapScene;
  ours: RendererMap;
  bare: RendererMap;
}

declare global {
  var pair: Pair;
}

export async function measure({browser, openPage}: Bench): Promise<Figure[]> {
  const page = await openPage({small: true});
  await page.route('**/api/public/client-version', route => route.abort()); // no new release in the middle
  await page.goto('/');
  await prepare(page);
  // The order matters: the second opening finds what the first has already loaded.
  const cold = await page.evaluate(() => pair.openScene());
  const warm = await page.evaluate(() => pair.openScene());
  const frames = await compareFrames(page);
  await heap(page); // what the comparison has left is none of the pan's
  const task = await longestTask(browser, page, () => page.evaluate(travelFreely, HOME), {own: true});
  await page.context().close();

  return [
    {what: 'first painted city, nothing in the cache', value: cold.painted, unit: 'ms'},
    {what: 'nothing left to draw, nothing in the cache', value: cold.idle, unit: 'ms'},
    {what: 'first painted city, the second map of a page', value: warm.painted, unit: 'ms'},
    {what: 'nothing left to draw, the second map of a page', value: warm.idle, unit: 'ms'},
    {what: 'frame of a pan and zoom, middle one', value: frames.ours, unit: 'ms'},
    {what: "the same of the renderer's bare map, same tiles", value: frames.bare, unit: 'ms'},
    {what: 'ours to bare', value: Math.round(100 * frames.ratio), unit: '%', limit: 110},
    {what: 'longest task of the page during the pan', value: task, unit: 'ms', limit: 50},
  ];
}

async function prepare(page: Page): Promise<void> {
  await page.evaluate(() => {
    const {createMobilityScene} = globalThis as unknown as typeof names;
    const options: MapSceneOptions = {
      appearance: 'passenger-ride',
      bookingMap: true,
      qualityLocked: false,
      qualityPreference: 'high',
      displayMode: '3d',
    };
    async function openScene(): Promise<Opening> {
      document.querySelector('.bench-map')?.remove();
      // The earlier scene goes first, so that two never compete for the processor while one is
      // timed.
      pair.scene?.destroy();
      const container = document.createElement('div');
      container.className = 'bench-map';
      container.style.cssText = 'position: fixed; inset: 0; z-index: 99999';
      document.body.append(container);
      const start = performance.now();
      // Stays NaN if the scene never reports that it is ready, instead of passing for a very quick
      // 0.
      let painted = Number.NaN;
      const scene = createMobilityScene?.(container, {
        ...options,
        onStatus(kind) {
          if (kind === 'ready') painted = performance.now() - start;
        },
      });
      await scene?.ready;
      await scene?.whenFirstIdle();
      const map = scene?.getMap();
      if (!scene || !map) throw new Error('The map did not start');
      pair.scene = scene as unknown as MapScene;
      pair.ours = map;
      return {painted, idle: performance.now() - start};
    }
    Object.assign(globalThis, {pair: {openScene}});
  });
}

/**
 * Both maps draw the same journey in turns, so that whatever else this machine does meets both. The bare one has the
 * style that ours has at this moment.
 */
export function compareFrames(page: Page, journey = HOME): Promise<{ours: number; bare: number; ratio: number}> {
  // The function runs in the page and cannot see `ROUNDS`, so the count travels with the journey.
  return page.evaluate(
    async ({east, north, zoom, rounds}) => {
      const {ours} = pair;
      const container = document.createElement('div');
      container.style.cssText = 'position: fixed; inset: 0; z-index: 99998';
      document.body.append(container);
      // Taken from the running map, which makes sure that both are the same renderer.
      const Renderer = ours.constructor as new (options: object) => RendererMap;
      const bare = new Renderer({
        container,
        style: ours.getStyle(),
        center: ours.getCenter(),
        zoom: ours.getZoom(),
        pitch: ours.getPitch(),
        bearing: ours.getBearing(),
        maxPitch: ours.getMaxPitch(),
        maxZoom: ours.getMaxZoom(), // decides how finely tiles are cut for close views
        pixelRatio: ours.getPixelRatio(),
        canvasContextAttributes: {antialias: true},
        attributionControl: false,
        fadeDuration: 100,
        zoomLevelsToOverscale: 7,
      });
      bare.setVerticalFieldOfView(ours.getVerticalFieldOfView());
      // The first tiles have to be there, or loading them would count as drawing.
      await bare.once('idle');

      const pixel = new Uint8Array(4);
      /** One long movement whose progress we set; a frame counts until its last pixel is there. */
      function travel(map: RendererMap): number[] {
        const gl = map.getCanvas().getContext('webgl2');
        const {lng, lat} = map.getCenter();
        const times: number[] = [];
        let progress = 0;
        // The easing ignores the time it is given and returns `progress`, so each redraw shows
        // exactly the place we choose. At 1e9 ms, more than eleven days, the movement does not end
        // by itself.
        map.easeTo({center: [lng + east, lat + north], zoom: zoom.to, duration: 1e9, easing: () => progress});
        for (let step = 1; step <= 24; step++) {
          // Out and back in one sweep: step 6 is at about 0.71 of the way, step 12 at the far end,
          // step 24 at the start again.
          progress = Math.sin((step / 24) * Math.PI);
          const start = performance.now();
          map.redraw();
          // Reading a pixel makes the processor wait until the frame is drawn; without it only the
          // handing over of commands would be timed.
          gl?.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, pixel);
          times.push(performance.now() - start);
        }
        map.stop();
        map.jumpTo({center: [lng, lat], zoom: zoom.from});
        return times;
      }
      // Sorts the list it is given, hence the copies further down. Of 24 values it takes the
      // thirteenth.
      const middle = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;
      const settled = () => Promise.all([ours, bare].map(map => (map.areTilesLoaded() ? null : map.once('idle'))));

      const times = {ours: [] as number[], bare: [] as number[], ratios: [] as number[]};
      // Round -1 is a rehearsal for both maps and is not counted.
      for (let round = -1; round < rounds; round++) {
        const first = round % 2 === 0;
        const a = travel(first ? ours : bare);
        const b = travel(first ? bare : ours);
        // Puts the results back under their names, whichever map went first.
        const [own, plain] = first ? [a, b] : [b, a];
        // Comes before the `continue`, so that the tiles of the rehearsal too have arrived before
        // counting starts.
        await settled();
        if (round < 0) continue; // brings the tiles
        times.ours.push(...own);
        times.bare.push(...plain);
        // Compared within a round, as a slow spell tends to hit both maps: 12 to 10 ms and 24 to
        // 20 ms both give 1.2. The middle of these ratios then drops single outliers.
        times.ratios.push(middle([...own]) / middle([...plain]));
      }
      // A second map left behind would go on using memory and time in whatever is measured next.
      bare.remove();
      container.remove();
      return {ours: middle(times.ours), bare: middle(times.bare), ratio: middle(times.ratios)};
    },
    {...journey, rounds: ROUNDS},
  );
}

/** As fast as the display asks for frames. */
export async function travelFreely({east, north, zoom}: Journey): Promise<void> {
  const {ours} = pair;
  const {lng, lat} = ours.getCenter();
  // First to the far end at `zoom.to`, then with `way` 0 back to the centre read at the start, at
  // `zoom.from`.
  for (const [way, height] of [
    [1, zoom.to],
    [0, zoom.from],
  ] as const) {
    // `essential` keeps the movement animated even where the system asks for reduced motion.
    ours.easeTo({center: [lng + way * east, lat + way * north], zoom: height, duration: 1500, essential: true});
    await ours.once('moveend');
  }
}

import type {Browser, Page} from '@playwright/test';
import type {RendererMap, RideSceneProxy} from '../../shared/mobility-map/contract.ts';
import type {Bench, Figure} from '../bench.ts';
import {heap} from '../heap.ts';

export const title = 'A followed ride';

const PHONE = '+359888990001';
const ROUNDS = 7;
const FRAMES = 12; // of a round, for each of the two maps
const RIDES = {warm: 12, counted: 20}; // caches fill over the first ones
const CARS = [
  {make: 'Hyundai', model: 'Ioniq'},
  {make: 'Toyota', model: 'Corolla'},
];

/** Shared with the page. */
interface Film {
  /** Runs that many frames of the page, each as soon as the one before is drawn, and remembers their cameras. */
  ride(frames: number): Promise<void>;
  /** The renderer's own map, with the same style and tiles, goes through the same pictures. */
  replay(): Promise<void>;
  /** Lets a car that was put back find its place on the road, which no real car has to. */
  settle(): Promise<void>;
  fixes: number;
  /** What the layers of car and route have sent to the graphics card; the city sends what comes into view. */
  uploads: number;
}

declare global {
  var film: Film;
}

type RidePage = typeof globalThis & {activeScene: RideSceneProxy | null};

export async function measure(bench: Bench): Promise<Figure[]> {
  const {frame, script, fixes, uploads} = await driveAlong(bench);
  const drawn = await waitForPassenger(bench);
  const kept = await rideOften(bench);
  return [
    {what: "frame to the same of the renderer's bare map, same tiles", value: frame, unit: '%', limit: 130},
    {what: "of this the page's own process, without the graphics", value: script, unit: '%'},
    {what: `uploads for ${fixes} fixes`, value: uploads, unit: '', limit: 0},
    {what: 'frames that a still map draws for a waiting car', value: drawn, unit: '', limit: 0},
    {what: `memory that stays after ${RIDES.counted} rides`, value: kept / 1024, unit: 'KiB', limit: 8192},
  ];
}

async function driveAlong({browser, control, openPage}: Bench) {
  const page = await openRide({openPage});
  const {id} = control.drive({phone: PHONE});
  await page.goto('/');
  await carIsDrawn(page);
  await page.evaluate(setUpFilm);

  const ratios = {frame: [] as number[], script: [] as number[]};
  for (let round = -1; round < ROUNDS; round++) {
    // Lights further on would stop the car. The first round begins behind all others: a car that is put back to where no
    // road was known would have its road drawn anew, which no real car has to.
    const way = page.waitForRequest(/\/navigation$/);
    control.ride({id, progress: round < 0 ? 0.01 : 0.03});
    await (await way).response();
    await page.evaluate(() => film.settle());
    const start = await work(browser);
    await page.evaluate(frames => film.ride(frames), FRAMES);
    const middle = await work(browser);
    await page.evaluate(() => film.replay());
    const end = await work(browser);
    if (round < 0) {
      // It brings the tiles and the route as the service sees it.
      await page.evaluate(() => Object.assign(film, {fixes: 0, uploads: 0}));
      continue;
    }
    const ratio = (spent: (work: Work) => number) => (spent(middle) - spent(start)) / (spent(end) - spent(middle));
    ratios.frame.push(ratio(({page, graphics}) => page + graphics));
    ratios.script.push(ratio(({page}) => page));
  }
  const {fixes, uploads} = await page.evaluate(() => film);
  await page.context().close();
  const middle = (values: number[]) =>
    100 * (values.sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN);
  return {frame: middle(ratios.frame), script: middle(ratios.script), fixes, uploads};
}

/** How often the map is drawn between the fixes of a car that stands, once it has come to rest. */
async function waitForPassenger({control, openPage}: Bench): Promise<number> {
  const page = await openRide({openPage});
  control.order({phone: PHONE, status: 'waiting', hold: true});
  await page.goto('/');
  await page.getByRole('button', {name: 'Карта', exact: true}).click();
  await carIsDrawn(page);
  const count = () =>
    page.evaluate(async () => {
      let frames = 0;
      (globalThis as RidePage).activeScene?.getMap()?.on('render', () => frames++);
      await new Promise(resolve => setTimeout(resolve, 4500)); // two fixes at least
      return frames;
    });
  let drawn = await count();
  for (let more = 10; drawn > 0 && more > 0; more--) drawn = await count();
  await page.context().close();
  return drawn;
}

/** Bytes that rides leave behind on a page that has seen some. */
async function rideOften({control, openPage}: Bench): Promise<number> {
  const page = await openRide({openPage});
  await page.goto('/');
  const ride = async (turn: number) => {
    const {id, driver} = control.order({phone: PHONE, status: 'in_progress', hold: true, progress: 0.1});
    if (!driver) throw new Error('The ride has no driver');
    const vehicle = {...driver.vehicle, ...CARS[turn % CARS.length]};
    control.ride({id, record: {driver: {...driver, vehicle}}});
    await carIsDrawn(page);
    control.ride({id, status: 'completed'});
    await page.locator('#btn-skip-rating').click();
    await page.waitForFunction(() => !(globalThis as RidePage).activeScene);
    await page.locator('#s-home.visible').waitFor();
  };
  for (let i = 0; i < RIDES.warm; i++) await ride(i);
  const before = await heap(page);
  for (let i = 0; i < RIDES.counted; i++) await ride(i);
  const after = await heap(page);
  await page.context().close();
  return after - before;
}

async function openRide({openPage}: Pick<Bench, 'openPage'>): Promise<Page> {
  const page = await openPage({phone: PHONE, small: true});
  await page.route('**/api/public/client-version', route => route.abort()); // no new release in the middle
  return page;
}

async function carIsDrawn(page: Page): Promise<void> {
  await page.locator('[data-vehicle-rendering="3d"]').waitFor({timeout: 120_000});
}

interface Work {
  page: number;
  graphics: number;
}

/** The processor's seconds for pages and for graphics. Unlike a clock, they leave out what else the machine does. */
async function work(browser: Browser): Promise<Work> {
  const devtools = await browser.newBrowserCDPSession();
  const {processInfo} = await devtools.send('SystemInfo.getProcessInfo');
  await devtools.detach();
  const of = (kind: string) => processInfo.reduce((sum, {type, cpuTime}) => sum + (type === kind ? cpuTime : 0), 0);
  return {page: of('renderer'), graphics: of('GPU')};
}

async function setUpFilm(): Promise<void> {
  const scene = (globalThis as RidePage).activeScene;
  const ours = scene?.getMap();
  if (!scene || !ours) throw new Error('The ride has no map');
  const cameraOf = (map: RendererMap) => ({
    center: map.getCenter(),
    zoom: map.getZoom(),
    pitch: map.getPitch(),
    bearing: map.getBearing(),
    padding: map.getPadding(),
  });

  const container = document.createElement('div');
  const {clientWidth: width, clientHeight: height} = ours.getContainer();
  container.style.cssText = `position: fixed; inset: 0 auto auto 0; width: ${width}px; height: ${height}px; z-index: -1`;
  document.body.append(container);
  const Renderer = ours.constructor as new (options: object) => RendererMap;
  const bare = new Renderer({
    container,
    style: ours.getStyle(),
    ...cameraOf(ours),
    maxPitch: ours.getMaxPitch(),
    maxZoom: ours.getMaxZoom(), // decides how finely tiles are cut for close views
    pixelRatio: ours.getPixelRatio(),
    canvasContextAttributes: {antialias: true},
    attributionControl: false,
    fadeDuration: 100,
    zoomLevelsToOverscale: 7,
  });
  bare.setVerticalFieldOfView(ours.getVerticalFieldOfView());
  await bare.once('idle');
  bare.triggerRepaint = () => {}; // it draws when it is told to

  const film: Film = {ride, replay, settle, fixes: 0, uploads: 0};
  const {position} = scene;
  scene.position = (...fix) => {
    film.fixes++;
    position.apply(scene, fix);
  };
  let own = false;
  let settling = false;
  const {prototype} = WebGL2RenderingContext;
  for (const name of ['bufferData', 'bufferSubData', 'texImage2D', 'texSubImage2D'] as const) {
    const upload = prototype[name] as (...values: unknown[]) => void;
    Object.assign(prototype, {
      [name](this: WebGL2RenderingContext, ...values: unknown[]) {
        if (own && !settling) film.uploads++;
        upload.apply(this, values);
      },
    });
  }
  for (const id of ours.getLayersOrder()) {
    if (id.endsWith('-materials')) continue;
    const layer = ours.getLayer(id);
    if (layer?.type !== 'custom' || !('implementation' in layer)) continue;
    const drawing = layer.implementation as {render(...values: unknown[]): void};
    const render = drawing.render.bind(drawing);
    drawing.render = (...values) => {
      own = true;
      render(...values);
      own = false;
    };
  }

  // From here on the page's frames run when they are told to, and 60 of them make a second however long they take.
  const nextFrame = requestAnimationFrame.bind(globalThis);
  let now = performance.now();
  performance.now = () => now;
  let asked = 1e6;
  let waiting = new Map<number, FrameRequestCallback>();
  globalThis.requestAnimationFrame = callback => {
    waiting.set(++asked, callback);
    return asked;
  };
  globalThis.cancelAnimationFrame = frame => void waiting.delete(frame);

  const pixel = new Uint8Array(4);
  const finish = (map: RendererMap) => {
    const gl = map.getCanvas().getContext('webgl2');
    gl?.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, pixel);
  };
  let cameras: ReturnType<typeof cameraOf>[] = [];

  async function ride(frames: number): Promise<void> {
    cameras = [];
    await new Promise(nextFrame);
    while (cameras.length < frames) {
      now += 1000 / 60;
      ours?.triggerRepaint();
      const due = [...waiting.values()];
      waiting = new Map();
      for (const callback of due) callback(now);
      if (!ours) return;
      finish(ours);
      cameras.push(cameraOf(ours));
    }
  }

  async function settle(): Promise<void> {
    settling = true;
    const known = film.fixes;
    while (film.fixes < known + 2) await new Promise(nextFrame); // the next one may have been on its way already
    await ride(2);
    settling = false;
  }

  async function replay(): Promise<void> {
    await new Promise(nextFrame);
    for (const camera of cameras) {
      now += 1000 / 60;
      bare.jumpTo(camera);
      bare.redraw();
      finish(bare);
    }
  }
  Object.assign(globalThis, {film});
}

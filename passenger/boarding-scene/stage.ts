import type {WebGLProgram} from 'three';
import {page} from '../../shared/page-scope.ts';
import type {BoardingSceneApi, BoardingSceneOptions} from '../boarding/stage-contract.ts';
import {heroPresentationPixelRatio} from '../hero-road/hero-road.ts';
import {createHeroTheme} from '../hero-theme/hero-theme.ts';
import {Camerawork} from './camerawork.ts';
import {Choreography} from './choreography.ts';
import {defaultBackdrop, paintLook, strikePose} from './look.ts';
import {Schedule, TooSlow} from './schedule.ts';
import {buildStudio, createRenderer, disposeSurface, loadModel, mark, type Studio, type Surface} from './studio.ts';

/** The car comes in by itself only when the stage is there within so many ms of its mount. */
const ARRIVAL_WINDOW_MS = 900;
const LONGEST_STEP = 100; // ms by which one frame moves the picture on

export type StageOptions = Partial<BoardingSceneOptions> & {modelUrl: string; modelBytes?: ArrayBuffer | null};

interface BoardingStageApi extends BoardingSceneApi {
  /** What the renderer has compiled, and what the first frame had to compile by itself: that should be nothing. */
  debugPrograms(): {
    beforeFirst: number | null;
    now: number;
    firstFrame: string[];
    depth: string[];
    prepared: boolean;
    preparing: boolean;
  };
}

export interface BoardingStage {
  readonly api: BoardingStageApi;
  /** Whether the set-up came to its end. */
  readonly settled: Promise<boolean>;
  /** The device was too slow for it. */
  tooSlow(): boolean;
  /** It has come to its end, be it that the device took its graphics away. */
  gone(): boolean;
  /** Brings a stage that was built out of sight onto the page. */
  adopt(container: HTMLElement, options: StageOptions): BoardingStageApi;
}

const mapMoves = () =>
  [...(page.OstrelMapMotion ?? [])].some(probe => {
    try {
      return probe();
    } catch {
      return false;
    }
  });

/** The street with the taxi at its kerb. A warm one is built for later, out of sight and behind the map's own work. */
export function createBoardingStage(
  container: HTMLElement,
  options: StageOptions,
  {warm = false}: {warm?: boolean} = {},
): BoardingStage {
  const {modelUrl} = options;
  const schedule = new Schedule(warm ? {gate: mapMoves, stalls: true} : {});
  const theme = createHeroTheme(options.theme);
  const backdrop = defaultBackdrop();
  const camerawork = new Camerawork();
  let play = new Choreography(options.arrive === true, phaseBegun);

  let hooks = options;
  let attached = !warm;
  let mountedAt = performance.now();
  let surface: Surface | null = null;
  let studio: Studio | null = null;
  let observer: ResizeObserver | null = null;
  let disposed = false;
  let tooSlow = false;

  let running = true;
  let frame = 0;
  /** When the last frame was drawn; after a rest, none was. */
  let last = 0;
  let departureTold = false;
  /** Before the first frame, and those that it added. */
  let compiled: {before: WebGLProgram[]; byFirstFrame: WebGLProgram[]} | null = null;

  /* ---------- from its first step to its end ---------- */

  async function setUp(): Promise<boolean> {
    try {
      const made = createRenderer();
      surface = made;
      made.renderer.domElement.addEventListener('webglcontextlost', contextLost);
      const loading = loadModel(modelUrl, options.modelBytes ?? null);
      loading.catch(() => {}); // heard by the step that needs the model
      options.modelBytes = null;
      const built = await schedule.run(buildStudio(made, loading, attach));
      if (disposed) return false;
      studio = built;
      const late = performance.now() - mountedAt > (hooks.arriveWithin ?? ARRIVAL_WINDOW_MS);
      if (late) play.endArrival();
      enter();
      mark('build:end');
      return true;
    } catch (reason) {
      if (disposed) return false;
      tooSlow = reason instanceof TooSlow;
      if (tooSlow) mark('build:watchdog');
      fail();
      return false;
    } finally {
      schedule.stop();
    }
  }

  function fail(): void {
    destroy();
    if (attached) hooks.onFailure?.();
  }

  function contextLost(event: Event): void {
    event.preventDefault();
    fail();
  }

  function destroy(): void {
    if (disposed) return;
    disposed = true;
    schedule.stop();
    cancelAnimationFrame(frame);
    observer?.disconnect();
    surface?.renderer.domElement.removeEventListener('webglcontextlost', contextLost);
    if (surface) disposeSurface(surface);
    surface = studio = null;
  }

  /* ---------- on the page ---------- */

  /** Puts the canvas in its place, as soon as there is something to put and somewhere to put it. */
  function attach(): void {
    if (!surface || disposed || !attached || observer) return;
    container.append(surface.renderer.domElement);
    observer = new ResizeObserver(resize);
    observer.observe(container);
    if (hooks.presentationFrame && container.parentElement) observer.observe(container.parentElement);
    resize();
    applyBackdrop();
  }

  /** The stage is complete and on the page. */
  function enter(): void {
    if (!studio || !attached) return;
    last = 0;
    readRoom();
    matchPicture();
    request();
  }

  function resize(): void {
    const {clientWidth: width, clientHeight: height} = container;
    if (!surface || disposed || !width || !height) return;
    const {renderer, camera} = surface;
    const ratio = heroPresentationPixelRatio({width, height});
    readRoom();
    if (studio) camerawork.followPicture(container, modelUrl, studio.corners);
    if (width !== camerawork.size.width || height !== camerawork.size.height || ratio !== renderer.getPixelRatio()) {
      camerawork.size = {width, height};
      renderer.setPixelRatio(ratio);
      renderer.setSize(width, height, false);
      camera.aspect = width / height;
      if (compiled) draw(); // the canvas was emptied, and it will be seen before the next frame
    }
    request();
  }

  const readRoom = () => camerawork.leaveRoom(hooks.presentationFrame?.());

  function matchPicture(): void {
    if (studio && play.phase !== 'arriving') camerawork.matchPicture(container, modelUrl, studio.corners);
  }

  function applyBackdrop(): void {
    let colour: unknown;
    try {
      colour = hooks.backdrop?.();
    } catch {
      return;
    }
    if (typeof colour === 'string' && colour.trim()) backdrop[theme.state().name].set(colour.trim());
  }

  function phaseBegun(): void {
    camerawork.begin();
    departureTold = false;
    last = 0;
    if (attached) readRoom();
    play.held = play.phase === 'departing' && camerawork.framed();
    matchPicture();
    request();
  }

  /* ---------- frames ---------- */

  function request(): void {
    if (disposed || !attached || !studio || document.hidden || frame) return;
    frame = requestAnimationFrame(tick);
  }

  function tick(time: number): void {
    frame = 0;
    if (disposed || document.hidden || !studio) return;
    const step = last ? Math.min(LONGEST_STEP, time - last) : 0;
    last = time;
    if (running) {
      play.pass(step);
      if (theme.state().transitioning) theme.step(step);
    }
    const done = draw();
    if (done && play.phase === 'arriving') play.endArrival();
    else if (running && (!done || theme.state().transitioning)) request();
  }

  /** Answers whether the car has come to rest. */
  function draw(): boolean {
    if (!studio) return true;
    const {renderer, scene, camera, corners} = studio;
    const {weight} = theme.state();
    const pose = play.show();
    paintLook(studio, weight, backdrop);
    strikePose(studio, {...pose, travel: pose.travel + play.behind}, weight);
    camerawork.aim(camera, play, pose, corners);

    const before = compiled ? null : [...(renderer.info.programs ?? [])];
    renderer.render(scene, camera);
    if (before) {
      const byFirstFrame = (renderer.info.programs ?? []).filter(program => !before.includes(program));
      compiled = {before, byFirstFrame};
      mark('first-frame');
      studio.release();
      hooks.onReady?.();
    }
    if (pose.done && play.phase === 'departing' && !departureTold) {
      departureTold = true;
      hooks.onDepartureEnd?.();
    }
    return pose.done;
  }

  /* ---------- what the window asks for ---------- */

  const api: BoardingStageApi = {
    setTheme(name) {
      if (disposed || !theme.set(name, {immediate: !compiled || !running})) return false;
      applyBackdrop();
      if (!frame) last = 0;
      request();
      return true;
    },

    setPhase(phase) {
      if (!disposed) play.ask(phase);
    },

    setRunning(on) {
      if (disposed || on === running) return;
      running = on;
      last = 0;
      cancelAnimationFrame(frame);
      frame = 0;
      if (on) request();
    },

    settle() {
      if (!disposed && !compiled) play.endArrival();
    },

    setHandoffTarget(anchor) {
      if (disposed) return false;
      play.held = false;
      const useful = camerawork.handOver(anchor);
      request();
      return useful;
    },

    debugPrograms() {
      const {before = null, byFirstFrame = []} = compiled ?? {};
      return {
        beforeFirst: before?.length ?? null,
        now: surface?.renderer.info.programs?.length ?? 0,
        firstFrame: byFirstFrame.map(({name, cacheKey}) => `${name} ${cacheKey}`),
        depth: (before ?? []).map(({cacheKey}) => cacheKey).filter(key => /^ ?depth/.test(key)),
        prepared: studio !== null,
        preparing: surface?.preparing === true,
      };
    },

    destroy,
  };

  return {
    api,
    settled: setUp(),
    tooSlow: () => tooSlow,
    gone: () => disposed,

    adopt(place, given) {
      container = place;
      hooks = given;
      mountedAt = performance.now();
      attached = true;
      if (given.arrive && play.phase === 'approach') play = new Choreography(true, phaseBegun);
      if (given.theme) api.setTheme(given.theme);
      schedule.openGate();
      attach();
      enter();
      return api;
    },
  };
}

import {soon} from '../../shared/in-time.ts';
import type {DepartureAnchor} from '../../shared/mobility-map/contract.ts';
import {page} from '../../shared/page-scope.ts';
import type {BoardingView} from './controller.ts';
import {assetUrl, carModel, isLimited, theme} from './device.ts';
import type {BoardingSceneApi, BoardingSceneModule} from './stage-contract.ts';

const ARRIVAL_HOLD_MS = 1100; // for the car to roll in, before its picture is shown after all
const ENTRANCE = 700; // ms that the window may take to come in

interface StageOptions {
  /** The whole window, the part of it that is kept for the car, and the two that can show one. */
  frame: HTMLElement;
  visual: HTMLElement;
  stage: HTMLElement;
  picture: HTMLImageElement;
  loadStage(): Promise<BoardingSceneModule>;
  /** What the window shows at this moment. */
  latest(): BoardingView | null;
  /** The finder lies over the window. */
  covered(): boolean;
  onReady(): void;
  onDepartureEnd(): void;
  /** No car will drive off: a window that is about to leave has to close. */
  onImpossible(): void;
}

/**
 * The car in the window: its picture at once, and the drawn street as soon as that is there. Building the street holds
 * the page up for moments, so it waits until the window stands.
 */
export function createStage(options: StageOptions) {
  const {frame, visual, stage, picture, latest, covered} = options;
  picture.addEventListener('error', () => picture.removeAttribute('src')); // asked for again by the next record
  picture.addEventListener('load', () => picture.removeAttribute('data-coming'));

  let mounted: BoardingSceneApi | null = null;
  let mounting = false;
  /** Whatever belongs to an earlier one comes too late. */
  let ticket = 0;
  let visualPhase: 'boarding' | 'departing' | null = null;
  let readyAt: number | null = null;
  /** Where the stage lies in the viewport while it hands its car over; the map tells of its own on every frame. */
  let corner: {left: number; top: number} | null = null;
  let unavailable = false;
  /** A street was drawn in this page before, so the next one can be there in time for the car to roll in. */
  let warm = false;
  let hold: {until: number; timer: ReturnType<typeof setTimeout>} | null = null;

  const isReady = () => mounted !== null && stage.dataset['ready'] === 'true';

  function release(): void {
    ticket++;
    const left = mounted;
    mounted = null;
    mounting = false;
    visualPhase = null;
    readyAt = null;
    corner = null;
    stage.dataset['ready'] = 'false';
    left?.destroy();
  }

  function failed(): void {
    release();
    unavailable = true;
  }

  const pause = () => mounted?.setRunning(false);

  /** Brings the car in line with the view; to be called whenever anything changes that bears on it. */
  function show(view: BoardingView): void {
    const address = paintCar(view);
    const {phase} = view;
    const leaving = phase === 'preparing' || phase === 'departing';
    if (!address || isLimited()) {
      failed();
      if (leaving) options.onImpossible();
      return;
    }
    if (document.hidden || covered() || phase === 'map') {
      pause();
      if (document.hidden && phase === 'departing') options.onImpossible();
      return;
    }
    if (mounted) {
      mounted.setTheme(theme());
      turn(mounted, view);
    } else if (!mounting) {
      void mount(address);
    }
  }

  function turn(scene: BoardingSceneApi, {phase}: BoardingView): void {
    const wanted = phase === 'departing' ? 'departing' : 'boarding';
    if (wanted !== visualPhase) scene.setPhase(wanted);
    visualPhase = wanted;
    scene.setRunning(true);
  }

  /** Shows the picture of a car that the stage knows, and answers that car's model. */
  function paintCar({ride}: BoardingView): string | null {
    const model = carModel(ride);
    const illustrated = Boolean(model?.assets.boarding);
    visual.hidden = !illustrated;
    picture.hidden = !illustrated;
    if (!model || !illustrated) return null;
    picture.loading = 'eager';
    if (!picture.src.split('?')[0]?.endsWith(model.assets.preview)) {
      picture.src = assetUrl(model.assets.preview);
      picture.toggleAttribute('data-coming', !picture.complete); // until then the browser shows the car before
    }
    picture.alt = page.VehiclePresentation?.vehicleImageAlt(ride?.driver?.vehicle) ?? 'Илюстрация на автомобил';
    return model.assets.boarding;
  }

  async function mount(modelUrl: string): Promise<void> {
    const mine = ++ticket;
    const current = () => mine === ticket;
    mounting = true;
    unavailable = false;
    try {
      await entrance();
      const {mountBoardingScene} = await options.loadStage();
      const view = latest();
      const wanted = view && view.phase !== 'closed' && !isLimited() && !document.hidden && !covered();
      if (!current() || !wanted) return;

      const scene = mountBoardingScene(stage, {
        theme: theme(),
        modelUrl,
        arrive: hold !== null && hold.until > performance.now() && view.phase === 'boarding',
        arriveWithin: Math.max(0, (hold?.until ?? 0) - performance.now()),
        backdrop: () => getComputedStyle(frame).getPropertyValue('--boarding-bg').trim() || null,
        presentationFrame,
        onReady() {
          if (!current()) return;
          warm = true;
          stage.dataset['ready'] = 'true';
          readyAt ??= Date.now();
          queueMicrotask(() => current() && options.onReady());
        },
        onFailure() {
          if (!current()) return;
          failed();
          options.onImpossible();
        },
        onDepartureEnd: () => current() && options.onDepartureEnd(),
      });
      if (!current()) {
        scene.destroy();
        return;
      }
      mounted = scene;
      turn(scene, latest() ?? view);
    } catch {
      if (current()) failed();
    } finally {
      if (current()) mounting = false;
    }
  }

  async function entrance(): Promise<void> {
    const rise = page.PassengerJourneyMotion?.arrivalSettled?.();
    const waits = rise ? [rise] : warm ? [] : (frame.getAnimations?.() ?? []).map(({finished}) => finished);
    if (waits.length) await soon(Promise.allSettled(waits), ENTRANCE);
  }

  function presentationFrame() {
    const [room, whole] = [visual.getBoundingClientRect(), stage.getBoundingClientRect()];
    if (!(room.width && room.height && whole.width && whole.height)) return null;
    return {
      x: room.left - whole.left + room.width / 2,
      y: room.top - whole.top + room.height / 2,
      width: room.width * 0.9,
      height: room.height * 0.82,
    };
  }

  function endHold(): void {
    if (!hold) return;
    clearTimeout(hold.timer);
    hold = null;
    frame.dataset['arrival'] = 'restored';
    if (!isReady()) mounted?.settle();
  }

  return {
    show,
    pause,
    release,
    isReady,
    isTaken: () => mounted !== null || mounting,

    /** Keeps the picture back for a moment, for the car to roll in where that can be drawn in time. */
    holdArrival(): void {
      if (!warm || isLimited() || document.hidden) return;
      hold = {until: performance.now() + ARRIVAL_HOLD_MS, timer: setTimeout(endHold, ARRIVAL_HOLD_MS)};
    },
    endHold,
    holding: () => hold !== null,

    /** Tells the leaving stage where the map shows the car, from the viewport's pixels to its own. */
    aim(anchor: DepartureAnchor | null): void {
      corner ??= stage.getBoundingClientRect();
      const {left, top} = corner;
      mounted?.setHandoffTarget(anchor && {...anchor, x: anchor.x - left, y: anchor.y - top});
    },

    state: () => ({ready: isReady(), readyAt, unavailable}),
  };
}

export type Stage = ReturnType<typeof createStage>;

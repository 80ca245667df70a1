/*
 * Ties the controller's decisions to the page. The controller calls `paint` with a view, which is
 * written to the frame, then to the contents and last to the stage; the stage reports back when it
 * is ready, has driven off or cannot do so. `latest` holds the current view, and work that had to
 * wait checks it through `shows` before it touches anything. The page in turn reports its own
 * changes through `refresh`, `visibilityChanged` and `finderMoved`.
 */
import type {DepartureAnchor} from '../../shared/mobility-map/contract.ts';
import {page} from '../../shared/page-scope.ts';
import {element} from '../page/library.ts';
import {createContents} from './contents.ts';
import {type BoardingView, createController, type Departure, rideKey} from './controller.ts';
import {isLimited} from './device.ts';
import {createStage} from './stage.ts';
import type {BoardingSceneModule} from './stage-contract.ts';

/**
 * `map` is missing because the map is already meant to be seen through the window that is going.
 */
const COVERS: BoardingView['phase'][] = ['boarding', 'preparing', 'departing'];

/** The window on the page: shows what the controller decides, and lets it know what the page allows. */
export function createWindow({loadStage}: {loadStage(): Promise<BoardingSceneModule>}) {
  const frame = element('boarding-experience');
  const screen = element('s-active');
  const visual = element('boarding-visual');
  const contents = createContents();

  let latest: BoardingView | null = null;
  let covered = false;
  let finderCovers = false;
  /** The assignment whose car the stage shows. */
  let staged = rideKey(null);
  let focusBefore: Element | null = null;
  /** px of the car's room and of the title, for the departure to keep while the controls go. */
  let heights: {stage: number; title: number} | null = null;

  const finderOpen = () => {
    const finder = document.getElementById('find-vehicle-dialog');
    return finder instanceof HTMLDialogElement ? finder.open : finderCovers;
  };
  // Guards late answers: false once the view has moved to another phase or another assignment.
  const shows = (identity: string, ...phases: BoardingView['phase'][]) =>
    latest !== null && phases.includes(latest.phase) && rideKey(latest.ride) === identity;

  const stage = createStage({
    frame,
    visual,
    stage: element('boarding-stage'),
    picture: element<HTMLImageElement>('boarding-fallback'),
    loadStage,
    latest: () => latest,
    covered: finderOpen,
    // `controller` is declared further down, so these callbacks must not run while the stage is
    // being created.
    onReady: () => controller.sceneReady(),
    onDepartureEnd: () => controller.finishDeparture(),
    onImpossible() {
      const {phase} = controller.state();
      // While the car waits, its picture is enough; only a departure that cannot be drawn closes
      // the window.
      if (phase === 'preparing' || phase === 'departing') controller.close();
    },
  });

  const controller = createController({
    paint,
    reduced: isLimited,
    canPrepareDeparture: () => !document.hidden && !finderOpen() && latest?.ride?.driver?.id != null,
    canAnimateDeparture: () => !document.hidden && !finderOpen() && stage.isReady(),
    prepareMap,
    revealMap: context => page.OstrelBoardingMap?.reveal({...context, onFrame: aimFor(context.identity)}),
    cancelMap: context => page.OstrelBoardingMap?.cancel(context),
  });

  /** The map's car drives on while the stage's is on its way to it. */
  function aimFor(identity: string) {
    return (anchor: DepartureAnchor): void => {
      if (shows(identity, 'departing', 'map')) stage.aim(anchor);
    };
  }

  /** The stage waits for the map's car before it lifts its camera, so it is always told, be it that there is none. */
  async function prepareMap(context: Departure): Promise<{ready?: boolean}> {
    const map = page.OstrelBoardingMap;
    let anchor: DepartureAnchor | null = null;
    // A page without a map counts as ready but has no anchor, so the car leaves without a target.
    let ready = true;
    if (map) {
      try {
        const answer = await map.prepare({...context, onFrame: aimFor(context.identity)});
        ready = answer.ready;
        if (answer.ready) anchor = answer.anchor;
      } catch {
        map.cancel(context);
        ready = false;
      }
    }
    if (shows(context.identity, 'departing')) stage.aim(anchor);
    return {ready};
  }

  function cover(now: boolean): void {
    if (covered === now) return;
    covered = now;
    document.dispatchEvent(new CustomEvent('passenger-boarding-visibility', {detail: {covered}}));
  }

  function paint(view: BoardingView): void {
    const motion = page.PassengerJourneyMotion;
    const {phase, arrival, reason} = view;
    // Has to come before `opening` is read and `latest` is replaced: ending the descent hides the
    // frame, but only while the latest view is still the closed one.
    if (phase !== 'closed' && motion?.arrivalRunning?.() === 'close') motion.arrivalEnd?.();
    const opening = phase !== 'closed' && frame.hidden;
    const live = arrival === 'live';
    const rises = opening && phase === 'boarding' && (live || reason === 'user');
    const from = rises ? (motion?.arrivalFrom?.() ?? null) : null; // before anything is written

    // Set before anything is announced or shown, because the stage and the guards read it.
    latest = view;
    cover(COVERS.includes(phase));
    const identity = rideKey(view.ride);
    // Another assignment must not inherit the scene, nor a mount still under way, of the car
    // before.
    if (identity !== staged) {
      stage.release();
      staged = identity;
    }
    if (phase === 'closed') {
      leave(reason === 'user');
      return;
    }

    if (opening) {
      focusBefore = document.activeElement;
      frame.hidden = false;
    }
    // The frame still carries the former phase here, so this has to stand before the new one is
    // written. The heights are taken and the focus is moved while the controls are still there.
    if (phase !== 'boarding' && frame.dataset['phase'] === 'boarding') {
      keepHeights();
      const controls = frame.querySelector('.boarding-controls');
      if (controls?.contains(document.activeElement)) element('boarding-heading').focus({preventScroll: true});
    }
    frame.dataset['phase'] = phase;
    screen.dataset['boarding'] = phase;
    if (view.handoff) frame.dataset['handoff'] = view.handoff;
    else delete frame.dataset['handoff'];

    // Comes before the next line, which asks whether the hold has begun.
    if (opening && live && phase === 'boarding') stage.holdArrival();
    frame.dataset['arrival'] = stage.holding() && phase === 'boarding' ? 'live' : 'restored';
    contents.paint(view);

    const rising = rises && motion?.arrival?.(frame, {from, live}) === true;
    if (opening && phase === 'boarding') {
      heights = null;
      void land(identity, rising ? motion?.arrivalSettled?.() : null);
    }
    // Last, because a stage that finds the departure impossible asks the controller to close from
    // within this call.
    stage.show(view);
  }

  function leave(byPassenger: boolean): void {
    const motion = page.PassengerJourneyMotion;
    // Read before the frame is hidden, since hiding it can take the focus away.
    const held = frame.contains(document.activeElement);
    stage.endHold();
    delete screen.dataset['boarding'];
    contents.forgetRoute();

    const put = () => {
      // The descent may end after the window was opened again, and then nothing may be hidden or
      // released.
      if (latest?.phase !== 'closed') return;
      frame.hidden = true;
      stage.release();
    };
    // Only a close by the passenger sinks into the panel; otherwise, or where no animation takes
    // it on, the window is put away at once.
    const descends = byPassenger && !frame.hidden && motion?.arrivalClose?.(frame, {after: put}) === true;
    frame.toggleAttribute('data-fades', !descends);
    if (!descends) put();
    if (!held) return;
    const there = focusBefore instanceof HTMLElement && focusBefore !== document.body && focusBefore.checkVisibility();
    (there ? (focusBefore as HTMLElement) : element('active-title')).focus({preventScroll: true});
  }

  /** Once the window stands, the keyboard and the reader's cursor go to what comes next, unless they were moved. */
  async function land(identity: string, risen: Promise<void> | null | undefined): Promise<void> {
    const focused = document.activeElement;
    await risen?.catch(() => {});
    const stands = () => shows(identity, 'boarding') && !document.hidden;
    if (!stands()) return;

    // Focus that fell back to the body does not count as moved by the passenger.
    const moved = document.activeElement !== focused && document.activeElement !== document.body;
    if (!moved && !document.querySelector('dialog[open]')) {
      const find = element('boarding-find-vehicle');
      takeFocus(find.hidden ? element('boarding-map') : find);
    }
    // Measured in the next frame, and only if the window still stands, so that a later departure
    // can keep these heights.
    requestAnimationFrame(() => {
      if (stands()) heights = measure();
    });
  }

  /** Those who go by keys see where the focus went; on a phone a ring would look like a choice. */
  function takeFocus(control: HTMLElement): void {
    // The mark is left out only if the element focused before showed a focus ring that was not
    // itself suppressed; the first key press or blur removes it.
    control.toggleAttribute('data-unasked', focusBefore?.matches(':focus-visible:not([data-unasked])') !== true);
    for (const end of ['keydown', 'blur']) {
      control.addEventListener(end, () => control.removeAttribute('data-unasked'), {once: true});
    }
    control.focus({preventScroll: true});
  }

  const measure = () => ({
    stage: visual.getBoundingClientRect().height,
    title: frame.querySelector('.boarding-title')?.getBoundingClientRect().height ?? 0,
  });

  function keepHeights(): void {
    // A departure that begins before the measurement falls back to measuring now. A height of 0 is
    // not written.
    const kept = heights ?? measure();
    heights = null;
    for (const [name, height] of Object.entries(kept)) {
      if (height) frame.style.setProperty(`--boarding-${name}-height`, `${height}px`);
    }
  }

  /** The page changed in a way that bears on what the stage may do. */
  function refresh(): void {
    if (latest && latest.phase !== 'closed') stage.show(latest);
  }

  return {
    controller,
    refresh,
    covered: () => covered,
    staged: stage.isTaken,
    stageState: stage.state,

    visibilityChanged(): void {
      if (!document.hidden) {
        refresh();
        return;
      }
      stage.pause();
      const {phase} = controller.state();
      // A waiting window is only paused and goes on when the page returns; `preparing`,
      // `departing` and `map` are closed for good.
      if (phase !== 'closed' && phase !== 'boarding') controller.close();
    },

    finderMoved(covers: boolean): void {
      finderCovers = covers;
      if (covers) stage.pause();
      else refresh();
    },
  };
}

export type BoardingWindow = ReturnType<typeof createWindow>;

/** What the module with the street scene gives. */
export interface GuideModule {
  createArchitecturalGuide(options: {container: HTMLElement; onState(state: SceneState): void}): GuideScene;
}

interface GuideScene {
  setStep(step: number): void;
  setActive(active: boolean): void;
  replay(): void;
  destroy(): void;
  /**
   * False counts as a failure, just as a rejection does.
   */
  ready: Promise<boolean>;
}

type SceneState = 'loading' | 'ready' | 'limited' | 'failed';
export type StageState = 'poster' | SceneState;

interface GuideOptions {
  container: HTMLElement;
  load(): Promise<GuideModule>;
  visible(): boolean;
  /** The device or its connection asks for little motion or data. */
  limited(): boolean;
  onState(state: StageState): void;
}

/**
 * Brings the 3D street scene onto its stage and takes it away again. Whatever arrives for a scene that is no longer
 * wanted is destroyed unseen, and after a failure nothing loads until the passenger asks once more.
 */
export function createGuide({container, load, visible, limited, onState}: GuideOptions) {
  let wanted = false;
  let failed = false;
  // Raised by each mount and each release. A mount remembers its own number, and a different one
  // after a wait tells it that it has been overtaken.
  let generation = 0;
  let pending = false;
  let scene: GuideScene | null = null;
  let step = 0;
  let shownStep: number | null = null;
  let last: SceneState = 'loading';

  // Silent while the page is hidden; the state stays in last, and show reports it once the page is
  // seen again.
  function report(state: SceneState) {
    if (wanted && visible()) onState(state);
  }

  function release() {
    generation++;
    scene?.destroy();
    scene = null;
    pending = false;
    shownStep = null;
    last = 'loading';
  }

  function fail() {
    // Comes first because release sets last back to loading, which would wipe out the failure.
    release();
    failed = true;
    last = 'failed';
    report('failed');
  }

  function present(shown: GuideScene, replay: boolean) {
    if (shownStep !== step) shown.setStep(step);
    shownStep = step;
    if (replay) shown.replay();
    shown.setActive(true);
  }

  async function mount() {
    const mine = ++generation;
    const current = () => mine === generation && wanted;
    pending = true;
    report('loading');
    try {
      const {createArchitecturalGuide} = await load();
      // Conditions may have changed during the load. Returning here leaves no scene, and pending
      // is cleared below, so a later show can start over.
      if (!current() || !visible() || limited()) return;

      const made = createArchitecturalGuide({
        container,
        onState(state) {
          if (!current()) return;
          last = state;
          if (state === 'failed') fail();
          else report(state);
        },
      });
      // The scene can report failed while it is still being made, when fail has no scene to
      // destroy yet; it is destroyed here instead.
      if (!current() || !visible() || limited() || failed) {
        made.destroy();
        return;
      }
      scene = made;
      present(made, false);

      const ready = await made.ready;
      if (!current()) return;
      if (!ready) throw new Error('The car of the guide did not load.');
      last = 'ready';
      report('ready');
    } catch {
      if (current()) fail();
    } finally {
      // A mount that was overtaken must not clear the flag of the newer one.
      if (mine === generation) pending = false;
    }
  }

  function stop() {
    wanted = false;
    release();
    onState('poster');
  }

  return {
    /** Answers whether the scene is, or is being, shown. */
    show(enabled: boolean, options: {step?: number; replay?: boolean} = {}): boolean {
      const {replay = false} = options;
      // Any other number is ignored and the step before it stays.
      if (options.step !== undefined && [0, 1, 2, 3].includes(options.step)) step = options.step;
      if (!enabled) {
        stop();
        return false;
      }
      wanted = true;
      if (limited()) {
        // A limited device loses the scene altogether, while a hidden page below only pauses it.
        release();
        onState('limited');
        return false;
      }
      if (!visible()) {
        scene?.setActive(false);
        return false;
      }
      if (replay) failed = false;
      if (failed) {
        onState('failed');
        return false;
      }
      if (scene) {
        present(scene, replay);
        // A scene still loading its car reports loading here, not ready.
        report(last);
        return true;
      }
      if (!pending) void mount();
      return true;
    },

    stop,

    state: () => ({wanted, failed, pending, mounted: scene !== null}),
  };
}

// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import {isView, type ViewName} from '../welcome-scene/welcome-phase.ts';
import type {WelcomeScene} from '../welcome-scene/welcome-scene.ts';

interface SceneEvents {
  ready(): void;
  failure(): void;
}

interface LifecycleOptions<Module> {
  /** Whether the scene could be seen at this moment. */
  active(): boolean;
  /** The passenger or the connection asks for little motion or data. */
  limited(): boolean;
  load(): Promise<Module>;
  mount(module: Module, events: SceneEvents): WelcomeScene;
  /** Told whether the still picture stands in for the scene. */
  fallback?(shown: boolean): void;
  theme?(): string;
}

/** Keeps the scene for as long as it can be seen, and the still picture in its place at all other times. */
export function createLifecycle<Module>({
  active,
  limited,
  load,
  mount,
  fallback = () => {},
  theme = () => 'dark',
}: LifecycleOptions<Module>) {
  let epoch = 0;
  let scene: WelcomeScene | null = null;
  let pending = false;
  let paused = false;
  let phase: ViewName = 'intro';

  const wanted = () => active() && !limited();

  function destroy(): void {
    epoch++;
    pending = false;
    const gone = scene;
    scene = null;
    gone?.destroy();
    fallback(true);
  }

  async function start(): Promise<void> {
    const mine = ++epoch;
    const current = () => mine === epoch;
    pending = true;
    fallback(true);
    try {
      const module = await load();
      if (!current() || !wanted()) return;
      const made = mount(module, {
        ready() {
          if (current() && wanted()) fallback(false);
        },
        failure() {
          if (current()) destroy();
        },
      });
      if (!current() || !wanted()) {
        made.destroy();
        return;
      }
      scene = made;
      made.setTheme(theme());
      made.setPhase(phase);
      made.setRunning(!paused);
    } catch {
      if (current()) destroy();
    } finally {
      if (current()) pending = false;
    }
  }

  function pause(flag: boolean): void {
    paused = flag;
    scene?.setRunning(!flag);
  }

  return {
    /** Brings the scene into line with what the page is like now. */
    sync(): void {
      if (!wanted()) destroy();
      else if (scene) {
        scene.setTheme(theme());
        scene.setRunning(!paused);
      } else if (!pending) void start();
    },

    setPhase(name: string): void {
      if (!isView(name)) return;
      phase = name;
      if (wanted()) scene?.setPhase(name);
    },

    pause,

    /** Plays the opening again; answers whether it does. */
    replay(): boolean {
      if (!wanted() || phase !== 'intro') return false;
      pause(false);
      return scene?.replay?.() ?? false;
    },

    destroy,
    state: () => ({pending, paused, phase, loaded: scene !== null}),
  };
}

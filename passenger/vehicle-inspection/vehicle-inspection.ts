import {GLTFLoader} from 'three/examples/jsm/loaders/GLTFLoader.js';
import {page} from '../../shared/page-scope.ts';
import {disposeObject} from '../active/vehicle/dispose-object.ts';
import {createHeroTheme} from '../hero-theme/hero-theme.ts';
import {createInspectionScene, type InspectionScene, type Presentation} from './inspection-scene.ts';

const ENTRANCE = 420; // ms
const LONGEST_FRAME = 80; // ms; a stall moves the picture no further

interface InspectionStageOptions {
  theme?: string;
  /** Nothing moves: the car stands at once, and a change of light is a jump. */
  reducedMotion?: boolean;
  presentation?: Presentation;
  modelUrl?: string;
  /** The first frame is drawn. */
  onReady?(): void;
  /** The stage has given up and is gone; told once at most. */
  onFailure?(): void;
}

export interface VehicleInspectionStage {
  /** Answers whether the light changes. */
  setTheme(name: string): boolean;
  setRunning(running: boolean): void;
  destroy(): void;
}

/**
 * Shows a car of the fleet by itself, on whatever ground the page has there. It draws while the car makes its entrance and
 * while the light changes, and then rests.
 */
export function mountVehicleInspection(
  container: HTMLElement,
  {
    theme: firstTheme = 'dark',
    reducedMotion = false,
    presentation = 'studio',
    modelUrl = '/models/passenger-hyundai-ioniq.glb',
    onReady = () => {},
    onFailure = () => {},
  }: InspectionStageOptions = {},
): VehicleInspectionStage {
  const theme = createHeroTheme(firstTheme);
  let scene: InspectionScene | null = null;
  let sizes: ResizeObserver | null = null;
  let destroyed = false;
  let running = false;
  /** The car stands in its place and can be drawn. */
  let prepared = false;
  let ready = false;
  let elapsed = 0;
  let last: number | null = null;
  let pending: number | null = null;

  function destroy(): void {
    if (destroyed) return;
    destroyed = true;
    if (pending !== null) cancelAnimationFrame(pending);
    sizes?.disconnect();
    scene?.canvas.removeEventListener('webglcontextlost', loseContext);
    scene?.dispose();
  }

  function fail(): void {
    if (destroyed) return;
    destroy();
    onFailure();
  }

  function loseContext(event: Event): void {
    event.preventDefault();
    fail();
  }

  function schedule(): void {
    if (destroyed || document.hidden || !prepared || pending !== null) return;
    pending = requestAnimationFrame(frame);
  }

  function frame(now: number): void {
    pending = null;
    if (destroyed || document.hidden || !prepared) return;
    const delta = last === null ? 0 : Math.min(LONGEST_FRAME, Math.max(0, now - last));
    last = now;
    if (running) {
      elapsed = Math.min(ENTRANCE, elapsed + delta);
      if (theme.state().transitioning) theme.step(delta);
    }

    const entrance = elapsed / ENTRANCE;
    try {
      scene?.draw(theme.state().weight, entrance ** 2 * (3 - 2 * entrance));
    } catch {
      fail();
      return;
    }
    if (!ready) {
      ready = true;
      onReady();
    }
    if (running && (elapsed < ENTRANCE || theme.state().transitioning)) schedule();
    else last = null;
  }

  async function load(stage: InspectionScene): Promise<void> {
    const {scene: loaded} = await new GLTFLoader().loadAsync(page.ostrelAssetUrl?.(modelUrl) || modelUrl);
    try {
      if (destroyed) return;
      stage.place(loaded);
    } finally {
      disposeObject(loaded);
    }
    if (!running) elapsed = ENTRANCE;
    await stage.compile();
    if (destroyed) return;
    prepared = true;
    last = null;
    schedule();
  }

  try {
    const stage = createInspectionScene(container, presentation === 'finder' ? 'finder' : 'studio');
    scene = stage;
    stage.canvas.addEventListener('webglcontextlost', loseContext);
    sizes = new ResizeObserver(() => {
      if (destroyed) return;
      stage.frame();
      schedule();
    });
    sizes.observe(container);
    load(stage).catch(fail);
  } catch {
    fail();
  }

  return {
    setTheme(name) {
      if (destroyed || !theme.set(name, {immediate: !ready || !running})) return false;
      schedule();
      return true;
    },

    setRunning(wanted) {
      const next = wanted && !reducedMotion;
      if (destroyed || next === running) return;
      running = next;
      last = null;
      if (running) {
        schedule();
        return;
      }
      if (pending !== null) cancelAnimationFrame(pending);
      pending = null;
      if (!prepared) return;
      elapsed = ENTRANCE;
      theme.finish();
      schedule();
    },

    destroy,
  };
}

import type {Theme} from '../../shared/lib/page.ts';

/** The drawn car that can be looked at from all sides. */
export interface VehicleInspection {
  setTheme(theme: Theme): void;
  setRunning(running: boolean): void;
  destroy(): void;
}

export interface InspectionModule {
  mountVehicleInspection(
    container: HTMLElement,
    options: {
      theme: Theme;
      reducedMotion: boolean;
      presentation: 'finder' | 'studio';
      modelUrl: string;
    } & InspectionEvents,
  ): VehicleInspection;
}

export interface InspectionEvents {
  /** The first frame is drawn. */
  onReady(): void;
  onFailure(): void;
}

interface VisualOptions<Module> {
  /** Whether the car is to be drawn at this moment. */
  active(): boolean;
  load(): Promise<Module>;
  mount(module: Module, events: InspectionEvents): VehicleInspection;
  /** Shows the car's picture, or takes it away for the car that is drawn. */
  fallback(picture: boolean): void;
  theme?(): Theme;
}

/** The life of the drawn car: one for each opening of the dialog, and none after it failed once. */
export function createVisualLifecycle<Module>({
  active,
  load,
  mount,
  fallback,
  theme = () => 'dark',
}: VisualOptions<Module>) {
  let view: VehicleInspection | null = null;
  let pending = false;
  let failed = false;
  /** Whatever belongs to an earlier one comes too late. */
  let ticket = 0;

  function release(): void {
    ticket++;
    pending = false;
    const left = view;
    view = null;
    left?.destroy();
    fallback(true);
  }

  function destroy(): void {
    release();
    failed = false;
  }

  async function draw(): Promise<void> {
    const mine = ++ticket;
    const stands = () => mine === ticket && active();
    const fail = () => {
      if (!stands()) return;
      release();
      failed = true;
    };
    pending = true;
    fallback(true);
    try {
      const module = await load();
      if (!stands()) return;
      const mounted = mount(module, {onReady: () => stands() && fallback(false), onFailure: fail});
      if (!stands()) {
        mounted.destroy();
        return;
      }
      view = mounted;
      mounted.setTheme(theme());
      mounted.setRunning(true);
    } catch {
      fail();
    } finally {
      if (mine === ticket) pending = false;
    }
  }

  return {
    /** To be called whenever anything changes that bears on `active`. */
    sync(): void {
      if (!active()) destroy();
      else if (view) view.setTheme(theme());
      else if (!pending && !failed) void draw();
    },
    destroy,
    state: () => ({pending, loaded: view !== null, failed}),
  };
}

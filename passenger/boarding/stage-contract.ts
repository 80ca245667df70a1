import type {Theme} from '../../shared/lib/page.ts';
import type {DepartureAnchor} from '../../shared/mobility-map/contract.ts';

/** The drawn street with the taxi at its kerb. Everything is in pixels of the stage's own element. */
export interface BoardingSceneApi {
  setTheme(theme: Theme): boolean;
  /** `departing` closes the door and drives off; while the map's car is unknown it waits with the door closed. */
  setPhase(phase: 'approach' | 'boarding' | 'departing'): void;
  setRunning(running: boolean): void;
  /** Spares the car a roll-in that has not begun: it stands there and opens its door. */
  settle(): void;
  /** Where the map shows the car, for the camera to rise to; null lets the car leave without it. */
  setHandoffTarget(anchor: DepartureAnchor | null): boolean;
  destroy(): void;
}

export interface BoardingSceneOptions {
  theme: Theme;
  modelUrl: string;
  /** The car rolls up to the kerb, unless its first frame takes longer than `arriveWithin` ms. */
  arrive: boolean;
  arriveWithin: number;
  /** The colour that the street fades into. */
  backdrop(): string | null;
  /** The room that the window leaves for the car; `x` and `y` are its centre. */
  presentationFrame(): {x: number; y: number; width: number; height: number} | null;
  onReady(): void;
  onFailure(): void;
  onDepartureEnd(): void;
}

export interface BoardingSceneModule {
  /** Builds the stage ahead of its mount, out of sight. */
  warmBoardingScene?(options: {
    modelUrl: string;
    modelBytes: ArrayBuffer;
    theme: Theme;
    signal: AbortSignal;
  }): Promise<{ready: boolean}>;
  mountBoardingScene(container: HTMLElement, options: BoardingSceneOptions): BoardingSceneApi;
}

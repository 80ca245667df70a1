export type Work = () => void;

/**
 * Moves the page's surfaces between its screens and the moments of a ride. Where motion may not run, a member answers
 * false, null or nothing, and its caller applies the new state at once.
 */
export interface JourneyMotion {
  /** Lets an element enter, from the frame that it shows when it is entering already. */
  animate(element: HTMLElement | null | undefined, options?: EntranceOptions): Animation | null;
  /** Entrance of a dialog that has just been opened. */
  dialog(dialog: HTMLDialogElement): void;
  /** Tells the maps whether anything lies over them; each key counts once. */
  cover(key: string, covered: boolean): void;
  /** Ends the entrances under way. */
  cancel(): void;
  menuEnterTiming(): {duration: number; easing: string};
  interruptMenuOpen(): void;

  /** The light along the searching sheet; anything but the first two turns it off. */
  aura(mode: 'searching' | 'accepted' | 'off'): void;
  auraStats(): object | null;
  /** ms of a duration token on this device. */
  ms(token: string): number;

  /** The hook of `show`: true when it calls `apply` itself, now or in its first frame. */
  transition(screenId: string, apply: Work, previousScreenId?: string): boolean;
  /** Runs work that measures the layout or moves a map once the surfaces have landed; without a hop in the next frame. */
  afterHop(work: Work): void;
  /** Runs work one frame after the surfaces have started to move; without a hop at once. */
  afterSurfaces(work: Work): void;
  hopping(): boolean;
  /** The ride's status as the page's styles know it. */
  phase(status: string | null): void;

  /** Where the searching sheet is seen. Ask before the ride screen is written. */
  foundFrom(): number | null;
  /** The ride panel rises out of the searching sheet. */
  found(
    panel: HTMLElement | null,
    options: {from: number | null; restingTop?: (() => number | null) | undefined},
  ): boolean;
  /** The ride's map shows the car: the light gathers there. */
  foundReveal(options?: {point?: {x: number; y: number} | null}): boolean;
  expectFound(): void;
  /** Holds the start of the ride's map until the panel has landed; false when no panel is about to rise. */
  deferRideScene(work: Work): boolean;

  /** Keeps the ride panel's top for this task, before the panel grows for the arrival. */
  arrivalPrepare(): number | null;
  arrivalFrom(): number | null;
  arrival(stage: HTMLElement, options: {from: number | null; live?: boolean}): boolean;
  /** `after` runs once when the window has gone, and never when the answer is false. */
  arrivalClose(stage: HTMLElement, options?: {after?: Work}): boolean;
  arrivalRunning(): 'open' | 'close' | '';
  arrivalSettled(): Promise<void> | null;
  arrivalEnd(): void;

  /** Keeps the ride screen in sight while the receipt rises over it; `onEnd` then runs once. */
  completion(options: CompletionOptions): boolean;
  holding(): boolean;

  /** The booking map appears, once in the page's life. */
  firstLight(root: HTMLElement): boolean;
  reveal(element: HTMLElement | null | undefined): Animation | null;
  stars(buttons: Iterable<HTMLButtonElement>, score: number): Animation[];
  /** The rows of a list rise the first time that the list has any. */
  firstRender(container: HTMLElement | null, rows?: Iterable<HTMLElement>): boolean;
  /** Runs the update inside a cross-fade, or answers false without running it. */
  themeChange(update: Work): boolean;

  pushing(): boolean;
  pushAllowed(from: string, to: string): boolean;
  /** Runs work once the page that is pushed has arrived; at once when none moves. */
  afterPush(work: Work): void;
  /** Settles when the pushed page is the visible screen. */
  swapPending(): Promise<void> | null;
  pendingScreen(): string | null;

  /** Call it right before a dialog is opened: marks the edge that it comes from. */
  prepareDialog(dialog: HTMLDialogElement): DialogEdge | null;
  /** True while the dialog leaves by motion. `after` runs once, unless the dialog is opened again before. */
  closeDialog(dialog: HTMLDialogElement | null, options?: {instant?: boolean; after?: Work}): boolean;
  destroy(): void;
}

export interface EntranceOptions {
  axis?: 'x' | 'y';
  /** px, or `100%`; 24 px on the strongest devices when left out. */
  offset?: number | '100%' | undefined;
  /** ms */
  duration?: number | undefined;
  allowHidden?: boolean;
}

export interface CompletionOptions {
  onEnd(): void;
  /** Lets the ride's map look back over the whole trip; a map that can't is frozen instead. */
  recap?: ((options: {durationMs: number; padding: {bottom: number}}) => unknown) | null | undefined;
  freeze?: Work | undefined;
}

export type DialogEdge = 'right' | 'bottom' | 'float';

declare global {
  interface PageNames {
    PassengerJourneyMotion: Partial<JourneyMotion>;
  }
}

/*
 * Drives a sheet at the foot of the screen from taps, keys, the wheel, drags and calls by the
 * page. A pointer press is recorded in #press, classified by its first real movement, followed
 * frame by frame and resolved on release into a resting state or a free size. Movement goes
 * through the SheetCompositor when it is open or says it can move the sheet; otherwise the height
 * itself is animated here. Both ways share the state, the free size and the measured heights.
 * Whatever starts a new movement first has to end the running press, glide or nudge, or two of
 * them would write the same styles.
 */
import {clamp} from '../clamp.ts';
import type {HapticKind, MotionProfile} from '../lib/ui-motion/contract.ts';
import {page} from '../page-scope.ts';
import {capOf, SheetCompositor} from './sheet-compositor.ts';
import {
  addSample,
  crosses,
  type Direction,
  GESTURE,
  glideDistance,
  isSheetState,
  nextState,
  releaseSpeed,
  type Sample,
  SHEET_STATES,
  type SheetState,
  swipeTarget,
} from './sheet-rules.ts';

/**
 * Each label names what the next tap on the grip does, so it has to agree with #onClick: from
 * expanded a tap collapses the sheet, from the other states it goes up.
 */
const GRIP_LABELS: Record<SheetState, string> = {
  collapsed: 'Разгъни информацията за пътуването',
  medium: 'Покажи повече информация за пътуването',
  expanded: 'Свий информацията за пътуването',
};

const CONTROLS = 'button, a, input, select, textarea';
/**
 * Wider than CONTROLS because it guards the start of a drag: text being edited and summaries must
 * keep their own pointer behaviour too.
 */
const EDITABLE = `${CONTROLS}, summary, [contenteditable]:not([contenteditable="false"])`;

interface SheetOptions {
  /**
   * Medium when left out.
   */
  initial?: SheetState;
  /** Called whenever another layout has been applied, just before `sheetchange`. */
  onChange?(state: SheetState): void;
  /** The passenger's own steps skip the middle height. */
  directExpand?: boolean;
  /** Further drag handles inside the sheet. */
  dragSelector?: string;
}

/** Where a gesture finds the sheet; also stands for the sheet at rest when a tap sets it off. */
export interface Grasp {
  /**
   * State before the gesture. A drag by height commits the expanded layout at once, so the sheet's
   * own state no longer tells where the drag began.
   */
  state: SheetState;
  top: number;
  bottom: number;
  height: number;
  /** Free size in px at which the sheet rested. */
  size: number | null;
  /**
   * Both limits stay 0 until the drag is actually followed, so they mean nothing for a tap or a
   * rejected press.
   */
  min: number;
  max: number;
  /** The highest height is that of the content, not a cap. */
  natural: boolean;
  /**
   * Last height within the limits, in whole pixels; the next move is compared with it to notice a
   * crossed mark.
   */
  next: number;
}

interface Press extends Grasp {
  pointerId: number;
  handle: HTMLElement;
  x: number;
  y: number;
  samples: Sample[];
  /**
   * A press begins undecided. Holding still arms it, and a move then makes it free, so it may rest
   * at any height; a mainly vertical move before that makes it a swipe, which ends in a state. A
   * sideways move is rejected, and a move that could not be followed is untracked.
   */
  mode: 'undecided' | 'armed' | 'rejected' | 'untracked' | 'swipe' | 'free';
  hold: ReturnType<typeof setTimeout> | undefined;
  frame: number;
  /** Height that the finger asks for, beyond the ends too. */
  raw: number;
}

export interface SheetMotion {
  phase: 'drag' | 'glide' | 'land';
  /** Viewport y of the visible top edge; null when the page itself changed the state. */
  fromTop: number | null;
  toTop: number | null;
  duration: number;
  easing: string;
}

/**
 * A sheet at the foot of the screen that rests at three heights and follows the finger between them. The heights
 * are not known beforehand: the style sheet says what each `data-sheet-state` shows, and the sheet measures it.
 */
export class RideBottomSheet {
  readonly element: HTMLElement;
  /**
   * Border-box heights in px, measured with no free size applied. A state is missing until it has
   * been measured.
   */
  readonly heights = new Map<SheetState, number>();
  /** Visible height from which the last drag out of the lowest state began; no drag goes below it. */
  collapsedHeight: number | null = null;
  /** ms on the page's clock of the last tap, key or lifted finger. */
  inputAt = Number.NEGATIVE_INFINITY;

  /**
   * May run ahead of `data-sheet-state`, since mark() can be called before the layout is applied.
   */
  #state: SheetState | null = null;
  #size: number | null = null;
  /**
   * Lets the first layout be announced even when the markup already carries the same
   * `data-sheet-state`.
   */
  #announced = false;
  /**
   * Set once a press is more than a tap, so that the click which the browser sends after it is
   * swallowed.
   */
  #dragged = false;
  #press: Press | null = null;
  #nudge: Animation | null = null;
  /**
   * Present exactly while a height glide runs, so it also serves as the flag for one. Calling it
   * jumps to the end of the glide.
   */
  #stopGlide: (() => void) | null = null;
  readonly #grip: HTMLElement | null;
  readonly #options: SheetOptions;
  readonly #compositor: SheetCompositor;

  constructor(element: HTMLElement, options: SheetOptions = {}) {
    this.element = element;
    this.#options = options;
    this.#compositor = new SheetCompositor(this);
    // Not passive, because #onWheel has to call preventDefault, which a passive listener may not
    // do.
    element.addEventListener('wheel', event => this.#onWheel(event), {passive: false});

    this.#grip = element.querySelector<HTMLElement>('[data-sheet-grip]');
    if (!this.#grip) return;

    this.#grip.addEventListener('click', event => this.#onClick(event));
    this.#grip.addEventListener('keydown', event => this.#onKey(event));
    const more = options.dragSelector ? element.querySelectorAll<HTMLElement>(options.dragSelector) : [];
    // The selector may match the grip as well; the Set keeps it from getting its listeners twice.
    for (const handle of new Set([this.#grip, ...more])) this.#listen(handle);

    this.setState(options.initial ?? 'medium', {animate: false});
    this.#watchHeight();
  }

  /** The state that the sheet is in or on its way to; null on an element without a grip. */
  get state(): SheetState | null {
    return this.#state;
  }

  /** Free size in px, which the style sheet applies instead of the state's own height. */
  get size(): number | null {
    return this.#size;
  }

  /**
   * Null hands the height back to the state's own layout. Each real change goes straight to the
   * style, so a measurement taken afterwards already sees it.
   */
  set size(px: number | null) {
    if (px === this.#size) return;
    this.#size = px;
    if (px === null) this.element.style.removeProperty('--ride-sheet-user-size');
    else this.element.style.setProperty('--ride-sheet-user-size', `${px}px`);
  }

  get pressed(): boolean {
    return this.#press !== null;
  }

  measured(state: SheetState): boolean {
    return this.heights.has(state);
  }

  /** Viewport y of a state's top edge; null before the state has been measured. */
  restingTop(state: SheetState): number | null {
    // Assumes that the sheet stands on the lower edge of the viewport: with a window of 800 px and
    // a height of 300 px the top edge is at 500.
    const height = this.heights.get(state);
    return height === undefined ? null : window.innerHeight - height;
  }

  advance(from: SheetState, direction: Direction): SheetState {
    return nextState(from, direction, this.#options.directExpand ?? false);
  }

  /** The page's own change of state. It ends whatever the passenger is doing with the sheet. */
  setState(state: SheetState, {animate = true} = {}): void {
    // The same state is still let through while the compositor is open, because the sheet may be
    // on its way there and has to be landed.
    if (!isSheetState(state) || (state === this.#state && !this.#compositor.isOpen)) return;

    // Read before #endPress clears the press. A followed drag has marked the element as resizing,
    // and that mark must be taken off below.
    const followed = this.#press?.mode === 'swipe' || this.#press?.mode === 'free';
    this.#endPress();
    if (this.#compositor.isOpen) {
      this.#compositor.landIn(state);
      return;
    }
    this.#stopGlide?.();

    const previous = this.#state;
    const {element} = this;
    const profile = page.OstrelUiMotion?.current();
    const moves = animate && previous !== null && typeof element.animate === 'function' && !isStill(profile);
    // Must be measured before the commit changes the layout. On the low tier this reading is
    // skipped, and #playNudge uses a fixed offset.
    const before = moves && profile && profile.tier !== 'low' ? element.getBoundingClientRect() : null;
    this.cancelNudge();
    this.size = null;
    this.commit(state);
    if (followed) this.endResize();
    if (moves) this.#playNudge(before, rises(previous, state), profile);
  }

  /** Moves the sheet to a resting state; `from` is the height at which a gesture let it go. */
  glideTo(
    state: SheetState,
    {from, speed = 0, origin}: {from?: number | undefined; speed?: number; origin?: SheetState} = {},
  ): void {
    if (this.#compositor.isOpen || this.#compositor.composited()) {
      this.#compositor.glide(state, {from, speed, origin});
      return;
    }

    const profile = page.OstrelUiMotion?.current();
    this.#stopGlide?.();
    const {element} = this;
    // After a drag by height #state is already expanded. For a swipe from medium to expanded only
    // `origin` shows that the state changed and a pulse is due.
    const changed = state !== (origin ?? this.#state);
    if (!element.style || typeof requestAnimationFrame !== 'function') {
      this.setState(state);
      return;
    }

    // The starting height has to be taken before setState, which removes the free size and applies
    // the target's layout.
    const start = from ?? element.getBoundingClientRect().height;
    this.setState(state, {animate: false});
    // setState returns early when the state is already the current one, as after a drag that ends
    // expanded. The free size must go all the same, or `end` would measure the finger's height.
    this.size = null;
    const end = element.getBoundingClientRect().height;
    const arrive = () => {
      this.endResize();
      this.#remember();
      if (changed) this.pulse('settle');
    };
    // With motion unwanted, no visible height or less than 2 px to go, the sheet is finished at
    // once, with the same closing steps as a glide.
    if (isStill(profile) || !(start > 0) || Math.abs(start - end) < 2) {
      arrive();
      return;
    }
    this.#glideHeight(start, end, speed, profile, arrive);
  }

  /** A step that no finger leads: the wheel's, or that of a press which could not be followed. */
  step(state: SheetState): void {
    if (this.#compositor.isOpen || this.#compositor.composited()) this.glideTo(state);
    else this.setState(state);
  }

  // ---- what the two ways of moving share

  /** Marks the state that the sheet is heading for; its layout may follow later. */
  mark(state: SheetState): void {
    this.#state = state;
    if (!this.#grip) return;
    this.#grip.setAttribute('aria-expanded', String(state !== 'collapsed'));
    this.#grip.setAttribute('aria-label', GRIP_LABELS[state]);
  }

  /** Applies a state's layout and tells everybody. */
  commit(state: SheetState): void {
    this.mark(state);
    this.commitLayout(state);
  }

  commitLayout(state: SheetState): void {
    // The attribute and the flag are set before anybody is told, so a listener that commits the
    // same state again stops here instead of looping.
    if (this.element.dataset['sheetState'] === state && this.#announced) return;
    this.#announced = true;
    this.element.dataset['sheetState'] = state;
    this.#options.onChange?.(state);
    this.element.dispatchEvent(new CustomEvent('sheetchange', {detail: state}));
  }

  startResize(): void {
    // While this mark stands the observer records no heights, so each start needs an endResize.
    this.element.dataset['sheetResizing'] = 'true';
  }

  endResize(): void {
    delete this.element.dataset['sheetResizing'];
    this.element.dispatchEvent(new CustomEvent('sheetresizeend'));
  }

  cancelNudge(): void {
    this.#nudge?.cancel();
    this.#nudge = null;
  }

  /** Lowest height of a drag that the style sheet asks for. */
  floor(style: CSSStyleDeclaration): number {
    // A missing, unreadable or zero value gives 92; '120px' gives 120.
    return Number.parseFloat(style.getPropertyValue('--ride-sheet-min-height')) || 92;
  }

  pulse(kind: HapticKind): void {
    // Reduced motion silences the pulses as well.
    if (page.OstrelMotion?.reduced() || isStill(page.OstrelUiMotion?.current())) return;
    try {
      page.OstrelHaptic?.(kind);
    } catch {
      // a missed pulse is no failure
    }
  }

  // ---- heights at rest

  #watchHeight(): void {
    if (typeof ResizeObserver !== 'function') return;
    new ResizeObserver(entries => {
      const height = entries.at(-1)?.borderBoxSize?.[0]?.blockSize ?? 0;
      const state = this.element.dataset['sheetState'];
      // Heights on the way, under a finger or at a free size belong to no state and would spoil
      // the map that later gestures rely on.
      const resting = !this.#compositor.isOpen && !this.#stopGlide && !this.#press && this.#size === null;
      if (height > 0 && resting && !this.element.dataset['sheetResizing'] && isSheetState(state)) {
        this.heights.set(state, height);
      }
    }).observe(this.element, {box: 'border-box'});
  }

  /** Takes the height of the state just reached, once nothing moves. */
  #remember(): void {
    if (typeof requestAnimationFrame !== 'function') return;
    // The observer ignores sizes during a glide and may have nothing new to report after it, so
    // the height is read here one frame later. The conditions are checked again because a new
    // gesture may have begun by then.
    requestAnimationFrame(() => {
      if (this.#press || this.#stopGlide || this.#compositor.isOpen || this.#size !== null || !this.#state) return;
      const {height} = this.element.getBoundingClientRect();
      if (height > 0) this.heights.set(this.#state, height);
    });
  }

  // ---- motion by height, for sheets that the compositor can't move

  #playNudge(before: DOMRect | null, up: boolean, profile: MotionProfile | undefined): void {
    // Where the sheet starts relative to its new place: 14 px lower when it rises, 8 px higher
    // when it sinks. With a measured box the real jump is used, up to 40 px: a top edge going from
    // 500 to 440 would give 60 and is cut to 40.
    let offset = up ? 14 : -8;
    if (before && before.height > 0) {
      const after = this.element.getBoundingClientRect();
      if (after.height > 0) offset = clamp(Math.round(before.top - after.top), -40, 40);
    }
    // The low tier shortens the way: 14 becomes 8 and -8 becomes -4.
    if (profile?.tier === 'low') offset = Math.round(offset * 0.55);
    if (offset === 0) return;
    try {
      this.#nudge = this.element.animate([{translate: `0 ${offset}px`}, {translate: '0 0'}], {
        duration: Math.round(240 * (profile?.durationFactor ?? 1)),
        easing: page.OstrelMotion?.easing('response') ?? 'cubic-bezier(.16,.96,.36,1)',
      });
    } catch {
      // the new state stands without it
    }
  }

  #glideHeight(
    start: number,
    end: number,
    speed: number,
    profile: MotionProfile | undefined,
    arrive: () => void,
  ): void {
    const {style} = this.element;
    // The inline cap is kept with its priority, because the glide overrides it and stop() has to
    // put it back.
    const cap = {value: style.getPropertyValue('max-height'), priority: style.getPropertyPriority('max-height')};
    const omega = profile?.tier === 'low' ? 0.022 : 0.017;
    const velocity = clamp(speed, -GESTURE.fastest, GESTURE.fastest);
    let began: number | null = null;
    let frame = 0;

    const stop = () => {
      // Only the glide that is current may clean up; a second call, or one from a replaced glide,
      // does nothing.
      if (this.#stopGlide !== stop) return;
      // Cleared before arrive(), whose event may lead a listener back into setState; by then this
      // glide must count as over.
      this.#stopGlide = null;
      cancelAnimationFrame(frame);
      style.removeProperty('max-height');
      if (cap.value) style.setProperty('max-height', cap.value, cap.priority);
      this.size = null;
      arrive();
    };
    const draw = (now: number) => {
      if (this.#stopGlide !== stop) return;
      // Time runs from the first drawn frame, so a delay before it does not shorten the glide.
      began ??= now;
      // A factor of 2 makes 300 ms count as 150, so the glide lasts twice as long. A factor of 0
      // is read as 1, which avoids dividing by zero.
      const t = (now - began) / (profile?.durationFactor || 1);
      const left = glideDistance(t, start - end, velocity, omega);
      // The time limit ends the glide whatever distance is left; stop() then drops the free size
      // and the state's own height takes over.
      if (t > 900 || (t > 60 && Math.abs(left) < 0.6)) {
        stop();
        return;
      }
      this.size = Math.round(end + left);
      frame = requestAnimationFrame(draw);
    };

    this.startResize();
    // The target's layout may have a lower max-height than the glide's starting height and would
    // cut it off.
    style.setProperty('max-height', 'none', 'important');
    this.size = Math.round(start);
    this.#stopGlide = stop;
    frame = requestAnimationFrame(draw);
  }

  // ---- the passenger's hand

  #onClick(event: MouseEvent): void {
    // A click by pointer has a detail of at least 1, while one made by Enter or Space has 0 and
    // must work even after a drag. The flag is cleared either way, so a drag costs one click at
    // most.
    const tail = this.#dragged && event.detail > 0;
    this.#dragged = false;
    if (tail) {
      event.preventDefault();
      return;
    }
    if (!this.#state) return;
    this.inputAt = timeOf(event);
    this.glideTo(this.#state === 'expanded' ? 'collapsed' : this.advance(this.#state, 1));
  }

  #onKey(event: KeyboardEvent): void {
    if (!this.#state) return;
    const targets: Record<string, SheetState> = {
      ArrowUp: this.advance(this.#state, 1),
      ArrowDown: this.advance(this.#state, -1),
      Home: 'collapsed',
      End: 'expanded',
    };
    // Keys not listed here, such as Tab and Enter, keep their usual effect, since preventDefault
    // comes after the match.
    const target = Object.hasOwn(targets, event.key) ? targets[event.key] : undefined;
    if (!target) return;
    event.preventDefault();
    this.inputAt = timeOf(event);
    this.glideTo(target);
  }

  #onWheel(event: WheelEvent): void {
    // Ctrl with the wheel is the browser's zoom. Small and upward turns are ignored: a deltaY of
    // 10 or -100 does nothing, 100 expands the sheet.
    if (!this.#options.directExpand || this.#state !== 'collapsed' || event.ctrlKey || event.deltaY < 18) return;
    const control = event.target instanceof Element ? event.target.closest(CONTROLS) : null;
    // Other controls keep the wheel for themselves; the grip matches the selector too but belongs
    // to the sheet.
    if (control && control !== this.#grip) return;
    event.preventDefault();
    this.step('expanded');
  }

  #listen(handle: HTMLElement): void {
    handle.addEventListener('pointerdown', event => this.#onDown(event, handle));
    handle.addEventListener('pointermove', event => this.#onMove(event, handle));
    handle.addEventListener('pointerup', event => this.#onUp(event, handle));
    handle.addEventListener('pointercancel', event => this.#onCancel(event, handle));
    handle.addEventListener('lostpointercapture', event => {
      // On touch a child of the handle may hold the pointer first. Moving the capture to the
      // handle makes the child report a loss, which bubbles up here and must not cancel the press
      // while the handle holds the pointer.
      if (event.target === handle || !handle.hasPointerCapture?.(event.pointerId)) this.#onCancel(event, handle);
    });
  }

  #onDown(event: PointerEvent, handle: HTMLElement): void {
    if (this.#press || !this.#state || !event.isPrimary || event.button > 0) return;
    if (handle !== this.#grip && event.target instanceof Element && event.target.closest(EDITABLE)) return;

    this.#dragged = false;
    // Running glides end before the box is read. A height glide jumps to its end, so the press
    // begins from a resting height and #size no longer holds a height from the way.
    this.#stopGlide?.();
    this.#compositor.stopGlide();
    const box = this.#compositor.box ?? this.element.getBoundingClientRect();
    const press: Press = {
      pointerId: event.pointerId,
      handle,
      x: event.clientX,
      y: event.clientY,
      samples: [{time: timeOf(event), y: event.clientY}],
      mode: 'undecided',
      hold: undefined,
      frame: 0,
      state: this.#state,
      top: box.top,
      bottom: box.bottom,
      height: box.height,
      size: this.#size,
      min: 0,
      max: 0,
      natural: false,
      next: box.height,
      raw: box.height,
    };
    this.#press = press;
    try {
      handle.setPointerCapture(event.pointerId);
    } catch {
      // the moves still reach the handle while the finger is on it
    }
    // A sheet without height can't be dragged, so it can't be armed either. An armed press counts
    // as dragged even if the finger doesn't move, and the click after it is swallowed.
    if (box.height > 0) {
      press.hold = setTimeout(() => {
        if (this.#press !== press || press.mode !== 'undecided') return;
        press.mode = 'armed';
        this.#dragged = true;
        this.element.dataset['sheetHolding'] = 'true';
        this.pulse('grab');
      }, GESTURE.hold);
    }
  }

  #onMove(event: PointerEvent, handle: HTMLElement): void {
    const press = this.#pressOf(event, handle);
    if (!press) return;
    // Samples are gathered from the first move, before the mode is known, so that the release
    // speed covers the whole press.
    addSample(press.samples, {time: timeOf(event), y: event.clientY});
    if (press.mode === 'rejected' || press.mode === 'untracked') return;

    const dx = event.clientX - press.x;
    const dy = event.clientY - press.y;
    if (press.mode === 'undecided' || press.mode === 'armed') {
      if (Math.max(Math.abs(dx), Math.abs(dy)) < GESTURE.slop) return;
      const armed = press.mode === 'armed';
      clearTimeout(press.hold);
      // Equal distances count as sideways: 12 px across and 12 px up is rejected, 5 across and 12
      // up is a swipe. An armed press follows the finger in either case.
      if (!armed && Math.abs(dx) >= Math.abs(dy)) {
        press.mode = 'rejected';
        this.#dragged = true;
        return;
      }
      this.#dragged = true;
      if (!this.#startFollowing(press)) {
        press.mode = 'untracked';
        return;
      }
      press.mode = armed ? 'free' : 'swipe';
    }
    // Upward movement makes dy negative and the sheet taller: 300 px with a dy of -50 asks for
    // 350.
    this.#follow(press, press.height - dy);
  }

  /**
   * Prepares the limits of a drag and returns false when the sheet can't follow the finger. It
   * runs before the press gets its swipe or free mode.
   */
  #startFollowing(press: Press): boolean {
    const {element} = this;
    if (!(press.height > 0) || !element.style || typeof requestAnimationFrame !== 'function') return false;
    if (this.#compositor.isOpen || this.#compositor.composited()) return this.#compositor.open(press);

    this.startResize();
    if (press.state === 'collapsed') this.collapsedHeight = press.height;
    // With a free size the height is the passenger's choice and says nothing about the state.
    if (press.size === null) this.heights.set(press.state, press.height);
    // The lower limit is at most the present height, so the sheet doesn't jump when the drag
    // begins.
    press.min = Math.min(press.height, this.collapsedHeight ?? this.floor(getComputedStyle(element)));
    this.cancelNudge();
    this.size = null;
    // The whole drag runs in the expanded layout, so listeners hear of `expanded` before the
    // finger has chosen anything. The highest height is measured with no free size, and the
    // starting height is put back in the same task, so nothing is painted in between.
    this.commit('expanded');
    const full = element.getBoundingClientRect().height;
    const cap = capOf(element);
    press.natural = cap === null || full < cap;
    press.max = Math.max(press.height, full);
    this.size = press.height;
    return true;
  }

  #follow(press: Press, raw: number): void {
    const next = Math.round(clamp(raw, press.min, press.max));
    if (press.mode === 'free') {
      // Limits and known resting heights are the marks that can be felt; a swipe gives no such
      // pulses because it doesn't stop at them.
      const marks = [press.min, press.max, ...this.heights.values()];
      if (crosses(marks, press.next, next)) this.pulse('detent');
    }
    press.next = next;
    press.raw = raw;
    // At most one frame is waiting. It reads the latest values when it runs, so several moves
    // before one paint cost a single style change.
    press.frame ||= requestAnimationFrame(() => {
      press.frame = 0;
      if (this.#press !== press) return;
      if (this.#compositor.isOpen) this.#compositor.place(press.bottom - this.#compositor.banded(press.raw, press));
      else this.size = press.next;
    });
  }

  #onUp(event: PointerEvent, handle: HTMLElement): void {
    const press = this.#pressOf(event, handle);
    if (!press) return;
    this.inputAt = timeOf(event);
    // Ended before any movement starts, so that setState doesn't take the press for one still
    // being followed. The local `press` keeps what the release needs.
    this.#endPress();

    const dx = event.clientX - press.x;
    const dy = event.clientY - press.y;
    // Worked out from the release itself, since the last requested frame may have been cancelled.
    // Without a followed drag both limits are 0 and the result isn't used.
    const size = Math.round(clamp(press.height - dy, press.min, press.max));
    switch (press.mode) {
      case 'armed':
        this.#compositor.resume();
        break;
      case 'free':
        this.#releaseFree(press, size);
        break;
      case 'swipe': {
        const speed = releaseSpeed(press.samples, this.inputAt);
        const target = swipeTarget({
          from: press.state,
          dy,
          speed,
          windowHeight: window.innerHeight || 800,
          direct: this.#options.directExpand ?? false,
        });
        // The sign turns because y grows downwards while height grows upwards.
        this.glideTo(target, {from: size, speed: -speed, origin: press.state});
        break;
      }
      default:
        if (Math.max(Math.abs(dx), Math.abs(dy)) < GESTURE.tap) {
          this.#compositor.resume();
          break;
        }
        this.#dragged = true;
        // A vertical press that was not followed still moves the sheet one step: a dy of -30 with
        // a dx of 5 goes up.
        if (press.mode !== 'rejected' && Math.abs(dy) > Math.abs(dx)) {
          this.step(this.advance(press.state, dy < 0 ? 1 : -1));
        } else {
          this.#compositor.resume();
        }
    }
  }

  #releaseFree(press: Press, size: number): void {
    // The drag's lower limit can lie under the measured collapsed height, so the higher of the two
    // is the base for snapping.
    const lowest = Math.max(press.min, this.heights.get('collapsed') ?? 0);
    if (size <= lowest + GESTURE.snapLow) {
      this.glideTo('collapsed', {from: size, origin: press.state});
    } else if (press.natural && size >= press.max - GESTURE.snapHigh) {
      // Snapping to the top needs the content's own height as the limit. Under a cap the sheet
      // keeps the released size instead.
      this.glideTo('expanded', {from: size, origin: press.state});
    } else if (this.#compositor.isOpen) {
      this.#compositor.release('expanded', {size});
    } else {
      // The free size rests on the expanded layout that the drag committed, so the state stays
      // `expanded`.
      this.size = size;
      this.endResize();
      this.pulse('settle');
    }
  }

  /** The platform took the pointer away: a followed drag goes back to where it began. */
  #onCancel(event: PointerEvent, handle: HTMLElement): void {
    const press = this.#pressOf(event, handle);
    if (!press) return;
    this.#endPress();
    if (press.mode !== 'swipe' && press.mode !== 'free') {
      this.#compositor.resume();
    } else if (this.#compositor.isOpen) {
      // A free size belongs to the expanded layout, which is why that state is restored together
      // with it.
      if (press.size === null) this.#compositor.release(press.state, {instant: true});
      else this.#compositor.release('expanded', {instant: true, size: press.size});
    } else {
      this.setState(press.state, {animate: false});
      // Has to follow setState, which clears the free size.
      this.size = press.size;
      this.endResize();
    }
  }

  #pressOf(event: PointerEvent, handle: HTMLElement): Press | null {
    const press = this.#press;
    // Events of other pointers or handles, and those arriving after the press has ended, find
    // nothing here and are ignored.
    return press?.pointerId === event.pointerId && press.handle === handle ? press : null;
  }

  #endPress(): void {
    const press = this.#press;
    // Cleared before the capture is released, so the resulting `lostpointercapture` finds no press
    // and isn't taken for a cancelled drag.
    this.#press = null;
    delete this.element.dataset['sheetHolding'];
    if (!press) return;
    clearTimeout(press.hold);
    if (press.frame) cancelAnimationFrame(press.frame);
    try {
      press.handle.releasePointerCapture(press.pointerId);
    } catch {
      // it had been released already
    }
  }
}

/**
 * Relies on SHEET_STATES being listed from lowest to highest.
 */
const rises = (from: SheetState | null, to: SheetState) =>
  from !== null && SHEET_STATES.indexOf(to) > SHEET_STATES.indexOf(from);

/** Whether motion is unwanted; without a profile the device's own setting tells. */
function isStill(profile: MotionProfile | undefined): boolean {
  return profile?.reduced ?? matchMedia('(prefers-reduced-motion: reduce)').matches;
}

/** The event's moment on the page's clock. */
function timeOf(event: Event): number {
  return event.timeStamp > 0 ? event.timeStamp : performance.now();
}

declare global {
  interface PageNames {
    RideBottomSheet: typeof RideBottomSheet;
  }
}

import {clamp} from '../clamp.ts';
import type {ReleaseSpring} from '../lib/ui-motion/contract.ts';
import {page} from '../page-scope.ts';
import type {Grasp, RideBottomSheet, SheetMotion} from './ride-bottom-sheet.ts';
import {GESTURE, rubberBand, type SheetState} from './sheet-rules.ts';

/** px that the moving box reaches below the screen, so that the rubber band uncovers nothing. */
const BACKING = 40;

/** Opaque to the eye, but still a stacking context: a fade that starts from here costs no layout. */
const FULL = 0.999;

const FADING_ROWS = 4;

/** ms after an input within which a change of layout still counts as caused by it. */
const INPUT_WINDOW = 430;
const SHORTEST = 0.6; // of a glide's own time, when it has to end within that window

/** Inline styles that the moving box needs and that come back when it lands. */
const BORROWED = ['max-height', 'top', 'bottom'] as const;

interface Gesture {
  /** Viewport y of the visible top edge now, of the bottom edge, and of the top edge at the start. */
  top: number;
  readonly bottom: number;
  readonly y0: number;
  /** Viewport y at which the layout puts the box; the sheet's translation is `top - base`. */
  base: number;
  /** The box's inline top. */
  used: number;
  tallest: number;
  readonly min: number;
  /** The content ends before any cap: a pull goes no further than there is something to see. */
  natural: boolean;
  readonly content: HTMLElement | null;
  readonly anchor: HTMLElement | null;
  readonly rows: HTMLElement[];
  /** The anchor's offset below the top edge in the tallest layout, and how much larger it was at the start. */
  after: number;
  d0: number;
  entering: HTMLElement[];
  condense: HTMLElement[];
  layout: SheetState;
  /** Where the content ends in the tallest layout. */
  end: number;
  readonly riders: HTMLElement[];
  readonly inline: {name: string; value: string; priority: string}[];
  animations: Animation[];
  target: SheetState | null;
  size: number | null;
  start: SheetState | null;
  gliding: boolean;
  deadline: ReturnType<typeof setTimeout> | undefined;
  cancelSettle: () => void;
}

/**
 * Moves a sheet that stands on the lower edge of the screen by translation alone. When a gesture begins, the sheet
 * takes its tallest layout once; what follows costs no layout until it lands. What sits on its top edge, its
 * riders, travels along, and the content holds its anchor where the passenger last saw it.
 */
export class SheetCompositor {
  readonly #sheet: RideBottomSheet;
  #gesture: Gesture | null = null;

  // By state, as last seen: the anchor's offset, the rows that the layout hides, and the content's end.
  readonly #anchorOffsets = new Map<SheetState, number>();
  readonly #hidden = new Map<SheetState, Set<HTMLElement>>();
  readonly #ends = new Map<SheetState, number>();

  constructor(sheet: RideBottomSheet) {
    this.#sheet = sheet;
  }

  get isOpen(): boolean {
    return this.#gesture !== null;
  }

  /** The visible box while a gesture is open, known without a layout. */
  get box(): {top: number; bottom: number; height: number} | null {
    const gesture = this.#gesture;
    return gesture && {top: gesture.top, bottom: gesture.bottom, height: gesture.bottom - gesture.top};
  }

  /** Whether the sheet can move this way. A card that floats above the lower edge can't. */
  composited(): boolean {
    const {element} = this.#sheet;
    try {
      return (
        typeof page.OstrelMotion?.release === 'function' &&
        typeof element.animate === 'function' &&
        element.hasAttribute('data-sheet-riders') &&
        typeof requestAnimationFrame === 'function' &&
        CSS.supports?.('translate', '0 1px') !== false &&
        /^-?0(?:\.0+)?px$/.test(getComputedStyle(element).bottom)
      );
    } catch {
      return false;
    }
  }

  /** A glide to a resting state, out of a gesture or from rest. */
  glide(
    state: SheetState,
    {from, speed, origin}: {from: number | undefined; speed: number; origin: SheetState | undefined},
  ): void {
    const sheet = this.#sheet;
    const start = origin ?? sheet.state;
    if (!this.#gesture) {
      if (state === sheet.state && sheet.size === null && from === undefined) return;
      const box = sheet.element.getBoundingClientRect();
      if (page.OstrelUiMotion?.current().reduced || !(box.height > 0) || !sheet.state) {
        sheet.setState(state, {animate: false});
        sheet.size = null;
        sheet.endResize();
        return;
      }
      const {top, bottom, height} = box;
      this.open(
        {state: sheet.state, top, bottom, height, size: sheet.size, min: 0, max: 0, natural: false, next: height},
        {target: state},
      );
    }
    if (this.#gesture) this.#gesture.start ??= start;
    this.release(state, {
      velocity: -clamp(speed, -GESTURE.fastest, GESTURE.fastest) * 1000,
      response: from === undefined,
    });
  }

  /** Opens the gesture, or takes up the open one, and tells the grasp how far it reaches. */
  open(grasp: Grasp, {target}: {target?: SheetState} = {}): true {
    const gesture = this.#gesture ?? this.#begin(grasp, target);
    if (gesture.layout !== 'expanded') {
      gesture.layout = 'expanded';
      this.#sheet.commit('expanded');
    }
    grasp.min = gesture.min;
    grasp.max = gesture.tallest;
    grasp.natural = gesture.natural;
    grasp.height = gesture.bottom - gesture.top;
    grasp.next = clamp(grasp.height, gesture.min, gesture.tallest);
    return true;
  }

  #begin(grasp: Grasp, target: SheetState | undefined): Gesture {
    const sheet = this.#sheet;
    const {element} = sheet;
    const {top, bottom, height, state} = grasp;
    const free = grasp.size !== null;

    // Everything that is read of the starting layout is read before the first write.
    const content = element.querySelector<HTMLElement>('[data-sheet-content]');
    const marked = content?.querySelector<HTMLElement>('[data-sheet-anchor]') ?? null;
    const anchor = marked && isShown(marked) ? marked : null;
    const rows = this.rows(content);
    const hiddenAtStart = hiddenRows(rows);
    const riders = this.riders();
    const before = anchor ? anchor.getBoundingClientRect().top - top : 0;
    const style = getComputedStyle(element);
    const floor = sheet.floor(style);
    const layoutTop = Number.parseFloat(style.top) || 0;
    const inline = BORROWED.map(name => ({
      name,
      value: element.style.getPropertyValue(name),
      priority: element.style.getPropertyPriority(name),
    }));

    if (!free) {
      sheet.heights.set(state, height);
      this.#hidden.set(state, hiddenAtStart);
      if (anchor) this.#anchorOffsets.set(state, before);
    }
    if (state === 'collapsed') sheet.collapsedHeight = height;

    sheet.cancelNudge();
    sheet.startResize();
    // Whoever hears of the new layout can tell by this that the sheet is moving, and measures nothing.
    element.style.translate = '0px 0px';
    sheet.size = null;
    sheet.commit('expanded');

    const min = Math.min(height, sheet.collapsedHeight ?? floor);
    const cap = capOf(element);
    const tallest = cap === null ? Math.max(height, element.getBoundingClientRect().height) : Math.max(min, cap);
    const known = target && sheet.heights.get(target);
    const base = known === undefined ? top : bottom - clamp(known, 0, tallest);

    const entering = rows.filter(row => hiddenAtStart.has(row)).slice(0, FADING_ROWS);
    const collapsing = this.#hidden.get('collapsed');
    const condense = rows.filter(row => collapsing?.has(row) && !hiddenAtStart.has(row)).slice(0, FADING_ROWS);
    const gesture: Gesture = {
      top,
      bottom,
      y0: top,
      base,
      used: layoutTop + base - top,
      tallest,
      min,
      natural: cap === null,
      content,
      anchor,
      rows,
      after: 0,
      d0: 0,
      entering: anchor ? entering : [],
      condense: anchor ? condense : [],
      layout: 'expanded',
      end: 0,
      riders,
      inline,
      animations: [],
      target: null,
      size: null,
      start: null,
      gliding: false,
      deadline: undefined,
      cancelSettle: () => {},
    };

    element.style.setProperty('top', `${gesture.used}px`, 'important');
    element.style.setProperty('bottom', 'auto', 'important');
    element.style.setProperty('max-height', 'none', 'important');
    sheet.size = tallest + BACKING;
    translate(element, top - base);
    for (const node of [element, ...riders, ...(content ? [content] : [])]) {
      if (node !== element) translate(node, 0);
      node.style.willChange = 'translate';
    }
    for (const row of gesture.entering) row.style.opacity = '0';
    for (const row of gesture.condense) row.style.opacity = String(FULL);

    // The one layout of the gesture.
    const box = element.getBoundingClientRect();
    const hiddenNow = hiddenRows(rows);
    this.#hidden.set('expanded', hiddenNow);
    if (anchor) {
      gesture.after = anchor.getBoundingClientRect().top - box.top;
      gesture.d0 = before - gesture.after;
      this.#anchorOffsets.set('expanded', gesture.after);
      gesture.entering = gesture.entering.filter(row => !hiddenNow.has(row));
    }
    gesture.end = this.naturalHeight();
    if (gesture.end > 0 && gesture.end < tallest) {
      gesture.tallest = Math.max(height, gesture.end);
      gesture.natural = true;
    }
    this.#forgetOldHeights(gesture, free ? null : state);

    this.#gesture = gesture;
    this.#tell({phase: 'drag', fromTop: top, toTop: top, duration: 0, easing: ''});
    this.place(top);
    return gesture;
  }

  /** Heights that were taken while the content ended elsewhere are measured afresh when they are next needed. */
  #forgetOldHeights({end, tallest}: Gesture, current: SheetState | null): void {
    const {heights} = this.#sheet;
    for (const state of [...heights.keys()]) {
      const taken = this.#ends.get(state);
      if (state !== current && (taken === undefined || Math.abs(taken - end) > 0.5)) heights.delete(state);
    }
    if (current) this.#ends.set(current, end);
    if (end > 0) {
      heights.set('expanded', Math.min(tallest, end));
      this.#ends.set('expanded', end);
    }
  }

  /** Height shown for the one that the finger asks for. */
  banded(raw: number, {min, max}: Grasp): number {
    return rubberBand(raw, min, max);
  }

  /** One frame of a drag: translations and the opacity of a few rows, nothing that needs a layout. */
  place(top: number): void {
    const gesture = this.#gesture;
    if (!gesture) return;
    const {y0, bottom, tallest, content, anchor, d0, entering, condense} = gesture;
    gesture.top = top;
    translate(this.#sheet.element, top - gesture.base);
    for (const rider of gesture.riders) translate(rider, top - y0);
    if (!content || !anchor) return;

    const rise = y0 - (bottom - tallest);
    const up = rise > 0 ? clamp((y0 - top) / rise, 0, 1) : 1;
    const collapsed = this.#sheet.heights.get('collapsed');
    const fall = condense.length > 0 && collapsed !== undefined ? bottom - collapsed - y0 : 0;
    const down = fall > 0 ? clamp((top - y0) / fall, 0, 1) : 0;
    translate(content, d0 * (1 - up) + (this.offsetFor('collapsed') - d0) * down);
    for (const row of entering) fade(row, up);
    for (const row of condense) fade(row, 1 - down);
  }

  /** Translation of the content that shows the anchor where a state's own layout puts it. */
  offsetFor(state: SheetState): number {
    const gesture = this.#gesture;
    const offset = this.#anchorOffsets.get(state);
    return gesture?.anchor && gesture.layout === 'expanded' && offset !== undefined ? offset - gesture.after : 0;
  }

  /** Lets the sheet go towards a resting state, or towards a free size. */
  release(
    target: SheetState,
    {
      velocity = 0,
      size = null,
      instant = false,
      response = false,
    }: {
      /** px/s of the visible top, positive downwards. */
      velocity?: number;
      size?: number | null;
      instant?: boolean;
      response?: boolean;
    } = {},
  ): void {
    const gesture = this.#gesture;
    const motion = page.OstrelMotion;
    if (!gesture) return;
    this.stopGlide();

    const sheet = this.#sheet;
    const {element} = sheet;
    const unseen = !sheet.measured(target) || (!gesture.content && gesture.layout !== target);
    if (size === null && unseen) this.#visit(gesture, target);
    if (target !== sheet.state) sheet.mark(target);
    gesture.target = target;
    gesture.size = size;

    const from = gesture.top;
    const restingTop = gesture.bottom - clamp(size ?? sheet.heights.get(target) ?? 0, 0, gesture.tallest);
    const distance = restingTop - from;
    const changes = !instant && (size !== null || target !== gesture.start);
    const still = instant || !motion || motion.reduced() || page.OstrelUiMotion?.current().reduced;
    const spring = still || Math.abs(distance) < 1 ? null : this.#spring(gesture, distance, velocity, response);
    if (!spring || spring.duration <= 0) {
      this.land(restingTop);
      if (changes) sheet.pulse('settle');
      return;
    }

    const {duration, easing, landAt} = spring;
    const fades = this.#fades(gesture, size === null ? target : null);
    if (Math.abs(restingTop - gesture.base) >= 0.5) this.#moveBox(gesture, restingTop);

    const timing = {duration, easing};
    const glide = (node: HTMLElement, start: number, end: number) => {
      translate(node, end);
      if (Math.abs(end - start) < 0.01) return;
      this.#animate(gesture, node, {translate: `0px ${start}px`}, {translate: `0px ${end}px`}, timing);
    };
    glide(element, from - gesture.base, restingTop - gesture.base);
    for (const rider of gesture.riders) glide(rider, from - gesture.y0, restingTop - gesture.y0);
    if (gesture.content && gesture.anchor) {
      glide(gesture.content, translation(gesture.content), size === null ? this.offsetFor(target) : 0);
    }
    for (const {row, from: start, to} of fades) {
      const token = to > 0 ? 'effect' : 'exit';
      row.style.opacity = String(to);
      this.#animate(
        gesture,
        row,
        {opacity: start},
        {opacity: to},
        {duration: motion?.ms(token) || duration, easing: motion?.easing(token) ?? 'ease'},
      );
    }

    gesture.top = restingTop;
    gesture.gliding = true;
    element.dataset['sheetGliding'] = 'true';
    this.#tell({phase: 'glide', fromTop: from, toTop: restingTop, duration, easing});
    if (changes) {
      if (motion?.haptic) gesture.cancelSettle = motion.haptic('settle', landAt ?? duration);
      else sheet.pulse('settle');
    }

    const {animations} = gesture;
    const arrive = () => {
      if (this.#gesture === gesture && gesture.animations === animations && gesture.gliding) this.land(restingTop);
    };
    gesture.deadline = setTimeout(arrive, duration + 80);
    Promise.all(animations.map(({finished}) => finished)).then(arrive, () => {});
  }

  /** The glide's spring. One that ends in a new layout is hurried a little, to land while the input still counts. */
  #spring(gesture: Gesture, distance: number, velocity: number, response: boolean): ReleaseSpring | null {
    const motion = page.OstrelMotion;
    if (!motion) return null;
    const height = gesture.bottom - gesture.top;
    const banded = height > gesture.tallest + 0.5 || height < gesture.min - 0.5;
    const towards = Math.sign(distance) * velocity;
    const spring = response
      ? motion.response(distance)
      : motion.release({distance, velocity: banded ? Math.max(0, towards) : towards});

    const landsIn = gesture.size === null ? gesture.target : 'expanded';
    const left = this.#sheet.inputAt + INPUT_WINDOW - performance.now();
    if (landsIn === gesture.layout || left <= 0 || left >= spring.duration) return spring;
    const hurry = Math.max(SHORTEST, left / spring.duration);
    return {
      ...spring,
      duration: Math.round(spring.duration * hurry),
      landAt: spring.landAt === null ? null : Math.round(spring.landAt * hurry),
    };
  }

  /** Applies a state's layout inside the tall box to learn its height, without moving what the passenger sees. */
  #visit(gesture: Gesture, target: SheetState): void {
    const sheet = this.#sheet;
    const {element} = sheet;
    const {content, anchor} = gesture;
    const shownAt = content && anchor ? gesture.after + translation(content) : 0;
    const known = sheet.heights.get(target);
    if (known !== undefined) this.#moveBox(gesture, gesture.bottom - clamp(known, 0, gesture.tallest));

    gesture.layout = target;
    sheet.commit(target);
    element.style.removeProperty('max-height');
    const cap = capOf(element) ?? Number.POSITIVE_INFINITY;
    element.style.setProperty('max-height', 'none', 'important');

    if (content && anchor) {
      const moved = translation(content);
      const offset = anchor.getBoundingClientRect().top - moved - element.getBoundingClientRect().top;
      this.#anchorOffsets.set(target, offset);
      translate(content, shownAt - offset);
    }
    if (content) {
      const hidden = hiddenRows(gesture.rows);
      this.#hidden.set(target, hidden);
      for (const row of gesture.entering) if (!hidden.has(row)) fade(row, 1);
    }
    sheet.heights.set(target, this.naturalHeight(cap) || gesture.bottom - gesture.top);
    this.#ends.set(target, gesture.end);
  }

  /** Puts the layout's box elsewhere while the sheet stays where it is seen. */
  #moveBox(gesture: Gesture, base: number): void {
    gesture.used += base - gesture.base;
    gesture.base = base;
    this.#sheet.element.style.setProperty('top', `${gesture.used}px`, 'important');
    translate(this.#sheet.element, gesture.top - base);
  }

  /** Rows that come or go on the way to a state; none go on the way to a free size. */
  #fades({rows, layout}: Gesture, target: SheetState | null): {row: HTMLElement; from: number; to: number}[] {
    const tallest = this.#hidden.get('expanded');
    const leaving = target && layout === 'expanded' ? this.#hidden.get(target) : undefined;
    return rows
      .filter(row => !tallest?.has(row))
      .map(row => ({row, from: opacityOf(row), to: leaving?.has(row) ? 0 : FULL}))
      .filter(({from, to}) => Math.abs(from - to) > 0.001);
  }

  #animate(
    gesture: Gesture,
    node: HTMLElement,
    from: Keyframe,
    to: Keyframe,
    timing: {duration: number; easing: string},
  ): void {
    try {
      gesture.animations.push(node.animate([from, to], timing));
    } catch {
      // it stands at its end already
    }
  }

  /** Halts a glide where it is seen; the gesture stays open for the finger. */
  stopGlide(): void {
    const gesture = this.#gesture;
    if (!gesture?.gliding) return;
    for (const animation of gesture.animations) {
      try {
        animation.commitStyles();
      } catch {
        // what is no longer shown keeps its end value
      }
      animation.cancel();
    }
    gesture.animations = [];
    gesture.gliding = false;
    clearTimeout(gesture.deadline);
    gesture.cancelSettle();
    delete this.#sheet.element.dataset['sheetGliding'];
    gesture.top = gesture.base + translation(this.#sheet.element);
  }

  /** Lets a halted sheet go on to where it was heading. */
  resume(): void {
    const gesture = this.#gesture;
    const target = gesture?.target ?? this.#sheet.state;
    if (!gesture || gesture.gliding || this.#sheet.pressed || !target) return;
    this.release(target, {response: true, size: gesture.size});
  }

  /** The page itself wants another state: the gesture ends in it at once. */
  landIn(state: SheetState): void {
    const gesture = this.#gesture;
    if (!gesture) return;
    gesture.cancelSettle();
    gesture.target = state;
    gesture.size = null;
    this.land(null);
  }

  /** Ends the gesture: the sheet takes its resting layout where it stands. */
  land(top: number | null = this.#gesture?.top ?? null): void {
    const gesture = this.#gesture;
    if (!gesture) return;
    this.#gesture = null;
    clearTimeout(gesture.deadline);
    for (const animation of gesture.animations) animation.cancel();

    const sheet = this.#sheet;
    const {element} = sheet;
    const target = gesture.size === null ? (gesture.target ?? sheet.state) : 'expanded';
    if (target) sheet.commit(target);

    delete element.dataset['sheetGliding'];
    for (const node of [element, ...gesture.riders, ...(gesture.content ? [gesture.content] : [])]) {
      node.style.removeProperty('translate');
      node.style.removeProperty('will-change');
    }
    for (const row of gesture.rows) row.style.removeProperty('opacity');
    for (const {name, value, priority} of gesture.inline) {
      element.style.removeProperty(name);
      if (value) element.style.setProperty(name, value, priority);
    }
    sheet.size = gesture.size;

    // The landing comes first: whoever keeps up with the sheet's height takes it from here and measures nothing.
    delete element.dataset['sheetResizing'];
    this.#tell({phase: 'land', fromTop: top, toTop: top, duration: 0, easing: ''});
    sheet.endResize();
  }

  /** Height that the content asks for in the present layout; 0 when there is none. */
  naturalHeight(cap = Number.POSITIVE_INFINITY): number {
    const {element} = this.#sheet;
    const style = getComputedStyle(element);
    for (const child of [...element.children].reverse()) {
      const {position, display, marginBottom} = getComputedStyle(child);
      if (display === 'none' || position === 'absolute' || position === 'fixed') continue;
      const moved = child instanceof HTMLElement ? translation(child) : 0;
      const end =
        child.getBoundingClientRect().bottom -
        moved -
        element.getBoundingClientRect().top +
        element.scrollTop +
        (Number.parseFloat(marginBottom) || 0);
      if (end <= 0) return 0;
      const inside = (Number.parseFloat(style.paddingBottom) || 0) + (Number.parseFloat(style.borderBottomWidth) || 0);
      return Math.min(cap, Math.max(end + inside, Number.parseFloat(style.minHeight) || 0));
    }
    return 0;
  }

  /** What may come or go with the sheet's height: the content's children and, where those show, theirs. */
  rows(content: HTMLElement | null): HTMLElement[] {
    return elementsIn(content).flatMap(child => [child, ...(isShown(child) ? elementsIn(child) : [])]);
  }

  /** What sits on the sheet's top edge and is there to be seen. */
  riders(): HTMLElement[] {
    const {element} = this.#sheet;
    try {
      return [...document.querySelectorAll<HTMLElement>(element.dataset['sheetRiders'] ?? '')].filter(
        rider => rider !== element && rider.style && rider.getClientRects().length > 0,
      );
    } catch {
      return [];
    }
  }

  #tell(detail: SheetMotion): void {
    this.#sheet.element.dispatchEvent(new CustomEvent('sheetmotion', {detail}));
  }
}

const elementsIn = (parent: Element | null) =>
  [...(parent?.children ?? [])].filter((child): child is HTMLElement => child instanceof HTMLElement);

function isShown(row: Element): boolean {
  return (row.getClientRects()[0]?.height ?? 0) > 0;
}

function hiddenRows(rows: HTMLElement[]): Set<HTMLElement> {
  return new Set(rows.filter(row => !isShown(row)));
}

/** The height cap of the present layout in px, or null when the content decides. */
export function capOf(element: HTMLElement): number | null {
  const {maxHeight} = getComputedStyle(element);
  return /^[\d.]+px$/.test(maxHeight) ? Number.parseFloat(maxHeight) : null;
}

function translate(node: HTMLElement, y: number): void {
  const value = `0px ${Math.round(y * 100) / 100}px`;
  if (node.style.translate !== value) node.style.translate = value;
}

/** The vertical translation that stands in the inline style. */
function translation(node: HTMLElement): number {
  return Number.parseFloat(node.style.translate.split(' ')[1] ?? '') || 0;
}

function fade(row: HTMLElement, opacity: number): void {
  const value = String(Math.round(Math.min(opacity, FULL) * 1000) / 1000);
  if (row.style.opacity !== value) row.style.opacity = value;
}

function opacityOf(row: HTMLElement): number {
  return Math.min(row.style.opacity === '' ? 1 : Number(row.style.opacity), FULL);
}

import {byId, contentOf, restingTop, setOpacity, sheetOf, shiftOf, topOf} from './places.ts';
import type {Plate} from './plate.ts';
import {type Cancel, createRun, drain, guarded, nextFrame, type Run} from './run.ts';
import {afterFrame, mark, ms, timing} from './runtime.ts';

type Work = () => void;
type Timing = KeyframeAnimationOptions;

/**
 * How surfaces change places: on the plate, from it to the tall options sheet or back, or each by itself at the lower
 * edge, where sheets are cards.
 */
export type HopKind = 'plate' | 'to-stack' | 'from-stack' | 'edge';

const BELOW = 64; // px under the window, where a surface waits or ends
const LIP = 24; // px of the plate that show when the options sheet leaves
const FIRST_FRAME = 1400; // ms that it may take to come
const GRACE = 80; // ms between the end of the last part and the landing

const RIDERS = '[data-kv-hop-rider], #mobility-map-root .maplibregl-ctrl-bottom-left';

interface Hop {
  readonly run: Run;
  readonly kind: HopKind;
  readonly to: string;
  readonly from: HTMLElement;
  readonly oldSheet: HTMLElement;
  readonly newSheet: HTMLElement;
  /** Viewport y of the plate's top at the start and at the end. */
  readonly y0: number;
  y1: number;
  /** px by which the old sheet was off its place when this hop took over from another. */
  readonly offset: number;
  /** What keeps its place against the sheets, and where it was seen. */
  readonly riders: {rider: HTMLElement; top: number}[];
  leave: HTMLElement[];
  enter: HTMLElement[];
  started: boolean;
  /** Runs in the first frame, once the surfaces have their motion. */
  readonly starting: Work[];
  readonly moving: Work[];
  readonly landed: Work[];
  /** Shown only for as long as the hop lasts. */
  shownForHop: HTMLElement | null;
  sheetTravel: Animation | null;
  travels: (Animation | null)[];
  stopWatch: Cancel;
}

interface Interrupted {
  hop: Hop;
  /** Where the plate is seen. */
  top: number | null;
  /** px that a sheet which was leaving, and comes back, is off its place; null for a new one. */
  back: number | null;
}

/** Changes between booking sheets that travel. One hop runs at a time; a newer one goes on from what is seen. */
export function createHops(plate: Plate) {
  let hop: Hop | null = null;
  const pending: Work[] = []; // for the next frame, while nothing hops
  let cancelPending: Cancel | null = null;

  function runPending(): void {
    cancelPending?.();
    cancelPending = null;
    drain(pending);
  }

  function start(kind: HopKind, from: string, to: string, apply: Work): boolean {
    const oldScreen = byId(from);
    const newScreen = byId(to);
    const oldSheet = sheetOf(from);
    const newSheet = sheetOf(to);
    if (!oldScreen || !newScreen || !oldSheet || !newSheet) {
      land();
      return false;
    }

    const before = interrupt(newScreen);
    const height = innerHeight;
    const onPlate = kind !== 'edge';
    const y0 = before?.top ?? (kind === 'from-stack' ? height - LIP : (topOf(oldSheet) ?? Number.NaN));
    if (onPlate && !Number.isFinite(y0)) {
      if (before) end(before.hop);
      return false;
    }
    const picker = byId('passenger-map-display');
    const pickerShown = picker?.hidden === false;

    const mine: Hop = {
      run: createRun(),
      kind,
      to,
      from: oldScreen,
      oldSheet,
      newSheet,
      y0,
      y1: y0,
      offset: before?.hop.newSheet === oldSheet ? shiftOf(oldSheet) : 0,
      riders: [...document.querySelectorAll<HTMLElement>(RIDERS)].flatMap(rider => {
        const {top, height} = rider.getBoundingClientRect();
        return height > 0 ? {rider, top} : [];
      }),
      leave: [],
      enter: [],
      started: false,
      starting: [],
      moving: before?.hop.moving ?? [],
      landed: before?.hop.landed ?? [],
      shownForHop: null,
      sheetTravel: null,
      travels: [],
      stopWatch: () => {},
    };
    hop = mine;
    oldScreen.dataset['kvLeaving'] = kind === 'from-stack' ? 'over' : '';
    oldScreen.inert = true;
    apply();
    if (hop !== mine) return true; // whoever heard of the change has moved on

    const oldRides = kind === 'plate' || kind === 'to-stack';
    const newRides = kind === 'plate' || kind === 'from-stack';
    oldSheet.toggleAttribute('data-kv-carry', oldRides);
    newSheet.toggleAttribute('data-kv-carry', newRides);
    mine.leave = contentOf(oldScreen, oldRides ? null : oldSheet);
    mine.enter = contentOf(newScreen, newRides ? null : newSheet);
    if (picker && pickerShown && picker.hidden) {
      picker.hidden = false;
      mine.shownForHop = picker;
      mine.leave.push(picker);
    } else if (picker && !pickerShown && !picker.hidden) {
      mine.enter.push(picker);
    }
    // what was still appearing goes on to appear
    for (const element of before?.hop.enter ?? []) if (!mine.leave.includes(element)) mine.enter.push(element);
    mine.enter = [...new Set(mine.enter)];
    for (const element of mine.enter) element.style.opacity ||= '0';
    if (!newRides) newSheet.style.translate = `0 ${before?.back ?? height + BELOW}px`;

    if (onPlate) plate.show('hop', y0, 'booking');
    document.documentElement.dataset['kvHop'] = kind;
    mark('hop', 'start');
    mine.run.frame(() => firstFrame(mine));
    mine.run.deadline(FIRST_FRAME, land);
    return true;
  }

  function firstFrame(mine: Hop): void {
    const {run, kind, oldSheet, newSheet, y0, offset, riders} = mine;
    const height = innerHeight;
    const box = newSheet.getBoundingClientRect();
    const rest = box.top - shiftOf(newSheet);
    const oldTop = topOf(oldSheet) ?? height;
    const moved = riders.map(({rider, top}) => {
      const now = rider.getBoundingClientRect();
      return {rider, by: now.height > 0 ? top - now.top + shiftOf(rider) : 0};
    });

    newSheet.style.translate = '';
    mine.y1 = kind === 'to-stack' ? height + BELOW : rest;
    const response = timing('surface', 'response');
    const leaving = {...timing('exit'), fill: 'forwards'} as const;

    if (kind !== 'edge') {
      travel(mine, {plate: y0, entering: y0 - mine.y1, leaving: offset}, kind === 'to-stack' ? leaving : response);
    }
    if (kind === 'to-stack' || kind === 'edge') {
      run.slide(newSheet, Math.min(box.top - rest, Math.max(0, height - rest) + 8), 0, response);
    }
    if (kind === 'from-stack' || kind === 'edge') {
      run.slide(oldSheet, offset, offset + Math.max(0, height - oldTop) + 8, leaving);
    }

    const out = {...timing('handoff', 'exit'), fill: 'forwards'} as const;
    // Out before in; what is half gone already keeps the new content waiting for half as long. Nothing waits until the
    // options have fallen away: the plate above them would be bare.
    const left = Math.max(0, ...mine.leave.map(({style}) => Number(style.opacity || 1)));
    const wait = left * Math.max(ms('handoffDelay'), ms('handoff'));
    const into = {...timing('effect'), delay: wait, fill: 'backwards'} as const;
    for (const element of mine.leave) run.fade(element, element.style.opacity || 1, 0, out);
    for (const element of mine.enter) run.fade(element, element.style.opacity || 0, 1, into);
    setOpacity([...mine.leave, ...mine.enter], '');

    for (const {rider, by} of moved) {
      rider.style.translate = '';
      if (Math.abs(by) >= 1) run.slide(rider, by, 0, response);
    }

    run.lead();
    mine.started = true;
    drain(mine.starting);
    if (kind === 'plate') watch(mine, box.bottom - box.top + rest);

    const surfaces = kind === 'to-stack' ? Math.max(ms('exit'), ms('surface')) : ms('surface');
    run.deadline(Math.max(surfaces, wait + ms('effect'), ms('handoff')) + GRACE, land);
    nextFrame(() => drain(mine.moving));
  }

  /** Sends the plate and the sheets that ride on it to `mine.y1`; `from` says where each is seen. */
  function travel(mine: Hop, from: {plate: number; entering: number; leaving: number}, move: Timing): void {
    const {run, kind, newSheet, oldSheet, y0, y1, offset} = mine;
    const end = offset + y1 - y0;
    mine.sheetTravel = kind === 'to-stack' ? null : run.slide(newSheet, from.entering, 0, move);
    mine.travels = [
      plate.travel(run, from.plate, y1, move),
      mine.sheetTravel,
      kind === 'from-stack' ? null : run.slide(oldSheet, from.leaving, end, {...move, fill: 'forwards'}),
    ];
  }

  /** The new sheet may still grow, and the keyboard may open: the plate then heads for the new place. */
  function watch(mine: Hop, bottom: number): void {
    const {run, newSheet, oldSheet} = mine;

    function retarget(top: number | null) {
      if (run.over || top === null || Math.abs(top - mine.y1) < 2) return;
      const seen = {
        plate: plate.top() ?? mine.y0,
        entering: mine.y1 + shiftOf(newSheet) - top,
        leaving: shiftOf(oldSheet),
      };
      for (const animation of mine.travels) animation?.cancel();
      mine.y1 = top;
      travel(mine, seen, timing('surface', 'response'));
      run.deadline(ms('surface') + GRACE, land);
    }

    const sizes = new ResizeObserver(([entry]) => {
      const height = entry?.borderBoxSize[0]?.blockSize;
      if (height) retarget(bottom - height);
    });
    sizes.observe(newSheet);
    const resized = () => retarget(restingTop(newSheet));
    window.visualViewport?.addEventListener('resize', resized);
    mine.stopWatch = () => {
      sizes.disconnect();
      window.visualViewport?.removeEventListener('resize', resized);
    };
  }

  /** The old screen goes at once; `keep` leaves its content as faded as it is seen, for it is about to come back. */
  function release({from, oldSheet, leave, shownForHop}: Hop, keep = false): void {
    delete from.dataset['kvLeaving'];
    from.inert = false;
    if (!keep) setOpacity(leave, '');
    if (shownForHop) shownForHop.hidden = true;
    ground(oldSheet);
  }

  /** A sheet stands in its place again, on its own ground. */
  function ground(sheet: HTMLElement): void {
    sheet.removeAttribute('data-kv-carry');
    sheet.style.translate = '';
  }

  /** Halts the hop under way for the next one, which goes on from the frame that is seen. */
  function interrupt(next: HTMLElement): Interrupted | null {
    const halted = hop;
    if (!halted) return null;
    hop = null;
    halted.stopWatch();
    halted.run.end(true);
    const returns = halted.from === next;
    const interrupted = {hop: halted, top: plate.top(), back: returns ? shiftOf(halted.oldSheet) : null};
    release(halted, returns);
    return interrupted;
  }

  function end(ended: Hop): void {
    for (const {rider} of ended.riders) rider.style.translate = '';
    ground(ended.newSheet);
    setOpacity(ended.enter, '');
    plate.hide('hop');
    delete document.documentElement.dataset['kvHop'];
    mark('hop', 'end');
    drain(ended.moving);
    drain(ended.landed);
  }

  function land(): void {
    const landed = hop;
    if (!landed) return;
    hop = null;
    landed.stopWatch();
    landed.run.end();
    release(landed);
    end(landed);
  }

  return {
    start,
    land,
    current: (): Readonly<Hop> | null => hop,

    afterHop(work: Work): void {
      if (hop) return void hop.landed.push(work);
      pending.push(work);
      cancelPending ??= afterFrame(runPending);
    },

    afterSurfaces(work: Work): void {
      if (hop && !hop.started) hop.moving.push(work);
      else guarded(work);
    },

    /** What waits for the next frame does not wait for the passenger to come back to the page. */
    runPending,
  };
}

export type Hops = ReturnType<typeof createHops>;

import {byId, floating, isVisible, restingTop, setOpacity, shiftOf, topOf} from './places.ts';
import {CORNERS, type Plate} from './plate.ts';
import {createRun, guarded, after as later, type Run} from './run.ts';
import {allows, beat, ms, still, timing} from './runtime.ts';

type Work = () => void;

const FIRST_FRAME = 1200; // ms that it may take to come
const GRACE = 80; // ms

interface Arrival {
  readonly run: Run;
  readonly closing: boolean;
  readonly stage: HTMLElement;
  /** What fades, beside the window itself. */
  readonly faded: (HTMLElement | null)[];
  readonly after: Work | undefined;
  readonly settled: Promise<void>;
  readonly settle: Work;
}

/** Where an interrupted motion left the window: px from its place, and how much of it showed. */
interface Seen {
  shift: number;
  opacity: string;
}

/** The window of the arrived taxi rises out of the ride panel, and goes back into it when the passenger closes it. */
export function createArrival(plate: Plate) {
  let arrival: Arrival | null = null;
  let prepared: {top: number | null} | null = null;
  let left: Seen | null = null;

  const panel = () => byId('active-arrival-panel');
  const panelTop = () => (!document.hidden && isVisible('s-active') ? topOf(panel()) : null);

  /** Both last until the end of the task: what they tell is about the present frame. */
  function forgetLater(): void {
    later(0, () => {
      prepared = null;
      left = null;
    });
  }

  function start(stage: HTMLElement | null, {from, to, closing, after}: Path): boolean {
    const seen = arrival ? interrupt() : left;
    left = null;
    const screen = byId('s-active');
    const ridePanel = panel();
    if (!stage?.animate || !screen || !ridePanel || still() || !allows('plate')) return false;
    if (!floating() && (from === null || to === null)) return false;

    let settle: Work = () => {};
    const settled = new Promise<void>(resolve => {
      settle = resolve;
    });
    const controls = [
      ...screen.querySelectorAll<HTMLElement>(
        closing ? ':scope > .active-top, :scope > .active-map-actions' : ':scope > .active-top',
      ),
    ];
    const mine: Arrival = {
      run: createRun(),
      closing,
      stage,
      faded: closing ? [ridePanel, ...controls] : controls,
      after,
      settled,
      settle,
    };
    arrival = mine;
    if (floating() || from === null || to === null) slide(mine, seen);
    else carry(mine, {from: seen?.shift ?? from, to}, seen?.opacity ?? (closing ? '1' : '0'));
    return true;
  }

  /** On the plate, which stands in for the panel and becomes the window's ground on the way. */
  function carry(mine: Arrival, {from, to}: {from: number; to: number}, opacity: string): void {
    const {run, stage, closing, faded, settle} = mine;
    const screen = byId('s-active');
    screen?.setAttribute('data-kv-window', closing ? 'close' : 'open');
    stage.toggleAttribute('data-kv-carry', true);
    if (closing) panel()?.toggleAttribute('data-kv-carry', true);
    stage.style.translate = `0 ${from}px`;
    stage.style.opacity = opacity;
    if (closing) setOpacity(faded, '0');
    const start = closing && from === 0 ? -CORNERS : from;
    plate.show('arrival', start, closing ? 'window' : 'ride', screen);

    run.frame(() => {
      const move = timing('surface', 'response');
      const out = {...timing('handoff', 'exit'), fill: 'forwards'} as const;
      const wait = closing ? Math.max(ms('handoffDelay'), ms('handoff')) : 0;
      const into = {...timing('effect'), delay: wait, fill: 'backwards'} as const;

      plate.turn(closing ? 'ride' : 'window');
      const travel = plate.travel(run, start, closing ? to : -CORNERS, move);
      travel?.finished.then(settle, settle);
      stage.style.translate = `0 ${to}px`;
      run.slide(stage, from, to, move);
      run.fade(stage, opacity, closing ? 0 : 1, closing ? out : into);
      for (const element of faded) run.fade(element, closing ? 0 : 1, closing ? 1 : 0, closing ? into : out);
      setOpacity([stage, ...faded], '');
      run.lead();
      run.deadline(Math.max(move.duration, wait + ms('effect')) + GRACE, end);
    });
    run.deadline(FIRST_FRAME, end);
  }

  /** Where the ride panel is a card, the window comes from the lower edge, opaque. */
  function slide({run, stage, closing}: Arrival, seen: Seen | null): void {
    const [start, to] = closing ? [0, innerHeight] : [innerHeight, 0];
    const move = closing ? {...timing('exit'), fill: 'forwards' as const} : timing('surface', 'response');
    run.slide(stage, seen?.shift ?? start, to, move);
    run.deadline(move.duration + GRACE, end);
  }

  function end(): void {
    const ended = arrival;
    arrival = null;
    if (!ended?.run.end()) return;
    const {stage, faded, after, settle} = ended;
    stage.style.translate = '';
    setOpacity([stage, ...faded], '');
    for (const element of [stage, panel()]) element?.removeAttribute('data-kv-carry');
    byId('s-active')?.removeAttribute('data-kv-window');
    plate.hide('arrival');
    guarded(after);
    settle();
  }

  function interrupt(): Seen | null {
    if (!arrival) return null;
    const {stage} = arrival;
    const seen = {shift: shiftOf(stage), opacity: getComputedStyle(stage).opacity};
    end();
    return seen;
  }

  return {
    end,

    prepare(): number | null {
      prepared = {top: panelTop()};
      forgetLater();
      return prepared.top;
    },

    from(): number | null {
      const top = prepared ? prepared.top : panelTop();
      prepared = null;
      return top;
    },

    open(stage: HTMLElement, {from, live = false}: {from: number | null; live?: boolean}): boolean {
      if (live) beat('carArrived');
      return start(stage, {from, to: 0, closing: false});
    },

    close(stage: HTMLElement, {after}: {after?: Work} = {}): boolean {
      return start(stage, {from: 0, to: restingTop(panel()), closing: true, after});
    },

    /** The window's own end of the motion. A window that it opens again turns back from where it is seen. */
    halt(): void {
      const closed = arrival?.closing ? arrival.stage : null;
      const seen = interrupt();
      if (!seen) return;
      left = seen;
      forgetLater();
      if (closed && !closed.hidden) start(closed, {from: seen.shift, to: 0, closing: false});
    },

    running: () => (arrival ? (arrival.closing ? ('close' as const) : ('open' as const)) : ('' as const)),
    settled: () => (arrival && !arrival.closing ? arrival.settled : null),
  };
}

interface Path {
  from: number | null;
  to: number | null;
  closing: boolean;
  after?: Work | undefined;
}

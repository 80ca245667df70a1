import type {CompletionOptions} from './contract.ts';
import {byId, floating, isVisible, setOpacity, topOf} from './places.ts';
import {CORNERS, type Plate} from './plate.ts';
import {createRun, guarded, play, type Run} from './run.ts';
import {allows, beat, easing, ms, still, tier, timing} from './runtime.ts';

/** The ride's map may look back over the trip while the receipt rests halfway, and a check draws itself. */
export const COMPLETION_RECAP: boolean = true;

const NO_RECEIPT = 1000; // ms after which a hold gives up on the receipt
const SECOND_BEAT = 450; // ms
const CHECK_AFTER = 120; // ms
const REST = 0.46; // of the window's height, where the receipt's top rests during the recap

interface Hold {
  readonly run: Run;
  readonly screen: HTMLElement;
  readonly panel: HTMLElement;
  readonly top: number;
  readonly options: CompletionOptions;
  readonly recap: CompletionOptions['recap'];
  started: boolean;
  /** The hold itself keeps the ride screen among the visible ones. */
  shown: boolean;
  faded: (HTMLElement | null)[];
}

/** The ride is over: its screen stays in sight, map and all, while the receipt rises over it. */
export function createHold(plate: Plate) {
  let hold: Hold | null = null;

  const receipt = () => byId('s-rate');
  const page = () => receipt()?.querySelector<HTMLElement>('.rating-wrap') ?? null;

  function begin(options: CompletionOptions): boolean {
    end();
    beat('rideCompleted');
    const screen = byId('s-active');
    const panel = byId('active-arrival-panel');
    const top = topOf(panel);
    // a window that covers the ride screen leaves no panel for the receipt to rise from
    const covered = (screen?.dataset['boarding'] ?? 'map') !== 'map';
    if (!screen || !panel || top === null || covered) return false;
    if (!isVisible('s-active') || still() || !allows('plate') || floating()) return false;

    const mine: Hold = {
      run: createRun(),
      screen,
      panel,
      top,
      options,
      recap: COMPLETION_RECAP && allows('recap') ? options.recap : null,
      started: false,
      shown: false,
      faded: [],
    };
    hold = mine;
    screen.dataset['kvHold'] = '';
    screen.inert = true;
    if (!mine.recap) guarded(options.freeze);
    plate.show('hold', top, 'ride');
    panel.style.visibility = 'hidden';
    mine.run.deadline(NO_RECEIPT, end);
    return true;
  }

  /** The receipt is the new screen. */
  function start(): void {
    const mine = hold;
    if (!mine || mine.started) return;
    mine.started = true;
    if (!isVisible('s-active')) {
      mine.screen.classList.add('visible'); // its map goes on drawing
      mine.shown = true;
    }
    const wrap = page();
    if (!wrap) {
      end();
      return;
    }

    receipt()?.setAttribute('data-kv-carry', '');
    wrap.style.translate = `0 ${mine.top}px`;
    const trip = [...wrap.querySelectorAll<HTMLElement>('.finish-trip > :not(.finish-fare, [hidden])')];
    const review = wrap.querySelector<HTMLElement>('.finish-review:not([hidden])');
    mine.faded = [...trip, review];
    setOpacity(mine.faded, '0');
    mine.run.frame(() => firstBeat(mine, wrap, trip, review));
  }

  function firstBeat(
    {run, screen, top, recap}: Hold,
    wrap: HTMLElement,
    trip: HTMLElement[],
    review: HTMLElement | null,
  ) {
    const height = innerHeight;
    const rest = recap ? restOf(wrap, top, height) : 0;
    const controls = screen.querySelectorAll(':scope > .active-top, :scope > .active-map-actions');
    plate.turn('page');
    rise(run, wrap, top, rest);

    const step = allows('stagger') ? ms('stagger') : 0;
    trip.forEach((element, i) => {
      const delay = Math.min(i, 4) * step;
      run.fade(element, 0, 1, {...timing('effect'), delay, fill: 'backwards'});
    });
    setOpacity(trip, '');
    for (const element of controls) run.fade(element, 1, 0, {...timing('exit'), fill: 'forwards'});
    if (COMPLETION_RECAP) drawCheck(wrap);

    if (recap) {
      guarded(() => recap({durationMs: ms('scene'), padding: {bottom: height - rest + 24}}));
      run.after(SECOND_BEAT, () => {
        rise(run, wrap, rest, 0);
        enter(run, review, timing('surface', 'response'));
        run.deadline(Math.min(ms('surface') + 40, 450), end);
      });
    } else {
      enter(run, review, {...timing('effect'), delay: ms('handoffDelay'), fill: 'backwards'});
      run.deadline(ms('surface') + 40, end);
    }
  }

  /** The receipt and its ground; at the top of the window the plate's corners lie above it. */
  function rise(run: Run, wrap: HTMLElement, from: number, to: number): void {
    const move = timing('surface', 'response');
    wrap.style.translate = `0 ${to}px`;
    if (Math.abs(from - to) >= 1) run.slide(wrap, from, to, move);
    plate.travel(run, from, to || -CORNERS, move);
  }

  function end(): void {
    const ended = hold;
    hold = null;
    if (!ended?.run.end()) return;
    const {screen, panel, shown, faded, options} = ended;
    const wrap = page();
    receipt()?.removeAttribute('data-kv-carry');
    if (wrap) wrap.style.translate = '';
    setOpacity(faded, '');
    panel.style.visibility = '';
    delete screen.dataset['kvHold'];
    if (shown) screen.classList.remove('visible');
    screen.inert = false;
    plate.hide('hold');
    guarded(() => options.onEnd());
  }

  return {begin, start, end, holding: () => hold !== null, waiting: () => hold !== null && !hold.started};
}

/** Where the receipt rests during the recap: the trip stays in sight above it, and the sum on the screen. */
function restOf(wrap: HTMLElement, top: number, height: number): number {
  const rest = Math.min(top, Math.round(REST * height));
  const fare = wrap.querySelector('.finish-fare')?.getBoundingClientRect().bottom;
  const room = fare === undefined ? rest : height - 8 - (fare - top);
  return Math.min(rest, Math.max(0, Math.round(room)));
}

function enter(run: Run, review: HTMLElement | null, move: KeyframeAnimationOptions): void {
  run.play(
    review,
    [
      {opacity: 0, translate: '0 24px'},
      {opacity: 1, translate: '0 0'},
    ],
    move,
  );
  setOpacity([review], '');
}

/** Belongs to the receipt: it goes on when the hold has ended. */
function drawCheck(wrap: HTMLElement): void {
  const check = wrap.querySelector<HTMLElement>('.finish-check:not([hidden])');
  if (!check) return;
  const pop = {
    duration: ms('hero') || 300,
    easing: easing(allows('hero') ? 'hero' : 'response'),
    delay: CHECK_AFTER,
    fill: 'backwards',
  } as const;
  play(check, [{scale: 0.8}, {scale: 1}], pop);
  if (tier() === 'low') return;
  const stroke = {...pop, duration: 300, easing: easing('response')};
  play(check.querySelector('path'), [{strokeDashoffset: 24}, {strokeDashoffset: 0}], stroke);
}

/*
 * Decides how each change of screen moves and hands the motion to the part that owns it. A change
 * comes in through transition(), which picks a push, a plain swap or a hop and applies it, or
 * leaves it to the caller. The screenchange event then updates the current screen, ends what no
 * longer fits, and gives an entrance to a screen that no hop or push is putting up. The flags
 * `handled` and `swapping` link the two, and hold only while the change is being applied, so the
 * event has to fire inside it. One abort signal ends all listeners.
 */
import {page} from '../../shared/page-scope.ts';
import {createArrival} from './arrival.ts';
import type {JourneyMotion} from './contract.ts';
import {createDialogs} from './dialogs.ts';
import {createDrawer} from './drawer.ts';
import {createEntrances} from './entrances.ts';
import {createFound} from './found.ts';
import {COMPLETION_RECAP, createHold} from './hold.ts';
import {createHops, type HopKind} from './hop.ts';
import {createLight} from './light.ts';
import {createPinLift} from './pin.ts';
import {byId, floating, hasSheet, isVisible, sheetOf} from './places.ts';
import {createPlate} from './plate.ts';
import {createPushes} from './push.ts';
import {nextFrame, stopAll} from './run.ts';
import {allows, motionIs, ms, scaled} from './runtime.ts';
import {firstLight, firstRender, reveal, stars, themeChange} from './showings.ts';

type Work = () => void;

/** Steps of the order, between which the sheet is there at once: people type and tap their way through them. */
const BOOKING = ['s-home', 's-dest', 's-pin', 's-options'];
/**
 * All ordered pairs of different steps, written as 's-home>s-dest': four steps with three targets
 * give twelve.
 */
export const SWAP_HOPS: readonly string[] = BOOKING.flatMap(from =>
  BOOKING.filter(to => to !== from).map(to => `${from}>${to}`),
);

/** A change to an earlier screen of the journey is a return, and comes from less far away. */
const JOURNEY = [...BOOKING, 's-searching', 's-active', 's-rate'];

/** How deep an account page lies; the others lie at 0. */
const DEPTH: Record<string, number> = {'s-menu': 1, 's-rate': 1, 's-wallet': 2, 's-history': 2, 's-profile': 2};

const PHASES: Record<string, string> = {
  searching: 'searching',
  assigned: 'found',
  found: 'found',
  waiting: 'waiting',
  in_progress: 'riding',
  riding: 'riding',
  completed: 'done',
  done: 'done',
};

/**
 * The page's one choreographer. Every motion is finite and has one owner, starts from what is seen, and ends by itself
 * or at its deadline with the end state written plainly.
 */
export function create({swapHops = SWAP_HOPS}: {swapHops?: readonly string[]} = {}): JourneyMotion {
  motionIs.on = true;
  const plate = createPlate();
  const entrances = createEntrances();
  const drawer = createDrawer();
  const hops = createHops(plate);
  const light = createLight(hops);
  const found = createFound({plate, hops, light});
  const arrival = createArrival(plate);
  const hold = createHold(plate);
  const dialogs = createDialogs(entrances);
  const pin = createPinLift();
  // The function is hoisted, but it writes `handled`, which is declared further down, so pushes
  // may only keep it here and call it later.
  const pushes = createPushes({holding: hold.holding, applying});

  const covers = new Set<string>();
  const life = new AbortController();
  const {signal} = life;
  let current = document.querySelector('.screen.visible')?.id ?? '';
  /** The screen that a hop or a push is putting up at this moment, with entrances of its own. */
  let handled: string | null = null;
  let swapping = false;
  let changes = 0;
  let width = innerWidth;

  // A screenchange fired by `apply` finds its screen in `handled` and skips the ordinary entrance.
  // The flag is cleared even when `apply` throws, or a later change to that screen would get no
  // entrance.
  function applying(screen: string, apply: Work): void {
    handled = screen;
    try {
      apply();
    } finally {
      handled = null;
    }
  }

  // Null means no hop. A floating layout is asked for first, since its sheets never use the plate.
  // From s-searching, s-options gives 'to-stack' and s-home gives 'plate'; the way from s-options
  // to s-searching gives 'from-stack'.
  function hopKind(from: string, to: string): HopKind | null {
    if (!from || from === to || !hasSheet(from) || !hasSheet(to) || !allows('plate')) return null;
    if (floating()) return 'edge';
    if (to === 's-options') return 'to-stack';
    return from === 's-options' ? 'from-stack' : 'plate';
  }

  // False tells the caller that `apply` has not run and the change is still to be made. A
  // `previous` that is given wins over the screen known here.
  function transition(to: string, apply: Work, previous?: string): boolean {
    if (signal.aborted || typeof apply !== 'function' || typeof to !== 'string') return false;
    const from = typeof previous === 'string' ? previous : current;
    // A later call raises the counter, so a push can ask whether its change is still the newest.
    const change = ++changes;
    let applied = false;
    const once = () => {
      if (applied) return;
      // Set before the call, so an `apply` that throws is not tried again and still counts as
      // applied.
      applied = true;
      apply();
    };

    try {
      if (to !== 's-rate') hold.end();
      if (pushes.isPush(from, to)) {
        hops.land();
        return pushes.start(from, to, once, () => change === changes) || applied;
      }
      if (swapHops.includes(`${from}>${to}`)) {
        swapping = true;
        try {
          once();
        } finally {
          swapping = false;
        }
        hops.land();
        return true;
      }
      const kind = hopKind(from, to);
      if (kind) return hops.start(kind, from, to, () => applying(to, once)) || applied;
    } catch (failure) {
      // When `apply` throws inside a hop, that hop is already the current one; the landing below
      // takes its marks off the screens again.
      reportError(failure);
    }
    hops.land();
    return applied;
  }

  function screenChanged({detail: screen}: CustomEvent<unknown>): void {
    if (typeof screen !== 'string' || screen === current) return;
    const before = current;
    current = screen;
    if (screen !== 's-rate') hold.end();
    if (screen !== 's-searching' && screen !== 's-active') {
      if (light.isOn()) light.off();
      // The receipt keeps the phase, so 'done' outlasts the ride screen.
      if (screen !== 's-rate') phase(null);
    }
    if (screen === 's-options') light.prefetch();
    if (screen !== 's-pin') pin.reset();
    if (handled === screen) return;

    cancel();
    if (isVisible(screen) && screen !== 's-active' && screen !== 's-login') enter(screen, before);
  }

  function enter(screen: string, before: string): void {
    if (screen === 's-rate' && hold.waiting()) {
      hold.start();
    } else if (screen === 's-menu') {
      drawer.enter();
    } else if (byId(screen)?.classList.contains('account-screen')) {
      // Equal depth counts as deeper: from s-wallet to s-history is 2 >= 2, and the panel comes
      // from +24. From depth 2 to depth 1 it would come from -24.
      const deeper = (DEPTH[screen] ?? 0) >= (DEPTH[before] ?? 0);
      const panel = byId(screen)?.querySelector<HTMLElement>('.account-wrap');
      entrances.animate(panel, {axis: 'x', offset: scaled(deeper ? 24 : -24)});
    } else if (hasSheet(screen) && hasSheet(before) && screen !== 's-dest') {
      const sheet = sheetOf(screen);
      // From s-searching to s-home the index falls from 4 to 0, so the sheet comes from 12 instead
      // of 24. A screen before that is not in the list has index -1 and never makes a return.
      const returns = JOURNEY.indexOf(screen) < JOURNEY.indexOf(before);
      if (swapping) {
        // the sheet stands where it stood; its heading alone tells of the step
        const heading = sheet?.querySelector<HTMLElement>('h1, h2');
        entrances.animate(heading, {offset: 4, duration: Math.min(120, ms('effect'))});
      } else entrances.animate(sheet, {offset: scaled(returns ? 12 : 24)});
    }
  }

  function phase(status: string | null): void {
    const root = document.documentElement.dataset;
    // A null or unknown status finds nothing here and takes the attribute away.
    const next = PHASES[status ?? ''];
    if (!next) delete root['journeyPhase'];
    else if (root['journeyPhase'] !== next) root['journeyPhase'] = next;
  }

  function tellCovers(covered: boolean): void {
    document.dispatchEvent(new CustomEvent('passenger-overlay-visibility', {detail: {covered}}));
  }

  function cover(key: string, covered: boolean): void {
    if (signal.aborted) return;
    const before = covers.size > 0;
    if (covered) covers.add(key);
    else covers.delete(key);
    // Only the first cover to come and the last to go are told. With two keys set, removing one
    // leaves the size above 0 and sends nothing.
    if (covers.size > 0 !== before) tellCovers(covers.size > 0);
  }

  function cancel(): void {
    drawer.stop();
    entrances.cancel();
  }

  /** Nobody sees the motion, or nobody wants it: everything is where it belongs at once. */
  function cutShort(): void {
    cancel();
    hops.land();
    // Has to follow the landing: a callback that runs there and asks for afterHop again finds no
    // hop, and its work is queued here.
    hops.runPending();
    found.end();
    arrival.end();
    hold.end();
    dialogs.finishAll();
  }

  /** A phone that is turned has other places for everything; a keyboard takes only from the height. */
  function resized(): void {
    if (innerWidth === width) return;
    width = innerWidth;
    cutShort();
    nextFrame(light.turn);
  }

  /** A finger on a sheet that it can drag takes the sheet over, and finds it in its place. */
  function grasped({target}: PointerEvent): void {
    if (!(target instanceof Element) || !target.closest('[data-sheet-riders]')) return;
    hops.land();
    found.end();
  }

  // Capture lets these listeners hear a press before handlers further down can stop it, and
  // passive promises not to block scrolling.
  const passive = {signal, passive: true, capture: true};
  document.addEventListener('screenchange', event => screenChanged(event as CustomEvent), {signal});
  document.addEventListener(
    'passenger-inspection-visibility',
    event => cover('inspection', (event as CustomEvent).detail?.covered === true),
    {signal},
  );
  document.addEventListener('visibilitychange', () => document.hidden && cutShort(), {signal});
  addEventListener('pagehide', cutShort, {signal});
  addEventListener('resize', resized, {signal});
  matchMedia('(prefers-reduced-motion: reduce)').addEventListener('change', ({matches}) => matches && cutShort(), {
    signal,
  });
  document.addEventListener('pointerdown', light.pressed, passive);
  document.addEventListener('pointerdown', pin.down, passive);
  document.addEventListener('pointerdown', grasped, passive);
  document.addEventListener('pointerup', pin.up, passive);
  document.addEventListener('pointercancel', pin.up, passive);
  // some engines show pressed styles only where somebody listens for touches
  document.addEventListener('touchstart', () => {}, passive);

  if (!COMPLETION_RECAP) byId('s-rate')?.querySelector('.finish-check')?.setAttribute('hidden', '');

  const motion: JourneyMotion = {
    animate: entrances.animate,
    dialog: dialogs.enter,
    cover,
    cancel,
    menuEnterTiming: drawer.timing,
    interruptMenuOpen: drawer.stop,
    aura: light.aura,
    auraStats: light.stats,
    ms,
    transition,
    afterHop: hops.afterHop,
    afterSurfaces: hops.afterSurfaces,
    hopping: () => hops.current() !== null,
    phase,
    foundFrom: found.from,
    found(panel, options) {
      phase('found');
      return found.start(panel, options);
    },
    foundReveal: ({point} = {}) => light.gather(point),
    expectFound: found.expect,
    deferRideScene: found.defer,
    arrivalPrepare: arrival.prepare,
    arrivalFrom: arrival.from,
    arrival(stage, options) {
      phase('waiting');
      return arrival.open(stage, options);
    },
    arrivalClose: arrival.close,
    arrivalRunning: arrival.running,
    arrivalSettled: arrival.settled,
    arrivalEnd: arrival.halt,
    // The phase changes even when the hold declines and returns false.
    completion(options) {
      phase('done');
      return hold.begin(options);
    },
    holding: hold.holding,
    firstLight,
    reveal,
    stars,
    firstRender,
    // Gives false without touching the theme while a hold or a push is under way.
    themeChange: update => !hold.holding() && !pushes.running() && themeChange(update),
    pushing: pushes.running,
    pushAllowed: pushes.allowed,
    afterPush: pushes.afterPush,
    swapPending: pushes.swapPending,
    pendingScreen: pushes.pendingScreen,
    prepareDialog: dialogs.prepare,
    closeDialog: dialogs.close,

    destroy() {
      if (signal.aborted) return;
      cutShort();
      // Comes after cutShort(), so callbacks of a landing still find the parts working.
      found.release();
      stopAll();
      light.destroy();
      covers.clear();
      tellCovers(false);
      // Removes the listeners above; from here on transition() returns false and cover() does
      // nothing.
      life.abort();
      motionIs.on = false;
      // The published name is removed only if it still points to this object's function, so that a
      // newer one stays.
      if (page.OstrelScreenTransition === transition) delete page.OstrelScreenTransition;
    },
  };
  return motion;
}

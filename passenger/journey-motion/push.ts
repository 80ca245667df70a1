import type {Frames} from '../../shared/lib/ui-motion/contract.ts';
import {page} from '../../shared/page-scope.ts';
import {byId} from './places.ts';
import {after, drain, guarded} from './run.ts';
import {allows, mark} from './runtime.ts';

type Work = () => void;
type PushKind = 'forward' | 'back' | 'home' | 'sink';

const ACCOUNT = ['s-wallet', 's-history', 's-profile'];
const SWAP_LIMIT = 700; // ms that callers wait for the new page at most

interface Push {
  readonly to: string;
  readonly arrived: Work[];
  applied: boolean;
  readonly swapped: Promise<void>;
}

function kindOf(from: string, to: string): PushKind | null {
  if (from === 's-rate' && to === 's-home') return 'sink';
  if (from === 's-home') return ACCOUNT.includes(to) ? 'forward' : null;
  if (!ACCOUNT.includes(from)) return null;
  if (to === 's-home') return 'home';
  return ACCOUNT.includes(to) ? 'back' : null;
}

const gone = (to: string): Keyframe[] => [{translate: '0 0'}, {translate: to}];

/** How the old and the new page move. A page without frames stands still beneath or takes the platform's fade. */
const MOVES: Record<PushKind, {old?: Keyframe[]; new?: Keyframe[]}> = {
  forward: {new: [{translate: '100% 0'}, {translate: '0 0'}]},
  back: {
    old: gone('100% 0'),
    new: [
      {translate: '-25% 0', filter: 'brightness(.82)'},
      {translate: '0 0', filter: 'brightness(1)'},
    ],
  },
  home: {old: gone('100% 0')},
  sink: {old: gone('0 100%')},
};

/** Account pages move sideways like pages of a stack, over the living map; the receipt sinks away from it. */
export function createPushes({holding, applying}: {holding(): boolean; applying(screen: string, apply: Work): void}) {
  let push: Push | null = null;

  function allowed(from: string, to: string): boolean {
    const moves = page.OstrelMotion?.transition !== undefined && allows('vt');
    return kindOf(from, to) !== null && !holding() && !document.hidden && moves;
  }

  /** `current` tells whether the passenger still wants this screen by the time that the page can change. */
  function start(from: string, to: string, apply: Work, current: () => boolean): boolean {
    const oldScreen = byId(from);
    const newScreen = byId(to);
    const kind = kindOf(from, to);
    const transition = page.OstrelMotion?.transition;
    if (!kind || !oldScreen || !newScreen || !transition || !allowed(from, to)) return false;

    let swap: Work = () => {};
    const mine: Push = {
      to,
      arrived: push?.arrived ?? [],
      applied: false,
      swapped: new Promise(resolve => {
        swap = resolve;
      }),
    };
    push = mine;

    const update = () => {
      if (mine.applied) return;
      mine.applied = true;
      if (current()) applying(to, apply);
      swap();
    };
    const frames: Frames = {};
    if (MOVES[kind].old) frames[`::view-transition-old(j-old-${from})`] = MOVES[kind].old;
    if (MOVES[kind].new) frames[`::view-transition-new(j-new-${to})`] = MOVES[kind].new;
    const names = {
      old:
        from === 's-home'
          ? {
              'j-old-s-home': byId('passenger-booking-dock'),
              'j-old-s-home-header': oldScreen.querySelector('.home-header'),
            }
          : {[`j-old-${from}`]: oldScreen},
      new: to === 's-home' ? {} : {[`j-new-${to}`]: newScreen},
    };

    mark('push', 'start');
    let finished: Promise<void> | undefined;
    guarded(() => {
      finished = transition(update, {direction: kind, names, frames}).finished;
    });
    if (!finished) update();
    const over = () => end(mine);
    Promise.resolve(finished).then(over, over);
    after(SWAP_LIMIT, swap);
    return true;
  }

  /** A newer push has taken over what waits for the older one. */
  function end(ended: Push): void {
    if (push !== ended) return;
    push = null;
    mark('push', 'end');
    drain(ended.arrived);
  }

  const unapplied = () => (push && !push.applied ? push : null);

  return {
    isPush: (from: string, to: string) => kindOf(from, to) !== null,
    allowed,
    start,
    running: () => push !== null,
    afterPush(work: Work): void {
      if (push) push.arrived.push(work);
      else guarded(work);
    },
    swapPending: () => unapplied()?.swapped ?? null,
    pendingScreen: () => unapplied()?.to ?? null,
  };
}

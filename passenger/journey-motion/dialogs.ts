import type {DialogEdge} from './contract.ts';
import type {Entrances} from './entrances.ts';
import {type Cancel, guarded, after as later, play, stop} from './run.ts';
import {ms, scaled, still, timing} from './runtime.ts';

type Work = () => void;

const RISE = 14; // px

const AWAY: Record<DialogEdge, string> = {right: '100% 0', bottom: '0 calc(100% + 24px)', float: '0 calc(50dvh + 50%)'};

interface Exit {
  finish: Work;
  /** The dialog is opened again: it comes back, and what was to follow its exit does not happen. */
  turn: Work;
}

/** Dialogs come from the edge that they lie on and leave there; the styles do the moving wherever they can. */
export function createDialogs(entrances: Entrances) {
  const leaving = new Map<HTMLDialogElement, Exit>();

  function prepare(dialog: HTMLDialogElement | null): DialogEdge | null {
    if (!dialog) return null;
    delete dialog.dataset['kvInstant'];
    leaving.get(dialog)?.turn();
    if (still()) delete dialog.dataset['kvEdge'];
    else if (!dialog.open) dialog.dataset['kvEdge'] = edgeOf(dialog);
    return (dialog.dataset['kvEdge'] as DialogEdge | undefined) ?? null;
  }

  function enter(dialog: HTMLDialogElement): void {
    if (dialog.open && !dialog.dataset['kvEdge']) entrances.animate(dialog, {offset: scaled(RISE)});
  }

  function close(
    dialog: HTMLDialogElement | null,
    {instant = false, after}: {instant?: boolean; after?: Work} = {},
  ): boolean {
    if (dialog) leaving.get(dialog)?.finish();
    if (!dialog?.open) {
      guarded(after);
      return false;
    }
    const edge = dialog.dataset['kvEdge'] as DialogEdge | undefined;
    if (instant || !edge || still()) {
      dialog.dataset['kvInstant'] = '';
      dialog.close();
      guarded(after);
      return false;
    }
    return CSS.supports('overlay: auto') ? closeByStyle(dialog, after) : closeByScript(dialog, edge, after);
  }

  /** Takes an exit off the list once; false when it had ended already. */
  const ends = (dialog: HTMLDialogElement, exit: Exit) => leaving.get(dialog) === exit && leaving.delete(dialog);

  /** The page is live again at once, while the styles still show the box on its way out. */
  function closeByStyle(dialog: HTMLDialogElement, after: Work | undefined): true {
    const over = new AbortController();
    const exit: Exit = {
      finish() {
        if (!ends(dialog, exit)) return;
        over.abort();
        withdraw();
        guarded(after);
      },
      turn() {
        if (!ends(dialog, exit)) return;
        over.abort();
        withdraw();
      },
    };
    const withdraw: Cancel = later(Math.min(200, ms('exit') + 50), exit.finish);
    dialog.addEventListener(
      'transitionend',
      ({target, propertyName}) => {
        if (target === dialog && propertyName === 'translate') exit.finish();
      },
      {signal: over.signal},
    );
    leaving.set(dialog, exit);
    dialog.close();
    return true;
  }

  /** Where a closed dialog vanishes at once, it slides out first. */
  function closeByScript(dialog: HTMLDialogElement, edge: DialogEdge, after: Work | undefined): boolean {
    const duration = Math.min(120, ms('exit'));
    const slide = play(dialog, [{translate: '0 0'}, {translate: AWAY[edge]}], {
      ...timing('exit'),
      duration,
      fill: 'forwards',
    });
    const closed = () => {
      if (dialog.open) dialog.close();
      guarded(after);
    };
    if (!slide) {
      closed();
      return false;
    }
    const exit: Exit = {
      finish() {
        if (!ends(dialog, exit)) return;
        withdraw();
        slide.cancel();
        closed();
      },
      turn() {
        if (!ends(dialog, exit)) return;
        withdraw();
        stop(slide, true);
        const {translate} = dialog.style;
        dialog.style.translate = '';
        play(dialog, [{translate}, {translate: '0 0'}], timing('surface', 'response'));
      },
    };
    const withdraw: Cancel = later(duration + 80, exit.finish);
    leaving.set(dialog, exit);
    slide.finished.then(exit.finish, () => {});
    return true;
  }

  return {
    prepare,
    enter,
    close,
    finishAll(): void {
      for (const {finish} of [...leaving.values()]) finish();
    },
  };
}

/** Told from the styles of the closed dialog, which costs no layout. */
function edgeOf(dialog: HTMLDialogElement): DialogEdge {
  const {top, right, bottom, left} = getComputedStyle(dialog);
  if (right === '0px' && left === 'auto') return 'right';
  return bottom === '0px' && top === 'auto' ? 'bottom' : 'float';
}

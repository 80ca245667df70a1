import {page} from '../../shared/page-scope.ts';
import type {Hops} from './hop.ts';
import {landAt} from './land-at.ts';
import type {Light} from './light.ts';
import {byId, floating, isShown, isVisible, restingTop, sheetOf, topOf} from './places.ts';
import type {Plate} from './plate.ts';
import {after, type Cancel, createRun, drain, type Run} from './run.ts';
import {allows, beat, ms, still, timing} from './runtime.ts';

type Work = () => void;

/** The panel's content, in the order in which it settles. */
const GROUPS = [
  '.active-phase-heading, #active-arrive-line',
  '#active-pickup-caption, #active-pickup-access, #active-enter-vehicle',
  '.active-identity',
  '.active-icon-actions, .active-primary-actions',
];

const EXPECTED_FOR = 1000; // ms
const MAP_WAITS = 700; // ms at most
const FIRST_FRAME = 1200; // ms that it may take to come
const MAP_AFTER_LANDING = 34; // ms
const TIME_AFTER_LANDING = 50; // ms
const HELD = '\u200b'; // takes no width, but keeps the line as high as its text

interface Found {
  readonly run: Run;
  /** Writes the time of arrival that was taken off the panel to be rolled in. */
  writeTime(roll: boolean): void;
  cancelBeat: Cancel;
  started: boolean;
  released: boolean;
}

/** A driver has accepted: the ride panel rises from where the searching sheet is seen. */
export function createFound({plate, hops, light}: {plate: Plate; hops: Hops; light: Light}) {
  let found: Found | null = null;
  let expected = Number.NEGATIVE_INFINITY;
  const deferred: Work[] = [];

  function release(): void {
    if (found) found.released = true;
    expected = Number.NEGATIVE_INFINITY;
    drain(deferred);
  }

  function start(
    panel: HTMLElement | null,
    {from, restingTop: fallback}: {from: number | null; restingTop?: (() => number | null) | undefined},
  ): boolean {
    end();
    if (still() || !panel?.animate || from === null || !Number.isFinite(from)) {
      release();
      beat('driverFound');
      light.accept(null);
      return false;
    }
    const groups = GROUPS.map(group => [...panel.querySelectorAll<HTMLElement>(group)].filter(isShown));
    const mine: Found = {
      run: createRun(),
      writeTime: takeTime(panel),
      cancelBeat: () => {},
      started: false,
      released: false,
    };
    found = mine;
    mine.run.frame(() =>
      firstFrame(
        mine,
        panel,
        groups.filter(group => group.length > 0),
        from,
        fallback,
      ),
    );
    mine.run.deadline(FIRST_FRAME, end);
    return true;
  }

  function firstFrame(
    mine: Found,
    panel: HTMLElement,
    groups: HTMLElement[][],
    from: number,
    fallback: (() => number | null) | undefined,
  ): void {
    const {run} = mine;
    const rest = restingTop(panel) ?? fallback?.() ?? null;
    if (rest === null) {
      end();
      return;
    }

    mine.started = true;
    const distance = from - rest;
    const move = timing('surface', 'response');
    if (Math.abs(distance) >= 1) run.slide(panel, distance, 0, move);
    if (distance < -1 && !floating()) {
      // the panel starts too high: the plate fills the gap that it leaves below
      plate.show('found', from, 'ride', byId('s-active'));
      plate.travel(run, from, rest, move);
    }
    const step = allows('stagger') ? ms('stagger') : 0;
    groups.forEach((group, i) => {
      for (const element of group) run.slide(element, 8, 0, {...timing('effect'), delay: i * step, fill: 'backwards'});
    });

    const landing = landAt(distance, move.duration);
    mine.cancelBeat = beat('driverFound', landing);
    run.after(landing + MAP_AFTER_LANDING, release);
    run.after(landing + TIME_AFTER_LANDING, () => mine.writeTime(true));
    light.accept({top: rest, timing: move, landing});
    run.deadline(Math.max(move.duration, ms('effect') + 4 * step) + 80, end);
  }

  function end(): void {
    const ended = found;
    found = null;
    if (!ended?.run.end()) return;
    expected = Number.NEGATIVE_INFINITY;
    ended.cancelBeat();
    ended.writeTime(false);
    plate.hide('found');
    if (!ended.started) light.accept(null);
    after(0, () => drain(deferred));
  }

  return {
    start,
    end,
    release,

    /** Where the searching sheet is seen; null when it is not on the screen. */
    from(): number | null {
      const onPlate = hops.current()?.to === 's-searching' ? plate.top() : null;
      return onPlate ?? (isVisible('s-searching') ? topOf(sheetOf('s-searching')) : null);
    },

    expect(): void {
      if (!still()) expected = performance.now();
    },

    defer(work: Work): boolean {
      const awaited = (found && !found.released) || performance.now() - expected < EXPECTED_FOR;
      if (typeof work !== 'function' || !awaited) return false;
      deferred.push(work);
      after(MAP_WAITS, () => drain(deferred));
      return true;
    },
  };
}

/** Takes the time of arrival off the panel, so that it can roll in after the landing. It is written once. */
function takeTime(panel: HTMLElement): Found['writeTime'] {
  const {roll} = page.OstrelMotion ?? {};
  const line = panel.querySelector('.active-eta-duration');
  const text = line?.textContent ?? '';
  if (!roll || !line || !text.trim()) return () => {};

  line.textContent = HELD;
  let written = false;
  return rolls => {
    if (written) return;
    written = true;
    if (line.textContent !== HELD) return; // the panel has heard of a newer time
    if (rolls) roll(line, text, {trend: 'down', live: false});
    else line.textContent = text;
  };
}

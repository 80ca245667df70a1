/*
 * Turns one navigation cue into the trip distance and the next-turn notice of the ride screen.
 */
import type {NavigationCue} from '../active/types.ts';
import {element} from '../page/library.ts';
import {activeText, activeVisible} from './live-text.ts';
import {roadDistance} from './ride-words.ts';
import {queueActiveViewport} from './viewport.ts';

/** Metres; the last ones are driven without words. */
const LAST_STRETCH = 80;

const TITLES = {left: 'Следва ляв завой', right: 'Следва десен завой'};

/** Says how far it still is, and which turn comes next. */
export function updateActiveNavigation(cue: NavigationCue | null): void {
  // At 79 m, or with NaN or Infinity, this is null, and both the distance and the turn disappear.
  const remaining = cue && cue.remainingM >= LAST_STRETCH && Number.isFinite(cue.remainingM) ? cue.remainingM : null;
  const distance = element('active-trip-distance');
  activeText(distance, remaining === null ? '' : `≈ ${roadDistance(remaining)}`);
  activeVisible(distance, remaining !== null);

  const turn = remaining === null ? null : turnOf(cue);
  const guidance = element('active-route-guidance');
  const icon = element('active-guidance-icon');
  // Read before the icon's direction is overwritten below. A hidden notice counts as undefined, so
  // going from no turn to no turn queues nothing.
  const before = guidance.hidden ? undefined : icon.dataset['direction'];
  const {dataset} = element('s-active');
  if (dataset['guidance'] !== String(turn !== null)) dataset['guidance'] = String(turn !== null);
  activeVisible(guidance, turn !== null);

  if (turn && icon.dataset['direction'] !== turn.direction) icon.dataset['direction'] = turn.direction;
  if (!turn) delete icon.dataset['direction'];
  activeText(element('active-guidance-title'), turn ? TITLES[turn.direction] : '', 'swap');
  const told = activeText(element('active-guidance-distance'), turn ? `≈ ${roadDistance(turn.distanceM)}` : '');

  // Without ResizeObserver nothing else would notice a notice that grew with its words, so changed
  // text queues a measurement too.
  const unwatched = told && typeof ResizeObserver !== 'function';
  if (before !== turn?.direction || unwatched) queueActiveViewport(); // the map keeps the car clear of the panel
}

function turnOf(cue: NavigationCue | null): {direction: 'left' | 'right'; distanceM: number} | null {
  // A straight cue hides the notice but leaves the remaining distance standing.
  if (!cue || cue.direction === 'straight') return null;
  const {direction, distanceM} = cue;
  // Zero metres is valid; `roadDistance` raises it to 10.
  return typeof distanceM === 'number' && Number.isFinite(distanceM) && distanceM >= 0 ? {direction, distanceM} : null;
}

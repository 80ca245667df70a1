import type {DepartureAnchor} from '../active/types.ts';
import {updateActiveSceneCoverage} from './ride-map.ts';
import {active} from './state.ts';
import {updateActiveViewport} from './viewport.ts';

/*
 * When the ride sets off, the boarding window hands its car over to the ride's map, which must have drawn the same car
 * beneath the window by then. This is where the two meet.
 */

const POLL = 50; // ms
const PATIENCE = 2400;
const RISE = 1100;

/** Either the car's place on the map, or that the window shall simply dissolve. */
export type DepartureAnswer =
  {ready: true; durationMs: number; anchor: DepartureAnchor} | {ready: false; fallback: 'dissolve'};

const DISSOLVE: DepartureAnswer = {ready: false, fallback: 'dissolve'};

export const OstrelBoardingMap = {
  /** Never fails, and never takes longer than its patience. `onFrame` hears where the car is drawn from then on. */
  async prepare({
    identity,
    rideId,
    onFrame,
  }: {
    identity: string;
    rideId: string;
    onFrame?: (anchor: DepartureAnchor) => void;
  }): Promise<DepartureAnswer> {
    await null; // the window paints its departure before the record reaches the map in the same task
    const map = active.activeScene;
    if (!map || map.departureReadiness(rideId) === 'unavailable') return DISSOLVE;

    const handoff = {identity, rideId, map};
    active.activeBoardingHandoff = handoff;
    const current = () => active.activeBoardingHandoff === handoff;
    updateActiveSceneCoverage();
    updateActiveViewport();

    const start = performance.now();
    while (current() && !document.hidden && performance.now() - start < PATIENCE && active.activeScene === map) {
      const readiness = map.departureReadiness(rideId);
      if (readiness === 'unavailable') break;
      const anchor = readiness === 'ready' ? map.prepareDepartureHandoff(identity, onFrame) : null;
      if (anchor) return {ready: true, durationMs: RISE, anchor};
      await new Promise(resolve => setTimeout(resolve, POLL));
    }
    if (current()) drop();
    return DISSOLVE;
  },

  /** Lets the map's camera rise from the car; `onFrame` takes the place of the one before. */
  reveal({
    identity,
    durationMs,
    onFrame,
  }: {
    identity: string;
    durationMs?: number;
    onFrame?: (anchor: DepartureAnchor) => void;
  }): boolean {
    const handoff = active.activeBoardingHandoff;
    if (!handoff || handoff.identity !== identity || handoff.map !== active.activeScene) return false;
    return handoff.map.revealDepartureHandoff(identity, durationMs, onFrame) === true;
  },

  /** Without an identity it ends whatever is recorded. */
  cancel({identity}: {identity?: string} = {}): void {
    const handoff = active.activeBoardingHandoff;
    if (handoff && (identity === undefined || identity === handoff.identity)) drop();
  },
};

function drop(): void {
  active.activeBoardingHandoff?.map.cancelDepartureHandoff();
  active.activeBoardingHandoff = null;
  updateActiveSceneCoverage();
}

import type {Feature} from 'geojson';
import {smoothUnit} from '../../../shared/clamp.ts';
import {metresApart} from '../../../shared/ground.ts';
import type {LatLng} from '../types.ts';
import {wrappedDifference} from './camera.ts';
import {groundPoint} from './ground-fit.ts';
import {
  buildingCameraOccluder,
  type CorridorPose,
  isCorridorPose,
  type Occluder,
  passengerCameraSweepClear,
  type SightTarget,
} from './sight-lines.ts';

/** Degrees from the line behind the car, tried one after the other. */
const NARROWER = [24, 18, 12, 8, 4, 0];
const WIDEST = 45; // degrees; a view further aside shows something else than the way ahead
const SAME = 0.1; // degrees between two views that look alike

/** What makes another look at the houses worth while. */
const MOVED = 3; // m
const TURNED = 0.5; // degrees, of the car
const TILTED = 0.25; // degrees, of the planned view

const SIDE = 2; // m; half a car with some air

interface PlannedView {
  bearing: number;
  pitch: number;
  /** A place on the road ahead that should be seen too. */
  ahead?: (LatLng & {altitude?: number}) | null;
  /** The view may turn over several frames. */
  animate?: boolean;
}

interface CorridorResult {
  /** The bearing to show. */
  bearing: number;
  /** Chosen, and shown in this frame; degrees from the line behind the car. */
  offset: number;
  renderOffset: number;
  changed: boolean;
  /** A house stands in the way all the same. */
  occluded: boolean;
  /** One stands in the way of the planned view. */
  desiredOccluded: boolean;
  occluder: (Occluder & {focus: string}) | null;
}

interface RenderBlend {
  from: number;
  to: number;
  start: number;
  duration: number;
}

interface Inspection {
  time: number;
  pose: CorridorPose;
  desired: number;
  pitch: number;
  revision: number;
  ahead: LatLng | null;
  result: CorridorResult;
}

/**
 * Keeps houses from hiding the car: the camera, which likes to look from the side, comes closer to the line behind it for
 * as long as they would. No house is ever hidden for it.
 */
export class PassengerCameraCorridor {
  readonly #buildings: () => readonly Feature[];
  readonly #minimumInterval: number;
  readonly #restoreDelay: number;
  #revision = 0;
  #last: Inspection | null = null;
  /** The chosen offset is another than the planned one. */
  #limited = false;
  /** Since when there has been a wider view than the held one, and how wide, degrees, it was at its narrowest. */
  #widening: {since: number; most: number} | null = null;
  offset: number | null = null;
  /** The turn from one offset to the next, while it is drawn. */
  renderBlend: RenderBlend | null = null;

  constructor(buildings: () => readonly Feature[], {minimumInterval = 600, restoreDelay = 10_000} = {}) {
    this.#buildings = buildings;
    this.#minimumInterval = minimumInterval;
    this.#restoreDelay = restoreDelay;
  }

  /** Other buildings are drawn. */
  invalidate(): void {
    this.#revision++;
  }

  update(pose: CorridorPose, view: PlannedView, now: number): CorridorResult {
    const {bearing, pitch, ahead = null, animate = false} = view;
    if (!animate) this.renderBlend = null;
    const desired = isCorridorPose(pose) ? wrappedDifference(pose.heading, bearing) : 0;
    if (!isCorridorPose(pose) || !(Math.abs(desired) <= WIDEST)) return untouched(bearing, desired);

    const last = this.#last;
    if (last && !this.#isDue(last, {time: now, pose, desired, pitch, ahead})) {
      const held = this.#limited || last.result.occluded;
      // Where nothing is in the way, the view follows its plan on every frame.
      const offset = held ? (this.offset ?? desired) : desired;
      this.offset = offset;
      return this.#show(pose, {...last.result, offset, changed: false}, now);
    }

    const features = this.#buildings();
    const targets = sightTargets(pose, ahead);
    const blocked = (offset: number) => firstBlocked(features, targets, pose.heading - offset, pitch);
    const choice = this.#choose(desired, blocked, now);
    const before = this.offset;
    const changed = before !== null && Math.abs(choice.offset - before) > SAME;
    const shown = this.rendered(before ?? choice.offset, now);
    const steered = (changed && (this.#limited || choice.desiredOccluded)) || this.renderBlend !== null;
    if (animate && steered && Math.abs(choice.offset - shown) > SAME) {
      const clear = passengerCameraSweepClear(features, targets, pose.heading - shown, pose.heading - choice.offset);
      this.#turn(shown, choice.offset, clear, now);
    }
    this.offset = choice.offset;
    this.#limited = Math.abs(choice.offset - desired) > 0.001;
    const result = this.#show(pose, {...choice, changed}, now);
    this.#last = {time: now, pose: {...pose}, desired, pitch, revision: this.#revision, ahead, result};
    return result;
  }

  /** What to show of an offset at this moment. */
  rendered(offset: number, now: number): number {
    const blend = this.renderBlend;
    if (!blend) return offset;
    const {from, to, start, duration} = blend;
    const progress = Math.max(0, (now - start) / duration);
    if (progress >= 1) {
      this.renderBlend = null;
      return offset;
    }
    const turning = offset + (from - to) * (1 - smoothUnit(progress));
    return Math.min(Math.max(from, to), Math.max(Math.min(from, to), turning));
  }

  #isDue(last: Inspection, next: Omit<Inspection, 'revision' | 'result'>): boolean {
    if (next.time - last.time < this.#minimumInterval) return false;
    return (
      this.#revision !== last.revision ||
      metresApart(last.pose, next.pose) >= MOVED ||
      Math.abs(wrappedDifference(next.pose.heading, last.pose.heading)) >= TURNED ||
      Math.abs(next.desired - last.desired) >= TILTED ||
      Math.abs(next.pitch - last.pitch) >= TILTED ||
      (last.ahead && next.ahead ? metresApart(last.ahead, next.ahead) >= MOVED : last.ahead !== next.ahead) ||
      (this.#widening !== null && next.time - this.#widening.since >= this.#restoreDelay)
    );
  }

  /**
   * The widest view up to the planned one that shows the car. Between houses with gaps that changes at each of them: the
   * camera narrows at once, and widens only as far as it could have looked for a while.
   */
  #choose(desired: number, blocked: (offset: number) => CorridorResult['occluder'], now: number) {
    const occluder = blocked(desired);
    const found = {occluder, desiredOccluded: occluder !== null};
    const clear = (offset: number) => (offset === desired ? occluder : blocked(offset)) === null;
    const steps = NARROWER.filter(step => step < Math.abs(desired)).map(step => step * Math.sign(desired));
    const widest = (most: number) => [desired, ...steps].find(offset => Math.abs(offset) <= most && clear(offset));

    const offset = widest(Number.POSITIVE_INFINITY);
    const held = this.#limited ? this.offset : null;
    const widens = offset !== undefined && held !== null && Math.abs(held) < Math.abs(offset) && held * desired >= 0;
    if (!widens || !clear(held)) {
      this.#widening = null;
      return {...found, offset: offset ?? 0, occluded: offset === undefined};
    }

    const {since, most} = this.#widening ?? {since: now, most: Number.POSITIVE_INFINITY};
    const lasting = occluder ? Math.min(most, Math.abs(offset)) : most;
    const waits = now - since < this.#restoreDelay;
    this.#widening = waits ? {since, most: lasting} : null;
    return {...found, offset: waits ? held : (widest(lasting) ?? held), occluded: false};
  }

  /** Turns gently where nothing comes between on the way, and at once where something would. */
  #turn(from: number, to: number, clear: boolean, now: number): void {
    if (!clear) {
      this.renderBlend = null;
      return;
    }
    if (this.renderBlend && Math.abs(this.renderBlend.to - to) <= SAME) return;
    this.renderBlend = {from, to, start: now, duration: Math.max(450, 62.5 * Math.abs(to - from))};
  }

  #show({heading}: CorridorPose, result: Omit<CorridorResult, 'bearing' | 'renderOffset'>, now: number) {
    const renderOffset = this.rendered(result.offset, now);
    return {...result, renderOffset, bearing: turned(heading - renderOffset)};
  }
}

const turned = (bearing: number) => ((bearing % 360) + 360) % 360;

const untouched = (bearing: number, offset: number): CorridorResult => ({
  bearing,
  offset,
  renderOffset: offset,
  changed: false,
  occluded: false,
  desiredOccluded: false,
  occluder: null,
});

/** The whole width of the car, and the road before it. */
function sightTargets(pose: CorridorPose, ahead: PlannedView['ahead']): (SightTarget & {focus: string})[] {
  const heading = (pose.heading * Math.PI) / 180;
  const beside = (metres: number): SightTarget => {
    const [lng, lat] = groundPoint(pose, {east: metres * Math.cos(heading), north: -metres * Math.sin(heading)});
    return {...pose, lng, lat, height: 1.5};
  };
  const car = [
    {...beside(0), focus: 'vehicle-center'},
    {...beside(-SIDE), focus: 'vehicle-left'},
    {...beside(SIDE), focus: 'vehicle-right'},
  ];
  return ahead ? [...car, {...pose, ...ahead, height: 0.06, focus: 'road-ahead'}] : car;
}

function firstBlocked(
  features: readonly Feature[],
  targets: ReturnType<typeof sightTargets>,
  bearing: number,
  pitch: number,
): CorridorResult['occluder'] {
  for (const target of targets) {
    const occluder = buildingCameraOccluder(features, target, {bearing, pitch, targetHeight: target.height});
    if (occluder) return {...occluder, focus: target.focus};
  }
  return null;
}

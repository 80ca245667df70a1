import {unit} from '../../../shared/clamp.ts';
import type {LatLng, QualityTier} from '../types.ts';
import {type RoadStructure, type RoadStructureIndex, visibleGradeRoads} from './grade-separated-geometry.ts';

const ARRIVAL_MS = 220; // the first decks of a view rise, and do not pop up

/** The decks around the view. */
export class StandingDecks {
  decks: readonly RoadStructure[] = [];
  /** Of the decks; another text for another choice. */
  ids = '';
  /** Those that can carry a route. */
  bridges: Pick<RoadStructureIndex, 'bridges'> = {bridges: []};
  readonly #index: RoadStructureIndex;
  readonly #now: () => number;
  /** The view may move so far before it needs another look. */
  #around: {west: number; east: number; south: number; north: number} | null = null;
  #arrival: number | null = null;

  constructor(index: RoadStructureIndex, now: () => number) {
    this.#index = index;
    this.#now = now;
  }

  /** Answers whether the decks are others than before. With `isSeen` the first ones rise from the ground. */
  look({lng, lat}: LatLng, quality: QualityTier, isSeen: boolean): boolean {
    const north = (quality === 'ultra' ? 1600 : 1000) / 111_320;
    const east = north / Math.cos((lat * Math.PI) / 180);
    this.#around = {west: lng - east, east: lng + east, south: lat - north, north: lat + north};

    const next = visibleGradeRoads(this.#index, [lng, lat], quality);
    const ids = next.map(({id}) => id).join('|');
    if (ids === this.ids) return false;
    if (!next.length) this.#arrival = null;
    else if (!this.decks.length) this.#arrival = isSeen ? this.#now() : null;
    this.decks = next;
    this.ids = ids;
    this.bridges = {bridges: next.filter(({properties}) => properties.structure_kind === 'bridge')};
    return true;
  }

  get isKnown(): boolean {
    return this.#around !== null;
  }

  isPreparedFor({lng, lat}: LatLng): boolean {
    const around = this.#around;
    return around !== null && lng >= around.west && lng <= around.east && lat >= around.south && lat <= around.north;
  }

  /** How far they have risen, 0 to 1. */
  get arrived(): number {
    return this.#arrival === null ? 1 : unit((this.#now() - this.#arrival) / ARRIVAL_MS);
  }
}

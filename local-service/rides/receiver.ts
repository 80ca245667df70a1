import type {LatLng} from '../../shared/records.ts';
import {type Chance, chanceFrom} from '../city/chance.ts';
import {METRES_PER_DEGREE} from '../city/plane.ts';
import {type Drive, type OnRoad, onRoad} from './drive.ts';

/** What a phone behind the windscreen says about where it is. */
export interface Reading extends LatLng {
  /** Seconds of the drive. */
  at: number;
  accuracy: number;
  heading: number | null;
  speed: number | null;
}

const FARTHEST = 30; // m off the road

/**
 * Reads the positions of a drive as a real receiver does: every few seconds, beside the road, with gaps, and not at all
 * below the ground. The same drive and seed give the same readings, whoever asks when.
 */
export class Receiver {
  readonly #drive: Drive;
  readonly #chance: Chance;
  #next = 0;
  /** Metres to the east and north; what is off now is off in much the same way a moment later. */
  #off: [east: number, north: number] = [0, 0];
  #course: number | null = null;
  /** Metres that are usual between these houses. */
  #blur = 7;

  constructor(drive: Drive, seed: number) {
    this.#drive = drive;
    this.#chance = chanceFrom(`receiver ${seed}`);
    this.#drift(60);
  }

  /** What has been read since the last question; only the newest reading counts. */
  read(seconds: number): Reading | null {
    let newest: Reading | null = null;
    while (this.#next <= seconds) {
      const car = onRoad(this.#drive, this.#drive.since + this.#next);
      if (!car.covered) newest = this.#look(car);
      else this.#blur = 24; // the sky has to be found again behind the tunnel
      const wait = this.#chance.likely(0.03) ? this.#chance.range(9, 24) : this.#chance.range(2, 5);
      this.#next += wait;
      this.#drift(wait, car.speed < 0.5);
    }
    return newest;
  }

  /** Receivers notice that they stand and then hold on to their place. */
  #drift(seconds: number, stands = false): void {
    const chance = this.#chance;
    if (!stands && chance.likely(0.12)) this.#blur = chance.pick([5, 6, 7, 9, 13, 18]);
    const kept = Math.exp(-seconds / (stands ? 400 : 14));
    const fresh = this.#blur * Math.sqrt(1 - kept * kept);
    const [east, north] = this.#off.map(off => off * kept + fresh * (chance.next() + chance.next() - 1) * 2.2);
    const reach = Math.min(1, FARTHEST / Math.hypot(east ?? 0, north ?? 0));
    this.#off = [(east ?? 0) * reach, (north ?? 0) * reach];
  }

  #look({lat, lng, heading, speed}: OnRoad): Reading {
    const chance = this.#chance;
    const [east, north] = this.#off;
    const rolls = speed > 1.5;
    if (rolls) this.#course = Math.round(heading + chance.range(-9, 9) + 360) % 360;
    return {
      at: this.#next,
      lat: lat + north / METRES_PER_DEGREE,
      lng: lng + east / METRES_PER_DEGREE / Math.cos((lat * Math.PI) / 180),
      accuracy: Math.round(Math.max(5, this.#blur * chance.range(1, 1.7))),
      // A receiver that stands knows no direction; some go on with their last one.
      heading: rolls || chance.likely(0.3) ? this.#course : null,
      speed: Math.round(Math.max(0, rolls ? speed + chance.range(-0.8, 0.8) : chance.range(0, 0.6)) * 10) / 10,
    };
  }
}

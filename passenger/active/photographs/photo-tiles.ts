import {
  CITY,
  holds,
  keyOf,
  type LngLatLike,
  overlaps,
  REGION,
  type Rectangle,
  type TileAddress,
  tileAt,
} from './photo-areas.ts';

const LEVELS = {first: 10, last: 18};
const RETRIES = 2;
const RETRY_MS = 3500;
const KEPT = {received: 96, waiting: 24, retries: 96, lost: 96};

export interface PhotoView {
  /** Level of the tiles under the present view, not rounded. */
  level(): number;
  center(): LngLatLike;
  bounds(): Rectangle;
}

export interface FailedTile {
  tile: TileAddress;
  /** Where the map is to ask for it again. */
  from: string | HTMLImageElement;
}

interface Options {
  view: PhotoView;
  onCoverage(label: string): void;
  reload(failed: FailedTile[]): void;
}

/** Which photographs have come: says what kind of picture lies under the middle, and asks again for those that failed. */
export class PhotoTiles {
  /** How much of the city's picture from space shows, and whether either of them is there. */
  readonly pictures = {city: false, region: false, cityOpacity: 0};
  /** Photographs are being asked for. */
  online = false;
  readonly #options: Options;
  readonly #received = new Map<string, true>();
  readonly #waiting = new Map<string, FailedTile>();
  readonly #retries = new Map<string, number>();
  /** Nobody asks for them again before the connection returns. */
  readonly #lost = new Map<string, FailedTile>();
  #label: string | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(options: Options) {
    this.#options = options;
  }

  has(tile: TileAddress): boolean {
    return this.#received.has(keyOf(tile));
  }

  received(tile: TileAddress): void {
    const key = keyOf(tile);
    keep(this.#received, key, true, KEPT.received);
    this.#waiting.delete(key);
    this.#retries.delete(key);
    this.#lost.delete(key);
    this.updateCoverage();
  }

  failed(failure: FailedTile): void {
    const key = keyOf(failure.tile);
    if (this.#received.delete(key)) this.updateCoverage();
    const spent = this.#retries.get(key) ?? 0;
    if (this.#waiting.has(key)) return;
    if (spent >= RETRIES || this.#waiting.size >= KEPT.waiting) {
      keep(this.#lost, key, failure, KEPT.lost);
      return;
    }
    keep(this.#retries, key, spent + 1, KEPT.retries);
    this.#waiting.set(key, failure);
    this.#timer ??= setTimeout(() => this.#retryVisible(), RETRY_MS);
  }

  /** There is a connection again: every tile has all its chances anew. */
  reconnected(): void {
    this.online = true;
    this.updateCoverage();
    clearTimeout(this.#timer);
    this.#retries.clear();
    for (const [key, failure] of this.#lost) this.#waiting.set(key, failure);
    this.#lost.clear();
    this.#retryVisible();
  }

  updateCoverage(): void {
    const label = this.#coverage();
    if (label === this.#label) return;
    this.#label = label;
    this.#options.onCoverage(label);
  }

  stop(): void {
    clearTimeout(this.#timer);
  }

  #coverage(): string {
    const {view} = this.#options;
    const center = view.center();
    for (let z = Math.min(LEVELS.last, Math.round(view.level())); z >= LEVELS.first; z--) {
      if (this.has(tileAt(center, z))) return 'Ортофото · МЗХ';
    }
    const {city, region, cityOpacity} = this.pictures;
    const seen = (city && cityOpacity > 0 && holds(CITY.bounds, center)) || (region && holds(REGION.bounds, center));
    if (seen) return 'Sentinel-2 · общ изглед';
    return this.online ? 'Снимката се зарежда' : 'Няма снимка офлайн';
  }

  /** What has left the view meanwhile is asked for when somebody looks there again. */
  #retryVisible(): void {
    this.#timer = undefined;
    const bounds = this.#options.view.bounds();
    const visible = [...this.#waiting.values()].filter(({tile}) => overlaps(tile, bounds));
    this.#waiting.clear();
    if (visible.length > 0) this.#options.reload(visible);
  }
}

/** The newest entry stands last; the oldest makes room. */
export function keep<Value>(entries: Map<string, Value>, key: string, value: Value, most: number): void {
  entries.delete(key);
  entries.set(key, value);
  const [oldest] = entries.keys();
  if (entries.size > most && oldest !== undefined) entries.delete(oldest);
}

/** The city's picture ends hard, so it shows only where its borders are well outside the view: 0 to 1 in sixteenths. */
export function cityBlend([west, south, east, north]: Rectangle): number {
  const [w, s, e, n] = CITY.bounds;
  const width = Math.max(0.001, east - west);
  const height = Math.max(0.001, north - south);
  const margin = Math.min((west - w) / width, (e - east) / width, (south - s) / height, (n - north) / height);
  return Math.round(16 * Math.min(1, Math.max(0, 5 * margin))) / 16;
}

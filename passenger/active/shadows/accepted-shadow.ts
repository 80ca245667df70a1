import {type GeographicBox, overlap} from '../buildings/building-parts.ts';
import {buildingShadowCasterBounds, type ShadowCasterRecord} from './building-shadow-casters.ts';

/** One choice of casters, as it was handed over for drawing. */
interface ShadowSelection {
  signature: string;
  keys: readonly string[];
  /** Null for a caster that is nowhere in particular. */
  bounds: ReadonlyMap<string, GeographicBox | null>;
  /** Around all casters. */
  extent: GeographicBox;
  /** The ground for which they were chosen. */
  coverage: GeographicBox;
  /** Key of the detail level. */
  lod: string;
}

export function shadowSelection(
  records: readonly ShadowCasterRecord[],
  {signature, lod, coverage}: Pick<ShadowSelection, 'signature' | 'lod' | 'coverage'>,
): ShadowSelection {
  const bounds = new Map(
    records.map(({key, building, bounds: own}) => [key, own ?? buildingShadowCasterBounds(building)]),
  );
  const extent = {west: Infinity, south: Infinity, east: -Infinity, north: -Infinity};
  for (const box of bounds.values()) {
    if (!box) continue;
    extent.west = Math.min(extent.west, box.west);
    extent.south = Math.min(extent.south, box.south);
    extent.east = Math.max(extent.east, box.east);
    extent.north = Math.max(extent.north, box.north);
  }
  return {signature, lod, coverage: {...coverage}, extent, bounds, keys: records.map(({key}) => key)};
}

/**
 * What the layer really draws, which may be older than the latest choice of casters. A caster that has gone since may
 * stay in it as long as nobody can see its shadow.
 */
export class AcceptedShadow {
  #selection: ShadowSelection | null = null;
  #current: ReadonlySet<string> = new Set();
  /** Some caster of the drawing is no longer in the city, or no longer chosen. */
  retired = false;

  get signature(): string | null {
    return this.#selection?.signature ?? null;
  }

  get coverage(): GeographicBox | null {
    return this.#selection?.coverage ?? null;
  }

  get extent(): GeographicBox | null {
    return this.#selection?.extent ?? null;
  }

  accept(selection: ShadowSelection): void {
    this.#selection = selection;
    this.#compare();
  }

  /** The same casters were chosen for another view. */
  extendTo(coverage: GeographicBox): void {
    if (this.#selection) this.#selection = {...this.#selection, coverage};
  }

  setCurrent(keys: ReadonlySet<string>): void {
    this.#current = keys;
    this.#compare();
  }

  #compare(): void {
    this.retired = this.#selection?.keys.some(key => !this.#current.has(key)) ?? false;
  }

  /** Still in the city, or at least out of the view. */
  mayDraw(key: string, view: GeographicBox | null): boolean {
    if (this.#current.has(key)) return true;
    const bounds = this.#selection?.bounds.get(key);
    return view !== null && bounds !== undefined && !(bounds && overlap(bounds, view));
  }

  mayDrawAll(view: GeographicBox): boolean {
    return !this.retired || (this.#selection?.keys.every(key => this.mayDraw(key, view)) ?? true);
  }
}

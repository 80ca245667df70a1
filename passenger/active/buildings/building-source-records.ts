/*
 * Keeps prepared building records between reads, so that a camera move costs a lookup instead of a
 * preparation. A read finds each feature by group (source, tile and extent), id and part, prepares
 * it on a miss and merges the records by key. The nested maps serve the lookup and the set of
 * members serves eviction by age; both hold the same members, and the byte sum follows them. Tile
 * events drop just the related groups, but they must hand over the revision that the next read
 * passes, or that read empties the cache.
 */
import {clamp} from '../../../shared/clamp.ts';
import {retainedRecordSetBytes} from '../cost/retained-geometry-bytes.ts';
import {
  type CanonicalTile,
  sourceGeometryTile,
  streamedTile,
  type TileEvent,
} from '../map-data/source-tile-coherence.ts';
import type {MapResourceBudget} from '../types.ts';
import type {LoadedBuildingFeature} from './building-source-admission.ts';

/**
 * Defaults and ceilings in one: options can lower these values but not raise them.
 */
const LIMITS = {entries: 16_384, bytes: 32 * 1_048_576};

export interface SourceRecordCache<Prepared> {
  /** The prepared records of these features, each key once. Another revision than the last one starts afresh. */
  read(features: readonly LoadedBuildingFeature[], revision: number): Prepared[];
  /** Forgets what this event may have changed, and takes over the revision that it made. */
  invalidate(event: TileEvent & {sourceId?: string}, revision: number): void;
  stats(): {
    entries: number;
    bytes: number;
    hits: number;
    misses: number;
    invalidated: number;
    capacity: number;
    maxBytes: number;
  };
  estimatedBytes(records: readonly Prepared[]): number;
  clear(): void;
  destroy(): void;
}

/** One polygon part of one building of one tile. */
interface Member<Prepared> {
  groupKey: string;
  id: string | number;
  part: number;
  /**
   * Height, foot and hiding as they were at preparation; a feature that differs in one of them is
   * prepared anew.
   */
  height: unknown;
  base: unknown;
  hidden: boolean;
  records: readonly Prepared[];
  bytes: number;
}

/** What one tile of one source brought. */
interface Group<Prepared> {
  source: string | undefined;
  tile: CanonicalTile;
  members: Map<string | number, Map<number, Member<Prepared>>>;
}

/**
 * Prepares each building of a tile once for as long as its tile stays the same, however the camera moves. A building
 * that cannot be told from its neighbours is prepared at every read.
 */
export function buildingSourceRecordCache<Prepared extends {key: string}>(
  prepare: (feature: LoadedBuildingFeature) => readonly Prepared[],
  options: {capacity?: number; maxBytes?: number; resourceBudget?: MapResourceBudget | null | undefined} = {},
): SourceRecordCache<Prepared> {
  const {capacity: entries = LIMITS.entries, maxBytes: most = LIMITS.bytes, resourceBudget} = options;
  // Anything but an integer falls back to the ceiling, and a negative number becomes 0, which
  // turns keeping off.
  const capacity = Number.isInteger(entries) ? clamp(entries, 0, LIMITS.entries) : LIMITS.entries;
  const maxBytes = Number.isFinite(most) ? clamp(Math.floor(most), 0, LIMITS.bytes) : LIMITS.bytes;
  const owner = resourceBudget?.cacheOwner('building-source');
  const estimates = new WeakMap<object, number>();

  const groups = new Map<string, Group<Prepared>>();
  const byUse = new Set<Member<Prepared>>(); // oldest first
  let bytes = 0;
  let revision: number | undefined;
  const counts = {hits: 0, misses: 0, invalidated: 0};

  const estimatedBytes = (records: readonly Prepared[]) => retainedRecordSetBytes(records, estimates);

  // Takes a member out of the set, the byte sum and the maps, and removes maps left empty. The
  // budget gets this as its callback, so releasing there is left to the caller; a second call for
  // the same member stops at the first line and can't subtract its bytes twice.
  function detach(member: Member<Prepared>): void {
    if (!byUse.delete(member)) return;
    bytes -= member.bytes;
    const {groupKey, id, part} = member;
    const group = groups.get(groupKey);
    const parts = group?.members.get(id);
    parts?.delete(part);
    if (parts?.size === 0) group?.members.delete(id);
    if (group?.members.size === 0) groups.delete(groupKey);
  }

  function drop(member: Member<Prepared>): void {
    detach(member);
    owner?.release(member);
  }

  function empty(): void {
    owner?.clear();
    groups.clear();
    byUse.clear();
    bytes = 0;
  }

  function keep(member: Member<Prepared>, sourceIdentity: string, tile: CanonicalTile): void {
    // A member above the byte limit would push out all others and then itself.
    if (capacity === 0 || member.bytes > maxBytes) return;
    if (owner && !owner.admit(member, member.bytes, () => detach(member))) return;
    // Looked up only here: making room may have emptied the group and dropped it.
    const {groupKey, id, part} = member;
    const group = groups.get(groupKey) ?? {source: sourceOf(sourceIdentity), tile, members: new Map()};
    groups.set(groupKey, group);
    const parts = group.members.get(id) ?? new Map<number, Member<Prepared>>();
    group.members.set(id, parts.set(part, member));
    byUse.add(member);
    bytes += member.bytes;
    // The new member stands last and fits by itself, so the loop ends before it: with a capacity
    // of 2, a third member costs the oldest one its place.
    for (const oldest of byUse) {
      if (byUse.size <= capacity && bytes <= maxBytes) break;
      drop(oldest);
    }
  }

  function recordsOf(feature: LoadedBuildingFeature, keyOf: GroupKeys): readonly Prepared[] {
    const {properties, sourceIdentity} = feature;
    const {source_feature_id: id, geometry_tile_extent: extent, render_height: height} = properties;
    // A missing foot counts as 0, so that it equals an explicit 0 in the comparison below.
    const base = properties['render_min_height'] ?? 0;
    const hidden = properties['hide_3d'] === true;
    const tile = sourceGeometryTile(feature);
    const part = memberPart(properties, tile);
    const isIdentified = sourceIdentity && tile && part !== null && isIdentifier(id) && isExtent(extent);
    if (!isIdentified) {
      counts.misses++;
      return prepare(feature);
    }

    const groupKey = keyOf(sourceIdentity, tile, extent);
    const known = groups.get(groupKey)?.members.get(id)?.get(part);
    if (known && known.height === height && known.base === base && known.hidden === hidden) {
      counts.hits++;
      // A Set keeps the order of insertion, so taking out and adding again makes this the
      // youngest.
      byUse.delete(known);
      byUse.add(known);
      owner?.touch(known);
      return known.records;
    }
    // Dropped before its successor is kept: overwritten in the map alone, it would stay in the set
    // and in the byte sum.
    if (known) drop(known);
    counts.misses++;
    const records = prepare(feature);
    // Two bytes for each character of key and id, a flat 512, and the records: a key of 40
    // characters and an id of 5 weigh 602 before the records are added.
    const weight = 2 * (groupKey.length + String(id).length) + 512 + estimatedBytes(records);
    keep({groupKey, id, part, height, base, hidden, records, bytes: weight}, sourceIdentity, tile);
    return records;
  }

  return {
    read(features, current) {
      if (current !== revision) {
        counts.invalidated += byUse.size;
        empty();
        revision = current;
      }
      const keyOf = groupKeys();
      const result = new Map<string, Prepared>();
      for (const feature of features) {
        for (const record of recordsOf(feature, keyOf)) {
          // The first feature to bring a key wins, and the result keeps the order of first
          // appearance.
          if (!result.has(record.key)) result.set(record.key, record);
        }
      }
      return [...result.values()];
    },

    invalidate(event, next) {
      const tile = streamedTile(event);
      const before = byUse.size;
      // Without both a tile and a source, no group can be told to be unaffected.
      if (!tile || !event.sourceId) {
        empty();
      } else {
        for (const {source, tile: own, members} of [...groups.values()]) {
          // A group whose source could not be read matches no name, so it goes with each tile
          // event that gets here.
          if (source !== undefined && (source !== event.sourceId || !areRelated(own, tile))) continue;
          for (const parts of [...members.values()]) for (const member of [...parts.values()]) drop(member);
        }
      }
      counts.invalidated += before - byUse.size;
      revision = next;
    },

    stats: () => ({entries: byUse.size, bytes, ...counts, capacity, maxBytes}),
    estimatedBytes,
    clear,
    destroy() {
      clear();
      owner?.destroy();
    },
  };

  function clear(): void {
    empty();
    // With no revision remembered, the next read starts afresh whatever number it brings.
    revision = undefined;
    Object.assign(counts, {hits: 0, misses: 0, invalidated: 0});
  }
}

const isIdentifier = (id: unknown): id is string | number =>
  typeof id === 'string' ? id !== '' : typeof id === 'number' && Number.isFinite(id);
const isExtent = (extent: unknown): extent is number => Number.isInteger(extent) && Number(extent) > 0;
const sameTile = (a: CanonicalTile, b: CanonicalTile) => a.x === b.x && a.y === b.y && a.z === b.z;

type GroupKeys = ReturnType<typeof groupKeys>;

/** Neighbours in a list mostly come from the same tile, and then no text is put together again. */
function groupKeys() {
  let last: {source: string; tile: CanonicalTile; extent: number; key: string} | null = null;
  return (source: string, tile: CanonicalTile, extent: number): string => {
    if (last?.source !== source || last.extent !== extent || !sameTile(last.tile, tile)) {
      last = {source, tile, extent, key: `${source}\n${tile.z}:${tile.x}:${tile.y}:${extent}`};
    }
    return last.key;
  };
}

/** The same tile, or one inside the other. */
function areRelated(a: CanonicalTile, b: CanonicalTile): boolean {
  // The deeper tile's numbers are brought up to the higher zoom: 15/18637/12146 halves to
  // 14/9318/6073. At equal zoom the divisor is 1, and only the same tile matches.
  const [deep, high] = a.z >= b.z ? [a, b] : [b, a];
  const size = 2 ** (deep.z - high.z);
  return Math.floor(deep.x / size) === high.x && Math.floor(deep.y / size) === high.y;
}

function sourceOf(identity: string): string | undefined {
  try {
    const [source] = JSON.parse(identity) as unknown[];
    return typeof source === 'string' ? source : undefined;
  } catch {
    return undefined;
  }
}

/**
 * From provider:14/9318/6073:7:3 it takes 14, 9318, 6073 and 3; the 7 has to be there but isn't
 * captured.
 */
const LEGACY_ID = /^provider:(\d+)\/(\d+)\/(\d+):\d+:(\d+)$/;

/**
 * Which polygon of its building a feature is. Older regional tiles tell it only at the end of an id that names the tile
 * it was made for; in any other tile it says nothing.
 */
function memberPart(
  {source_geometry_part: part, geometry_source: origin, source_feature_id: id}: LoadedBuildingFeature['properties'],
  tile: CanonicalTile | null,
): number | null {
  if (Number.isInteger(part) && Number(part) >= 0) return Number(part);
  if (origin !== 'openfreemap-openmaptiles' || typeof id !== 'string' || !tile) return null;
  const match = LEGACY_ID.exec(id);
  if (!match) return null;
  const [z, x, y, last] = match.slice(1).map(Number);
  // Beyond the safe integers two different endings could round to the same part, and one would
  // replace the other.
  return z === tile.z && x === tile.x && y === tile.y && Number.isSafeInteger(last) ? Number(last) : null;
}

import {type CanonicalTile, sourceGeometryTile} from '../map-data/source-tile-coherence.ts';
import type {MapResourceBudget} from '../types.ts';
import {BoundedCache, limit, MIB} from './bounded-cache.ts';
import type {SurfaceFeature} from './surface-features.ts';

/** What the renderer answers to a question for a source's features. */
export interface RawFeature {
  readonly id?: string | number | undefined;
  readonly properties?: Readonly<Record<string, unknown>> | null;
  readonly geometry: SurfaceFeature['geometry'];
  readonly tile?: unknown;
}

/** A source's data event, as far as this cache reads it. */
export interface SourceEvent {
  sourceId?: string;
  sourceDataType?: string;
  sourceDataChanged?: boolean;
  coord?: {wrap?: number; canonical?: unknown};
  tile?: {tileID?: {wrap?: number; canonical?: unknown}};
}

interface Group {
  readonly source: string;
  readonly tile: CanonicalTile;
  readonly features: readonly SurfaceFeature[];
  /** Of the raw features. */
  readonly count: number;
}

/**
 * Spares the decoding of tiles that stay loaded. Which features there are always comes from the caller's fresh question;
 * the answers are shared and must not be changed.
 */
export interface SourceGroupCache {
  /** `policy` names what `decode` keeps; `viewKey` stands for the tile of features that tell none. */
  features(
    source: string,
    sourceLayer: string | undefined,
    policy: string,
    raw: readonly RawFeature[],
    decode: (group: readonly RawFeature[]) => readonly SurfaceFeature[],
    viewKey?: string,
  ): SurfaceFeature[];
  invalidate(event: SourceEvent): void;
  clear(): void;
  destroy(): void;
  stats(): ReturnType<BoundedCache<Group>['stats']> & {maxBytes: number; maxGroups: number};
}

export function worldSourceGroupCache({
  maxBytes = 24 * MIB,
  maxGroups = 256,
  resourceBudget,
}: {
  maxBytes?: number;
  maxGroups?: number;
  resourceBudget?: MapResourceBudget | undefined;
} = {}): SourceGroupCache {
  const bytes = limit(maxBytes, {least: 1024, most: 32 * MIB, otherwise: 24 * MIB});
  const groups = limit(maxGroups, {least: 1, most: 512, otherwise: 256});
  const cache = new BoundedCache<Group>(bytes, groups, resourceBudget?.cacheOwner('world-source'));

  return {
    features(source, sourceLayer, policy, raw, decode, viewKey = '') {
      return [...byTile(raw, viewKey)].flatMap(([name, {tile, members}]) => {
        const key = [source, sourceLayer, policy, name].join('|');
        const isCurrent = ({count}: Group) => tile !== null && count === members.length;
        const known = cache.get(key, isCurrent);
        if (known) return known.features;
        cache.delete(key);
        const features = decode(members);
        if (tile) {
          const size = 2 * key.length + 256 + features.reduce((sum, feature) => sum + featureCost(feature), 0);
          cache.put(key, {source, tile, features, count: members.length}, size);
        }
        return features;
      });
    },

    invalidate({sourceId, sourceDataType, sourceDataChanged, coord, tile: reported}) {
      const place = coord ?? reported?.tileID;
      const whole = sourceDataChanged || sourceDataType === 'metadata' || place?.wrap !== 0;
      const tile = whole ? null : sourceGeometryTile({tile: place?.canonical});
      cache.deleteWhere(
        group =>
          (sourceId === undefined || group.source === sourceId) && (!tile || nameOf(tile) === nameOf(group.tile)),
      );
    },

    clear: () => cache.clear(),
    destroy: () => cache.destroy(),
    stats: () => ({...cache.stats(), maxBytes: bytes, maxGroups: groups}),
  };
}

const nameOf = ({z, x, y}: CanonicalTile) => `${z}/${x}/${y}`;

function byTile(raw: readonly RawFeature[], viewKey: string) {
  const groups = new Map<string, {tile: CanonicalTile | null; members: RawFeature[]}>();
  for (const feature of raw) {
    const tile = sourceGeometryTile({tile: feature.tile}); // its properties may name the tile of a finer building
    const name = tile ? nameOf(tile) : `unknown:${viewKey}`;
    const group = groups.get(name);
    if (group) group.members.push(feature);
    else groups.set(name, {tile, members: [feature]});
  }
  return groups;
}

// ── Estimated memory, on the safe side ───────────────────────────────────────────────────────────────────────────

function featureCost({geometry, properties}: SurfaceFeature): number {
  return 256 + geometryCost('coordinates' in geometry ? geometry.coordinates : null) + propertyCost(properties);
}

/** Numbers stand for the texts that are later written from them. */
function geometryCost(part: unknown): number {
  if (typeof part === 'number') return 192;
  if (!Array.isArray(part)) return 0;
  return part.reduce((sum, inner) => sum + geometryCost(inner), 48 + 8 * part.length);
}

function propertyCost(value: unknown, seen = new Set<object>()): number {
  if (typeof value === 'string') return 24 + 2 * value.length;
  if (typeof value !== 'object' || value === null) return 16;
  if (seen.has(value)) return 0;
  seen.add(value);
  const cost = ([name, inner]: [string, unknown]) => 32 + 2 * name.length + propertyCost(inner, seen);
  return Object.entries(value).reduce((sum, entry) => sum + cost(entry), 64);
}

import type {ActiveRideMapConfig} from '../types.ts';

/** The page's window as far as an installed map needs it. Inside a frame there is none. */
export interface InstalledMapScope {
  top?: unknown;
  self?: unknown;
  localStorage?: Pick<Storage, 'getItem' | 'setItem'>;
  /** Put there by the Android shell, which also serves the revision under the page's own paths. */
  OstrelRegionalMap?: {version?: () => unknown};
}

const DISPLAYED = 'kx_displayed_regional_map';
const REVISION = /^[a-f0-9]{16}$/;
const PACK = /^\/map-tiles\/plovdiv\/([a-f0-9]{16})\/tilejson\.json$/;
const ANSWER_WITHIN = 450; // ms; a start never waits longer for the shell

/** The revision of the city's tiles that came with the shell, or null. */
export function installedMapRevision(scope: InstalledMapScope = globalThis): string | null {
  try {
    if (scope.top !== scope.self) return null;
    const revision = scope.OstrelRegionalMap?.version?.();
    return typeof revision === 'string' && REVISION.test(revision) ? revision : null;
  } catch {
    return null;
  }
}

/**
 * The configuration to start with: the given one, or a copy that points to the installed tiles, as long as this
 * device has never shown the server's newer revision. Any doubt about the installed revision keeps the given one.
 */
export async function installedRegionalStartup(
  config: ActiveRideMapConfig,
  {scope = globalThis, request = fetch}: {scope?: InstalledMapScope; request?: typeof fetch} = {},
): Promise<ActiveRideMapConfig> {
  const offered = packRevision(config);
  const installed = installedMapRevision(scope);
  if (!offered || !installed || offered === installed) return config;
  if (config.development || config.city_buildings_minzoom !== 12) return config;
  if (config.building_tiles_url !== config.direct_osm_tiles_url || displayedRevision(scope) === offered) return config;

  const root = `/map-tiles/plovdiv/${installed}`;
  const overdue = new AbortController();
  const timer = setTimeout(() => overdue.abort(), ANSWER_WITHIN);
  try {
    const answer = await request(`${root}/tilejson.json`, {credentials: 'omit', signal: overdue.signal});
    if (!answer.ok || answer.headers.get('X-Ostrel-Installed-Map') !== installed) return config;
    const pack = describedPack(await answer.json(), root, installed, config);
    if (!pack) return config;
    return {
      ...config,
      direct_osm_tiles_url: `${root}/tilejson.json`,
      building_tiles_url: `${root}/tilejson.json`,
      road_structures_url: `${root}/road-structures.geojson`,
      road_structures_revision: pack.road_structures_revision,
      data_freshness: {
        ...config.data_freshness,
        dataset_version: installed,
        provider_data_as_of: pack.provider_data_as_of ?? null,
      },
    };
  } catch {
    return config;
  } finally {
    clearTimeout(timer);
  }
}

/** Notes that this device has shown the revision of `config`; only where an installed one exists. */
export function rememberRegionalMap(config: ActiveRideMapConfig, scope: InstalledMapScope = globalThis): void {
  const revision = packRevision(config);
  if (!revision || !installedMapRevision(scope)) return;
  try {
    scope.localStorage?.setItem(DISPLAYED, revision);
  } catch {
    // The next start then offers the same update again.
  }
}

function displayedRevision(scope: InstalledMapScope): string | null {
  try {
    return scope.localStorage?.getItem(DISPLAYED) ?? null;
  } catch {
    return null;
  }
}

function packRevision(config: ActiveRideMapConfig): string | null {
  return PACK.exec(config.direct_osm_tiles_url ?? '')?.[1] ?? null;
}

interface PackDescription {
  road_structures_revision: string;
  provider_data_as_of?: string | null;
}

/** What the tile description says of the revision, if it is complete and the one that was asked for. */
function describedPack(
  description: {tiles?: unknown; ostrel?: Record<string, unknown>} | null,
  root: string,
  revision: string,
  config: ActiveRideMapConfig,
): PackDescription | null {
  const pack = description?.ostrel;
  const structures = pack?.['road_structures_revision'];
  const asOf = pack?.['provider_data_as_of'];
  const genuine =
    pack?.['version'] === revision &&
    pack['direct_osm_format'] === 5 &&
    pack['city_buildings_minzoom'] === 12 &&
    pack['road_structures_url'] === `${root}/road-structures.geojson` &&
    Array.isArray(pack['bounds']) &&
    JSON.stringify(pack['bounds']) === JSON.stringify(config.building_tiles_bounds) &&
    JSON.stringify(description?.tiles) === JSON.stringify([`${root}/{z}/{x}/{y}.pbf`]);
  if (!genuine || typeof structures !== 'string' || !REVISION.test(structures)) return null;
  return {road_structures_revision: structures, provider_data_as_of: typeof asOf === 'string' ? asOf : null};
}

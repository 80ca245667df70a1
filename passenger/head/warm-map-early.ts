import type {EarlyMap} from '../../shared/mobility-map/contract.ts';
import {fetchAhead, mayForgetFiles, partsOf} from '../../shared/whole-files.ts';
import {afterScripts} from './preload.ts';

declare global {
  interface PageNames {
    OstrelPassengerMapStartup: EarlyMap | undefined;
  }
  interface Window {
    OstrelPassengerMapStartup?: EarlyMap | undefined;
  }
}

const PACK = /^\/map-tiles\/plovdiv\/([0-9a-f]{16})\/tilejson\.json$/;
const OVERVIEW_ZOOM = 13;

/**
 * Gets the map under way for a passenger who is signed in: the engine's module, the configuration, the one
 * overview tile under the city's centre and what describes the tiles. Everything here is a head start that may fail in silence.
 */
export function warmMapEarly(
  document: Document,
  request: typeof fetch,
  storedSession: () => string | null,
): EarlyMap | null {
  try {
    if (!storedSession()) return null;
  } catch {
    return null; // the browser keeps its storage closed, so nobody is signed in
  }

  const connection: {saveData?: boolean} | undefined = Reflect.get(navigator, 'connection');
  const preload = connection?.saveData !== true;
  const {assetVersion: version = ''} = document.documentElement.dataset;
  if (preload && /^[0-9a-f]{20}$/.test(version)) {
    // The engine names its chunks only once it is there itself, a whole way to the server later.
    const engine = `/shared/maps/mobility-renderer.js?v=${version}`;
    afterScripts(() => warmModules(document, [engine, ...partsOf(engine)]));
  }
  return {started: Date.now(), config: configuration(request, preload)};
}

async function configuration(request: typeof fetch, preload: boolean): Promise<object | null> {
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(), 4000);
  try {
    const answer = await request('/api/public/config', {credentials: 'omit', signal: limit.signal});
    const config: {active_ride_map?: unknown} | null = answer.ok ? await answer.json() : null;
    if (!config?.active_ride_map) return null;
    for (const address of preload ? firstMapFiles(config.active_ride_map) : []) warm(request, address);
    return config;
  } catch {
    return null;
  } finally {
    clearTimeout(timer);
  }
}

/** Has the browser read the engine as soon as all of it is there: a preload that hangs would hold every import. */
function warmModules(document: Document, [engine = '', ...parts]: string[]): void {
  const preload = (href: string) =>
    document.head.append(
      Object.assign(document.createElement('link'), {rel: 'modulepreload', fetchPriority: 'low', href}),
    );
  if (mayForgetFiles()) for (const module of [engine, ...parts]) preload(module);
  else
    Promise.all([engine, ...parts].map(module => fetchAhead(module))).then(
      () => preload(engine),
      () => undefined,
    );
}

function warm(request: typeof fetch, address: string): void {
  request(address, {priority: 'low'}).then(
    got => (got.ok ? got.arrayBuffer().then(undefined, () => undefined) : undefined),
    () => undefined,
  );
}

/** The overview tile and the two descriptions that the map reads before it can ask for any tile. */
function firstMapFiles(map: unknown): string[] {
  const tile = overviewTile(map);
  if (!tile) return [];
  const {direct_osm_tiles_url, vector_url} = Object(map);
  return [tile, ...[direct_osm_tiles_url, vector_url].filter(url => /^\/map-tiles\/[\w/]+\.json$/.test(String(url)))];
}

/** Address of the zoom 13 tile under the map's centre, when the city's own tile pack is described as expected. */
export function overviewTile(map: unknown): string | null {
  const {city_buildings_minzoom, direct_osm_tiles_url, center} = Object(map);
  const pack = typeof direct_osm_tiles_url === 'string' && PACK.exec(direct_osm_tiles_url)?.[1];
  if (city_buildings_minzoom !== 12 || !pack || !Array.isArray(center)) return null;
  const [lng, lat]: unknown[] = center;
  if (!Number.isFinite(lng) || !Number.isFinite(lat)) return null;
  if (typeof lng !== 'number' || typeof lat !== 'number' || Math.abs(lat) > 85 || Math.abs(lng) >= 180) return null;

  const side = 2 ** OVERVIEW_ZOOM;
  const angle = (lat * Math.PI) / 180;
  const column = Math.floor(((lng + 180) / 360) * side);
  const row = Math.floor(((1 - Math.asinh(Math.tan(angle)) / Math.PI) / 2) * side);
  return `/map-tiles/plovdiv/${pack}/${OVERVIEW_ZOOM}/${column}/${row}.pbf`;
}

/*
 * Keeps the places on a map legible at its edges, describes the nearest ones in hidden text, and
 * swaps in a bundled set when the city source cannot supply any. Camera events lead to draw, which
 * samples the rendered features when needed and writes a placeEdge feature state for each place
 * whose strength has changed. When the map comes to rest, idle first tries to hand back to the
 * city, then redraws and describes, but only if something marked the placement as changed. The
 * closures of one binding share the sampled places, the faded states and the saved filters, while
 * updatePlaceView reaches them through a WeakMap and so has an effect only after
 * bindPassengerPlaces.
 */
import type {
  FeatureIdentifier,
  FilterSpecification,
  GeoJSONFeature,
  MapGeoJSONFeature,
  Map as RendererMap,
} from 'maplibre-gl';
import {passengerThemeColor} from '../style/native-graphite.ts';
import type {LngLat} from '../types.ts';
import {placeIcon, placeInk, placeSymbol} from './passenger-places.ts';

const LOCAL_SOURCE = 'passenger-local-places';
const LOCAL_LAYER = 'passenger-offline-places';
const PROVIDER_LAYERS = ['flat-place-names', 'landmark-names'] as const;
/**
 * A filter of false matches no feature, so a layer can be emptied without touching its visibility
 * or removing it.
 */
const NOTHING = false as unknown as FilterSpecification;
const CREDIT = '© OpenStreetMap contributors · OpenMapTiles · OpenFreeMap';

const LEAST_ZOOM = 13;
const MARGIN = 34; // pixels around the canvas in which a place still counts as near
const MOST_PLACES = 48;
/**
 * At most three places are named, and only those that show more strongly than this opacity.
 */
const NAMED = {places: 3, opacity: 0.65};
const PAINT_MS = 30;
const SAMPLE = {ms: 120, zoom: 0.22, bearing: 12, pitch: 8, travel: 0.15}; // travel: share of the smaller side

interface PlaceView {
  flat: boolean;
  visible: boolean;
  /** 0 dark to 1 light. */
  theme: number;
  satellite: boolean;
}

interface Binding {
  view: PlaceView;
  /**
   * The last view as a string; undefined at first, so the first update is taken even if it equals
   * the default view.
   */
  key: string | undefined;
  placementChanged: boolean;
  /**
   * True while the local places are installed, which is not the same as the network being down: a
   * failing city source can cause it too.
   */
  offline: boolean;
  paintLocal(): void;
}

interface Place {
  key: string;
  name: string;
  position: LngLat;
  target: FeatureIdentifier;
  distance: number; // from the middle, squared pixels; infinite for a faded place
}

type FallbackPlace = [id: number, subclass: string, name: string, lng: number, lat: number, rank: number];

/**
 * Weak keys keep a binding from holding its map in memory; an entry also tells bindPassengerPlaces
 * that the map is already bound.
 */
const bindings = new WeakMap<RendererMap, Binding>();
let bound = 0;

/** How strongly a place shows at a pixel of the map: it fades within a narrow band along the edges. */
export function placeEdgeAlpha(x: number, y: number, width: number, height: number): number {
  const band = Math.min(48, 0.1 * width, 0.1 * height);
  // Written as a negation so that NaN, like a size of zero, gives full strength instead of a
  // division that makes no sense.
  if (!(band > 0)) return 1;
  const t = Math.min(1, Math.max(0, Math.min(x, y, width - x, height - y) / band));
  // A smooth step in 32nds: 12 pixels into a band of 40 gives t = 0.3, then 0.09 × 2.4 = 0.216,
  // rounded to 7/32. The coarse steps let small movements end in the same value, which draw then
  // skips.
  return Math.round(t * t * (3 - 2 * t) * 32) / 32;
}

/** Tells the places of a bound map how the map is shown. */
export function updatePlaceView(map: RendererMap, {flat, visible, theme, satellite}: PlaceView): void {
  const binding = bindings.get(map);
  const key = [flat, visible, theme, satellite].join('/');
  if (!binding || binding.key === key) return;
  binding.key = key;
  binding.view = {flat, visible, theme, satellite};
  binding.placementChanged = true;
  // Only the local layer is painted from here; fading and description wait for the next draw and
  // idle.
  if (binding.offline) binding.paintLocal();
}

/**
 * Looks after the places that the renderer has placed on a passenger map: fades them at the edges, tells assistive
 * technology what is near, and puts the places we carry in when the city's own cannot be had.
 */
export function bindPassengerPlaces(map: RendererMap): void {
  const canvas = map.getCanvas();
  const page = canvas?.ownerDocument;
  const frame = page?.defaultView;
  if (bindings.has(map) || !page || !frame || !map.setFeatureState) return;

  const description = page.createElement('span');
  description.hidden = true;
  description.id = `passenger-places-${++bound}`;
  canvas.after(description);
  // Earlier descriptions stay in front. An empty attribute splits into one empty string, which the
  // filter drops.
  canvas.setAttribute(
    'aria-describedby',
    [...(canvas.getAttribute('aria-describedby')?.split(/\s+/) ?? []), description.id].filter(Boolean).join(' '),
  );

  const binding: Binding = {
    view: {flat: true, visible: true, theme: 0, satellite: false},
    key: undefined,
    placementChanged: true,
    offline: false,
    paintLocal,
  };
  bindings.set(map, binding);

  let closed = false;
  let loading = false;
  // Stays set once the city source has failed, so that a style loaded later tries the fallback
  // too.
  let providerFailed = false;
  let cityChanged = true;
  let scheduled = 0;
  let paintedAt = Number.NEGATIVE_INFINITY;
  let sampledAt = Number.NEGATIVE_INFINITY;
  let camera: {center: LngLat; zoom: number; bearing: number; pitch: number} | null = null;
  let places: Place[] = [];
  // Holds only places below full strength; one that is not listed counts as 1. The target is kept
  // so that its state can be cleared after the place has left the sample.
  const faded = new Map<string, {alpha: number; target: FeatureIdentifier}>();
  const filters = new Map<string, FilterSpecification | undefined>();

  const hasPlaceLayers = () => Boolean(map.getLayer('landmark-names'));
  const isOffline = () => frame.navigator.onLine === false;
  // The query covers loaded tiles only, so an empty answer can also mean that the city's tiles
  // have not arrived yet.
  const cityHasPlaces = () =>
    Boolean(map.getSource('city')) && map.querySourceFeatures('city', {sourceLayer: 'poi'}).length > 0;

  // ── Fading ─────────────────────────────────────────────────────────────────────────────────────────────────────

  function draw(force: boolean): void {
    // With force, draw skips the time limits, takes a new sample and measures distances. Without
    // it, frames closer than 30 ms are dropped and the previous sample is reused until the camera
    // has moved far enough.
    if (closed || !hasPlaceLayers() || !binding.view.visible || map.getZoom() < LEAST_ZOOM) return;
    const width = canvas.clientWidth;
    const height = canvas.clientHeight;
    const now = performance.now();
    if (!width || !height || (!force && now - paintedAt < PAINT_MS)) return;
    paintedAt = now;
    if (force || (now - sampledAt >= SAMPLE.ms && hasTravelled(width, height))) sample(width, height, now);

    for (const place of places) {
      const {x, y} = map.project(place.position);
      const alpha = placeEdgeAlpha(x, y, width, height);
      if (force) {
        // Distances are needed by describe alone, which runs after a forced draw. A place at 0.65
        // or fainter gets infinity and so is left out of the names.
        place.distance =
          alpha > NAMED.opacity ? (x - width / 2) ** 2 + (y - height / 2) ** 2 : Number.POSITIVE_INFINITY;
      }
      if (alpha === (faded.get(place.key)?.alpha ?? 1)) continue;
      if (alpha === 1) {
        clearState(place.target);
        faded.delete(place.key);
      } else {
        map.setFeatureState(place.target, {placeEdge: alpha});
        faded.set(place.key, {alpha, target: place.target});
      }
    }
  }

  function clearState(target: FeatureIdentifier): void {
    if (map.getSource(target.source)) map.removeFeatureState(target, 'placeEdge');
  }

  function hasTravelled(width: number, height: number): boolean {
    if (!camera) return true;
    // The old centre is projected with the present camera, so the gap is the travel in today's
    // pixels. On a canvas of 400 × 800 more than 60 pixels calls for a new sample.
    const before = map.project(camera.center);
    const here = map.project(map.getCenter());
    return (
      Math.abs(map.getZoom() - camera.zoom) > SAMPLE.zoom ||
      Math.abs(map.getBearing() - camera.bearing) > SAMPLE.bearing ||
      Math.abs(map.getPitch() - camera.pitch) > SAMPLE.pitch ||
      Math.hypot(before.x - here.x, before.y - here.y) > SAMPLE.travel * Math.min(width, height)
    );
  }

  function sample(width: number, height: number, now: number): void {
    const layers = (binding.offline ? [LOCAL_LAYER] : PROVIDER_LAYERS).filter(
      id => map.getLayer(id) && map.getLayoutProperty(id, 'visibility') !== 'none',
    );
    const found = new Map<string, Place>();
    if (layers.length > 0) {
      const near: [[number, number], [number, number]] = [
        [-MARGIN, -MARGIN],
        [width + MARGIN, height + MARGIN],
      ];
      for (const feature of map.queryRenderedFeatures(near, {layers})) {
        const place = placeOf(feature);
        // A place can be returned more than once, for instance by both layers; the first feature
        // wins and the limit of 48 counts distinct places.
        if (place && !found.has(place.key)) found.set(place.key, place);
        if (found.size === MOST_PLACES) break;
      }
    }
    places = [...found.values()];
    // Places that dropped out would keep their faded state in the renderer, since draw visits only
    // the new sample.
    for (const [key, {target}] of faded) {
      if (found.has(key)) continue;
      clearState(target);
      faded.delete(key);
    }
    sampledAt = now;
    const {lng, lat} = map.getCenter();
    camera = {center: [lng, lat], zoom: map.getZoom(), bearing: map.getBearing(), pitch: map.getPitch()};
  }

  /** Up to three names nearest the middle, for those who cannot see the map. */
  function describe(): void {
    const names = new Set<string>();
    if (binding.view.visible && map.getZoom() >= LEAST_ZOOM) {
      // filter returns a new array, so sorting it leaves the order of places alone.
      const near = places.filter(({distance}) => Number.isFinite(distance)).sort((a, b) => a.distance - b.distance);
      for (const {name} of near) if (name && names.size < NAMED.places) names.add(name);
    }
    const text = [...names].join(' · ');
    if (description.textContent !== text) description.textContent = text;
  }

  // ── Without the city's own places ──────────────────────────────────────────────────────────────────────────────

  async function fallBack(): Promise<void> {
    if (closed || loading || binding.offline || !hasPlaceLayers()) return;
    loading = true;
    try {
      const {default: file} = await import('./passenger-place-fallback.json');
      // The map, the network and the city may all have changed during the import, so the
      // conditions are tested again. While offline, loaded city places do not prevent the
      // fallback.
      if (closed || file.points.length === 0 || (!isOffline() && cityHasPlaces())) return;
      install(file.points as FallbackPlace[]);
    } catch {
      // The next sign of trouble tries again.
    } finally {
      loading = false;
    }
  }

  function install(points: readonly FallbackPlace[]): void {
    const features = points.map(([id, subclass, name, lng, lat, rank]) => ({
      type: 'Feature' as const,
      id,
      properties: {subclass, name, rank},
      geometry: {type: 'Point' as const, coordinates: [lng, lat]},
    }));
    if (!map.getSource(LOCAL_SOURCE)) {
      const data = {type: 'FeatureCollection' as const, features};
      map.addSource(LOCAL_SOURCE, {type: 'geojson', data, maxzoom: 15, attribution: CREDIT});
    }
    if (!map.getLayer(LOCAL_LAYER)) {
      const symbol = placeSymbol(!binding.view.flat);
      map.addLayer({id: LOCAL_LAYER, type: 'symbol', source: LOCAL_SOURCE, ...symbol}, PROVIDER_LAYERS[0]);
    }
    for (const id of PROVIDER_LAYERS) {
      // The filter is saved once, before it is replaced; saving again would store false and lose
      // the style's own. An undefined entry means that the layer had none.
      if (!filters.has(id)) filters.set(id, map.getFilter(id) ?? undefined);
      map.setFilter(id, NOTHING);
    }
    binding.offline = true;
    binding.placementChanged = true;
    paintLocal();
  }

  function paintLocal(): void {
    if (!map.getLayer(LOCAL_LAYER)) return;
    const {flat, visible, theme, satellite} = binding.view;
    const tone = (night: string, day: string) => passengerThemeColor(night, day, theme);
    map.setLayoutProperty(LOCAL_LAYER, 'visibility', visible ? 'visible' : 'none');
    map.setLayoutProperty(LOCAL_LAYER, 'icon-image', placeIcon(!flat));
    map.setPaintProperty(LOCAL_LAYER, 'text-color', satellite ? '#f6f7f8' : placeInk(tone, tone('#dae1e3', '#30363c')));
    map.setPaintProperty(LOCAL_LAYER, 'text-halo-color', satellite ? '#19202a' : tone('#202228', '#f4f4f3'));
  }

  function handBack(): void {
    if (closed || isOffline() || !binding.offline || !cityChanged) return;
    // The mark is used up before the query, so a city that is still empty is not searched on every
    // idle, only after new data, a new style or a return online.
    cityChanged = false;
    if (!cityHasPlaces()) return;

    for (const [id, filter] of filters) if (map.getLayer(id)) map.setFilter(id, filter);
    // These states go with the local source, so they are forgotten here without asking the
    // renderer to clear them.
    for (const [key, {target}] of faded) if (target.source === LOCAL_SOURCE) faded.delete(key);
    // The layer has to go first, because the renderer refuses to remove a source that a layer
    // still uses.
    if (map.getLayer(LOCAL_LAYER)) map.removeLayer(LOCAL_LAYER);
    if (map.getSource(LOCAL_SOURCE)) map.removeSource(LOCAL_SOURCE);
    filters.clear();
    binding.offline = false;
    binding.placementChanged = true;
    // The sampled places point at the source just removed. Dropping them, and the camera with
    // them, makes the next due draw sample afresh.
    places = [];
    camera = null;
  }

  // ── What happens to the map ────────────────────────────────────────────────────────────────────────────────────

  const placementChanged = () => {
    binding.placementChanged = true;
  };
  const wentOffline = () => void fallBack();
  const cameOnline = () => {
    cityChanged = true;
    handBack();
  };

  map.on('move', () => {
    placementChanged();
    // Many move events share one frame; the handle returns to 0 when the frame runs, which allows
    // the next to be requested.
    scheduled ||= frame.requestAnimationFrame(() => {
      scheduled = 0;
      draw(false);
    });
  });
  map.on('moveend', () => {
    placementChanged();
    draw(true);
  });
  map.on('resize', placementChanged);
  map.on('styledata', placementChanged);
  map.on('sourcedata', ({sourceId}) => {
    placementChanged();
    if (sourceId === 'city') cityChanged = true;
  });
  map.on('idle', () => {
    // Comes before the check, because a successful hand-back marks the placement as changed and is
    // then drawn and described in the same idle.
    handBack();
    // The renderer is idle after every repaint; only a changed placement is worth a look.
    if (!binding.placementChanged) return;
    // Cleared before drawing, so that a change reported meanwhile is kept for the next idle.
    binding.placementChanged = false;
    draw(true);
    describe();
  });
  map.on('error', event => {
    if ((event as {sourceId?: string}).sourceId !== 'city' || binding.offline || loading) return;
    providerFailed = true;
    if (hasPlaceLayers() && !cityHasPlaces()) void fallBack();
  });
  map.on('style.load', () => {
    placementChanged();
    cityChanged = true;
    if (isOffline() || providerFailed) void fallBack();
  });
  map.once('remove', () => {
    closed = true;
    // A pending frame and the window's listeners could outlive the map, so they are cancelled
    // here; closed stops an import that is still under way.
    frame.cancelAnimationFrame(scheduled);
    frame.removeEventListener('offline', wentOffline);
    frame.removeEventListener('online', cameOnline);
    bindings.delete(map);
    description.remove();
  });
  frame.addEventListener('offline', wentOffline);
  frame.addEventListener('online', cameOnline);
}

function placeOf(feature: MapGeoJSONFeature | GeoJSONFeature): Place | null {
  const {id, geometry, properties} = feature;
  // Feature state is addressed by id, so a feature without one cannot be faded. An id of 0 is
  // accepted.
  if (id === undefined || geometry.type !== 'Point') return null;
  const {source, sourceLayer} = feature as MapGeoJSONFeature;
  const [lng = 0, lat = 0] = geometry.coordinates;
  // The source is part of the key, so a city place and a local one with the same id stay apart.
  // The name falls back from Bulgarian to the general one, then to an empty string, which describe
  // passes over.
  return {
    key: `${source}/${id}`,
    name: String(properties['name:bg'] || properties['name'] || ''),
    position: [lng, lat],
    target: {source, id, ...(sourceLayer && {sourceLayer})},
    distance: Number.POSITIVE_INFINITY,
  };
}

import type {Feature, FeatureCollection} from 'geojson';
import type {CircleMarker, LayerGroup} from 'leaflet';
import type {GeoJSONSource} from 'maplibre-gl';
import type {FlatMapWidget} from '../lib/flat-map-widget.ts';
import {page} from '../page-scope.ts';
import type {FlatMap, LngLat, RendererMap} from './contract.ts';

/** A checked position of the device. */
export interface GpsObservation {
  lat: number;
  lng: number;
  /** Metres. */
  accuracy: number;
  /** Milliseconds since the epoch. */
  observed_at: number;
}

/** The map that a screen shows now, whether the scene itself or its proxy. */
export interface RiderScene {
  getMap?(): RendererMap | null | undefined;
  getFlatMap?(): FlatMap | null | undefined;
  ready?: Promise<unknown>;
  /** Also outlives a start that fails. */
  whenStarted?(): Promise<unknown>;
}

interface RiderGpsOptions {
  /** Asked at every paint, so that the layer follows the screen from map to map. */
  getScene: () => RiderScene | null | undefined;
  id?: string;
  /** Milliseconds. */
  maxAge?: number;
  /** Metres. */
  maxAccuracy?: number;
  widget?: Partial<FlatMapWidget> | undefined;
  clock?: () => number;
  /** The fix grew too old and is off the map. */
  onExpire?: () => void;
}

interface RiderGps {
  /** The fix that is shown now; null when this one was not valid. */
  set(value: unknown): GpsObservation | null;
  clear(): void;
  destroy(): void;
}

const EARTH_RADIUS_M = 6_371_008.8;
const RADIANS = Math.PI / 180;
const RING_VERTICES = 64;
const COLOR = '#2784e8';
/** The ride's own points, which the dot never covers: a passenger often stands where the ride begins. */
const JOURNEY_MARKS = 'journey-point-circles';
const GROWTH = {duration: 300, delay: 0};

/** Null for a position that cannot be trusted: out of range, too vague, too old, or from the future. */
export function observation(
  value: unknown,
  {now = Date.now(), maxAge = 30_000, maxAccuracy = 200} = {},
): GpsObservation | null {
  const {lat, lng, accuracy, observed_at}: Record<string, unknown> = Object(value);
  const time = typeof observed_at === 'string' ? Date.parse(observed_at) : observed_at;
  if (!isNumber(lat) || !isNumber(lng) || !isNumber(accuracy) || !isNumber(time)) return null;
  const placed = Math.abs(lat) <= 85 && Math.abs(lng) <= 180 && accuracy >= 0 && accuracy <= maxAccuracy;
  return placed && time - now <= 5000 && now - time < maxAge ? {lat, lng, accuracy, observed_at: time} : null;
}

function isNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

/** The fix and, where it is not exact, the ground that it may mean. */
export function features(fix: GpsObservation): FeatureCollection {
  const dot: Feature = {
    type: 'Feature',
    properties: {kind: 'gps'},
    geometry: {type: 'Point', coordinates: [fix.lng, fix.lat]},
  };
  if (fix.accuracy === 0) return {type: 'FeatureCollection', features: [dot]};
  const ring = Array.from({length: RING_VERTICES}, (_, i) => around(fix, (2 * Math.PI * i) / RING_VERTICES));
  const disc: Feature = {
    type: 'Feature',
    properties: {kind: 'accuracy'},
    geometry: {type: 'Polygon', coordinates: [[...ring, ...ring.slice(0, 1)]]},
  };
  return {type: 'FeatureCollection', features: [dot, disc]};
}

/** The point at the fix's accuracy in one direction, on the sphere. */
function around({lat, lng, accuracy}: GpsObservation, direction: number): LngLat {
  const reach = accuracy / EARTH_RADIUS_M;
  const phi = lat * RADIANS;
  const sine = Math.sin(phi) * Math.cos(reach) + Math.cos(phi) * Math.sin(reach) * Math.cos(direction);
  const east = Math.atan2(
    Math.sin(direction) * Math.sin(reach) * Math.cos(phi),
    Math.cos(reach) - Math.sin(phi) * sine,
  );
  return [lng + east / RADIANS, Math.asin(sine) / RADIANS];
}

function reducedMotion(): boolean {
  return (
    page.OstrelMotion?.reduced?.() ??
    page.OstrelUiMotion?.current?.().reduced ??
    globalThis.matchMedia?.('(prefers-reduced-motion: reduce)').matches ??
    false
  );
}

/** The passenger's own position, drawn on whatever map the screen shows. */
export function createRiderGpsLayers() {
  /** Only the first dot of the page grows in; later maps show it at once. */
  let grown = false;
  return {observation, features, create};

  function create({
    getScene,
    id = 'rider-gps',
    maxAge = 30_000,
    maxAccuracy = 200,
    widget,
    clock = Date.now,
    onExpire = () => {},
  }: RiderGpsOptions): RiderGps {
    const [disc, outline, dot] = [`${id}-accuracy`, `${id}-outline`, `${id}-dot`];
    let fix: GpsObservation | null = null;
    let drawn: GpsObservation | null = null;
    let map: RendererMap | null = null;
    let flatMap: FlatMap | null = null;
    let circles: LayerGroup | null = null;
    let expiry: ReturnType<typeof setTimeout> | undefined;
    let awaited: Promise<unknown> | null = null;
    let idleMap: RendererMap | null = null;
    let closed = false;
    return {set, clear, destroy};

    function set(value: unknown): GpsObservation | null {
      const next = observation(value, {now: clock(), maxAge, maxAccuracy});
      if (!next || closed) {
        clear();
        return null;
      }
      if (!fix || !sameFix(fix, next)) {
        fix = next;
        clearTimeout(expiry);
        expiry = setTimeout(expire, Math.max(0, next.observed_at + maxAge - clock()));
      }
      paint();
      return fix;
    }

    function expire() {
      clear();
      onExpire();
    }

    function clear() {
      clearTimeout(expiry);
      fix = null;
      awaited = null;
      stopWaitingForIdle();
      erase();
    }

    function destroy() {
      if (closed) return;
      clear();
      closed = true;
      listen('off');
      map = null;
      flatMap = null;
    }

    /** `standing`: the scene has added its own layers, so the dot may come on top before every tile is there. */
    function paint({standing = false} = {}) {
      if (closed) return;
      const scene = getScene() ?? null;
      follow(scene?.getMap?.() ?? null, scene?.getFlatMap?.() ?? null);
      if (!fix || fix === drawn) return;

      if (map) {
        if (!drawOn(map, fix, standing)) {
          waitForIdle(map);
          waitFor(scene);
          return;
        }
      } else if (!flatMap || !drawFlat(flatMap, fix)) {
        if (!flatMap) waitFor(scene);
        return;
      }
      stopWaitingForIdle();
      drawn = fix;
    }

    function follow(nextMap: RendererMap | null, nextFlat: FlatMap | null) {
      if (nextMap === map && nextFlat === flatMap) return;
      stopWaitingForIdle();
      erase();
      listen('off');
      map = nextMap;
      flatMap = nextFlat;
      listen('on');
    }

    function listen(change: 'on' | 'off') {
      map?.[change]('style.load', restyled);
      map?.[change]('remove', removed);
      flatMap?.[change]('unload', removed);
    }

    /** False where the map does not take layers yet. */
    function drawOn(target: RendererMap, position: GpsObservation, standing: boolean): boolean {
      try {
        const source = target.getSource<GeoJSONSource>(id);
        if (source) {
          source.setData(features(position));
          return true;
        }
        if (!standing && !target.isStyleLoaded()) return false;
        addLayers(target, position);
        return true;
      } catch {
        return false; // its style is still on the way, or its GPU context is lost
      }
    }

    function addLayers(target: RendererMap, position: GpsObservation) {
      const marks = target.getLayer(JOURNEY_MARKS) ? JOURNEY_MARKS : undefined;
      const grows = !grown && !reducedMotion();
      const size = (shown: number) => (grows ? 0 : shown);
      target.addSource(id, {type: 'geojson', data: features(position), tolerance: 0});
      target.addLayer(
        {
          id: disc,
          type: 'fill',
          source: id,
          filter: ['==', ['get', 'kind'], 'accuracy'],
          paint: {'fill-color': COLOR, 'fill-opacity': size(0.14), 'fill-opacity-transition': GROWTH},
        },
        marks,
      );
      target.addLayer(
        {
          id: outline,
          type: 'line',
          source: id,
          filter: ['==', ['get', 'kind'], 'accuracy'],
          paint: {'line-color': COLOR, 'line-width': 1, 'line-opacity': size(0.66), 'line-opacity-transition': GROWTH},
        },
        marks,
      );
      target.addLayer(
        {
          id: dot,
          type: 'circle',
          source: id,
          filter: ['==', ['get', 'kind'], 'gps'],
          paint: {
            'circle-color': COLOR,
            'circle-radius': size(7),
            'circle-radius-transition': GROWTH,
            'circle-stroke-color': '#ffffff',
            'circle-stroke-width': size(2),
            'circle-stroke-width-transition': GROWTH,
          },
        },
        marks,
      );
      grown = true;
      if (!grows) return;
      target.setPaintProperty(disc, 'fill-opacity', 0.14);
      target.setPaintProperty(outline, 'line-opacity', 0.66);
      target.setPaintProperty(dot, 'circle-radius', 7);
      target.setPaintProperty(dot, 'circle-stroke-width', 2);
    }

    function drawFlat(target: FlatMap, {lat, lng, accuracy}: GpsObservation): boolean {
      const {layerGroup, circle, circleMarker} = widget ?? page.L ?? {};
      if (!layerGroup || !circle || !circleMarker) return false;
      circles?.remove();
      circles = layerGroup().addTo(target);
      const still = {interactive: false, fillColor: COLOR};
      if (accuracy > 0) {
        circle([lat, lng], {
          ...still,
          radius: accuracy,
          color: COLOR,
          weight: 1,
          opacity: 0.66,
          fillOpacity: 0.14,
        }).addTo(circles);
      }
      circleMarker([lat, lng], {...still, radius: 7, color: '#ffffff', weight: 2, fillOpacity: 1}).addTo(circles);
      for (const shape of circles.getLayers().reverse()) (shape as CircleMarker).bringToBack(); // below the ride's points
      return true;
    }

    function erase() {
      drawn = null;
      circles?.remove();
      circles = null;
      try {
        for (const layer of [dot, outline, disc]) if (map?.getLayer(layer)) map.removeLayer(layer);
        if (map?.getSource(id)) map.removeSource(id);
      } catch {
        // A map without its style has nothing of ours left.
      }
    }

    function waitFor(scene: RiderScene | null) {
      const ready = scene?.ready;
      if (!ready || ready === awaited) return;
      awaited = ready;
      (scene.whenStarted?.() ?? ready).then(
        () => {
          if (awaited === ready && fix && getScene() === scene) paint({standing: true});
        },
        () => {}, // a map that never starts is not drawn on
      );
    }

    function waitForIdle(target: RendererMap) {
      if (idleMap === target) return;
      stopWaitingForIdle();
      idleMap = target;
      target.on('idle', rested);
    }

    function stopWaitingForIdle() {
      idleMap?.off('idle', rested);
      idleMap = null;
    }

    function rested() {
      stopWaitingForIdle();
      paint();
    }

    /** A new style has dropped the source and its layers. */
    function restyled() {
      stopWaitingForIdle();
      drawn = null;
      paint();
    }

    /** Holds on to no map that is gone. A scene that builds another one in its place says so right after this. */
    function removed() {
      stopWaitingForIdle();
      listen('off');
      map = null;
      flatMap = null;
      circles = null;
      drawn = null;
      if (fix) queueMicrotask(() => fix && waitFor(getScene() ?? null));
    }
  }
}

function sameFix(a: GpsObservation, b: GpsObservation): boolean {
  return a.lat === b.lat && a.lng === b.lng && a.accuracy === b.accuracy && a.observed_at === b.observed_at;
}

import type {CustomRenderMethodInput} from 'maplibre-gl';
import {PASSENGER_CITY_DETAIL_PREP_ZOOM} from '../appearance/scene-detail.ts';
import {sceneThemeWeight} from '../appearance/scene-theme.ts';
import {CLEAR_DEPTH_VIEW, cityDepthView} from '../buildings/city-depth.ts';
import {
  buildingMaterialEyePosition,
  buildingMaterialHeightUnits,
  buildingMaterialViewMatrix,
} from '../layer/custom-layer-frame.ts';
import {gradeRouteMetresPerPixel} from '../layer/local-metre-frame.ts';
import {passengerRouteBlur, passengerRouteWidth, ROUTE_LAYERS} from '../route/route-materials.ts';
import type {MotionRun} from '../route/route-motion-geometry.ts';
import {smoothUnit, unit} from '../smooth-unit.ts';
import type {LngLat, MapMode, QualityTier, RendererMap, SceneLayer, SceneLayerOptions} from '../types.ts';
import {DeckDrawing} from './deck-drawing.ts';
import {gradeDeckGeometry} from './grade-deck-geometry.ts';
import {
  type GroundFeature,
  gradeGroundRoute,
  gradeRouteGeometry,
  gradeRoutePartition,
  type RoutePartition,
} from './grade-route-geometry.ts';
import {
  gradeRoadAltitude,
  gradeRoadVisualPose,
  type RoadPose,
  type RoadStructure,
  type RoadStructureIndex,
  visibleGradeRoads,
} from './grade-separated-geometry.ts';

const REFRESH_MS = 140;
const ARRIVAL_MS = 220; // the first decks of a view rise, and do not pop up
/** So far up, a deck hides what lies under it. The common weight comes to its end slowly, and a flat twin would be seen. */
const STANDS = 0.95;
const ON_DECK = {first: 0.075, step: 0.002}; // metres of the route's strips above the deck
const NO_BRIDGES: Pick<RoadStructureIndex, 'bridges'> = {bridges: []};

export type GradeSeparatedOptions = Partial<
  Pick<
    SceneLayerOptions,
    'quality' | 'isVisible' | 'isRouteVisible' | 'getDetailWeight' | 'getThemeWeight' | 'onStats' | 'onRouteMaskChange'
  >
> & {
  operationalDriver?: boolean;
  onWarning?: (failure: unknown) => void;
  /** The decks stand in their place, or no longer do. */
  onRaised?: (raised: boolean) => void;
  /** Milliseconds of a clock that never goes back. */
  now?: () => number;
};

export interface GradeSeparatedLayer extends SceneLayer {
  /** Decks stand near the view, and what is on them can be raised. */
  canElevate(): boolean;
  isPrepared(): boolean;
  setQuality(quality: QualityTier): void;
  schedule(): void;
  refresh(): void;
  setRoute(route: readonly LngLat[], mode?: MapMode): void;
  groundRoute(route: readonly LngLat[]): GroundFeature;
  motionRuns(route: readonly LngLat[]): readonly MotionRun[] | null;
  /** How far the decks are raised, 0 to 1. */
  motionWeight(): number;
  altitudeAt(pose: RoadPose): number;
  visualPoseAt(pose: RoadPose): {altitude: number; gradePitch: number};
}

/**
 * The decks of the bridges around the view in one draw, and on them the route where it leaves the ground. All that it
 * lifts follows one weight: at 0 decks, route and car lie on the flat map.
 */
export function gradeSeparatedLayer(
  index: RoadStructureIndex,
  options: GradeSeparatedOptions = {},
): GradeSeparatedLayer {
  const {
    operationalDriver = false,
    isVisible = () => true,
    isRouteVisible = () => true,
    getDetailWeight,
    getThemeWeight = () => 0,
    onStats = () => {},
    onWarning = () => {},
    onRaised = () => {},
    onRouteMaskChange = () => {},
    now = () => performance.now(),
  } = options;
  let quality: QualityTier = options.quality ?? 'high';
  let map: RendererMap | null = null;
  let drawing: DeckDrawing | null = null;
  let state: 'new' | 'failed' | 'removed' = 'new';
  let timer: ReturnType<typeof setTimeout> | undefined;

  let selected: readonly RoadStructure[] = [];
  let selectedIds = '';
  let bridges = NO_BRIDGES;
  let prepared: {west: number; east: number; south: number; north: number} | null = null;
  let arrival: number | null = null;

  let route: readonly LngLat[] = [];
  let routeText = '[]';
  let mode: MapMode = 'navigation';
  let partitions: {key: string; partition: RoutePartition}[] = [];
  /** What the strips were made of. */
  let stripsKey = '';
  let reportedMask: string | null = null;
  let reportedRaised = false;
  let reportedStats = '';

  const matrix = new Float32Array(16);
  const clip = new Float64Array(16);
  const eye = new Float32Array(3);
  const view = new Float64Array(16);
  const camera = new Float64Array(16);
  const depthView = new Float32Array(4);

  // ── How high things stand ──────────────────────────────────────────────────────────────────────────────────────

  const commonWeight = () => (getDetailWeight ? unit(getDetailWeight()) : 1);
  const arrived = () => (getDetailWeight && arrival !== null ? unit((now() - arrival) / ARRIVAL_MS) : 1);
  const weight = () => commonWeight() * smoothUnit(arrived());

  const hasDecks = () => drawing !== null && drawing.deck.count > 0;
  const isNear = () => map !== null && map.getZoom() >= PASSENGER_CITY_DETAIL_PREP_ZOOM;
  const mayPrepare = () => quality !== 'low' && isNear() && isVisible();
  /** Zooming out, decks stay until the common weight has taken them away. */
  const isActive = () =>
    quality !== 'low' && map !== null && isVisible() && (isNear() || (getDetailWeight !== undefined && hasDecks()));
  const canElevate = () => isActive() && hasDecks();

  function reportRaised(): void {
    const raised = canElevate() && weight() >= STANDS;
    if (raised === reportedRaised) return;
    reportedRaised = raised;
    onRaised(raised);
  }

  function reportMask(): void {
    reportRaised();
    const mask = canElevate() ? selectedIds : 'flat';
    if (mask === reportedMask) return;
    reportedMask = mask;
    onRouteMaskChange();
  }

  function reportStats(): void {
    const raised = canElevate() ? drawing : null;
    const strips = raised ? Object.values(raised.strips) : [];
    const count = raised ? selected.length : 0;
    const deckDrawCalls = count > 0 ? 1 : 0;
    const routeDrawCalls = isRouteVisible() ? strips.filter(strip => strip.count > 0).length : 0;
    const deckTriangles = (raised?.deck.count ?? 0) / 3;
    const routeTriangles = strips.reduce((sum, strip) => sum + strip.count / 3, 0);
    const estimated = selected.filter(({properties}) => properties.deck_height_estimated === true);
    const stats = {
      state: state === 'failed' ? 'unavailable' : isActive() ? 'ready' : 'inactive',
      count,
      deckCount: count,
      routeParts: raised?.strips.line.parts ?? 0,
      deckDrawCalls,
      routeDrawCalls,
      drawCalls: deckDrawCalls + routeDrawCalls,
      deckTriangles,
      routeTriangles,
      triangles: deckTriangles + routeTriangles,
      estimatedHeights: raised ? estimated.length : 0,
    };
    const text = JSON.stringify(stats);
    if (text === reportedStats) return;
    reportedStats = text;
    onStats(stats);
  }

  // ── Decks and strips ───────────────────────────────────────────────────────────────────────────────────────────

  function refresh(): void {
    if (!map || !drawing || !isVisible()) return;
    if (!mayPrepare()) {
      reportMask();
      reportStats();
      return;
    }
    const {lng, lat} = map.getCenter();
    const around = (quality === 'ultra' ? 1600 : 1000) / 111_320;
    const east = around / Math.cos((lat * Math.PI) / 180);
    if (!prepared) map.triggerRepaint();
    prepared = {west: lng - east, east: lng + east, south: lat - around, north: lat + around};

    const next = visibleGradeRoads(index, [lng, lat], quality);
    const ids = next.map(({id}) => id).join('|');
    if (ids !== selectedIds) {
      if (!next.length) arrival = null;
      else if (!selected.length) arrival = getDetailWeight && commonWeight() > 0 ? now() : null;
      selected = next;
      selectedIds = ids;
      bridges = {bridges: next.filter(({properties}) => properties.structure_kind === 'bridge')};
      drawing.fill(drawing.deck, gradeDeckGeometry(next).vertices);
      map.triggerRepaint();
    }
    refreshStrips();
    reportStats();
    reportMask();
  }

  function schedule(): void {
    if (state !== 'new' || timer !== undefined || !mayPrepare()) return;
    timer = setTimeout(() => {
      timer = undefined;
      refresh();
    }, REFRESH_MS);
  }

  /** The last two answers are kept: the map asks for the road ahead, the one behind, and the one ahead again. */
  function partitionOf(coordinates: readonly LngLat[]): RoutePartition {
    const key = `${selectedIds}:${coordinates === route ? routeText : JSON.stringify(coordinates)}`;
    const known = partitions.find(entry => entry.key === key);
    if (known) return known.partition;
    const partition = gradeRoutePartition(bridges, coordinates);
    partitions = [{key, partition}, ...partitions.slice(0, 1)];
    return partition;
  }

  function refreshStrips(): void {
    if (!map || !drawing) return;
    const zoom = Math.round(map.getZoom() * 32) / 32;
    const latitude = Math.round(map.getCenter().lat * 1000) / 1000;
    const ratio = map.getPixelRatio() || 1;
    const key = [selectedIds, mode, zoom, latitude, ratio, routeText].join(':');
    if (key === stripsKey) return;
    stripsKey = key;

    const partition = partitionOf(route);
    const metres = gradeRouteMetresPerPixel(zoom, latitude);
    for (const [i, name] of ROUTE_LAYERS.entries()) {
      const target = drawing.strips[name];
      const width = (passengerRouteWidth(mode, name, zoom) + 1 / ratio) * metres;
      const strip = gradeRouteGeometry(bridges, route, width, ON_DECK.first + ON_DECK.step * i, partition);
      drawing.fill(target, strip.vertices);
      target.parts = strip.parts;
      target.feather = 1 + passengerRouteBlur(mode, name, zoom) * ratio;
    }
    reportStats();
    map.triggerRepaint();
  }

  // ── Drawing ────────────────────────────────────────────────────────────────────────────────────────────────────

  function render(gl: WebGL2RenderingContext, args: CustomRenderMethodInput): void {
    if (!map || !drawing) return;
    reportRaised();
    if (!canElevate()) {
      reportStats();
      return;
    }
    refreshStrips();
    const heightUnits = buildingMaterialHeightUnits(map.getCenter().lat);
    if (!buildingMaterialViewMatrix(args.defaultProjectionData.mainMatrix, matrix, clip, heightUnits)) return;
    if (!buildingMaterialEyePosition(args.projectionMatrix, clip, eye, view, camera)) return;
    if (commonWeight() > 0 && arrived() < 1) map.triggerRepaint();
    const frame = {
      matrix,
      eye,
      depthView: cityDepthView(camera, eye, depthView) ?? CLEAR_DEPTH_VIEW,
      raised: weight(),
      theme: sceneThemeWeight(getThemeWeight()),
    };
    drawing.draw(gl, frame, isRouteVisible() ? mode : null);
  }

  return {
    id: 'grade-separated-roads-3d',
    type: 'custom',
    renderingMode: '3d',
    canElevate,
    refresh,
    schedule,
    render,

    isPrepared() {
      if (state !== 'new') return state === 'failed';
      if (!map || !prepared) return false;
      const {lng, lat} = map.getCenter();
      const {west, east, south, north} = prepared;
      return lng >= west && lng <= east && lat >= south && lat <= north;
    },

    setQuality(next) {
      quality = next;
      reportStats();
      reportMask();
      schedule();
    },

    setRoute(coordinates, nextMode = 'navigation') {
      if (state !== 'new') return;
      route = Array.isArray(coordinates) ? coordinates : [];
      routeText = JSON.stringify(route);
      mode = nextMode;
      refreshStrips();
    },

    groundRoute: coordinates =>
      canElevate() ? partitionOf(coordinates).groundFeature : gradeGroundRoute(NO_BRIDGES, coordinates),
    motionRuns: coordinates => (canElevate() ? partitionOf(coordinates).motionRuns : null),
    motionWeight: () => (canElevate() ? weight() : 0),
    altitudeAt: pose => (canElevate() ? gradeRoadAltitude(bridges, pose) * weight() : 0),

    visualPoseAt(pose) {
      if (!canElevate()) return {altitude: 0, gradePitch: 0};
      const {altitude, gradePitch} = gradeRoadVisualPose(bridges, pose);
      const raised = weight();
      return {altitude: altitude * raised, gradePitch: Math.atan(Math.tan(gradePitch) * raised)};
    },

    onAdd(added, gl) {
      if (state !== 'new') return;
      try {
        drawing = new DeckDrawing(gl, operationalDriver);
      } catch (failure) {
        state = 'failed';
        onWarning(failure);
        reportStats();
        reportMask();
        return;
      }
      map = added;
      for (const event of ['move', 'resize', 'idle'] as const) added.on(event, schedule);
      refresh();
      refreshStrips();
    },

    onRemove(removed, gl) {
      if (state === 'removed') return;
      state = 'removed';
      clearTimeout(timer);
      for (const event of ['move', 'resize', 'idle'] as const) removed.off(event, schedule);
      const made = drawing;
      drawing = null; // everything lies on the ground from here on
      if (!gl.isContextLost()) reportMask();
      made?.release(gl);
      map = null;
      partitions = [];
    },
  };
}

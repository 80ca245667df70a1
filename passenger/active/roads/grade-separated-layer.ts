import type {CustomRenderMethodInput} from 'maplibre-gl';
import {PASSENGER_CITY_DETAIL_PREP_ZOOM} from '../appearance/scene-detail.ts';
import {sceneThemeWeight} from '../appearance/scene-theme.ts';
import {CLEAR_DEPTH_VIEW, cityDepthView} from '../buildings/city-depth.ts';
import {
  buildingMaterialEyePosition,
  buildingMaterialHeightUnits,
  buildingMaterialViewMatrix,
} from '../layer/custom-layer-frame.ts';
import {linkProgram} from '../layer/gl-program.ts';
import {gradeRouteMetresPerPixel} from '../layer/local-metre-frame.ts';
import {
  passengerRouteBlur,
  passengerRouteColor,
  passengerRouteProfile,
  passengerRouteWidth,
  ROUTE_LAYERS,
} from '../route/route-materials.ts';
import type {MotionRun} from '../route/route-motion-geometry.ts';
import {smoothUnit, unit} from '../smooth-unit.ts';
import {GRAPHITE_LIGHT, graphiteDiffuseCoefficients, graphiteMaterials} from '../style/graphite-materials.ts';
import type {LngLat, MapMode, QualityTier, RendererMap, SceneLayer, SceneLayerOptions} from '../types.ts';
import {DECK_STRIDE} from './deck-mesh.ts';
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
import {DECK_VERTEX_SHADER, deckFragmentShader} from './grade-separated-shaders.ts';

const REFRESH_MS = 140;
const ARRIVAL_MS = 220; // the first decks of a view rise, and do not pop up
const ON_DECK = {first: 0.075, step: 0.002}; // metres of the route's strips above the deck
const ATTRIBUTES = [3, 3, 1]; // floats of a vertex, by location
const NO_BRIDGES: Pick<RoadStructureIndex, 'bridges'> = {bridges: []};

const UNIFORMS = [
  'matrix',
  'elevationWeight',
  'light',
  'eye',
  'diffuse',
  'material',
  'lit',
  'routeFeather',
  'cityView',
  'themeWeight',
] as const;

interface Gpu {
  program: WebGLProgram;
  vertexArray: WebGLVertexArrayObject;
  uniform: Record<(typeof UNIFORMS)[number], WebGLUniformLocation | null>;
}

/** Triangles of one drawing; they go to the GPU when it is next drawn. */
interface Batch {
  buffer: WebGLBuffer | null;
  upload: Float32Array | null;
  count: number;
  /** Separate strips of a route. */
  parts: number;
  feather: number;
}

export type GradeSeparatedOptions = Partial<
  Pick<
    SceneLayerOptions,
    'quality' | 'isVisible' | 'isRouteVisible' | 'getDetailWeight' | 'getThemeWeight' | 'onStats' | 'onRouteMaskChange'
  >
> & {
  operationalDriver?: boolean;
  onWarning?: (failure: unknown) => void;
  /** The decks stand whole at their full height, or no longer do. */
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
  const materials = graphiteMaterials(operationalDriver);
  const road = materials[1] as (typeof materials)[number];

  let quality: QualityTier = options.quality ?? 'high';
  let map: RendererMap | null = null;
  let gpu: Gpu | null = null;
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
  let strips = '';
  let reportedMask: string | null = null;
  let reportedRaised = false;
  let reportedStats = '';

  const batch = (): Batch => ({buffer: null, upload: null, count: 0, parts: 0, feather: 1});
  const deck = batch();
  const routeBatches = ROUTE_LAYERS.map(batch);
  const batches = [deck, ...routeBatches];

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

  const isNear = () => map !== null && map.getZoom() >= PASSENGER_CITY_DETAIL_PREP_ZOOM;
  const mayPrepare = () => quality !== 'low' && isNear() && isVisible();
  /** Zooming out, decks stay until the common weight has taken them away. */
  const isActive = () =>
    quality !== 'low' && map !== null && isVisible() && (isNear() || (getDetailWeight !== undefined && deck.count > 0));
  const canElevate = () => gpu !== null && isActive() && deck.count > 0;

  function reportRaised(): void {
    const raised = canElevate() && weight() === 1;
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
    const raised = canElevate();
    const shown = raised && isRouteVisible() ? routeBatches.filter(({count}) => count > 0).length : 0;
    const triangles = (list: readonly Batch[]) => (raised ? list.reduce((sum, {count}) => sum + count / 3, 0) : 0);
    const count = raised ? selected.length : 0;
    const deckDrawCalls = count > 0 ? 1 : 0;
    const stats = {
      state: state === 'failed' ? 'unavailable' : isActive() ? 'ready' : 'inactive',
      count,
      deckCount: count,
      routeParts: raised ? (routeBatches[ROUTE_LAYERS.indexOf('line')]?.parts ?? 0) : 0,
      deckDrawCalls,
      routeDrawCalls: shown,
      drawCalls: deckDrawCalls + shown,
      deckTriangles: triangles([deck]),
      routeTriangles: triangles(routeBatches),
      triangles: triangles(batches),
      estimatedHeights: raised
        ? selected.filter(({properties}) => properties.deck_height_estimated === true).length
        : 0,
    };
    const text = JSON.stringify(stats);
    if (text === reportedStats) return;
    reportedStats = text;
    onStats(stats);
  }

  // ── Decks and strips ───────────────────────────────────────────────────────────────────────────────────────────

  function fill(target: Batch, vertices: Float32Array): void {
    target.upload = vertices;
    target.count = vertices.length / DECK_STRIDE;
  }

  function refresh(): void {
    if (state !== 'new' || !map || !isVisible()) return;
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
      fill(deck, gradeDeckGeometry(next).vertices);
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
    if (!map) return;
    const zoom = Math.round(map.getZoom() * 32) / 32;
    const latitude = Math.round(map.getCenter().lat * 1000) / 1000;
    const ratio = map.getPixelRatio() || 1;
    const key = [selectedIds, mode, zoom, latitude, ratio, routeText].join(':');
    if (key === strips) return;
    strips = key;

    const partition = partitionOf(route);
    const metres = gradeRouteMetresPerPixel(zoom, latitude);
    for (const [i, name] of ROUTE_LAYERS.entries()) {
      const target = routeBatches[i] as Batch;
      const width = (passengerRouteWidth(mode, name, zoom) + 1 / ratio) * metres;
      const strip = gradeRouteGeometry(bridges, route, width, ON_DECK.first + ON_DECK.step * i, partition);
      fill(target, strip.vertices);
      target.parts = strip.parts;
      target.feather = 1 + passengerRouteBlur(mode, name, zoom) * ratio;
    }
    reportStats();
    map.triggerRepaint();
  }

  // ── Drawing ────────────────────────────────────────────────────────────────────────────────────────────────────

  function setUp(gl: WebGL2RenderingContext): Gpu {
    const shader = deckFragmentShader(materials);
    const program = linkProgram(gl, 'Bridge', DECK_VERTEX_SHADER, shader, 'Bridge shader link failed');
    const vertexArray = gl.createVertexArray();
    const uniform = Object.fromEntries(UNIFORMS.map(name => [name, gl.getUniformLocation(program, name)]));
    const made = {program, vertexArray: vertexArray as WebGLVertexArrayObject, uniform: uniform as Gpu['uniform']};
    for (const target of batches) target.buffer = gl.createBuffer();
    const failure = !vertexArray
      ? 'Bridge vertex array allocation failed'
      : batches.some(({buffer}) => !buffer) && 'Bridge buffer allocation failed';
    if (!failure) return made;
    release(gl, made);
    throw new Error(failure);
  }

  function release(gl: WebGL2RenderingContext, made: Gpu): void {
    for (const target of batches) {
      gl.deleteBuffer(target.buffer);
      Object.assign(target, batch());
    }
    gl.deleteVertexArray(made.vertexArray);
    gl.deleteProgram(made.program);
  }

  function draw(
    gl: WebGL2RenderingContext,
    {uniform}: Gpu,
    target: Batch,
    color: readonly number[],
    lit: boolean,
  ): void {
    if (!target.count) return;
    gl.bindBuffer(gl.ARRAY_BUFFER, target.buffer);
    if (target.upload) gl.bufferData(gl.ARRAY_BUFFER, target.upload, gl.DYNAMIC_DRAW);
    target.upload = null;
    let offset = 0;
    for (const [location, floats] of ATTRIBUTES.entries()) {
      gl.enableVertexAttribArray(location);
      gl.vertexAttribPointer(location, floats, gl.FLOAT, false, DECK_STRIDE * 4, offset);
      offset += floats * 4;
    }
    gl.uniform4fv(uniform.material, color);
    gl.uniform1f(uniform.lit, lit ? 1 : 0);
    gl.uniform1f(uniform.routeFeather, target.feather);
    gl.drawArrays(gl.TRIANGLES, 0, target.count);
  }

  function sendFrame(gl: WebGL2RenderingContext, {uniform}: Gpu, raised: number, theme: number): void {
    const azimuth = (GRAPHITE_LIGHT.azimuth * Math.PI) / 180;
    const polar = (GRAPHITE_LIGHT.polar * Math.PI) / 180;
    const [a, b] = graphiteDiffuseCoefficients(road.roughness);
    gl.uniformMatrix4fv(uniform.matrix, false, matrix);
    gl.uniform1f(uniform.elevationWeight, raised);
    gl.uniform1f(uniform.themeWeight, theme);
    gl.uniform3fv(uniform.eye, eye);
    gl.uniform4f(uniform.diffuse, a, b, road.satinRoughness, road.coat);
    gl.uniform4fv(uniform.cityView, cityDepthView(camera, eye, depthView) ?? CLEAR_DEPTH_VIEW);
    const level = Math.sin(polar);
    gl.uniform3f(uniform.light, Math.sin(azimuth) * level, -Math.cos(azimuth) * level, Math.cos(polar));
  }

  function render(gl: WebGL2RenderingContext, args: CustomRenderMethodInput): void {
    if (!map || !gpu) return;
    reportRaised();
    if (!canElevate()) {
      reportStats();
      return;
    }
    refreshStrips();
    const heightUnits = buildingMaterialHeightUnits(map.getCenter().lat);
    if (!buildingMaterialViewMatrix(args.defaultProjectionData.mainMatrix, matrix, clip, heightUnits)) return;
    if (!buildingMaterialEyePosition(args.projectionMatrix, clip, eye, view, camera)) return;
    const raised = weight();
    const theme = sceneThemeWeight(getThemeWeight());
    if (commonWeight() > 0 && arrived() < 1) map.triggerRepaint();

    try {
      gl.useProgram(gpu.program);
      gl.bindVertexArray(gpu.vertexArray);
      sendFrame(gl, gpu, raised, theme);
      gl.enable(gl.DEPTH_TEST);
      gl.depthFunc(gl.LEQUAL);
      gl.disable(gl.CULL_FACE);
      gl.enable(gl.BLEND);
      gl.blendEquation(gl.FUNC_ADD);
      gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA);
      gl.depthMask(true);
      draw(gl, gpu, deck, [...road.color, raised], true);
      gl.depthMask(false);
      if (!isRouteVisible()) return;
      const {layers} = passengerRouteProfile(mode, theme);
      for (const [i, name] of ROUTE_LAYERS.entries()) {
        const {color, opacity} = layers[name];
        draw(gl, gpu, routeBatches[i] as Batch, [...passengerRouteColor(color), opacity], false);
      }
    } finally {
      gl.depthMask(false);
      gl.bindVertexArray(null);
    }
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
        gpu = setUp(gl);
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
      const made = gpu;
      gpu = null; // everything lies on the ground from here on
      if (!gl.isContextLost()) reportMask();
      if (made) release(gl, made);
      map = null;
      partitions = [];
    },
  };
}

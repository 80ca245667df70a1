/*
 * Makes a custom 3D map layer that raises bridge decks near the view and tells other code how high
 * a route or car stands on them. Map movement plans a delayed `refresh`, which chooses decks,
 * refills their mesh when the choice changed, lays the route strips and sends reports. `render`
 * then draws the result with the current weight. Nothing stands before `onAdd` has made the
 * drawing, and `canElevate` gates drawing and height queries alike, so both fall back to the flat
 * map together.
 */
import {smoothUnit, unit} from '../../../shared/clamp.ts';
import {PASSENGER_CITY_DETAIL_PREP_ZOOM} from '../appearance/scene-detail.ts';
import {sceneThemeWeight} from '../appearance/scene-theme.ts';
import {CityFrame} from '../layer/city-frame.ts';
import type {MotionRun} from '../route/route-motion-geometry.ts';
import type {LngLat, MapMode, QualityTier, RendererMap, SceneLayer, SceneLayerOptions} from '../types.ts';
import {DeckDrawing} from './deck-drawing.ts';
import {DeckRoute} from './deck-route.ts';
import {gradeDeckGeometry} from './grade-deck-geometry.ts';
import {type GroundFeature, gradeGroundRoute} from './grade-route-geometry.ts';
import {
  gradeRoadAltitude,
  gradeRoadVisualPose,
  type RoadPose,
  type RoadStructureIndex,
} from './grade-separated-geometry.ts';
import {StandingDecks} from './standing-decks.ts';

/**
 * Shortest wait between a map event and the refresh it plans; events during the wait share that
 * one refresh.
 */
const REFRESH_MS = 140;
/** So far up, a deck hides what lies under it. The common weight comes to its end slowly, and a flat twin would be seen. */
const STANDS = 0.95;
/**
 * `onAdd` and `onRemove` both walk this list with the same `schedule` function, so each listener
 * added is also taken off.
 */
const MOVES = ['move', 'resize', 'idle'] as const;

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
  /**
   * Also true after the drawing failed, so that whoever waits for the decks does not wait forever;
   * false once the layer is removed.
   */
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
 *
 * `StandingDecks` chooses the decks, `DeckRoute` lays the route on them, `DeckDrawing` draws both.
 */
export function gradeSeparatedLayer(
  index: RoadStructureIndex,
  options: GradeSeparatedOptions = {},
): GradeSeparatedLayer {
  // `getDetailWeight` has no default because its absence matters: the common weight is then 1, and
  // decks are not held while zooming out.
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
  // 'new' lasts through the whole working life. 'failed' means the drawing could not be made, and
  // 'removed' is final: a later `onAdd` does nothing.
  let state: 'new' | 'failed' | 'removed' = 'new';
  let timer: ReturnType<typeof setTimeout> | undefined;
  const standing = new StandingDecks(index, now);
  const route = new DeckRoute(standing);
  const frame = new CityFrame();
  // What listeners were last told, so that they hear only of changes. The mask starts as null,
  // which makes even a first 'flat' count as one.
  const reported = {mask: null as string | null, isRaised: false, stats: ''};

  // ── How high things stand ──────────────────────────────────────────────────────────────────────────────────────

  const commonWeight = () => (getDetailWeight ? unit(getDetailWeight()) : 1);
  // Both factors must be near 1 for decks to stand: a common weight of 0.8 keeps fully arrived
  // decks at 0.8, below `STANDS`.
  const weight = () => commonWeight() * smoothUnit(standing.arrived);

  const hasDecks = () => drawing !== null && drawing.deck.count > 0;
  const isNear = () => map !== null && map.getZoom() >= PASSENGER_CITY_DETAIL_PREP_ZOOM;
  const mayPrepare = () => quality !== 'low' && isNear() && isVisible();
  /** Zooming out, decks stay until the common weight has taken them away. */
  const isActive = () =>
    quality !== 'low' && map !== null && isVisible() && (isNear() || (getDetailWeight !== undefined && hasDecks()));
  const canElevate = () => isActive() && hasDecks();

  // ── Reports ────────────────────────────────────────────────────────────────────────────────────────────────────

  function reportRaised(): void {
    const isRaised = canElevate() && weight() >= STANDS;
    if (isRaised === reported.isRaised) return;
    reported.isRaised = isRaised;
    onRaised(isRaised);
  }

  // `onRaised` goes out before the mask callback, so a mask listener already finds the raised
  // state up to date.
  function reportMask(): void {
    reportRaised();
    const mask = canElevate() ? standing.ids : 'flat';
    if (mask === reported.mask) return;
    reported.mask = mask;
    onRouteMaskChange();
  }

  function reportStats(): void {
    const raised = canElevate() ? drawing : null;
    const strips = raised ? Object.values(raised.strips) : [];
    const count = raised ? standing.decks.length : 0;
    const deckDrawCalls = count > 0 ? 1 : 0;
    const routeDrawCalls = isRouteVisible() ? strips.filter(strip => strip.count > 0).length : 0;
    const deckTriangles = (raised?.deck.count ?? 0) / 3;
    const routeTriangles = strips.reduce((sum, strip) => sum + strip.count / 3, 0);
    const estimated = standing.decks.filter(({properties}) => properties.deck_height_estimated === true);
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
    // The object is new each time, so its text is compared to tell whether anything changed.
    const text = JSON.stringify(stats);
    if (text === reported.stats) return;
    reported.stats = text;
    onStats(stats);
  }

  // ── Preparation ────────────────────────────────────────────────────────────────────────────────────────────────

  function refresh(): void {
    if (!map || !drawing || !isVisible()) return;
    if (mayPrepare()) {
      // Read before `look`, which may change it. The first look asks for a repaint even if it
      // brought no change.
      const isFirst = !standing.isKnown;
      const hasChanged = standing.look(map.getCenter(), quality, getDetailWeight !== undefined && commonWeight() > 0);
      if (hasChanged) drawing.fill(drawing.deck, gradeDeckGeometry(standing.decks).vertices);
      if (isFirst || hasChanged) map.triggerRepaint();
      refreshStrips();
    }
    // Reports go out even when the view is too far for preparing, since decks may have stopped
    // standing by then.
    reportStats();
    reportMask();
  }

  function refreshStrips(): void {
    // `render` calls this each frame, so a repaint is asked for only when `fillStrips` reports
    // work done; otherwise frames would follow one another without end.
    if (!map || !drawing || !route.fillStrips(map, drawing)) return;
    reportStats();
    map.triggerRepaint();
  }

  function schedule(): void {
    // A running timer is left alone. Restarting it on each event would put the refresh off until
    // the map came to rest.
    if (state !== 'new' || timer !== undefined || !mayPrepare()) return;
    timer = setTimeout(() => {
      timer = undefined;
      refresh();
    }, REFRESH_MS);
  }

  return {
    id: 'grade-separated-roads-3d',
    type: 'custom',
    renderingMode: '3d',
    canElevate,
    refresh,
    schedule,

    render(gl: WebGL2RenderingContext, args) {
      if (!map || !drawing) return;
      // The weight changes with time and not only with map events, so passing the threshold has to
      // be noticed here.
      reportRaised();
      if (!canElevate()) {
        reportStats();
        return;
      }
      refreshStrips();
      if (!frame.place(args, map.getCenter().lat) || !frame.look(args)) return;
      // Keeps frames coming until the decks have arrived. At a common weight of 0 the product
      // stays 0, so more frames would show nothing new.
      if (commonWeight() > 0 && standing.arrived < 1) map.triggerRepaint();
      const {matrix, eye, depthView} = frame;
      const theme = sceneThemeWeight(getThemeWeight());
      drawing.draw(gl, {matrix, eye, depthView, theme, raised: weight()}, isRouteVisible() ? route.mode : null);
    },

    isPrepared() {
      if (state !== 'new') return state === 'failed';
      return map !== null && standing.isPreparedFor(map.getCenter());
    },

    setQuality(next) {
      // 'low' flattens everything at once through `canElevate`, hence the immediate reports; decks
      // for another quality follow with the planned refresh.
      quality = next;
      reportStats();
      reportMask();
      schedule();
    },

    setRoute(coordinates, mode = 'navigation') {
      // A route set before `onAdd` is kept, and its strips are filled once there is a drawing.
      if (state !== 'new') return;
      route.set(coordinates, mode);
      refreshStrips();
    },

    groundRoute: coordinates =>
      canElevate() ? route.partitionOf(coordinates).groundFeature : gradeGroundRoute({bridges: []}, coordinates),
    motionRuns: coordinates => (canElevate() ? route.partitionOf(coordinates).motionRuns : null),
    motionWeight: () => (canElevate() ? weight() : 0),
    // Scaled by the weight the decks are drawn with, so a car stays on its deck while it rises: 5
    // m at weight 0.5 gives 2.5 m.
    altitudeAt: pose => (canElevate() ? gradeRoadAltitude(standing.bridges, pose) * weight() : 0),

    visualPoseAt(pose) {
      if (!canElevate()) return {altitude: 0, gradePitch: 0};
      const {altitude, gradePitch} = gradeRoadVisualPose(standing.bridges, pose);
      const raised = weight();
      // Heights scale the slope, not the angle, so the pitch goes through its tangent: a slope of
      // 0.2 at weight 0.5 becomes 0.1.
      return {altitude: altitude * raised, gradePitch: Math.atan(Math.tan(gradePitch) * raised)};
    },

    onAdd(added, gl) {
      if (state !== 'new') return;
      try {
        drawing = new DeckDrawing(gl, operationalDriver);
      } catch (failure) {
        // `map` is still null and no listener is attached, so a failed layer stays flat and plans
        // no refresh.
        state = 'failed';
        onWarning(failure);
        reportStats();
        reportMask();
        return;
      }
      map = added;
      for (const event of MOVES) added.on(event, schedule);
      refresh();
      // `refresh` skips the strips when the view is too far out, so a route set earlier is laid
      // here.
      refreshStrips();
    },

    onRemove(removed, gl) {
      if (state === 'removed') return;
      state = 'removed';
      clearTimeout(timer);
      for (const event of MOVES) removed.off(event, schedule);
      const made = drawing;
      // Cleared before the report, so that `canElevate` is already false and listeners hear
      // 'flat'; `made` keeps the drawing for its release afterwards.
      drawing = null; // everything lies on the ground from here on
      if (!gl.isContextLost()) reportMask();
      made?.release(gl);
      map = null;
    },
  };
}

import type {Feature} from 'geojson';
import type {MapSourceDataEvent} from 'maplibre-gl';
import {clamp, smoothUnit} from '../../../shared/clamp.ts';
import {validPosition} from '../../../shared/ground.ts';
import {wrappedDifference} from '../camera/camera.ts';
import type {PassengerCameraCorridor} from '../camera/camera-corridor.ts';
import {groundPoint} from '../camera/ground-fit.ts';
import {reduced} from '../map-scene/motion.ts';
import type {CameraFrame, LatLng, RendererMap} from '../types.ts';
import type {Scene} from './scene.ts';

const VOLUMES = ['buildings-3d', 'override-buildings-3d'];
const OVERRIDES = 'building-overrides';
const SETTLE_MS = 600; // from the first new building until the camera looks again
const AROUND = 140; // m around the car in which buildings matter while the view is wide
const TALL = 120; // px that they may stand above it
/**
 * Degrees from the line behind the car. A view far aside looks for something else than the way ahead: houses turn it less
 * and less, and never from one moment to the next. The corridor itself answers up to 45.
 */
const ASIDE = {steered: 30, asked: 44, free: 60};

interface Bound {
  map: RendererMap;
  corridor: PassengerCameraCorridor;
  release(): void;
}

/** Lets the camera turn so that no building hides the car. */
export class CorridorWatch {
  readonly #scene: Scene;
  #bound: Bound | null = null;
  result = {offset: 0, occluded: false};

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  /** The frame, turned by as much as buildings demand; a wide overview has its own direction. */
  steer(frame: CameraFrame, ahead: LatLng | null, far: number, now: number): CameraFrame {
    const {map, camera, displayMode, car, view, departure} = this.#scene;
    const pose = car.vehiclePose();
    if (!map || !pose || !camera.follow || displayMode === '2d' || far >= 1) {
      this.stopTurning();
      return frame;
    }
    const corridor = this.#bind(map);
    if (!corridor) return frame;

    const animate = !departure.holds && !view.returns && !reduced();
    const altitude = pose.altitude ?? 0;
    const aside = wrappedDifference(pose.heading, frame.bearing);
    const bearing = pose.heading - clamp(aside, -ASIDE.asked, ASIDE.asked);
    const {pitch} = frame;
    const result = corridor.update(pose, {bearing, pitch, ahead: ahead && {...ahead, altitude}, animate}, now);
    this.result = result;
    const share = (1 - far) * (1 - smoothUnit((Math.abs(aside) - ASIDE.steered) / (ASIDE.free - ASIDE.steered)));
    const turned = frame.bearing + share * wrappedDifference(result.bearing, bearing);
    return {...frame, bearing: ((turned % 360) + 360) % 360};
  }

  #bind(map: RendererMap): PassengerCameraCorridor | null {
    if (this.#bound?.map === map) return this.#bound.corridor;
    this.release();
    const corridor = this.#scene.rideParts.corridor?.(() => this.#buildings(map));
    if (!corridor) return null;

    let settling: ReturnType<typeof setTimeout> | undefined;
    const noteData = ({sourceId, sourceDataType = 'content'}: MapSourceDataEvent) => {
      const building = sourceId === OVERRIDES || sourceId === map.getLayer('buildings-3d')?.source;
      if (!building || sourceDataType !== 'content') return;
      corridor.invalidate();
      settling ??= setTimeout(() => {
        settling = undefined;
        // The new buildings may hide a car that stands still.
        if (this.#scene.map === map) this.#scene.composition.settle();
      }, SETTLE_MS);
    };
    map.on('sourcedata', noteData);
    const release = () => {
      clearTimeout(settling);
      map.off('sourcedata', noteData);
    };
    this.#bound = {map, corridor, release};
    return corridor;
  }

  #buildings(map: RendererMap): Feature[] {
    const layers = VOLUMES.filter(id => map.getLayer(id));
    if (layers.length === 0) return [];
    const box = this.#queryBox(map);
    return box ? map.queryRenderedFeatures(box, {layers}) : map.queryRenderedFeatures({layers});
  }

  /** The car's surroundings on the screen; null for the whole view. */
  #queryBox(map: RendererMap): [[number, number], [number, number]] | null {
    const {car, composition} = this.#scene;
    const {pose} = car;
    if (composition.approachOverviewWeight <= 0 || !validPosition(pose)) return null;
    const corners = [-AROUND, AROUND].flatMap(east =>
      [-AROUND, AROUND].map(north => map.project(groundPoint(pose, {east, north}))),
    );
    const [xs, ys] = [corners.map(({x}) => x), corners.map(({y}) => y)];
    const box = [Math.min(...xs), Math.min(...ys) - TALL, Math.max(...xs), Math.max(...ys)] as const;
    const [left, top, right, bottom] = box;
    return box.every(Number.isFinite)
      ? [
          [left, top],
          [right, bottom],
        ]
      : null;
  }

  /** The camera is still on its way around a building. */
  get turning(): boolean {
    return Boolean(this.#bound?.corridor.renderBlend);
  }

  stopTurning(): void {
    if (this.#bound) this.#bound.corridor.renderBlend = null;
  }

  release(): void {
    this.#bound?.release();
    this.#bound = null;
  }
}

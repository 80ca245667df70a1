import {validPosition} from '../../../shared/ground.ts';
import {mapMotion, reduced} from '../map-scene/motion.ts';
import {routeCoordinates} from '../route/geometry.ts';
import type {LatLng} from '../types.ts';
import {recapView, TripRecord, tripLine} from './recap-view.ts';
import type {Scene} from './scene.ts';

const SIDE = 32; // px

/** The ride is over: the camera rises above the way that it took. */
export class Recap {
  readonly #scene: Scene;
  readonly trip = new TripRecord();

  constructor(scene: Scene) {
    this.#scene = scene;
  }

  forget(): void {
    this.trip.forget();
    this.#scene.route.recapRoute = null;
  }

  show({durationMs, padding}: {durationMs?: number; padding?: {bottom?: number}} = {}): Promise<void> {
    const scene = this.#scene;
    const {map, loaded, camera, car, route, layers, view} = scene;
    const points = this.#points();
    if (scene.destroyed || !map || !loaded || points.length < 2) return Promise.resolve();
    const motion = mapMotion();
    const wished = Number.isFinite(durationMs) ? Math.max(0, durationMs ?? 0) : motion.ms('scene');
    const duration = reduced() ? 0 : wished;

    view.giveUpCamera();
    camera.follow = false; // no frame pulls the camera back to the car, and nobody needs to hear of it

    const {width, height} = car.size;
    const bottom = Number(padding?.bottom);
    const insets = {
      top: Math.max(48, Math.round(0.08 * height)),
      bottom: Math.max(24, Number.isFinite(bottom) ? bottom : 0),
      left: SIDE,
      right: SIDE,
    };
    const {center, zoom} = recapView(points, {
      width: Math.max(1, width - insets.left - insets.right),
      height: Math.max(1, height - insets.top - insets.bottom),
    });

    route.recapRoute = tripLine(points, routeCoordinates(scene.ride?.route_geometry));
    route.routeRevision++;
    scene.updateRoute();
    if (duration > 0 && layers.routeMotion?.ready()) {
      const fade = {durationMs: motion.ms('effect'), curve: motion.curve('response')};
      layers.routeMotion.reveal({...fade, mode: 'fade', comet: false});
    }
    const easing = motion.curve('scene');
    const view2d = {center, zoom, pitch: 0, bearing: 0, padding: insets};
    return camera.cameraMove(() => map.easeTo({...view2d, duration, easing}), duration);
  }

  /** Pickup, the way and the car; without such a record, the route. */
  #points(): readonly LatLng[] {
    const {ride, car, route} = this.#scene;
    const end = validPosition(car.targetPose) ? car.targetPose : ride?.dropoff; // the drawn car is still on its way there
    const known = [ride?.pickup, ...this.trip.points, end].filter(place => validPosition(place));
    return known.length > 1 ? known : route.coordinates.map(([lng, lat]) => ({lng, lat}));
  }
}

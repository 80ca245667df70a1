import {Box3, Group, type Object3D} from 'three';
import {FLEET_MODEL} from '../city-cars/fleet-mesh.ts';
import {gradeRouteMetresPerPixel} from '../layer/local-metre-frame.ts';
import type {VehicleLayer, VehicleLayerOptions} from '../map-scene/city-parts.ts';
import type {RendererMap, VehiclePose} from '../types.ts';
import {metresBeforeHouses} from './before-houses.ts';
import type {RidePresentationSample} from './boarding-figure.ts';
import {loadCar} from './car-file.ts';
import {disposeObject} from './dispose-object.ts';
import {type Corner, vehicleScreenProjection} from './vehicle-screen-projection.ts';
import {VehicleSetup} from './vehicle-setup.ts';
import {VehicleStage} from './vehicle-stage.ts';
import type {FrameMatrices} from './vehicle-view.ts';

const OPERATIONAL_MODEL = '/models/vehicle.glb';
/** Pixels for a metre of the car, below which nobody could tell the coarser one that its file may hold from the real one. */
const AFAR = 24;
const NO_MOMENT: RidePresentationSample = {kind: null, progress: 0, active: false};

/**
 * One car as a lit model inside the map's own frame, sharing its depth, so that houses hide it. It draws when the map draws:
 * only a moment of the ride asks for frames. `getPose` answers null to draw nothing. One of the two callbacks is
 * called, once; after a failure the layer stays empty, and the next attempt is a new layer, which is worth making when
 * the file was `unreachable`.
 */
export function vehicleLayer(
  getPose: () => VehiclePose | null,
  onFailure: (error: unknown, unreachable: boolean) => void,
  onReady: () => void = () => {},
  {
    appearance = 'operational',
    ownVehicle = false,
    modelUrl = null,
    minimumDisplayZoom = 0,
    displayScale,
    getThemeWeight = () => 0,
    getLampDaylight = getThemeWeight,
    getRidePresentation = () => null,
    captureProjection = () => false,
    onScreenProjection = () => {},
    development = false,
  }: Partial<VehicleLayerOptions> = {},
): VehicleLayer {
  const passenger = appearance === 'passenger-ride';
  /** Sibling clients open their map for the car, and want it at once. */
  const atOnce = !passenger || ownVehicle;
  let map: RendererMap | null = null;
  let stage: VehicleStage | null = null;
  let setup: VehicleSetup | null = null;
  let model: Object3D | null = null;
  let corners: Corner[] | null = null;
  /** The car in full and as it is seen from afar, if there are both; one of them is drawn. */
  let levels: readonly [near: Object3D, far: Object3D] | null = null;

  function release() {
    setup?.dispose();
    stage?.dispose();
    map = stage = setup = model = levels = null;
  }

  function fail(error: unknown, unreachable = false) {
    if (!map) return;
    release();
    onFailure(error, unreachable);
  }

  /** A failure must never reach the map's own frame. */
  function guarded(work: () => void) {
    try {
      work();
    } catch (error) {
      fail(error);
    }
  }

  function begin(ready: Object3D) {
    model = ready;
    onReady();
  }

  function loadModel(owner: VehicleStage) {
    const path = passenger ? modelUrl || FLEET_MODEL : OPERATIONAL_MODEL;
    loadCar(path, atOnce ? 'auto' : 'low').then(
      ({scene: near, scenes: [, far] = []}) => {
        if (stage !== owner) return disposeObject(near);
        guarded(() => {
          owner.measure(near);
          levels = far ? [near, far] : null;
          const loaded = far ? new Group().add(near, far) : near;
          if (setup) return setup.take(loaded);
          owner.adoptModel(loaded);
          owner.scene.add(loaded);
          begin(loaded);
          map?.triggerRepaint();
        });
      },
      error => {
        if (stage === owner) fail(error, error instanceof TypeError); // which is how a request without a network ends
      },
    );
  }

  function scale(zoom: number): number {
    const asked = typeof displayScale === 'function' ? displayScale() : displayScale;
    const size = asked !== undefined && asked > 0 && asked < Infinity ? asked : passenger ? 1.35 : 3;
    return passenger || !minimumDisplayZoom ? size : size * Math.max(1, 2 ** (minimumDisplayZoom - zoom));
  }

  function draw(gl: WebGL2RenderingContext, frame: FrameMatrices) {
    const pose = getPose();
    if (!map || !stage || !model || !pose) return;
    const moment = (passenger && getRidePresentation()) || NO_MOMENT;
    if (passenger) {
      stage.light(getThemeWeight(), getLampDaylight());
      stage.present(moment);
    }
    const zoom = map.getZoom();
    const size = scale(zoom);
    const metres = gradeRouteMetresPerPixel(zoom, pose.lat);
    if (levels) {
      const [near, far] = levels;
      far.visible = (size * map.getPixelRatio()) / metres < AFAR;
      near.visible = !far.visible;
    }
    stage.view.place(pose, size, passenger ? 0.035 : 0.15, passenger, metresBeforeHouses(size));
    stage.view.look(frame, passenger);
    if (captureProjection()) {
      const {clientWidth, clientHeight} = map.getContainer();
      onScreenProjection(projected(clientWidth, clientHeight));
    }
    stage.draw(gl);
    if (moment.active) map.triggerRepaint();
  }

  function modelCorners(): Corner[] | null {
    if (!corners && model) {
      const {min, max} = new Box3().setFromObject(model);
      corners = [min.x, max.x].flatMap(x => [min.y, max.y].flatMap(y => [min.z, max.z].map((z): Corner => [x, y, z])));
    }
    return corners;
  }

  const projected = (width: number, height: number) =>
    stage?.view.drawn ? vehicleScreenProjection(modelCorners(), stage.view.clip.elements, width, height) : null;

  return {
    id: 'vehicle-3d',
    type: 'custom',
    renderingMode: '3d',
    onAdd(onto, gl) {
      map = onto;
      guarded(() => {
        const owner = new VehicleStage(onto.getCanvas(), gl, {
          passenger,
          ownVehicle,
          checkShaders: atOnce || development,
        });
        stage = owner;
        if (atOnce) owner.bakeEnvironment();
        else setup = new VehicleSetup(owner, () => map?.triggerRepaint());
        loadModel(owner);
        onto.triggerRepaint();
      });
    },
    render(gl, frame) {
      guarded(() => {
        if (stage && setup?.step && setup.step !== 'waiting') {
          stage.takeContext(gl);
          const ready = setup.advance();
          if (ready) begin(ready);
        }
        draw(gl, frame);
      });
    },
    screenPoint(width, height) {
      const box = projected(width, height);
      return box && {x: box.x, y: box.y};
    },
    onRemove: release,
  };
}

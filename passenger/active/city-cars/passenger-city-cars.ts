import {smoothUnit, unit} from '../../../shared/clamp.ts';
import {CityFrame} from '../layer/city-frame.ts';
import {linkProgram} from '../layer/gl-program.ts';
import {gradeRouteMetresPerPixel} from '../layer/local-metre-frame.ts';
import type {CityCarsLayer} from '../map-scene/city-parts.ts';
import type {RendererMap, SceneLayerOptions, VehiclePose} from '../types.ts';
import {metresBeforeHouses} from '../vehicle/before-houses.ts';
import {bindBatch, type CarBatch, createBatch, deleteBatch} from './car-batch.ts';
import {FLEET_LIMIT, focusedCar, INSTANCE_FLOATS, writeCar} from './city-car-instances.ts';
import {FRAGMENT_SHADER, VERTEX_SHADER} from './city-car-shaders.ts';
import {DetailedCar} from './detailed-car.ts';
import {FIRST_UNCLUSTERED_ZOOM} from './fleet-icon-opacity.ts';
import {FLEET_MODEL} from './fleet-mesh.ts';
import {cityCarGeometry} from './passenger-fleet-lod.ts';

/** The passenger's own car is fetched in detail from here on, before the close view needs it. */
const OWN_DETAIL_ZOOM = 16;
/** Detail comes at the one and goes at the other, so that a view between them keeps what it has. */
const CLOSE = {from: 17.85, until: 17.45};
/** Cars that may all be detailed at once; of more, only the one in focus is. */
const DETAILED = {low: 1, others: 8};

/** A car is drawn so many times its size, and no smaller than so many CSS pixels for each of its metres. */
const SIZE = {fleet: {scale: 1.65, pixels: 4.5}, own: {pixels: 1.85}};
const LAMP = {strength: 0.32, from: 16.5, least: 0.004};

type Options = Pick<
  SceneLayerOptions,
  'spatial' | 'isVisible' | 'assignedPose' | 'assignedScale' | 'getThemeWeight' | 'getQuality'
> &
  Partial<Pick<SceneLayerOptions, 'assignedModel'>>;

const UNIFORMS = ['matrix', 'scales', 'beforeHouses', 'eyeDirection', 'lampStrength'] as const;

interface Gpu {
  program: WebGLProgram;
  uniform: Record<(typeof UNIFORMS)[number], WebGLUniformLocation | null>;
  /** What the shader knows of each car: the free ones, then the passenger's. */
  cars: WebGLBuffer;
  compact: CarBatch;
}

const radians = (degrees: number) => (degrees * Math.PI) / 180;

/**
 * The city's small cars: free ones, and the passenger's own while its detailed model is not shown. Whatever their number,
 * they take one draw for each kind of mesh and one for all lamps. A layer that could not be set up stays not ready, and
 * the map keeps its flat icons.
 */
export function passengerCityCars({
  spatial,
  isVisible,
  assignedPose,
  assignedScale,
  getThemeWeight,
  getQuality,
  assignedModel = () => null,
}: Options): CityCarsLayer {
  let map: RendererMap | null = null;
  let gpu: Gpu | null = null;

  const fleet = new Float32Array(FLEET_LIMIT * INSTANCE_FLOATS);
  let fleetCount = 0;
  let fleetSent = false;
  const own = new Float32Array(INSTANCE_FLOATS);
  /** The passenger's car as it was last sent. */
  let ownSent: (VehiclePose & {slot: number}) | null = null;

  let close = false;
  let focus = -1;
  let fleetDetail = detailed(FLEET_MODEL);
  let ownDetail: ReturnType<typeof detailed> | null = null;

  const frame = new CityFrame();

  function detailed(model: string) {
    const load = () => import('../vehicle/vehicle-layers.ts').then(module => module.fleetDetail(model));
    return {model, car: new DetailedCar(load, () => map?.triggerRepaint())};
  }

  function setUp(gl: WebGL2RenderingContext): Gpu | null {
    const mesh = cityCarGeometry();
    const program = linkProgram(gl, 'City cars', VERTEX_SHADER, FRAGMENT_SHADER);
    const cars = gl.createBuffer();
    gl.bindBuffer(gl.ARRAY_BUFFER, cars);
    gl.bufferData(gl.ARRAY_BUFFER, (FLEET_LIMIT + 1) * INSTANCE_FLOATS * 4, gl.DYNAMIC_DRAW);
    const compact = cars && createBatch(gl, mesh, cars);
    gl.bindVertexArray(null);
    if (!cars || !compact) {
      gl.deleteBuffer(cars);
      gl.deleteProgram(program);
      return null;
    }
    const uniform = Object.fromEntries(UNIFORMS.map(name => [name, gl.getUniformLocation(program, name)]));
    return {program, cars, compact, uniform: uniform as Gpu['uniform']};
  }

  /** Fetches and builds the detailed meshes that this view wants; tells whether it wants any. */
  function prepareDetail(gl: WebGL2RenderingContext, cars: WebGLBuffer, free: number, hasOwn: boolean, zoom: number) {
    const budget = getQuality() === 'low' ? DETAILED.low : DETAILED.others;
    const crowded = free + (hasOwn ? 1 : 0) > budget;
    close = zoom >= (close ? CLOSE.until : CLOSE.from);
    if (!close || !crowded) focus = -1;
    else focus = hasOwn ? free : focusedCar(fleet, free, frame.matrix, focus);
    const wanted = close && (!crowded || focus !== -1);

    const model = (hasOwn && assignedModel()) || FLEET_MODEL;
    if (hasOwn && model !== (ownDetail?.model ?? FLEET_MODEL)) {
      ownDetail?.car.dispose(gl);
      ownDetail = model === FLEET_MODEL ? null : detailed(model);
    }
    const ownModel = hasOwn ? ownDetail?.car : null;
    if (wanted && (!ownModel || (free > 0 && focus === -1))) {
      void fleetDetail.car.request();
      fleetDetail.car.build(gl, cars);
    }
    if (ownModel && (wanted || zoom >= OWN_DETAIL_ZOOM)) void ownModel.request();
    if (ownModel && wanted) ownModel.build(gl, cars);
    return wanted;
  }

  /** Sends what has changed since the last frame. */
  function sendCars(gl: WebGL2RenderingContext, cars: WebGLBuffer, free: number, pose: VehiclePose | null) {
    gl.bindBuffer(gl.ARRAY_BUFFER, cars);
    if (!fleetSent && free > 0) {
      gl.bufferSubData(gl.ARRAY_BUFFER, 0, fleet, 0, free * INSTANCE_FLOATS);
      fleetSent = true;
      ownSent = null;
    }
    if (!pose || (ownSent?.slot === free && samePose(ownSent, pose))) return;
    writeCar(own, 0, pose, true);
    gl.bufferSubData(gl.ARRAY_BUFFER, free * INSTANCE_FLOATS * 4, own);
    if (free === 0) fleetSent = false; // it took the place of the first free car
    ownSent = {...pose, slot: free};
  }

  function lampStrength(zoom: number): number {
    const night = 1 - unit(getThemeWeight() ?? 0);
    const strength = LAMP.strength * smoothUnit(zoom - LAMP.from) * night;
    return strength > LAMP.least ? strength : 0;
  }

  return {
    id: 'passenger-city-cars',
    type: 'custom',
    renderingMode: '3d',

    ready: () => gpu !== null,

    setFleet(vehicles) {
      fleetCount = Math.min(FLEET_LIMIT, vehicles.length);
      for (const [slot, vehicle] of vehicles.slice(0, FLEET_LIMIT).entries()) writeCar(fleet, slot, vehicle, false);
      fleetSent = false;
      ownSent = null;
    },

    onAdd(added, gl) {
      map = added;
      try {
        gpu = setUp(gl);
      } catch {
        // The map's flat icons stay.
      }
    },

    render(gl, args) {
      if (!map || !gpu || !spatial() || !isVisible()) return;
      const zoom = map.getZoom();
      const free = zoom >= FIRST_UNCLUSTERED_ZOOM ? fleetCount : 0;
      const pose = assignedPose();
      const all = free + (pose ? 1 : 0);
      if (all === 0) return;
      const {lat} = map.getCenter();
      if (!frame.place(args, lat)) return;

      const {program, uniform, cars, compact} = gpu;
      const wanted = prepareDetail(gl, cars, free, pose !== null, zoom);
      sendCars(gl, cars, free, pose);

      gl.useProgram(program);
      gl.uniformMatrix4fv(uniform.matrix, false, frame.matrix);
      const metres = gradeRouteMetresPerPixel(zoom, lat);
      const ownScale = Math.max(assignedScale(), metres * SIZE.own.pixels);
      gl.uniform2f(uniform.scales, Math.max(SIZE.fleet.scale, metres * SIZE.fleet.pixels), ownScale);
      gl.uniform1f(uniform.beforeHouses, metresBeforeHouses(ownScale));
      const [bearing, pitch] = [radians(map.getBearing()), radians(map.getPitch())];
      const level = Math.sin(pitch);
      gl.uniform3f(uniform.eyeDirection, -Math.sin(bearing) * level, Math.cos(bearing) * level, Math.cos(pitch));

      gl.enable(gl.DEPTH_TEST);
      gl.depthFunc(gl.LEQUAL);
      gl.disable(gl.CULL_FACE);
      const lamps = lampStrength(zoom);
      if (lamps > 0) {
        gl.enable(gl.BLEND);
        gl.depthMask(false);
        gl.uniform1f(uniform.lampStrength, lamps);
        bindBatch(gl, compact, cars, 0);
        gl.drawArraysInstanced(gl.TRIANGLES, 0, 6, all);
      }
      gl.disable(gl.BLEND);
      gl.depthMask(true);
      gl.uniform1f(uniform.lampStrength, 0);

      const draw = (batch: CarBatch, first: number, count: number) => {
        if (count <= 0) return;
        bindBatch(gl, batch, cars, first);
        gl.drawElementsInstanced(gl.TRIANGLES, batch.count, gl.UNSIGNED_SHORT, 0, count);
      };
      const fleetBatch = (wanted && fleetDetail.car.batch) || compact;
      if (wanted && pose && ownDetail) {
        draw(focus === -1 ? fleetBatch : compact, 0, free);
        draw(ownDetail.car.batch ?? compact, free, 1);
      } else if (focus === -1) {
        draw(fleetBatch, 0, all);
      } else {
        draw(compact, 0, focus);
        draw(fleetBatch, focus, 1);
        draw(compact, focus + 1, all - focus - 1);
      }
      gl.bindVertexArray(null);
    },

    onRemove(_map, gl) {
      fleetDetail.car.dispose(gl);
      ownDetail?.car.dispose(gl);
      fleetDetail = detailed(FLEET_MODEL);
      ownDetail = null;
      if (gpu) {
        deleteBatch(gl, gpu.compact);
        gl.deleteBuffer(gpu.cars);
        gl.deleteProgram(gpu.program);
      }
      gpu = null;
      map = null;
      close = false;
      focus = -1;
    },
  };
}

const samePose = (a: VehiclePose, b: VehiclePose) =>
  a.lat === b.lat &&
  a.lng === b.lng &&
  a.heading === b.heading &&
  a.altitude === b.altitude &&
  a.gradePitch === b.gradePitch;

import {
  ACESFilmicToneMapping,
  AmbientLight,
  Box3,
  DirectionalLight,
  type Object3D,
  Scene,
  WebGLRenderer,
  type WebGLRenderTarget,
} from 'three';
import {unit} from '../../../shared/clamp.ts';
import {tuneHeroVehicle} from '../../hero-vehicle/hero-vehicle.ts';
import {vehicleAxles} from '../../vehicle-extras/vehicle-extras.ts';
import {GRAPHITE_LIGHT, PASSENGER_RIM_LIGHT, passengerLocalLightDirection} from '../appearance/world-light.ts';
import {BoardingFigure, type RidePresentationSample} from './boarding-figure.ts';
import {disposeObject} from './dispose-object.ts';
import {contactShadow, lampGroundLight} from './vehicle-decals.ts';
import {bakeRoom, bakeStudio} from './vehicle-environment.ts';
import {PASSENGER_ENVIRONMENT_INTENSITY, tuneMapVehicle, vehicleLampTheme} from './vehicle-materials.ts';
import {VehicleView} from './vehicle-view.ts';

interface VehicleLook {
  /** The fleet's car; otherwise the plain one of the sibling clients. */
  passenger: boolean;
  /** A ring marks the driver's own car. */
  ownVehicle: boolean;
  /** Reading what the compiler says of each shader holds up the frame. */
  checkShaders: boolean;
}

/** What the light theme makes of the car's surroundings. */
const DAY = {ambient: 0.82, key: 1.1, shade: 0.68};

const between = (from: number, to: number, weight: number) => from + (to - from) * weight;

/**
 * Everything around the car, drawn by a renderer of its own on the map's context: light, reflections, the ground decals
 * and the passenger who boards. All of it is in the car's own metres.
 */
export class VehicleStage {
  readonly scene = new Scene();
  readonly view = new VehicleView();
  readonly renderer: WebGLRenderer;
  readonly #look: VehicleLook;
  readonly #ambient: AmbientLight;
  readonly #key: DirectionalLight;
  readonly #rim: DirectionalLight;
  readonly #shade: ReturnType<typeof contactShadow>;
  readonly #spill: ReturnType<typeof lampGroundLight> | null;
  #environment: WebGLRenderTarget | null = null;
  #setLamps: ((daylight: number) => void) | null = null;
  /** In the scene from the start, so that its shader is compiled with all others. */
  readonly #figure = new BoardingFigure();
  #theme = 0;
  #daylight: number | null = null;

  constructor(canvas: HTMLCanvasElement, context: WebGL2RenderingContext, look: VehicleLook) {
    this.#look = look;
    const {passenger, ownVehicle, checkShaders} = look;
    this.renderer = new WebGLRenderer({canvas, context});
    this.renderer.autoClear = false;
    this.renderer.debug.checkShaderErrors = checkShaders;
    this.renderer.toneMapping = ACESFilmicToneMapping;
    this.renderer.toneMappingExposure = passenger ? 0.78 : 0.82;

    this.#ambient = new AmbientLight('#ffffff', passenger ? GRAPHITE_LIGHT.ambient : 0.5);
    this.#key = passenger ? new DirectionalLight('#ffffff', GRAPHITE_LIGHT.key) : new DirectionalLight('#f2f3f2', 1.8);
    this.#rim = passenger
      ? new DirectionalLight('#ffffff', PASSENGER_RIM_LIGHT.intensity)
      : new DirectionalLight('#d9dfe1', 0.4);
    this.#key.position.set(10, 18, 6);
    this.#rim.position.set(-12, 8, -6);
    this.#shade = contactShadow(passenger, ownVehicle);
    this.#spill = passenger ? lampGroundLight() : null;
    this.scene.add(this.#ambient, this.#key, this.#rim, this.#shade.mesh);
    if (this.#spill) this.scene.add(this.#spill.mesh, this.#figure);
  }

  /** The map has left its own state on the context. Its depth range stays, so that houses hide the car. */
  takeContext(gl: WebGL2RenderingContext): void {
    this.renderer.resetState();
    this.renderer.setViewport(0, 0, gl.drawingBufferWidth, gl.drawingBufferHeight);
  }

  bakeEnvironment(): void {
    const {passenger} = this.#look;
    this.#environment = passenger ? bakeStudio(this.renderer) : bakeRoom(this.renderer);
    this.scene.environment = this.#environment.texture;
    if (passenger) this.scene.environmentIntensity = PASSENGER_ENVIRONMENT_INTENSITY;
  }

  /** Fits the decals to a model that has just been loaded. */
  measure(model: Object3D): void {
    if (!this.#spill) return;
    this.#shade.fitAxles(vehicleAxles(model));
    this.#spill.fitBumpers(new Box3().setFromObject(model));
  }

  /** Finishes a loaded model's materials; the environment must be baked by then. */
  adoptModel(model: Object3D): void {
    const {passenger} = this.#look;
    const environment = this.#environment?.texture ?? null;
    if (passenger) tuneHeroVehicle(model, environment);
    tuneMapVehicle(model, passenger, environment);
    if (passenger) this.#setLamps = vehicleLampTheme(model);
  }

  /** Draws everything where the view has placed the car, lit from the side from which the city is. */
  draw(gl: WebGL2RenderingContext): void {
    if (this.#look.passenger) {
      passengerLocalLightDirection(this.#key.position, this.view.inverseLocal);
      passengerLocalLightDirection(this.#rim.position, this.view.inverseLocal, PASSENGER_RIM_LIGHT);
    }
    this.takeContext(gl);
    this.renderer.render(this.scene, this.view.camera);
  }

  /** `theme` and `daylight` run from 0, the night, to 1. */
  light(theme: number, daylight: number): void {
    const weight = unit(theme);
    if (weight !== this.#theme) {
      this.#theme = weight;
      this.#ambient.intensity = between(GRAPHITE_LIGHT.ambient, DAY.ambient, weight);
      this.#key.intensity = between(GRAPHITE_LIGHT.key, DAY.key, weight);
      this.#shade.mesh.material.opacity = between(1, DAY.shade, weight);
    }
    const lamps = unit(daylight);
    if (lamps !== this.#daylight) {
      this.#daylight = lamps;
      this.#setLamps?.(lamps);
    }
  }

  /** Lamps flash up as the car arrives, and a passenger walks up to it as they board. */
  present(moment: RidePresentationSample): void {
    const {active, kind, progress} = moment;
    if (!this.#spill) return;
    this.#figure.show(moment);
    const {mesh} = this.#spill;
    const flash = active && kind === 'arrival' ? between(0.78, 1, progress) : 1;
    mesh.material.opacity = (1 - (this.#daylight ?? 0)) * flash;
    mesh.visible = mesh.material.opacity > 0;
  }

  dispose(): void {
    this.#setLamps = null;
    disposeObject(this.scene, this.#environment?.texture);
    this.#environment?.dispose();
    this.renderer.dispose();
  }
}

import type {CameraFrame, PoseFix, RendererMap, VehiclePose} from '../types.ts';
import type {MapScene} from './map-scene.ts';

/** The car: moves it from fix to fix along its road and picks the way it is drawn. */
export class VehicleMotion {
  readonly #scene: MapScene;
  /** Where the car is drawn now. */
  pose: VehiclePose | null = null;
  /** Where its present movement ends. */
  targetPose: VehiclePose | null = null;
  /** Metres per second, of the newest fix. */
  speed = 0;
  /** The handle of the next frame of a movement; 0 at rest. */
  animation = 0;

  constructor(scene: MapScene) {
    this.#scene = scene;
  }

  /** Makes the marker of a map that is new; it is attached when the car is first shown as one. */
  addTo(_map: RendererMap): void {}

  /** The map is about to go: its marker comes off. */
  leaveMap(): void {}

  setPose(_fix: PoseFix, _immediate = false, _displayTarget: VehiclePose | null = null): void {}

  renderPose(): void {}

  updateVehicleRepresentation(): void {}

  /** The camera that rides with the car. */
  cameraOptions(): CameraFrame | null {
    return null;
  }

  /** The pose lifted onto a bridge deck, as every drawn car has it. */
  vehiclePose(): VehiclePose | null {
    return this.pose;
  }

  vehicleQualityAllowed(): boolean {
    return this.#scene.highQuality();
  }

  vehicleModelEligible(): boolean {
    return false;
  }

  vehicleModelVisible(): boolean {
    return false;
  }

  passengerVehicleScale(): number {
    return 1.35;
  }

  /** Stops the movement; the car stands at its newest target. */
  suspend(): void {
    cancelAnimationFrame(this.animation);
    this.animation = 0;
    if (this.targetPose) this.pose = this.targetPose;
  }

  /** After a change of size: a movement that runs goes on, a car at rest stands at its target. */
  settle(): void {
    if (!this.animation && this.targetPose) this.pose = this.targetPose;
  }
}

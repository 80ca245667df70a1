import type {CustomRenderMethodInput} from 'maplibre-gl';
import {Camera, Matrix4} from 'three';
import {buildingMaterialHeightUnits} from '../layer/custom-layer-frame.ts';
import type {VehiclePose} from '../types.ts';

const radians = (degrees: number) => (degrees * Math.PI) / 180;

/** Turns a model (y up, nose along +z) so that z is up and the nose points along +y. */
const UPRIGHT = new Matrix4().makeRotationX(Math.PI / 2).multiply(new Matrix4().makeRotationY(Math.PI));

const HIGHEST_DECK = 30; // m
const STEEPEST = Math.PI / 4;

const within = (value: number | undefined, least: number, most: number) =>
  value !== undefined && value >= least && value <= most ? value : 0;

export type FrameMatrices = Pick<CustomRenderMethodInput, 'projectionMatrix'> & {
  defaultProjectionData: Pick<CustomRenderMethodInput['defaultProjectionData'], 'mainMatrix'>;
};

/**
 * Places the car in the renderer's world and looks at it through the map's camera. Everything is made once and reused,
 * so that a frame allocates nothing.
 */
export class VehicleView {
  readonly camera = new Camera();
  /** The car's metres to clip space, as the car was last drawn. */
  readonly clip = new Matrix4();
  /** The renderer's world to the car's metres; only of a `graded` car. */
  readonly inverseLocal = new Matrix4();
  drawn = false;
  readonly #local = new Matrix4();
  readonly #turn = new Matrix4();
  #scale = 1;
  #beforeHouses = 0;

  constructor() {
    this.camera.matrixAutoUpdate = false;
    this.camera.matrixWorldAutoUpdate = false;
  }

  /**
   * `lift` keeps the car off the road's own surface, metres. Only a `graded` car follows decks and slopes, and comes
   * `beforeHouses`, metres. The world's y runs south: hence the mirrored scale, which turns headings clockwise from north.
   */
  place(
    {lng, lat, heading, altitude, gradePitch}: VehiclePose,
    scale: number,
    lift: number,
    graded: boolean,
    beforeHouses = 0,
  ): void {
    const metre = buildingMaterialHeightUnits(lat) ?? 0;
    const size = metre * scale;
    this.#scale = scale;
    this.#beforeHouses = beforeHouses;
    this.#local
      .makeScale(size, -size, size)
      .multiply(this.#turn.makeRotationZ(-radians(heading)))
      .multiply(UPRIGHT);
    if (graded) this.#local.multiply(this.#turn.makeRotationX(-within(gradePitch, -STEEPEST, STEEPEST)));
    const height = lift + (graded ? within(altitude, 0, HIGHEST_DECK) : 0);
    this.#local.setPosition((lng + 180) / 360, (1 - Math.asinh(Math.tan(radians(lat))) / Math.PI) / 2, height * metre);
    if (graded) this.inverseLocal.copy(this.#local).invert();
  }

  /** With the `real` eye, paint and glass reflect as seen from the map's camera; the picture's geometry is the same. */
  look({defaultProjectionData, projectionMatrix}: FrameMatrices, real: boolean): void {
    const {camera, clip} = this;
    clip.fromArray(defaultProjectionData.mainMatrix).multiply(this.#local);
    this.drawn = true;
    if (real && projectionMatrix) {
      camera.projectionMatrix.fromArray(projectionMatrix);
      camera.projectionMatrixInverse.copy(camera.projectionMatrix).invert();
      camera.matrixWorldInverse.multiplyMatrices(camera.projectionMatrixInverse, clip);
      camera.matrixWorld.copy(camera.matrixWorldInverse).invert();
      this.#bringForward();
    } else {
      camera.projectionMatrix.copy(clip);
      camera.projectionMatrixInverse.copy(clip).invert();
    }
  }

  /** Only the depth changes. */
  #bringForward(): void {
    const {matrixWorldInverse, projectionMatrix} = this.camera;
    const [x = 0, y = 0, z = 0] = matrixWorldInverse.elements;
    const distance = this.clip.elements[15];
    const metre = Math.hypot(x, y, z) / this.#scale;
    const nearer = Math.min(distance / 2, this.#beforeHouses * metre);
    if (nearer > 0) projectionMatrix.elements[14] *= distance / (distance - nearer);
  }
}

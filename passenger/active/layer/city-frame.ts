import type {CustomRenderMethodInput} from 'maplibre-gl';
import {CLEAR_DEPTH_VIEW, cityDepthView} from '../buildings/city-depth.ts';
import {
  buildingMaterialEyePosition,
  buildingMaterialHeightUnits,
  buildingMaterialViewMatrix,
} from './custom-layer-frame.ts';

/** How local metres lie in the renderer's present frame. A layer keeps one, which is written anew on each frame. */
export class CityFrame {
  /** Local metres to clip space. */
  readonly matrix = new Float32Array(16);
  /** The same with all its digits. */
  readonly clip = new Float64Array(16);
  /** Of the camera, in local metres. */
  readonly eye = new Float32Array(3);
  /** How surfaces pale with their distance. */
  depthView: Float32Array = CLEAR_DEPTH_VIEW;
  readonly #view = new Float64Array(16);
  readonly #camera = new Float64Array(16);
  readonly #depthView = new Float32Array(4);

  /** False where nothing can be drawn. `latitude` is that of the map's centre. */
  place({defaultProjectionData}: CustomRenderMethodInput, latitude: number): boolean {
    const heightUnits = buildingMaterialHeightUnits(latitude);
    return buildingMaterialViewMatrix(defaultProjectionData.mainMatrix, this.matrix, this.clip, heightUnits) !== null;
  }

  /** Where the camera stands in a placed frame, for what is lit. False where that can't be told. */
  look({projectionMatrix}: CustomRenderMethodInput): boolean {
    if (!buildingMaterialEyePosition(projectionMatrix, this.clip, this.eye, this.#view, this.#camera)) return false;
    this.depthView = cityDepthView(this.#camera, this.eye, this.#depthView) ?? CLEAR_DEPTH_VIEW;
    return true;
  }
}

// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import type {CustomRenderMethodInput} from 'maplibre-gl';
import {AmbientLight, Camera, DirectionalLight, Matrix4, Scene, SRGBColorSpace, WebGLRenderer} from 'three';
import {passengerLocalLightDirection} from '../../appearance/world-light.ts';
import {buildingMaterialHeightUnits} from '../../layer/custom-layer-frame.ts';
import {glParameter} from '../../layer/followed-state.ts';
import {mercator} from '../../layer/local-metre-frame.ts';
import {GRAPHITE_LIGHT} from '../../style/graphite-materials.ts';
import type {LatLng, LngLat, RendererMap} from '../../types.ts';

/**
 * Volumes that stand on the map, drawn by the 3D library on the map's own context. Their metres run east, up and south
 * from the place that was last the middle of the view.
 */
export class VolumeStage {
  readonly scene = new Scene();
  readonly ambient = new AmbientLight('#ffffff', GRAPHITE_LIGHT.ambient);
  readonly key = new DirectionalLight('#ffffff', GRAPHITE_LIGHT.key);
  readonly #renderer: WebGLRenderer;
  readonly #camera = new Camera();
  readonly #placement = new Matrix4();
  readonly #inverse = new Matrix4();
  #origin: readonly [x: number, y: number] = [0, 0];
  /** Of the Mercator world in a metre there. */
  #units = 0;

  constructor(map: RendererMap, gl: WebGL2RenderingContext) {
    this.#renderer = new WebGLRenderer({canvas: map.getCanvas(), context: gl, antialias: false});
    this.#renderer.autoClear = false;
    this.#renderer.outputColorSpace = SRGBColorSpace;
    this.#camera.matrixAutoUpdate = false;
    this.#camera.matrixWorldAutoUpdate = false;
    this.scene.add(this.ambient, this.key);
  }

  moveTo({lng, lat}: LatLng): void {
    this.#origin = mercator([lng, lat]);
    this.#units = buildingMaterialHeightUnits(lat) ?? 0;
    const units = this.#units;
    const [x, y] = this.#origin;
    this.#placement.set(units, 0, 0, x, 0, 0, units, y, 0, units, 0, 0, 0, 0, 0, 1);
    this.#inverse.copy(this.#placement).invert();
  }

  readonly metresTo = (position: Readonly<LngLat>): [east: number, south: number] => {
    const [x, y] = mercator(position);
    return [(x - this.#origin[0]) / this.#units, (y - this.#origin[1]) / this.#units];
  };

  draw(gl: WebGL2RenderingContext, {defaultProjectionData}: CustomRenderMethodInput, light = GRAPHITE_LIGHT): void {
    if (!this.#units) return;
    passengerLocalLightDirection(this.key.position, this.#inverse, light);
    const {projectionMatrix, projectionMatrixInverse} = this.#camera;
    projectionMatrix.fromArray(defaultProjectionData.mainMatrix).multiply(this.#placement);
    projectionMatrixInverse.copy(projectionMatrix).invert();

    const [near = 0, far = 1] = (glParameter(gl, gl.DEPTH_RANGE) ?? []) as Iterable<number>;
    this.#renderer.resetState();
    gl.depthRange(near, far); // houses and the car share it
    this.#renderer.setViewport(0, 0, gl.drawingBufferWidth, gl.drawingBufferHeight);
    this.#renderer.render(this.scene, this.#camera);
  }

  dispose(): void {
    this.scene.clear();
    this.#renderer.dispose();
  }
}

// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import type {CustomLayerInterface, Map as RendererMap} from 'maplibre-gl';
import {AmbientLight, DirectionalLight, type Object3D, Scene, WebGLRenderer} from 'three';
import {GLTFLoader} from 'three/examples/jsm/loaders/GLTFLoader.js';
import {page} from '../../shared/page-scope.ts';
import type {VehiclePose} from '../active/types.ts';
import {disposeObject} from '../active/vehicle/dispose-object.ts';
import {VehicleView} from '../active/vehicle/vehicle-view.ts';

const MODEL = '/models/vehicle.glb';
const SCALE = 3;
const LIFT = 0.15; // metres above the ground

function lit(): Scene {
  const scene = new Scene();
  const key = new DirectionalLight(0xe1ebff, 4);
  const rim = new DirectionalLight(0x779ec4, 2);
  key.position.set(10, 18, 6);
  rim.position.set(-12, 8, -6);
  return scene.add(new AmbientLight(0xffffff, 2.5), key, rim);
}

/** The car as a model, drawn into the map's own frame. `getPose` answers null to draw nothing. */
export function carLayer(
  getPose: () => VehiclePose | null,
  onReady: () => void,
  onFailure: (failure: unknown) => void,
): CustomLayerInterface {
  const scene = lit();
  const view = new VehicleView();
  // Null before the layer is added and after it is removed; `load` compares it to learn whether
  // its layer is still there.
  let renderer: WebGLRenderer | null = null;

  async function load(owner: WebGLRenderer): Promise<void> {
    let model: Object3D | undefined;
    try {
      ({scene: model} = await new GLTFLoader().loadAsync(page.ostrelAssetUrl?.(MODEL) ?? MODEL));
    } catch (failure) {
      // Once the layer is gone, nobody is told that its model failed.
      if (renderer === owner) onFailure(failure);
      return;
    }
    // The layer was removed during loading. The model never joined the scene that `onRemove`
    // disposes of, so it has to be freed here.
    if (renderer !== owner) return disposeObject(model);
    scene.add(model);
    onReady();
  }

  return {
    id: 'vehicle-3d',
    type: 'custom',
    renderingMode: '3d',
    onAdd(map: RendererMap, gl) {
      try {
        renderer = new WebGLRenderer({canvas: map.getCanvas(), context: gl as WebGL2RenderingContext, antialias: true});
        // The canvas already holds the map's picture for this frame, and clearing it would wipe
        // the map away.
        renderer.autoClear = false;
        void load(renderer);
      } catch (failure) {
        onFailure(failure);
      }
    },
    render(gl, frame) {
      const pose = getPose();
      // Covers a renderer that could not be made as well as a car without a pose.
      if (!renderer || !pose) return;
      view.place(pose, SCALE, LIFT, false);
      view.look(frame, false);
      // Map and renderer share one WebGL context. The map changes its state between frames, so
      // what three.js remembers of it must be dropped before drawing.
      renderer.resetState();
      renderer.setViewport(0, 0, gl.drawingBufferWidth, gl.drawingBufferHeight);
      renderer.render(scene, view.camera);
    },
    onRemove() {
      disposeObject(scene);
      renderer?.dispose();
      renderer = null;
    },
  };
}

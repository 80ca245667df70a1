import {type Object3D, Texture} from 'three';
import {disposeObject} from './dispose-object.ts';
import {materialsOf} from './vehicle-materials.ts';
import type {VehicleStage} from './vehicle-stage.ts';

const UPLOAD_MS = 8; // of one frame

type Step = 'bake' | 'model' | 'compile' | 'waiting' | 'upload';

/**
 * Brings the car up inside the map's own frames, a step in each, so that none of them is held up for long. The model's
 * file loads meanwhile; its arrival goes on with what waits for it.
 */
export class VehicleSetup {
  /** Null once the car is ready, or its layer gone. */
  step: Step | null = 'bake';
  readonly #stage: VehicleStage;
  readonly #repaint: () => void;
  #loaded: Object3D | null = null;
  #model: Object3D | null = null;
  #textures: Texture[] = [];

  constructor(stage: VehicleStage, repaint: () => void) {
    this.#stage = stage;
    this.#repaint = repaint;
  }

  take(model: Object3D): void {
    this.#loaded = model;
    this.#repaint();
  }

  /** Does one step and answers the model once it can be drawn. */
  advance(): Object3D | null {
    const {scene, renderer, view} = this.#stage;
    switch (this.step) {
      case 'bake':
        this.#stage.bakeEnvironment();
        this.step = 'model';
        break;
      case 'model':
        if (!this.#loaded) return null; // its arrival asks for the next frame
        this.#model = this.#loaded;
        this.#loaded = null;
        this.#stage.adoptModel(this.#model);
        this.step = 'compile';
        break;
      case 'compile': {
        if (this.#model) scene.add(this.#model);
        this.#textures = picturesOf(scene);
        if (!renderer.extensions.has('KHR_parallel_shader_compile')) {
          renderer.compile(scene, view.camera);
          this.step = 'upload';
          break;
        }
        this.step = 'waiting';
        const next = () => {
          if (this.step !== 'waiting') return;
          this.step = 'upload';
          this.#repaint();
        };
        renderer.compileAsync(scene, view.camera).then(next, next);
        return null;
      }
      case 'upload': {
        const start = performance.now();
        while (this.#textures.length > 0 && performance.now() - start <= UPLOAD_MS) {
          const texture = this.#textures.pop();
          if (texture) renderer.initTexture(texture);
        }
        if (this.#textures.length > 0) break;
        this.step = null;
        return this.#model;
      }
      default:
        return null;
    }
    this.#repaint();
    return null;
  }

  /** What is in the scene goes with it. */
  dispose(): void {
    this.step = null;
    if (this.#loaded) disposeObject(this.#loaded);
    this.#loaded = null;
  }
}

/** Textures that are still to be sent to the graphics card. */
function picturesOf(scene: Object3D): Texture[] {
  const values = [...materialsOf(scene)].flatMap(material => Object.values(material));
  const textures = values.filter(value => value instanceof Texture && !value.isRenderTargetTexture && value.image);
  return [...new Set(textures)];
}

import {PMREMGenerator, type Scene, type WebGLRenderer, type WebGLRenderTarget} from 'three';
import {RoomEnvironment} from 'three/examples/jsm/environments/RoomEnvironment.js';
import {makeHeroStudioRig, STUDIO_BLUR} from '../../hero-lighting/studio-rig.ts';

/**
 * The library bakes no environment below 256 pixels a side, which is fifty million texture reads at once. A car as small
 * as the map's shows no difference from a quarter of that, for an eighth of the work. Should the library stop asking this
 * method, its usual size comes back.
 */
class SmallGenerator extends PMREMGenerator {
  _cubeSize = 0;
  _setSize(): void {
    this._cubeSize = 64;
  }
}

function bake(renderer: WebGLRenderer, surroundings: Scene & {dispose(): void}, blur: number): WebGLRenderTarget {
  const generator = new SmallGenerator(renderer);
  try {
    return generator.fromScene(surroundings, blur);
  } finally {
    generator.dispose();
    surroundings.dispose();
  }
}

export const bakeStudio = (renderer: WebGLRenderer) => bake(renderer, makeHeroStudioRig(), STUDIO_BLUR);
export const bakeRoom = (renderer: WebGLRenderer) => bake(renderer, new RoomEnvironment(), 0.05);

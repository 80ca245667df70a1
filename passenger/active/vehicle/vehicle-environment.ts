import {PMREMGenerator, type Scene, type WebGLRenderer, type WebGLRenderTarget} from 'three';
import {RoomEnvironment} from 'three/examples/jsm/environments/RoomEnvironment.js';
import {makeHeroStudioRig, STUDIO_BLUR} from '../../hero-lighting/studio-rig.ts';

/**
 * The library bakes no environment below 256 pixels a side, which is fifty million texture reads at once. A car as small
 * as the map's shows no difference from a quarter of that, for an eighth of the work. Should the library stop asking this
 * method, its usual size comes back.
 */
class SmallGenerator extends PMREMGenerator {
  readonly #side: number;
  _cubeSize = 0;

  constructor(renderer: WebGLRenderer, side: number) {
    super(renderer);
    this.#side = side;
  }

  _setSize(): void {
    this._cubeSize = this.#side;
  }
}

type Surroundings = Scene & {dispose(): void};

function bake(renderer: WebGLRenderer, surroundings: Surroundings, blur: number, side = 64): WebGLRenderTarget {
  const generator = new SmallGenerator(renderer, side);
  try {
    return generator.fromScene(surroundings, blur);
  } finally {
    generator.dispose();
    surroundings.dispose();
  }
}

/** `side` in pixels, a power of two; a car that fills the screen shows edges of light that 64 would blur. */
export const bakeStudio = (renderer: WebGLRenderer, side?: number) =>
  bake(renderer, makeHeroStudioRig(), STUDIO_BLUR, side);
export const bakeRoom = (renderer: WebGLRenderer) => bake(renderer, new RoomEnvironment(), 0.05);

import {glParameter} from '../layer/followed-state.ts';
import type {RendererMap} from '../types.ts';

/** The renderer's depth range where no volume has been drawn before a layer, which may then use the depth above. */
export class FreeDepth {
  readonly #layer: string;
  /** The depth depends on the order of the layers alone. */
  #order = '';
  #range: ArrayLike<number> | null = null;

  constructor(layer: string) {
    this.#layer = layer;
  }

  of(map: RendererMap, gl: WebGL2RenderingContext): ArrayLike<number> | null {
    const ids = map.getLayersOrder?.() ?? [];
    const order = ids.join();
    if (order !== this.#order || !order) {
      const before = ids.slice(0, Math.max(0, ids.indexOf(this.#layer)));
      this.#order = order;
      this.#range = before.some(id => isVolume(map, id))
        ? null
        : (glParameter(gl, gl.DEPTH_RANGE) as ArrayLike<number>);
    }
    return this.#range;
  }
}

function isVolume(map: RendererMap, id: string): boolean {
  const layer = map.getLayer(id) as {type?: string; implementation?: {renderingMode?: string}} | undefined;
  return layer?.type === 'fill-extrusion' || (layer?.type === 'custom' && layer.implementation?.renderingMode === '3d');
}

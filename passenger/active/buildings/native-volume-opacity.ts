import type {RendererMap} from '../types.ts';
import {BUILDING_VOLUME_LAYERS} from './building-source-admission.ts';

const OPACITY = 'fill-extrusion-opacity';

interface Known {
  /** What the style gave it. */
  opacity: number;
  isHeld: boolean;
}

/**
 * The renderer's own volumes stay beneath the coat, whose depth they give. While the coat is drawn they are held solid;
 * the picture goes back to them as the style wants it, without a transition that would show.
 */
export class NativeVolumeOpacity {
  readonly #map: RendererMap;
  readonly #known = new Map<string, Known>();

  constructor(map: RendererMap) {
    this.#map = map;
  }

  hold(isHeld: boolean): void {
    for (const id of BUILDING_VOLUME_LAYERS) {
      if (!this.#map.getLayer(id)) continue;
      let known = this.#known.get(id);
      if (!known) {
        known = {opacity: (this.#map.getPaintProperty(id, OPACITY) as number | undefined) ?? 1, isHeld: false};
        this.#known.set(id, known);
      }
      if (known.isHeld === isHeld) continue;
      known.isHeld = isHeld;
      this.#map.setPaintProperty(id, `${OPACITY}-transition`, {duration: 0, delay: 0});
      this.#map.setPaintProperty(id, OPACITY, isHeld ? 1 : known.opacity);
    }
  }
}

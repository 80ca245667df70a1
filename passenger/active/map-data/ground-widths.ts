import type {MapSourceDataEvent} from 'maplibre-gl';
import type {RendererMap} from '../types.ts';

/** The renderer's own record of a width that differs from feature to feature. */
interface WidthBinder {
  uniformNames: readonly string[];
  /** Of the tile: the widths are worked out for this zoom and the next. */
  zoom: number;
  expression: {
    interpolationType: {name: string; base?: number} | null;
    interpolationFactor(zoom: number, from: number, to: number): number;
  };
  setUniform(uniform: {set(share: number): void}, frame: {zoom: number}): void;
}

const corrected = new WeakSet<object>();

/**
 * Streets are as wide as on the ground, so they double with each zoom level. The renderer works that out for a tile's own
 * zoom and the next and then holds still: until the tile is read again, a camera that comes closer would see threads.
 * Here the same curve goes on for as long as the tile is shown.
 */
export function keepGroundWidths(map: RendererMap): void {
  const look = ({tile}: MapSourceDataEvent) => {
    const sets = tile?.buckets?.['roads']?.programConfigurations?.programConfigurations;
    const binder: WidthBinder | undefined = sets?.['roads']?.binders['line-width'];
    if (!binder) return;
    map.off('sourcedata', look);
    goOn(Object.getPrototypeOf(binder));
  };
  map.on('sourcedata', look);
}

/** All binders of the page share their ways, so this is done once. */
function goOn(binders: WidthBinder): void {
  if (corrected.has(binders) || typeof binders.setUniform !== 'function') return;
  corrected.add(binders);
  const {setUniform} = binders;
  binders.setUniform = function (this: WidthBinder, uniform, frame) {
    const {interpolationType: curve} = this.expression;
    const onGround = this.uniformNames[0] === 'u_width_t' && curve?.name === 'exponential' && curve.base === 2;
    if (onGround) uniform.set(this.expression.interpolationFactor(frame.zoom, this.zoom, this.zoom + 1));
    else setUniform.call(this, uniform, frame);
  };
}

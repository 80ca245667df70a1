import {AttributionControl, type IControl} from 'maplibre-gl';
import {type MapCreditLine, mapCreditLine} from '../map-data/map-credits.ts';
import type {FlatMap, RendererMap} from '../types.ts';

/**
 * The renderer goes on collecting the credits of the sources that it draws, in a control that is never on the page; the
 * compact line shows them.
 */
export function journeyAttributionControl(): IControl {
  const native = new AttributionControl({compact: false});
  let credits: MapCreditLine | null = null;
  return {
    onAdd(map: RendererMap) {
      const element = native.onAdd(map);
      const inner = element.querySelector<HTMLElement>('.maplibregl-ctrl-attrib-inner') ?? element;
      credits = mapCreditLine(inner, map.getContainer());
      return credits.line;
    },
    onRemove() {
      credits?.destroy();
      credits = null;
      native.onRemove();
    },
  };
}

export function compactFlatMapCredits(flatMap: FlatMap): void {
  const native = flatMap.attributionControl?.getContainer();
  if (!native) return;
  const {line, destroy} = mapCreditLine(native, flatMap.getContainer());
  const fold = native.closest('.mobile-map-credits');
  (fold ?? native).after(line);
  if (fold) fold.remove();
  else native.hidden = true;
  flatMap.once('unload', destroy);
}

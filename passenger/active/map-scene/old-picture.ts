import type {LngLat, RendererMap} from '../types.ts';
import {mapMotion} from './motion.ts';

const LONGEST_MS = 2000; // a tile that never comes must not keep the old picture
const FADE_MS = 360;

/**
 * A picture of the map as it was, over the map as it becomes. Another light reaches the renderer's layers one by one, as
 * their tiles are read again; behind the picture nobody sees that, and the city changes as one.
 */
export class OldPicture {
  #remove: (() => void) | null = null;

  /**
   * Lays the picture over the map, where it fades once the map is whole. A camera that moves would soon look past its
   * edges, so then it fades at once, and stays on its ground meanwhile.
   */
  lay(map: RendererMap): void {
    this.remove();
    const canvas = map.getCanvas();
    const picture = document.createElement('canvas');
    Object.assign(picture, {width: canvas.width, height: canvas.height});
    const context = picture.getContext('2d');
    if (!context) return;
    map.redraw(); // what the canvas shows can be copied only before the browser takes it
    context.drawImage(canvas, 0, 0);
    const {clientWidth: width, clientHeight: height} = canvas;
    picture.style.cssText = `position: absolute; inset: 0 auto auto 0; width: ${width}px; height: ${height}px;
      transform-origin: 0 0; pointer-events: none`;
    canvas.after(picture);

    const corners = [
      [0, 0],
      [width, 0],
      [width, height],
      [0, height],
    ] as const;
    const ground = corners.map(([x, y]) => map.unproject([x, y]).toArray() as LngLat);
    const stay = () => {
      if (!fading) fade();
      const transform = onto(
        width,
        height,
        ground.map(place => map.project(place)),
      );
      if (transform) picture.style.transform = transform;
      else this.remove();
    };
    const look = () => {
      if (map.areTilesLoaded()) fade();
    };
    let fading: Animation | null = null;
    const fade = () => {
      map.off('render', look);
      clearTimeout(deadline);
      fading = picture.animate({opacity: [1, 0]}, {duration: mapMotion().reduced ? 0 : FADE_MS, fill: 'forwards'});
      fading.onfinish = remove;
    };
    const remove = () => {
      map.off('render', look);
      map.off('move', stay);
      map.off('remove', remove);
      clearTimeout(deadline);
      picture.remove();
      if (this.#remove === remove) this.#remove = null;
    };
    const deadline = setTimeout(fade, LONGEST_MS);
    map.on('render', look);
    map.on('move', stay);
    map.on('remove', remove);
    this.#remove = remove;
  }

  remove(): void {
    this.#remove?.();
  }
}

/** The style that puts the corners of a box, clockwise from its top left, on these points; null behind the camera. */
export function onto(width: number, height: number, points: {x: number; y: number}[]): string | null {
  const [a, b, c, d] = points;
  if (!a || !b || !c || !d) return null;
  const [x1, x2, x3] = [b.x - c.x, d.x - c.x, a.x - b.x + c.x - d.x];
  const [y1, y2, y3] = [b.y - c.y, d.y - c.y, a.y - b.y + c.y - d.y];
  const area = x1 * y2 - x2 * y1;
  const g = (x3 * y2 - x2 * y3) / area;
  const h = (x1 * y3 - x3 * y1) / area;
  if (!(1 + g > 0 && 1 + h > 0 && 1 + g + h > 0)) return null;
  const across = [b.x - a.x + g * b.x, b.y - a.y + g * b.y, 0, g].map(value => value / width);
  const down = [d.x - a.x + h * d.x, d.y - a.y + h * d.y, 0, h].map(value => value / height);
  return `matrix3d(${[...across, ...down, 0, 0, 1, 0, a.x, a.y, 0, 1].join()})`;
}

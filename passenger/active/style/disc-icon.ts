import type {Map as RendererMap} from 'maplibre-gl';

/** The renderer's map as far as icons are added to it. */
export type IconMap = Pick<RendererMap, 'hasImage' | 'addImage'>;

interface DiscIcon {
  height: number; // pixels; the width is 40
  radius: number;
  fill: string;
  rim: [color: string, width: number];
  /** The pictogram, in a box of 20 × 20. */
  path: string;
  line: number;
  /** Draws what lies beneath the disc. */
  beneath?: (context: CanvasRenderingContext2D) => void;
}

const WIDTH = 40;
const SCALE = 2;

/** A white pictogram on a coloured disc. Without a drawing context nothing is added, and the name stands alone. */
export function addDiscIcon(
  map: IconMap,
  id: string,
  {height, radius, fill, rim, path, line, beneath}: DiscIcon,
): void {
  const canvas = document.createElement('canvas');
  canvas.width = WIDTH;
  canvas.height = height;
  const context = canvas.getContext('2d', {willReadFrequently: true}); // read right back
  if (!context) return;

  context.scale(SCALE, SCALE);
  beneath?.(context);
  context.beginPath();
  context.arc(10, 10, radius, 0, Math.PI * 2);
  context.fillStyle = fill;
  context.fill();
  [context.strokeStyle, context.lineWidth] = rim;
  context.stroke();
  context.strokeStyle = '#fff';
  context.lineWidth = line;
  context.lineCap = 'round';
  context.lineJoin = 'round';
  context.stroke(new Path2D(path));
  map.addImage(id, context.getImageData(0, 0, WIDTH, height), {pixelRatio: SCALE});
}

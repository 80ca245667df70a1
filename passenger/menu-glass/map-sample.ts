const COARSEST = 320; // px of the sample's longer side
const FINEST = 6; // CSS px to a pixel: streets and the river stay, lettering does not
const NO_GROUND = '#242628';

/** How coarsely the city is copied for a panel of this size, and the blur that hides the pixels. */
export function sampleGrid(width: number, height: number) {
  const pitch = Math.max(FINEST, Math.max(width, height) / COARSEST);
  return {columns: Math.ceil(width / pitch), rows: Math.ceil(height / pitch), blur: (pitch / Math.SQRT2).toFixed(2)};
}

export interface Picture {
  images: readonly (HTMLCanvasElement | HTMLImageElement)[];
  /** The map's own box, in which the images lie. */
  viewport: HTMLElement;
  /** Colours that the map gives its images by style; a copy does not carry them. */
  grading?: string;
}

/** The box as it is laid out, whatever scales or moves it on the screen. */
function layoutBox(element: HTMLElement) {
  let [left, top] = [0, 0];
  for (let at: Element | null = element; at instanceof HTMLElement; at = at.offsetParent) {
    left += at.offsetLeft;
    top += at.offsetTop;
  }
  return {left, top, width: element.offsetWidth, height: element.offsetHeight};
}

/**
 * Copies what a map shows behind the panel into a small canvas, where it would lie if nothing were scaled. False when
 * there was nothing to copy.
 */
export function drawSample(canvas: HTMLCanvasElement, panel: HTMLElement, ground: string, picture: Picture): boolean {
  const lens = layoutBox(panel);
  const {columns, rows} = sampleGrid(lens.width, lens.height);
  // an assignment clears the bitmap and makes it anew
  if (canvas.width !== columns) canvas.width = columns;
  if (canvas.height !== rows) canvas.height = rows;
  const context = canvas.getContext('2d');
  if (!context) return false;

  context.setTransform(1, 0, 0, 1, 0, 0);
  context.fillStyle = ground || NO_GROUND;
  context.fillRect(0, 0, columns, rows);
  context.scale(columns / lens.width, rows / lens.height);
  context.imageSmoothingQuality = 'high';

  const laidOut = layoutBox(picture.viewport);
  const seen = picture.viewport.getBoundingClientRect();
  const across = seen.width ? laidOut.width / seen.width : 1;
  const down = seen.height ? laidOut.height / seen.height : 1;
  let drawn = false;
  for (const image of picture.images) {
    const box = image.getBoundingClientRect();
    const x = laidOut.left + (box.left - seen.left) * across - lens.left;
    const y = laidOut.top + (box.top - seen.top) * down - lens.top;
    const [width, height] = [box.width * across, box.height * down];
    if (!(width > 0 && height > 0) || x >= lens.width || y >= lens.height || x + width <= 0 || y + height <= 0)
      continue;
    try {
      context.drawImage(image, x, y, width, height);
      drawn = true;
    } catch {
      // a tile that the map has let go of
    }
  }
  return drawn;
}

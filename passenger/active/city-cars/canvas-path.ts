/**
 * Draws a rectangle with rounded corners into whatever path the context has open. A context with
 * `roundRect` does the work itself; otherwise the radii are spread over four corners, shrunk
 * together until they fit, and drawn clockwise from the top left as lines and quadratic curves.
 */
type Path = Pick<CanvasRenderingContext2D, 'moveTo' | 'lineTo' | 'quadraticCurveTo' | 'closePath'> &
  Partial<Pick<CanvasRenderingContext2D, 'roundRect'>>;

/** Adds a rounded rectangle to the present path, also where the canvas cannot do it itself. */
export function roundedRectPath(
  context: Path,
  x: number,
  y: number,
  width: number,
  height: number,
  radii: number | number[],
): void {
  if (context.roundRect) {
    context.roundRect(x, y, width, height, radii);
    return;
  }
  // Missing radii come from their neighbours: [8] gives 8 four times, [10, 4] gives 10, 4, 10, 4.
  const [a = 0, b = a, c = a, d = b] = [radii].flat();
  // Without the 1, a side of 0 with radii of 0 would give NaN and spoil every point.
  const share = (side: number, sum: number) => side / (sum || 1);
  const scale = Math.min(1, share(width, a + b), share(width, c + d), share(height, a + d), share(height, b + c));
  const [topLeft, topRight, bottomRight, bottomLeft] = [a, b, c, d].map(radius => radius * scale) as [
    number,
    number,
    number,
    number,
  ];
  const [right, bottom] = [x + width, y + height];

  /** Two curves of 45° each stay close to a true arc. */
  function corner(cx: number, cy: number, radius: number, quarter: number) {
    // The control point lies where the tangents at both ends of the 45° curve meet, about 0.41 of
    // the radius along.
    const reach = radius * Math.tan(Math.PI / 8);
    for (const start of [quarter, quarter + 0.5]) {
      const from = (start * Math.PI) / 2;
      const to = from + Math.PI / 4;
      context.quadraticCurveTo(
        cx + radius * Math.cos(from) - reach * Math.sin(from),
        cy + radius * Math.sin(from) + reach * Math.cos(from),
        cx + radius * Math.cos(to),
        cy + radius * Math.sin(to),
      );
    }
  }

  context.moveTo(x + topLeft, y);
  context.lineTo(right - topRight, y);
  // Quarters count from the right, clockwise as y runs down: -1 starts at the top.
  corner(right - topRight, y + topRight, topRight, -1);
  context.lineTo(right, bottom - bottomRight);
  corner(right - bottomRight, bottom - bottomRight, bottomRight, 0);
  context.lineTo(x + bottomLeft, bottom);
  corner(x + bottomLeft, bottom - bottomLeft, bottomLeft, 1);
  context.lineTo(x, y + topLeft);
  corner(x + topLeft, y + topLeft, topLeft, 2);
  context.closePath();
}

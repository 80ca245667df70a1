/** Where the pin's foot stands on the map, and the map's own box in the window; all in pixels. */
export interface PinFrame {
  x: number;
  y: number;
  left: number;
  top: number;
  width: number;
  height: number;
}

const ROOM = {
  beside: 184, // px; on less, the pin stands above the sheet
  edge: 14, // px between its foot and the sheet, or the map's end
  head: 64, // px that the pin reaches up
  button: 18, // px below the back button
};

type Box = Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom' | 'width' | 'height'>;

/** The middle of what sheet and back button leave free of the map; null while there is no such place. */
export function pinFrame(map: Box, sheet: Box, back: Box): PinFrame | null {
  const covered = sheet.top === map.top && sheet.bottom === map.bottom;
  if (!(map.width > 0 && map.height > 0) || covered) return null;

  const leftRoom = sheet.left - map.left;
  const rightRoom = map.right - sheet.right;
  const beside = Math.max(leftRoom, rightRoom) >= ROOM.beside;
  let x = map.width / 2;
  if (beside) x = rightRoom >= leftRoom ? map.width - rightRoom / 2 : leftRoom / 2;

  const bottom = Math.min(map.bottom, beside ? map.bottom : sheet.top) - ROOM.edge;
  const top = Math.min(bottom, Math.max(map.top + ROOM.head, back.bottom + ROOM.button));
  const y = Math.max(0, (top + bottom) / 2 - map.top);
  return {x, y, left: map.left, top: map.top, width: map.width, height: map.height};
}

export function sameFrame(a: PinFrame | null, b: PinFrame | null): boolean {
  if (!a || !b) return a === b;
  const sameBox = a.left === b.left && a.top === b.top && a.width === b.width && a.height === b.height;
  return sameBox && Math.abs(a.x - b.x) < 1 && Math.abs(a.y - b.y) < 1;
}

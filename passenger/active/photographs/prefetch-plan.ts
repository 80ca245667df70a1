import {
  eastward,
  keyOf,
  type LngLatLike,
  overlaps,
  type Rectangle,
  type Survey,
  southward,
  type TileAddress,
} from './photo-areas.ts';

/** Logical pixels of a photo tile on the renderer: one pixel of the photograph covers about 1.3 of the device's. */
export function photoTileSize(ratio = 1, saveData = false): number {
  const size = 8 * Math.round(470 / Math.max(1, ratio || 1) / 8);
  return Math.min(512, Math.max(128, saveData ? 2 * size : size));
}

interface View {
  zoom: number;
  bounds: Rectangle;
  center: LngLatLike;
  /** Centre of the last plan. */
  previous?: LngLatLike | null;
  layers: readonly Survey[];
  /** From the camera's zoom to the tiles' level. */
  offset: number;
  limit?: number;
}

/** The tiles that are likely to be wanted next: ahead of the hand, then deeper, then all round. */
export function prefetchPlan({zoom, bounds, center, previous, layers, offset, limit = 24}: View): TileAddress[] {
  const deepest = Math.max(...layers.map(({maxzoom}) => maxzoom));
  const shallowest = Math.min(...layers.map(({minzoom}) => minzoom));
  const z = Math.min(Math.round(zoom + offset), deepest);
  if (z < shallowest) return [];

  const plan = new Map<string, TileAddress>();
  const add = (tile: TileAddress) => {
    const {z: level, x, y} = tile;
    const inWorld = Math.min(x, y) >= 0 && Math.max(x, y) < 2 ** level;
    const flown = layers.some(
      layer => level >= layer.minzoom && level <= layer.maxzoom && overlaps(tile, layer.bounds),
    );
    if (plan.size < limit && inWorld && flown && !plan.has(keyOf(tile))) plan.set(keyOf(tile), tile);
  };

  const [west, south, east, north] = bounds;
  const count = 2 ** z;
  const [x0, x1] = [Math.floor(eastward(west) * count), Math.floor(eastward(east) * count)];
  const [y0, y1] = [Math.floor(southward(north) * count), Math.floor(southward(south) * count)];
  const column = (x: number) => {
    for (let y = y0; y <= y1; y++) add({z, x, y});
  };
  const row = (y: number) => {
    for (let x = x0; x <= x1; x++) add({z, x, y});
  };

  if (previous) {
    const dx = (eastward(center.lng) - eastward(previous.lng)) * count;
    const dy = (southward(center.lat) - southward(previous.lat)) * count;
    for (let step = 1; step <= reach(dx); step++) column(dx > 0 ? x1 + step : x0 - step);
    for (let step = 1; step <= reach(dy); step++) row(dy > 0 ? y1 + step : y0 - step);
  }

  if (z + 1 <= deepest) {
    const most = plan.size + Math.ceil(limit / 2);
    for (const tile of middleOf(bounds, center, z + 1)) {
      if (plan.size >= most) break;
      add(tile);
    }
  }

  for (let x = x0 - 1; x <= x1 + 1; x++) {
    add({z, x, y: y0 - 1});
    add({z, x, y: y1 + 1});
  }
  for (let y = y0; y <= y1; y++) {
    add({z, x: x0 - 1, y});
    add({z, x: x1 + 1, y});
  }
  return [...plan.values()];
}

/** Rows or columns worth having for a hand that moved so many tiles. */
const reach = (tiles: number) => (Math.abs(tiles) > 1 ? 2 : Math.abs(tiles) >= 0.25 ? 1 : 0);

/** Under half the view's width and height, nearest to the centre first. */
function middleOf([west, south, east, north]: Rectangle, center: LngLatLike, z: number): TileAddress[] {
  const count = 2 ** z;
  const [x, y] = [eastward(center.lng) * count, southward(center.lat) * count];
  const across = ((eastward(east) - eastward(west)) * count) / 4;
  const down = ((southward(south) - southward(north)) * count) / 4;
  const tiles: (TileAddress & {off: number})[] = [];
  for (let row = Math.floor(y - down); row <= Math.floor(y + down); row++) {
    for (let column = Math.floor(x - across); column <= Math.floor(x + across); column++) {
      tiles.push({z, x: column, y: row, off: Math.hypot(column + 0.5 - x, row + 0.5 - y)});
    }
  }
  return tiles.sort((one, other) => one.off - other.off).map(({off: _, ...tile}) => tile);
}

import type {Position} from 'geojson';
import {fromGrid, type GridPoint, isCut, latitudeAt, type OwnerTile, ownerTile, toGrid} from './owner-tile.ts';

/** How far a building's corners are rounded, in metres, by the renderer's own volumes and by the close coat alike. */
export const PASSENGER_BUILDING_CORNER_METRES = 0.9;

/** The grid on which the renderer rounds its own volumes. */
const ROUNDED_EXTENT = 8192;
const EARTH_RADIUS = 6_371_008.8; // m, the mean one that the renderer measures with
const NEARLY_STRAIGHT = Math.cos((5 * Math.PI) / 180);
const ARC_STEP = Math.PI / 6;

interface RoundedRings {
  rings: Position[][];
  /** False where the rings came back untouched, as the renderer leaves them too. */
  rounded: boolean;
}

/**
 * The rings with their corners as the renderer rounds them for its own volumes: on the tile's integer grid, and sharp
 * where the tile cut the building. The coat lies on those volumes, so each point has to be the same.
 */
export function roundedBuildingRings(
  rings: Position[][],
  properties: Readonly<Record<string, unknown>>,
  distance = PASSENGER_BUILDING_CORNER_METRES,
): RoundedRings {
  const tile = ownerTile(properties);
  if (tile?.extent !== ROUNDED_EXTENT || !(distance > 0)) return {rings, rounded: false};

  const middle = (latitudeAt((tile.y + 0.5) / 2 ** tile.z) * Math.PI) / 180;
  const setBack = (distance / (2 * Math.PI * EARTH_RADIUS * Math.cos(middle))) * 2 ** tile.z * tile.extent;
  return {rings: rings.map(ring => roundedRing(tile, ring, setBack)), rounded: true};
}

function roundedRing(tile: OwnerTile, ring: Position[], setBack: number): Position[] {
  const points = ring.slice(0, -1).map(position => toGrid(tile, position));
  if (points.length < 3) return ring;

  const kept: GridPoint[] = [];
  for (const [i, corner] of points.entries()) {
    const before = points.at(i - 1) ?? corner;
    const after = points[(i + 1) % points.length] ?? corner;
    const stays = isCut(tile, before, corner) || isCut(tile, corner, after);
    for (const [x, y] of stays ? [corner] : fillet(before, corner, after, setBack)) {
      const point: GridPoint = [Math.round(x), Math.round(y)];
      if (!isSame(point, kept.at(-1))) kept.push(point);
    }
  }
  while (kept.length > 1 && isSame(kept[0], kept.at(-1))) kept.pop();
  if (kept.length < 3) return ring;

  const rounded = kept.map(point => fromGrid(tile, point));
  return [...rounded, ...rounded.slice(0, 1)];
}

function isSame(a: GridPoint | undefined, b: GridPoint | undefined): boolean {
  return a?.[0] === b?.[0] && a?.[1] === b?.[1];
}

/** The arc that takes the corner's place, from the edge before it to the edge after it. */
function fillet([px, py]: GridPoint, corner: GridPoint, [nx, ny]: GridPoint, setBack: number): GridPoint[] {
  const [x, y] = corner;
  const before = Math.hypot(px - x, py - y);
  const after = Math.hypot(nx - x, ny - y);
  if (before < 1e-6 || after < 1e-6) return [corner];

  const a = [(px - x) / before, (py - y) / before] as const;
  const b = [(nx - x) / after, (ny - y) / after] as const;
  const cosine = a[0] * b[0] + a[1] * b[1];
  if (Math.abs(cosine) > NEARLY_STRAIGHT) return [corner];

  const reach = Math.min(setBack, 0.2 * before, 0.2 * after); // two arcs on one edge never meet
  const half = Math.sqrt((1 + cosine) / 2);
  const bisector = Math.hypot(a[0] + b[0], a[1] + b[1]);
  const toCentre = [a[0] + b[0], a[1] + b[1]].map(value => ((value / bisector) * reach) / half);
  const [cx = 0, cy = 0] = toCentre;
  const first = [a[0] * reach - cx, a[1] * reach - cy] as const;
  const last = [b[0] * reach - cx, b[1] * reach - cy] as const;
  const sweep = Math.atan2(first[0] * last[1] - first[1] * last[0], first[0] * last[0] + first[1] * last[1]);
  const steps = Math.max(2, Math.ceil(Math.abs(sweep) / ARC_STEP - 1e-6));

  return Array.from({length: steps + 1}, (_, step): GridPoint => {
    const turn = (sweep * step) / steps;
    const [cos, sin] = [Math.cos(turn), Math.sin(turn)];
    return [x + cx + first[0] * cos - first[1] * sin, y + cy + first[0] * sin + first[1] * cos];
  });
}

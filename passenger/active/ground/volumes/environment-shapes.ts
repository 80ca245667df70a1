// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import type {EnvironmentItem} from './environment-geometry.ts';

/** What things are put together from; each pool is one draw. */
export const POOLS = ['canopy', 'trunk', 'row', 'bench', 'shaft', 'lamp', 'bollard', 'fountain', 'basin'] as const;
export type Pool = (typeof POOLS)[number];

/** Metres east, up and south. */
type Triple = readonly [x: number, y: number, z: number];

export interface Piece {
  readonly pool: Pool;
  readonly centre: Triple;
  /**
   * The factor for a unit shape, so its meaning follows the pool: full lengths for a box, radius
   * and full height for a cylinder, radii along all three axes for a ball.
   */
  readonly size: Triple;
  /** Radians about the vertical. */
  readonly turn: number;
}

const piece = (pool: Pool, centre: Triple, size: Triple, turn = 0): Piece => ({pool, centre, size, turn});

type Ground = readonly [x: number, z: number];

/** The pieces of an object whose ends lie at these places of the ground. */
export function environmentPieces(item: EnvironmentItem, [x, z]: Ground, [endX, endZ]: Ground): Piece[] {
  const {kind, height: h, crown: w} = item;
  const heading = (item.heading * Math.PI) / 180;
  const [sin, cos] = [Math.sin(heading), Math.cos(heading)];
  // A cylinder from the ground up to the full height. The width is its radius, which is why
  // callers pass half the crown.
  const upright = (pool: Pool, width: number) => piece(pool, [x, h / 2, z], [width, h, width]);

  // Each kind has its case and there is no default, so the type checker reports a new kind that is
  // left without one.
  switch (kind) {
    case 'tree': {
      // The usual tree of 5 m by 3.4 m gets a crown min(3.9, 2.788) = 2.788 m high on a trunk of
      // 2.212 m. The crown's top is at the full height.
      const crown = Math.min(0.78 * h, 0.82 * w);
      const trunk = Math.max(0.15, h - crown);
      const radius = Math.min(0.18, 0.075 * w);
      return [
        piece('trunk', [x, trunk / 2, z], [radius, trunk, radius]),
        piece('canopy', [x, h - crown / 2, z], [w / 2, crown / 2, w / 2]),
      ];
    }
    case 'tree_row':
    case 'hedge': {
      // A box whose length runs south before it is turned, hence the east share first in atan2.
      // Ends 6 m east and 8 m south apart give a length of 10 m.
      const [dx, dz] = [endX - x, endZ - z];
      // A hedge reaches down to the ground. A row of trees hangs above it: at 4 m by 3 m its crown
      // is 2.55 m deep and starts at 1.45 m.
      const depth = kind === 'hedge' ? h : Math.min(0.7 * h, 0.85 * w);
      const centre: Triple = [x + dx / 2, h - depth / 2, z + dz / 2];
      return [piece('row', centre, [w, depth, Math.hypot(dx, dz)], Math.atan2(dx, dz))];
    }
    case 'bench': {
      // The legs stand 0.36 of the width to either side, along the turned bench; the minus before
      // the sine follows from z pointing south.
      const leg = (side: number): Piece => {
        const centre: Triple = [x + side * 0.36 * w * cos, 0.25 * h, z - side * 0.36 * w * sin];
        return piece('bench', centre, [0.09, 0.5 * h, 0.34], heading);
      };
      return [
        piece('bench', [x, 0.54 * h, z], [w, 0.1, 0.48], heading),
        piece('bench', [x + 0.2 * sin, 0.82 * h, z + 0.2 * cos], [w, 0.35 * h, 0.08], heading),
        leg(1),
        leg(-1),
      ];
    }
    case 'street_lamp':
      return [upright('shaft', 0.055), piece('lamp', [x, h, z], [0.55, 0.12, 0.28], heading)];
    case 'bollard':
      return [upright('bollard', w / 2)];
    case 'drinking_water':
      return [upright('shaft', w / 2), piece('lamp', [x, 0.88 * h, z - 0.4 * w], [1.5 * w, 0.06, 0.7 * w], heading)];
    case 'rock':
      return [piece('canopy', [x, h / 2, z], [w / 2, h / 2, 0.42 * w])];
    case 'waste_basket':
    case 'planter':
    case 'fountain':
      // The inset is a thin disc whose top lies about 2 cm above the body, so the two surfaces do
      // not flicker against each other.
      return [upright('fountain', w / 2), piece('basin', [x, h + 0.012, z], [0.42 * w, 0.025, 0.42 * w])];
  }
}

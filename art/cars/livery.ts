import type {Part} from './glb.ts';
import {text} from './lettering.ts';
import {join, lifted, type Mesh, refined, simplified, split} from './mesh.ts';
import {GAP, type Side, type Workshop} from './workshop.ts';

/** Edge of the checker band's squares. */
const SQUARE = 0.034;

const film = async (mesh: Mesh): Promise<Part> => ({
  surface: 'lettering',
  mesh: lifted(await simplified(mesh, 0.0003), 0.0014),
});

/** Two rows of squares that follow the shoulder over both doors. */
export async function checkerBand(shop: Workshop) {
  const {design, sheet, surfaces, fixed, door, inFrontDoor, inRearDoor} = shop;
  const height: Side = ([, y, z]) => y - design.lines.shoulder(z) + 0.135;
  const [strip] = split(sheet.left, (point, normal) =>
    Math.max(Math.abs(height(point, normal)) - SQUARE - 0.006, Math.abs(point[2] + 0.02) - 0.98),
  );
  const squares: Mesh[] = [];
  let rest = refined(strip, surfaces.skin, 1);
  for (let column = 1; rest.faces.length > 0; column++) {
    const [cell, further] = split(rest, ([, , z]) => 0.93 - SQUARE * column - z);
    rest = further;
    squares.push(split(cell, (point, normal) => (column % 2 ? -1 : 1) * height(point, normal))[0]);
  }
  const [band] = split(join(...squares), (point, normal) => Math.abs(height(point, normal)) - SQUARE);
  const [onRear, others] = split(band, inRearDoor, GAP);
  door.push(await film(onRear));
  fixed.push(await film(split(others, inFrontDoor, GAP)[0]));
}

/**
 * A word on the left half that reads from the nose to the tail, or, to be mirrored to the right side, the other way
 * round. `z` is its middle.
 */
export async function doorWord(shop: Workshop, label: string, z: number, side: 'left' | 'right'): Promise<Part> {
  const way = side === 'left' ? -1 : 1;
  const word = text(label, 0.1);
  const [field] = split(shop.sheet.left, point =>
    Math.max(Math.abs(point[1] - 0.48) - 0.07, Math.abs(point[2] - z) - 0.4),
  );
  const fine = refined(field, shop.surfaces.skin, 2);
  return film(split(fine, point => word((point[2] - z) * way, point[1] - 0.43))[0]);
}

import {DeckMesh, trianglesIn} from './deck-mesh.ts';
import {type DeckPoint, type RoadStructure, sampled} from './grade-separated-geometry.ts';
import {isStonePaving, roadMaterial, STONE_SURFACE_OFFSET} from './pavement.ts';

/**
 * What a face of a deck is made of, for the shader. From 1 on it is the material of the road on top; below 1 it is plain
 * grey, and as dark as the number says.
 */
const TONE = {edge: 0.8, chamfer: 0.72, fascia: 0.48};
const CHAMFER = 0.36; // share of the slab's depth

/** The slabs of bridges and footbridges. */
export function gradeDeckGeometry(items: readonly RoadStructure[]) {
  const mesh = new DeckMesh();
  for (const item of items) {
    const {properties, width} = item;
    const stone = isStonePaving(properties);
    const plainFootway = properties.structure_kind === 'walkway' && !stone;
    const tone = plainFootway ? TONE.edge : roadMaterial(properties) + (stone ? STONE_SURFACE_OFFSET : 0);
    bridgeDeck(mesh, sampled(item), width, properties.deck_thickness_m || 0.6, tone);
  }
  const vertices = mesh.vertices();
  return {vertices, structures: items.length, triangles: trianglesIn(vertices)};
}

/** A road on top, and on each side a band at its height, a chamfer and an upright fascia. */
function bridgeDeck(mesh: DeckMesh, points: readonly DeckPoint[], width: number, depth: number, tone: number): void {
  const inset = Math.min(0.55, 0.095 * width);
  const band = Math.min(0.24, 0.055 * width);

  const section = points.map((point, i) => {
    const before = points[i - 1] ?? point;
    const after = points[i + 1] ?? point;
    const [dx, dy] = [after[0] - before[0], after[1] - before[1]];
    const half = width / 2 / (Math.hypot(dx, dy) || 1);
    const [sideX, sideY] = [-dy * half, dx * half];
    const at = (share: number): DeckPoint => [point[0] + sideX * share, point[1] + sideY * share, point[2]];
    const edge = (side: 1 | -1) => {
      const outer = at(side);
      return {
        top: at(side * (1 - (2 * inset) / width)),
        band: at(side * (1 - (2 * band) / width)),
        chamfer: lower(outer, CHAMFER * depth),
        foot: lower(outer, depth),
      };
    };
    return {left: edge(-1), right: edge(1)};
  });

  for (let i = 1; i < section.length; i++) {
    const [a, b] = [section[i - 1], section[i]];
    if (!a || !b) continue;
    mesh.quad(a.left.top, b.left.top, a.right.top, b.right.top, tone);

    mesh.quad(a.left.band, b.left.band, a.left.top, b.left.top, TONE.edge);
    mesh.quad(b.left.band, a.left.band, b.left.chamfer, a.left.chamfer, TONE.chamfer);
    mesh.quad(b.left.chamfer, a.left.chamfer, b.left.foot, a.left.foot, TONE.fascia);

    mesh.quad(a.right.top, b.right.top, a.right.band, b.right.band, TONE.edge);
    mesh.quad(a.right.band, b.right.band, a.right.chamfer, b.right.chamfer, TONE.chamfer);
    mesh.quad(a.right.chamfer, b.right.chamfer, a.right.foot, b.right.foot, TONE.fascia);
  }
}

/** Never below the ground. */
const lower = ([x, y, z]: DeckPoint, metres: number): DeckPoint => [x, y, Math.max(0, z - metres)];

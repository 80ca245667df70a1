/*
 * Turns the houses of a layout into three.js groups standing on the ground at their x and z. Each
 * group holds a body, its outline and a roof block; colours are written into the corners of the
 * blocks, so all houses of one call share one material for faces and one for lines. Disposing of
 * either material therefore affects them all.
 */
import {
  BoxGeometry,
  BufferGeometry,
  Color,
  EdgesGeometry,
  Float32BufferAttribute,
  Group,
  LineBasicMaterial,
  LineSegments,
  Mesh,
  MeshStandardMaterial,
} from 'three';
import type {GuideLayout} from '../architectural-guide-motion/architectural-guide-motion.ts';

const ROOF = new Color('#282e31');
const WALL = new Color('#191e21');

/** Houses as an architect's blocks: a body with drawn floors, and a smaller block on its roof. */
export function makeBuildings(buildings: GuideLayout['buildings']): Group[] {
  const faces = new MeshStandardMaterial({vertexColors: true, roughness: 0.92});
  const lines = new LineBasicMaterial({
    color: '#8c9c97',
    opacity: 0.26,
    transparent: true,
    depthWrite: false,
    toneMapped: false,
  });

  return buildings.map(({x, z, width, depth, height}, index) => {
    const body = new Mesh(blockGeometry(width, height, depth), faces);
    // A box is centred on its origin, so half its height lifts it onto the ground.
    body.position.y = height / 2;
    body.castShadow = true;
    body.receiveShadow = true;
    const outline = new LineSegments(buildingEdges(body.geometry, width, height, depth), lines);
    outline.position.y = height / 2;

    // Every third house, from the first, gets a taller and narrower block: 5 m of width give 3.6 m
    // for index 0 and 4.15 m for index 1.
    const [rise, share] = index % 3 === 0 ? [0.45, 0.72] : [0.2, 0.83];
    const roof = new Mesh(blockGeometry(share * width, rise, 0.78 * depth), faces);
    roof.position.y = height + rise / 2;
    roof.castShadow = true;

    const group = new Group().add(body, outline, roof);
    group.name = `Authored city mass ${index}`;
    group.position.set(x, 0, z);
    return group;
  });
}

function blockGeometry(width: number, height: number, depth: number): BoxGeometry {
  const block = new BoxGeometry(width, height, depth);
  const normal = block.getAttribute('normal');
  // A box has separate corners for each face, so the roof colour reaches the upper face alone and
  // does not blend into the walls.
  const colours = Array.from({length: normal.count}, (_, corner) =>
    (normal.getY(corner) > 0.5 ? ROOF : WALL).toArray(),
  );
  block.setAttribute('color', new Float32BufferAttribute(colours.flat(), 3));
  return block;
}

/** The block's own edges; on each face two bands around the upper floor and three uprights. */
function buildingEdges(block: BufferGeometry, width: number, height: number, depth: number): BufferGeometry {
  // Above 30 degrees between faces an edge is kept: the box's twelve stay, the diagonals within
  // its flat faces go.
  const edges = new EdgesGeometry(block, 30);
  const points = [...edges.getAttribute('position').array];
  edges.dispose();
  const [x, z] = [width / 2 + 0.012, depth / 2 + 0.012]; // in front of the walls
  for (const side of [-1, 1]) {
    // Heights count from the middle of the block: in a house of 4.5 m the bands lie 2.66 m and
    // 3.87 m above the ground.
    for (const y of [0.09 * height, 0.36 * height]) {
      points.push(side * x, y, -z, side * x, y, z);
      points.push(-x, y, side * z, x, y, side * z);
    }
    for (const share of [-0.3, 0, 0.3]) {
      const [low, high] = [-0.22 * height, 0.36 * height];
      points.push(side * x, low, share * depth, side * x, high, share * depth);
      points.push(share * width, low, side * z, share * width, high, side * z);
    }
  }
  return new BufferGeometry().setAttribute('position', new Float32BufferAttribute(points, 3));
}

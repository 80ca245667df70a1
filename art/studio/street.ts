/*
 * Builds a street from simple three.js shapes, the same one at each call. `street` walks along z
 * on both sides and draws sizes, colours and lit windows from one seeded sequence, so an added or
 * moved draw changes everything after it. Most shapes go to `Boxes`, sorted by material, and
 * become merged meshes at the end; lights, hill and road join the group directly.
 */
import {
  BoxGeometry,
  BufferAttribute,
  BufferGeometry,
  Color,
  CylinderGeometry,
  Group,
  type Material,
  Mesh,
  MeshBasicMaterial,
  MeshStandardMaterial,
  PlaneGeometry,
  PointLight,
  SphereGeometry,
} from 'three';
import {mergeGeometries} from 'three/examples/jsm/utils/BufferGeometryUtils.js';

/** Numbers between 0 and 1 that always come in the same order. */
export function dice(seed: number) {
  let state = seed;
  return () => {
    // `>>> 0` keeps the lowest 32 bits. With a state below 2 ** 32 the product stays under 2 **
    // 53, so no digit is lost and each machine gets the same sequence.
    state = (state * 1664525 + 1013904223) >>> 0;
    // Stays below 1, so that multiplying by a list's length and rounding down gives a valid index.
    return state / 2 ** 32;
  };
}

/** Collects boxes of one material, so that a whole street is a handful of meshes. */
class Boxes {
  /**
   * The key is the material object itself: two materials of equal colour still make two meshes.
   */
  private readonly pieces = new Map<Material, BufferGeometry[]>();

  put(material: Material, size: [number, number, number], at: [number, number, number], turn = 0) {
    // Turned before it is moved, so the box tilts about its own centre and not about the street's.
    const box = new BoxGeometry(...size).rotateX(turn).translate(...at);
    this.add(material, box);
  }

  /**
   * Pieces of one material must have the same attributes, and all or none an index, or they cannot
   * be merged.
   */
  add(material: Material, geometry: BufferGeometry) {
    const list = this.pieces.get(material);
    if (list) list.push(geometry);
    else this.pieces.set(material, [geometry]);
  }

  meshes() {
    return [...this.pieces].map(([material, pieces]) => {
      const mesh = new Mesh(mergeGeometries(pieces), material);
      // Glowing materials are not lit, so they neither cast nor receive shadows.
      mesh.castShadow = mesh.receiveShadow = material instanceof MeshStandardMaterial;
      return mesh;
    });
  }
}

const matt = (colour: string, roughness = 0.85) => new MeshStandardMaterial({color: colour, roughness});
const glowing = (colour: string, strength: number) =>
  new MeshBasicMaterial({color: new Color(colour).multiplyScalar(strength)});

/** A hipped roof with wide eaves over a house that is `width` along the street and `depth` across it. */
function hipped(width: number, depth: number, height: number): BufferGeometry {
  const [w, d] = [width / 2 + 0.7, depth / 2 + 0.7];
  // Half the ridge's length. A house 10 wide and 9 deep gives 5.7 - 5.2 = 0.5; one 7 wide would
  // give -1, and the lower bound keeps the two ends from changing places.
  const ridge = Math.max(0.2, w - d);
  const corners = [
    [-d, 0, -w],
    [d, 0, -w],
    [d, 0, w],
    [-d, 0, w],
    [0, height, -ridge],
    [0, height, ridge],
  ];
  const faces = [
    [0, 4, 1],
    [1, 4, 5],
    [1, 5, 2],
    [2, 5, 3],
    [3, 5, 4],
    [3, 4, 0],
    [0, 1, 2],
    [0, 2, 3],
  ];
  // Corners are repeated for each face, 24 points in all, so that normals are not averaged across
  // edges and the roof keeps its creases.
  const points = faces.flatMap(face => face.flatMap(corner => corners[corner] ?? []));
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(new Float32Array(points), 3));
  // Blank uv and a running index give the roof the same layout as three's own boxes.
  geometry.setAttribute('uv', new BufferAttribute(new Float32Array((points.length / 3) * 2), 2));
  geometry.setIndex([...Array(points.length / 3).keys()]);
  geometry.computeVertexNormals();
  return geometry;
}

/**
 * A street of the old town at dusk: houses whose upper floors reach out over the pavement, lamps, lit windows, a hill at
 * its end. It runs along z; the car stands in its middle.
 */
export function street(): Group {
  const group = new Group();
  const random = dice(7);
  const boxes = new Boxes();
  const walls = ['#8a7355', '#7c8a90', '#7a5a48', '#a39474', '#65796e', '#7d7078', '#a89f90'].map(colour =>
    matt(colour),
  );
  const stone = matt('#6d6a64', 0.95);
  const timber = matt('#3b2a20', 0.7);
  const frame = matt('#d9d3c6', 0.6);
  const tiles = matt('#5a3326', 0.8);
  const dark = new MeshStandardMaterial({color: '#10161c', roughness: 0.3});
  const warm = [glowing('#ffb765', 0.62), glowing('#ffcf94', 0.5), glowing('#ff9d4d', 0.4)];
  const shop = [glowing('#ffc585', 0.5), glowing('#ffd7a8', 0.36)];
  const pick = <T>(list: T[]): T => list[Math.floor(random() * list.length)] as T;

  // `side` mirrors everything: `front - side * x` moves towards the road, `front + side * x` into
  // the house.
  for (const side of [-1, 1]) {
    let z = -150;
    while (z < 46) {
      const width = 7 + random() * 6;
      const floors = random() < 0.2 ? 2 : 1;
      const wall = pick(walls);
      const front = side * (8.2 + random() * 0.5);
      const depth = 9;
      const middle = z + width / 2;
      boxes.put(stone, [depth, 3.3, width], [front + (side * depth) / 2, 1.65, middle]);
      const out = 0.75;
      const upper = floors * 3;
      // The upper floors move 0.75 towards the road. With `front` at 8.2 the ground floor fills
      // 8.2 to 17.2 and the upper box 7.45 to 16.45.
      boxes.put(wall, [depth, upper, width - 0.12], [front + side * (depth / 2 - out), 3.3 + upper / 2, middle]);
      boxes.put(timber, [0.16, 0.22, width], [front - side * out, 3.35, middle]);
      const roof = hipped(width, depth, 2.1).translate(front + side * (depth / 2 - out), 3.3 + upper, middle);
      boxes.add(tiles, roof);

      // A width of 10 gives 5 bays, with centres 1, 3, 5, 7 and 9 from the house's edge.
      const bays = Math.max(2, Math.round(width / 1.9));
      for (let bay = 0; bay < bays; bay++) {
        const at = z + ((bay + 0.5) * width) / bays;
        boxes.put(timber, [0.2, 0.7, 0.16], [front - side * 0.35, 2.95, at], 0);
        for (let floor = 0; floor < floors; floor++) {
          const y = 4.9 + floor * 3;
          const face = front - side * (out + 0.02);
          // Frame, pane and bars share a centre but grow thicker, 0.1, 0.14 and 0.17, so each
          // shows in front of the one before.
          boxes.put(frame, [0.1, 1.95, 1.12], [face, y, at]);
          boxes.put(random() < 0.24 ? pick(warm) : dark, [0.14, 1.7, 0.88], [face, y, at]);
          boxes.put(frame, [0.17, 0.05, 0.88], [face, y + 0.25, at]);
          boxes.put(frame, [0.17, 1.7, 0.05], [face, y, at]);
        }
        // One draw decides the ground floor: a shop window below 0.45, a timber panel up to 0.7,
        // else a dark one.
        const open = random();
        if (open < 0.45) {
          boxes.put(pick(shop), [0.1, 1.5, 1.25], [front - side * 0.01, 1.5, at]);
          boxes.put(pick(warm), [0.12, 0.5, 1.25], [front - side * 0.01, 1, at]);
          boxes.put(timber, [0.2, 0.07, 1.35], [front - side * 0.01, 1.85, at]);
          boxes.put(timber, [0.2, 1.9, 0.06], [front - side * 0.01, 1.4, at + 0.2]);
          boxes.put(timber, [0.5, 0.3, 1.5], [front - side * 0.2, 2.4, at]);
        } else boxes.put(open < 0.7 ? timber : dark, [0.1, 2.1, 1], [front - side * 0.01, 1.2, at]);
      }
      z += width + (random() < 0.15 ? 2.5 : 0.05);
    }

    const pavement = matt('#5b5c5c', 0.7);
    // 210 long around -45 reaches from -150 to 60, the same stretch as the road.
    boxes.put(pavement, [4, 0.14, 210], [side * 6.4, 0.07, -45]);
    boxes.put(matt('#8b8a86', 0.6), [0.22, 0.16, 210], [side * 4.35, 0.08, -45]);
    for (let lamp = -140; lamp < 30; lamp += 15) {
      // The shift by 7 lets the lamps of the two sides alternate.
      const at = lamp + (side > 0 ? 7 : 0);
      const pole = new CylinderGeometry(0.05, 0.08, 4.4, 10).translate(side * 4.9, 2.2, at);
      boxes.add(timber, pole);
      boxes.add(glowing('#ffc27a', 9), new SphereGeometry(0.17, 14, 10).translate(side * 4.9, 4.5, at));
      // Real lights cost time in every lit pixel, so only the four lamps nearest the car get one,
      // at -5 and 10 on one side, -13 and 2 on the other.
      if (at > -14 && at < 16) {
        const light = new PointLight('#ffb56b', 17, 30, 2);
        light.position.set(side * 4.7, 4.4, at);
        group.add(light);
      }
    }
  }

  const hill = new Mesh(new SphereGeometry(1, 40, 20), new MeshBasicMaterial({color: '#0d1217'}));
  hill.scale.set(150, 46, 60);
  hill.position.set(-70, -6, -330);
  group.add(hill, ...boxes.meshes());

  const road = new Mesh(new PlaneGeometry(8.6, 210), matt('#1d2022', 0.75));
  road.rotation.x = -Math.PI / 2;
  road.position.z = -45;
  road.receiveShadow = true;
  group.add(road);
  return group;
}

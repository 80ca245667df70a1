/*
 * Builds the fixed street for one step of the guide and adds it to the scene as a single group.
 * The layout decides which parts appear: road surfaces, markings, route, pickup signs, beacon and
 * buildings. Roads arrive as sampled centre lines, and both surfaces and edge lines are woven from
 * pairs of corners set across those samples. The returned handles are the parts that the scene's
 * `draw` and `showRoute` change afterwards.
 */
import {
  BufferGeometry,
  CircleGeometry,
  CylinderGeometry,
  DoubleSide,
  Float32BufferAttribute,
  Group,
  Line,
  LineBasicMaterial,
  Mesh,
  MeshBasicMaterial,
  MeshStandardMaterial,
  RingGeometry,
  type Scene,
  SphereGeometry,
} from 'three';
import type {GuideLayout, RoadSample} from '../architectural-guide-motion/architectural-guide-motion.ts';
import {makeBuildings} from './city-masses.ts';
import {makeRoute, type RouteMesh} from './route.ts';

/** What of a step's street changes while it is shown. */
export interface GuideStreet {
  group: Group;
  /**
   * Null, like the halo, when the layout's route has no points.
   */
  route: RouteMesh | null;
  routeHalo: RouteMesh | null;
  /**
   * Stays hidden until the route is revealed to 0.98; null unless the layout has both a pickup and
   * a target.
   */
  destination: Mesh | null;
}

const EDGE = 0.042; // m; half of an edge line's width
/** The crossing of the two streets on which a ride is ordered. */
const CROSSING = {x: 0, z: 2};
/**
 * Where each dash starts in z: 4.2 apart and 1.6 long, which leaves gaps of 2.6.
 */
const DASHES = [-14, -9.8, -5.6, -1.4, 2.8, 7, 11.2];

/**
 * Skips the renderer's tone mapping, so colours come out as written. See-through materials write
 * no depth, or they could hide other see-through layers drawn after them.
 */
function unlit(color: string, opacity = 1): MeshBasicMaterial {
  const transparent = opacity < 1;
  return new MeshBasicMaterial({color, opacity, transparent, depthWrite: !transparent, toneMapped: false});
}

/** Builds the street of one step. All heights are chosen so that no two layers lie in each other. */
export function makeRoad(scene: Scene, layout: GuideLayout): GuideStreet {
  const {context, halfWidth, sidewalkWidth, roads, pin, requestPoints} = layout;
  const group = new Group();
  group.name = `Architectural guide ${context}`;

  for (const [index, road] of roads.entries()) {
    const footway = new Mesh(
      strip(road, halfWidth + sidewalkWidth),
      new MeshStandardMaterial({color: '#31363b', roughness: 1}),
    );
    footway.position.y = -0.018;
    const carriageway = new Mesh(
      strip(road, halfWidth),
      new MeshStandardMaterial({color: '#20252a', roughness: 0.94, metalness: 0}),
    );
    carriageway.name = 'Architectural guide carriageway';
    // A second road lies at 0.007 above the first at 0.004, which settles the depth where they
    // cross.
    carriageway.position.y = 0.004 + 0.003 * index;
    for (const ground of [footway, carriageway]) ground.receiveShadow = true;
    group.add(footway, carriageway, edgeLines(layout, index));
  }

  if (context !== 'journey') {
    for (const z of DASHES) {
      // Keeps the crossing at z = 2 free: the dashes from -1.4 and 2.8 drop out, while those from
      // -5.6 and 7 stay.
      if (context === 'request' && z > -3.1 && z < 5.5) continue;
      group.add(
        line(
          [
            [0, 0.026, z],
            [0, 0.026, z + 1.6],
          ],
          '#a2b0a5',
          0.25,
        ),
      );
    }
  }
  if (context === 'identify') {
    // A `Line` does not close itself, so the bay stays open at z = -3.1.
    const bay = [
      [-3.25, 0.028, -3.1],
      [-3.25, 0.028, 3.2],
      [0.05, 0.028, 3.2],
      [0.05, 0.028, -3.1],
    ];
    group.add(line(bay, '#c9ffb1', 0.44));
  }

  const way = makeRoute(layout);
  if (way) group.add(way.line, way.halo);
  if (way?.track) group.add(way.track);

  const [pickup, target] = requestPoints;
  let destination: Mesh | null = null;
  if (pickup && target) {
    const from = marker(new CircleGeometry(0.36, 32), '#a8ff72', [0.44, 0.52]);
    from.name = 'Illustrative pickup point';
    from.position.set(pickup.x, 0.077, pickup.z);
    destination = marker(new RingGeometry(0.39, 0.55, 32), '#ecf7ee', [0.58, 0.62]);
    destination.name = 'Illustrative destination';
    destination.position.set(target.x, 0.077, target.z);
    group.add(from, destination);
  }
  if (pin) {
    const beacon = makeBeacon();
    beacon.position.set(pin.x, 0, pin.z);
    group.add(beacon);
  }
  group.add(...makeBuildings(layout.buildings));
  scene.add(group);
  return {group, route: way?.line ?? null, routeHalo: way?.halo ?? null, destination};
}

/** A road's surface: two corners to each sample, one on either side of it. */
function strip(samples: readonly RoadSample[], halfWidth: number): BufferGeometry {
  const points = samples.flatMap(({x, z, heading}) => {
    // Heading 0 runs towards +z and puts the corners at x - halfWidth and x + halfWidth; a turn
    // swings them round the sample.
    const [across, along] = [halfWidth * Math.cos(heading), halfWidth * Math.sin(heading)];
    return [x - across, 0, z + along, x + across, 0, z - along];
  });
  // One segment fewer than samples. The first has a = 0 and b = 2, giving faces 0, 2, 1 and 2, 3,
  // 1. This winding turns the normals up; reversed, the one-sided road materials would be
  // invisible from above.
  const faces = samples.slice(1).flatMap((_, index) => {
    const [a, b] = [2 * index, 2 * index + 2];
    return [a, b, a + 1, b, b + 1, a + 1];
  });
  return surface(points, faces);
}

function surface(points: number[], faces: number[]): BufferGeometry {
  const geometry = new BufferGeometry().setAttribute('position', new Float32BufferAttribute(points, 3));
  geometry.setIndex(faces);
  geometry.computeVertexNormals();
  return geometry;
}

/** A pale line along both kerbs, open where the streets cross. */
function edgeLines({context, roads, halfWidth}: GuideLayout, road: number): Mesh {
  const samples = roads[road] ?? [];
  const points: number[] = [];
  const faces: number[] = [];
  for (const side of [-1, 1]) {
    // Corners are numbered on across both sides: with 10 samples the second line starts at 20.
    const first = points.length / 3;
    for (const {x, z, heading} of samples) {
      for (const offset of [side * (halfWidth - EDGE), side * (halfWidth + EDGE)]) {
        points.push(x + offset * Math.cos(heading), 0.024, z - offset * Math.sin(heading));
      }
    }
    for (const [index, to] of samples.entries()) {
      const from = samples[index - 1];
      if (!from) continue;
      const toCrossing = road === 0 ? (from.z + to.z) / 2 - CROSSING.z : (from.x + to.x) / 2 - CROSSING.x;
      // Only the faces are left out. The corners of a skipped segment remain, so the numbering
      // below still holds.
      if (context === 'request' && Math.abs(toCrossing) < halfWidth + 0.25) continue;
      const b = first + 2 * index; // inner corner; the outer one follows it
      const a = b - 2;
      faces.push(a, b, a + 1, b, b + 1, a + 1);
    }
  }
  const material = unlit('#b8c2bd', 0.68);
  // On side -1 the step from inner to outer corner is mirrored, so those faces look down and would
  // vanish with a one-sided material.
  material.side = DoubleSide;
  return new Mesh(surface(points, faces), material);
}

function line(points: readonly (readonly number[])[], color: string, opacity = 1): Line {
  const transparent = opacity < 1;
  return new Line(
    new BufferGeometry().setAttribute('position', new Float32BufferAttribute(points.flat(), 3)),
    new LineBasicMaterial({color, opacity, transparent, depthWrite: !transparent, toneMapped: false}),
  );
}

/** A flat sign on the road with a thin ring around it. */
function marker(shape: BufferGeometry, color: string, [inner, outer]: [number, number]): Mesh {
  const sign = new Mesh(shape, unlit(color));
  const surround = new Mesh(new RingGeometry(inner, outer, 32), unlit(color, 0.28));
  surround.position.z = -0.002; // below it, once the sign lies flat
  // Flat shapes are built facing +z; this quarter turn makes them face up. The ring, being a
  // child, turns with the sign and is hidden with it.
  sign.rotation.x = -Math.PI / 2;
  sign.add(surround);
  return sign;
}

function makeBeacon(): Group {
  const light = unlit('#c9ffb1');
  const ring = new Mesh(new RingGeometry(0.28, 0.33, 48), light);
  ring.rotation.x = -Math.PI / 2;
  ring.position.y = 0.03;
  const stem = new Mesh(new CylinderGeometry(0.018, 0.018, 1.65, 8), light);
  // Reaches from 0.025 to 1.675 and so ends inside the ball, whose underside is at 1.61.
  stem.position.y = 0.85;
  const ball = new Mesh(new SphereGeometry(0.14, 16, 10), light);
  ball.position.y = 1.75;
  const beacon = new Group().add(ring, stem, ball);
  beacon.name = 'Illustrative pickup beacon';
  return beacon;
}

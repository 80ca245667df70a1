/*
 * Builds a wheel about the x axis, with its face towards +x, as three meshes split by surface.
 * Round parts are sections turned by `lathe`, the spoked face is a flat shape extruded with
 * three.js and then dished, and the calliper comes from a field. Sections and face are placed from
 * the same `half` and `rim`, so a change to one depth has to be checked against the others.
 * `smoothed` finally decides by angle which edges stay sharp.
 */
import {ExtrudeGeometry, Path, Shape, Vector2} from 'three';
import {clamp, type Point2} from './curves.ts';
import {join, type Mesh, moved, smoothed} from './mesh.ts';
import {box, lathe, solid} from './solids.ts';

interface WheelParts {
  tyre: Mesh;
  alloy: Mesh;
  /** Barrel, brake and everything else that is dark behind the spokes. */
  hub: Mesh;
}

/** The tyre's section from the inner bead over the tread to the outer one, at the width `half` to each side. */
function tyreSection(radius: number, rim: number, half: number): Point2[] {
  // A groove 0.01 wide and 0.006 deep. Its points run towards larger positions, so the one at
  // 0.045 goes from 0.04 to 0.05.
  const groove = (at: number): Point2[] => [
    [radius, at - 0.005],
    [radius - 0.006, at - 0.004],
    [radius - 0.006, at + 0.004],
    [radius, at + 0.005],
  ];
  const shoulder = (side: 1 | -1): Point2[] => [
    [rim, side * (half - 0.012)],
    [rim + 0.012, side * (half - 0.002)],
    [rim + 0.035, side * half],
    [radius - 0.035, side * (half - 0.002)],
    [radius - 0.014, side * (half - 0.009)],
    [radius - 0.004, side * (half - 0.022)],
  ];
  // The second shoulder is reversed so that the line runs on from the tread to the outer bead.
  // `lathe` derives the normals from this direction, and the tread faces outwards because the
  // position rises.
  return [...shoulder(-1), ...[-0.045, 0, 0.045].flatMap(groove), ...shoulder(1).reverse()];
}

/** The face of the rim: a disc with windows between pairs of spokes, its edges bevelled, dished towards the axle. */
function spokes(count: number, rim: number, face: number): Mesh {
  const turn = (2 * Math.PI) / count;
  const outwards = (radius: number) => clamp((radius - 0.05) / (rim - 0.05), 0, 1);
  // Distance of a spoke's middle from the middle line of its pair, while `width` is half the
  // spoke's breadth. With five pairs these reach 0.058 and 0.022 at the rim, so a spoke covers
  // 0.036 to 0.080 there.
  const centre = (radius: number) => 0.016 + (0.21 / count) * outwards(radius);
  const width = (radius: number) => 0.011 + (0.055 / count) * outwards(radius);
  const ring = (radius: number, from: number, to: number, steps: number) =>
    Array.from({length: steps + 1}, (_, step) => {
      const angle = from + ((to - from) * step) / steps;
      return new Vector2(radius * Math.cos(angle), radius * Math.sin(angle));
    });
  // The first point goes because the full turn ends on it again.
  const disc = new Shape(ring(rim, 0, 2 * Math.PI, 60).slice(1));
  const window = (middle: number, inner: number, half: (radius: number) => number) => {
    const outer = rim - 0.013;
    const radii = Array.from({length: 6}, (_, step) => inner + ((outer - inner) * step) / 5);
    const at = (radius: number, side: number) => {
      const angle = middle + side * half(radius);
      return new Vector2(radius * Math.cos(angle), radius * Math.sin(angle));
    };
    // Both end points are dropped, since the window's sides already contain those corners.
    const top = ring(outer, middle - half(outer), middle + half(outer), 4).slice(1, -1);
    // Out along one side, across the top and back along the other. `reverse` changes `radii`
    // itself, which is harmless only because the outward side has been mapped by then.
    disc.holes.push(
      new Path([...radii.map(radius => at(radius, -1)), ...top, ...radii.reverse().map(radius => at(radius, 1))]),
    );
  };
  for (let pair = 0; pair < count; pair++) {
    // The sine turns a distance from the middle line into an angle at that radius. This window
    // lies between the two spokes of a pair, the next one between neighbouring pairs.
    window(pair * turn, 0.088, radius => Math.asin((centre(radius) - width(radius)) / radius));
    window((pair + 0.5) * turn, 0.072, radius => turn / 2 - Math.asin((centre(radius) + width(radius)) / radius));
  }
  const bevel = {bevelEnabled: true, bevelThickness: 0.004, bevelSize: 0.0025, bevelOffset: -0.0025, bevelSegments: 1};
  const solid = new ExtrudeGeometry(disc, {depth: 0.024, steps: 1, curveSegments: 1, ...bevel});
  const place = solid.getAttribute('position');
  const normal = solid.getAttribute('normal');
  const mesh: Mesh = {points: [], normals: [], faces: []};
  // The extruded geometry has no index: three successive vertices form a triangle.
  for (let index = 0; index < place.count; index++) {
    const [y, z] = [place.getX(index), place.getY(index)];
    // The extrusion's depth becomes x, a cyclic swap of axes that keeps the winding. The dish adds
    // `face` - 0.058 near the axle and `face` - 0.032 at the rim; with 0.024 depth and 0.004
    // bevel, the front ends 0.004 behind `face` there.
    const dish = face - 0.058 + 0.026 * outwards(Math.hypot(y, z)) ** 2;
    mesh.points.push([dish + place.getZ(index), y, z]);
    mesh.normals.push([normal.getZ(index), normal.getX(index), normal.getY(index)]);
    if (index % 3 === 2) mesh.faces.push([index - 2, index - 1, index]);
  }
  return smoothed(mesh, 32);
}

/** A wheel about its own centre, with the face towards +x. */
export async function wheel(radius: number, half = 0.1025, count = 5): Promise<WheelParts> {
  const rim = radius - 0.09;
  const edge = lathe(
    [
      [rim - 0.014, half - 0.03],
      [rim - 0.012, half - 0.008],
      [rim - 0.006, half - 0.003],
      [rim + 0.004, half - 0.004],
      [rim + 0.008, half - 0.014],
    ],
    48,
  );
  const cap = lathe(
    [
      [0.029, half - 0.034],
      [0.028, half - 0.024],
      [0.023, half - 0.021],
      [0.001, half - 0.019],
    ],
    20,
  );
  // Five nuts whatever `count` is, on a circle of 0.05 and half a step round, so the first sits at
  // 36 degrees.
  const nuts = Array.from({length: 5}, (_, index): Mesh => {
    const angle = ((index + 0.5) * 2 * Math.PI) / 5;
    const hole = lathe(
      [
        [0.0095, half - 0.0275],
        [0.001, half - 0.027],
      ],
      10,
    );
    return moved(hole, [0, 0.05 * Math.cos(angle), 0.05 * Math.sin(angle)]);
  });
  // This line runs from the face to the back, which makes the normals point at the axle: the
  // barrel is seen from within.
  const barrel = lathe(
    [
      [rim - 0.004, half - 0.02],
      [rim - 0.022, half - 0.05],
      [rim - 0.022, -half + 0.02],
      [0.02, -half + 0.02],
    ],
    32,
  );
  const disc = lathe(
    [
      [0.15, 0.012],
      [0.15, 0.022],
      [0.147, 0.024],
      [0.05, 0.024],
    ],
    32,
  );
  const calliper = await solid(
    box([0.018, 0.02, 0.135], [0.03, 0.06, 0.028], 0.015),
    [-0.02, -0.06, 0.09],
    [0.06, 0.1, 0.18],
    0.012,
  );
  return {
    tyre: smoothed(lathe(tyreSection(radius, rim, half), 48), 30),
    alloy: join(spokes(count, rim, half), smoothed(join(edge, cap), 40)),
    hub: smoothed(join(barrel, disc, calliper, ...nuts), 35),
  };
}

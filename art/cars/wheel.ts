import {type Point2, smoothMax, smoothMin} from './curves.ts';
import {type Field, join, type Mesh, smoothed} from './mesh.ts';
import {box, lathe, solid} from './solids.ts';

export interface WheelParts {
  tyre: Mesh;
  alloy: Mesh;
  /** Barrel, brake and everything else that is dark behind the spokes. */
  hub: Mesh;
}

/** The tyre's section from the inner bead over the tread to the outer one, at the width `half` to each side. */
function tyreSection(radius: number, rim: number, half: number): Point2[] {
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
  return [...shoulder(-1), ...[-0.045, 0, 0.045].flatMap(groove), ...shoulder(1).reverse()];
}

/** Twin spokes that run from the nut circle to the rim, dished towards the rim's edge. */
function spokes(count: number, rim: number, face: number): Field {
  const turn = (2 * Math.PI) / count;
  return (x, y, z) => {
    const radius = Math.hypot(y, z);
    const angle = Math.atan2(z, y);
    const local = angle - Math.round(angle / turn) * turn;
    const across = Math.abs(radius * Math.sin(local));
    const outwards = Math.min(1, Math.max(0, (radius - 0.05) / (rim - 0.05)));
    const centre = 0.017 + 0.034 * outwards;
    const width = 0.015 + 0.004 * outwards;
    const dish = face - 0.024 + 0.02 * outwards ** 2 - 0.35 * Math.max(0, Math.abs(across - centre) - width * 0.3);
    const blade = smoothMax(Math.abs(across - centre) - width, Math.abs(x - dish + 0.014) - 0.016, 0.008);
    const cap = smoothMax(radius - 0.062, Math.abs(x - face + 0.04) - 0.02, 0.012);
    const lip = smoothMax(Math.abs(radius - rim + 0.004) - 0.009, Math.abs(x - face + 0.012) - 0.014, 0.008);
    const nut = turn / 2 - Math.abs(local);
    const hole = 0.009 - Math.hypot(radius - 0.044, radius * Math.sin(nut));
    const body = smoothMin(smoothMax(blade, radius - rim, 0.01), smoothMax(cap, hole, 0.004), 0.016);
    return smoothMin(body, lip, 0.012);
  };
}

/** A wheel about its own centre, with the face towards +x. */
export async function wheel(radius: number, half = 0.1025, count = 5): Promise<WheelParts> {
  const rim = radius - 0.09;
  const reach = rim + 0.02;
  const alloy = await solid(
    spokes(count, rim, half),
    [0.02, -reach, -reach],
    [half + 0.03, reach, reach],
    0.0055,
    0.0009,
  );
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
    alloy,
    hub: smoothed(join(barrel, disc, calliper), 35),
  };
}

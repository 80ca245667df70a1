/*
 * Models what is mounted on the body or seen through its windows, and returns it as parts with a
 * surface each. Shapes are fields, negative inside, that are blended, tilted and then meshed
 * within a box given by hand. Whatever touches the car is first settled on the body's own field,
 * so it follows when the body lines change. The boxes do not adapt: a shape that grows needs a
 * larger one.
 */
import {bodySurface} from './body-surface.ts';
import {type Point3, smoothMax} from './curves.ts';
import type {CarDesign} from './design.ts';
import type {Part} from './glb.ts';
import {text} from './lettering.ts';
import {add, type Field, gradient, lifted, refined, settle, simplified, split, surface, unit} from './mesh.ts';
import {box, merged, rod, solid, tipped} from './solids.ts';

/**
 * `reach` is half the box's size along each axis, so it must exceed the shape's half size, blends
 * and tilt included.
 */
const bounded = (field: Field, centre: Point3, reach: Point3, step: number, error?: number) =>
  solid(
    field,
    [centre[0] - reach[0], centre[1] - reach[1], centre[2] - reach[2]],
    [centre[0] + reach[0], centre[1] + reach[1], centre[2] + reach[2]],
    step,
    error,
  );

/** The door mirror of the car's left: a drop-shaped cap around the glass, on an arm from the door's shoulder. */
export async function mirror({lines, mirror: [x, y, z]}: CarDesign): Promise<Part[]> {
  // `ahead` shears the cap so that its outer end sweeps back, 22 mm for every 100 mm. Towards the
  // door `taper` lowers it, to 91% at 100 mm inboard. Cubes in `round` make the outline a rounded
  // rectangle rather than an ellipse, and the last line cuts the back flat for the glass.
  const shell: Field = (px, py, pz) => {
    const ahead = pz + 0.22 * (px - x) - z;
    const taper = 1 - 0.9 * Math.max(0, x - px);
    const [u, v, w] = [(px - x) / 0.108, (py - y) / (0.07 * taper), (ahead + 0.03) / 0.115];
    const round = ((Math.abs(u) ** 3 + Math.abs(v) ** 3) ** (2 / 3) + w * w) ** 0.5;
    return smoothMax((round - 1) * 0.07, -0.035 - ahead, 0.014);
  };
  const head = await simplified(
    surface(shell, [x - 0.14, y - 0.1, z - 0.1], [x + 0.14, y + 0.1, z + 0.14], 0.0075),
    0.0004,
  );
  // Normals that point almost straight back belong to the glass. The sweep turns the flat back's
  // normal to about -0.977 in z, which still passes the limit of -0.93.
  const [pane, cap] = split(head, (_, normal) => normal[2] + 0.93);
  const [base, top] = split(cap, ([px, py]) => py - y + 0.033 + 0.1 * (px - x));
  const foot = settle(bodySurface(lines).skin, [x - 0.14, y - 0.06, z + 0.02]);
  const arm = rod(foot, [x - 0.05, y - 0.045, z + 0.012], 0.026, 0.018);
  return [
    {surface: 'paint', mesh: top},
    {surface: 'trim', mesh: base},
    {surface: 'black', mesh: pane},
    {surface: 'trim', mesh: await bounded(arm, [x - 0.09, y - 0.05, z + 0.02], [0.1, 0.05, 0.06], 0.01)},
  ];
}

/** A grip on the car's left side that begins at `z` and runs to the back. */
export async function handle({lines}: CarDesign, z: number): Promise<Part> {
  const {skin} = bodySurface(lines);
  const y = lines.shoulder(z) + 0.03;
  // A point `out` metres off the skin, found by settling on the door and stepping along the
  // field's gradient, which points outwards.
  const on = (along: number, out: number) => {
    const point = settle(skin, [0.95, y, z - along], 6);
    return add(point, unit(gradient(skin, point)), out);
  };
  // The bar is twice as high as it is thick.
  const flat = (field: Field): Field => {
    // Shrinking the height before asking the field stretches the shape: a radius of 8.5 mm becomes
    // a half height of about 15.5 mm. The centre is the skin's height halfway along the grip.
    const [, middle] = on(0.1, 0.014);
    return (px, py, pz) => field(px, middle + (py - middle) * 0.55, pz);
  };
  const grip = merged(
    0.012,
    flat(rod(on(0.012, 0.017), on(0.188, 0.017), 0.0085)),
    flat(rod(on(0.018, 0), on(0.018, 0.014), 0.0095)),
    flat(rod(on(0.182, 0), on(0.182, 0.014), 0.0095)),
  );
  return {surface: 'paint', mesh: await bounded(grip, on(0.1, 0.005), [0.05, 0.032, 0.12], 0.006, 0.0004)};
}

/** What stands on the car's centre line or is different on both sides: roof sign, aerial, wipers, cabin. */
export async function fittings(design: CarDesign): Promise<Part[]> {
  const {lines, seats} = design;
  const {cabin, skin} = bodySurface(lines);
  const parts: Part[] = [];

  const signZ = 0.02;
  const signY = lines.roof(signZ) + 0.045;
  // The box is sized anew for each sampled height, which makes the sign taper: its half width
  // falls from 0.235 at 50 mm below the middle to 0.2 at 50 mm above.
  const sign: Field = (x, y, z) => {
    const up = y - signY;
    return box([0, signY, signZ], [0.235 - 0.35 * (up + 0.05), 0.062, 0.06 - 0.3 * (up + 0.05)], 0.02)(x, y, z);
  };
  const lantern = surface(sign, [-0.28, signY - 0.08, signZ - 0.1], [0.28, signY + 0.08, signZ + 0.1], 0.01);
  parts.push({surface: 'white', livery: true, mesh: await simplified(lantern, 0.0004)});
  const word = text('ТАКСИ', 0.062);
  for (const way of [1, -1]) {
    // The faces slope, so their normals reach only about 0.96 in z; 0.8 lets them pass and leaves
    // out sides and top. Below, `x * way` mirrors the word for the rear, so that it reads
    // correctly from both ends.
    const [face] = split(lantern, (_, normal) => 0.8 - normal[2] * way);
    const [letters] = split(refined(face, sign, 2), ([x, y]) => word(x * way, y - signY + 0.024));
    parts.push({surface: 'recess', livery: true, mesh: lifted(await simplified(letters, 0.0003), 0.001)});
  }

  const roofAt = (x: number, z: number, over: number): Point3 => {
    const point = settle(cabin, [x, lines.roof(z), z], 6);
    return add(point, unit(gradient(cabin, point)), over);
  };
  const fin = design.aerial;
  const crown = lines.roof(fin);
  const aerial = merged(
    0.02,
    rod([0, crown - 0.005, fin + 0.07], [0, crown + 0.004, fin - 0.06], 0.012, 0.024),
    rod([0, crown + 0.01, fin], [0, crown + 0.055, fin - 0.075], 0.014, 0.006),
    rod([0, crown + 0.01, fin - 0.05], [0, crown + 0.055, fin - 0.075], 0.012, 0.006),
  );
  parts.push({surface: 'black', mesh: await bounded(aerial, [0, crown + 0.02, fin], [0.05, 0.07, 0.13], 0.007)});

  const foot = design.cowl;
  for (const [from, to] of [
    [0.02, 0.6],
    [-0.5, 0.05],
  ] as const) {
    // The far end moves back with the square of its x: 86 mm behind the cowl at 0.6, but only 50
    // mm at 0.05.
    const [a, b] = [roofAt(from, foot, 0.008), roofAt(to, foot - 0.05 - 0.1 * to * to, 0.012)];
    const middle: Point3 = [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2, (a[2] + b[2]) / 2];
    parts.push({surface: 'trim', mesh: await bounded(rod(a, b, 0.008), middle, [0.36, 0.1, 0.12], 0.01, 0.001)});
  }

  const seat = (x: number): Field => {
    const back = merged(
      0.03,
      box([x, 0.76, seats.front - 0.27], [0.245, 0.3, 0.065], 0.06),
      box([x, 1.13, seats.front - 0.27], [0.13, 0.085, 0.045], 0.04),
    );
    // The headrest is merged into the back before tilting, so both lean together about the rear of
    // the cushion.
    return merged(
      0.05,
      box([x, 0.43, seats.front], [0.255, 0.085, 0.27], 0.07),
      tipped(back, [0, 0.45, seats.front - 0.27], 0.3),
    );
  };
  const rests = [-0.4, 0, 0.4].map(x => box([x, 1.06, seats.rear - 0.27], [0.12, 0.07, 0.04], 0.035));
  const bench = merged(
    0.04,
    box([0, 0.44, seats.rear], [0.6, 0.09, 0.26], 0.07),
    tipped(
      merged(0.03, box([0, 0.74, seats.rear - 0.27], [0.6, 0.27, 0.07], 0.06), ...rests),
      [0, 0.45, seats.rear - 0.27],
      0.36,
    ),
  );
  const dash = merged(0.06, box([0, 0.82, 0.72], [0.72, 0.1, 0.2], 0.09), box([0, 0.6, 0.5], [0.12, 0.16, 0.32], 0.06));
  const wheelAt: Point3 = [0.36, 0.86, 0.4];
  // A ring of radius 0.175 with a tube 30 mm thick, tilted about its own centre.
  const steering = tipped(
    (x, y, z) => Math.hypot(Math.hypot(x - wheelAt[0], y - wheelAt[1]) - 0.175, z - wheelAt[2]) - 0.015,
    wheelAt,
    0.42,
  );
  const carpet = box([0, 0.235, -0.01], [0.85, 0.02, 0.99], 0.015);
  // Covers the boot: the map looks down through the rear window.
  const cover = box([0, 0.82, -1.75], [0.9, 0.05, 0.62], 0.01);
  // The second term keeps the cover 60 mm inside the skin, wherever the body is narrower than the
  // box.
  const shelf: Field = (x, y, z) => Math.max(cover(x, y, z), skin(x, y, z) + 0.06);
  const inside: [Field, Point3, Point3][] = [
    [shelf, [-0.95, 0.74, -2.4], [0.95, 0.9, -1.05]],
    [merged(0.001, seat(0.37), seat(-0.37)), [-0.7, 0.3, seats.front - 0.7], [0.7, 1.35, seats.front + 0.32]],
    [carpet, [-0.9, 0.15, -1.3], [0.9, 0.3, 1.1]],
    [bench, [-0.7, 0.3, seats.rear - 0.72], [0.7, 1.3, seats.rear + 0.32]],
    [dash, [-0.8, 0.4, 0.1], [0.8, 1, 1]],
  ];
  for (const [field, low, high] of inside) {
    parts.push({surface: 'black', inside: true, mesh: await solid(field, low, high, 0.026, 0.0035)});
  }
  // Meshed apart from the list above, because a step of 26 mm is too coarse for a tube of 30 mm.
  parts.push({
    surface: 'black',
    inside: true,
    mesh: await bounded(steering, wheelAt, [0.21, 0.21, 0.12], 0.014, 0.002),
  });
  return parts;
}

/** Number plates and their frames; `face` is where the plate's middle lies and how it leans. */
export async function plate(skin: Field, y: number, way: 1 | -1): Promise<Part[]> {
  const middle = settle(skin, [0, y, way * 2.3], 8);
  const normal = gradient(skin, middle);
  // The absolute value measures the lean alike at both ends; `lean * way` then gives the tilt its
  // direction.
  const lean = Math.atan2(normal[1], Math.abs(normal[2]));
  const centre: Point3 = [0, middle[1], middle[2] + way * 0.004];
  const board = (half: Point3, radius: number) => tipped(box(centre, half, radius), centre, lean * way);
  const field = await bounded(board([0.25, 0.055, 0.0145], 0.004), centre, [0.3, 0.09, 0.05], 0.005, 0.0004);
  // Cuts a 38 mm band off the plate's half width of 0.25. `way` flips the side, so the band is on
  // the left for whoever faces the plate, front or rear.
  const [band, white] = split(field, ([x]) => x * way + 0.212);
  return [
    {
      surface: 'trim',
      mesh: await bounded(board([0.272, 0.066, 0.012], 0.01), centre, [0.3, 0.09, 0.05], 0.005, 0.0004),
    },
    {surface: 'lettering', mesh: white},
    {surface: 'accent', mesh: band},
  ];
}

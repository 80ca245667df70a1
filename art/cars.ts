/**
 * Builds the car models of the passenger and the sibling clients: `npx tsx art/cars.ts [name]`. The same lines give the
 * same files. Run `art/car-pictures.ts` after it, which photographs them.
 */
import {mkdirSync, writeFileSync} from 'node:fs';
import {join as path} from 'node:path';
import {ROOT} from '../build/page-scripts.ts';
import {buildCar, measured, parked} from './cars/car.ts';
import type {CarDesign} from './cars/design.ts';
import {FASTBACK} from './cars/fastback.ts';
import {fleetMesh} from './cars/fleet-mesh.ts';
import {glb, type Part, vertexCount} from './cars/glb.ts';
import {FINISHES, PLAIN_FINISHES, type Surface} from './cars/materials.ts';
import {join, mapped, simplified} from './cars/mesh.ts';
import {SEDAN} from './cars/sedan.ts';

const models = path(ROOT, 'passenger/models');

function write(name: string, bytes: Uint8Array, vertices: number) {
  writeFileSync(path(models, name), bytes);
  console.log(`${name}: ${vertices} vertices, ${Math.round(bytes.length / 1024)} KiB`);
}

/** What readers cannot know of a car that is not the usual one. */
const record = ({lines, lens: [x, y, z]}: CarDesign) => ({
  runtime_vehicle_object: true,
  lampAnchors: [
    [-x, y, z],
    [x, y, z],
  ],
  rollingRadius: lines.wheelRadius,
  axleZ: lines.axles,
});

/** Metres by which a surface may be off where a pixel covers some 4 mm; reflections on the others show far less. */
const SEEN: Partial<Record<Surface, number>> = {alloy: 0.003, tyre: 0.003, trim: 0.0015, recess: 0.0015};

/**
 * What the map and the finder show of a car. Pieces of one surface are thinned out together, so that no seam opens
 * between them. Lettering stays: it lies hardly higher above the paint than that may move.
 */
async function asSeen(parts: Part[]): Promise<Part[]> {
  const kept = parts.filter(({livery, surface}) => livery || surface === 'lettering');
  const groups = new Map<string, Part[]>();
  for (const part of parts) {
    const key = [part.surface, part.inside, part.edge].join();
    if (!kept.includes(part)) groups.set(key, [...(groups.get(key) ?? []), part]);
  }
  const thinned = [...groups.values()].map(async ([first, ...more]) => {
    if (!first) return [];
    const error = first.inside || first.edge ? 0.003 : SEEN[first.surface];
    const whole = join(first.mesh, ...more.map(({mesh}) => mesh));
    return [{...first, mesh: await (error ? simplified(whole, error) : simplified(whole, 0.0004, 0.6))}];
  });
  return [...kept, ...(await Promise.all(thinned)).flat()];
}

async function passengerCar(design: CarDesign, map: string, boarding: string, extras: Record<string, unknown>) {
  const car = await buildCar(design);
  const whole = parked(car);
  const outside = measured(await asSeen(whole.filter(part => part.surface !== 'doorTrim')), design.length);
  const bytes = await glb(outside, [], FINISHES, extras, {afar: true});
  write(map, bytes, vertexCount(outside));
  write(boarding, await glb(car.body, [car.door, ...car.wheels], FINISHES, extras), vertexCount(whole));
  return {whole, outside, bytes};
}

/** The sibling clients' silver car: the saloon without livery, in five surfaces. */
async function plainCar(saloon: Part[]) {
  const as: Partial<Record<Surface, Surface>> = {
    paint: 'paint',
    white: 'paint',
    alloy: 'paint',
    glass: 'glass',
    black: 'glass',
    trim: 'glass',
    recess: 'glass',
    tyre: 'tyre',
    lamp: 'lamp',
    tail: 'tail',
  };
  const parts = saloon.flatMap(part => {
    const surface = as[part.surface];
    return surface && !part.livery ? [{...part, surface}] : [];
  });
  const size = [0, 1, 2].map(axis => {
    const values = parts.flatMap(({mesh}) => mesh.points.map(point => point[axis] ?? 0));
    return values.reduce((most, value) => Math.max(most, value), 0);
  });
  const [x = 1, y = 1, z = 1] = [0.95, 1.5, 2.35].map((wanted, axis) => wanted / (size[axis] ?? 1));
  const fitted = parts.map(part => ({
    ...part,
    mesh: mapped(
      part.mesh,
      ([px, py, pz]) => [px * x, py * y, pz * z],
      normal => normal,
    ),
  }));
  write('vehicle.glb', await glb(measured(fitted, 4.7), [], PLAIN_FINISHES, {}), vertexCount(fitted));
}

const wanted = process.argv[2] ?? '';
mkdirSync(models, {recursive: true});
if ('fastback'.includes(wanted)) {
  const {whole, bytes} = await passengerCar(
    FASTBACK,
    'passenger-hyundai-ioniq.glb',
    'passenger-hyundai-boarding.glb',
    {},
  );
  const {file, vertices} = await fleetMesh(whole, bytes);
  const text = `${JSON.stringify(file)}\n`;
  writeFileSync(path(ROOT, 'passenger/active/city-cars/passenger-fleet-lod.json'), text);
  console.log(`passenger-fleet-lod.json: ${vertices} vertices, ${Math.round(text.length / 1024)} KiB`);
}
if ('sedan'.includes(wanted)) {
  const {outside} = await passengerCar(
    SEDAN,
    'passenger-toyota-corolla.glb',
    'passenger-toyota-corolla-boarding.glb',
    record(SEDAN),
  );
  await plainCar(outside);
}

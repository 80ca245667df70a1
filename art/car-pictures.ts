/**
 * Photographs the car models that `art/cars.ts` wrote: `npx tsx art/car-pictures.ts [parked|above|dusk]`. The street at
 * dusk takes several minutes.
 */
import {mkdirSync, readFileSync} from 'node:fs';
import {join} from 'node:path';
import sharp from 'sharp';
import {ROOT} from '../build/page-scripts.ts';
import type {DuskShot} from './studio/dusk.ts';
import {openStudio} from './studio/studio.ts';

const model = (name: string) => readFileSync(join(ROOT, 'passenger/models', name)).toString('base64');

/**
 * The camera of the parked cars' pictures. The boarding scene starts from the very same view, so that the living car
 * can take the picture's place unseen: change both or neither.
 */
const PARKED = {
  from: [-6.6, 2.2, 10.5] as [number, number, number],
  field: (2 * Math.atan(Math.tan(Math.atan(18 / 65)) / 2) * 180) / Math.PI,
};
const CARS = [
  {file: 'passenger-hyundai', distance: 10 * 1.035 ** 5 * 0.82},
  {file: 'passenger-toyota-corolla', distance: 10 * 1.035 ** 6 * 0.82},
];

/** The picture ends a little below the tyres, where the car's shadow does not. */
const FADING_GROUND = Buffer.from(
  `<svg width="1280" height="640"><linearGradient id="ground" x2="0" y2="1"><stop offset=".92"/>
    <stop offset="1" stop-opacity="0"/></linearGradient><rect width="1280" height="640" fill="url(#ground)"/></svg>`,
);

/** The sign-in screen lays its form over the lower part of the upright picture and over the left of the wide one. */
const DUSK = [
  {
    file: 'ioniq-dusk-portrait-v1.webp',
    size: {width: 900, height: 1300},
    view: {camera: [-2.1, 1.35, 10.2], aim: [0.14, 0.6, 0], field: 34.5, turned: 0.33},
  },
  {
    file: 'ioniq-dusk-wide-v1.webp',
    size: {width: 1680, height: 1050},
    view: {camera: [-2.9, 1.35, 10.6], aim: [-1.75, 0.95, 0], field: 29, turned: 0.3},
  },
] satisfies {file: string; size: {width: number; height: number}; view: Partial<DuskShot>}[];

const wanted = process.argv[2];
const studio = await openStudio();

if (!wanted || wanted === 'parked') {
  for (const {file, distance} of CARS) {
    const shot = {...PARKED, distance, width: 2560, height: 1280, exposure: 1.05, shadow: 0.55};
    const picture = await studio.photograph({...shot, model: model(`${file}-boarding.glb`)});
    await sharp(picture)
      .resize(1280, 640)
      .composite([{input: FADING_GROUND, blend: 'dest-in'}])
      .png({compressionLevel: 9, palette: true, quality: 95, effort: 10})
      .toFile(join(ROOT, 'passenger/models', `${file}-preview.png`));
  }
}
if (!wanted || wanted === 'above') {
  mkdirSync(join(ROOT, 'shared/pictures'), {recursive: true});
  const above = {width: 768, height: 1216, from: null, distance: 0, field: 4.72, exposure: 0.85, shadow: 0.4};
  await sharp(await studio.photograph({...above, model: model('passenger-hyundai-boarding.glb')}))
    .resize(192, 304)
    .webp({quality: 88, alphaQuality: 95})
    .toFile(join(ROOT, 'shared/pictures/vehicle-plan.webp'));
}
if (!wanted || wanted === 'dusk') {
  for (const {file, size, view} of DUSK) {
    const shot: DuskShot = {
      ...size,
      ...view,
      rounds: 72,
      exposure: 0.86,
      model: model('passenger-hyundai-boarding.glb'),
    };
    await sharp(await studio.photographDusk(shot))
      .webp({quality: 84, effort: 6})
      .toFile(join(ROOT, 'passenger/media', file));
  }
}
await studio.close();

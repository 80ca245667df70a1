/** Measures the street's light for the reflections on a car in it: `npx tsx art/night-street.ts`. */
import {mkdirSync, writeFileSync} from 'node:fs';
import {join} from 'node:path';
import {ROOT} from '../build/page-scripts.ts';
import {radiancePicture} from './radiance.ts';
import {openStudio} from './studio/studio.ts';

const [width, height] = [1024, 512];
const studio = await openStudio();
const light = await studio.surveyStreet(width, height);
await studio.close();

const folder = join(ROOT, 'passenger/environments');
mkdirSync(folder, {recursive: true});
const picture = radiancePicture(light, width, height);
writeFileSync(join(folder, 'cobblestone-street-night-1k.hdr'), picture);
console.log(`cobblestone-street-night-1k.hdr: ${Math.round(picture.length / 1024)} KiB`);

/**
 * Pictures of the map's style alone, over the generated city: `npx tsx tests/map-look/pictures.ts <folder> [name]`.
 * With a name only the looks whose name contains it are taken.
 */
import {mkdirSync} from 'node:fs';
import {join} from 'node:path';
import {mobilityZoomPitchLimit} from '../../passenger/active/camera/camera.ts';
import type {DisplayMode} from '../../passenger/active/types.ts';
import {openMapPage} from './open.ts';

const [folder = 'dist/map-look', wanted = ''] = process.argv.slice(2);
const MODES: DisplayMode[] = ['2d', '3d'];
const THEMES = {dark: 0, dusk: 0.5, light: 1};

mkdirSync(folder, {recursive: true});
const {page, city, close} = await openMapPage();
const config = city.mapRecord;
for (const zoom of [12, 14, 16.4, 17.5]) {
  for (const [theme, themeWeight] of Object.entries(THEMES)) {
    for (const displayMode of MODES) {
      const name = `${displayMode}-${theme}-${zoom}`;
      if (!name.includes(wanted)) continue;
      const pitch = displayMode === '3d' ? Math.min(56, mobilityZoomPitchLimit(zoom, true)) : 0;
      const view = {zoom, pitch, themeWeight, displayMode, follow: false, booking: true};
      await page.evaluate(look => window.show(look), {...view, config, center: config.center});
      await page.screenshot({path: join(folder, `${name}.png`)});
      console.log(name);
    }
  }
}
await close();

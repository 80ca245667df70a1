/*
 * Moves a 3D map over a dense quarter and compares its frames with those of a bare map, then looks
 * at the longest task and at memory. The scene and its map are kept in the page as the global
 * pair, which has to exist before the first camera jump. Heap is read once from afar and once
 * close up, and the difference is what the close view keeps.
 */
import {openBench} from '../../tests/journeys/map-bench.ts';
import type {Bench, Figure} from '../bench.ts';
import {heap} from '../heap.ts';
import {longestTask} from '../trace.ts';
import {compareFrames, type Journey, travelFreely} from './map.ts';

export const title = 'The densest quarter, with everything on';

const MIB = 1_048_576;
/** Four hundred houses on a tenth of a square kilometre. */
const QUARTER = {center: [24.698, 42.1305] as [number, number], pitch: 55, bearing: 30};
const ACROSS: Journey = {east: 0.002, north: 0.0015, zoom: {from: 17.4, to: 17.4}};

export async function measure({browser, openPage}: Bench): Promise<Figure[]> {
  const page = await openPage({small: true});
  await page.route('**/api/public/client-version', route => route.abort()); // no new release in the middle
  await openBench(page);
  const look = (camera: object) =>
    page.evaluate(async next => {
      // The jump has no animation; waiting for stillness afterwards keeps unfinished work of this
      // view out of what is measured next.
      pair.ours.jumpTo(next);
      if (pair.scene) await bench.still(pair.scene);
    }, camera);

  await page.evaluate(async () => {
    const scene = bench.open({displayMode: '3d'});
    await bench.still(scene);
    const ours = scene.getMap();
    if (!ours) throw new Error('The map did not start');
    Object.assign(globalThis, {pair: {scene, ours}});
  });
  await look({...QUARTER, zoom: 15.5}); // too far for the close city
  const before = await heap(page);
  await look({...QUARTER, zoom: ACROSS.zoom.from});
  // An untimed trip along the same way comes first, so that work needed only once is not charged
  // to the timed ones.
  await page.evaluate(travelFreely, ACROSS);

  const frames = await compareFrames(page, ACROSS);
  const task = await longestTask(browser, page, () => page.evaluate(travelFreely, ACROSS), {own: true});
  // Back at the start of the journey, so the second heap reading belongs to a fixed view and not
  // to wherever the pan ended.
  await look({...QUARTER, zoom: ACROSS.zoom.from});
  const kept = (await heap(page)) - before;
  const budget = await page.evaluate(() => pair.scene?.resourceBudget.stats());
  await page.context().close();
  if (!budget) throw new Error('The map is gone');

  // Percent of the cold limit: 50 MiB committed of 200 MiB gives 25.
  const share = (part: number) => (100 * part) / budget.coldLimitBytes;
  return [
    {what: 'frame of a pan, middle one', value: frames.ours, unit: 'ms'},
    {what: "the same of the renderer's bare map, same tiles", value: frames.bare, unit: 'ms'},
    {what: 'ours to bare', value: 100 * frames.ratio, unit: '%', limit: 150},
    {what: 'longest task of the page during the pan', value: task, unit: 'ms', limit: 50},
    {
      what: 'memory set aside for what can be made again',
      value: share(budget.committedColdBytes),
      unit: '%',
      limit: 100,
    },
    {
      what: 'memory that the close city keeps on the page',
      value: kept / MIB,
      unit: 'MiB',
      limit: budget.coldLimitBytes / MIB,
    },
  ];
}

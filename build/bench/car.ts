/*
 * Measures what it costs to put the 3D car on the map and what stays once it has gone.
 * `openStreet` starts a navigation view without the car and leaves a global `street` in the page.
 * `measure` traces one arrival, then lets cars come and go between two readings of the heap.
 * Bringing and dropping take turns, and both wait until the map is still.
 */
import {openBench} from '../../tests/journeys/map-bench.ts';
import type {Bench, Figure} from '../bench.ts';
import {heap} from '../heap.ts';
import {longestTask} from '../trace.ts';

export const title = "The passenger's car on the map";

const CARS = 20;

export async function measure({browser, openPage}: Bench): Promise<Figure[]> {
  const page = await openPage({small: true});
  await page.route('**/api/public/client-version', route => route.abort()); // no new release in the middle
  await openBench(page);
  await page.evaluate(openStreet);

  const task = await longestTask(browser, page, () => page.evaluate(() => street.bringCar()), {own: true});
  await page.evaluate(() => street.dropCar());
  // One car has already come and gone, so what is loaded only once is not taken for a leak.
  const before = await heap(page);
  for (let car = 0; car < CARS; car++) {
    await page.evaluate(() => street.bringCar());
    await page.evaluate(() => street.dropCar());
  }
  const kept = (await heap(page)) - before;
  await page.context().close();
  return [
    {what: 'longest task of the page while a car is set up', value: task, unit: 'ms', limit: 50},
    {what: `memory that stays after ${CARS} cars have come and gone`, value: kept / 1024, unit: 'KiB', limit: 4096},
  ];
}

interface Street {
  bringCar(): Promise<void>;
  dropCar(): Promise<void>;
}

declare global {
  var street: Street;
}

/** A close 3D view that waits for its car. */
async function openStreet(): Promise<void> {
  const [lat, lng] = [42.1425, 24.75368];
  const scene = bench.open({mode: 'navigation', bookingMap: false, displayMode: '3d', center: [lat, lng], zoom: 18.6});
  let allowed = false;
  const eligible = scene.vehicleModelEligible.bind(scene);
  // The scene asks this before it shows a model. The original is bound first, as the new function
  // still calls it: permission alone does not make an unfit view eligible.
  scene.vehicleModelEligible = () => allowed && eligible();
  await bench.still(scene);
  scene.setPose({lat, lng, heading: 174, ts: 1000}, true);
  await bench.still(scene);

  const apply = () => scene.rendering.applyQuality({preserveView: true});
  Object.assign(globalThis, {
    street: {
      async bringCar() {
        allowed = true;
        await apply();
        while (!scene.model.ready) await new Promise(resolve => setTimeout(resolve, 20));
        await bench.still(scene);
      },
      async dropCar() {
        // Withdrawn before the layer goes, so that the scene has no leave to bring the car back
        // meanwhile.
        allowed = false;
        scene.getMap()?.removeLayer('vehicle-3d');
        scene.model.leaveMap();
        await bench.still(scene);
      },
    } satisfies Street,
  });
}

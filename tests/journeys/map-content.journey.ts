/*
 * Runs real map scenes in the browser and checks what they show: the trip, the flag's label, the
 * camera and the flat map used without WebGL. Each test opens the bench, builds a scene inside
 * `page.evaluate`, waits for it to rest and returns plain values to assert. `TRIP` is handed over
 * as an argument, since code run in the page cannot reach the constants of this module. Pixel
 * expectations depend on the viewport of 300 by 420 at scale 1.
 */
import type {LatLng, LatLngPair} from '../../shared/mobility-map/contract.ts';
import {openBench} from './map-bench.ts';
import {expect, test} from './service.ts';

// Small, because the graphics are computed in software here.
test.use({viewport: {width: 300, height: 420}, deviceScaleFactor: 1});
test.setTimeout(120_000);

const PICKUP: LatLng = {lat: 42.1437, lng: 24.7496};
const DROPOFF: LatLng = {lat: 42.1405, lng: 24.7466};
/**
 * South along 24.7496, west along 42.142, then south again. The middle leg is the one whose colour
 * is sampled below.
 */
const ROUTE: LatLngPair[] = [
  [PICKUP.lat, PICKUP.lng],
  [42.142, 24.7496],
  [42.142, 24.7466],
  [DROPOFF.lat, DROPOFF.lng],
];
const TRIP = {pickup: PICKUP, dropoff: DROPOFF, route: ROUTE};

test('a trip stays on the map through a new start, and the map comes to rest with it', async ({
  page,
  consoleProblems,
}) => {
  await openBench(page, consoleProblems);
  const seen = await page.evaluate(async ({pickup, dropoff, route}) => {
    const scene = bench.open({center: [pickup.lat, pickup.lng]});
    scene.setPoints([{...pickup, kind: 'pickup', label: 'Вземане'}]); // all of it before there is a map
    scene.setTarget(dropoff, {kind: 'dropoff', label: 'Мол Пловдив, главен вход'});
    scene.setRoute(route, {reveal: true});

    const look = async () => {
      // No animation, so the view is final before the map is measured.
      scene.fitBounds(route, {padding: {top: 90, left: 24, right: 24, bottom: 150}, duration: 0});
      await bench.still(scene);
      const map = scene.getMap();
      const points = map?.queryRenderedFeatures({layers: ['journey-point-circles']}).length;
      /** The colour half way along the trip. */
      const ink = () =>
        new Promise<string>(resolve => {
          // The pixel is read within the render event, because WebGL may clear its drawing buffer
          // once the frame has been shown. `triggerRepaint` below makes sure that a frame comes.
          map?.once('render', () => {
            // MapLibre takes longitude first, while the route's pairs have latitude first. The
            // point is (24.7496 + 24.7466) / 2 = 24.7481 at latitude 42.142, half way along the
            // western leg.
            const {x = 0, y = 0} = map.project([(pickup.lng + dropoff.lng) / 2, route[1]?.[0] ?? 0]);
            const pixel = new Uint8Array(4);
            const gl = map.getCanvas().getContext('webgl2');
            // WebGL counts rows from the bottom and `project` from the top, hence the subtraction.
            // It holds without scaling because one CSS pixel is one buffer pixel here.
            gl?.readPixels(x, gl.drawingBufferHeight - y, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, pixel);
            resolve(pixel.join());
          });
          map?.triggerRepaint();
        });
      const onRoute = await ink();
      scene.setRoute([]);
      // The same pixel without the route; a different colour proves that the line was drawn there.
      const onStreet = await ink();
      scene.setRoute(route);
      await bench.still(scene);
      const flag = document.querySelector('.mobility-flag-ground')?.getBoundingClientRect();
      const foot = map?.project([dropoff.lng, dropoff.lat]);
      // A missing flag or map gives 99, which fails the limit of 2 pixels below.
      const away = flag && foot ? Math.hypot(flag.x + flag.width / 2 - foot.x, flag.y + flag.height / 2 - foot.y) : 99;
      const label = document.querySelector('.mobility-flag-label')?.getBoundingClientRect();
      return {
        points,
        routeShown: onRoute !== onStreet,
        flagInPlace: away < 2,
        labelInside: label !== undefined && label.left >= 11 && label.right <= innerWidth - 11,
      };
    };
    const first = await look();
    // Nothing is set again before the second look except the route that `look` itself toggles, so
    // the points and the target must outlive the restart.
    scene.retry();
    const again = await look();

    // Counts renders during one second of rest; a single one means something keeps the map
    // drawing.
    let frames = 0;
    scene.getMap()?.on('render', () => frames++);
    await new Promise(resolve => setTimeout(resolve, 1000));
    return {first, again, frames};
  }, TRIP);
  const all = {points: 1, routeShown: true, flagInPlace: true, labelInside: true};
  expect(seen).toEqual({first: all, again: all, frames: 0});
  expect(consoleProblems).toEqual([]);
});

test('a name slides aside at the edge of the map and goes with its flag', async ({page}) => {
  await openBench(page);
  const labels = await page.evaluate(async ({dropoff}) => {
    const scene = bench.open({center: [dropoff.lat, dropoff.lng]});
    scene.setTarget(dropoff, {label: 'Централна гара Пловдив'});
    await bench.still(scene);
    const map = scene.getMap();
    const seen: (number | null)[] = [];
    // Places for the flag across a map 300 pixels wide: the middle, near each edge, beyond the
    // left edge, and the middle again.
    for (const x of [150, 8, 292, -20, 150]) {
      // Pans by the difference: a flag at 150 that should stand at 8 needs 142 pixels.
      map?.panBy([map.project([dropoff.lng, dropoff.lat]).x - x, 0], {duration: 0});
      await new Promise(resolve => setTimeout(resolve, 100));
      const {
        left = 0,
        right = 0,
        width = 0,
      } = document.querySelector('.mobility-flag-label')?.getBoundingClientRect() ?? {};
      // The smaller of the two gaps to the edges, or 0 when the label is absent or has no width.
      seen.push(width && Math.round(Math.min(left, innerWidth - right)));
    }
    return seen;
  }, TRIP);
  // The gap in the middle depends on the width of the text, so it is measured instead of written
  // down. Near an edge the label stops 12 pixels short of it, and it is gone once the flag is
  // outside.
  const [middle] = labels;
  expect(middle).toBeGreaterThan(12);
  expect(labels).toEqual([middle, 12, 12, 0, middle]);
});

test('the camera rides with the car until a hand moves the map', async ({page}) => {
  await openBench(page);
  await page.evaluate(async ({pickup, route}) => {
    const follows: boolean[] = [];
    const scene = bench.open({
      mode: 'navigation',
      bookingMap: false,
      center: [pickup.lat, pickup.lng],
      onFollow: following => follows.push(following),
    });
    // Kept on the page because `evaluate` returns only copies, and `view` needs the living scene
    // and its list later.
    Object.assign(globalThis, {scene, follows});
    await bench.still(scene);
    scene.setRoute(route);
    scene.setPose({...pickup, heading: 180, ts: 1000});
    await new Promise(resolve => setTimeout(resolve, 100));
    scene.recenter();
    scene.setPose({lat: 42.1425, lng: pickup.lng, heading: 180, ts: 3000});
    // The two poses are stamped 2000 apart, so the wait outlasts the drive between them.
    await new Promise(resolve => setTimeout(resolve, 2600));
    await bench.still(scene);
  }, TRIP);
  const view = () =>
    page.evaluate(() => {
      const {scene, follows} = globalThis as unknown as {scene: ReturnType<typeof bench.open>; follows: boolean[]};
      const {lat} = scene.getCenter();
      return {lat: Number(lat.toFixed(4)), follows, car: document.querySelectorAll('.mobility-taxi-plan').length};
    });
  expect(await view()).toEqual({lat: 42.1425, follows: [true], car: 1});

  await page.mouse.move(150, 200);
  await page.mouse.down();
  // Intermediate moves make this a drag of 60 pixels instead of one jump.
  await page.mouse.move(150, 260, {steps: 4});
  await page.mouse.up();
  const left = await view();
  expect(left.follows).toEqual([true, false]);
  expect(left.lat).toBeLessThan(42.1425); // the car drives south, and so the map stands on its head
});

test('a camera that is asked to tilt on its way arrives at its place', async ({page}) => {
  await openBench(page);
  const arrived = await page.evaluate(async ({pickup, dropoff}) => {
    const scene = bench.open({center: [pickup.lat, pickup.lng], zoom: 13});
    await bench.still(scene);
    // Not awaited yet, so that the tilt on the next line falls into the middle of the move. If the
    // tilt stopped the camera, it would end short of the drop-off.
    const move = scene.setCenter([dropoff.lat, dropoff.lng], 16.8);
    scene.setDisplayMode('3d', {persist: false});
    await move;
    await bench.still(scene);
    const {lat, lng} = scene.getCenter();
    const map = scene.getMap();
    return [lat.toFixed(4), lng.toFixed(4), map?.getZoom().toFixed(1), (map?.getPitch() ?? 0) > 30];
  }, TRIP);
  expect(arrived).toEqual(['42.1405', '24.7466', '16.8', true]);
});

test('the flat map shows the same trip and takes taps, but no markup', async ({page}) => {
  await openBench(page);
  const seen = await page.evaluate(async ({pickup, dropoff, route}) => {
    const {getContext} = HTMLCanvasElement.prototype;
    // Refuses WebGL before the scene is opened, which leads it to the flat map; other kinds of
    // context still reach the saved original. It has to be a `function`, since `this` is the
    // canvas.
    HTMLCanvasElement.prototype.getContext = function (this: HTMLCanvasElement, kind: string, ...rest: unknown[]) {
      return kind.startsWith('webgl') ? null : getContext.call(this, kind as '2d', ...(rest as []));
    } as typeof getContext;
    const scene = bench.open({center: [pickup.lat, pickup.lng], operationalDriver: true});
    const taps: unknown[] = [];
    scene.on('pointclick', ({point}) => taps.push(point['kind' as never]));
    scene.setPoints([{...pickup, kind: 'pickup'}]);
    scene.setTarget(dropoff);
    scene.setRoute(route);
    // Were this parsed as markup, the broken image would set `harmed`. It has to appear as plain
    // text.
    const evil = '<img src=x onerror="window.harmed = true">';
    scene.setFleet([{id: 1, ...dropoff, label: evil, state: evil}]);
    await scene.ready;
    // The middle of a map 420 high is 210, and 60 up from there gives the 150 expected of the pin
    // below.
    await scene.setCenter([pickup.lat, pickup.lng], 16, {offset: [0, -60], duration: 0});
    const pin = document.querySelector<HTMLElement>('.pin-a');
    const {y = 0, height = 0} = pin?.getBoundingClientRect() ?? {};
    pin?.click();
    scene.setPose({...pickup, heading: 90, ts: 1000});
    await new Promise(resolve => setTimeout(resolve, 300));
    return {
      pins: document.querySelectorAll('.pin-a, .pin-b').length,
      lines: document.querySelectorAll('.leaflet-overlay-pane path').length,
      turned: document.querySelector<HTMLElement>('.car-marker .mobility-taxi-plan')?.style.rotate,
      pickupAt: Math.round(y + height / 2),
      label: document.querySelector('.marker-label')?.textContent === evil,
      harmed: 'harmed' in globalThis,
      taps,
    };
  }, TRIP);
  // `toMatchObject` passes over `lines` and `pickupAt`, which are checked as ranges below.
  expect(seen).toMatchObject({pins: 2, turned: '90deg', label: true, harmed: false, taps: ['pickup']});
  expect(seen.lines).toBeGreaterThanOrEqual(2);
  expect(Math.abs(seen.pickupAt - 150)).toBeLessThanOrEqual(2);
});

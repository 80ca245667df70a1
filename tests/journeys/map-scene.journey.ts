/*
 * Opens map scenes in a real browser page, disturbs them and checks what is left. Each test loads
 * the bench page with openBench and then works inside page.evaluate, where the global bench opens
 * scenes, waits until they are still and collects their reports. Only plain data come back to the
 * runner, so scenes and maps are reduced to numbers, strings and flags before they are compared.
 * Several tests replace getContext or lose the WebGL context on purpose, and the order of loss,
 * calls and restore is what they are about.
 */
import type {CloseCity} from '../../passenger/active/map-scene/city-parts.ts';
import type {MapScene} from '../../passenger/active/map-scene/map-scene.ts';
import type {SceneLayer} from '../../passenger/active/types.ts';
import {openBench} from './map-bench.ts';
import {expect, test} from './service.ts';

// Small, because the graphics are computed in software here.
test.use({viewport: {width: 300, height: 420}, deviceScaleFactor: 1});
// Must stay above the longest waits in one test: the one without a network may poll for 30 s and
// then for 60 s.
test.setTimeout(120_000);

for (const displayMode of ['2d', '3d'] as const) {
  test(`a still map in ${displayMode} draws nothing`, async ({page, consoleProblems}) => {
    await openBench(page, consoleProblems);
    // The function runs in the page and can't see the variables of the test, so the mode goes in
    // as an argument.
    const frames = await page.evaluate(async mode => {
      const {open, still} = bench;
      const scene = open({displayMode: mode, zoom: 17});
      await still(scene);
      let drawn = 0;
      // Counted only from here, after the scene has come to rest. The frames of the start itself
      // don't matter.
      scene.getMap()?.on('render', () => drawn++);
      await new Promise(resolve => setTimeout(resolve, 1500));
      return {drawn, exactStreets: scene.getMap()?.querySourceFeatures('road-details').length};
    }, displayMode);
    expect(frames).toEqual({drawn: 0, exactStreets: expect.any(Number)});
    // Keeps an empty map from passing as a still one: a map without streets would draw nothing
    // either.
    expect(frames.exactStreets).toBeGreaterThan(10);
    expect(await page.evaluate(() => bench.reports.at(-1))).toBe('1 ready');
    expect(consoleProblems).toEqual([]);
  });
}

/**
 * Each function is sent to the page as its source text, so it may use only its argument and the
 * globals of the page. An import or a constant of this module would be undefined there.
 */
const DISTURBANCES: Record<string, (scene: MapScene) => unknown> = {
  retry: scene => scene.retry(),
  flat: scene => scene.setDisplayMode('2d', {chunked: true}),
  tilted: scene => scene.setDisplayMode('3d', {chunked: true}),
  tiltedNow: scene => scene.setDisplayMode('3d'),
  light: () => document.dispatchEvent(new CustomEvent('themechange', {detail: 'light'})),
  dark: () => document.dispatchEvent(new CustomEvent('themechange', {detail: 'dark'})),
  covered: scene => scene.setCovered(true),
  uncovered: scene => scene.setCovered(false),
  suspended: scene => scene.suspend(),
  photographs: scene => scene.setSatellite(true),
  streetsAgain: scene => scene.setSatellite(false),
  quality: scene => scene.setQuality('medium'),
  // The context returns after 60 ms, while three of four pauses in disorder are shorter than that.
  // The next disturbances therefore often meet a scene whose context is still lost. Without a map
  // or a context the optional calls do nothing.
  loseGpu(scene) {
    const gl = scene.getMap()?.getCanvas().getContext('webgl2');
    const loss = gl?.getExtension('WEBGL_lose_context');
    loss?.loseContext();
    setTimeout(() => loss?.restoreContext(), 60);
  },
};

/** Chosen by a small generator of its own, so that a failure can be repeated. */
function disorder(seed: number, length: number): [name: string, after: number][] {
  // Must not be 0 or a multiple of the modulus, for the state would then stay 0 and every draw
  // with it.
  let state = seed;
  const next = (below: number) => {
    // The product stays under about 1.04e14, well within the integers that a number holds exactly,
    // so a seed gives the same row on every machine.
    state = (state * 48_271) % 2_147_483_647;
    return state % below;
  };
  // The order and the number of the keys decide what a seed means. A disturbance that is added or
  // moved changes the rows of all the seeds.
  const kinds = Object.keys(DISTURBANCES);
  // Each step draws three times: the kind, whether the pause is a long one, and the pause. Seed 11
  // first gives 530981, which leaves 9 when divided by the 13 kinds: photographs. The second draw
  // leaves 2 of 4, so the pause is short, and the third makes it 24 ms.
  return Array.from({length}, () => [kinds[next(kinds.length)] ?? 'retry', next(4) === 0 ? next(700) : next(60)]);
}

test.describe(() => {
  test.use({bypassCSP: true}); // the disturbances come as text

  for (const [seed, mode] of [
    [11, '3d'],
    [23, '2d'],
    [37, '3d'],
    [58, '2d'],
  ] as const) {
    test(`whatever comes in the middle of a start, one living map is left in ${mode} (${seed})`, async ({page}) => {
      await openBench(page);
      const steps = disorder(seed, 24);
      // Functions can't be passed to the page, but their text can.
      const sources = Object.fromEntries(Object.entries(DISTURBANCES).map(([name, act]) => [name, act.toString()]));
      const left = await page.evaluate(
        async ([order, acts, last]) => {
          const {open, still, reports} = bench;
          const scene = open();
          for (const [name, after] of order) {
            const source = acts[name] ?? '';
            // An arrow function is an expression already and is returned as it is. A method such
            // as loseGpu has the text "loseGpu(scene) {", which is no expression by itself, so the
            // word function is put before it.
            const act = new Function(
              `return ${/^(async )?\w+\(\w*\) \{/.test(source) ? `function ${source}` : source}`,
            )();
            // What the act returns is not awaited, so the next disturbance may come while this one
            // is still at work.
            act(scene);
            await new Promise(resolve => setTimeout(resolve, after));
          }
          // The row may end covered and in either mode. These two calls give all rows the same
          // known end, so that one expectation fits them.
          scene.setCovered(false);
          scene.setDisplayMode(last);
          // Longer than the 60 ms after which loseGpu gives the context back, in case that was the
          // last step and its pause was short.
          await new Promise(resolve => setTimeout(resolve, 300));
          await still(scene);
          // Everything is read before destroy, since the checks after it expect an empty bench.
          const alive = {
            canvases: document.querySelectorAll('.bench-map canvas.maplibregl-canvas').length,
            credits: document.querySelectorAll('.bench-map .map-credit-line').length,
            painted: scene.hasGeography(),
            mode: scene.getDisplayMode(),
            tilted: (scene.getMap()?.getPitch() ?? 0) > 0,
            last: reports.at(-1),
          };
          scene.destroy();
          // Reports are counted from the end of destroy. The calls and the theme event that follow
          // reach a dead scene, and neither a report nor an element may come of them within 800
          // ms.
          const told = reports.length;
          scene.setDisplayMode('2d');
          scene.retry();
          document.dispatchEvent(new CustomEvent('themechange', {detail: 'dark'}));
          await new Promise(resolve => setTimeout(resolve, 800));
          return {...alive, late: reports.length - told, leftovers: document.querySelectorAll('.bench-map *').length};
        },
        [steps, sources, mode] as const,
      );
      // The steps are the message of the assertion, so a failure prints the row that led to it.
      expect(left, JSON.stringify(steps)).toEqual({
        canvases: 1,
        credits: 1,
        painted: true,
        mode,
        tilted: mode === '3d',
        last: '1 ready',
        late: 0,
        leftovers: 0,
      });
    });
  }
});

test('what a map could not get without a network comes by itself afterwards', async ({page, context}) => {
  await openBench(page);
  await page.evaluate(async () => {
    const scene = bench.open({displayMode: '3d', zoom: 16.5});
    await bench.still(scene);
    // A scene can't be returned to the runner. Kept on the global object, it outlives this call
    // and the later ones find it there.
    Object.assign(globalThis, {scene});
  });
  /** The sources of tiles that the view lacks, and of those that were given up. */
  const gaps = () =>
    page.evaluate(() => {
      // Read anew at each poll, with the map that the scene has at that moment.
      const {scene} = globalThis as unknown as {scene: MapScene};
      const sources = Object.entries(scene.getMap()?.style.tileManagers ?? {});
      // Answers with the ids of the sources that have at least one tile in view for which the test
      // holds. It reads internal fields of MapLibre, so an upgrade of the library may need a
      // change here.
      const having = (is: (tile: {state: string; hasData(): boolean}) => boolean) =>
        sources.filter(([, tiles]) => tiles._inViewTiles.getAllTiles().some(is)).map(([id]) => id);
      return {lacking: having(tile => !tile.hasData()), lost: having(({state}) => state === 'errored')};
    });
  await context.setOffline(true);
  // Moves the view while there is no network, so that the tiles it now needs have to be requested
  // in vain.
  await page.evaluate(() => {
    const {scene} = globalThis as unknown as {scene: MapScene};
    scene.getMap()?.jumpTo({center: [24.71, 42.15]});
  });
  // The network may return only after a tile has been given up. Earlier, a request that was merely
  // late could fill the gap and nothing would have been recovered.
  await expect.poll(async () => (await gaps()).lost.length, {timeout: 30_000}).toBeGreaterThan(0);
  await context.setOffline(false);
  // Nothing is called on the scene in between: the map has to ask again of its own accord. Both
  // lists must be empty in the same reading.
  await expect.poll(gaps, {timeout: 60_000}).toEqual({lacking: [], lost: []});
});

test('twenty maps, opened and closed at every stage, leave nothing behind', async ({page, consoleProblems}) => {
  await openBench(page, consoleProblems);
  await page.evaluate(() => {
    // Replaced before the first map is opened, so that every WebGL2 context made through it is
    // known. Weak references are needed, because a plain set would itself keep the contexts alive.
    // A canvas asked twice is noted twice, which does no harm when the expected count is 0.
    const {getContext} = HTMLCanvasElement.prototype;
    const made = new Set<WeakRef<WebGL2RenderingContext>>();
    HTMLCanvasElement.prototype.getContext = function (this: HTMLCanvasElement, ...asked: [string]) {
      const context = getContext.apply(this, asked);
      if (context instanceof WebGL2RenderingContext) made.add(new WeakRef(context));
      return context;
    } as typeof getContext;
    Object.assign(globalThis, {made});
  });
  const openings = (count: number) =>
    page.evaluate(async times => {
      const refs: WeakRef<object>[] = [];
      // The index spreads the openings over four stages. Of each four, the first is destroyed at
      // once, the second when it is ready, and the other two after a rendered picture as well.
      // Even ones are flat and odd ones are tilted.
      for (let i = 0; i < times; i++) {
        const scene = bench.open({displayMode: i % 2 ? '3d' : '2d'});
        if (i % 4) await scene.ready;
        if (i % 4 > 1) await scene.whenRendered();
        // A scene that is closed at once may have no map yet, so an opening adds one reference or
        // two.
        const map = scene.getMap();
        refs.push(new WeakRef(scene), ...(map ? [new WeakRef(map)] : []));
        scene.destroy();
        document.querySelector('.bench-map')?.remove();
      }
      // The second call overwrites the references of the first, so the four maps of the warm-up
      // are not among those examined at the end.
      Object.assign(globalThis, {refs});
      return refs.length;
    }, count);

  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Performance.enable');
  const left = async () => {
    await page.waitForTimeout(1600); // timers that were running may end
    // Collected after the wait, because a running timer still holds what its callback uses.
    // Without a collection the counters would include objects that nobody can reach.
    await page.requestGC();
    const {metrics} = await devtools.send('Performance.getMetrics');
    // An unknown metric becomes NaN, and no comparison with NaN holds. A counter that the browser
    // doesn't offer fails the test instead of passing as 0.
    const metric = (name: string) => metrics.find(each => each.name === name)?.value ?? Number.NaN;
    return {listeners: metric('JSEventListeners'), nodes: metric('Nodes'), heap: metric('JSHeapUsedSize')};
  };

  await openings(4); // what the engine makes once for the page
  const before = await left();
  // Fifteen of the twenty scenes wait until they are ready. More than 30 references mean that over
  // ten of the scenes really had a map to leave behind.
  expect(await openings(20)).toBeGreaterThan(30);
  const after = await left();
  const alive = await page.evaluate(() => {
    const {refs, made} = globalThis as unknown as {
      refs: WeakRef<object>[];
      made: Set<WeakRef<WebGL2RenderingContext>>;
    };
    // A collected object yields undefined and is dropped. The names of the others show in a
    // failure what was kept.
    return {
      objects: refs.map(ref => ref.deref()?.constructor.name).filter(Boolean),
      contexts: [...made].filter(ref => ref.deref()?.isContextLost() === false).length,
    };
  });
  expect(alive.objects.length).toBeLessThanOrEqual(2); // the engine remembers the last map that it worked on
  expect(alive.contexts).toBe(0);
  // The bounds are set against twenty maps: one listener left by each would make 20, two nodes by
  // each would make 40, and 4 MB allows no more than 200 kB for each.
  expect(after.listeners - before.listeners).toBeLessThan(10);
  expect(after.nodes - before.nodes).toBeLessThan(40);
  expect(after.heap - before.heap).toBeLessThan(4_000_000);
  expect(consoleProblems).toEqual([]);
});

test('a lost graphics context comes back with the same view and every layer', async ({page}) => {
  await openBench(page);
  const seen = await page.evaluate(async () => {
    const {open, still, reports} = bench;
    const log: string[] = [];
    let coats = 0;
    /** A real layer, if a small one: it paints a corner of the screen. */
    const surfaceCoat = (): SceneLayer => {
      // Numbered by creation, so the log tells the layer of the first map from that of the map
      // built after the loss.
      const name = `coat ${++coats}`;
      let drawn = false;
      let tier = '';
      return {
        id: 'world-surface-materials',
        type: 'custom',
        renderingMode: '3d',
        // A layer added to a context that is already lost would leave "too late" in the log, and
        // the exact comparison at the end would fail.
        onAdd: (_, gl) => log.push(`${name} added ${gl.isContextLost() ? 'too late' : ''}`.trim()),
        render(gl) {
          // The scissor limits the clearing to a corner of 20 by 20 pixels. Without it the whole
          // map would be wiped, and left on it would also cut off whatever is drawn next.
          gl.enable(gl.SCISSOR_TEST);
          gl.scissor(0, 0, 20, 20);
          gl.clearColor(1, 0, 0, 1);
          gl.clear(gl.COLOR_BUFFER_BIT);
          gl.disable(gl.SCISSOR_TEST);
          // Only the first frame is noted, since the number of frames varies from run to run.
          if (!drawn) log.push(`${name} drawn`);
          drawn = true;
        },
        onRemove: () => log.push(`${name} removed`),
        setQuality(quality) {
          // Only a change of quality is noted, so repeated calls with the same one don't lengthen
          // the log.
          if (tier !== quality) log.push(`${name} ${quality}`);
          tier = quality;
        },
      };
    };
    // The scene takes latitude first, but MapLibre's own jumpTo below takes longitude first.
    const scene = open(
      {displayMode: '3d', zoom: 17, center: [42.1501, 24.7505]},
      {loadCloseCity: async () => ({surfaceCoat})},
    );
    await still(scene);
    const before = scene.getMap();
    // Moves away from the options of the opening, so that a map rebuilt from those alone would
    // show the wrong place and zoom.
    before?.jumpTo({center: [24.76, 42.145], zoom: 16.5, bearing: 12, pitch: 40});
    await still(scene);

    const loss = before?.getCanvas().getContext('webgl2')?.getExtension('WEBGL_lose_context');
    loss?.loseContext();
    // The browser announces the loss in an event of its own, later than the call. The pause lets
    // the scene hear of it before the calls below.
    await new Promise(resolve => setTimeout(resolve, 100));
    // Callers go on as if nothing had happened.
    scene.setRoute([
      [42.145, 24.76],
      [42.146, 24.761],
    ]);
    scene.setPoints([{lat: 42.145, lng: 24.76, kind: 'pickup'}]);
    scene.setTarget({lat: 42.146, lng: 24.761});
    scene.setDisplayMode('2d');
    // The mode goes to flat and back while there is no context to draw with, and the map built
    // afterwards has to be tilted.
    scene.setDisplayMode('3d');
    scene.setTheme('light');
    scene.resize();
    scene.setViewportInsets({bottom: 200});
    loss?.restoreContext();
    await new Promise(resolve => setTimeout(resolve, 100));
    await still(scene);

    const after = scene.getMap();
    const {lng, lat} = scene.getCenter() as {lng: number; lat: number};
    // Three decimals of a degree are about 100 m, which leaves room for rounding in the camera.
    // Without a map the missing values become NaN and match nothing.
    const view = [lng, lat, after?.getZoom(), after?.getBearing()].map(value => Number(value?.toFixed(3)));
    const tilted = (after?.getPitch() ?? 0) > 0;
    const order = after?.getLayersOrder() ?? [];
    const below = order.indexOf('world-surface-materials') < order.indexOf('building-flat');
    scene.destroy();
    return {replaced: before !== after, view, tilted, log, below, reports};
  });
  // The order matters: the route is reported while the context is lost, and the error is withdrawn
  // before loading begins again.
  expect(seen.reports).toEqual([
    '1 loading: Зареждаме Пловдив',
    '1 ready',
    '1 error: Графичният режим е прекъснат. Опитай отново.',
    '1 route',
    '1 error', // withdrawn
    '1 loading: Зареждаме Пловдив',
    '1 ready',
  ]);
  // The bearing of 12 is not expected back. Centre and zoom survive the two changes of mode, while
  // the bearing ends at 0.
  expect(seen).toMatchObject({replaced: true, view: [24.76, 42.145, 16.5, 0], tilted: true, below: true});
  const life = (name: string) => ['added', 'high', 'drawn', 'removed'].map(step => `${name} ${step}`);
  // Compared as one list, so the first coat must be removed before the second is added, and each
  // step may occur only once. The quality has to be set before the first frame.
  expect(seen.log).toEqual([...life('coat 1'), ...life('coat 2')]);
});

test('a map whose graphics come back in another light is built again, also with the close city on it', async ({
  page,
}) => {
  await openBench(page);
  const seen = await page.evaluate(async () => {
    const scene = bench.open({displayMode: '3d', zoom: 17});
    await bench.still(scene);
    // The close city may come later than the first stillness. There is no limit here except the
    // timeout of the test.
    while (!scene.layers.buildingShadows) await new Promise(resolve => setTimeout(resolve, 100));
    scene.setDisplayMode('2d');
    await bench.still(scene);
    const before = scene.getMap();
    // Emptied in place, so that the same array goes on filling and its first entries are those
    // after the loss.
    bench.reports.length = 0;
    const loss = before?.getCanvas().getContext('webgl2')?.getExtension('WEBGL_lose_context');
    loss?.loseContext();
    await new Promise(resolve => setTimeout(resolve, 100));
    // The opposite of the present theme, whichever that is, so the event always brings a change.
    // It comes between loss and restore, when the old map can no longer be repainted.
    document.dispatchEvent(new CustomEvent('themechange', {detail: scene.look.theme === 'dark' ? 'light' : 'dark'}));
    loss?.restoreContext();
    await new Promise(resolve => setTimeout(resolve, 100));
    // Only the first three, because how far the new start gets within 100 ms differs between
    // machines.
    return {replaced: scene.getMap() !== before, reports: bench.reports.slice(0, 3)};
  });
  const told = ['1 error: Графичният режим е прекъснат. Опитай отново.', '1 error', '1 loading: Зареждаме Пловдив'];
  expect(seen).toEqual({replaced: true, reports: told});
});

test('a frame that a covered map draws for its picture has everything that a seen one has', async ({page}) => {
  await openBench(page);
  const graded = await page.evaluate(async () => {
    const seen: boolean[] = [];
    const scene = bench.open(
      {displayMode: '3d', zoom: 15},
      {
        atmosphere: ({screenGrade}) => ({
          id: 'grade',
          type: 'custom',
          renderingMode: '2d',
          onAdd() {},
          onRemove() {},
          // Called in each frame, so the list holds one answer for every frame drawn.
          render: () => void seen.push(screenGrade()),
        }),
      },
    );
    await bench.still(scene);
    // Marks where the frames of the covered map begin.
    const before = seen.length;
    scene.setCovered(true);
    await scene.whenRendered();
    return [...new Set(seen.slice(before))];
  });
  // One true and nothing else: a single frame without the grade would add false, and no frame at
  // all would leave the list empty.
  expect(graded).toEqual([true]);
});

test('a camera that comes closer sees the streets as wide as they are, before their tiles are read again', async ({
  page,
}) => {
  await openBench(page);
  const [atOnce, afterwards] = await page.evaluate(async () => {
    const scene = bench.open({zoom: 14, center: [42.1455, 24.7488], theme: 'light'}); // the page's own follows the sun
    await bench.still(scene);
    const map = scene.getMap();
    if (!map) throw new Error('No map');
    // Leaves of the street layers only the one named roads, and the next line makes it pure red,
    // so that streets can be counted by colour.
    for (const id of map.getLayersOrder()) if (id.startsWith('roads-')) map.removeLayer(id);
    map.setPaintProperty('roads', 'line-color', '#ff0000');
    await bench.still(scene);

    const streets = () => {
      // Drawn and read in one task. Once the browser has shown a frame it may clear the drawing
      // buffer, and a later reading would find nothing.
      map.redraw();
      const {width, height} = map.getCanvas();
      const pixels = new Uint8Array(4 * width * height);
      map.getCanvas().getContext('webgl2')?.readPixels(0, 0, width, height, 0x1908, 0x1401, pixels);
      // Four bytes make a pixel, and i % 4 === 0 picks the red one, with green right after it.
      // What is counted are pixels with much red and little green, so pale or white ground stays
      // out.
      return pixels.filter((red, i) => i % 4 === 0 && red > 200 && (pixels[i + 1] ?? 0) < 60).length;
    };
    // Three levels closer is eight times as large. The count follows without an await, so it sees
    // the old tiles at the new zoom.
    map.jumpTo({zoom: 17});
    const now = streets();
    await bench.still(scene);
    return [now, streets()];
  });
  // Comes before the ratio, which would mean little if there were hardly any street in view.
  expect(afterwards).toBeGreaterThan(1000);
  // With 2000 red pixels in the end, more than 1700 must be there at once.
  expect(atOnce / afterwards).toBeGreaterThan(0.85);
});

test('a device without the renderer gets the flat map with all that was asked for', async ({page}) => {
  await openBench(page);
  const seen = await page.evaluate(async () => {
    const {getContext} = HTMLCanvasElement.prototype;
    // Refuses only the WebGL kinds, as a device without them does. Other kinds still get their
    // context.
    HTMLCanvasElement.prototype.getContext = function (this: HTMLCanvasElement, kind: string, ...rest: unknown[]) {
      return kind.startsWith('webgl') ? null : getContext.call(this, kind as '2d', ...(rest as []));
    } as typeof getContext;
    const modes: unknown[] = [];
    // Takes all arguments as a list, so that a call with the fallback mark differs from one
    // without it.
    const scene = bench.open({displayMode: '3d', center: [42.15, 24.75], onDisplayMode: (...told) => modes.push(told)});
    scene.setPoints([{lat: 42.15, lng: 24.75, kind: 'pickup'}]);
    await scene.ready;
    const first = {flat: Boolean(scene.getFlatMap()), mode: scene.getDisplayMode(), center: scene.getCenter()};

    // From here the device has its renderer again, and asking for 3d has to lead out of the flat
    // map.
    HTMLCanvasElement.prototype.getContext = getContext;
    scene.setDisplayMode('3d');
    await scene.ready;
    await scene.whenRendered();
    const second = {flat: Boolean(scene.getFlatMap()), mode: scene.getDisplayMode()};
    return {first, second, idle: await scene.whenFirstIdle(), modes, reports: bench.reports};
  });
  // The first idle answers with error even though the second start went well: it belongs to the
  // start that failed.
  expect(seen).toMatchObject({
    first: {flat: true, mode: '2d', center: {lat: 42.15, lng: 24.75}},
    second: {flat: false, mode: '3d'},
    idle: 'error',
    modes: [['3d'], ['2d', {fallback: true}], ['2d', {fallback: true}], ['3d']],
  });
  expect(seen.reports.slice(0, 3)).toEqual([
    '1 loading: Зареждаме Пловдив',
    '1 loading',
    '1 error: Картата не се зареди. Опитай отново.',
  ]);
});

test('a map that is built anew stands on the same ground, and takes the camera calls of the time between', async ({
  page,
}) => {
  await openBench(page);
  const seen = await page.evaluate(async () => {
    const {getContext} = HTMLCanvasElement.prototype;
    // Kept in a constant so that the refusal can be switched on and off between the starts.
    const refuse = function (this: HTMLCanvasElement, kind: string, ...rest: unknown[]) {
      return kind.startsWith('webgl') ? null : getContext.call(this, kind as '2d', ...(rest as []));
    } as typeof getContext;
    const scene = bench.open({mode: 'top', center: [42.15, 24.75], zoom: 17});
    await bench.still(scene);
    /** Below a pin that stands away from the middle. */
    const ground = () => {
      // The middle of the view would stay put even with a wrong zoom. A point 90 pixels from the
      // left and 140 from the top moves as soon as zoom, size or turn differ. Each kind of map has
      // its own call for this.
      const {lng, lat} = scene.getMap()?.unproject([90, 140]) ??
        scene.getFlatMap()?.containerPointToLatLng([90, 140]) ?? {lng: 0, lat: 0};
      // Latitude 42.1437, for instance, becomes 842874, and a step of 1 there is 0.00005 degrees.
      return [lng, lat].map(value => Math.round(value * 20_000)); // 5 m
    };
    // Leaves the place and zoom of the opening, so the new maps can't get them from the options.
    scene.getMap()?.jumpTo({center: [24.7612, 42.1437], zoom: 16});
    const places = {before: ground(), retried: [0], flat: [0], spatial: [0]};
    // Three rebuilds in a row: with the renderer, without it, and from the flat map back to 3d.
    // Each takes its ground from the one before, so an error would be carried on.
    scene.retry();
    await scene.ready;
    places.retried = ground();
    HTMLCanvasElement.prototype.getContext = refuse;
    scene.retry();
    await scene.ready;
    places.flat = ground();
    HTMLCanvasElement.prototype.getContext = getContext;
    scene.setDisplayMode('3d');
    await scene.ready;
    places.spatial = ground();

    await bench.still(scene);
    const loss = scene.getMap()?.getCanvas().getContext('webgl2')?.getExtension('WEBGL_lose_context');
    loss?.loseContext();
    await new Promise(resolve => setTimeout(resolve, 100));
    // Asked for while the context is lost and awaited only after its return, so the request must
    // last until a map can carry it out.
    const arrival = scene.setCenter([42.1401, 24.7402], 16, {duration: 0});
    loss?.restoreContext();
    await arrival;
    const {lat, lng} = scene.getCenter();
    return {places, center: [lat.toFixed(4), lng.toFixed(4)]};
  });
  const {before} = seen.places;
  expect(seen.places).toEqual({before, retried: before, flat: before, spatial: before});
  expect(seen.center).toEqual(['42.1401', '24.7402']);
});

test('starts that the device refuses leave nothing behind', async ({page}) => {
  await openBench(page);
  await page.evaluate(async () => {
    const {getContext} = HTMLCanvasElement.prototype;
    // Never put back, so all six starts in this page are refused.
    HTMLCanvasElement.prototype.getContext = function (this: HTMLCanvasElement, kind: string, ...rest: unknown[]) {
      return kind.startsWith('webgl') ? null : getContext.call(this, kind as '2d', ...(rest as []));
    } as typeof getContext;
    const refs: WeakRef<object>[] = [];
    for (let i = 0; i < 6; i++) {
      const scene = bench.open();
      await scene.ready;
      refs.push(new WeakRef(scene));
      scene.destroy();
      document.querySelector('.bench-map')?.remove();
    }
    Object.assign(globalThis, {refs});
  });
  const alive = () =>
    page.evaluate(() => {
      const {refs} = globalThis as unknown as {refs: WeakRef<object>[]};
      return refs.filter(ref => ref.deref()).length;
    });
  // One collection may not free everything, so it is requested again before each count. One scene
  // may remain.
  await expect
    .poll(async () => {
      await page.requestGC();
      return alive();
    })
    .toBeLessThanOrEqual(1);
});

test('newer map data go in place, or wait for the passenger to ask', async ({page}) => {
  const foreign: Record<string, string>[] = [];
  await page.route('https://data.example/**', route => {
    // Notes the headers of every request to the other host, which are examined at the end.
    foreign.push(route.request().headers());
    return route.fulfill({json: {}, headers: {'Access-Control-Allow-Origin': '*'}});
  });
  await openBench(page);
  const seen = await page.evaluate(async () => {
    const surfaces: string[] = [];
    // Notes each address it is opened with and each end. Both notes contain the address, so the
    // count below finds both. It also sends a request through the function that the scene hands
    // it, which may not be the plain one given at the opening.
    const environment: CloseCity['environment'] = (_map, request, url) => {
      surfaces.push(url);
      void request(url);
      return {destroy: () => surfaces.push(`${url} gone`)};
    };
    // Adds a secret to whatever it fetches. The scene may use it for its own paths, but the
    // foreign host must never see that header.
    const request = async (path: string) =>
      (await fetch(path, {headers: {Authorization: 'Bearer secret'}})).json() as Promise<unknown>;
    const scene = bench.open({displayMode: '3d', zoom: 17, request}, {loadCloseCity: async () => ({environment})});
    await bench.still(scene);
    const {config, data} = scene;
    if (!config) throw new Error('No configuration');
    const map = scene.getMap();
    // Three offers that differ from the current configuration in one point each. A newer dataset
    // and a moved canopy are taken in place and answer true. Other glyphs answer false and bring a
    // button.
    const fresher = data.offerMapData({...config, data_freshness: {dataset_version: 'next'}});
    const moved = data.offerMapData({...config, canopy_url: 'https://data.example/canopy.json'});
    const other = data.offerMapData({...config, glyphs_url: '/elsewhere/{fontstack}/{range}.pbf'});
    const offered = document.querySelector<HTMLButtonElement>('.mobility-map-update button');
    // Read before the button is pressed: up to then no offer may have replaced the map.
    const same = scene.getMap() === map;
    // Gives the rebuilt map a view to keep that the opening didn't have.
    map?.jumpTo({center: [24.761, 42.151], zoom: 16});
    offered?.click();
    await scene.ready;
    const {lng, lat} = scene.getCenter();
    return {
      answers: [fresher, moved, other],
      same,
      rebuilt: scene.getMap() !== map,
      center: [lng.toFixed(3), lat.toFixed(3)],
      glyphs: scene.config?.glyphs_url,
      canopies: surfaces.filter(url => url.includes('canopy')).length,
      offers: document.querySelectorAll('.mobility-map-update').length,
    };
  });
  expect(seen).toEqual({
    answers: [true, true, false],
    same: true,
    rebuilt: true,
    center: ['24.761', '42.151'],
    glyphs: '/elsewhere/{fontstack}/{range}.pbf',
    canopies: 4, // the first, its end, the new one and its end
    offers: 0,
  });
  // Only the moved canopy lies on the foreign host, so a second request would mean that something
  // was fetched twice.
  expect(foreign).toHaveLength(1);
  expect(foreign[0]).not.toHaveProperty('authorization');
});

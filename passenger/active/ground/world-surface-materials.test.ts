/*
 * Drives the ground layer from outside, with a fake map, a recording GL context and fake timers. A
 * test changes `view` or `hand`, fires map events and lets the timers run. It then looks at the
 * draws and uploads of one frame, at the last reported stats, or at whether the layer calls itself
 * prepared. Changing `view` or `hand` tells the layer nothing by itself, so an event or a direct
 * call has to follow where new ground is expected.
 */
import type {CustomRenderMethodInput} from 'maplibre-gl';
import {afterEach, beforeEach, expect, test, vi} from 'vitest';
import {recordingGl} from '../layer/gl.fixture.ts';
import {fromLocalMetres, toLocalMetres} from '../layer/local-metre-frame.ts';
import type {LngLat, RendererMap} from '../types.ts';
import {road, square} from './ground.fixture.ts';
import type {SurfaceFeature} from './surface-features.ts';
import {type WorldSurfaceOptions, worldSurfaceMaterialLayer} from './world-surface-materials.ts';

/**
 * The order of the keys is the drawing order that the map reports, with the houses after the
 * ground.
 */
const LAYERS: Record<string, {source: string; type: string}> = {
  parks: {source: 'city', type: 'fill'},
  roads: {source: 'building-details', type: 'line'},
  'world-surface-materials': {source: '', type: 'custom'},
  'buildings-3d': {source: 'building-details', type: 'fill-extrusion'},
};

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

type ScreenBox = [[x: number, y: number], [x: number, y: number]];

/** The coat over a small city of one street and one park; the camera looks straight down on 400 × 400 m. */
function coatOver(options: WorldSurfaceOptions = {}, gl = {}) {
  // What a test passes in `gl` comes last and so replaces the default answer.
  const context = recordingGl({getParameter: () => undefined, ...gl});
  // Read anew at every call of the map, so a test moves the camera by writing to it.
  const view = {x: 0, y: 0, zoom: 18, loaded: true, pitch: 0};
  const events = new Map<string, Set<(event: object) => void>>();
  // Takes metres from the middle of the present view. Positive y lies to the south, which is why
  // the northern bound uses -200.
  const at = (x: number, y: number) => fromLocalMetres([view.x + x, view.y + y]);
  // Fixed in the world: it does not travel with `view`.
  const street = road([
    [-90, 0],
    [90, 0],
  ]);
  const map = {
    triggerRepaint: vi.fn(),
    on: (name: string, listener: () => void) => events.set(name, (events.get(name) ?? new Set()).add(listener)),
    off: (name: string, listener: () => void) => events.get(name)?.delete(listener),
    getZoom: () => view.zoom,
    getPitch: () => view.pitch,
    getBearing: () => 0,
    getCenter: () => ({lng: at(0, 0)[0], lat: at(0, 0)[1]}),
    getCanvas: () => ({clientWidth: 400, clientHeight: 400}),
    getBounds: () => ({
      ...{getWest: () => at(-200, 0)[0], getEast: () => at(200, 0)[0]},
      ...{getNorth: () => at(0, -200)[1], getSouth: () => at(0, 200)[1]},
    }),
    // One pixel is one metre here, and pixel (200, 200) is the middle of the view.
    unproject: ([x = 0, y = 0]: number[]) => ({lng: at(x - 200, y - 200)[0], lat: at(x - 200, y - 200)[1]}),
    // The reverse of `unproject`: a place at x = 30 with the view at x = 10 falls on pixel 220.
    project: (place: LngLat) => {
      const [x, y] = toLocalMetres(place);
      return {x: x - view.x + 200, y: y - view.y + 200};
    },
    getLayer: (id: string) => LAYERS[id],
    getLayersOrder: () => Object.keys(LAYERS),
    getSource: () => ({}),
    isSourceLoaded: () => view.loaded,
    queryRenderedFeatures: vi.fn((_box: ScreenBox): SurfaceFeature[] => [street]),
    // The park comes only from here and the street only from `queryRenderedFeatures`, so the
    // counts of roads and areas show which way was read.
    querySourceFeatures: (_: string, {sourceLayer}: {sourceLayer: string}) =>
      sourceLayer === 'park' ? [{...square('parks', 30), tile: {z: 14, x: 9, y: 9}}] : [],
  };
  const onStats = vi.fn();
  // Stands for a user who holds the map; the layer asks for it through `isInteracting`.
  const hand = {isDown: false};
  const layer = worldSurfaceMaterialLayer({
    onStats,
    isInteracting: () => hand.isDown,
    getDetailWeight: () => 1,
    ...options,
  });
  const renderer = map as unknown as RendererMap;
  // Without `deferPreparation` the ground is already built when this returns, so tests can read
  // the stats at once.
  layer.onAdd(renderer, context.gl);
  // Forgets the earlier GL calls first, so the counts belong to this frame alone. A test that
  // wants counts from before must take them before it calls this.
  const frame = () => {
    context.forget();
    // The identity matrix: indices 0, 5, 10 and 15 are the diagonal.
    const matrix = Float64Array.from({length: 16}, (_, i) => (i % 5 === 0 ? 1 : 0));
    const args = {defaultProjectionData: {mainMatrix: matrix}, projectionMatrix: matrix};
    layer.render(context.gl, args as unknown as CustomRenderMethodInput);
    return {draws: context.count('drawArrays'), uploads: context.count('bufferData')};
  };
  const fire = (name: string, event = {}) => events.get(name)?.forEach(listener => void listener(event));
  const settle = () => void vi.advanceTimersByTime(300);
  // Undefined until the layer has reported something.
  const last = () => onStats.mock.lastCall?.[0];
  return {layer, renderer, map, view, hand, frame, fire, settle, last, onStats, events, ...context};
}

const DRAWN = {draws: 1, uploads: 0};
const NOTHING = {draws: 0, uploads: 0};

test('the ground is built once, uploaded once, and then only drawn', () => {
  const {frame, fire, settle, last, map, layer} = coatOver();
  expect(last()).toMatchObject({state: 'ready', features: 2, roads: 1, areas: 1, drawCalls: 1});
  expect([frame(), frame()]).toEqual([{draws: 1, uploads: 1}, DRAWN]);
  expect(layer.isPrepared()).toBe(true);

  map.triggerRepaint.mockClear();
  map.queryRenderedFeatures.mockClear();
  // An idle map with nothing new must not ask for a repaint, since the repaint would end in
  // another idle event and the map would never rest.
  fire('idle');
  settle();
  expect([map.triggerRepaint.mock.calls.length, map.queryRenderedFeatures.mock.calls.length]).toEqual([0, 0]);
});

test('a hand on the map holds everything back until it lets go', () => {
  const {layer, view, hand, frame, fire, settle, map} = coatOver();
  frame();
  hand.isDown = true;
  // The view now reaches to x = 290, but the ground was built only to 264: 200 m of view and 64 m
  // around it.
  view.x = 90;
  map.queryRenderedFeatures.mockClear();
  fire('move');
  settle();
  layer.refresh();
  expect(map.queryRenderedFeatures).not.toHaveBeenCalled();
  expect(frame()).toEqual(NOTHING); // the view has left it, so the flat ground is seen
  hand.isDown = false;
  // Letting go fires no event in this fake, so the test asks for the new look itself.
  layer.schedule();
  settle();
  expect(frame()).toEqual({draws: 1, uploads: 1});
});

test('beside a regional city the coat stays while the view moves over its border', () => {
  const {view, hand, frame, layer} = coatOver({regionalCoverage: {}});
  frame();
  hand.isDown = true;
  // The view covers -50 to 350 and still shows part of the old ground. Without regional coverage,
  // 90 m was enough to hide it.
  view.x = 150;
  expect(frame()).toEqual(DRAWN);
  view.x = 900;
  expect(frame()).toEqual(NOTHING);

  hand.isDown = false;
  // Builds ground around x = 900 while the hand is up. It is not uploaded yet, because no frame is
  // drawn before the hand comes down again.
  layer.refresh();
  hand.isDown = true;
  view.x = 150;
  expect(frame()).toEqual(DRAWN); // the new ground waits for the hand
  hand.isDown = false;
  view.x = 900;
  expect(frame().uploads).toBe(1);
});

test('changed ground is shown for a moment at most', () => {
  // This clock is separate from the fake timers. A test has to move both: `now` decides whether
  // ground may be shown, the timers wake the map.
  let now = 0;
  const {frame, fire, hand, map, settle, layer} = coatOver({now: () => now});
  frame();
  hand.isDown = true;
  // A source the layer does not use changes nothing.
  fire('sourcedata', {sourceId: 'elsewhere'});
  expect(layer.isPrepared()).toBe(true);
  fire('sourcedata', {sourceId: 'city', sourceDataType: 'content', sourceDataChanged: true});
  // At 600 ms the outdated ground may still be drawn, at 601 no longer.
  now = 600;
  expect([frame(), layer.isPrepared()]).toEqual([DRAWN, false]);
  map.triggerRepaint.mockClear();
  vi.advanceTimersByTime(601);
  // A still map draws no frames, so without this repaint the outdated ground would stay on the
  // screen.
  expect(map.triggerRepaint).toHaveBeenCalledOnce();
  now = 601;
  expect(frame()).toEqual(NOTHING);
  hand.isDown = false;
  layer.schedule();
  settle();
  expect(frame().draws).toBe(1);
});

test('a tile that joins a regional city hides nothing, other data does', () => {
  let now = 0;
  const {frame, fire, hand, layer} = coatOver({regionalCoverage: {}, now: () => now});
  frame();
  const [x, y] = fromLocalMetres([0, 0]);
  // The row of a Web Mercator tile at zoom 14. For latitude 0 the term with `asinh` is 0, which
  // gives row 8192 of 16,384.
  const row = (0.5 - Math.asinh(Math.tan((y * Math.PI) / 180)) / (2 * Math.PI)) * 2 ** 14;
  const canonical = {z: 14, x: Math.floor(((x + 180) / 360) * 2 ** 14), y: Math.floor(row)};
  // `far` moves the tile that many columns east: 0 is the tile under the ground, 5 lies well
  // outside it.
  const arrival = (far: number) => ({
    ...{sourceId: 'city', sourceDataType: 'content'},
    coord: {wrap: 0, canonical: {...canonical, x: canonical.x + far}},
  });
  hand.isDown = true;
  fire('sourcedata', arrival(5));
  expect(layer.isPrepared()).toBe(true);
  // The ground is out of date now, but as the tile only adds to it, it stays visible even after
  // 601 ms.
  fire('sourcedata', arrival(0));
  now = 601;
  expect([frame(), layer.isPrepared()]).toEqual([DRAWN, false]);
  // This event names no tile, so it starts the usual time limit at 601, and the ground is gone at
  // 1202.
  fire('sourcedata', {sourceId: 'city', sourceDataType: 'metadata'});
  now = 1202;
  expect(frame()).toEqual(NOTHING);
});

test('near the horizon only the loaded tiles tell what lies there', () => {
  const {view, map, fire, settle, last} = coatOver();
  map.queryRenderedFeatures.mockClear();
  view.pitch = 70;
  fire('move');
  settle();
  expect(map.queryRenderedFeatures).not.toHaveBeenCalled();
  // No roads, because the street is known only to the screen query that was not made.
  expect(last()).toMatchObject({state: 'ready', roads: 0, areas: 1});
});

test('tiles on their way keep the ground that is there', () => {
  const {view, frame, fire, settle, last} = coatOver();
  frame();
  view.loaded = false;
  // Three metres stay within the margin of the old ground, so it still fills the view.
  view.x = 3;
  fire('move');
  settle();
  expect(last()).toMatchObject({state: 'native-streaming', drawCalls: 1});
  expect(frame()).toEqual(DRAWN);
});

test('a failure keeps the ground that stands, is told once, and the next refresh tries again', () => {
  const onWarning = vi.fn();
  const {frame, fire, settle, map, last, layer, view} = coatOver({onWarning});
  frame();
  map.queryRenderedFeatures.mockImplementation(() => {
    throw new Error('broken tile');
  });
  // After 3 m the old ground still fills the view; after 200 m it does not. In both cases the
  // layer calls itself prepared, so that nobody waits for ground that cannot come.
  for (const [x, state, drawn] of [
    [3, 'ready', DRAWN],
    [200, 'native', NOTHING], // the view has left it
  ] as const) {
    view.x = x;
    map.triggerRepaint.mockClear();
    fire('move');
    settle();
    expect([last().state, frame(), layer.isPrepared()]).toEqual([state, drawn, true]);
  }
  fire('idle');
  settle();
  expect(map.triggerRepaint).toHaveBeenCalledOnce(); // for whoever waited; a broken map must come to rest
  expect(onWarning).toHaveBeenCalledOnce();

  // An empty answer is no failure: the park is still found and new ground is uploaded.
  map.queryRenderedFeatures.mockImplementation(() => []);
  fire('move');
  settle();
  expect(frame()).toEqual({draws: 1, uploads: 1});
});

test('a driver that refuses the shaders leaves the flat ground, and nobody waits for the coat', () => {
  const onWarning = vi.fn();
  const {layer, frame, onStats, count} = coatOver({onWarning}, {getShaderParameter: () => false});
  expect(onStats.mock.calls[0]).toEqual([{state: 'native', drawCalls: 0}]);
  // The order matters: the deleted shader is counted before `frame` forgets the calls made so far.
  expect([onWarning.mock.calls.length, count('deleteShader'), frame(), layer.isPrepared()]).toEqual([
    1,
    1,
    NOTHING,
    true,
  ]);
});

test('a low tier shows the flat ground, and the same tier again needs no new one', () => {
  const {layer, frame, settle, last} = coatOver({quality: 'high'});
  frame();
  layer.setQuality('low');
  expect([frame(), last().state, layer.isPrepared()]).toEqual([NOTHING, 'native', false]);
  layer.setQuality('high');
  settle();
  // The old ground was kept through the low tier, so there is neither an upload nor any time spent
  // on meshes.
  expect([frame(), last().meshBuildMs]).toEqual([DRAWN, 0]);
});

test('a large view is meshed piece by piece, and a hand on the map stops that', () => {
  let time = 0;
  // Each reading of the clock costs 5 ms, so a time budget is soon used up and the work falls into
  // pieces.
  vi.spyOn(performance, 'now').mockImplementation(() => (time += 5));
  const {frame, settle, hand, last, layer} = coatOver({deferPreparation: true});
  // Long enough to start the work but not to finish it, so nothing has been reported yet.
  vi.advanceTimersByTime(140);
  expect([last()?.state, frame()]).toEqual([undefined, NOTHING]);
  hand.isDown = true;
  settle();
  expect(last()?.state).toBeUndefined();
  hand.isDown = false;
  layer.schedule();
  settle();
  expect([last().features, frame()]).toEqual([2, {draws: 1, uploads: 1}]);
});

test('the ground stays while a slow machine builds the next one, and is looked at again if tiles came meanwhile', () => {
  let time = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => (time += 5));
  let now = 0;
  const {frame, fire, view, layer, last} = coatOver({deferPreparation: true, regionalCoverage: {}, now: () => now});
  vi.advanceTimersByTime(300);
  frame();
  const {radius, ...first} = last();
  expect([first.state, radius]).toEqual(['ready', 1400]);

  // The single tile of zoom 0 covers the whole world and so touches the ground wherever it lies.
  const tile = {sourceId: 'city', sourceDataType: 'content', coord: {wrap: 0, canonical: {z: 0, x: 0, y: 0}}};
  fire('sourcedata', tile);
  view.x = 100;
  vi.advanceTimersByTime(140); // the first piece
  now = 700;
  // 700 ms after the tile arrived the old ground is still drawn, because a tile that joins a
  // regional city sets no time limit.
  expect(frame()).toEqual(DRAWN);
  fire('sourcedata', tile);
  vi.advanceTimersByTime(100);
  // The new ground is shown, but the second tile came while it was being built, so it does not
  // count as prepared until the map has been looked at again.
  expect([frame(), layer.isPrepared()]).toEqual([{draws: 1, uploads: 1}, false]);
  fire('idle');
  vi.advanceTimersByTime(300);
  expect(layer.isPrepared()).toBe(true);
});

test.each(['before the ground is read again', 'while it is read'])(
  'a still map takes in a tile that comes %s',
  moment => {
    let time = 0;
    vi.spyOn(performance, 'now').mockImplementation(() => (time += 5));
    const {frame, fire, map, layer} = coatOver({deferPreparation: true, regionalCoverage: {}});
    vi.advanceTimersByTime(300);
    frame();
    const arrive = () =>
      fire('sourcedata', {
        sourceId: 'city',
        sourceDataType: 'content',
        coord: {wrap: 0, canonical: {z: 0, x: 0, y: 0}},
      });
    if (moment === 'while it is read') {
      // Lets the tile arrive in the middle of the read, when part of the answer may already be out
      // of date.
      map.queryRenderedFeatures.mockImplementationOnce(() => {
        arrive();
        map.triggerRepaint.mockClear();
        return [];
      });
    }
    arrive();
    // Drops the repaints asked for so far, so the last check sees only those that follow the
    // finished work.
    map.triggerRepaint.mockClear();
    expect(layer.isPrepared()).toBe(false);
    vi.advanceTimersByTime(600);
    expect(layer.isPrepared()).toBe(true);
    expect(map.triggerRepaint).toHaveBeenCalled(); // or nobody would learn of it
  },
);

test('a camera that moves on while the ground is read leaves no street out, and drops what it has left behind', () => {
  let time = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => (time += 5));
  const {view, map, layer, last, onStats, settle} = coatOver({deferPreparation: true});
  // 41 streets from -500 to 500.
  const rows = Array.from({length: 41}, (_, i) => 25 * (i - 20)); // m southwards
  const streets = rows.map(y => {
    const ends: [number, number][] = [
      [-90, y],
      [90, y],
    ];
    return {y, feature: road(ends)};
  });
  // Answers by the camera of the moment: a street is found only if its present pixel row lies in
  // the box that is asked for.
  const read = vi.fn(([[, top], [, bottom]]: ScreenBox) =>
    streets.filter(({y}) => y - view.y + 200 >= top && y - view.y + 200 <= bottom).map(({feature}) => feature),
  );
  map.queryRenderedFeatures = read;

  // Goes on by single milliseconds until exactly one more query has been made. It would never end
  // if no read were scheduled.
  const readABand = () => {
    const before = read.mock.calls.length;
    while (read.mock.calls.length === before) vi.advanceTimersByTime(1);
  };
  readABand();
  view.y = 60;
  settle();
  // From the present upper edge to the first lower one, with 64 m around either view.
  expect(last()).toMatchObject({
    roads: rows.filter(y => y >= -204 && y <= 264).length,
    coverage: {north: expect.closeTo(-204)},
  });

  layer.refresh();
  view.y = 5000;
  onStats.mockClear();
  settle();
  // 5000 - 200 - 64 gives 4736. The single report shows that the work begun at the old place was
  // given up without being shown.
  expect(onStats.mock.calls.map(([stats]) => stats.coverage.north)).toEqual([expect.closeTo(4736)]);
});

test('tree cover of the caller lies over the parks until other cover comes', () => {
  const {layer, frame, last} = coatOver();
  frame();
  layer.setPersistentFeatures([
    square('', 20),
    road([
      [0, 0],
      [9, 0],
    ]),
    square('', 20),
  ]);
  // The park and the two squares make three areas; the line among the cover is left out. No timer
  // has to run before the new ground is there.
  expect([last().areas, frame().uploads]).toEqual([3, 1]);
  layer.setPersistentFeatures();
  expect(last().areas).toBe(1);
});

test('the ground leaves the depth alone once a house is drawn before it', () => {
  const state: Record<string, unknown> = {DEPTH_BITS: 24, DEPTH_RANGE: [0, 0.9]};
  const {frame, map, count} = coatOver({}, {getParameter: (name: string) => state[name]});
  frame();
  expect(count('depthRange')).toBe(2);
  // Reversed, the houses come before the ground in the drawing order.
  map.getLayersOrder = () => Object.keys(LAYERS).reverse();
  frame();
  expect(count('depthRange')).toBe(0);
});

test('it leaves nothing behind', () => {
  const {layer, renderer, gl, events, fire, frame, count} = coatOver();
  frame();
  // Leaves a time limit running, so the removal has a timer to cancel.
  fire('sourcedata', {sourceId: 'city', sourceDataType: 'metadata'});
  layer.onRemove(renderer, gl);
  // A second removal must do nothing; otherwise the counts below would be higher.
  layer.onRemove(renderer, gl);
  expect(vi.getTimerCount()).toBe(0);
  expect([...events.values()].every(listeners => listeners.size === 0)).toBe(true);
  expect([count('deleteBuffer'), count('deleteProgram'), count('deleteVertexArray')]).toEqual([1, 4, 2]);
  expect(frame()).toEqual(NOTHING);
});

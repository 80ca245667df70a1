// @vitest-environment happy-dom
import {beforeEach, expect, test, vi} from 'vitest';
import type {MobilitySceneProxy} from '../../shared/mobility-map/contract.ts';
import {sampleGrid} from './map-sample.ts';
import {createMenuGlass} from './menu-glass.ts';

// The pitch is the larger of 6 and the longer side / 320. For 390 × 844 that is 6, as 844 / 320 is
// about 2.6, so 65 columns, 140.67 rounded up to 141 rows and a blur of 6 / √2 = 4.24. For 2560 ×
// 1440 it is 8, hence 320 × 180 and 5.66.
test.each([
  [390, 844, {columns: 65, rows: 141, blur: '4.24'}],
  [2560, 1440, {columns: 320, rows: 180, blur: '5.66'}],
])('a drawer of %i × %i px copies a few pixels and hides them in the blur', (width, height, grid) => {
  expect(sampleGrid(width, height)).toEqual(grid);
});

const PANEL = {width: 390, height: 844};
const root = document.documentElement;
const drawImage = vi.fn();
let frames: FrameRequestCallback[] = [];
let drawer: HTMLElement;
let glass: ReturnType<typeof createMenuGlass>;

const find = (selector: string) => document.querySelector<HTMLElement>(selector) as HTMLElement;
const nextFrame = () => {
  // The queue is emptied before its callbacks run, so a frame requested by one of them waits for
  // the next call.
  for (const frame of frames.splice(0)) frame(0);
};

beforeEach(() => {
  vi.useRealTimers();
  drawImage.mockReset();
  frames = [];
  root.dataset['theme'] = 'dark';
  root.removeAttribute('data-ios-reduced-transparency');
  // push returns the new length, so the first id is 1 and never 0, which the glass takes for no
  // frame pending.
  vi.stubGlobal('requestAnimationFrame', (frame: FrameRequestCallback) => frames.push(frame));
  vi.stubGlobal('cancelAnimationFrame', (id: number) => frames.splice(id - 1, 1));
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      disconnect() {}
    },
  );
  // happy-dom lays nothing out; with a width or height of 0 draw would return before it copies.
  vi.spyOn(HTMLElement.prototype, 'offsetWidth', 'get').mockReturnValue(PANEL.width);
  vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(PANEL.height);
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue({
    setTransform() {},
    fillRect() {},
    scale() {},
    drawImage,
  } as unknown as CanvasRenderingContext2D);
  document.body.innerHTML = `<section id="s-menu" class="visible">
    <div id="menu-map-glass" hidden><i id="menu-map-diffusion-radius"></i>
      <div data-map-tone="dark"><canvas></canvas></div><div data-map-tone="light"><canvas></canvas></div></div>
    <div class="menu-panel"></div></section><div id="map"></div>`;
  drawer = find('#s-menu');
  glass = createMenuGlass(drawer, find('.menu-panel'), find('#menu-map-glass'));
});

/** A map that home's motion shows at half its size, with one picture that fills it. */
function vectorMap() {
  const heard = new Map<string, () => void>();
  const canvas = document.createElement('canvas');
  for (const part of [canvas, find('#map')]) {
    // The rectangle is half of 390 × 844, while the mocked offsets give the full layout size. The
    // scale is thus 390 / 195 = 2, and since canvas and container share one corner the copy lands
    // at 0, 0 in full size.
    vi.spyOn(part, 'getBoundingClientRect').mockReturnValue(new DOMRect(97.5, 211, 195, 422));
  }
  const map = {
    getCanvas: () => canvas,
    getContainer: () => find('#map'),
    triggerRepaint: vi.fn(),
    once: (event: string, listener: () => void) => heard.set(event, listener),
    off: (event: string) => heard.delete(event),
  };
  const emit = (event: string) => {
    const listener = heard.get(event);
    // Removed before it is called, as a real once does, so a listener that registers anew from
    // inside is kept.
    heard.delete(event);
    listener?.();
  };
  // This promise never settles, so that no frame comes from the scene becoming ready.
  const scene = {getMap: () => map, getFlatMap: () => null, ready: new Promise(() => {})};
  return {map, heard, emit, scene: scene as unknown as MobilitySceneProxy};
}

test('the city is copied once, inside a frame of its own map, as if nothing were scaled', () => {
  const {map, emit, heard, scene} = vectorMap();
  glass.setScene(scene);
  nextFrame();
  // The frame has only asked the map to repaint; the copy waits for the render event.
  expect([map.triggerRepaint.mock.calls.length, drawImage.mock.calls.length]).toEqual([1, 0]);
  emit('render');
  expect(drawImage).toHaveBeenCalledExactlyOnceWith(map.getCanvas(), 0, 0, PANEL.width, PANEL.height);
  expect([drawer.dataset['glassTone'], find('#menu-map-glass').hidden]).toEqual(['dark', false]);
  // Neither a frame nor a listener is left, which shows that copying does not set off another
  // copy.
  expect([frames.length, heard.size]).toEqual([0, 0]);

  glass.setScene(null);
  expect([drawer.hasAttribute('data-map-glass'), find('canvas').getAttribute('width')]).toEqual([false, '0']);
});

test('a new theme is copied at once, again a little later and once the map rests, and fades over the old one', () => {
  const {emit, scene} = vectorMap();
  glass.setScene(scene);
  nextFrame();
  emit('render');
  // Only the timeouts are faked, so animation frames stay with the stub that nextFrame empties.
  vi.useFakeTimers({toFake: ['setTimeout', 'clearTimeout']});
  root.dataset['theme'] = 'light';
  document.dispatchEvent(new CustomEvent('themechange'));
  // The first moment needs no push, because themechange has already scheduled a frame. Then come
  // the timer of 650 ms and the idle event. With the copy made before the change, that makes four.
  for (const moment of [() => {}, () => vi.advanceTimersByTime(650), () => emit('idle')]) {
    moment();
    nextFrame();
    emit('render');
  }
  expect(drawImage).toHaveBeenCalledTimes(4);
  expect([drawer.dataset['glassTone'], drawer.hasAttribute('data-glass-blend')]).toEqual(['light', true]);
});

test('who wants plain surfaces gets no picture, and a map that is not there yet is waited for', async () => {
  const {scene, map} = vectorMap();
  root.setAttribute('data-ios-reduced-transparency', 'true');
  glass.setScene(scene);
  nextFrame();
  expect(map.triggerRepaint).not.toHaveBeenCalled();

  root.removeAttribute('data-ios-reduced-transparency');
  glass.setScene(null);
  let built = () => {};
  const late = {
    ...scene,
    getMap: () => null,
    ready: new Promise<void>(resolve => {
      built = resolve;
    }),
  };
  glass.setScene(late as unknown as MobilitySceneProxy);
  nextFrame();
  Object.assign(late, {getMap: () => map});
  built();
  // The glass attached its own callback to this promise earlier, so that has run and scheduled a
  // frame by the time the await returns.
  await late.ready;
  nextFrame();
  expect(map.triggerRepaint).toHaveBeenCalledOnce();
});

test('the flat map’s tiles are copied in the colours that it gives them, and again when they have come', () => {
  vi.useFakeTimers({toFake: ['setTimeout', 'clearTimeout']});
  find('#map').innerHTML = '<div style="filter: brightness(0.6)"><canvas></canvas><img></div>';
  for (const part of [find('#map'), find('#map canvas')]) {
    vi.spyOn(part, 'getBoundingClientRect').mockReturnValue(new DOMRect(0, 0, PANEL.width, PANEL.height));
  }
  let tile = () => {};
  const flat = {
    getContainer: () => find('#map'),
    getPane: () => find('#map > div'),
    on(_: string, listener: () => void) {
      tile = listener;
    },
    off() {},
  };
  const scene = {getMap: () => null, getFlatMap: () => flat, ready: new Promise(() => {})};
  glass.setScene(scene as unknown as MobilitySceneProxy);
  nextFrame();
  expect(drawImage).toHaveBeenCalledTimes(1); // the picture has not loaded
  expect(find('[data-map-tone="dark"] > canvas').style.filter).toMatch(/^brightness\(0\.6\) url/);
  // The second tile comes after 60 ms and starts the wait of 80 ms over, so two tiles lead to one
  // new copy, 140 ms after the first of them.
  tile();
  vi.advanceTimersByTime(60);
  tile();
  vi.advanceTimersByTime(80);
  nextFrame();
  expect(drawImage).toHaveBeenCalledTimes(2);
});

/*
 * Runs one guide from the loading of its car to its end. Setters, page events and observers lead
 * to `sync`, which stops the pending frame, draws the current pose and asks for frames until the
 * step is done; `tick` then moves the clock and draws. Nothing is drawn before `load` has placed
 * the car and set `ready`. One abort controller marks the end for the request, the listeners and
 * the callbacks, and an ended guide cannot be started again.
 */
import {GLTFLoader} from 'three/examples/jsm/loaders/GLTFLoader.js';
import {page} from '../../shared/page-scope.ts';
import {disposeObject} from '../active/vehicle/dispose-object.ts';
import {architecturalGuidePose, createGuideClock} from '../architectural-guide-motion/architectural-guide-motion.ts';
import {createGuideScene, type GuideScene} from './guide-scene.ts';

const MODEL = '/models/passenger-hyundai-boarding.glb';
/**
 * A file of exactly this size still passes. It is measured after the download, by the bytes
 * received.
 */
const LARGEST_MODEL = 8 * 1024 * 1024;

type State = 'loading' | 'ready' | 'limited' | 'failed';

interface GuideOptions {
  container: HTMLElement;
  onState?(state: State): void;
}

export interface ArchitecturalGuide {
  /** 0 to 3: ordering, the car's arrival, finding it, the ride. */
  setStep(step: number): void;
  /** Draws only while this holds and the element can be seen. */
  setActive(active: boolean): void;
  replay(): void;
  destroy(): void;
  /** True once the car is in its street, false when the guide was destroyed before. */
  ready: Promise<boolean>;
}

type Hints = Navigator & {connection?: EventTarget & {saveData?: boolean}; deviceMemory?: number};

/** Plays the steps of a ride in a small street of its own, and rests when a step has come to its end. */
export function createArchitecturalGuide({container, onState = () => {}}: GuideOptions): ArchitecturalGuide {
  const document = container?.ownerDocument;
  if (!document) throw new Error('A guide container is required.');

  const {connection, hardwareConcurrency: cores, deviceMemory: memory} = navigator as Hints;
  const stillness = matchMedia('(prefers-reduced-motion: reduce)');
  // Four cores or four units of reported memory at most mean 30 pictures a second, otherwise 60.
  const interval = atMostFour(cores) || atMostFour(memory) ? 1000 / 30 : 1000 / 60; // ms
  const clock = createGuideClock();
  const ended = new AbortController();
  const observers: {disconnect(): void}[] = [];
  let scene: GuideScene | null = null;
  let step = 0;
  let active = false;
  // Stays true in a browser without `IntersectionObserver`, where nothing would ever set it.
  let intersects = true;
  let ready = false;
  let pending: number | null = null;
  let lastDrawn = Number.NEGATIVE_INFINITY;
  // The promise below replaces this at once, since its executor runs synchronously. Only the first
  // call counts: destroying a loaded guide leaves `ready` true.
  let settle = (_ready: boolean) => {};
  const outcome = new Promise<boolean>(resolve => {
    settle = resolve;
  });

  const isLimited = () => stillness.matches || connection?.saveData === true;
  // Whether drawing is allowed, not whether something moves: it also holds at the end of a step,
  // so a resize can still draw there.
  const isPlaying = () =>
    !ended.signal.aborted && ready && active && intersects && !document.hidden && container.isConnected;
  const poseNow = () => architecturalGuidePose({elapsedMs: clock.elapsed, step, limited: isLimited()});

  function rest(): void {
    if (pending !== null) cancelAnimationFrame(pending);
    pending = null;
    // Without this the time away would count as a frame of up to 100 ms.
    clock.pause();
  }

  function destroy(): void {
    if (ended.signal.aborted) return;
    // Comes first, so that a later `fail` or `destroy` returns early and no state is reported
    // after the end.
    ended.abort(); // the listeners and the car's request as well
    rest();
    settle(false);
    for (const observer of observers) observer.disconnect();
    scene?.dispose();
  }

  function fail(): void {
    if (ended.signal.aborted) return;
    destroy();
    onState('failed');
  }

  function draw(): void {
    try {
      scene?.draw(poseNow(), step);
    } catch {
      // Ends the guide instead of throwing, so callers look at `ended` before they ask for another
      // frame.
      fail();
    }
  }

  function tick(now: number): void {
    pending = null;
    if (!isPlaying()) return;
    clock.advance(now);
    const {done} = poseNow();
    // The half millisecond lets a frame through that comes slightly early. The last pose is drawn
    // whatever the interval, or the step could rest just short of its end.
    if (done || now - lastDrawn >= interval - 0.5) {
      lastDrawn = now;
      draw();
    }
    if (done) clock.pause();
    else if (!ended.signal.aborted) pending = requestAnimationFrame(tick);
  }

  /** Draws what is to be seen now and plays on from there. */
  function sync(): void {
    rest();
    if (!isPlaying()) return;
    scene?.measure();
    draw();
    if (ended.signal.aborted) return;
    // Lets the next tick draw at once instead of waiting out the interval.
    lastDrawn = Number.NEGATIVE_INFINITY;
    if (!poseNow().done) pending = requestAnimationFrame(tick);
    onState(isLimited() ? 'limited' : 'ready');
  }

  function restart(): void {
    clock.reset();
    sync();
  }

  async function load(stage: GuideScene): Promise<void> {
    const {signal} = ended;
    const answer = await fetch(page.ostrelAssetUrl?.(MODEL) ?? MODEL, {signal, cache: 'force-cache'});
    if (!answer.ok) throw new Error('Model unavailable');
    const bytes = await answer.arrayBuffer();
    if (bytes.byteLength > LARGEST_MODEL) throw new Error('Model is oversized');
    const {scene: loaded} = await new GLTFLoader().parseAsync(bytes, '/models/');
    // The loaded tree is disposed of on every way out, so `place` must have taken what it needs by
    // the time it returns.
    try {
      if (signal.aborted) return;
      stage.place(loaded);
    } finally {
      disposeObject(loaded);
    }
    await stage.compile();
    // The guide may have been destroyed while `compile` was waiting.
    if (signal.aborted) return;
    // Has to be set before `sync`, which draws nothing without it.
    ready = true;
    settle(true);
    sync();
  }

  function watch(stage: GuideScene): void {
    const {signal} = ended;
    stage.canvas.addEventListener(
      'webglcontextlost',
      event => {
        event.preventDefault();
        fail();
      },
      {signal},
    );
    document.addEventListener('visibilitychange', sync, {signal});
    stillness.addEventListener('change', sync, {signal});
    connection?.addEventListener('change', sync, {signal});

    const sizes = new ResizeObserver(() => {
      stage.measure();
      if (isPlaying()) draw();
    });
    sizes.observe(container);
    observers.push(sizes);
    if (!globalThis.IntersectionObserver) return;
    const sight = new IntersectionObserver(
      entries => {
        intersects = entries.some(entry => entry.isIntersecting);
        sync();
      },
      {threshold: 0.01},
    );
    sight.observe(container);
    observers.push(sight);
  }

  // The caller hears 'loading', or 'failed' if the scene cannot be made, before it holds the
  // guide.
  try {
    const stage = createGuideScene(container);
    scene = stage;
    watch(stage);
    stage.measure();
    onState('loading');
    load(stage).catch(fail);
  } catch {
    fail();
  }

  return {
    setStep(next) {
      // Strict comparison turns away fractions, NaN and the string '3'. The step already showing
      // is accepted and starts over.
      if (![0, 1, 2, 3].includes(next)) return;
      step = next;
      restart();
    },
    setActive(wanted) {
      active = Boolean(wanted);
      sync();
    },
    replay: restart,
    destroy,
    ready: outcome,
  };
}

/** Some browsers report nothing, and some a zero. */
const atMostFour = (count = 0) => count > 0 && count <= 4;

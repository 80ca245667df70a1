import type {MenuDrawer} from './menu-drawer.ts';

const SWIPE = {
  start: 8, // px before a finger has said what it wants
  across: 1.3, // times as far sideways as up or down
  step: 2, // px; a smaller movement says nothing about the speed
  smoothing: 80, // ms between two samples that are taken together
  pause: 100, // ms after which a finger counts as resting
};

const DISMISS = {
  share: 0.3, // of the width
  travel: 32, // px, thrown at least this fast:
  speed: 0.55, // px/ms
  back: -0.4, // px/ms; a finger on its way back always keeps the drawer
};

interface Swipe {
  readonly pointer: number;
  readonly x: number;
  readonly y: number;
  readonly width: number;
  /** The drawer was on its way when the finger took hold of it. */
  readonly held: boolean;
  /** px from the drawer's place, when the finger took hold of it. */
  start: number;
  offset: number;
  lastX: number;
  lastTime: number;
  /** px/ms, outwards. */
  velocity: number;
  dragging: boolean;
}

function track(swipe: Swipe, {clientX: x, timeStamp: time}: PointerEvent): void {
  const way = x - swipe.lastX;
  if (Math.abs(way) < SWIPE.step) return;
  const elapsed = Math.max(1, time - swipe.lastTime);
  const speed = way / elapsed;
  const steady = elapsed < SWIPE.smoothing && Math.sign(speed) === Math.sign(swipe.velocity);
  swipe.velocity = steady ? 0.3 * swipe.velocity + 0.7 * speed : speed;
  swipe.lastX = x;
  swipe.lastTime = time;
}

function throwsOut(swipe: Swipe, {clientX, timeStamp}: PointerEvent): boolean {
  const velocity = timeStamp - swipe.lastTime <= SWIPE.pause ? swipe.velocity : 0;
  if (velocity <= DISMISS.back) return false;
  const thrown = clientX - swipe.x > DISMISS.travel && velocity > DISMISS.speed;
  return swipe.offset >= DISMISS.share * swipe.width || thrown;
}

/** A finger or pen pushes the drawer out, or catches one that moves. Up and down it scrolls the entries as ever. */
export function bindMenuSwipe(screen: HTMLElement, panel: HTMLElement, drawer: MenuDrawer) {
  let swipe: Swipe | null = null;
  /** The click that ends a drag is for no entry. */
  let suppressClick = false;

  function drop(): void {
    const dropped = swipe;
    swipe = null;
    if (dropped && panel.hasPointerCapture?.(dropped.pointer)) panel.releasePointerCapture(dropped.pointer);
  }

  function down(event: PointerEvent): void {
    if (!event.isPrimary) return;
    suppressClick = drawer.isClosing();
    if (event.pointerType === 'mouse') return;
    const {pointerId: pointer, clientX: x, clientY: y, timeStamp} = event;
    const width = panel.offsetWidth;
    const held = drawer.isMoving();
    const start = held ? drawer.take(width) : 0;
    swipe = {
      pointer,
      x,
      y,
      width,
      held,
      start,
      offset: start,
      lastX: x,
      lastTime: timeStamp,
      velocity: 0,
      dragging: false,
    };
  }

  function move(event: PointerEvent): void {
    if (swipe?.pointer !== event.pointerId) return;
    const dx = event.clientX - swipe.x;
    if (!swipe.dragging && !begins(swipe, dx, event.clientY - swipe.y)) return;
    track(swipe, event);
    swipe.offset = Math.min(swipe.width, Math.max(0, swipe.start + dx));
    drawer.drag(swipe.offset, swipe.width);
  }

  function begins(mine: Swipe, dx: number, dy: number): boolean {
    const [across, along] = [Math.abs(dx), Math.abs(dy)];
    if (along > SWIPE.start && along >= across) {
      drop();
      if (mine.held) drawer.settle(false);
      return false;
    }
    if (across < SWIPE.start || across < SWIPE.across * along) return false;
    if (!mine.held) mine.start = drawer.take(mine.width);
    if (dx < 0 && mine.start === 0) {
      drop(); // it is as far open as it goes
      return false;
    }
    mine.dragging = true;
    suppressClick = true;
    panel.setPointerCapture?.(mine.pointer);
    return true;
  }

  function release(event: PointerEvent): void {
    const released = swipe;
    if (released?.pointer !== event.pointerId) return;
    const lifted = event.type === 'pointerup';
    if (lifted) track(released, event);
    drop();
    if (released.dragging) drawer.settle(lifted && throwsOut(released, event));
    else if (released.held) drawer.settle(false);
  }

  panel.addEventListener('pointerdown', down);
  panel.addEventListener('pointermove', move);
  panel.addEventListener('pointerup', release);
  panel.addEventListener('pointercancel', release);
  panel.addEventListener('lostpointercapture', event => {
    if (event.target === panel) release(event); // the entry under the finger loses it to the panel
  });
  screen.addEventListener(
    'click',
    event => {
      if (!suppressClick || event.detail === 0) return; // a key press is meant
      suppressClick = false;
      event.stopPropagation();
      event.preventDefault();
    },
    {capture: true},
  );

  return {
    forget(): void {
      drop();
      suppressClick = false;
    },
  };
}

import type {SheetMotion} from '../../shared/ride-bottom-sheet/ride-bottom-sheet.ts';
import type {DisplayMode, HeaderGap, Insets, RideSceneProxy} from '../active/types.ts';
import {active} from './state.ts';

/*
 * Keeps the car clear of what lies over the map: the screen is measured at most once a frame, told to the style sheet as
 * three sizes, and to the map as its insets.
 */

const SIDE = 16;
const TOOLS = 64; // px that the map's buttons take above the panel
const BAR = 12; // px between the header's buttons and the screen's edge, or a notice above them
const LOWEST = 72; // px of the map's foot that count as covered in portrait

/** Sizes as the style sheet was last given them. */
let activeViewportCssKey = '';
let activeViewportTop = 72;
let activeViewportLeft = SIDE;
/** Height of the window when the last drag of the sheet began. */
let activeGestureViewport: number | null = null;
/** Where the last drag's release eased the map to. */
let activeInsetsGlide: (Insets & {map: RideSceneProxy}) | null = null;
let activeHeaderGap: HeaderGap | null = null;
let activeInsetsScene: RideSceneProxy | null = null;
let activeInsetsKey = '';

export function forgetSentInsets(): void {
  activeInsetsScene = null;
  activeInsetsKey = '';
}

// When to measure

let frame = 0;
/** Something changed since the last measurement. */
let activeViewportPending = false;
/** This frame has had its measurement. */
let measured = false;

/** Measures at once, or with the next frame when this one has had its measurement. */
export function updateActiveViewport(): void {
  if (measured) {
    queueActiveViewport();
    return;
  }
  activeViewportPending = false;
  measureActiveViewport();
  measured = nextFrame();
}

export function queueActiveViewport(): void {
  activeViewportPending = true;
  if (!nextFrame()) {
    activeViewportPending = false;
    measureActiveViewport();
  }
}

function nextFrame(): boolean {
  if (typeof requestAnimationFrame !== 'function') return false;
  if (frame) return true;
  frame = requestAnimationFrame(() => {
    frame = 0;
    if (measured) {
      measured = false;
      if (activeViewportPending) nextFrame();
    } else if (activeViewportPending) {
      activeViewportPending = false;
      measureActiveViewport();
    }
  });
  return true;
}

// Measuring

function measureActiveViewport(): void {
  const screen = document.getElementById('s-active');
  const panel = document.getElementById('active-arrival-panel');
  const beneath = active.activeBoardingCovered && !active.activeBoardingHandoff;
  if (document.hidden || beneath || !panel || !screen?.classList.contains('visible')) return;
  // the sheet moves what sits on it by itself
  if (panel.dataset['sheetResizing'] && panel.style.translate) return;

  const box = screen.getBoundingClientRect();
  const sheet = panel.getBoundingClientRect();
  const landscape = box.width > box.height;
  const below = (id: string) => {
    const part = document.getElementById(id);
    return part && !part.hidden ? Math.round(part.getBoundingClientRect().bottom - box.top) + 10 : 0;
  };

  measureActiveHeader();
  const header = Math.max(landscape ? 56 : 72, below('active-view-toggle'));
  const top = Math.max(header, below('active-route-guidance'));
  const height = Math.round(sheet.height);
  const occupied = Math.max(height, Math.round(box.bottom - sheet.top));
  const left = landscape ? Math.max(SIDE, Math.round(sheet.right - box.left) + SIDE) : SIDE;
  const bottom = landscape ? SIDE : Math.max(LOWEST, occupied + 14);
  const key = [Math.round(box.width), Math.round(box.height), height, occupied, top, left].join(':');

  activeViewportTop = top;
  activeViewportLeft = left;
  writeSizes(screen, height, box.height);

  const {activeScene: map} = active;
  const settling = panel.dataset['sheetResizing'] === 'true';
  if (settling || !map || (map === activeInsetsScene && key === activeInsetsKey)) return;
  activeInsetsScene = map;
  activeInsetsKey = key;
  const glide = activeInsetsGlide;
  activeInsetsGlide = null;
  if (glide?.map === map && glide.top === top && glide.bottom === bottom && glide.left === left) return;
  map.setViewportInsets({top, bottom, left, right: SIDE});
}

/** The view button's words change its width. */
export function measureActiveHeader(): void {
  const [route, account] = ['active-view-toggle', 'active-profile'].map(id =>
    document.getElementById(id)?.getBoundingClientRect(),
  );
  const turn = document.getElementById('active-route-guidance');
  const open = route && account && account.left > route.right && turn?.hidden !== false;
  activeHeaderGap = open ? {top: Math.max(0, route.top - BAR), left: route.right, right: account.left} : null;
}

/** What the header leaves of the map between its buttons; nothing where a turn is told below them. */
export const activeHeaderRoom = (): HeaderGap | null => activeHeaderGap;

function writeSizes({style, dataset}: HTMLElement, height: number, whole: number): void {
  const key = [height, activeViewportTop, activeViewportLeft].join(':');
  if (key === activeViewportCssKey) return;
  activeViewportCssKey = key;
  style.setProperty('--ride-sheet-height', `${height}px`);
  style.setProperty('--ride-map-top', `${activeViewportTop}px`);
  style.setProperty('--ride-map-side', `${activeViewportLeft}px`);
  const portrait = activeViewportLeft === SIDE;
  dataset['mapRoom'] = String(!portrait || whole - height - activeViewportTop >= TOOLS);
}

// While the sheet moves

export function sheetMoved({phase, toTop, duration, easing}: SheetMotion): void {
  if (phase === 'drag') {
    activeGestureViewport = window.innerHeight;
    activeInsetsGlide = null;
  }
  if (phase === 'glide') glideActiveViewport({toTop, duration, easing});
  if (phase === 'land' && toTop !== null) landActiveViewport(toTop);
}

/** The map's camera goes with the released sheet, in the sheet's own time. */
export function glideActiveViewport({
  toTop,
  duration,
  easing,
}: Pick<SheetMotion, 'toTop' | 'duration' | 'easing'>): void {
  const {activeScene: map} = active;
  const height = activeGestureViewport === null || toTop === null ? 0 : activeGestureViewport - toTop;
  if (!map?.whenRendered || !(height > 0) || !(duration > 0)) return;
  const bottom = Math.max(LOWEST, Math.round(height) + 14);
  const insets = {top: activeViewportTop, bottom, left: activeViewportLeft, right: SIDE};
  activeInsetsGlide = {map, ...insets};
  map.setViewportInsets(insets, {duration, easing});
}

/** The sheet's landing brings its height along, so nothing is measured for it. */
export function landActiveViewport(top: number): void {
  const whole = activeGestureViewport;
  const screen = document.getElementById('s-active');
  if (screen && whole !== null && whole - top > 0) writeSizes(screen, Math.round(whole - top), whole);
}

// How the map opens

/** Only an explicit choice opens the ride flat; the booking map is flat for a quote without anybody having asked. */
export function preferredActiveMapMode(): DisplayMode {
  try {
    return localStorage.getItem('kx_passenger_display_mode') === '2d' ? '2d' : '3d';
  } catch {
    return '3d';
  }
}

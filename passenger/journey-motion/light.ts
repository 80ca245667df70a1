import type {Aura} from '../../shared/aura/aura.ts';
import {page} from '../../shared/page-scope.ts';
import type {Hops} from './hop.ts';
import {byId, restingTop, sheetOf, shiftOf} from './places.ts';
import {after, type Cancel, nextFrame, play, stop} from './run.ts';
import {motionIs, savesData, tier, timing} from './runtime.ts';

const LEVEL = 0.22;
const INTO_SHEET = 6; // px that the light reaches into the searching sheet
const INTO_PANEL = 28; // … and into the ride panel
const TAP_COUNTS = 1500; // ms after which a tap on the order button sends no ring
const RING_AFTER = 120; // ms after the tap
const UNPLACED = 900; // ms that an accepted light stays without a panel to lie on
const UNSEEN = 2500; // ms that it waits for the car
const CREDITS = '#mobility-map-root .map-credit-line';

/** How the ride panel moves, for the light that moves with it. */
interface PanelMove {
  /** Viewport y where the panel will rest. */
  top: number;
  timing: KeyframeAnimationOptions;
  /** ms until the panel has landed. */
  landing: number;
}

/** The light along the sheet's top edge while a driver is searched. Its glow is a script that is fetched when needed. */
export function createLight(hops: Hops) {
  let mode: 'off' | 'searching' | 'accepted' = 'off';
  let canvas: HTMLCanvasElement | null = null;
  let view: Aura | null = null;
  let loading: Promise<void> | null = null;
  let line = 0; // viewport y of the canvas's lower edge
  let tap: {x: number; time: number} | null = null;
  let rider: Animation | null = null;
  const timers: Cancel[] = [];
  /** The sheet grows and shrinks with its words, and turns with the phone. */
  const sheetSize = new ResizeObserver(() => follow());

  const allowed = () => motionIs.on && tier() !== 'low' && !savesData();
  const theme = () => (document.documentElement.dataset['theme'] === 'light' ? 'day' : 'night');
  const themeChanged = () => view?.setTheme(theme());

  function load(): Promise<void> {
    if (page.OstrelAura) return Promise.resolve();
    loading ??= new Promise((resolve, reject) => {
      const script = document.createElement('script');
      const path = '/shared/aura.js';
      script.src = page.ostrelAssetUrl?.(path) ?? path;
      script.onload = () => (page.OstrelAura ? resolve() : reject(new Error('aura')));
      script.onerror = () => {
        loading = null;
        script.remove();
        reject(new Error('aura'));
      };
      document.head.append(script);
    });
    return loading;
  }

  /** Fetches the glow before the order is placed. */
  function prefetch(): void {
    if (!allowed() || page.OstrelAura || loading) return;
    const fetchIt = () => {
      if (allowed()) load().catch(() => {});
    };
    if (typeof requestIdleCallback === 'function') requestIdleCallback(fetchIt, {timeout: 2000});
    else after(300, fetchIt);
  }

  function clearTimers(): void {
    for (const cancel of timers.splice(0)) cancel();
  }

  function ride(from: number, move: KeyframeAnimationOptions): void {
    stop(rider);
    rider = Math.abs(from) < 1 ? null : play(canvas, [{translate: `0 ${from}px`}, {translate: '0 0'}], move);
  }

  /** Lays the canvas along an element's top edge; false where there is none. */
  function place(screen: string, anchor: HTMLElement | null, inset: number, top = restingTop(anchor)): boolean {
    const host = byId(screen);
    const box = anchor?.getBoundingClientRect();
    if (!host || !canvas || !box?.width || top === null || !Number.isFinite(top)) return false;
    if (canvas.parentNode !== host) host.append(canvas);
    line = top + inset;
    canvas.style.left = `${Math.round(box.left)}px`;
    canvas.style.width = `${Math.round(box.width)}px`;
    canvas.style.top = `${Math.round(line)}px`;
    return true;
  }

  async function search(): Promise<void> {
    if (mode === 'searching' && view) return;
    mode = 'searching';
    if (!allowed()) return;
    clearTimers();
    await load();
    if (mode !== 'searching' || !sheetOf('s-searching')) return;

    if (!canvas) {
      canvas = document.createElement('canvas');
      canvas.className = 'journey-aura';
      canvas.ariaHidden = 'true';
    }
    stop(rider);
    byId('s-searching')?.append(canvas);
    view ??= page.OstrelAura?.mount(canvas, {theme: theme(), level: LEVEL, onIdle: idle}) ?? null;
    themeChanged();
    shine();
  }

  function shine(): void {
    const sheet = sheetOf('s-searching');
    const box = lie();
    if (!sheet || !view || !box) return;
    sheetSize.observe(sheet);
    const hop = hops.current();
    if (hop?.to === 's-searching') {
      const rise = () => {
        ride(hop.y0 - hop.y1, timing('surface', 'response'));
        if (rider && hop.sheetTravel) rider.currentTime = hop.sheetTravel.currentTime;
      };
      if (hop.started) rise();
      else hop.starting.push(rise);
    }
    view.start();
    sendRing(box);
    hops.afterHop(follow); // the map's credits travel too
  }

  function follow(): void {
    if (mode !== 'searching' || !canvas) return;
    const before = line;
    const shift = shiftOf(canvas);
    lie();
    if (shift !== 0 && line !== before) ride(before + shift - line, timing('surface', 'response')); // as the sheet does
  }

  /** Along the searching sheet, clear of the map's credits; the answer is where. */
  function lie(): DOMRect | null {
    if (!canvas || !view || !place('s-searching', sheetOf('s-searching'), INTO_SHEET)) return null;
    const box = canvas.getBoundingClientRect();
    const credits = document.querySelector(CREDITS)?.getBoundingClientRect();
    view.keepClear(
      credits?.width
        ? {
            left: credits.left - box.left,
            top: credits.top - box.top,
            right: credits.right - box.left,
            bottom: credits.bottom - box.top,
          }
        : null,
    );
    return box;
  }

  /** The order goes out from under the passenger's finger. */
  function sendRing({left, width}: DOMRect): void {
    const from = tap;
    tap = null;
    const age = from ? performance.now() - from.time : TAP_COUNTS;
    if (!from || age >= TAP_COUNTS || width <= 0) return;
    const x = Math.min(1, Math.max(0, (from.x - left) / width));
    timers.push(
      after(Math.max(0, RING_AFTER - age), () => {
        if (mode === 'searching') view?.pulse(x, 1, 0.7);
      }),
    );
  }

  function off(): void {
    if (mode === 'off' && !canvas?.isConnected) return;
    mode = 'off';
    clearTimers();
    sheetSize.disconnect();
    if (view) view.stop();
    else idle();
  }

  function idle(): void {
    if (mode !== 'off') return; // turned on again while it faded
    stop(rider);
    canvas?.remove();
  }

  /** A driver has accepted: the light moves along with the ride panel, swells at its landing and waits for the car. */
  function accept(panel: PanelMove | null): void {
    if (mode !== 'searching' || !view || !canvas?.isConnected) {
      if (mode !== 'off') off();
      return;
    }
    mode = 'accepted';
    clearTimers();
    sheetSize.disconnect();
    const before = line + shiftOf(canvas);
    const placed = panel !== null && place('s-active', byId('active-arrival-panel'), INTO_PANEL, panel.top);
    if (placed) ride(before - line, panel.timing);
    const glow = view;
    if (placed && panel.landing > 0) timers.push(after(panel.landing, () => glow.swell()));
    else glow.swell();
    timers.push(after(placed ? UNSEEN : UNPLACED, off));
  }

  /** The car is on the map: the light gathers there and goes out. */
  function gather(point: {x: number; y: number} | null | undefined): boolean {
    if (mode !== 'accepted' || !view || !canvas) return false;
    clearTimers();
    const {left, width} = canvas.getBoundingClientRect();
    const seen = point && point.x >= 0 && point.x <= innerWidth && point.y >= 0 && point.y <= innerHeight;
    const x = seen && width > 0 ? Math.min(1, Math.max(0, (point.x - left) / width)) : 0.5;
    mode = 'off';
    view.gather(x, {durationMs: 450});
    return true;
  }

  document.addEventListener('themechange', themeChanged);

  return {
    prefetch,
    off,

    /** The window has another shape. */
    turn(): void {
      stop(rider);
      follow();
      if (mode === 'accepted') place('s-active', byId('active-arrival-panel'), INTO_PANEL);
      idle();
    },

    accept,
    gather,
    isOn: () => mode !== 'off',

    aura(wanted: string): void {
      if (wanted === 'searching') {
        search().catch(() => {}); // the search goes on without its light
      } else if (wanted === 'accepted') {
        nextFrame(() => {
          if (mode !== 'searching') return;
          const top = restingTop(byId('active-arrival-panel'));
          accept(top === null ? null : {top, timing: timing('surface', 'response'), landing: 0});
        });
      } else off();
    },

    stats: () => view?.stats() ?? null,

    pressed({target, clientX: x}: PointerEvent): void {
      if (target instanceof Element && target.closest('#btn-order')) tap = {x, time: performance.now()};
    },

    destroy(): void {
      off();
      view?.destroy();
      view = null;
      canvas?.remove();
      document.removeEventListener('themechange', themeChanged);
    },
  };
}

export type Light = ReturnType<typeof createLight>;

/*
 * Connects the boarding window to the rest of the page. Ride records come in through `setRide`,
 * which first trims the prefetch and then hands the record to the window's controller; button
 * presses and Escape reach the same controller through `bindWindow`. Where the document has no
 * boarding frame, `shown` stays null: `state` then answers a closed phase and `open` does nothing.
 */
import {page, publish} from '../../shared/page-scope.ts';
import type {RideRecord} from '../../shared/records.ts';
import {isVisible} from '../page/library.ts';
import {type BoardingHooks, createController, rideKey} from './controller.ts';
import {connection, loadStage, reducedMotion} from './device.ts';
import {createPrefetch} from './prefetch.ts';
import {routePreview} from './route-preview.ts';
import {type BoardingWindow, createWindow} from './window.ts';

const LIVE: readonly string[] = ['assigned', 'waiting', 'in_progress'];

let shown: BoardingWindow | null = null;
/**
 * The callbacks read `shown` and `page` when they are called, so the prefetch can be created
 * before there is a window; until then `staged` answers false.
 */
const prefetch = createPrefetch({
  loadStage,
  staged: () => shown?.staged() === true,
  mapComesFirst: () => page.activeMapComesFirst?.() === true,
});

/** The window of the taxi that has arrived. It only presents: nothing in it changes the ride. */
const OstrelBoarding = {
  create: (hooks?: BoardingHooks) => createController(hooks),
  prefetch: (ride: RideRecord) => prefetch.start(ride),

  /** Takes every live record of the current ride. */
  setRide(ride: RideRecord): void {
    // A step from `assigned` to `waiting` keeps the running fetch of the same assignment, while a
    // status outside `LIVE` aborts whatever is under way.
    if (LIVE.includes(ride.status)) prefetch.keepOnly(rideKey(ride));
    else prefetch.cancel();
    shown?.controller.setRide(ride);
    const reopen = document.getElementById('active-boarding');
    if (reopen) reopen.hidden = ride.status !== 'waiting';
  },

  state: () => ({
    ...(shown?.controller.state() ?? {phase: 'closed' as const, status: null, identity: rideKey(null)}),
    covered: shown?.covered() === true,
    ...(shown?.stageState() ?? {ready: false, readyAt: null, unavailable: false}),
  }),

  /** The ride screen goes away. */
  suspend(): void {
    prefetch.cancel();
    shown?.controller.setRide(null);
  },

  open: () => shown?.controller.open(),
};

declare global {
  interface PageNames {
    OstrelBoarding: typeof OstrelBoarding;
    routePreview: typeof routePreview;
  }
}

publish({OstrelBoarding, routePreview});
bindWindow();

function bindWindow(): void {
  const frame = document.getElementById('boarding-experience');
  if (!frame) return;
  const boarding = createWindow({loadStage});
  shown = boarding;

  const closeByPassenger = () => boarding.controller.close('user');
  const press = (id: string, work: () => void) => document.getElementById(id)?.addEventListener('click', work);
  press('boarding-map', closeByPassenger);
  press('boarding-route', closeByPassenger);
  press('boarding-find-vehicle', () => page.OstrelFindVehicle?.open?.());
  press('active-boarding', () => boarding.controller.open());
  frame.addEventListener('keydown', event => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    closeByPassenger();
  });

  const refresh = () => boarding.refresh();
  reducedMotion().addEventListener('change', refresh);
  connection()?.addEventListener?.('change', refresh);
  document.addEventListener('themechange', refresh);
  document.addEventListener('visibilitychange', () => boarding.visibilityChanged());
  document.addEventListener('passenger-inspection-visibility', event => {
    // Anything but a custom event that says `covered: true` counts as uncovered.
    boarding.finderMoved(event instanceof CustomEvent && event.detail?.covered === true);
  });
  addEventListener('pagehide', () => OstrelBoarding.suspend());
  // `pagehide` took the ride from the controller, and a page that is restored does not run its
  // scripts again, so the ride has to be set anew. After an ordinary load `persisted` is false and
  // nothing happens here.
  addEventListener('pageshow', ({persisted}) => {
    const ride = page.currentRide;
    if (persisted && ride && isVisible('s-active')) OstrelBoarding.setRide(ride); // the browser had only put the page aside
  });
}

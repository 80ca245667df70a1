/*
 * Joins the ride screen's modules to the page. On loading it publishes their operations for the
 * page's other scripts, then ties the panel, the details sheet, the map and the page's own signals
 * to them. Most handlers only pass an event on; what they share is the `active` state, where the
 * bottom sheet and the flags for what covers the map are kept. The elements are looked up during
 * loading, so the markup has to be there first.
 */
import {page, publish} from '../../shared/page-scope.ts';
import {element} from '../page/library.ts';
import {activeMapComesFirst} from './boarding-prefetch.ts';
import {holdBookingMapForRide} from './booking-map-hold.ts';
import {callActiveDriver, nativeDialAnswered} from './call-driver.ts';
import {OstrelBoardingMap} from './departure.ts';
import {bindActiveDetails, closeActiveDetails, settleActiveDetails} from './details.ts';
import {initializeActiveDisplayMode, toggleActiveView, updateActiveRideThemeColor} from './map-controls.ts';
import {animateActivePanel, cancelPanelLift, carPictureLoaded, renderActiveRideView, showPin} from './panel.ts';
import {
  activeRideConnection,
  activeRidePosition,
  activeStatus,
  freezeActiveRideMap,
  retireActiveRideMap,
  updateActiveSceneCoverage,
} from './ride-map.ts';
import {active} from './state.ts';
import {suspendActiveRideView} from './suspension.ts';
import {queueActiveViewport, sheetMoved} from './viewport.ts';
import {pauseWaitTimer, syncWaitTimer} from './wait-timer.ts';

/**
 * The type of the published names is derived from this object, so an operation added here is
 * declared for the page as well.
 */
const operations = {
  activeMapComesFirst,
  activeRideConnection,
  activeRidePosition,
  activeStatus,
  animateActivePanel,
  closeActiveDetails,
  freezeActiveRideMap,
  holdBookingMapForRide,
  renderActiveRideView,
  retireActiveRideMap,
  suspendActiveRideView,
  OstrelBoardingMap,
  OstrelPassengerContact: {call: callActiveDriver},
};

type Operations = typeof operations;

declare global {
  interface PageNames extends Operations {
    /** The ride's map, from its first live record until the ride is over. */
    readonly activeScene: typeof active.activeScene;
    /** The panel at the foot of the ride screen. */
    readonly activeBottomSheet: typeof active.activeBottomSheet;
  }
}

// The two getters read `active` at the time of asking. The bottom sheet, for one, is created only
// after this call, in `bindPanel`, so a plain value would miss it.
publish({
  ...operations,
  get activeScene() {
    return active.activeScene;
  },
  get activeBottomSheet() {
    return active.activeBottomSheet;
  },
});

// Every answer is passed on; `nativeDialAnswered` drops those whose id is not that of the request
// under way.
addEventListener('ostrel:native-dial', event => nativeDialAnswered(event as CustomEvent));
bindRideScreen();

function bindRideScreen(): void {
  bindPanel();
  bindActiveDetails();
  bindMap();
  bindPageSignals();
}

function bindPanel(): void {
  const panel = element('active-arrival-panel');
  const facts = element('active-expanded-info');
  // Without the sheet class the panel stays as the markup has it, and `activeBottomSheet` is not
  // set here.
  if (page.RideBottomSheet) {
    active.activeBottomSheet = new page.RideBottomSheet(panel, {
      directExpand: true,
      onChange: state => {
        // The facts are shown in the expanded state alone; any other state hides them.
        facts.hidden = state !== 'expanded';
      },
    });
  }

  const picture = element<HTMLImageElement>('active-identity-car-image');
  picture.addEventListener('load', () => carPictureLoaded(picture));
  picture.addEventListener('error', () => delete picture.dataset['ready']);

  // Clicking the real button also runs the details sheet's capture listener on it, which closes
  // the sheet before the chat button acts.
  const openChat = () => element('btn-chat').click();
  element('active-driver-chat').addEventListener('click', openChat);
  element('active-action-chat').addEventListener('click', openChat);
  element('active-action-share').addEventListener('click', () => element('btn-share-ride').click());
  element('active-action-pin').addEventListener('click', showPin);

  panel.addEventListener('sheetmotion', event => sheetMoved((event as CustomEvent).detail));
  panel.addEventListener('sheetresizeend', queueActiveViewport);
  // An observer also reports once when it starts to observe, so the viewport is queued at the
  // start and not just on later changes of size.
  if (typeof ResizeObserver === 'function') {
    const sizes = new ResizeObserver(queueActiveViewport);
    sizes.observe(panel);
    sizes.observe(element('active-route-guidance'));
  }
}

function bindMap(): void {
  initializeActiveDisplayMode();
  element('active-view-toggle').addEventListener('click', toggleActiveView);
  element('active-map-retry').addEventListener('click', () => active.activeScene?.retry());

  const covers = {
    'passenger-inspection-visibility': 'activeInspectionCovered',
    'passenger-overlay-visibility': 'activeOverlayCovered',
    'passenger-boarding-visibility': 'activeBoardingCovered',
  } as const;
  for (const [name, cover] of Object.entries(covers)) {
    document.addEventListener(name, event => {
      // Only an explicit `covered: true` covers the map; a plain event or one without detail
      // uncovers it.
      active[cover] = event instanceof CustomEvent && event.detail?.covered === true;
      updateActiveSceneCoverage();
      // Once the boarding window is gone, the map's viewport is worked out anew; the other two
      // covers do not need that here.
      if (cover === 'activeBoardingCovered' && !active[cover]) queueActiveViewport();
    });
  }
}

function bindPageSignals(): void {
  const leave = () => closeActiveDetails({animate: false});
  document.addEventListener('screenchange', event => {
    // Changing to the ride screen itself leaves the sheet alone, while the wait timer is synced on
    // every change.
    if (event instanceof CustomEvent && event.detail !== 's-active') leave();
    syncWaitTimer();
  });
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) {
      cancelPanelLift();
      leave();
    }
    syncWaitTimer();
  });
  // A page may be kept in the browser's back/forward cache and return without loading again, so
  // the timer is paused here and synced on `pageshow`.
  addEventListener('pagehide', () => {
    leave();
    pauseWaitTimer();
  });
  addEventListener('pageshow', syncWaitTimer);
  matchMedia('(prefers-reduced-motion: reduce)').addEventListener('change', ({matches}) => {
    // Only turning reduced motion on matters: it cuts short a panel lift or a sheet exit that is
    // under way.
    if (!matches) return;
    cancelPanelLift();
    settleActiveDetails();
  });

  addEventListener('resize', queueActiveViewport);
  // The visual viewport can change size without a window resize, for example under an on-screen
  // keyboard or a pinch zoom.
  window.visualViewport?.addEventListener('resize', queueActiveViewport);
  // The notice of a lost connection says there how far it moves the buttons at the top.
  new MutationObserver(queueActiveViewport).observe(document.body, {attributeFilter: ['style']});
  document.addEventListener('themechange', () => updateActiveRideThemeColor());
}

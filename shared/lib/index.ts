/*
 * Assembles the library for the page: it starts the motion runtime, passes the modules' functions
 * and tables to publish, and installs the back handling, all while the module runs. Work that
 * needs the parsed document waits for DOMContentLoaded.
 */
import {publish} from '../page-scope.ts';
import {fetchAhead, fetchWhole, importWhole} from '../whole-files.ts';
import {createApi} from './api-client.ts';
import {installAppBack} from './back.ts';
import {createMap, fetchFlatMapWidget, loadPublicMapConfig} from './flat-map.ts';
import {carIcon, pinIcon, smoothMove} from './flat-map-markers.ts';
import {
  CATEGORY_BG,
  fmtKm,
  fmtLv,
  fmtMin,
  fmtTime,
  PLOVDIV,
  STATUS_BADGE,
  STATUS_BG,
  serviceTimestamp,
} from './formats.ts';
import {createWs} from './live-socket.ts';
import {$, $$, debounce, drawIcons, esc, icon, setTheme} from './page.ts';
import {detachRidePush, enablePush, rideNotificationPermission, urlBase64ToUint8Array} from './push.ts';
import {ostrelAssetUrl, watchClientVersion} from './release.ts';
import {show} from './screens.ts';
import {dismissToast, toast} from './toasts.ts';
import {inFlight} from './token-refresh.ts';
import {bindHapticControls, createHaptics} from './ui-motion/haptics.ts';
import {finishAppLaunch} from './ui-motion/launch.ts';
import {initUiMotion} from './ui-motion/runtime.ts';

initUiMotion();

publish({
  createApi,
  createWs,
  // The count changes all the time; a plain property would hold the number from the moment this
  // object was built.
  get ostrelActiveRequests() {
    return inFlight.count;
  },
});
publish({fetchAhead, fetchWhole, importWhole, ostrelAssetUrl, watchClientVersion});
publish({detachRidePush, enablePush, rideNotificationPermission, urlBase64ToUint8Array});
publish({carIcon, createMap, fetchFlatMapWidget, loadPublicMapConfig, pinIcon, smoothMove});
publish({$, $$, debounce, dismissToast, esc, icon, setTheme, show, toast});
publish({createHaptics});
publish({CATEGORY_BG, fmtKm, fmtLv, fmtMin, fmtTime, PLOVDIV, STATUS_BADGE, STATUS_BG});
publish({
  // Reading the name calls the function, so a reader gets the formatter, as PageNames declares it.
  get serviceTimestamp() {
    return serviceTimestamp();
  },
});

installAppBack(window, document);

// This has to be registered before the event fires, because a listener added afterwards is not
// called.
document.addEventListener(
  'DOMContentLoaded',
  () => {
    drawIcons(document);
    // Icons are drawn whatever the page; haptics and the end of the launch are for these two apps.
    if (!document.body.matches('.passenger-app, .driver-app')) return;
    bindHapticControls(document);
    finishAppLaunch(document);
  },
  {once: true},
);

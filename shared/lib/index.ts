import {publish} from '../page-scope.ts';
import {createApi} from './api-client.ts';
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
import {show} from './screens.ts';
import {dismissToast, toast} from './toasts.ts';
import {inFlight} from './token-refresh.ts';

publish({
  createApi,
  createWs,
  get ostrelActiveRequests() {
    return inFlight.count;
  },
});
publish({$, $$, debounce, dismissToast, esc, icon, setTheme, show, toast});
publish({CATEGORY_BG, fmtKm, fmtLv, fmtMin, fmtTime, PLOVDIV, STATUS_BADGE, STATUS_BG, serviceTimestamp});

document.addEventListener('DOMContentLoaded', () => drawIcons(document), {once: true});

// No page of this client loads this file: see "For others" in ARCHITECTURE.md.
import {publish} from '../../shared/page-scope.ts';
import {createLifecycle} from './lifecycle.ts';
import {startTour} from './tour.ts';

/** For a page whose sign-in screen has a stage for the live car. The passenger page has a cover and a guide instead. */
const OstrelWelcome = {createLifecycle};
publish({OstrelWelcome});

if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', startTour, {once: true});
else startTour();

declare global {
  interface PageNames {
    OstrelWelcome: typeof OstrelWelcome;
  }
}

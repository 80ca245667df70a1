/*
 * Creates the page's driver portrait when loaded and publishes it as `PassengerDriverPortrait`.
 */
import {publish} from '../../shared/page-scope.ts';
import {createDriverPortrait} from './driver-portrait.ts';

declare global {
  interface PageNames {
    PassengerDriverPortrait: ReturnType<typeof createDriverPortrait>;
  }
}

publish({PassengerDriverPortrait: createDriverPortrait()});

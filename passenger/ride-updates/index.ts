/*
 * Builds the ride updates around the page's dialog and publishes them; a page without that element
 * gets none.
 */
import {publish} from '../../shared/page-scope.ts';
import {createRideUpdates} from './ride-updates.ts';

declare global {
  interface PageNames {
    OstrelRideUpdates: ReturnType<typeof createRideUpdates>;
  }
}

const dialog = document.getElementById('ride-updates-dialog');
if (dialog) publish({OstrelRideUpdates: createRideUpdates(dialog as HTMLDialogElement)});

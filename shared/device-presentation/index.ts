/*
 * Publishes the functions for showing a device as one frozen object, and declares its name among
 * those of the page.
 */
import {publish} from '../page-scope.ts';
import {betweenShifts, guidance, origin, type, version} from './device-presentation.ts';

/** How the administration shows the drivers' devices. */
export const OstrelDevicePresentation = Object.freeze({origin, type, version, betweenShifts, guidance});

publish({OstrelDevicePresentation});

declare global {
  interface PageNames {
    OstrelDevicePresentation: typeof OstrelDevicePresentation;
  }
}

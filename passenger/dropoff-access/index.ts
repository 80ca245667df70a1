import {publish} from '../../shared/page-scope.ts';
import {reaches, suggest} from './dropoff-access.ts';

const OstrelDropoffAccess = {suggest, reaches};

publish({OstrelDropoffAccess});

declare global {
  interface PageNames {
    /** Loaded when a quote leads to a place that the map knows by its source. */
    OstrelDropoffAccess: typeof OstrelDropoffAccess;
  }
}

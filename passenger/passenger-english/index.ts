/*
 * Publishes the English texts under a name on the page.
 */
import {publish} from '../../shared/page-scope.ts';
import {ENGLISH} from './english.ts';

declare global {
  interface PageNames {
    OstrelPassengerEnglish: typeof ENGLISH;
  }
}

publish({OstrelPassengerEnglish: ENGLISH});

/*
 * Publishes createGuide for the page's other scripts and starts the cover once the document has
 * been parsed.
 */
import {publish} from '../../shared/page-scope.ts';
import {startCover} from './cover.ts';
import {createGuide} from './guide.ts';

const OstrelPhotoWelcome = {createGuide};
publish({OstrelPhotoWelcome});

document.addEventListener('DOMContentLoaded', startCover, {once: true});

declare global {
  interface PageNames {
    OstrelPhotoWelcome: typeof OstrelPhotoWelcome;
  }
}

/*
 * Puts createSupportDialogs into the shared page scope, where another script finds it by name.
 */
import {publish} from '../../shared/page-scope.ts';
import {createSupportDialogs} from './support-dialogs.ts';

declare global {
  interface PageNames {
    createSupportDialogs: typeof createSupportDialogs;
  }
}

publish({createSupportDialogs});

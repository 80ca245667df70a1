/*
 * Publishes createUpdatesDialog on the page scope and declares its type there.
 */
import {publish} from '../../shared/page-scope.ts';
import {createUpdatesDialog} from './updates-dialog.ts';

declare global {
  interface PageNames {
    createUpdatesDialog: typeof createUpdatesDialog;
  }
}

publish({createUpdatesDialog});

import {publish} from '../page-scope.ts';
import {fold, matches, rank} from './operational-search.ts';

/** Search in the lists of the drivers' and the dispatchers' clients. */
export const OperationalSearch = {fold, matches, rank};

publish({OperationalSearch});

declare global {
  interface PageNames {
    OperationalSearch: typeof OperationalSearch;
  }
}

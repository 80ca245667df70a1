/*
 * Publishes the sheet's class to the page scope under its own name.
 */
import {publish} from '../page-scope.ts';
import {RideBottomSheet} from './ride-bottom-sheet.ts';

publish({RideBottomSheet});

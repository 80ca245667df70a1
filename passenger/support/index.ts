/*
 * Puts create and the STATUS texts into the page scope as PassengerSupport.
 */
import {publish} from '../../shared/page-scope.ts';
import {create, STATUS} from './support.ts';

const PassengerSupport = {create, STATUS};
publish({PassengerSupport});

declare global {
  interface PageNames {
    PassengerSupport: typeof PassengerSupport;
  }
}

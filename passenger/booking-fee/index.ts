/*
 * Publishes both fee functions on the page scope as `OstrelBookingFee` and declares its type.
 */
import {publish} from '../../shared/page-scope.ts';
import {fromTariff, publishedBookingFee} from './booking-fee.ts';

const OstrelBookingFee = {fromTariff, publishedBookingFee};
publish({OstrelBookingFee});

declare global {
  interface PageNames {
    OstrelBookingFee: typeof OstrelBookingFee;
  }
}

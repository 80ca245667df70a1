/*
 * Puts the tariff card's create into the page scope as TariffDetails.
 */
import {publish} from '../../shared/page-scope.ts';
import {create} from './tariff-details.ts';

const TariffDetails = {create};
publish({TariffDetails});

declare global {
  interface PageNames {
    TariffDetails: typeof TariffDetails;
  }
}

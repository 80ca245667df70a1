import {page, publish} from '../../shared/page-scope.ts';
import {createPassengerLocale, type PassengerLocale} from './language.ts';

declare global {
  interface PageNames {
    OstrelPassengerLocale: PassengerLocale;
  }
}

const {locale, start} = createPassengerLocale(page.OstrelPassengerEnglish ?? {}, () => page.api);
publish({OstrelPassengerLocale: locale});
start();

/*
 * Builds the page's language switch, publishes it and starts it. Dictionary and API client are
 * passed as functions, so each is looked up when needed and may arrive later.
 */
import {whenFetched} from '../../shared/late-script.ts';
import {page, publish} from '../../shared/page-scope.ts';
import {createPassengerLocale, type PassengerLocale} from './language.ts';

declare global {
  interface PageNames {
    OstrelPassengerLocale: PassengerLocale;
  }
}

const dictionary = () => page.OstrelPassengerEnglish;
const {locale, start} = createPassengerLocale({
  dictionary,
  fetchDictionary: whenFetched('/passenger-english.js', dictionary),
  api: () => page.api,
});
publish({OstrelPassengerLocale: locale});
start();

/*
 * Joins the functions that fill the history and wallet pages into one factory, publishes it by
 * name and declares that name's type for other scripts.
 */
import {publish} from '../../shared/page-scope.ts';
import type {ShellTools} from '../app/account/pages.ts';
import {createPastTrips} from './past-trips.ts';
import {createSavedCards} from './saved-cards.ts';

const createAccountPages = (tools: ShellTools) => ({
  fillHistory: createPastTrips(tools),
  fillWallet: createSavedCards(tools),
});

export type AccountPages = ReturnType<typeof createAccountPages>;

publish({createAccountPages});

declare global {
  interface PageNames {
    createAccountPages: typeof createAccountPages;
  }
}

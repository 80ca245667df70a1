import {whenReconnected} from '../../../shared/connection.ts';
import {whenFetched, whenIdle} from '../../../shared/late-script.ts';
import {esc} from '../../../shared/lib/page.ts';
import {page} from '../../../shared/page-scope.ts';
import type {AccountPages} from '../../account-pages/index.ts';
import {element, isVisible, messageOf, type ScreenId, show} from '../../page/library.ts';
import {motion} from '../../page/neighbours.ts';
import {fitted, ridesFrom} from '../answers.ts';
import {ask, CHANGE_LIMIT, isRefusal, request} from '../ask.ts';
import {openSupport} from '../controls.ts';
import {passengerCurrency, passengerLocale, passengerMoney} from '../formats.ts';
import {rememberHistory} from '../home/home-places.ts';
import {renderRatingSummary, resetRating} from '../ride/finish.ts';
import {currentRide, rateRide} from '../ride/known-rides.ts';
import {openReceipt} from '../ride/ride-extras.ts';
import {go} from '../screen-table.ts';
import {booking, passengerSession, shell} from '../state.ts';

/* Past trips and saved cards come with a script of their own, which is fetched once the drawer is open. */

const PATIENCE = 300; // ms before a page shows that it waits

/** On the screen, or about to be: a change of screen may still be under way. */
export const isComing = (screen: ScreenId) => isVisible(screen) || motion()?.pendingScreen?.() === screen;

/** Shows in a list that it is being fetched, until the answer ends the wait. A quick one never shows it. */
function showWait(list: HTMLElement, words: string, current: () => boolean): () => void {
  list.replaceChildren();
  const timer = setTimeout(() => {
    if (!current()) return;
    list.innerHTML = `<div class="list-awaited">${'<i aria-hidden="true"></i>'.repeat(3)}<span class="spoken">${words}</span></div>`;
  }, PATIENCE);
  return () => clearTimeout(timer);
}

/** Says in a list why it is empty, with a way to try again. */
export function offerRetry(list: HTMLElement, failure: unknown, id: string, again: () => void): void {
  list.innerHTML = `<div class="alert"><p>${esc(messageOf(failure))}</p><button class="btn btn-quiet" type="button" id="${id}">Опитай отново</button></div>`;
  element(id).addEventListener('click', again);
}

/** Where the saved cards lead back to. */
const wallet: {returnTo: 'menu' | 'options'} = {returnTo: 'menu'};

/** What the script uses of the shell. */
const tools = {
  ask,
  booking,
  CHANGE_LIMIT,
  get currentRide() {
    return currentRide;
  },
  fitted,
  go,
  isComing,
  isRefusal,
  offerRetry,
  openReceipt,
  openSupport,
  passengerCurrency,
  passengerLocale,
  passengerMoney,
  passengerSession,
  rateRide,
  rememberHistory,
  renderRatingSummary,
  request,
  resetRating,
  ridesFrom,
  shell,
  showWait,
  wallet,
};
export type ShellTools = typeof tools;

const load = whenFetched<AccountPages>('/account-pages.js', () => page.createAccountPages?.(tools));

interface AccountPage {
  screen: ScreenId;
  list: string;
  retry: string;
  waits: string;
  fill(pages: AccountPages): void;
}

/** Shows a page at once and lets the script fill it. */
async function open(opened: AccountPage): Promise<void> {
  const {screen, retry, waits, fill} = opened;
  const session = passengerSession();
  const stays = () => session() && isComing(screen);
  show(screen);
  const list = element(opened.list);
  const endWait = showWait(list, waits, stays);
  try {
    const pages = await load();
    endWait();
    if (stays()) fill(pages);
  } catch (failure) {
    endWait();
    if (stays()) offerRetry(list, failure, retry, () => void open(opened));
  }
}

const HISTORY: AccountPage = {
  screen: 's-history',
  list: 'history-list',
  retry: 'history-retry',
  waits: 'Зареждаме курсовете…',
  fill: pages => pages.fillHistory(),
};

const WALLET: AccountPage = {
  screen: 's-wallet',
  list: 'cards-list',
  retry: 'wallet-retry',
  waits: 'Зареждаме картите…',
  fill: pages => pages.fillWallet(),
};

export const openHistory = () => open(HISTORY);

export function openWallet({returnTo = wallet.returnTo} = {}): Promise<void> {
  wallet.returnTo = returnTo;
  return open(WALLET);
}

function leaveWallet(): void {
  if (wallet.returnTo === 'options') void go.options();
  else show('s-menu');
}

/** Whoever opens the drawer may want one of the pages next. */
export function bindAccountPages(): void {
  element('mi-history').addEventListener('click', () => void openHistory());
  element('btn-wallet-back').addEventListener('click', leaveWallet);
  whenReconnected(() => document.querySelector<HTMLElement>('.account-screen.visible .alert > button')?.click());
  document.addEventListener('screenchange', event => {
    const screen = (event as CustomEvent<ScreenId>).detail;
    if (screen === 's-menu') whenIdle(() => void load().catch(() => null)); // the page itself says when it does not come
  });
}

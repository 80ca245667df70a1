/*
 * Shows how the ride on the finish screen is paid and runs one request at a time to open the
 * phone's wallet. A click stores an intent, calls the native bridge, and then waits for a window
 * event or a timer, whichever settles the intent first. Rendering reads that same intent to
 * disable the button, so each change of it is followed by a render. Work that outlasts a moment
 * carries a scope of ride, user and session, and is dropped when the scope no longer fits.
 */
import {page} from '../../../shared/page-scope.ts';
import type {Id, RideRecord} from '../../../shared/records.ts';
import {element, isVisible} from '../../page/library.ts';
import {passengerSessionCurrent, shell} from '../state.ts';
import {currentRide, ratingRide} from './known-rides.ts';

/** The ride on the finish screen. */
export const finishRide = () => ratingRide ?? currentRide;

interface RatingScope {
  id: Id | null;
  user: Id | null;
  session: string | null;
}

export function ratingScope(ride: RideRecord | null): RatingScope {
  return {id: ride?.id ?? null, user: shell.api.user?.id ?? null, session: shell.api.sessionIdentity};
}

/** Whether the finish screen still shows the ride, and the session, that work on it began with. */
export function ratingCurrent({id, user, session}: RatingScope): boolean {
  // A scope taken without a ride has a null id and is never current, so callers need no separate
  // check for a missing ride.
  return id !== null && id === finishRide()?.id && isVisible('s-rate') && passengerSessionCurrent(user, session);
}

const PAID = {
  corporate: 'Плащане със служебна сметка.',
  card_online: 'Статусът на картовото плащане е в разписката.',
  cash: 'С карта или телефон на терминала, или в брой.',
};

const APPLE_PAY = 'Apple Pay: отвори Wallet или натисни два пъти страничния бутон (Home при Touch ID).';

/** How the sum is paid, and what this phone can do about it at the car's terminal. */
export function renderFinishPayment(): void {
  // A ride without a payment method, or with one that has no entry here, reads as paid in the car.
  element('rate-payment-note').textContent = PAID[finishRide()?.payment_method ?? 'cash'] ?? PAID.cash;

  const atCar = paidAtCar();
  const wallet = element<HTMLButtonElement>('rate-open-wallet');
  wallet.hidden = !atCar || !nativeWalletAvailable();
  wallet.disabled = ratingWalletIntent !== null;
  const help = element('rate-wallet-help');
  // The help stands in for the button: it shows on Apple devices when the ride is paid in the car
  // and no native wallet can be opened.
  help.hidden = !atCar || !wallet.hidden || !/iphone|ipad|ipod/i.test(navigator.userAgent);
  help.textContent = help.hidden ? '' : APPLE_PAY;
}

const paidAtCar = () => finishRide()?.status === 'completed' && finishRide()?.payment_method === 'cash';

// The phone's wallet, which the native shell opens

const ANSWER = 8000; // ms

const SAID = {
  opening: 'Отваряне на Google Wallet…',
  opened: 'Провери сумата на терминала и доближи телефона.',
  error: 'Google Wallet не се отвори. Отвори го от телефона.',
  silence: 'Ако Wallet не се е отворил, отвори го от телефона.',
};

/** The one request to open it that has no answer yet. */
let ratingWalletIntent: (RatingScope & {request_id: string}) | null = null;
let sequence = 0;

function nativeWalletAvailable(): boolean {
  // The bridge is foreign to the page and may be absent or throw; both count as no wallet, so
  // rendering goes on.
  try {
    return page.OstrelNativeWallet?.available() === true;
  } catch {
    return false;
  }
}

function openWallet(): void {
  const scope = ratingScope(finishRide());
  if (!ratingCurrent(scope) || !paidAtCar() || ratingWalletIntent || !nativeWalletAvailable()) return;
  const request_id = crypto.randomUUID?.() ?? `wallet-${Date.now()}-${++sequence}`;
  const mine = {...scope, request_id};
  // The intent must stand before the bridge is called, otherwise an answer that arrives during the
  // call would match nothing.
  ratingWalletIntent = mine;
  sayOfWallet('opening');
  // The timer is not cancelled after an answer; `answered` compares the intent by identity, so a
  // late timer finds another intent or null and does nothing.
  if (accepts(request_id)) setTimeout(() => answered(mine, 'silence'), ANSWER);
  else answered(mine, 'error');
}

function accepts(requestId: string): boolean {
  try {
    return page.OstrelNativeWallet?.open(requestId) === true;
  } catch {
    return false;
  }
}

function walletResult(event: Event): void {
  // `Object` turns a null detail into an empty object, so an event without details is ignored
  // instead of throwing.
  const {request_id, status} = Object((event as CustomEvent<unknown>).detail);
  const intent = ratingWalletIntent;
  if (intent?.request_id === request_id && (status === 'opened' || status === 'error')) answered(intent, status);
}

function answered(intent: typeof ratingWalletIntent, result: keyof typeof SAID): void {
  // Without an intent, an event lacking a request_id passes the comparison in `walletResult` as
  // undefined against undefined, and stops here.
  if (!intent || ratingWalletIntent !== intent || !ratingCurrent(intent)) return;
  ratingWalletIntent = null;
  sayOfWallet(result);
}

function sayOfWallet(result: keyof typeof SAID): void {
  const line = element('rate-wallet-status');
  line.hidden = false;
  line.textContent = SAID[result];
  renderFinishPayment();
}

export function forgetWallet(): void {
  ratingWalletIntent = null;
  element('rate-wallet-status').hidden = true;
  renderFinishPayment();
}

export function bindWallet(): void {
  element('rate-open-wallet').addEventListener('click', openWallet);
  addEventListener('ostrel:native-wallet', walletResult);
  addEventListener('ostrel:native-wallet-ready', () => isVisible('s-rate') && renderFinishPayment());
  addEventListener('ostrel-native-resume', () => {
    if (!isVisible('s-rate')) return;
    // After a return to the app the button is usable again at once; the old request's answer or
    // timer no longer matches.
    ratingWalletIntent = null;
    renderFinishPayment();
  });
}

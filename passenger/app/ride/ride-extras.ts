import {whenReconnected} from '../../../shared/connection.ts';
import {inTime} from '../../../shared/in-time.ts';
import {whenFetched, whenIdle} from '../../../shared/late-script.ts';
import {page} from '../../../shared/page-scope.ts';
import type {Id, RideRecord} from '../../../shared/records.ts';
import {isVisible, messageOf, type ScreenId, toast, visibleScreen} from '../../page/library.ts';
import type {RideExtras} from '../../ride-extras/index.ts';
import {fitted} from '../answers.ts';
import {ask, CHANGE_LIMIT, isRefusal} from '../ask.ts';
import {closeModal, modal} from '../dialog.ts';
import {passengerCurrency, passengerDateTime, passengerMoney, passengerText} from '../formats.ts';
import {passengerSession, shell} from '../state.ts';
import {announce, keepMessages, messagesFrom, setPassengerChatUnread} from './chat.ts';
import {currentRide} from './known-rides.ts';

/*
 * The ways from a ride to other people, and its receipt, come with a script of their own: before there is a driver nobody
 * needs them.
 */

const PATH = '/ride-extras.js';
const OPENING = 12_000; // ms that a tap waits for the script
const UNNOTICED = 800; // ms after which the passenger hears that the tap counted
/** Whoever sees one of these may want them next. */
const SCREENS: (ScreenId | null)[] = ['s-active', 's-rate', 's-history'];

/** What the script uses of the shell. */
const tools = {
  announce,
  ask,
  CHANGE_LIMIT,
  closeModal,
  get currentRide() {
    return currentRide;
  },
  fitted,
  isRefusal,
  keepMessages,
  messagesFrom,
  modal,
  passengerCurrency,
  passengerDateTime,
  passengerMoney,
  passengerSession,
  passengerText,
  setPassengerChatUnread,
  shell,
};
export type ShellTools = typeof tools;

const load = whenFetched<RideExtras>(PATH, () => page.createRideExtras?.(tools));

/** Has the script ready, and what the driver said while this page was away. */
async function accompany(): Promise<void> {
  if (!SCREENS.includes(visibleScreen())) return;
  const extras = await load().catch(() => null); // the next tap, or the next connection, tries again
  if (isVisible('s-active')) void extras?.catchUp();
}

export function bindRideExtras(): void {
  const soon = () => whenIdle(() => void accompany());
  document.addEventListener('screenchange', soon);
  whenReconnected(soon);
}

let taps = 0;
const openDialog = () => document.querySelector('dialog[open]');
/** The screen that takes the taps: the end of a ride rises over the ride's own, which is seen a little longer. */
const screenInFront = () => (isVisible('s-rate') ? 's-rate' : visibleScreen());

/** Nothing comes up over what the passenger has turned to while the script was on its way. */
async function open(show: (extras: RideExtras) => void): Promise<void> {
  const session = passengerSession();
  const mine = ++taps;
  const [screen, dialog] = [screenInFront(), openDialog()];
  const wanted = () =>
    session() && mine === taps && screenInFront() === screen && [null, dialog].includes(openDialog());
  const slow = setTimeout(() => wanted() && toast('Връзката е бавна. Отваряме…'), UNNOTICED);
  try {
    const extras = await inTime(load(), OPENING);
    if (wanted()) show(extras);
  } catch (failure) {
    if (wanted()) toast(messageOf(failure), 'error');
  } finally {
    clearTimeout(slow);
  }
}

async function openForRide(show: (extras: RideExtras, ride: RideRecord) => void): Promise<void> {
  const id = currentRide?.id;
  if (id === undefined) return;
  await open(extras => {
    const ride = currentRide;
    if (ride?.id === id) show(extras, ride);
  });
}

export const openChat = () => openForRide((extras, ride) => extras.openChat(ride));

export const shareRide = () => openForRide((extras, ride) => void extras.shareRide(ride));

export const openReceipt = (ride: Id) => open(extras => extras.openReceipt(ride));

/*
 * Runs the screen on which a passenger moves the map under a marker to set a pickup, a drop-off, a
 * stop or a saved place. Opening it records where the passenger came from and starts an editor,
 * whose reports arrive with a text and, once a point has been checked, that point. Confirming
 * hands the point to the booking, the stop, the ride or the saved places; cancelling restores what
 * was there before. Raising booking.pinGeneration makes reports of an earlier pin stale, and
 * leaving the screen disposes of the editor.
 */
import {whenReconnected} from '../../../shared/connection.ts';
import {metresApart} from '../../../shared/ground.ts';
import {PLOVDIV} from '../../../shared/lib/formats.ts';
import type {BookingPoint, LatLng} from '../../../shared/records.ts';
import {says} from '../../../shared/shown-text.ts';
import {afterHop, element, isVisible, type ScreenId, show, toast, visibleScreen} from '../../page/library.ts';
import {type AddressField, objectCenter} from '../booking/address-rows.ts';
import {bookingLocked} from '../booking/booking-steps.ts';
import {openDest, queueDestinationSearch} from '../booking/search.ts';
import {addressSearch, type ReturnQuery} from '../booking/search-state.ts';
import {applyBookingStop} from '../booking/stops.ts';
import {saveFavorite} from '../home/home-places.ts';
import {renderHomePickup} from '../home/pickup-card.ts';
import {confirmDestinationEdit} from '../ride/ride-changes.ts';
import {go} from '../screen-table.ts';
import {type AutomaticPickup, booking, type GpsObservation, type PinTarget, passengerSession, shell} from '../state.ts';
import {createPinEditor, type PinEditor} from './pin-editor.ts';
import {type PinSubject, samePinPoint, type ValidatedPoint} from './pin-place.ts';

export interface PinOptions {
  gpsFix?: GpsObservation | null;
  /** The place whose drop-off is to be set. */
  destinationLandmark?: BookingPoint | null;
  /** What to return to when the pin is cancelled. */
  previousSelection?: {pickup: BookingPoint | null; confirmed: boolean; automatic: AutomaticPickup | null} | null;
  /** A point to begin with that is none of the booking's own. */
  start?: BookingPoint | null;
}

/** Where the pin was opened, so that Back leads there as it was. */
interface Origin {
  screen: ScreenId | null;
  field: AddressField;
  returnTo: ReturnQuery | null;
  texts: Record<AddressField, string> | null;
  /**
   * The same object that the booking holds, not a copy, because cancelPin compares by identity.
   */
  edited: BookingPoint | null;
  previous: PinOptions['previousSelection'];
}

interface OpenEditor extends PinEditor {
  origin: Origin;
  /** Its point is on its way to the account as a home or work address. */
  saving: boolean;
}

const CITY = 8000; // m from its middle to its edge

let pinEditor: OpenEditor | null = null;
/**
 * Null while no checked point stands, which disables the confirm button and lets a reconnection
 * retry the check.
 */
let validatedPin: ValidatedPoint | null = null;

const input = (field: AddressField) => element<HTMLInputElement>(`inp-${field}`);

export function openPin(
  which: PinTarget,
  {gpsFix = null, destinationLandmark: landmark = null, previousSelection = null, start = null}: PinOptions = {},
): void {
  shell.optionsGeneration++;
  // The old editor goes first, so that the repaint below does not read its saving flag.
  pinEditor?.dispose();
  pinEditor = null;

  const {purpose} = booking;
  const edited = start ?? pointOf(which, landmark);
  const screen = visibleScreen();
  const texts = screen === 's-dest' ? {pickup: input('pickup').value, dropoff: input('dropoff').value} : null;
  const origin: Origin = {
    screen,
    field: addressSearch.field,
    returnTo: addressSearch.returnTo,
    texts,
    edited,
    previous: previousSelection,
  };

  // A new stop has no point of its own: its start falls back to the drop-off and then to the city,
  // while edited stays null.
  const subject: PinSubject = {
    target: which,
    saving: purpose.for === 'saved place',
    start: edited ?? (which === 'stop' ? booking.dropoff : null) ?? startingPlace(which),
    edited,
    gpsFix,
    landmark,
  };
  const version = ++booking.pinGeneration;
  const session = passengerSession();
  // False while createPinEditor runs, since pinEditor is set only afterwards, and false for good
  // once the generation has moved on.
  const current = () =>
    pinEditor?.origin === origin && version === booking.pinGeneration && isVisible('s-pin') && session();

  booking.pinTarget = which;
  paintAddress('Проверяваме адреса…', null);
  // Must follow paintAddress, which may just have fixed the height to that of the previous pin's
  // address.
  element('pin-addr').style.removeProperty('min-height');
  element('s-pin').dataset['target'] = which;
  element('pin-title').textContent = title(subject);
  element('pin-instruction').textContent = instruction(subject);

  const editor = createPinEditor(subject, {current, report: ({text, point}) => paintAddress(text, point)});
  // Set before the screen is shown, because the screenchange listener enters whatever editor it
  // finds here.
  pinEditor = {...editor, origin, saving: false};
  show('s-pin');
}

function pointOf(which: PinTarget, landmark: BookingPoint | null): BookingPoint | null {
  if (which === 'pickup') return booking.pickup;
  const {purpose} = booking;
  // Only a stop that is being changed has a point; one being added gives null.
  if (which === 'stop') return purpose.for === 'stop' ? purpose.point : null;
  return landmark ?? booking.dropoff;
}

/** A position that is too vague to be the pickup still tells where to begin looking for it. */
function startingPlace(which: PinTarget): LatLng {
  const [lat, lng] = PLOVDIV;
  const fix = which === 'pickup' ? shell.pickupGpsFix : null;
  // A fix 3 km from the middle is used; one 12 km away, or at exactly 8000 m, gives way to the
  // middle.
  return fix && metresApart({lat, lng}, fix) < CITY ? fix : {lat, lng};
}

function title({target, saving}: PinSubject): string {
  if (saving) return 'Запазен адрес';
  if (target === 'pickup') return 'Място на вземане';
  return target === 'stop' ? 'Междинна спирка' : 'Място на пристигане';
}

function instruction({target, saving, landmark, edited}: PinSubject): string {
  if (landmark) return 'Постави маркера до улицата, където таксито може да спре.';
  if (target !== 'pickup' || saving) return 'Премести картата, докато маркерът застане на точния адрес.';
  // A blank name counts as none, so the address is quoted instead.
  if (edited && objectCenter(edited)) {
    return `Посочи входа на „${edited.name?.trim() || edited.address}“, където ще чакаш.`;
  }
  return 'Премести картата до входа, където ще чакаш.';
}

/**
 * Every change of validatedPin goes through here, so text, point and button stay in step. The
 * height is read before the text changes: after an address 48 px high, a shorter one still takes
 * 48 px.
 */
function paintAddress(text: string, point: ValidatedPoint | null): void {
  validatedPin = point;
  const line = element('pin-addr');
  if (!says(line, text)) {
    // A long address may make the sheet grow, once. If it shrank again with every check, each would move the map.
    line.style.minHeight = `${line.offsetHeight}px`;
    line.textContent = text;
  }
  line.dataset['ok'] = point ? '1' : '0';
  paintConfirm();
}

function paintConfirm(): void {
  const button = element<HTMLButtonElement>('btn-pin-confirm');
  const saving = pinEditor?.saving === true;
  button.disabled = !validatedPin || saving;
  button.ariaBusy = saving ? 'true' : null;
}

async function confirmPin(): Promise<void> {
  const editor = pinEditor;
  // The map may have moved since the last report, so the checked point counts only while the
  // editor still stands on it.
  if (!editor || !validatedPin || !samePinPoint(editor.getPoint(), validatedPin)) {
    toast('Изчакай да проверим точното място.', 'error');
    return;
  }
  if (bookingLocked() || editor.saving) return;
  const point = {...validatedPin};
  const {pinTarget, purpose} = booking;

  // These two can fail, and the pin then stays as alive as it was.
  if (pinTarget === 'stop') {
    applyBookingStop(point);
    return;
  }
  if (purpose.for === 'saved place') {
    await savePlace(point, editor);
    return;
  }

  // From here on a check still under way can no longer report.
  booking.pinGeneration++;
  if (purpose.for === 'ride') {
    confirmDestinationEdit(point);
    return;
  }
  // Stops have returned above, so this sets the pickup or the drop-off of the booking itself.
  booking[pinTarget] = point;
  if (pinTarget === 'pickup') booking.pickupConfirmed = true;
  go.on();
}

async function savePlace(point: ValidatedPoint, editor: OpenEditor): Promise<void> {
  editor.saving = true;
  paintConfirm();
  const saved = await saveFavorite(point);
  editor.saving = false;
  // The passenger may have left or opened another pin during the request; its button and
  // generation must not be touched then.
  if (pinEditor !== editor) return;
  if (saved) booking.pinGeneration++;
  paintConfirm();
}

function cancelPin(): void {
  // Taken before any navigation, since the change of screen clears pinEditor.
  const origin = pinEditor?.origin;
  if (!origin || !isVisible('s-pin')) return;
  booking.pinGeneration++;

  const {previous} = origin;
  // The very point of the locate button: one chosen since then stays.
  if (previous && booking.pickup === origin.edited) {
    // These three describe one pickup and are put back together, or the confirmation would belong
    // to another point.
    booking.pickup = previous.pickup;
    booking.pickupConfirmed = previous.confirmed;
    booking.lastAutomaticPickup = previous.automatic;
    renderHomePickup();
  }

  if (origin.screen === 's-home') void go.home({refreshRecents: false});
  else if (origin.screen === 's-options') void go.options();
  else returnToSearch(origin);
}

/**
 * Texts go back in after openDest, over what it has filled in, except when an existing stop is
 * being changed. Setting a value from code fires no input event, so the search is queued here by
 * hand, and only if the field showed something else.
 */
function returnToSearch({field, texts, returnTo}: Origin): void {
  const {purpose} = booking;
  openDest(field, {purpose, focus: false});
  if (texts && !(purpose.for === 'stop' && purpose.point)) {
    const shown = input(field).value;
    input('pickup').value = texts.pickup;
    input('dropoff').value = texts.dropoff;
    if (shown !== texts[field]) queueDestinationSearch(texts[field], field);
  }
  addressSearch.returnTo = returnTo;
}

/**
 * To be called once: the listeners stay for the life of the page, and a second set would confirm
 * each click twice. They look up pinEditor when the event comes, so they serve every later pin.
 */
export function bindPin(): void {
  element('btn-pin-confirm').addEventListener('click', () => void confirmPin());
  element('btn-pin-back').addEventListener('click', cancelPin);
  window.addEventListener('resize', () => pinEditor?.resize());
  whenReconnected(() => {
    if (!validatedPin) pinEditor?.retry();
  });
  document.addEventListener('screenchange', event => {
    if (!(event instanceof CustomEvent)) return;
    if (event.detail === 's-pin') {
      afterHop(() => pinEditor?.enter());
    } else {
      // Runs for any way off the screen, so no route out has to clean up itself.
      pinEditor?.dispose();
      pinEditor = null;
    }
  });
}

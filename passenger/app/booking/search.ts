import {icon} from '../../../shared/lib/page.ts';
import type {BookingPoint} from '../../../shared/records.ts';
import {says} from '../../../shared/shown-text.ts';
import {openProfile} from '../account/account.ts';
import {pickupFieldText} from '../formats.ts';
import {goHome} from '../home/home.ts';
import {recentAddressGroup, recentAddressPoints} from '../home/home-places.ts';
import {stopPassengerLocate} from '../home/pickup.ts';
import {element, isVisible, messageOf, show} from '../library.ts';
import {mapFor} from '../map-host.ts';
import {motion} from '../neighbours.ts';
import {openPin} from '../pin/pin.ts';
import {cancelDestinationEdit} from '../ride/ride-changes.ts';
import {afterHop} from '../screens.ts';
import {booking, passengerSessionCurrent, shell} from '../state.ts';
import {type AddressField, bookingSuggestion, destinationAccess, type RowPurpose} from './address-rows.ts';
import {selectBookingSuggestion, setPoint} from './booking-steps.ts';
import {measuringDistances, showDrivingDistances, stopDestinationDistances} from './driving-distances.ts';
import {previewDestinationAccess} from './dropoff-preview.ts';
import {gotoOptions} from './quote.ts';
import {selectedVehiclePickup} from './road-access.ts';
import {queueAddressViewport, updateAddressViewport} from './search-viewport.ts';

export {type AddressField, objectCenter, walkingMetric} from './address-rows.ts';
export {advance, setPoint} from './booking-steps.ts';

/*
 * The address search. It serves the booking's two ends, an intermediate stop, a home or work address and the new
 * destination of a running ride. Everything that changes the list raises its generation, and whatever was asked for or
 * painted under an earlier one does nothing any more.
 */

const TYPING_PAUSE = 220; // ms
const SHORTEST_QUERY = 3; // characters
/** A single match is shown on the map when the text is so long that it was hardly typed for something else. */
const TELLING_QUERY = 5; // characters

/** A destination search that was left to choose a pickup first. */
export interface ReturnQuery {
  query: string;
  session: string | null;
}

let activeField: AddressField = 'dropoff';
let searchGeneration = 0;
let typingPause: ReturnType<typeof setTimeout> | undefined;
let addressSearchRequest: AbortController | null = null;
let returnToDestinationQuery: ReturnQuery | null = null;
/** What a row of the present list does. */
let chooseRow: (index: number) => void = () => {};

/** The field that the search serves; a stop and a saved place use the destination's. */
export const activeAddressField = (): AddressField => activeField;

export const currentSearchGeneration = (): number => searchGeneration;

export const returnQuery = (): ReturnQuery | null => returnToDestinationQuery;

export function restoreReturnQuery(query: ReturnQuery | null): void {
  returnToDestinationQuery = query;
}

/** Aborts running searches; the answer is the new generation. */
export function invalidateAddressSearch(): number {
  clearTimeout(typingPause);
  addressSearchRequest?.abort();
  addressSearchRequest = null;
  stopDestinationDistances();
  return ++searchGeneration;
}

function currentDestinationSearch(generation: number, target: AddressField): boolean {
  return passengerSessionCurrent() && generation === searchGeneration && target === activeField && isVisible('s-dest');
}

const fieldOf = (field: AddressField) => element<HTMLInputElement>(`inp-${field}`);
const list = () => element('dest-suggestions');
const purposeOf = (field: AddressField): RowPurpose => ({field, saving: booking.favoriteTarget !== null});

export function openDest(field: AddressField = 'dropoff', {editingStop = false, focus = true} = {}): void {
  returnToDestinationQuery = null;
  if (field === 'pickup') stopAutomaticPickup();
  if (!editingStop) booking.stopAddressEditor = null;
  shell.optionsGeneration++;
  invalidateAddressSearch();
  activeField = field;

  show('s-dest');
  mapFor('map-dest')?.map.setMode('explore');
  paintPurpose(editingStop);
  for (const each of ['pickup', 'dropoff'] as const) fieldOf(each).value = settledText(each);
  renderDestDefault();

  if (!focus) {
    afterHop(() => {
      if (!isVisible('s-dest')) return;
      element('btn-dest-back').focus({preventScroll: true});
      updateAddressViewport();
    });
    return;
  }
  // Still inside the passenger's tap: only then does the phone open its keyboard at once.
  if (!focusField()) {
    afterHop(() => {
      if (isVisible('s-dest')) focusField(); // an account page slides away before the search is there
    });
  }
  updateAddressViewport();
  if (activeField === 'dropoff' && booking.stopAddressEditor?.point) fieldOf('dropoff').select();
}

function focusField(): boolean {
  const field = fieldOf(activeField);
  field.focus({preventScroll: true});
  return document.activeElement === field;
}

function paintPurpose(editingStop: boolean): void {
  const screen = element('s-dest');
  screen.dataset['stopEditor'] = String(editingStop);
  screen.setAttribute('aria-label', editingStop ? 'Междинна спирка' : 'Избери маршрут');
  fieldOf('pickup').placeholder = 'Адрес на вземане';
  fieldOf('dropoff').placeholder = 'Адрес или обект';
  element('inp-dropoff-name').textContent = editingStop ? 'Спирка' : 'До';

  element('dest-sheet-title').textContent = title();
}

function title(): string {
  const editor = booking.stopAddressEditor;
  if (editor) return editor.index === null ? 'Добави спирка' : `Спирка ${editor.index + 1}`;
  if (shell.destinationEditRide) return 'Нова дестинация';
  return booking.favoriteTarget ? 'Запазен адрес' : 'Маршрут';
}

/** What a field reads for the point that it stands for. */
function settledText(field: AddressField): string {
  if (field === 'pickup') return pickupFieldText(booking.pickup?.address);
  const editor = booking.stopAddressEditor;
  return (editor ? editor.point?.address : booking.dropoff?.address) ?? '';
}

function stopAutomaticPickup(): void {
  if (booking.pickupLocationOperation?.initial) stopPassengerLocate();
}

function paintShortcuts(): void {
  const {favoriteTarget, stopAddressEditor, dropoff} = booking;
  element('btn-dest-locate').hidden =
    activeField !== 'pickup' || favoriteTarget !== null || shell.destinationEditRide !== null;
  const moves = activeField === 'dropoff' && dropoff && !stopAddressEditor && !favoriteTarget;
  element('pick-on-map-label').textContent = moves ? 'Място за слизане на картата' : 'Посочи на картата';
}

/** The recent addresses of the active field. */
export function renderDestDefault(): void {
  previewDestinationAccess(null);
  paintShortcuts();
  const target = activeField;
  const generation = searchGeneration;
  const points = recentAddressPoints(target);
  list().innerHTML = recentAddressGroup(points, true);
  chooseRow = index => {
    const point = points[index];
    if (point && currentDestinationSearch(generation, target)) setPoint(target, point);
  };
}

// Messages

const messageLine = () => list().querySelector<HTMLElement>('.search-message');
const pendingShown = () => messageLine()?.dataset['pending'] === 'true';

/**
 * One sentence in place of the list. A pending one only becomes visible after a moment, so it is left as it is while
 * the passenger goes on typing.
 */
export function renderDestMessage(message: string, pending = false): void {
  if (pending && pendingShown()) return;
  let line = messageLine();
  if (!line) {
    line = document.createElement('p');
    line.className = 'note search-message';
  }
  if (line !== list().firstChild || line.nextSibling) list().replaceChildren(line);
  line.dataset['pending'] = String(pending);
  if (!says(line, message)) line.textContent = message;
}

// Searching

/** True when there is something to ask for; otherwise the list already says what to do. */
function worthSearching(query: string): boolean {
  if (query.length >= SHORTEST_QUERY) return true;
  if (query) {
    previewDestinationAccess(null);
    renderDestMessage('Въведи поне 3 знака.');
  } else {
    renderDestDefault();
  }
  return false;
}

export function queueDestinationSearch(value: string, target: AddressField): void {
  const generation = invalidateAddressSearch();
  if (!worthSearching(value.trim())) return;
  renderDestMessage('Търсим адрес…', true);
  typingPause = setTimeout(() => {
    if (currentDestinationSearch(generation, target)) void searchDestination(value);
  }, TYPING_PAUSE);
}

/** `explicit` also asks the outside provider, which only the passenger may decide. */
export async function searchDestination(text: string, explicit = false): Promise<void> {
  const generation = invalidateAddressSearch();
  const target = activeField;
  const query = text.trim();
  const current = () => currentDestinationSearch(generation, target);
  if (!worthSearching(query)) return;
  renderDestMessage('Търсим адрес…', true);

  const purpose = target === 'pickup' && !booking.favoriteTarget ? 'pickup' : 'destination';
  const asked = new URLSearchParams({q: query, purpose, ...(explicit && {explicit: '1'})});
  const request = new AbortController();
  addressSearchRequest = request;
  let places: BookingPoint[];
  try {
    places = (await shell.api.get<BookingPoint[]>(`/api/geo/search?${asked}`, {signal: request.signal})) ?? [];
  } catch (failure) {
    if (!request.signal.aborted && current()) {
      renderDestMessage(messageOf(failure));
      offerRetry(() => current() && searchDestination(text, explicit));
    }
    return;
  } finally {
    if (addressSearchRequest === request) addressSearchRequest = null;
  }
  if (current()) showResults(places, {query, target, explicit, current});
}

function offerRetry(retry: () => unknown): void {
  const button = document.createElement('button');
  button.type = 'button';
  button.id = 'retry-address-search';
  button.className = 'btn btn-quiet';
  button.textContent = 'Опитай отново';
  button.addEventListener('click', retry);
  list().append(button);
}

interface Search {
  query: string;
  target: AddressField;
  explicit: boolean;
  current(): boolean;
}

function showResults(places: BookingPoint[], search: Search): void {
  const {query, target, current} = search;
  const waited = pendingShown();
  const purpose = purposeOf(target);
  const origin = selectedVehiclePickup() ?? booking.pickup;
  const measured = places.length > 0 && singleLeg(target);

  const box = list();
  box.innerHTML = [
    ...places.map((place, index) => bookingSuggestion(place, index, purpose)),
    measured && !origin ? ORIGIN_BUTTON : '',
    places.some(({source, dropoff_access}) => source === 'osm' || dropoff_access) ? CREDIT : '',
    places.length === 0 ? nothingFound(search.explicit) : '',
  ].join('');
  chooseRow = index => {
    const place = places[index];
    if (place && current()) selectBookingSuggestion(target, place);
  };
  box.querySelector('#choose-pickup-first')?.addEventListener('click', () => {
    if (!current()) return;
    returnToDestinationQuery = {query, session: shell.api.sessionIdentity};
    fieldOf('pickup').focus();
  });
  box.querySelector('#explicit-address-search')?.addEventListener('click', () => {
    if (current()) void searchDestination(query, true);
  });

  const [only] = places;
  const telling = places.length === 1 && query.length >= TELLING_QUERY;
  previewDestinationAccess(only && telling ? destinationAccess(only, purpose) : null);
  if (waited && places.length > 0) motion()?.reveal?.(box);
  if (measured && origin) void showDrivingDistances(places, origin, {list: box, current});
}

/** Only from the pickup straight to the destination does the way have one length. */
function singleLeg(target: AddressField): boolean {
  const elsewhere = booking.stopAddressEditor || booking.favoriteTarget || shell.destinationEditRide;
  return target === 'dropoff' && !elsewhere && booking.stops.length === 0;
}

const ORIGIN_BUTTON = `<button class="btn btn-quiet" type="button" id="choose-pickup-first" data-haptic>Избери вземане за разстояние с кола</button>`;
const CREDIT = `<a class="credit" href="https://www.openstreetmap.org/copyright" target="_blank" rel="noopener noreferrer">© OpenStreetMap</a>`;

function nothingFound(explicit: boolean): string {
  if (explicit) return '<div class="empty"><p>Няма резултати за този адрес.</p></div>';
  return `<div class="empty"><p>Няма съвпадение в местния указател.</p>
    <button class="btn btn-quiet" type="button" id="explicit-address-search" data-haptic>${icon('search')}<span>Потърси и при доставчика</span></button>
    <small>При този избор изпращаме въведения адрес за външно търсене.</small></div>`;
}

// Fields and keys

function fieldFocused(field: AddressField): void {
  queueAddressViewport();
  if (field === 'pickup') stopAutomaticPickup();
  if (field === activeField) return;

  activeField = field;
  if (field === 'dropoff') returnToDestinationQuery = null;
  paintShortcuts();
  const {value} = fieldOf(field);
  if (value.trim() && value !== settledText(field)) {
    queueDestinationSearch(value, field);
  } else {
    invalidateAddressSearch();
    renderDestDefault();
  }
}

function keyInField(event: KeyboardEvent, field: AddressField): void {
  if (event.isComposing || event.repeat || field !== activeField) return;
  if (event.key === 'Enter') {
    event.preventDefault();
    void searchDestination(fieldOf(field).value);
  }
  const [first] = reachableRows();
  if (event.key === 'ArrowDown' && first) {
    event.preventDefault();
    first.focus();
  }
}

function keyInList(event: KeyboardEvent): void {
  const rows = reachableRows();
  const at = rows.indexOf(event.target as HTMLElement);
  if (event.isComposing || at < 0 || !['ArrowDown', 'ArrowUp', 'Escape'].includes(event.key)) return;
  event.preventDefault();
  if (event.key === 'Escape' || (event.key === 'ArrowUp' && at === 0))
    fieldOf(activeField).focus({preventScroll: true});
  else rows[event.key === 'ArrowDown' ? at + 1 : at - 1]?.focus();
}

/** Results and recent addresses, as far as they are in sight. */
function reachableRows(): HTMLElement[] {
  return [...list().querySelectorAll<HTMLElement>('.address-result')].filter(row => row.checkVisibility());
}

function goBack(): void {
  if (booking.stopAddressEditor) {
    booking.stopAddressEditor = null;
    void gotoOptions();
  } else if (shell.destinationEditRide) {
    cancelDestinationEdit();
  } else if (booking.favoriteTarget) {
    booking.favoriteTarget = null;
    void openProfile();
  } else {
    void goHome();
  }
}

function left(): void {
  if (addressSearchRequest || measuringDistances()) invalidateAddressSearch();
  afterHop(() => {
    if (!isVisible('s-dest')) previewDestinationAccess(null);
  });
}

export function bindSearch(): void {
  for (const field of ['pickup', 'dropoff'] as const) {
    const input = fieldOf(field);
    input.addEventListener('focus', () => fieldFocused(field));
    input.addEventListener('blur', queueAddressViewport);
    input.addEventListener('input', () => queueDestinationSearch(input.value, field));
    input.addEventListener('keydown', event => keyInField(event, field));
  }

  list().addEventListener('keydown', keyInList);
  list().addEventListener('click', ({target}) => {
    const row = target instanceof Element && target.closest<HTMLElement>('.address-result');
    if (row) chooseRow(Number(row.dataset['index']));
  });
  element('pick-on-map').addEventListener('click', () => {
    if (!passengerSessionCurrent() || !isVisible('s-dest')) return;
    openPin(booking.stopAddressEditor ? 'stop' : activeField);
  });
  element('btn-dest-back').addEventListener('click', goBack);
  document.addEventListener('screenchange', event => {
    if (event instanceof CustomEvent && event.detail !== 's-dest') left();
  });
  window.addEventListener('ostrel-connection-restored', () => document.getElementById('retry-address-search')?.click());
}

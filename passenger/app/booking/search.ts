/*
 * Runs the screen on which an address is typed, looked up and chosen. openDest sets the purpose
 * and the active field and paints the recent addresses; typing then goes through
 * queueDestinationSearch to searchDestination, and showResults paints the answer. A pressed row
 * reaches the booking steps through chooseRow, which is replaced together with the rows it serves.
 * The active field, the generation and the running request are shared in addressSearch, while
 * booking.purpose decides what the screen asks for and where Back leads. bindSearch attaches the
 * listeners that drive all this, and a second call on the same page would double them.
 */
import {whenReconnected} from '../../../shared/connection.ts';
import {icon} from '../../../shared/lib/page.ts';
import type {BookingPoint} from '../../../shared/records.ts';
import {afterHop, element, isVisible, messageOf, show} from '../../page/library.ts';
import {motion} from '../../page/neighbours.ts';
import {placesFrom} from '../answers.ts';
import {ask} from '../ask.ts';
import {pickupFieldText} from '../formats.ts';
import {recentAddressGroup, recentAddressPoints} from '../home/home-places.ts';
import {stopPassengerLocate} from '../home/pickup.ts';
import {mapFor} from '../map-host.ts';
import {cancelDestinationEdit} from '../ride/ride-changes.ts';
import {go} from '../screen-table.ts';
import {type AddressPurpose, booking, passengerSessionCurrent, shell, TRIP} from '../state.ts';
import {type AddressField, bookingSuggestion, destinationAccess, type RowPurpose} from './address-rows.ts';
import {selectBookingSuggestion, setPoint} from './booking-steps.ts';
import {measuringDistances, showDrivingDistances} from './driving-distances.ts';
import {previewDestinationAccess} from './dropoff-preview.ts';
import {selectedVehiclePickup} from './pickup-review.ts';
import {pendingShown, renderDestMessage} from './search-message.ts';
import {addressSearch, invalidateAddressSearch} from './search-state.ts';
import {queueAddressViewport, updateAddressViewport} from './search-viewport.ts';

/*
 * The address search. It serves the booking's two ends, an intermediate stop, a home or work address and the new
 * destination of a running ride. Everything that changes the list raises its generation, and whatever was asked for or
 * painted under an earlier one does nothing any more.
 */

const TYPING_PAUSE = 220; // ms
/**
 * Compared with the trimmed text, so "мо " counts as two characters and asks nothing.
 */
const SHORTEST_QUERY = 3; // characters
/** A single match is shown on the map when the text is so long that it was hardly typed for something else. */
const TELLING_QUERY = 5; // characters

/** What a row of the present list does. */
let chooseRow: (index: number) => void = () => {};

/**
 * The one test for whether a search or a row still counts. It fails when the session has changed,
 * something newer has raised the generation, the other field is active or the screen is hidden, so
 * it has to be asked again after each wait and on each press.
 */
function currentDestinationSearch(generation: number, target: AddressField): boolean {
  const {field, generation: newest} = addressSearch;
  return passengerSessionCurrent() && generation === newest && target === field && isVisible('s-dest');
}

const fieldOf = (field: AddressField) => element<HTMLInputElement>(`inp-${field}`);
const list = () => element('dest-suggestions');
const purposeOf = (field: AddressField): RowPurpose => ({field, saving: booking.purpose.for === 'saved place'});

interface SearchOptions {
  purpose?: AddressPurpose;
  /** Without it the keyboard stays closed. */
  focus?: boolean;
  /** A text to go on searching with. */
  query?: string;
}

export function openDest(
  field: AddressField = 'dropoff',
  {purpose = TRIP, focus = true, query}: SearchOptions = {},
): void {
  // Opening the search anew drops the remembered way back, so a caller that wants to resume that
  // text must read it before calling this.
  addressSearch.returnTo = null;
  if (field === 'pickup') stopAutomaticPickup();
  booking.purpose = purpose;
  shell.optionsGeneration++;
  // Has to come before the painting below: renderDestDefault remembers the field and generation it
  // finds, and rows painted under the old ones would do nothing when pressed.
  invalidateAddressSearch();
  addressSearch.field = field;

  show('s-dest');
  mapFor('map-dest')?.map.setMode('explore');
  paintPurpose();
  // Both fields go back to the points they stand for, so text left unfinished by an earlier visit
  // does not survive.
  for (const each of ['pickup', 'dropoff'] as const) fieldOf(each).value = settledText(each);
  renderDestDefault();
  if (query !== undefined) {
    // Setting the value fires no input event, so the search is queued by hand. Its message then
    // replaces the recent addresses just painted.
    fieldOf(field).value = query;
    queueDestinationSearch(query, field);
  }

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
  // When an existing stop is edited its address is selected, so the first key replaces the whole
  // text.
  if (purpose.for === 'stop' && purpose.point) fieldOf('dropoff').select();
}

/**
 * Tells whether the focus really arrived. A field that is hidden or disabled does not take it, and
 * the caller then tries once more after the change of screen.
 */
function focusField(): boolean {
  const field = fieldOf(addressSearch.field);
  field.focus({preventScroll: true});
  return document.activeElement === field;
}

const SAVED_PLACE = {home: 'Адрес на дома', work: 'Адрес на работата'};

/**
 * The same elements serve each purpose in turn, so both outcomes are written every time, hidden
 * and disabled included. A value set only when it applies would linger from the previous purpose.
 */
function paintPurpose(): void {
  const {purpose} = booking;
  const stop = purpose.for === 'stop';
  const screen = element('s-dest');
  element('pickup-field').hidden = stop || purpose.for === 'saved place'; // one address is asked for
  screen.setAttribute('aria-label', stop ? 'Междинна спирка' : 'Избери маршрут');
  element('inp-dropoff-name').textContent = stop ? 'Спирка' : 'До';
  element('dest-sheet-title').textContent = title(purpose);

  fieldOf('pickup').placeholder = 'Адрес на вземане';
  fieldOf('pickup').disabled = purpose.for === 'ride';
  let asked = 'Адрес или обект';
  if (purpose.for === 'saved place') asked = SAVED_PLACE[purpose.type];
  if (purpose.for === 'ride') asked = 'Нова дестинация';
  fieldOf('dropoff').placeholder = asked;
}

function title(purpose: AddressPurpose): string {
  switch (purpose.for) {
    case 'stop':
      // The index counts from zero and the title from one, so index 0 reads "Спирка 1". Null means
      // a stop that is not in the list yet.
      return purpose.index === null ? 'Добави спирка' : `Спирка ${purpose.index + 1}`;
    case 'ride':
      return 'Нова дестинация';
    case 'saved place':
      return 'Запазен адрес';
    case 'trip':
      return 'Маршрут';
  }
}

/** What a field reads for the point that it stands for. */
function settledText(field: AddressField): string {
  const {purpose, pickup, dropoff} = booking;
  // fieldFocused compares the field with this text to see whether it is settled, so openDest must
  // fill the field with the very same wording. During a ride the pickup comes from the ride and
  // not from the booking.
  if (field === 'pickup') return pickupFieldText((purpose.for === 'ride' ? purpose.ride.pickup : pickup)?.address);
  if (purpose.for === 'stop') return purpose.point?.address ?? '';
  // The booked destination belongs to the trip. For a saved place or a running ride the field
  // starts empty even when a destination is set.
  return (purpose.for === 'trip' && dropoff?.address) || '';
}

function stopAutomaticPickup(): void {
  // Stops just the operation marked as initial; one without that mark runs on.
  if (booking.pickupLocationOperation?.initial) stopPassengerLocate();
}

function paintShortcuts(): void {
  const {purpose, dropoff} = booking;
  const trip = purpose.for === 'trip';
  element('btn-dest-locate').hidden = addressSearch.field !== 'pickup' || !trip;
  // With a destination already chosen, the map button is about moving its drop-off point, and its
  // label says so.
  const moves = addressSearch.field === 'dropoff' && dropoff && trip;
  element('pick-on-map-label').textContent = moves ? 'Място за слизане на картата' : 'Посочи на картата';
}

/** The recent addresses of the active field. */
function renderDestDefault(): void {
  previewDestinationAccess(null);
  paintShortcuts();
  const target = addressSearch.field;
  const generation = addressSearch.generation;
  const points = recentAddressPoints(target);
  list().innerHTML = recentAddressGroup(points, true);
  // The index on a row points into this same array, so rows and array have to be replaced
  // together.
  chooseRow = index => {
    const point = points[index];
    if (point && currentDestinationSearch(generation, target)) setPoint(target, point);
  };
}

// Searching

/** True when there is something to ask for; otherwise the list already says what to do. */
function worthSearching(query: string): boolean {
  // Asked both before the pause and again in searchDestination, because Enter gets there directly
  // with whatever is in the field.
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
  // Raised even when the text turns out too short: otherwise the answer to "мол" could still be
  // painted after the passenger has deleted back to "мо".
  const generation = invalidateAddressSearch();
  if (!worthSearching(value.trim())) return;
  renderDestMessage('Търсим адрес…', true);
  addressSearch.typingPause = setTimeout(() => {
    if (currentDestinationSearch(generation, target)) void searchDestination(value);
  }, TYPING_PAUSE);
}

/** `explicit` also asks the outside provider, which only the passenger may decide. */
async function searchDestination(text: string, explicit = false): Promise<void> {
  // Raises the generation once more, so when Enter comes during the pause, the waiting timer finds
  // itself overtaken and does not ask a second time.
  const generation = invalidateAddressSearch();
  const target = addressSearch.field;
  const query = text.trim();
  const current = () => currentDestinationSearch(generation, target);
  if (!worthSearching(query)) return;
  renderDestMessage('Търсим адрес…', true);

  // The server is told one of two purposes. A stop, a saved place and the new destination of a
  // ride all count as a destination.
  const purpose = target === 'pickup' && booking.purpose.for !== 'saved place' ? 'pickup' : 'destination';
  // Spreading false adds nothing, so the explicit parameter is absent from an ordinary search.
  // URLSearchParams also encodes the text, which keeps "мол & пл" in one value.
  const asked = new URLSearchParams({q: query, purpose, ...(explicit && {explicit: '1'})});
  const request = new AbortController();
  addressSearch.request = request;
  let places: BookingPoint[];
  try {
    places = await ask('GET', `/api/geo/search?${asked}`, {signal: request.signal, read: placesFrom});
  } catch (failure) {
    // An aborted request was given up on purpose and says nothing; any other failure is shown as
    // long as its search is still the current one.
    if (!request.signal.aborted && current()) {
      renderDestMessage(messageOf(failure));
      offerRetry(() => current() && searchDestination(text, explicit));
    }
    return;
  } finally {
    // A newer search may already have stored its own controller here, and clearing that one would
    // hide a running request from left().
    if (addressSearch.request === request) addressSearch.request = null;
  }
  if (current()) showResults(places, {query, target, explicit, current});
}

function offerRetry(retry: () => unknown): void {
  const button = document.createElement('button');
  button.type = 'button';
  // The id is how the reconnection handler in bindSearch finds the button. It disappears with the
  // next repaint, so a failure that has been overtaken is not retried.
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
  // Read before the list is overwritten, because the pending message goes with the old content.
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
  // These buttons are created anew with each painting, so their listeners are attached here and go
  // when the list is replaced.
  box.querySelector('#choose-pickup-first')?.addEventListener('click', () => {
    if (!current()) return;
    // Stored before the focus moves, since focusing makes this search outdated. Entering the
    // pickup field leaves returnTo alone; entering the destination field clears it.
    addressSearch.returnTo = {query, session: shell.api.sessionIdentity};
    fieldOf('pickup').focus();
  });
  box.querySelector('#explicit-address-search')?.addEventListener('click', () => {
    if (current()) void searchDestination(query, true);
  });

  const [only] = places;
  const telling = places.length === 1 && query.length >= TELLING_QUERY;
  // "гара" has four characters and draws nothing, "гарата" has six and may draw its only match.
  // Passing null also removes what an earlier search had drawn.
  previewDestinationAccess(only && telling ? destinationAccess(only, purpose) : null);
  if (waited && places.length > 0) motion()?.reveal?.(box);
  // Started after the rows are painted and not waited for, so they can be pressed while the
  // distances are still on their way.
  if (measured && origin) void showDrivingDistances(places, origin, {list: box, current});
}

/** Only from the pickup straight to the destination does the way have one length. */
function singleLeg(target: AddressField): boolean {
  return target === 'dropoff' && booking.purpose.for === 'trip' && booking.stops.length === 0;
}

const ORIGIN_BUTTON = `<button class="btn btn-quiet" type="button" id="choose-pickup-first" data-haptic>Избери вземане за разстояние с кола</button>`;
const CREDIT = `<a class="credit" href="https://www.openstreetmap.org/copyright" target="_blank" rel="noopener noreferrer">© OpenStreetMap</a>`;

function nothingFound(explicit: boolean): string {
  // After an explicit search there is no button to ask outside again.
  if (explicit) return '<div class="empty"><p>Няма резултати за този адрес.</p></div>';
  return `<div class="empty"><p>Няма съвпадение в местния указател.</p>
    <button class="btn btn-quiet" type="button" id="explicit-address-search" data-haptic>${icon('search')}<span>Потърси и при доставчика</span></button>
    <small>При този избор изпращаме въведения адрес за външно търсене.</small></div>`;
}

// Fields and keys

function fieldFocused(field: AddressField): void {
  queueAddressViewport();
  if (field === 'pickup') stopAutomaticPickup();
  // Returning from a row to the field that is already active changes nothing, so the results stay
  // as they are.
  if (field === addressSearch.field) return;

  addressSearch.field = field;
  if (field === 'dropoff') addressSearch.returnTo = null;
  paintShortcuts();
  const {value} = fieldOf(field);
  // A field that reads "гара" while no such point is chosen is searched again; one that still
  // shows its settled address gets the recent addresses.
  if (value.trim() && value !== settledText(field)) {
    queueDestinationSearch(value, field);
  } else {
    invalidateAddressSearch();
    renderDestDefault();
  }
}

function keyInField(event: KeyboardEvent, field: AddressField): void {
  // Skipping repeats keeps a held Enter from sending one search after another.
  if (event.isComposing || event.repeat || field !== addressSearch.field) return;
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
  // The position is -1 when the key comes from something other than a row, such as the retry
  // button, and the key then keeps its usual effect.
  const at = rows.indexOf(event.target as HTMLElement);
  if (event.isComposing || at < 0 || !['ArrowDown', 'ArrowUp', 'Escape'].includes(event.key)) return;
  // Also done on the last row, where there is no next one to focus, so the arrow does not scroll
  // the list instead.
  event.preventDefault();
  if (event.key === 'Escape' || (event.key === 'ArrowUp' && at === 0))
    fieldOf(addressSearch.field).focus({preventScroll: true});
  else rows[event.key === 'ArrowDown' ? at + 1 : at - 1]?.focus();
}

/** Results and recent addresses, as far as they are in sight. */
function reachableRows(): HTMLElement[] {
  return [...list().querySelectorAll<HTMLElement>('.address-result')].filter(row => row.checkVisibility());
}

function goBack(): void {
  switch (booking.purpose.for) {
    case 'stop':
      void go.options();
      break;
    case 'ride':
      cancelDestinationEdit();
      break;
    case 'saved place':
      void go.profile();
      break;
    case 'trip':
      void go.home();
  }
}

function left(): void {
  // Only work in flight is dropped. Rows already painted keep their generation, so they can be
  // pressed again if the screen returns without openDest. A waiting timer needs no care, as it
  // checks that the screen is visible.
  if (addressSearch.request || measuringDistances()) invalidateAddressSearch();
  afterHop(() => {
    // Looked at again after the hop, because the search may be back by then and its preview should
    // stay.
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
  // One listener on the list serves all rows, as they are replaced with each painting. closest
  // finds the row even when the press lands on a text or icon inside it.
  list().addEventListener('click', ({target}) => {
    const row = target instanceof Element && target.closest<HTMLElement>('.address-result');
    if (row) chooseRow(Number(row.dataset['index']));
  });
  element('pick-on-map').addEventListener('click', () => {
    if (!passengerSessionCurrent() || !isVisible('s-dest')) return;
    go.pin(booking.purpose.for === 'stop' ? 'stop' : addressSearch.field);
  });
  element('btn-dest-back').addEventListener('click', goBack);
  document.addEventListener('screenchange', event => {
    if (event instanceof CustomEvent && event.detail !== 's-dest') left();
  });
  // When the connection returns, the retry button is pressed on the passenger's behalf. If no
  // failure is on show there is no such button and nothing happens.
  whenReconnected(() => document.getElementById('retry-address-search')?.click());
}

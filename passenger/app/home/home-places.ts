import {metresApart} from '../../../shared/ground.ts';
import {soon} from '../../../shared/in-time.ts';
import {esc, icon} from '../../../shared/lib/page.ts';
import type {BookingPoint, RideRecord, SavedPlace} from '../../../shared/records.ts';
import {afterHop, element, isVisible, messageOf, toast} from '../../page/library.ts';
import {motion} from '../../page/neighbours.ts';
import {accountFrom, placesFrom, ridesFrom} from '../answers.ts';
import {ask, CHANGE_LIMIT} from '../ask.ts';
import {addressBelow} from '../booking/address-rows.ts';
import {orderRunning} from '../booking/edit-lock.ts';
import {MY_LOCATION_LABEL} from '../formats.ts';
import {go} from '../screen-table.ts';
import {booking, passengerSession, shell} from '../state.ts';

/*
 * The places that a passenger keeps coming back to: home and work, which the account stores as one list, and the
 * recent addresses, which are read out of the ride history.
 */

const RECENT_LIMIT = 5;
const SAVED_LIMIT = 4; // buttons on home
const SAME_PLACE = 30; // m

const LABELS = {home: 'Дом', work: 'Работа'};

let homeRecentsLoaded = false;
/** A list that was asked for before a newer one became known is dropped. */
let savedPlacesRevision = 0;

// Recent addresses

/** Takes the rides as the server has just listed them. */
export function rememberHistory(rides: RideRecord[]): void {
  shell.historyCache = rides;
  homeRecentsLoaded = true;
  renderHomeRecents();
}

export function showMissingHistory(failure: unknown): void {
  homeRecentsLoaded = false;
  const line = document.createElement('p');
  line.textContent = `Последните адреси не се заредиха: ${messageOf(failure)}`;
  const list = element('recent-list');
  list.replaceChildren(line);
  painted.delete(list);
}

export function recentAddressPoints(target: 'pickup' | 'dropoff', {skipSaved = false} = {}): BookingPoint[] {
  const points = new Map<string, BookingPoint>();
  for (const ride of shell.historyCache) {
    const point = ride[target];
    if (ride.status !== 'completed' || !point.address || points.has(point.address)) continue;
    if (point.address === MY_LOCATION_LABEL || !Number.isFinite(point.lat)) continue; // says where the passenger was then
    if (skipSaved && savedPlaceAt(point)) continue;
    points.set(point.address, point);
    if (points.size === RECENT_LIMIT) break;
  }
  return [...points.values()];
}

function savedPlaceAt(point: BookingPoint): boolean {
  return booking.savedPlaces.some(saved => {
    if (saved.address === point.address) return true;
    return Number.isFinite(saved.lat) && Number.isFinite(point.lat) && metresApart(point, saved) <= SAME_PLACE;
  });
}

function renderHomeRecents(): void {
  const points = recentAddressPoints('dropoff', {skipSaved: true});
  paint(element('recent-list'), recentAddressGroup(points), points);
}

/** Nothing without points. Rows of the search carry the class `address-result` and are wired there. */
export function recentAddressGroup(points: BookingPoint[], search = false): string {
  if (points.length === 0) return '';
  const rows = points.map((point, index) => recentAddressButton(point, index, search)).join('');
  const summary = `${icon('recent-address')}<span>Последни адреси</span>${icon('chevron-down')}`;
  return `<details><summary>${summary}</summary>${rows}</details>`;
}

function recentAddressButton(point: BookingPoint, index: number, search = false): string {
  const saved = booking.savedPlaces.find(({address}) => address === point.address);
  const label = saved?.label || point.name?.trim() || point.address;
  return `<button class="row${search ? ' address-result' : ''}" type="button" data-index="${index}" data-haptic title="${esc(point.address)}">
    ${icon(symbol(saved))}<span><b>${esc(label)}</b>${addressBelow(label, point.address)}</span>${icon('chevron-right')}</button>`;
}

function symbol(saved: SavedPlace | undefined): string {
  if (saved?.type === 'home') return 'home';
  return saved?.type === 'work' ? 'building' : 'map-pin';
}

// Home and work

export async function loadSavedPlaces(): Promise<void> {
  const current = passengerSession();
  const revision = ++savedPlacesRevision;
  const account = await ask('GET', '/api/me', {read: accountFrom}).catch(() => null);
  if (!current() || revision !== savedPlacesRevision) return;
  if (account) rememberSavedPlaces(account.favorites);
  else endWait(element('home-saved-places'));
}

/** Takes a list that the server has just sent, for every screen that shows it. */
export function rememberSavedPlaces(places: SavedPlace[] | null): void {
  savedPlacesRevision++;
  booking.savedPlaces = places ?? [];

  const shown = booking.savedPlaces.slice(0, SAVED_LIMIT);
  const chips = shown.map(
    (place, index) =>
      `<button class="chip" type="button" data-index="${index}" data-haptic title="${esc(place.address)}">${icon(symbol(place))}<span>${esc(place.label || place.name || place.address)}</span></button>`,
  );
  paint(element('home-saved-places'), chips.join(''), shown);
  if (homeRecentsLoaded) renderHomeRecents(); // a saved place is no recent one
}

/** Opens the address search to set the place instead of booking. */
export function editFavorite(type: 'home' | 'work'): void {
  go.search('dropoff', {purpose: {for: 'saved place', type}});
}

let changing: Promise<unknown> = Promise.resolve();

/**
 * Changes the saved places on the server. The account stores the whole list at once, so each change begins with what the
 * server has: another device, another tab or the change before it may just have written there.
 */
export function changeSavedPlaces(change: (places: SavedPlace[]) => SavedPlace[]): Promise<void> {
  const current = passengerSession();
  const work = changing.then(async () => {
    const places = await ask('GET', '/api/me', {read: answer => accountFrom(answer)?.favorites ?? null});
    if (!current()) return;
    const body = {favorites: change(places)};
    const saved = await ask('PATCH', '/api/me', {body, limit: CHANGE_LIMIT, read: savedFrom});
    if (current()) rememberSavedPlaces(saved);
  });
  changing = work.catch(() => undefined);
  return work;
}

const savedFrom = (answer: unknown): SavedPlace[] | null => placesFrom(Object(answer).favorites);

/** False when the place could not be saved; the editor that asked stays open then. */
export async function saveFavorite(point: BookingPoint): Promise<boolean> {
  const {purpose} = booking;
  if (purpose.for !== 'saved place') return false;
  const {type} = purpose;
  const current = passengerSession();
  try {
    await changeSavedPlaces(places => [
      ...places.filter(place => place.type !== type),
      {...point, type, label: LABELS[type]},
    ]);
  } catch (failure) {
    if (current()) toast(messageOf(failure), 'error');
    return false;
  }
  if (!current()) return false;
  toast('Адресът е запазен.', 'success');
  if (booking.purpose === purpose) void go.profile(); // else the passenger has gone on meanwhile
  return true;
}

// Both lists

/**
 * Which lists home had when it was last seen on this device. Their room is kept while they load, so that the main
 * button does not slide away from under a thumb.
 */
const ROOM_KEPT = 'kx_passenger_home_lists';
const LISTS = ['home-saved-places', 'recent-list'];

const AHEAD = 700; // ms that home waits for them after a sign-in

function listsLastTime(): string[] {
  try {
    return localStorage.getItem(ROOM_KEPT)?.split(' ') ?? LISTS;
  } catch {
    return LISTS;
  }
}

function keepRoom(): void {
  for (const id of listsLastTime()) document.getElementById(id)?.setAttribute('data-awaited', '');
}

function noteRoom(): void {
  const filled = LISTS.filter(id => element(id).childElementCount > 0);
  try {
    localStorage.setItem(ROOM_KEPT, filled.join(' '));
  } catch {
    // then their room is always kept
  }
}

/** A list that stays empty gives its room back once that moves nothing under a thumb. */
function endWait(list: HTMLElement): void {
  const keeps = list.hasAttribute('data-awaited') && list.childElementCount === 0 && isVisible('s-home');
  if (keeps) list.dataset['awaited'] = 'nothing';
  else list.removeAttribute('data-awaited');
}

function giveRoomBack(): void {
  if (isVisible('s-home') && !document.hidden) return;
  for (const id of LISTS) if (element(id).dataset['awaited'] === 'nothing') element(id).removeAttribute('data-awaited');
}

/** Reads both lists while the sign-in still shows: nobody knows yet which ones this passenger has. */
export async function readListsAhead(): Promise<void> {
  const current = passengerSession();
  const history = ask('GET', '/api/rides', {read: ridesFrom}).then(
    rides => current() && rememberHistory(rides),
    () => undefined, // home asks again
  );
  await soon(Promise.all([history, loadSavedPlaces()]), AHEAD);
}

const painted = new WeakMap<HTMLElement, {markup: string; points: BookingPoint[]}>();

/** Leaves a list that has not changed alone, with its focus, and an opened one open. */
function paint(list: HTMLElement, markup: string, points: BookingPoint[]): void {
  const before = painted.get(list);
  painted.set(list, {markup, points});
  if (before?.markup === markup && list.childElementCount > 0) return;
  const open = list.querySelector('details')?.open === true;
  list.innerHTML = markup;
  endWait(list);
  const details = list.querySelector('details');
  if (details) details.open = open;
  noteRoom();
  if (points.length > 0) motion()?.firstRender?.(list);
}

function choose(event: Event): void {
  const list = event.currentTarget as HTMLElement;
  const button = (event.target as Element).closest<HTMLElement>('[data-index]');
  const point = painted.get(list)?.points[Number(button?.dataset['index'])];
  if (!button || !point || orderRunning()) return;
  booking.dropoff = {...point};
  go.on();
  const waits = booking.pickupLocationOperation?.destination?.point === booking.dropoff;
  showWaiting(waits ? button : null);
}

let waitingPlace: HTMLElement | null = null;

/** The place that was chosen while the pickup is still looked for: the booking goes on by itself. */
function showWaiting(place: HTMLElement | null): void {
  if (waitingPlace) waitingPlace.ariaPressed = null;
  waitingPlace = place;
  if (place) place.ariaPressed = 'true';
}

export function bindHomePlaces(): void {
  keepRoom();
  element('recent-list').addEventListener('click', choose);
  element('home-saved-places').addEventListener('click', choose);
  document.addEventListener('screenchange', () => {
    showWaiting(null);
    afterHop(giveRoomBack);
  });
  document.addEventListener('visibilitychange', giveRoomBack);
}

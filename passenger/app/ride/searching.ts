/*
 * Fills the screen shown while a driver is sought, and also stands in for the ride's own screen
 * while that one is still loading. `showSearching` and `showRideInWords` both write the sheet from
 * the record, through `searchingText`, which turns status, reservation and dispatch state into one
 * heading, detail and symbol. Both can start the map's move to the pickup, whose promise is kept
 * in `shell.passengerSearchCamera`. Text and symbol are touched only where they change, so the
 * same ride can be passed in repeatedly.
 */
import {clockText} from '../../../shared/clock-text.ts';
import {$, icon} from '../../../shared/lib/page.ts';
import {page} from '../../../shared/page-scope.ts';
import type {Instant, RideRecord} from '../../../shared/records.ts';
import {serviceNow} from '../../../shared/service-clock.ts';
import {says} from '../../../shared/shown-text.ts';
import {element, isVisible, show} from '../../page/library.ts';
import {motion} from '../../page/neighbours.ts';
import {paintPassengerGps} from '../device-position.ts';
import {bookingPlace, passengerText, unbroken} from '../formats.ts';
import {clearLayers, homeFocus, mapFor} from '../map-host.ts';
import {passengerSession, shell} from '../state.ts';
import {currentRide} from './known-rides.ts';

/* The screen on which the passenger waits for a driver. */

const PICKUP_ZOOM = 16.8;
const CAMERA_MOVE = 1200; // ms, where nothing says how long it takes

/**
 * Looked up on each use and possibly missing, so callers allow for null.
 */
const sheet = () => $('#s-searching > .searching-sheet');

/** Shows a search; `before` is its earlier record while its screen is already in sight. */
export function showSearching(ride: RideRecord, before: RideRecord | null): void {
  // The screen has to be in sight first: `showPickup` gives up when `s-searching` is not visible.
  if (!before) show('s-searching');
  writeSheet(ride);
  motion()?.phase?.('searching');
  motion()?.aura?.('searching');
  page.OstrelRideUpdates?.setRide(ride);

  // Without an earlier record the left side is undefined, so the camera moves. With one, it moves
  // only when the pickup's coordinates differ; a change of status or note leaves the map where the
  // passenger has put it.
  const samePickup = before?.pickup.lat === ride.pickup.lat && before.pickup.lng === ride.pickup.lng;
  if (!samePickup) shell.passengerSearchCamera = showPickup(ride);
}

/** Tells of a ride that has a driver, for as long as its own screen has not come over a bad line. */
export function showRideInWords(ride: RideRecord): void {
  // Called again and again while the scripts are awaited, so only the first call may change the
  // screen and move the camera.
  if (!isVisible('s-searching')) {
    show('s-searching');
    shell.passengerSearchCamera = showPickup(ride);
  }
  writeSheet(ride);
}

/**
 * Serves rides with and without a driver. Cancelling stays on offer until the ride is in progress.
 */
function writeSheet(ride: RideRecord): void {
  renderSearchingStatus(ride);
  write('searching-pickup', unbroken(bookingPlace(ride.pickup, 'Място на вземане')));
  write('searching-dropoff', unbroken(bookingPlace(ride.dropoff, 'Дестинация')));
  element('btn-cancel-search').hidden = ride.status === 'in_progress';
}

/** Settles when the camera has arrived. It starts once the screen's surfaces have drawn, never inside the change. */
function showPickup({id, pickup}: RideRecord): Promise<void> {
  // Taken now and asked in `draw`, which can run later, when another passenger session may have
  // begun.
  const session = passengerSession();
  return new Promise(arrived => {
    const draw = () => {
      // The ride, the session or the screen may have changed before the surfaces were drawn. The
      // promise still settles, so whoever waits for the camera is not left hanging.
      if (!session() || currentRide?.id !== id || !isVisible('s-searching')) return arrived();
      const host = mapFor('map-search');
      clearLayers(host);
      host?.map.setPoints([{...pickup, kind: 'pickup', label: passengerText('Вземане')}]);
      host?.map.setMode('explore');
      // Shifts the centre for the sheet that covers part of the map.
      const offset = homeFocus(sheet() ?? undefined);
      const move: Promise<unknown> | undefined = host?.map.setCenter([pickup.lat, pickup.lng], PICKUP_ZOOM, {offset});
      paintPassengerGps('s-searching');
      // A move that fails counts as arrived too, so the promise never rejects. Without a map there
      // is nothing to wait for but the usual length of the scene.
      if (move) move.catch(() => undefined).then(() => arrived());
      else setTimeout(arrived, motion()?.ms?.('sceneLong') ?? CAMERA_MOVE);
    };
    const journey = motion();
    if (journey?.afterSurfaces) journey.afterSurfaces(draw);
    else draw();
  });
}

/** Written only when it differs, since changes are read out. */
function write(id: string, text: string): void {
  const line = document.getElementById(id);
  if (line && !says(line, text)) line.textContent = text;
}

// What the dispatch is doing

interface SearchingText {
  state: string;
  symbol: string;
  heading: string;
  detail: string;
}

const SEARCHING = 'Търсим шофьор';

/**
 * A status without an entry here, such as `searching`, is described by the state of the dispatch
 * instead.
 */
const FOUND: Partial<Record<RideRecord['status'], string>> = {
  assigned: 'Шофьорът идва',
  waiting: 'Колата е тук',
  in_progress: 'Пътуване на живо',
};

const OFFERED: Record<string, string> = {
  pickup: 'Предложихме курса на кола от твоя район. Очакваме отговор.',
  other: 'Предложихме курса на кола от друг обслужващ район. Очакваме отговор.',
};

/**
 * The first that applies wins: a car still reserved, then a driver who has the ride, then the
 * dispatch state. `now` is in milliseconds and can be passed in to ask about another moment.
 */
export function searchingText(ride: RideRecord, now = serviceNow()): SearchingText {
  const reserved = reservation(ride, now);
  if (reserved) return {state: 'reserved', symbol: 'circle-check', heading: 'Колата е резервирана', detail: reserved};

  const found = FOUND[ride.status];
  if (found) {
    const {name, vehicle} = ride.driver ?? {};
    // Parts that are missing leave no separator: a name alone gives the name, and no driver at all
    // gives an empty detail.
    return {state: 'found', symbol: 'car', heading: found, detail: [name, vehicle?.plate].filter(Boolean).join(' · ')};
  }

  // A ride without dispatch news reads as `searching`. A state that no case knows gets the default
  // text but is still passed on in `state`.
  const {state = 'searching', area = ''} = ride.dispatch_search ?? {};
  switch (state) {
    case 'waiting_for_dispatcher':
      return {
        state,
        symbol: 'headphones',
        heading: 'Заявката е при диспечер',
        detail: 'Централата ще назначи автомобил.',
      };
    case 'offering':
      return {
        state,
        symbol: 'send',
        heading: SEARCHING,
        detail: OFFERED[area] ?? 'Предложихме курса на шофьор. Очакваме отговор.',
      };
    case 'waiting_for_driver':
      // Only this area says that no car is free at present; any other one merely waits for an
      // acceptance.
      if (area !== 'eligible_zones') {
        return {state, symbol: 'clock', heading: SEARCHING, detail: 'Очакваме шофьор да приеме.'};
      }
      return {
        state,
        symbol: 'clock',
        heading: 'Изчакваме свободна кола',
        detail: 'В момента няма кола, която да поеме курса. Заявката ти остава активна.',
      };
    default:
      return {state, symbol: 'search', heading: SEARCHING, detail: 'Проверяваме за свободна кола за адреса ти.'};
  }
}

/** A car that is kept for the ride; nothing once the time for it has passed. */
function reservation({incoming_dispatch: car}: RideRecord, now: number): string | null {
  // A missing instant becomes NaN, as an unreadable one does.
  const time = (instant: Instant | undefined) => Date.parse(instant ?? '');
  const until = time(car?.reservation_expires_at);
  // Written as `!(until > now)` because every comparison with NaN is false: a reservation without
  // a readable end counts as none, where `until <= now` would let it through.
  if (car?.state !== 'reserved' || !(until > now)) return null;
  const arrival = time(car.estimated_arrival_at);
  // The arrival is optional; without it the text starts at the time until which the car is kept.
  const arrives = Number.isNaN(arrival) ? '' : `Пристигане около ${clockText(arrival)} · `;
  return `${arrives}Запазена до ${clockText(until)}`;
}

function renderSearchingStatus(ride: RideRecord): void {
  const symbol = document.getElementById('searching-symbol');
  // Without both text lines nothing is written, whereas a missing symbol is merely skipped.
  if (!document.getElementById('searching-title') || !document.getElementById('searching-status')) return;

  const text = searchingText(ride);
  const {dataset} = sheet() ?? {};
  if (dataset && dataset['searchState'] !== text.state) dataset['searchState'] = text.state;
  // The drawn symbol's name is kept on the element, so the markup is replaced only for another
  // symbol.
  if (symbol && symbol.dataset['icon'] !== text.symbol) {
    symbol.dataset['icon'] = text.symbol;
    symbol.innerHTML = icon(text.symbol);
  }
  write('searching-title', text.heading);
  write('searching-status', text.detail);
}

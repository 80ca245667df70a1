import type {LatLngPair} from '../../../shared/records.ts';
import type {Insets, MobilitySceneProxy} from '../../active/types.ts';
import {afterHop, element, isVisible} from '../../page/library.ts';
import {passengerText} from '../formats.ts';
import {mapFor} from '../map-host.ts';
import {booking, passengerSession} from '../state.ts';
import {currentPickupRoadReview} from './pickup-review.ts';

/** Work on the options' map, once the screen stands still; dropped when it or the session has gone by then. */
export function drawOnQuoteMap(draw: (map: MobilitySceneProxy) => void): void {
  const session = passengerSession();
  afterHop(() => {
    if (!isVisible('s-options') || !session()) return;
    const map = mapFor('map-options')?.map;
    if (map) draw(map);
  });
}

/** The places of the trip but for the destination, which has the map's own mark. */
export function renderBookingPoints(map: MobilitySceneProxy): void {
  const {pickup, stops} = booking;
  if (!pickup) return;
  const stopping = currentPickupRoadReview()?.candidate;
  map.setPoints([
    {...pickup, kind: 'pickup', label: passengerText('Вземане')},
    ...(stopping ? [{lat: stopping.lat, lng: stopping.lng, label: passengerText('Спиране')}] : []),
    ...stops.map(({lat, lng}, at) => ({lat, lng, label: passengerText(`Спирка ${at + 1}`)})),
  ]);
}

/**
 * What sheet and buttons cover of the map, with some air. The sheet stands at the foot of the window or as a card at
 * its left.
 */
export function bookingMapPadding(): Insets {
  const {left, right, top, width, height} = element('options-sheet').getBoundingClientRect();
  const windowWidth = window.innerWidth;
  const windowHeight = window.innerHeight || document.documentElement.clientHeight || 720;
  const buttons = element('btn-quote-center').getBoundingClientRect().bottom; // lower where the phone has a notch

  const card = width > 0 ? width < windowWidth * 0.83 && left < windowWidth - right : windowWidth > 600;
  if (card) {
    const covered = Math.ceil(width > 0 ? right : windowWidth * 0.52) + 16;
    return {top: Math.max(60, buttons), bottom: 22, right: 27, left: Math.min(covered, windowWidth - 88)};
  }
  const covered = Math.ceil(height > 0 ? Math.max(height, windowHeight - top) : windowHeight * 0.43) + 18;
  return {top: Math.max(74, buttons + 14), left: 24, right: 24, bottom: Math.min(covered, windowHeight - 140)};
}

/** Frames the whole trip; without a duration the map takes its own time. */
export function fitQuoteRoute(map: MobilitySceneProxy, duration?: number): void {
  const {pickup, dropoff, stops, estimate} = booking;
  if (!pickup || !dropoff) return;
  // The route ends on the road, and a pickup that lies beside it belongs into the picture too.
  const places = [pickup, ...stops, dropoff].map(({lat, lng}): LatLngPair => [lat, lng]);
  map.fitBounds([...places, ...(estimate?.route_geometry ?? [])], {
    padding: bookingMapPadding(),
    pitch: 0,
    bearing: 0,
    maxZoom: 16.2,
    ...(duration !== undefined && {duration}),
  });
}

/** Frames the pin and the stopping place beside it; false when there is none. */
export function focusPickupRoadChoice(map: MobilitySceneProxy): boolean {
  const {pickup} = booking;
  const stopping = currentPickupRoadReview()?.candidate;
  if (!pickup || !stopping) return false;
  const places = [pickup, stopping].map(({lat, lng}): LatLngPair => [lat, lng]);
  map.fitBounds(places, {padding: bookingMapPadding(), pitch: 0, maxZoom: 17});
  return true;
}
